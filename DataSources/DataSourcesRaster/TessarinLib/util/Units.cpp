/*
 * Translates between unit names, numeric unit codes and lengths in days. Names and codes meet in
 * constant tables, which codeOf searches by text and nameOf by code, each stopping at the first
 * match. The public functions add what differs around such a search: putting the prefix on or
 * cutting it off, respecting case or not, and choosing the answer for an unknown name.
 * GetTimeConversionFactor needs no table: it settles the length of a year from the calendar first
 * and derives months from it. No state is kept between calls.
 */
#include "util/Units.h"
#include <cwchar>

inline namespace tessarin {

namespace {

struct Name { const wchar_t* text; int32_t code; };

// The first entry has to remain the unknown unit, because TimeUnitsToString falls back to its
// text.
constexpr Name timeUnitNames[]{{L"norvTimeUnitsUnknown", 0}, {L"norvTimeUnitsMilliseconds", 1}, {L"norvTimeUnitsSeconds", 2},
                               {L"norvTimeUnitsMinutes", 3}, {L"norvTimeUnitsHours", 4},        {L"norvTimeUnitsDays", 5},
                               {L"norvTimeUnitsWeeks", 6},   {L"norvTimeUnitsMonths", 7},       {L"norvTimeUnitsYears", 8},
                               {L"norvTimeUnitsDecades", 9}, {L"norvTimeUnitsCenturies", 10},   {L"norvTimeUnitsQuarters", 11},
                               {L"norvTimeUnitsDekads", 12}, {L"norvTimeUnitsPentads", 13}};
// No word may have the code 0 here, since StringToTimeUnits reads 0 as "not in this table" and
// goes on to the prefixed names.
constexpr Name plainTimeWords[]{{L"Centurily", 10}, {L"Century", 10},   {L"Decadely", 9}, {L"Decade", 9},   {L"Yearly", 8},
                                {L"Year", 8},       {L"Monthly", 7},    {L"Month", 7},    {L"Weekly", 6},   {L"Week", 6},
                                {L"Daily", 5},      {L"Day", 5},        {L"Hourly", 4},   {L"Hour", 4},     {L"Minutely", 3},
                                {L"Minute", 3},     {L"Quarterly", 11}, {L"Quarter", 11}, {L"Dekadly", 12}, {L"Dekad", 12},
                                {L"Pentadly", 13},  {L"Pentad", 13}};
// Each text must start with the four letters "norv", which NorvUnitsToString cuts off by position.
// The codes have gaps after 17, 104, and 202, and ParseNorvUnitsName accepts the first block
// alone.
constexpr Name unitNames[]{{L"norvUnknownUnits", 0},
                           {L"norvInches", 1},
                           {L"norvPoints", 2},
                           {L"norvFeet", 3},
                           {L"norvYards", 4},
                           {L"norvMiles", 5},
                           {L"norvNauticalMiles", 6},
                           {L"norvMillimeters", 7},
                           {L"norvCentimeters", 8},
                           {L"norvMeters", 9},
                           {L"norvKilometers", 10},
                           {L"norvDecimalDegrees", 11},
                           {L"norvDecimeters", 12},
                           {L"norvIntInches", 13},
                           {L"norvIntFeet", 14},
                           {L"norvIntYards", 15},
                           {L"norvIntMiles", 16},
                           {L"norvIntNauticalMiles", 17},
                           {L"norvMetersPerSecond", 100},
                           {L"norvKilometersPerHour", 101},
                           {L"norvKnots", 102},
                           {L"norvFeetPerSecond", 103},
                           {L"norvMilesPerHour", 104},
                           {L"norvCelsius", 200},
                           {L"norvFahrenheit", 201},
                           {L"norvKelvin", 202},
                           {L"norvAmplitude", 300},
                           {L"norvIntensity", 301},
                           {L"norvAmplitudeDB", 302},
                           {L"norvIntensityDB", 303}};

// The caller picks a fallback that suits its table: 0 for time units, where it also means unknown,
// but -1 for unitNames, where 0 is a listed code.
template <size_t n> int32_t codeOf(const Name (&names)[n], const String& text, bool anyCase, int32_t fallback) {
    for (const Name& name : names)
        if (anyCase ? text.CompareNoCase(name.text) == 0 : text.Compare(name.text) == 0) return name.code;
    return fallback;
}

// The result points into the constant table, so it stays valid and must not be freed.
template <size_t n> const wchar_t* nameOf(const Name (&names)[n], int32_t code) {
    for (const Name& name : names) if (name.code == code) return name.text;
    return nullptr;
}

bool isOneOf(const String& text, std::initializer_list<const wchar_t*> words) {
    for (const wchar_t* word : words) if (text.CompareNoCase(word) == 0) return true;
    return false;
}

}

int32_t ParseNorvUnitsName(const wchar_t* name) {
    // The full name in exact case is required: "norvMeters" gives 9, "Meters" gives E_FAIL.
    // "norvKnots" is found as 102 and then refused by the range check.
    const int32_t code = codeOf(unitNames, name, false, -1);
    return code >= 0 && code <= 17 ? code : E_FAIL;
}

namespace RasterUtil {

norvTimeUnits StringToTimeUnits(const wchar_t* name) {
    String text(name);
    if (const int32_t code = codeOf(plainTimeWords, text, true, 0)) return norvTimeUnits(code);
    // "days" is not a plain word, so it becomes "norvTimeUnitsdays" and matches code 5, because
    // the search ignores case.
    if (!text.BeginsWithNoCase(L"norvTimeUnits")) text = String(L"norvTimeUnits") + text;
    return norvTimeUnits(codeOf(timeUnitNames, text, true, 0));
}

String TimeUnitsToString(norvTimeUnits units) {
    const wchar_t* const name = nameOf(timeUnitNames, units);
    return name ? name : timeUnitNames[0].text;
}

int32_t StringToNorvUnits(const wchar_t* name) {
    if (!name || !*name) return E_INVALIDARG;
    // Case counts in both the prefix test and the search: "Meters" gives 9, while "meters" becomes
    // "norvmeters" and gives -1.
    return codeOf(unitNames, std::wcsncmp(name, L"norv", 4) ? String(L"norv") + name : String(name), false, -1);
}

String NorvUnitsToString(int32_t units) {
    const wchar_t* const name = nameOf(unitNames, units);
    return name ? name + 4 : L"";
}

HRESULT GetTimeConversionFactor(const wchar_t* unit, const wchar_t* calendar, double* days) {
    if (!unit || !calendar) return E_INVALIDARG;
    if (!days) return E_POINTER;
    const String unitName(unit), calendarName(calendar);
    double year;
    // 365.2425 is the mean Gregorian year, with 97 leap days in 400 years. The calendar "None"
    // returns 0 days before the unit is looked at.
    if (calendarName.IsEmpty() || isOneOf(calendarName, {L"proleptic_gregorian", L"gregorian", L"standard"})) year = 365.2425;
    else if (isOneOf(calendarName, {L"noleap", L"365_day"})) year = 365;
    else if (isOneOf(calendarName, {L"all_leap", L"366_day"})) year = 366;
    else if (isOneOf(calendarName, {L"360_day"})) year = 360;
    else if (isOneOf(calendarName, {L"julian"})) year = 365.25;
    else if (isOneOf(calendarName, {L"None"})) { *days = 0; return S_OK; }
    else return E_INVALIDARG;
    // A month is a twelfth of the chosen year: 30 days for "360_day", 30.436875 for Gregorian.
    // Days and shorter units do not depend on the calendar. An unknown unit leaves *days
    // untouched.
    if (isOneOf(unitName, {L"year", L"years"})) *days = year;
    else if (isOneOf(unitName, {L"month", L"months"})) *days = year == 365 ? 365 * (1.0 / 12) : year / 12;
    else if (isOneOf(unitName, {L"day", L"days"})) *days = 1;
    else if (isOneOf(unitName, {L"h", L"hr", L"hour", L"hours"})) *days = 1.0 / 24;
    else if (isOneOf(unitName, {L"min", L"minute", L"minutes"})) *days = 1.0 / 1440;
    else if (isOneOf(unitName, {L"s", L"sec", L"second", L"seconds"})) *days = 1.0 / 86400;
    else return E_INVALIDARG;
    return S_OK;
}

}

}
