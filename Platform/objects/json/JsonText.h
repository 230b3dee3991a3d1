// Writes JSON text, UTF-8, value by value.
#pragma once
#include <string>
#include <string_view>
#include <utility>
#include <vector>
#include "com/types.h"

inline namespace tessarin {

class JsonText {
public:
    explicit JsonText(int32_t indentation = 0, bool escape = false) : indentation(indentation), escape(escape) {}

    // Names are only written inside objects; null is written as an empty name.
    void begin(const wchar_t* name, char bracket);   // '{' or '['
    bool end(char bracket);                          // bracket: the opening one; false if it is not the innermost open one
    void literal(const wchar_t* name, std::string_view text);   // a number, true, false or null
    void text(const wchar_t* name, const wchar_t* value);

    size_t depth() const { return open.size(); }
    std::string take() { return std::exchange(written, {}); }
    size_t size() const { return written.size(); }

private:
    void beginValue(const wchar_t* name);
    void line();
    void quote(const wchar_t* value);

    int32_t indentation;
    bool escape;
    std::string written;
    struct Level { char bracket; bool isEmpty; };
    std::vector<Level> open;
};

std::string numberText(double value);   // shortest text that reads back the same, with a point or exponent; "null" for NaN and infinity
std::string numberText(float value);

}
