#include "os/gdalDrivers.h"
#include <gdal.h>
#include <mutex>

void RegisterGdalDrivers() {
    static std::once_flag once;
    std::call_once(once, GDALAllRegister);
}
