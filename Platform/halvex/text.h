#pragma once
#include <string>
#include <string_view>
#include "com/types.h"
#include "halvex/String.h"

inline namespace tessarin {

// UTF-8 to wide. A byte that is not valid UTF-8 becomes the character with its code, so that old files keep distinct names.
String String816(const char* text);  String String816(std::string_view text);
struct String816Helper { static std::string convert(const wchar_t* text); };  // wide to UTF-8
// UTF-16, as in stored strings.
uint32_t Utf16Length(const wchar_t* text);
std::u16string ToUtf16(const wchar_t* text);
String FromUtf16(const char16_t* text, uint32_t length);
struct UTF8Util { static String UrlEncodeValue(const wchar_t* text); };  // percent-encodes all but letters, digits and "-_.~", in UTF-8

int32_t CompareNoCase(const wchar_t* a, const wchar_t* b);  // null is treated as empty
// Reads an integer after optional white space; false if there is none or it is out of range. end: receives the position after it.
bool ParseLong(const wchar_t* text, int32_t* value, const wchar_t** end = nullptr);
bool ParseDouble(const wchar_t* text, double* value, const wchar_t** end = nullptr);  // decimal point "." only
double StringToValue(const wchar_t* text, wchar_t decimal = 0, wchar_t grouping = 0);  // 0 if not a number; by default "." and no grouping
// The shortest string that is read back as the same number: "0.1", "100000", "1E+20".
String ShortestText(double value);  String ShortestText(float value);
uint32_t HashProc(const wchar_t* text);  // case-sensitive; never stored
wchar_t LowerCase(wchar_t character);  wchar_t UpperCase(wchar_t character);  // of every alphabet, independent of the locale
bool IsWordCharacter(wchar_t character);  // letters and digits of every alphabet

}
