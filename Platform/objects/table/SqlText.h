#pragma once
#include <functional>
#include <string>
#include <string_view>
#include "com/types.h"

inline namespace tessarin {

namespace tables {

std::string quotedName(std::string_view name);  // "name"
std::string quotedText(std::string_view text);  // 'text'

// Moments are stored as "2021-07-04T17:05:10.000Z": such texts compare like the moments. Dates are those of Variant; beyond the years 0 to
// 9999: empty.
std::string timestampText(double date);
// "2021-07-04" or "2021/7/4", then a time of day, separated by T or a blank; one with a zone ("+02:00") becomes UTC. False for all else
bool parseTimestamp(std::string_view text, double* date);

// How SQLite compares the moments of other programs, which have other forms too: "2021-07-05" equals "2021-07-05T00:00:00.000Z". What is no
// moment is compared as text.
inline constexpr const char* timestampCollation = "norv_moment";
int compareTimestamps(void*, int leftSize, const void* left, int rightSize, const void* right);

// What a clause may refer to.
struct SqlNames {
    std::function<std::string(const std::string& word)> column;  // a field's quoted name, perhaps with a collation; empty for another word
    std::function<std::string(const std::string& name)> table;  // a table's name for SQL
};

// Translates a caller's condition or statement for SQLite: date '...' becomes a stored timestamp, and the names of tables and known fields
// are quoted. Comments, parameters, unbalanced parentheses or quotes, and a second statement are E_INVALIDARG, so that a condition remains
// a single expression.
HRESULT translateCondition(const wchar_t* clause, const SqlNames& names, std::string& sql);
HRESULT translateStatement(const wchar_t* statement, const SqlNames& names, std::string& sql);

}

}
