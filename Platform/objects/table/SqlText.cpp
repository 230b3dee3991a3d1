/*
 * Rewrites SQL from callers for SQLite and converts between day numbers and timestamp text.
 * translateCondition and translateStatement share translate, whose Translator copies the text to
 * the output in one pass from left to right and stops at the first thing it must refuse, so the
 * output is complete only if S_OK is returned. Date literals run through parseTimestamp and then
 * timestampText, which gives them the form of stored values. compareTimestamps reads both its
 * operands with parseTimestamp too, so literals and collation agree on what a timestamp is.
 */
#include "objects/table/SqlText.h"
#include <algorithm>
#include <array>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <strings.h>
#include "halvex/text.h"

inline namespace tessarin {

namespace tables {
namespace {

// A quote character inside the text is doubled, so it cannot end the string: O'Hara with ' becomes
// 'O''Hara'.
std::string quotedWith(std::string_view text, char quote) {
    std::string result(1, quote);
    for (const char c : text) {
        result += c;
        if (c == quote) result += c;
    }
    return result += quote;
}

bool isBlank(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }
// Bytes from 0x80 belong to words, which keeps UTF-8 names whole. The cast is needed because char
// may be signed.
bool isWordStart(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_' || uint8_t(c) >= 0x80; }
bool isDigit(char c) { return c >= '0' && c <= '9'; }
// The sizes must match first: a string_view has no terminator, and strncasecmp alone would accept
// a mere prefix.
bool isWord(std::string_view word, const char* other) {
    return word.size() == std::char_traits<char>::length(other) && strncasecmp(word.data(), other, word.size()) == 0;
}
template <size_t N> bool isAnyOf(std::string_view word, const std::array<const char*, N>& words) {
    return std::any_of(words.begin(), words.end(), [&](const char* other) { return isWord(word, other); });
}

// Keywords that are never replaced, even if a field has that name.
constexpr std::array operators{"and",  "or",   "not",  "in",   "is",  "null", "between", "like", "escape",  "select",   "from", "where",
                               "case", "when", "then", "else", "end", "as",   "exists",  "cast", "collate", "distinct", "set"};
constexpr std::array beforeTable{"from", "join", "into", "update"};

// Holds references to the names and the output and a view of the text, so all three must outlive
// it. Each take or copy method starts at `at`, appends one token to `out` and moves `at` behind
// it.
class Translator {
public:
    Translator(std::string_view text, const SqlNames& names, bool statement, std::string& out)
        : text(text), names(names), statement(statement), out(out) {}

    HRESULT run() {
        out.clear();
        while (at < text.size()) {
            const char c = text[at];
            // Skips the exchange below, so a table name is still expected after the blanks that
            // follow FROM.
            if (isBlank(c)) { out += ' '; ++at; continue; }
            const bool tableFollows = std::exchange(expectsTable, false);
            if (c == '\'' || c == '"' || c == '`') { if (!copyQuoted(c)) return E_INVALIDARG; }
            else if (c == '[') { if (!copyQuoted(']')) return E_INVALIDARG; }
            else if (tableFollows && (isWordStart(c) || isDigit(c))) takeTable();
            else if (isWordStart(c)) { if (!takeWord()) return E_INVALIDARG; }
            else if (isDigit(c)) takeNumber();
            else {
                if (next() == (c == '-' ? '-' : '*') && (c == '-' || c == '/')) return E_INVALIDARG;
                // SQLite would read a parameter that nobody binds as NULL instead of failing.
                if (c == '?' || c == ':' || c == '@' || c == '$' || c == '#' || c == '\0') return E_INVALIDARG;
                if (c == ';') {
                    // Semicolons and blanks may end a statement and are dropped from the output; a
                    // condition may contain no semicolon outside quotes.
                    if (!statement || text.find_first_not_of("; \t\r\n", at) != std::string_view::npos) return E_INVALIDARG;
                    break;
                }
                if (c == '(') ++depth;
                if (c == ')') {
                    // Must precede the decrement. For "a IN (1, 2)" at depth 0, listDepth is 1,
                    // and the closing parenthesis is met while depth is still 1.
                    if (depth == listDepth) listDepth = none;
                    // Checked at every parenthesis, not just at the end: "a) OR (b" has equal
                    // numbers of both but would break out of parentheses placed around it.
                    if (--depth < 0) return E_INVALIDARG;
                }
                out += c;
                ++at;
            }
        }
        return depth == 0 ? S_OK : E_INVALIDARG;
    }

private:
    char next() const { return at + 1 < text.size() ? text[at + 1] : '\0'; }

    bool copyQuoted(char quote) {  // a doubled quote stands for one and does not end the string
        size_t end = at + 1;
        for (;; ++end) {
            end = text.find(quote, end);
            if (end == std::string_view::npos) return false;
            // Brackets have no doubled form, so the first ] ends the name.
            if (quote == ']' || end + 1 >= text.size() || text[end + 1] != quote) break;
            ++end;
        }
        out += text.substr(at, end + 1 - at);
        at = end + 1;
        return true;
    }

    void takeTable() {
        // Dots and hyphens do not end the name, so "main.roads" reaches names.table in one piece.
        const size_t end = std::min(text.find_first_of(" \t\r\n,;()'\"", at), text.size());
        out += names.table ? names.table(std::string(text.substr(at, end - at))) : quotedName(text.substr(at, end - at));
        at = end;
    }

    bool takeWord() {
        size_t end = at;
        while (end < text.size() && (isWordStart(text[end]) || isDigit(text[end]) || text[end] == '$')) ++end;
        const std::string_view word = text.substr(at, end - at);
        // The next character that is not blank tells a function call, a qualifier or a date
        // literal from a plain name.
        const size_t after = std::min(text.find_first_not_of(" \t\r\n", end), text.size());
        const char follower = after < text.size() ? text[after] : '\0';
        const size_t start = std::exchange(negation, std::string::npos);
        if (isWord(word, "not")) negation = out.size();
        // Without a NOT directly before, `start` is npos and min yields the position of IN itself.
        // In "d NOT IN (" it is 2, the position of NOT, because a collation has to stand before
        // both words.
        if (isWord(word, "in") && follower == '(') list = std::min(start, out.size()), listDepth = depth + 1;
        if (isWord(word, "select") && depth == listDepth) listDepth = none;  // rows of a subquery are compared as their columns are
        at = end;
        if (follower == '\'' && (isWord(word, "date") || isWord(word, "timestamp"))) {
            // The first quote ends the literal; a doubled one needs no care, since no timestamp
            // contains a quote.
            const size_t close = text.find('\'', after + 1);
            double date;
            if (close == std::string_view::npos || !parseTimestamp(text.substr(after + 1, close - after - 1), &date)) return false;
            out += quotedText(timestampText(date));
            if (statement) {  // in a condition, the columns that need it have it
                std::string collation = " COLLATE ";
                collation.append(timestampCollation).append(" ");
                out += collation;
                // Clearing listDepth makes this happen once per list, however many dates it
                // contains. The insertion moves the text behind it, which is harmless as `list` is
                // not used again and `negation` is npos here.
                if (depth == listDepth) out.insert(list, collation), listDepth = none;  // IN uses the collation of its left operand
            }
            at = close + 1;
            return true;
        }
        expectsTable = isAnyOf(word, beforeTable);
        // The word after AS is a new name or the type in a CAST, so it is not looked up as a
        // field.
        const bool isAlias = std::exchange(expectsAlias, isWord(word, "as"));
        std::string column;
        if (names.column && !isAlias && follower != '(' && follower != '.' && !isAnyOf(word, operators))
            column = names.column(std::string(word));
        if (column.empty()) out += word; else out += column;
        return true;
    }

    void takeNumber() {  // also letters: 1e5, 0xFF
        size_t end = at;
        // A sign belongs to the number only after an e: "1e-5" is one token, "2-1" is not. The
        // first character is a digit, so text[end - 1] stays inside the token.
        while (end < text.size() && (isWordStart(text[end]) || isDigit(text[end]) || text[end] == '.'
                                     || ((text[end] == '+' || text[end] == '-') && (text[end - 1] == 'e' || text[end - 1] == 'E')))) ++end;
        out += text.substr(at, end - at);
        at = end;
    }

    const std::string_view text;
    const SqlNames& names;
    const bool statement;
    std::string& out;
    size_t at = 0;
    static constexpr int none = -1;
    int depth = 0, listDepth = none;  // depth of parentheses: now, and inside the last list of an IN operator
    size_t negation = std::string::npos, list = 0;  // in `out`: a NOT that no word has followed yet, and the [NOT] IN of that list
    bool expectsTable = false, expectsAlias = false;
};

HRESULT translate(const wchar_t* text, const SqlNames& names, std::string& sql, bool statement) {
    const std::string narrow = String816Helper::convert(text ? text : L"");
    return Translator(narrow, names, statement, sql).run();
}

constexpr std::chrono::sys_days dateZero{std::chrono::year(1899) / 12 / 30};
constexpr int64_t millisecondsADay = 86400000;

}

std::string quotedName(std::string_view name) { return quotedWith(name, '"'); }
std::string quotedText(std::string_view text) { return quotedWith(text, '\''); }

std::string timestampText(double date) {
    // Written as a negation so that NaN is refused too. The bound keeps the conversions to
    // integers in range and lies beyond the year 9999.
    if (!(std::fabs(date) < 3e6)) return {};
    // Example: -1.25 gives day -1, which is 1899-12-29, and 0.25 of a day, thus 06:00.
    const double day = std::trunc(date);  // before 1899-12-30 the time of day is still added forwards
    int64_t milliseconds = std::llround(std::fabs(date - day) * double(millisecondsADay)), days = int64_t(day);
    // Rounding can reach a full day: 0.999999999 gives 86400000 ms, which must become 00:00 of the
    // next day and not 24:00.
    if (milliseconds == millisecondsADay) { ++days; milliseconds = 0; }
    const std::chrono::year_month_day calendar = dateZero + std::chrono::days(days);
    const int year = int(calendar.year());
    if (year < 0 || year > 9999) return {};
    char text[64];
    const int seconds = int(milliseconds / 1000);
    snprintf(text, sizeof text, "%04d-%02u-%02uT%02d:%02d:%02d.%03dZ", year, unsigned(calendar.month()), unsigned(calendar.day()),
             seconds / 3600, seconds / 60 % 60, seconds % 60, int(milliseconds % 1000));
    return text;
}

// The lambdas move `at` forwards as they consume characters. *date is written only on success.
bool parseTimestamp(std::string_view text, double* date) {
    size_t at = 0;
    const auto number = [&](size_t maxDigits, int& value) {
        value = 0;
        const size_t start = at;
        while (at < text.size() && at - start < maxDigits && isDigit(text[at])) value = value * 10 + (text[at++] - '0');
        return at > start;
    };
    // `++at` is never 0, so it only adds the step to a successful match; without a match `at`
    // stays.
    const auto skip = [&](std::string_view characters) { return at < text.size() && characters.find(text[at]) != characters.npos && ++at; };
    const auto blanks = [&] { while (skip(" ")) {} };
    int year, month, day, hour = 0, minute = 0, second = 0, zone = 0;
    double fraction = 0;
    blanks();
    if (!number(4, year) || !skip("-/") || !number(2, month) || !skip("-/") || !number(2, day)) return false;
    if (skip("T ")) {
        blanks();
        // Minutes and seconds may be missing, but a colon demands digits: "17" is accepted, "17:"
        // is not.
        if (at < text.size() && (!number(2, hour) || (skip(":") && (!number(2, minute) || (skip(":") && !number(2, second))))))
            return false;
        if (skip(".,")) for (double unit = 0.1; at < text.size() && isDigit(text[at]); unit /= 10) fraction += unit * (text[at++] - '0');
        blanks();
        if (const int sign = skip("+") ? 1 : skip("-") ? -1 : 0) {
            int hours, minutes;
            if (!number(2, hours)) return false;
            skip(":");
            // The result is ignored because "+02" is valid; number has then set the minutes to 0.
            number(2, minutes);
            if (hours > 14 || minutes > 59) return false;  // "12-30" is not a time with a zone
            zone = sign * (hours * 3600 + minutes * 60);
        }
    }
    skip("Zz");
    blanks();
    const std::chrono::year_month_day calendar = std::chrono::year(year) / month / day;
    if (at != text.size() || !calendar.ok() || hour > 23 || minute > 59 || second > 59) return false;
    // The zone can move the time to another day. 2021-07-05T01:00+02:00 gives -3600 seconds, so
    // dayOffset is -1 and the time becomes 23:00 on July 4.
    const double seconds = hour * 3600 + minute * 60 + second - zone + fraction, dayOffset = std::floor(seconds / 86400);
    const double days = double((std::chrono::sys_days(calendar) - dateZero).count()) + dayOffset;
    // Before day zero the time is subtracted, as timestampText expects: day -1 at 06:00 is -1.25.
    const double time = (seconds - dayOffset * 86400) / 86400;
    *date = days < 0 ? days - time : days + time;
    return true;
}

int compareTimestamps(void*, int leftSize, const void* left, int rightSize, const void* right) {
    const std::string_view a(static_cast<const char*>(left), size_t(leftSize)), b(static_cast<const char*>(right), size_t(rightSize));
    double dateA, dateB;
    if (a == b || !parseTimestamp(a, &dateA) || !parseTimestamp(b, &dateB)) return a.compare(b);
    // Plain numbers would sort wrongly before day zero: -1.75 is 18:00 and later than -1.25, 06:00
    // of the same day. Pairs of day and time compare correctly.
    const auto parts = [](double date) { return std::pair(std::trunc(date), std::fabs(date - std::trunc(date))); };
    return parts(dateA) < parts(dateB) ? -1 : parts(dateA) > parts(dateB);
}

HRESULT translateCondition(const wchar_t* clause, const SqlNames& names, std::string& sql) { return translate(clause, names, sql, false); }
HRESULT translateStatement(const wchar_t* statement, const SqlNames& names, std::string& sql) {
    return translate(statement, names, sql, true);
}
}

}
