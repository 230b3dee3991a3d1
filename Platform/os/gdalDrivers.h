#pragma once

inline namespace tessarin {

// Before every use of GDAL: its own function must not run on two threads at once, and a forked process is told to work on one.
void RegisterGdalDrivers();
bool isForked();  // GDAL's threads stay behind in the first process, and it would wait for them without end

}
