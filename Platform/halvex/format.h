#pragma once
#include <cstdarg>
#include <string>
#include <vector>
#include "halvex/String.h"

inline namespace tessarin {

// An insert of a format string: "%-8.3lf", or numbered "%1!s!".
struct FormatInsert {
    int32_t number = 0;  // from 1; 0: the next argument
    std::string flags;
    int32_t width = -1, precision = -1;  // -1: none
    bool widthFromArgument = false, precisionFromArgument = false;
    enum Size { Normal, Half, Long, Long64 } size = Normal;
    wchar_t letter = 0;  // 0: no insert, the format has ended
};
enum class FormatRules { Printf, Message };  // Message: "%1" alone inserts a string, "%n" a new line

// Copies the plain text before the next insert, and reads the insert. False for a malformed message.
bool nextInsert(const wchar_t*& format, FormatRules rules, std::wstring& plain, FormatInsert& insert);
// The arguments of a "..." list, read with the types that the format letters specify.
std::vector<FormatArgument> listedArguments(const wchar_t* format, FormatRules rules, va_list arguments);
bool formatText(const wchar_t* format, FormatRules rules, const FormatArgument* arguments, size_t count, std::wstring& result);

}
