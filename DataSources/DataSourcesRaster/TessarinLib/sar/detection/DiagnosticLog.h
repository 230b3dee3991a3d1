#pragma once
#include <ostream>
#include "platform.h"

inline namespace tessarin {

namespace ShipDetectionUtil {

// The file named by the setting "diagnosticLogPath", truncated at the first call and open until the process ends; null without a path.
std::ostream* diagnosticLog();

template <class... Parts> void logLine(const Parts&... parts) {
    if (std::ostream* log = diagnosticLog()) (*log << ... << parts) << std::endl;
}

}

}
