// Conversions between numbers and strings, independent of the process locale.
#pragma once
#include <string>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API String ToString(const wchar_t* format, double value);
TESSARIN_API String ToString(double value);  // sixteen significant digits
TESSARIN_API double ToDouble(String text);  // accepts a point or a comma as decimal separator; 0 for a string without a number
TESSARIN_API double ToDouble(const VARIANT& value, double fallback);
TESSARIN_API HRESULT VariantToText(VARIANT* text, const VARIANT* value);  // "<?>" for dates outside the years 100 to 9999
TESSARIN_API String FormatString(const wchar_t* format, ...);

// Case-insensitive order of names, for containers keyed by name.
struct TESSARIN_API StringLess { bool operator()(const String& a, const String& b) const; };
// As StringLess, for std::wstring.
struct TESSARIN_API WStringLess { bool operator()(const std::wstring& a, const std::wstring& b) const; };

}
