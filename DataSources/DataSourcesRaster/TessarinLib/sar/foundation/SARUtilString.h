// Narrow and wide texts of the radar code: comparing, splitting, trimming, and numbers read under strict rules.
#pragma once
#include <cstddef>
#include <string>
#include <vector>
#include "com/bstr.h"
#include "frame/api.h"

inline namespace tessarin {

// Narrow text is UTF-8. Letters are folded and white space is recognised in ASCII alone, whatever the process locale.
class TESSARIN_API SARUtilString {
public:
    SARUtilString() = delete;

    // Bytes are unsigned; null comes before every text.
    static int Compare(const char* a, const char* b);
    static int Compare(bool ignoreCase, const char* a, const char* b);
    static int Compare(bool ignoreCase, const std::string& a, const std::string& b);

    static bool Contains(const char* text, const char* part);
    static bool StartWith(const char* prefix, const char* text);  // throws std::invalid_argument for null; an empty prefix is none
    static bool EndWith(const char* suffix, const char* text);  // likewise

    // Copies `count` bytes, or the whole text without a count. The copy is the caller's: delete[].
    static bool Copy(const char* source, char** target, const size_t* count = nullptr);
    static std::string ToLower(const std::string& text);

    // Whole decimal numbers; a fraction is dropped. A failure leaves the number as it was, out of range included.
    static bool ToInteger(const char* text, int& number);
    static bool ToInt64(const char* text, int64_t& number);
    static bool IsValidSignedInteger(bool& noIntegralDigits, const std::string& text);
    // The decimal separator may be ".", "," or "'". NaN after a failure, overflow included.
    static bool ToDouble(const char* text, double& number);

    // Splits at every character of `delimiters`; there are no empty tokens, and no token at all is a failure.
    static bool Tokenize(const char* delimiters, const char* text, char**& tokens, size_t& count);  // delete[] each token, then the array
    static bool Tokenize(const char* delimiters, const char* text, std::vector<std::string>& tokens);

    static std::string ToString(double number, bool scientific, int precision);  // digits after the point; 20 for a negative precision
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
    static std::string TrimOuterBlanks(const std::string& text);  // as Trim, but only when the text begins or ends with a blank
    // Where the text without its white space begins, and how long it is.
    static const char* Trim(const char* text, size_t& count, bool left, bool right);
    static const wchar_t* Trim(const wchar_t* text, size_t& count, bool left, bool right);
    // A new text for the caller (delete[]). It is trimmed only when it begins or ends with a blank.
    static void Trim(const char* text, char** trimmed);
    static void Trim(const wchar_t* text, wchar_t** trimmed);
};

}
