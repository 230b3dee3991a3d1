// Narrow and wide strings of the radar code: comparing, splitting, trimming, and strict parsing of numbers.
#pragma once
#include <cstddef>
#include <string>
#include <vector>
#include "com/bstr.h"
#include "frame/api.h"

inline namespace tessarin {

// Narrow strings are UTF-8. Case and white space are handled for ASCII only, whatever the process locale.
class TESSARIN_API SARUtilString {
public:
    SARUtilString() = delete;

    // Bytes are compared as unsigned; null comes before every string.
    static int Compare(const char* a, const char* b);
    static int Compare(bool ignoreCase, const char* a, const char* b);
    static int Compare(bool ignoreCase, const std::string& a, const std::string& b);

    static bool Contains(const char* text, const char* part);
    static bool StartWith(const char* prefix, const char* text);  // throws std::invalid_argument for null; false for an empty prefix
    static bool EndWith(const char* suffix, const char* text);  // like StartWith

    // Copies `count` bytes, or the whole string if `count` is null or 0. The caller owns the copy: delete[].
    static bool Copy(const char* source, char** target, const size_t* count = nullptr);
    static std::string ToLower(const std::string& text);

    // Decimal integers; a fraction is dropped. On failure, also for numbers out of range, `number` is unchanged.
    static bool ToInteger(const char* text, int& number);
    static bool ToInt64(const char* text, int64_t& number);
    static bool IsValidSignedInteger(bool& noIntegralDigits, const std::string& text);
    // The decimal separator may be ".", "," or "'". NaN on failure, also on overflow.
    static bool ToDouble(const char* text, double& number);

    // Splits at every character of `delimiters`; empty tokens are skipped. Fails if there are no tokens.
    static bool Tokenize(const char* delimiters, const char* text, char**& tokens, size_t& count);  // delete[] each token, then the array
    static bool Tokenize(const char* delimiters, const char* text, std::vector<std::string>& tokens);

    static std::string ToString(double number, bool scientific, int precision);  // precision: digits after the point; negative: 20
    static std::string ToString(int number);
    static std::string ToString(const wchar_t* text, size_t count);
    static std::string ToString(std::wstring text);
    static std::string ToString(const BSTR& text);
    static std::wstring ToWString(const char* text);

    // Without the white space at both ends. Throws std::invalid_argument for null.
    static std::string Trim(const char* text);
    static std::string Trim(const std::string& text);
    static std::wstring Trim(const wchar_t* text);
    static std::wstring Trim(const std::wstring& text);
    static std::string TrimOuterBlanks(const std::string& text);  // like Trim, but only if the string begins or ends with a space
    // Trim without copying: return the first character, and the remaining length in `count`. left and right: the ends to trim.
    static const char* Trim(const char* text, size_t& count, bool left, bool right);
    static const wchar_t* Trim(const wchar_t* text, size_t& count, bool left, bool right);
    // Creates a new string for the caller (delete[]). Trims the string only if it begins or ends with a space.
    static void Trim(const char* text, char** result);
    static void Trim(const wchar_t* text, wchar_t** result);
};

}
