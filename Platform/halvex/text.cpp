/*
 * Converts text between wide characters, UTF-8 and UTF-16, and compares, parses, formats and
 * hashes it without depending on the process's locale. A wide character holds a whole code point,
 * so surrogate pairs are joined on the way in from UTF-16 and split on the way out. Parsing and
 * the case of letters beyond ASCII go through the one locale object that plainLocale() creates,
 * while number output uses std::to_chars, which knows no locale.
 */
#include "halvex/text.h"
#include <charconv>
#include <cmath>
#include <cstring>
#include <cwctype>
#include "halvex/locale.h"

inline namespace tessarin {

namespace {

constexpr char32_t Replacement = 0xFFFD;

bool isSurrogate(char32_t code) { return code >= 0xD800 && code < 0xE000; }

// Decodes the character at `position`, or the first byte as a character code if it is not valid UTF-8; moves past it.
wchar_t decode(std::string_view bytes, size_t& position) {
    // Positions past the end read as 0, which is no continuation byte, so a sequence cut off at
    // the end is rejected without reading beyond the buffer.
    const auto byte = [&](size_t i) { return position + i < bytes.size() ? uint8_t(bytes[position + i]) : 0; };
    const uint32_t first = byte(0);
    // C0 and C1 could only start overlong forms, and F5 and above would exceed 0x10FFFF. They and
    // stray continuation bytes get length 1 and stand for themselves.
    const int length = first < 0xC2 ? 1 : first < 0xE0 ? 2 : first < 0xF0 ? 3 : first < 0xF5 ? 4 : 1;
    // The mask keeps the payload bits of the first byte: for C3 A9 it is 0x1F, giving 3, and the
    // loop makes 3 << 6 | 0x29 = 0xE9.
    char32_t code = length == 1 ? first : first & (0x7F >> length);
    for (int i = 1; i < length; ++i) {
        if ((byte(i) & 0xC0) != 0x80) { ++position; return wchar_t(first); }
        code = code << 6 | (byte(i) & 0x3F);
    }
    // Refuses overlong forms, surrogates and codes above 0x10FFFF. Then only the first byte is
    // consumed, and the following ones are decoded afresh.
    const bool isValid = length < 3 || (length == 3 ? code >= 0x800 && !isSurrogate(code) : code >= 0x10000 && code < 0x110000);
    position += isValid ? length : 1;
    return wchar_t(isValid ? code : first);
}

void encode(char32_t code, std::string& bytes) {
    if (code >= 0x110000 || isSurrogate(code)) code = Replacement;
    if (code < 0x80) bytes += char(code);
    else if (code < 0x800) bytes += {char(0xC0 | code >> 6), char(0x80 | (code & 0x3F))};
    else if (code < 0x10000) bytes += {char(0xE0 | code >> 12), char(0x80 | (code >> 6 & 0x3F)), char(0x80 | (code & 0x3F))};
    else bytes += {char(0xF0 | code >> 18), char(0x80 | (code >> 12 & 0x3F)), char(0x80 | (code >> 6 & 0x3F)), char(0x80 | (code & 0x3F))};
}

template <class Float> String shortest(Float value) {
    if (!std::isfinite(value)) return std::isnan(value) ? L"nan" : value < 0 ? L"-inf" : L"inf";
    char digits[64];  // "-d.ddde+xx"
    const std::string_view text(digits, std::to_chars(digits, std::end(digits), value, std::chars_format::scientific).ptr - digits);
    const size_t mark = text.find('e');
    int exponent = 0;
    // from_chars accepts no plus sign, so "e+20" is read from the 2, but "e-07" from the minus.
    std::from_chars(text.data() + mark + (text[mark + 1] == '+' ? 2 : 1), text.data() + text.size(), exponent);

    char decimal[64];
    // 0.00001 and 100000 are written in full, 1E+15 and 1E-06 with an exponent.
    if (exponent >= -5 && exponent < 15)
        return String(std::string(decimal, std::to_chars(decimal, std::end(decimal), value, std::chars_format::fixed).ptr).c_str());
    return String((std::string(text.substr(0, mark)) + 'E' + std::string(text.substr(mark + 1))).c_str());
}

}

locale_t plainLocale() {
    static const locale_t locale = [] {
        // A successful second call takes over the first locale, which must not be used afterwards.
        // If it fails, the first is still valid and serves instead. The result is shared by all
        // threads and never freed.
        const locale_t ascii = newlocale(LC_ALL_MASK, "C", nullptr), utf8 = newlocale(LC_CTYPE_MASK, "C.UTF-8", ascii);
        return utf8 ? utf8 : ascii;
    }();
    return locale;
}

String String816(std::string_view text) {
    std::wstring wide;
    // Each round consumes at least one byte and adds one character, so this is enough.
    wide.reserve(text.size());
    for (size_t position = 0; position < text.size();) wide += decode(text, position);
    return String(wide);
}

String String816(const char* text) { return text ? String816(std::string_view(text)) : String(); }

std::string String816Helper::convert(const wchar_t* text) {
    std::string bytes;
    for (; text && *text; ++text) encode(char32_t(*text), bytes);
    return bytes;
}

uint32_t Utf16Length(const wchar_t* text) {
    uint32_t length = 0;
    for (; text && *text; ++text) length += char32_t(*text) >= 0x10000 ? 2 : 1;
    return length;
}

std::u16string ToUtf16(const wchar_t* text) {
    std::u16string units;
    for (; text && *text; ++text) {
        const char32_t code = char32_t(*text);
        // U+1F600 becomes D83D DE00: 0xF600 >> 10 is 0x3D, and the low ten bits are 0x200. These
        // are the same before and after subtracting 0x10000.
        if (code < 0x10000) units += char16_t(code);
        else if (code < 0x110000) units += {char16_t(0xD800 + ((code - 0x10000) >> 10)), char16_t(0xDC00 + (code & 0x3FF))};
        else units += {char16_t(Replacement), char16_t(Replacement)};  // two units, as Utf16Length counts
    }
    return units;
}

String FromUtf16(const char16_t* text, uint32_t length) {
    if (!text) return String();
    std::wstring wide;
    wide.reserve(length);
    for (uint32_t i = 0; i < length; ++i) {
        char32_t code = text[i];
        // A surrogate without its partner is kept as a character of its own, and ToUtf16 writes it
        // back unchanged.
        if (code >= 0xD800 && code < 0xDC00 && i + 1 < length && text[i + 1] >= 0xDC00 && text[i + 1] < 0xE000) {
            code = 0x10000 + ((code - 0xD800) << 10) + (text[++i] - 0xDC00);
        }
        wide += wchar_t(code);
    }
    return String(wide);
}

String UTF8Util::UrlEncodeValue(const wchar_t* text) {
    std::wstring result;
    for (const char byte : String816Helper::convert(text)) {
        // strchr would also find a zero byte, but convert stops at the terminator and yields none.
        const bool plain = (byte >= '0' && byte <= '9') || (byte >= 'A' && byte <= 'Z') || (byte >= 'a' && byte <= 'z')
                           || std::strchr("-_.~", byte);
        if (plain) result += wchar_t(byte);
        else result += {L'%', L"0123456789ABCDEF"[uint8_t(byte) >> 4], L"0123456789ABCDEF"[byte & 15]};
    }
    return String(result);
}

wchar_t LowerCase(wchar_t character) {
    if (uint32_t(character) < 0x80) return character >= L'A' && character <= L'Z' ? character + 32 : character;
    return wchar_t(towlower_l(wint_t(character), plainLocale()));
}

wchar_t UpperCase(wchar_t character) {
    if (uint32_t(character) < 0x80) return character >= L'a' && character <= L'z' ? character - 32 : character;
    return wchar_t(towupper_l(wint_t(character), plainLocale()));
}

bool IsWordCharacter(wchar_t character) { return iswalnum_l(wint_t(character), plainLocale()); }

int32_t CompareNoCase(const wchar_t* a, const wchar_t* b) {
    if (!a) a = L"";
    if (!b) b = L"";
    for (;; ++a, ++b) {
        if (*a == *b) {  // nearly always
            if (!*a) return 0;
            continue;
        }
        const wchar_t left = LowerCase(*a), right = LowerCase(*b);
        // The order is that of the lowercase codes, not of a language: "_" (0x5F) comes before
        // "A", compared as 0x61. A string that is the beginning of the other comes first, as its
        // terminator is the smaller code.
        if (left != right) return left < right ? -1 : 1;
        if (!left) return 0;
    }
}

bool ParseLong(const wchar_t* text, int32_t* value, const wchar_t** end) {
    if (end) *end = text;
    if (!text) return false;
    wchar_t* stop = nullptr;
    const long long number = wcstoll_l(text, &stop, 10, plainLocale());
    // An overflowing number comes back as a limit of long long and thus fails the range test.
    // "12abc" succeeds with 12, and the end is at "a".
    if (stop == text || number < INT32_MIN || number > INT32_MAX) return false;
    if (end) *end = stop;
    *value = int32_t(number);
    return true;
}

bool ParseDouble(const wchar_t* text, double* value, const wchar_t** end) {
    if (end) *end = text;
    if (!text) return false;
    wchar_t* stop = nullptr;
    const double number = wcstod_l(text, &stop, plainLocale());
    // Whatever wcstod reads counts as a number, including "inf" and "nan"; "1e999" succeeds with
    // infinity.
    if (stop == text) return false;
    if (end) *end = stop;
    *value = number;
    return true;
}

double StringToValue(const wchar_t* text, wchar_t decimal, wchar_t grouping) {
    double value = 0;
    if ((!decimal || decimal == L'.') && !grouping) return ParseDouble(text, &value) ? value : 0;
    std::wstring number;
    for (; text && *text; ++text) {
        // With decimal "," and grouping ".", "1.234,5" becomes "1234.5". Grouping is tested first,
        // so it wins if both are the same character.
        if (grouping && *text == grouping) continue;
        number += decimal && *text == decimal ? L'.' : *text;
    }
    return ParseDouble(number.c_str(), &value) ? value : 0;
}

String ShortestText(double value) { return shortest(value); }
String ShortestText(float value) { return shortest(value); }

uint32_t HashProc(const wchar_t* text) {
    uint32_t hash = 2166136261u;
    // Takes each character whole and wraps modulo 2^32. Null and empty text share the starting
    // value.
    for (; text && *text; ++text) hash = (hash ^ uint32_t(*text)) * 16777619u;
    return hash;
}

}
