#include "os/gdalDrivers.h"
#include <cpl_conv.h>
#include <gdal.h>
#include <mutex>
#include <unistd.h>

inline namespace tessarin {

static const pid_t loadedBy = getpid();

void RegisterGdalDrivers() {
    static std::once_flag once;
    std::call_once(once, GDALAllRegister);
    // GDAL's threads stay behind in the first process, and it would wait for them without end.
    if (getpid() != loadedBy) CPLSetConfigOption("GDAL_NUM_THREADS", "1");
}

}
