#pragma once
#include "platform.h"

inline namespace tessarin {

// Names that can be inserted into a statement unchanged: letters, digits, "_" and ".", no digit first, or one delimited name. Anything else
// could change what the statement does.
inline bool isSqlName(const wchar_t* name) {
    const String text(name);
    const int32_t length = text.Length();
    if (length > 2 && (text[0] == L'"' || text[0] == L'[')) {
        const wchar_t end = text[0] == L'"' ? L'"' : L']';
        return text[length - 1] == end && text.Find(end, 1) == length - 1;
    }
    bool isStart = true;
    for (int32_t i = 0; i < length; ++i) {
        const wchar_t c = text[i];
        const bool isDigit = c >= L'0' && c <= L'9';
        if (c != L'.' && c != L'_' && !IsWordCharacter(c)) return false;
        if (isStart && (isDigit || c == L'.')) return false;
        isStart = c == L'.';
    }
    return length > 0 && !isStart;
}

}
