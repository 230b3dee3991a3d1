// Which form a time text has.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API norvTimeStringFormat GetTimeValueFormat(const wchar_t* text);
TESSARIN_API String ValidateTimeValue(const wchar_t* text);

}
