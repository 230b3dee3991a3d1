// Recognises the format of time strings, and normalises those with slashes.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API norvTimeStringFormat GetTimeValueFormat(const wchar_t* text);
TESSARIN_API String ValidateTimeValue(const wchar_t* text);  // "21/3/7 12:30" becomes "2021/03/07 12:30"

}
