#include "os/gdalDrivers.h"
#include <algorithm>
#include <cpl_conv.h>
#include <cpl_error.h>
#include <cpl_multiproc.h>
#include <fstream>
#include <gdal.h>
#include <mutex>
#include <sys/resource.h>
#include <unistd.h>

inline namespace tessarin {

static const pid_t loadedBy = getpid();
bool isForked() { return getpid() != loadedBy; }

bool areThreadsScarce() {
    static const bool result = [] {
        const rlim_t processors = CPLGetNumCPUs();
        rlimit threads{}, addresses{};
        getrlimit(RLIMIT_NPROC, &threads), getrlimit(RLIMIT_AS, &addresses);
        for (const char* file : {"/sys/fs/cgroup/pids.max", "/sys/fs/cgroup/pids/pids.max"})
            if (rlim_t limit; std::ifstream(file) >> limit) threads.rlim_cur = std::min(threads.rlim_cur, limit);
        // Each thread reserves 140 MB of addresses, and everything else needs some 500 MB.
        return threads.rlim_cur < 16 * processors || addresses.rlim_cur < (150 << 20) * (processors + 4);
    }();
    return result;
}

void RegisterGdalDrivers() {
    static std::once_flag once;
    std::call_once(once, [] {
        GDALAllRegister();
        // If a server or network stops responding, GDAL would wait forever. Some servers take most of a minute to respond.
        const bool hasLimit = CPLGetConfigOption("GDAL_HTTP_TIMEOUT", nullptr) || CPLGetConfigOption("GDAL_HTTP_LOW_SPEED_TIME", nullptr);
        if (!hasLimit) CPLSetConfigOption("GDAL_HTTP_LOW_SPEED_TIME", "120");
        if (areThreadsScarce() && !CPLGetConfigOption("GDAL_NUM_THREADS", nullptr)) CPLSetConfigOption("GDAL_NUM_THREADS", "1");
    });
    if (isForked()) CPLSetConfigOption("GDAL_NUM_THREADS", "1");
}

QuietErrors::QuietErrors() { CPLPushErrorHandler(CPLQuietErrorHandler); }
QuietErrors::~QuietErrors() { CPLPopErrorHandler(); }

}
