#include "os/gdalDrivers.h"
#include <cpl_conv.h>
#include <cpl_error.h>
#include <gdal.h>
#include <mutex>
#include <unistd.h>

inline namespace tessarin {

static const pid_t loadedBy = getpid();
bool isForked() { return getpid() != loadedBy; }

void RegisterGdalDrivers() {
    static std::once_flag once;
    std::call_once(once, [] {
        GDALAllRegister();
        // If a server or network stops responding, GDAL would wait forever. Some servers take most of a minute to respond.
        const bool hasLimit = CPLGetConfigOption("GDAL_HTTP_TIMEOUT", nullptr) || CPLGetConfigOption("GDAL_HTTP_LOW_SPEED_TIME", nullptr);
        if (!hasLimit) CPLSetConfigOption("GDAL_HTTP_LOW_SPEED_TIME", "120");
    });
    if (isForked()) CPLSetConfigOption("GDAL_NUM_THREADS", "1");
}

QuietErrors::QuietErrors() { CPLPushErrorHandler(CPLQuietErrorHandler); }
QuietErrors::~QuietErrors() { CPLPopErrorHandler(); }

}
