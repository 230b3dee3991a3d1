#pragma once
#include <functional>
#include <string>
#include <string_view>
#include "com/types.h"

inline namespace tessarin {

namespace tables {

std::string quotedName(std::string_view name);  // "name"
std::string quotedText(std::string_view text);  // 'text'

// Timestamps are stored as "2021-07-04T17:05:10.000Z", and thus sort correctly as strings. date: as in VT_DATE; outside the years 0 to 9999
// the result is empty.
std::string timestampText(double date);
// Reads "2021-07-04" or "2021/7/4", alone or with a time of day after T or a space; a time with a zone ("+02:00") is converted to UTC.
// Returns false for other strings.
bool parseTimestamp(std::string_view text, double* date);

// Collation for the timestamps of other programs, which use other forms too: "2021-07-05" equals "2021-07-05T00:00:00.000Z". Values that
// are not timestamps are compared as strings.
inline constexpr const char* timestampCollation = "norv_moment";
int compareTimestamps(void*, int leftSize, const void* left, int rightSize, const void* right);

// Functions that convert the names in a clause to SQL.
struct SqlNames {
    std::function<std::string(const std::string& word)> column;  // a field's quoted name, possibly with a collation; empty for other words
    std::function<std::string(const std::string& name)> table;  // a table's name for SQL
};

// Translates a caller's condition or statement for SQLite: date '...' becomes a stored timestamp, and the names of tables and known fields
// are quoted. Comments, parameters, unbalanced parentheses or quotes, and a second statement are E_INVALIDARG, so that a condition remains
// a single expression.
HRESULT translateCondition(const wchar_t* clause, const SqlNames& names, std::string& sql);
HRESULT translateStatement(const wchar_t* statement, const SqlNames& names, std::string& sql);

}

}
