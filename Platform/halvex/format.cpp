/*
 * Expands format strings with one parser for two notations, printf and numbered message inserts.
 * nextInsert copies plain text and describes the next insert; formatText calls it in a loop and
 * hands the insert with its argument to writeInsert. A "..." list carries no types, so
 * listedArguments first runs the same parser over the format to learn them, and only then reads
 * the arguments. From there on, the stored kind of an argument, not the format letter, tells how
 * its value is held.
 */
#include "halvex/format.h"
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <cwchar>
#include "halvex/locale.h"
#include "halvex/records.h"
#include "halvex/text.h"

inline namespace tessarin {

namespace {

constexpr int32_t LargestWidth = 100'000;  // a damaged format must not request gigabytes of spaces

bool isDigit(wchar_t character) { return character >= L'0' && character <= L'9'; }

// The cap applies after each digit, so number * 10 cannot overflow: 999999999 reaches 99999, then
// 100000, and stays there while the remaining digits are still consumed.
int32_t readNumber(const wchar_t*& position) {
    int32_t number = 0;
    for (; isDigit(*position); ++position) number = std::min(number * 10 + int32_t(*position - L'0'), LargestWidth);
    return number;
}

// Flags, width, precision, size and letter.
bool readLetters(const wchar_t*& position, FormatInsert& insert) {
    while (*position && std::wcschr(L"-+ #0", *position)) insert.flags += char(*position++);
    // A "*" is only noted here; formatText fetches the value later.
    const auto readSize = [&](int32_t& value, bool& fromArgument) {
        if (*position == L'*') { fromArgument = true; ++position; }
        else value = readNumber(position);
    };
    // A leading 0 has already been taken as a flag, so "%08X" has the flag 0 and the width 8.
    // Without a digit or star the width stays -1.
    if (*position == L'*' || isDigit(*position)) readSize(insert.width, insert.widthFromArgument);
    // The comma expression steps over the point before readSize looks at the text. A point without
    // digits gives precision 0, as in printf.
    if (*position == L'.') readSize(insert.precision, (++position, insert.precisionFromArgument));
    for (;; ++position) {
        // The loop's own increment makes the third step past "I64".
        if (std::wcsncmp(position, L"I64", 3) == 0) { insert.size = FormatInsert::Long64; position += 2; }
        else if (std::wcsncmp(position, L"I32", 3) == 0) { insert.size = FormatInsert::Long; position += 2; }
        else if (*position == L'h') insert.size = FormatInsert::Half;
        else if (*position == L'l') insert.size = insert.size == FormatInsert::Long ? FormatInsert::Long64 : FormatInsert::Long;
        else if (*position == L'w') insert.size = FormatInsert::Long;
        else if (*position && std::wcschr(L"IjzqtL", *position)) insert.size = FormatInsert::Long64;
        else break;
    }
    if (!*position) return false;
    insert.letter = *position++;
    return true;
}

bool isNarrow(const FormatInsert& insert) {
    // "%S", "%hs" and "%hS" are narrow, "%ls" and "%lS" wide.
    return insert.size == FormatInsert::Half || (insert.letter == L'S' && insert.size == FormatInsert::Normal);
}

FormatArgument::Kind kindOf(const FormatInsert& insert) {
    // wcschr also finds the final null of its set, so a letter of 0 would pass as a string. Call
    // this only for an insert that has a letter.
    if (std::wcschr(L"sSZ", insert.letter)) return isNarrow(insert) ? FormatArgument::Narrow : FormatArgument::Wide;
    if (std::wcschr(L"eEfFgGaA", insert.letter)) return FormatArgument::Real;
    if (insert.letter == L'p') return FormatArgument::Address;
    return std::wcschr(L"uxXo", insert.letter) ? FormatArgument::Unsigned : FormatArgument::Signed;
}

void pad(const FormatInsert& insert, const std::wstring& text, std::wstring& result) {
    // A width of -1 gives no blanks, and a text longer than the width is not cut.
    const size_t blanks = insert.width > int32_t(text.length()) ? size_t(insert.width) - text.length() : 0;
    const bool isLeftAligned = insert.flags.find('-') != std::string::npos;
    if (!isLeftAligned) result.append(blanks, L' ');
    result += text;
    if (isLeftAligned) result.append(blanks, L' ');
}

template <class Value> void print(const FormatInsert& insert, const char* letter, Value value, std::wstring& result) {
    // Width and precision become stars and are passed as ints: "%-8.3lf" turns into "%-*.*f". The
    // size prefix comes with letter, because it must fit Value and not what the format said.
    const std::string format = '%' + insert.flags + (insert.width >= 0 ? "*" : "") + (insert.precision >= 0 ? ".*" : "") + letter;
    char small[128];
    std::string large;
    const auto write = [&](char* buffer, size_t size) {
        // snprintf takes its decimal point from the current locale, but a format promises ".".
        const ScopedPlainLocale plain;
        if (insert.width >= 0 && insert.precision >= 0)
            return std::snprintf(buffer, size, format.c_str(), insert.width, insert.precision, value);
        // Just one of the two is set and the other is negative, so the larger one is the value for
        // the single star.
        if (insert.width >= 0 || insert.precision >= 0)
            return std::snprintf(buffer, size, format.c_str(), std::max(insert.width, insert.precision), value);
        return std::snprintf(buffer, size, format.c_str(), value);
    };
    const int length = write(small, sizeof small);
    // snprintf returns the length it needs without the final null, so 127 characters still fit and
    // 128 take the larger buffer. A negative result is an error and adds nothing.
    if (length < int(sizeof small)) result.append(small, small + std::max(length, 0));
    else {
        // One more for the null that snprintf writes; end() - 1 keeps it out of the result.
        large.resize(size_t(length) + 1);
        write(large.data(), large.size());
        result.append(large.begin(), large.end() - 1);
    }
}

int64_t toInteger(const FormatArgument& argument) {
    // Values of up to 32 bits are sign-extended from the low half: 4294967295u becomes -1, which
    // is what "%d" shows. The unsigned letters cast back to uint32_t and get 4294967295 again.
    if (argument.kind != FormatArgument::Real) return argument.size > 4 ? argument.integer : int32_t(argument.integer);
    return saturated<int64_t>(argument.real);
}

void writeText(const FormatInsert& insert, const FormatArgument& argument, std::wstring& result) {
    const size_t limit = insert.precision >= 0 ? size_t(insert.precision) : SIZE_MAX;  // with a precision, no final null is needed
    // The pointers share a union, so this test covers narrow strings, too. The precision also cuts
    // the placeholder: "%.2s" gives "(n".
    if (!argument.wide) return pad(insert, std::wstring(L"(null)").substr(0, limit), result);
    if (argument.kind == FormatArgument::Wide) return pad(insert, std::wstring(argument.wide, wcsnlen(argument.wide, limit)), result);
    // For narrow text the precision counts bytes, as it is applied before the conversion.
    pad(insert, static_cast<const wchar_t*>(String816(std::string_view(argument.narrow, strnlen(argument.narrow, limit)))), result);
}

void writeInsert(const FormatInsert& insert, const FormatArgument& argument, std::wstring& result) {
    // A string is written as text whatever the letter, so "%d" does not print its address.
    if (argument.kind == FormatArgument::Wide || argument.kind == FormatArgument::Narrow) return writeText(insert, argument, result);

    const int64_t integer = toInteger(argument);
    const bool real = argument.kind == FormatArgument::Real;
    const bool is32Bit = !real && argument.size <= 4;
    switch (insert.letter) {
    case L'e': case L'E': case L'f': case L'F': case L'g': case L'G': case L'a': case L'A': {
        const char letter[]{char(insert.letter), 0};
        // An unsigned value goes through uint64_t, because above INT64_MAX the signed one would be
        // negative.
        return print(insert, letter,
                     real                                        ? argument.real
                     : argument.kind == FormatArgument::Unsigned ? double(uint64_t(argument.integer))
                                                                 : double(integer),
                     result);
    }
    case L'u': case L'x': case L'X': case L'o': {
        const char letters[]{'l', 'l', char(insert.letter), 0};
        // letters + 2 skips "ll". A 32-bit E_FAIL gives 80004005 this way; extended to 64 bits it
        // would be FFFFFFFF80004005.
        if (is32Bit) return print(insert, letters + 2, uint32_t(integer), result);
        return print(insert, letters, static_cast<unsigned long long>(integer), result);
    }
    // A char can be negative: the byte E9, held as -23, is masked back to E9 instead of being
    // sign-extended.
    case L'c': case L'C': return pad(insert, std::wstring(1, wchar_t(argument.size == 1 ? integer & 0xFF : integer)), result);
    case L'p': {
        wchar_t digits[17];
        std::swprintf(digits, 17, L"%016llX", static_cast<unsigned long long>(integer));
        return pad(insert, digits, result);
    }
    case L'n': return;  // would write into the caller's memory
    case L's': case L'S':
        if (real) return pad(insert, static_cast<const wchar_t*>(ShortestText(argument.real)), result);
        // Takes the stored value, not integer: 4294967295u is -1 there, and "llu" would write
        // 18446744073709551615.
        if (argument.kind == FormatArgument::Unsigned)
            return print(insert, "llu", static_cast<unsigned long long>(argument.integer), result);
        [[fallthrough]];
    default: return print(insert, "lld", static_cast<long long>(integer), result);
    }
}

}

// Appends to plain without clearing it, so formatText can pass its result directly. The end of the
// format returns true with letter 0.
bool nextInsert(const wchar_t*& format, FormatRules rules, std::wstring& plain, FormatInsert& insert) {
    insert = {};
    while (*format) {
        const wchar_t* mark = format + std::wcscspn(format, L"%");
        plain.append(format, mark);
        format = mark;
        if (!*format) return true;
        ++format;
        if (*format == L'%') { plain += *format++; continue; }

        // A separate cursor, since the 5 of a printf "%5d" turns out to be a width and must be
        // read again from format.
        const wchar_t* number = format;
        if (*number >= L'1' && *number <= L'9') {
            insert.number = readNumber(number);
            if (*number == L'!') {
                const bool read = readLetters(++number, insert) && *number == L'!';
                if (read) { format = number + 1; return true; }
                if (rules == FormatRules::Message) return false;
                // readLetters may have filled some fields before it failed, and they must not leak
                // into the second reading.
                insert = {};
            } else if (rules == FormatRules::Message) {
                insert.letter = L's';
                format = number;
                // "%99" is the highest plain insert; "%100" makes the message malformed.
                return insert.number < 100;
            } else insert.number = 0;
        }
        if (rules == FormatRules::Message) {
            if (!*format) return false;
            const wchar_t character = *format++;
            // "%0" ends the message. The empty format makes later calls report the end as well.
            if (character == L'0') { format = L""; return true; }
            plain += character == L'n'   ? L'\n'
                     : character == L'r' ? L'\r'
                     : character == L't' ? L'\t'
                     : character == L'b' ? L' '
                                         : character;
            continue;
        }
        if (!readLetters(format, insert)) insert = {};  // an incomplete insert at the end is dropped
        return true;
    }
    return true;
}

std::vector<FormatArgument> listedArguments(const wchar_t* format, FormatRules rules, va_list arguments) {
    struct ArgumentType { FormatArgument::Kind kind = FormatArgument::Wide; uint8_t size = 8; };
    // One slot for each argument position. A va_list is read forward, so "%2!s! before %1!d!" must
    // yield integer, then wide string, before the first va_arg. A slot that no insert names keeps
    // the default, a wide string pointer.
    std::vector<ArgumentType> argumentTypes;
    std::wstring ignored;
    for (FormatInsert insert; nextInsert(format, rules, ignored, insert) && insert.letter;) {
        if (insert.widthFromArgument) argumentTypes.push_back({FormatArgument::Signed, 4});
        if (insert.precisionFromArgument) argumentTypes.push_back({FormatArgument::Signed, 4});
        // An unnumbered insert takes the slot after those found so far, including its own stars:
        // "%*d" makes two 4-byte slots. The cap keeps a number such as 100000 from creating as
        // many slots.
        const size_t index = insert.number ? size_t(std::min(insert.number, 99)) - 1 : argumentTypes.size();
        if (index >= argumentTypes.size()) argumentTypes.resize(index + 1);
        const FormatArgument::Kind kind = kindOf(insert);
        const bool isNumber = kind == FormatArgument::Signed || kind == FormatArgument::Unsigned;
        // "l" means 32 bits here, so 64-bit integers have to come with "ll", "I64" or another
        // Long64 prefix.
        argumentTypes[index] = {kind, uint8_t(isNumber && insert.size != FormatInsert::Long64 ? 4 : 8)};
    }
    std::vector<FormatArgument> list;
    for (const ArgumentType& type : argumentTypes) {
        // "..." promotes float to double, so "%f" and "%lf" read alike.
        if (type.kind == FormatArgument::Real) list.emplace_back(va_arg(arguments, double));
        else if (type.kind == FormatArgument::Wide) list.emplace_back(va_arg(arguments, const wchar_t*));
        else if (type.kind == FormatArgument::Narrow) list.emplace_back(va_arg(arguments, const char*));
        else if (type.kind == FormatArgument::Address) list.emplace_back(va_arg(arguments, const void*));
        else if (type.size == 8) list.emplace_back(va_arg(arguments, int64_t));
        else list.emplace_back(va_arg(arguments, int32_t));
    }
    return list;
}

bool formatText(const wchar_t* format, FormatRules rules, const FormatArgument* arguments, size_t count, std::wstring& result) {
    size_t next = 0;
    const auto fromArgument = [&](int32_t& value) {
        // Clamped in 64 bits before narrowing, so a huge value does not wrap. A missing argument
        // gives -1.
        value = next < count ? int32_t(std::clamp<int64_t>(toInteger(arguments[next]), -LargestWidth, LargestWidth)) : -1;
        ++next;
    };
    for (FormatInsert insert;;) {
        if (!nextInsert(format, rules, result, insert)) return false;
        if (!insert.letter) return true;
        if (insert.widthFromArgument) {
            fromArgument(insert.width);
            // As in printf, a negative width argument means left-aligned: -6 becomes the flag "-"
            // and the width 6.
            if (insert.width < 0) { insert.flags += '-'; insert.width = -insert.width; }
        }
        if (insert.precisionFromArgument) fromArgument(insert.precision);
        // Numbered inserts leave next alone. Stars have already moved it, so in "%*d" the value is
        // the argument after the width.
        const size_t index = insert.number ? size_t(insert.number) - 1 : next++;
        if (index < count) writeInsert(insert, arguments[index], result);
        else pad(insert, L"(null)", result);
    }
}

String& String::FormatList(const wchar_t* format, const FormatArgument* arguments, size_t count) {
    std::wstring result;  // an argument may be this very string
    // The result can be ignored, since nextInsert returns false only under the Message rules.
    formatText(format ? format : L"", FormatRules::Printf, arguments, count, result);
    // Made from a std::wstring, the string is not null even if the result is empty.
    return *this = String(result);
}

String& String::FormatV(const wchar_t* format, va_list arguments) {
    const std::vector<FormatArgument> list = listedArguments(format ? format : L"", FormatRules::Printf, arguments);
    // The list holds pointers to the caller's strings, not copies, so it is used up before
    // returning.
    return FormatList(format, list.data(), list.size());
}

}
