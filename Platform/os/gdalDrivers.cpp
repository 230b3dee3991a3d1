#include "os/gdalDrivers.h"
#include <cpl_conv.h>
#include <gdal.h>
#include <mutex>
#include <unistd.h>

inline namespace tessarin {

static const pid_t loadedBy = getpid();
bool isForked() { return getpid() != loadedBy; }

void RegisterGdalDrivers() {
    static std::once_flag once;
    std::call_once(once, GDALAllRegister);
    if (isForked()) CPLSetConfigOption("GDAL_NUM_THREADS", "1");
}

}
