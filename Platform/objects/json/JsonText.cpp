/*
 * Builds JSON text in a string while a stack of open brackets decides on commas, line breaks and
 * names. Each value passes through beginValue(), which writes whatever has to stand before it;
 * begin() then pushes a level and end() pops it. Strings and names are both written by quote(), as
 * UTF-8 or, on request, as pure ASCII.
 */
#include "objects/json/JsonText.h"
#include <charconv>
#include <cmath>
#include "halvex/text.h"

inline namespace tessarin {

void JsonText::line() {
    // Without indentation the whole text stays on one line. With an indentation of 2 and two open
    // brackets, the new line starts with 4 spaces.
    if (indentation <= 0) return;
    written += '\n';
    written.append(size_t(indentation) * open.size(), ' ');
}

void JsonText::beginValue(const wchar_t* name) {
    if (open.empty()) return;
    // Clears the flag and tests its old value in one step: the first value in a bracket gets no
    // comma, each later one does.
    if (!std::exchange(open.back().isEmpty, false)) written += ',';
    line();
    if (open.back().bracket != '{') return;
    quote(name);
    written += indentation > 0 ? ": " : ":";
}

void JsonText::begin(const wchar_t* name, char bracket) {
    beginValue(name);
    written += bracket;
    open.push_back({bracket, true});
}

bool JsonText::end(char bracket) {
    if (open.empty() || open.back().bracket != bracket) return false;
    const bool isEmpty = open.back().isEmpty;
    // Popped before line() is called, so that the closing bracket is indented like the line of its
    // opening one. An empty object or array stays together as {} or [].
    open.pop_back();
    if (!isEmpty) line();
    written += bracket == '{' ? '}' : ']';
    return true;
}

void JsonText::literal(const wchar_t* name, std::string_view text) {
    beginValue(name);
    written += text;
}

void JsonText::text(const wchar_t* name, const wchar_t* value) {
    beginValue(name);
    quote(value);
}

void JsonText::quote(const wchar_t* value) {
    static constexpr char digits[] = "0123456789abcdef";
    const auto escapeUnit = [&](uint32_t code) {
        written += "\\u";
        for (int shift = 12; shift >= 0; shift -= 4) written += digits[code >> shift & 15];
    };
    written += '"';
    for (; value && *value; ++value) {
        // Each wchar_t is taken as one whole character; null text is written as "".
        uint32_t code = uint32_t(*value);
        if (code >= 0xD800 && code < 0xE000) code = 0xFFFD;   // half of a surrogate pair is not a character
        if (code > 0x10FFFF) code = 0xFFFD;
        if (code == '"' || code == '\\') written += '\\', written += char(code);
        else if (code == '\n') written += "\\n";
        else if (code == '\r') written += "\\r";
        else if (code == '\t') written += "\\t";
        else if (code < 0x20) escapeUnit(code);
        else if (code < 0x80) written += char(code);
        else if (escape) {
            if (code < 0x10000) escapeUnit(code);
            else escapeUnit(0xD800 + ((code - 0x10000) >> 10)), escapeUnit(0xDC00 + ((code - 0x10000) & 0x3FF));
        }
        else if (code < 0x800) written += char(0xC0 | code >> 6), written += char(0x80 | (code & 0x3F));
        else if (code < 0x10000)
            written += char(0xE0 | code >> 12), written += char(0x80 | (code >> 6 & 0x3F)), written += char(0x80 | (code & 0x3F));
        else
            written += char(0xF0 | code >> 18), written += char(0x80 | (code >> 12 & 0x3F)), written += char(0x80 | (code >> 6 & 0x3F)),
                written += char(0x80 | (code & 0x3F));
    }
    written += '"';
}

namespace {
template <class T> std::string shortest(T value) {
    // JSON has no form for NaN and infinity.
    if (!std::isfinite(value)) return "null";
    char text[64];
    const auto end = std::to_chars(text, text + sizeof text, value).ptr;
    std::string result(text, end);
    // A whole number such as 3 comes out of to_chars as "3"; written as "3.0" it stays distinct
    // from an integer.
    if (result.find_first_of(".e") == std::string::npos) result += ".0";
    return result;
}
}
std::string numberText(double value) { return shortest(value); }
// Kept apart from the double version because widening adds digits: 0.1f is "0.1" as a float, but
// "0.10000000149011612" as a double.
std::string numberText(float value) { return shortest(value); }

}
