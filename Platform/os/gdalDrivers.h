#pragma once

inline namespace tessarin {

void RegisterGdalDrivers();  // before the first use of GDAL: its own function must not run on two threads at once

}
