/*
 * Handles C strings and std::string with ASCII rules written out by hand, so that results do not
 * depend on the process locale. The trimming templates serve char and wchar_t alike, and the
 * public Trim overloads only forward to them. A number passes through three stages: outer blanks
 * are cut off, a pattern check refuses foreign characters, and std::from_chars converts the rest.
 * Both stages of checking are needed, because from_chars stops quietly at the first character it
 * cannot use. Strings handed to the caller as raw pointers come from a non-throwing new, so lack
 * of memory shows as a null pointer.
 */
#include "sar/foundation/SARUtilString.h"
#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <sstream>
#include <stdexcept>
#include "halvex/text.h"

inline namespace tessarin {

namespace {

// The range from '\t' to '\r' takes in line feed, vertical tab and form feed. Bytes of UTF-8
// sequences never match, whether char is signed or not.
template<class Char> bool isSpace(Char character) { return character == ' ' || (character >= '\t' && character <= '\r'); }
bool isDigit(char character) { return character >= '0' && character <= '9'; }
bool isSign(char character) { return character == '+' || character == '-'; }
bool isSeparator(char character) { return character == '.' || character == ',' || character == '\''; }
bool isExponent(char character) { return character == 'e' || character == 'E'; }

// Moves two pointers inwards and writes nothing, so the result points into the caller's text and
// has no null character of its own at the new end. Null gives null and a count of 0.
template<class Char> const Char* trimInPlace(const Char* text, size_t& count, bool left, bool right) {
    count = text ? std::char_traits<Char>::length(text) : 0;
    if (count == 0) return text;
    const Char* first = text;
    const Char* last = text + count - 1;
    while (left && first < last && isSpace(*first)) ++first;
    while (right && last > first && isSpace(*last)) --last;
    // The loops stop when the pointers meet, so a text of white space alone still has one
    // character left. It is turned into length 0 here; without this, "  " would be trimmed to " ".
    count = first == last && isSpace(*first) ? 0 : last - first + 1;
    return first;
}

template<class Char> std::basic_string<Char> trimmed(const Char* text) {
    if (!text) throw std::invalid_argument("Input argument cannot be a nullptr.");
    size_t count = 0;
    const Char* first = trimInPlace(text, count, true, true);
    return {first, count};
}

// The parentheses after the array set all count + 1 characters to zero, which supplies the
// terminating null character. Returns null if there is no memory.
template<class Char> Char* newCopy(const Char* text, size_t count) {
    auto* copy = new (std::nothrow) Char[count + 1]();
    if (copy && count > 0) std::copy_n(text, count, copy);
    return copy;
}

// Only spaces cause trimming, which then removes all white space.
template<class Char> bool hasOuterBlank(std::basic_string_view<Char> text) {
    return !text.empty() && (text.front() == ' ' || text.back() == ' ');
}

// A null text has length 0 and therefore yields a new empty string, unlike trimmed(), which
// throws. The result is null only if the allocation fails.
template<class Char> void trimToNew(const Char* text, Char** result) {
    if (!result) return;
    size_t count = text ? std::char_traits<Char>::length(text) : 0;
    if (hasOuterBlank(std::basic_string_view<Char>(text, count))) text = trimInPlace(text, count, true, true);
    *result = newCopy(text, count);
}

// The view points into the caller's text and must not outlive it. Null is read as an empty text,
// which both number checks refuse. "\t42" keeps its tab, as no space stands at either end, and is
// refused later.
std::string_view withoutOuterBlanks(const char* text) {
    std::string_view view = text ? text : "";
    if (!hasOuterBlank(view)) return view;
    size_t count = 0;
    const char* first = trimInPlace(text, count, true, true);
    return {first, count};
}

// Accepts an optional sign, then digits with at most one point. A sign alone also passes; it is
// from_chars in toInteger that refuses it. noIntegralDigits is set for texts such as "-.9" or ".",
// which have nothing before the point to convert.
bool isIntegerText(std::string_view text, bool& noIntegralDigits) {
    noIntegralDigits = false;
    if (text.empty()) return false;
    std::string_view digits = isSign(text[0]) ? text.substr(1) : text;
    if (std::ranges::count(digits, '.') > 1 || !std::ranges::all_of(digits, [](char c) { return isDigit(c) || c == '.'; })) return false;
    noIntegralDigits = digits.starts_with('.');
    return true;
}

template<class Integer> bool toInteger(const char* text, Integer& number) {
    std::string_view digits = withoutOuterBlanks(text);
    bool noIntegralDigits = false;
    if (!isIntegerText(digits, noIntegralDigits)) return false;
    Integer value = 0;
    // Without integral digits from_chars would report an error, so the value stays 0: "-.9" gives
    // 0.
    if (!noIntegralDigits) {
        // from_chars understands a minus sign but no plus sign. It stops at the point, so "+12.7"
        // gives 12.
        if (digits[0] == '+') digits.remove_prefix(1);
        if (std::from_chars(digits.data(), digits.data() + digits.size(), value).ec != std::errc()) return false;
    }
    number = value;
    return true;
}

bool isDoubleText(std::string_view text) {
    const auto signs = std::ranges::count_if(text, isSign), exponents = std::ranges::count_if(text, isExponent);
    if (!std::ranges::all_of(text, [](char c) { return isDigit(c) || isSign(c) || isSeparator(c) || isExponent(c); })) return false;
    if (text.empty() || std::ranges::count_if(text, isSeparator) > 1 || exponents > 1) return false;
    if (exponents == 0) return signs == 0 || (signs == 1 && isSign(text[0]));
    // Exactly one exponent is present at this point. If it is not the first character, the text
    // has at least two, so text[1] exists. An exponent in second place needs a digit before it:
    // "5e3" passes, "+e5" and ".e5" do not.
    return signs <= 2 && !isExponent(text[0]) && !(isExponent(text[1]) && !isDigit(text[0]));
}

}

int SARUtilString::Compare(const char* a, const char* b) {
    // Gives -1 if only a is null, 1 if only b is null, and 0 if both are. An empty string
    // therefore comes after null.
    if (!a || !b) return int(a != nullptr) - int(b != nullptr);
    return std::strcmp(a, b);
}

int SARUtilString::Compare(bool ignoreCase, const char* a, const char* b) {
    if (!ignoreCase || !a || !b) return Compare(a, b);
    return Compare(ToLower(a).c_str(), ToLower(b).c_str());
}

int SARUtilString::Compare(bool ignoreCase, const std::string& a, const std::string& b) {
    return ignoreCase ? Compare(true, a.c_str(), b.c_str()) : a.compare(b);
}

bool SARUtilString::Contains(const char* text, const char* part) { return text && part && std::strstr(text, part); }

bool SARUtilString::StartWith(const char* prefix, const char* text) {
    if (!prefix || !text) throw std::invalid_argument("Input arguments cannot be nullptr.");
    // Every string starts with the empty one for std::string_view, so the empty prefix is excluded
    // first.
    return *prefix && std::string_view(text).starts_with(prefix);
}

bool SARUtilString::EndWith(const char* suffix, const char* text) {
    if (!suffix || !text) throw std::invalid_argument("Input arguments cannot be a nullptr.");
    return *suffix && std::string_view(text).ends_with(suffix);
}

bool SARUtilString::Copy(const char* source, char** target, const size_t* count) {
    if (!target) return false;
    *target = nullptr;
    // A given count is not compared with the length of the source, so the caller must make sure
    // that many bytes are readable. An empty source counts as failure and leaves the target null.
    const size_t length = count && *count > 0 ? *count : source ? std::strlen(source) : 0;
    if (!source || length == 0) return false;
    *target = newCopy(source, length);
    return *target != nullptr;
}

std::string SARUtilString::ToLower(const std::string& text) {
    // Going through c_str() ends the result at the first null character.
    std::string lower = text.c_str();
    for (char& character : lower)
        if (character >= 'A' && character <= 'Z') character += 'a' - 'A';
    return lower;
}

bool SARUtilString::ToInteger(const char* text, int& number) { return toInteger(text, number); }
bool SARUtilString::ToInt64(const char* text, int64_t& number) { return toInteger(text, number); }
bool SARUtilString::IsValidSignedInteger(bool& noIntegralDigits, const std::string& text) { return isIntegerText(text, noIntegralDigits); }

bool SARUtilString::ToDouble(const char* text, double& number) {
    number = NAN;
    std::string digits(withoutOuterBlanks(text));
    if (!isDoubleText(digits)) return false;
    std::ranges::replace_if(digits, isSeparator, '.');
    // Skips a leading plus sign, which from_chars refuses. In "+-5e3" it is kept so that the
    // conversion fails instead of returning -5000. For "+" alone, digits[1] is the terminating
    // null character of the std::string.
    const char* first = digits.data() + (digits[0] == '+' && !isSign(digits[1]));
    const char* last = digits.data() + digits.size();
    double value = NAN;
    auto [end, error] = std::from_chars(first, last, value);
    // from_chars leaves the value unchanged for overflow and underflow alike. Where long double
    // has a wider range, reading again tells them apart: 1e-400 narrows to 0, 1e400 to infinity,
    // which the next check refuses.
    if (error == std::errc::result_out_of_range) {  // in either direction: values too small for a double are 0
        long double wideValue = INFINITY;
        std::from_chars(first, last, wideValue);
        value = double(wideValue);
        error = {};
    }
    // Trailing characters are tolerated unless they begin with an exponent: "1e5." gives 100000,
    // but "5e" stops at the "e" and is refused.
    if (error != std::errc() || !std::isfinite(value) || (end < last && isExponent(*end))) return false;
    number = value;
    return true;
}

bool SARUtilString::Tokenize(const char* delimiters, const char* text, std::vector<std::string>& tokens) {
    tokens.clear();
    if (!delimiters || !text || !*delimiters) return false;
    // Skips a whole run of delimiters, then tests for the end of the text. The token that follows
    // has at least one character, so the loop always advances.
    while (*(text += std::strspn(text, delimiters))) {
        const size_t length = std::strcspn(text, delimiters);
        tokens.emplace_back(text, length);
        text += length;
    }
    return !tokens.empty();
}

bool SARUtilString::Tokenize(const char* delimiters, const char* text, char**& tokens, size_t& count) {
    // Invalid or empty input leaves tokens and count untouched; after this check they are reset,
    // and set again only on success.
    if (!delimiters || !text || !*delimiters || !*text) return false;
    tokens = nullptr;
    count = 0;
    std::vector<std::string> list;
    if (!Tokenize(delimiters, text, list)) return false;
    // The entries start as null, so the cleanup below can delete them all, even those not yet
    // filled. Tokens are never empty, so Copy fails here only for lack of memory.
    auto** copies = new (std::nothrow) char*[list.size()]();
    bool copied = copies != nullptr;
    for (size_t i = 0; copied && i < list.size(); ++i) copied = Copy(list[i].c_str(), &copies[i]);
    if (!copied) {
        for (size_t i = 0; copies && i < list.size(); ++i) delete[] copies[i];
        delete[] copies;
        return false;
    }
    tokens = copies;
    count = list.size();
    return true;
}

std::string SARUtilString::ToString(double number, bool scientific, int precision) {
    std::ostringstream text;
    // The classic locale guarantees a decimal point and no grouping of thousands.
    text.imbue(std::locale::classic());
    text.precision(precision < 0 ? 20 : precision);
    text << (scientific ? std::scientific : std::fixed) << number;
    return text.str();
}

std::string SARUtilString::ToString(int number) { return std::to_string(number); }

std::string SARUtilString::ToString(const wchar_t* text, size_t count) {
    if (!text || count == 0 || count > INT32_MAX) return {};
    // The source need not be terminated after count characters; the temporary copy adds the null
    // character there.
    return String816Helper::convert(std::wstring(text, count).c_str());
}

std::string SARUtilString::ToString(std::wstring text) { return ToString(text.data(), text.size()); }
// SysStringLen returns 0 for a null BSTR, which thus becomes an empty string.
std::string SARUtilString::ToString(const BSTR& text) { return ToString(text, SysStringLen(text)); }
std::wstring SARUtilString::ToWString(const char* text) { return text ? std::wstring(String816(text)) : std::wstring(); }

std::string SARUtilString::Trim(const char* text) { return trimmed(text); }
std::string SARUtilString::Trim(const std::string& text) { return trimmed(text.c_str()); }
std::wstring SARUtilString::Trim(const wchar_t* text) { return trimmed(text); }
std::wstring SARUtilString::Trim(const std::wstring& text) { return trimmed(text.c_str()); }
// The template argument has to be named, since it cannot be deduced from a std::string for a
// string view parameter.
std::string SARUtilString::TrimOuterBlanks(const std::string& text) { return hasOuterBlank<char>(text) ? Trim(text) : text; }
const char* SARUtilString::Trim(const char* text, size_t& count, bool left, bool right) {
    return trimInPlace(text, count, left, right);
}
const wchar_t* SARUtilString::Trim(const wchar_t* text, size_t& count, bool left, bool right) {
    return trimInPlace(text, count, left, right);
}
void SARUtilString::Trim(const char* text, char** result) { trimToNew(text, result); }
void SARUtilString::Trim(const wchar_t* text, wchar_t** result) { trimToNew(text, result); }

}
