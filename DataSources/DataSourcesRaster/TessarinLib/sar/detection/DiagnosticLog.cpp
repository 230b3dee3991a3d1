/*
 * Opens the optional log once, on first use, and gives later callers the same stream or the same
 * null.
 */
#include "sar/detection/DiagnosticLog.h"
#include <fstream>
#include "frame/RasterRegistry.h"

inline namespace tessarin {

namespace ShipDetectionUtil {

std::ostream* diagnosticLog() {
    static std::ofstream* const log = []() -> std::ofstream* {
        const String path = RasterRegistry(L"Raster\\Preferences").GetString(L"diagnosticLogPath", L"");
        if (path.IsEmpty()) return nullptr;
        const auto file = new std::ofstream(HostPath(path));
        // Keeps the decimal point whatever the global locale.
        file->imbue(std::locale::classic());
        return file;
    }();
    return log;
}

}

}
