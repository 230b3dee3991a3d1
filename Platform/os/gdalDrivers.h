#pragma once

inline namespace tessarin {

// Must be called before every use of GDAL, on any thread: loads its drivers once, and limits GDAL to one thread where more could not start.
void RegisterGdalDrivers();
bool isForked();  // true in a forked process, which has no GDAL threads and would wait for them forever
bool areThreadsScarce();  // true if the system allows few. GDAL would wait forever for threads that it refuses

// Suppresses GDAL's error messages on this thread while the object exists: the return values of the calls are sufficient.
class QuietErrors {
public:
    QuietErrors();
    ~QuietErrors();
    QuietErrors(const QuietErrors&) = delete;
    QuietErrors& operator=(const QuietErrors&) = delete;
};

}
