// Names of units and lengths of time units.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API int32_t ParseNorvUnitsName(const wchar_t* name);  // 0 to 17, or E_FAIL

namespace RasterUtil {

TESSARIN_API norvTimeUnits StringToTimeUnits(const wchar_t* name);
TESSARIN_API String TimeUnitsToString(norvTimeUnits units);
TESSARIN_API int32_t StringToNorvUnits(const wchar_t* name);  // "norvMeters" or "Meters"; below 0 when unknown
TESSARIN_API String NorvUnitsToString(int32_t units);  // "Meters"; empty when unknown
// The length in days of a unit such as "hours". calendar: "noleap", "360_day" and the like; empty: Gregorian. E_INVALIDARG for others.
TESSARIN_API HRESULT GetTimeConversionFactor(const wchar_t* unit, const wchar_t* calendar, double* days);

}

}
