#include "os/gdalDrivers.h"
#include <gdal.h>
#include <mutex>

inline namespace tessarin {

void RegisterGdalDrivers() {
    static std::once_flag once;
    std::call_once(once, GDALAllRegister);
}

}
