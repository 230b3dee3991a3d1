#include "sar/detection/DiagnosticLog.h"
#include <filesystem>
#include <fstream>
#include "frame/RasterRegistry.h"

inline namespace tessarin {

namespace ShipDetectionUtil {

std::ostream* diagnosticLog() {
    static std::ofstream* const log = []() -> std::ofstream* {
        const String path = RasterRegistry(HKEY_LOCAL_MACHINE, L"Raster\\Preferences").GetString(L"diagnosticLogPath", L"");
        if (path.IsEmpty()) return nullptr;
        const auto file = new std::ofstream(std::filesystem::path(static_cast<const wchar_t*>(path)));
        file->imbue(std::locale::classic());
        return file;
    }();
    return log;
}

}

}
