#pragma once
#include <string>
#include <string_view>
#include "com/types.h"
#include "halvex/String.h"

inline namespace tessarin {

// UTF-8 to wide. A byte that is no UTF-8 becomes the character of its code: old files keep distinct names.
String String816(const char* text);  String String816(std::string_view text);
struct String816Helper { static std::string convert(const wchar_t* text); };  // wide to UTF-8
// Texts as stored forms have them.
uint32_t Utf16Length(const wchar_t* text);
std::u16string ToUtf16(const wchar_t* text);
String FromUtf16(const char16_t* text, uint32_t length);
struct UTF8Util { static String UrlEncodeValue(const wchar_t* text); };  // all but letters, digits and "-_.~" as %XX of the UTF-8 bytes

int32_t CompareNoCase(const wchar_t* a, const wchar_t* b);  // null counts as empty
// A whole number after white space; false when there is none or it is out of range.
bool ParseLong(const wchar_t* text, int32_t* value, const wchar_t** end = nullptr);
bool ParseDouble(const wchar_t* text, double* value, const wchar_t** end = nullptr);  // "." only
double StringToValue(const wchar_t* text, wchar_t decimal = 0, wchar_t grouping = 0);  // 0: "." and no grouping; no number gives 0
// The shortest that reads back to the same number: "0.1", "100000", "1E+20".
String ShortestText(double value);  String ShortestText(float value);
uint32_t HashProc(const wchar_t* text);  // respects case; never stored
wchar_t LowerCase(wchar_t character);  wchar_t UpperCase(wchar_t character);  // of every alphabet, the same under every locale
bool IsWordCharacter(wchar_t character);  // letters and digits of every alphabet

}
