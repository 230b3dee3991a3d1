#pragma once

inline namespace tessarin {

// Before every use of GDAL: its own function must not run on two threads at once, and a forked process is told to work on one.
void RegisterGdalDrivers();
bool isForked();  // GDAL's threads stay behind in the first process, and it would wait for them without end

// What GDAL complains of on this thread within a scope is an answer to the caller, and no news to anybody else.
class QuietErrors {
public:
    QuietErrors();
    ~QuietErrors();
    QuietErrors(const QuietErrors&) = delete;
    QuietErrors& operator=(const QuietErrors&) = delete;
};

}
