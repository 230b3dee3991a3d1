#pragma once
#include <ostream>
#include "platform.h"

inline namespace tessarin {

namespace ShipDetectionUtil {

// The file that the setting "diagnosticLogPath" names, emptied at the first call and open for the rest of the process; null without one.
std::ostream* diagnosticLog();

template <class... Parts> void logLine(const Parts&... parts) {
    if (std::ostream* log = diagnosticLog()) (*log << ... << parts) << std::endl;
}

}

}
