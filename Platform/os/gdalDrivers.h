#pragma once

inline namespace tessarin {

// Goes before every use of GDAL, on any thread: loads its drivers once, and tells a forked process to work on one thread.
void RegisterGdalDrivers();
bool isForked();  // GDAL's threads stay behind in the first process, and it would wait for them without end

// While it lives, nobody hears what GDAL complains of on this thread: the answer of the call says enough.
class QuietErrors {
public:
    QuietErrors();
    ~QuietErrors();
    QuietErrors(const QuietErrors&) = delete;
    QuietErrors& operator=(const QuietErrors&) = delete;
};

}
