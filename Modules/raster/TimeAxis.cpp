/*
 * Turns a CF time unit and its count into an OLE date. Parse splits the unit text into a unit
 * length and a start date, with the start's time already moved to UTC by timeOf. ToDate adds the
 * value to that start, gets a day number from dayNumber in the axis's own calendar, and splits the
 * number back into year, month and day by the same calendar's rules. Only then does dateOf count
 * the real days from 30 December 1899, so a model calendar's date keeps its name where the real
 * calendar has that day.
 */
#include "Modules/raster/TimeAxis.h"
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <tuple>
#include <cpl_string.h>

inline namespace tessarin {

namespace {

constexpr int monthStart[] = {0, 31, 59, 90, 120, 151, 181, 212, 243, 273, 304, 334};
constexpr int firstJulianDay = -719164, reform = -141427;  // 1 January 1 and 15 October 1582, in days since 1970

int startOf(int month, bool isLeapYear) { return monthStart[month - 1] + (month > 2 && isLeapYear); }

// The fraction is the time of day in negative dates (before 1900), too.
double dateOf(int year, int month, int day, double time) {
    using namespace std::chrono;
    // The day is added to the first of the month, so it may exceed the month's length: 30 February
    // 1999 of a 360-day calendar becomes 2 March.
    const sys_days date = sys_days(std::chrono::year(year) / month / 1) + std::chrono::days(day - 1),
                   start = std::chrono::year(1899) / December / 30;
    const double number = double((date - start).count());
    return number < 0 ? number - time : number + time;
}

// dayOfYear counts from 0 and must not be negative, or the loop would run past January. Day 59 is
// 1 March in a common year, where March starts at 59, but 29 February in a leap year, where it
// starts at 60.
double dateInYear(int year, int dayOfYear, bool isLeapYear, double time) {
    int month = 12;
    while (startOf(month, isLeapYear) > dayOfYear) --month;
    return dateOf(year, month, dayOfYear - startOf(month, isLeapYear) + 1, time);
}

// The time after a date ("T12:30:00", " 0:0:0.0 -6:00", " 12:30 +0530"), in days, converted to UTC.
double timeOf(const char* text) {
    char sign[2] = {};
    int hour = 0, minute = 0, end = 0, zoneHours = 0, zoneMinutes = 0;
    double second = 0;
    text += std::strspn(text, "t ");
    // The test for a digit keeps a zone without a time, such as "-6:00", from being read as the
    // hour. Each %n moves end behind the last field that was read, so missing minutes or seconds
    // stay 0 and the zone is looked for right there.
    if (*text >= '0' && *text <= '9') std::sscanf(text, "%d%n:%d%n:%lf%n", &hour, &end, &minute, &end, &second, &end);
    const int zone = std::sscanf(text + end, " %1[+-]%4d:%2d", sign, &zoneHours, &zoneMinutes);
    // "+0530" is read as the single number 530: the minutes, 530 % 100 = 30, must be taken before
    // the hours become 5. "-6:00" fills all three fields and skips this.
    if (zone == 2 && zoneHours >= 100) zoneMinutes = zoneHours % 100, zoneHours /= 100;
    const double zoneOffset = (zoneHours / 24.0 + zoneMinutes / 1440.0) * (*sign == '-' ? -1 : 1);
    // 12:30 +0530 gives 7:00. The result can be below 0 or above 1 day; ToDate carries that into
    // the date.
    return hour / 24.0 + minute / 1440.0 + second / 86400 - zoneOffset;
}

}

std::optional<TimeAxis> TimeAxis::Parse(const std::string& unit, const std::string& calendar) {
    static constexpr struct { const char* name; double days, months;
    } units[] = {{"nanosecond", 1 / 86400e9, 0},
                 {"microsecond", 1 / 86400e6, 0},
                 {"millisecond", 1 / 86400e3, 0},
                 {"msec", 1 / 86400e3, 0},
                 {"second", 1 / 86400.0, 0},
                 {"sec", 1 / 86400.0, 0},
                 {"s", 1 / 86400.0, 0},
                 {"minute", 1 / 1440.0, 0},
                 {"min", 1 / 1440.0, 0},
                 {"hour", 1 / 24.0, 0},
                 {"hr", 1 / 24.0, 0},
                 {"h", 1 / 24.0, 0},
                 {"day", 1, 0},
                 {"d", 1, 0},
                 {"week", 7, 0},
                 {"month", 0, 1},
                 {"year", 0, 12},
                 {"yr", 0, 12}};
    TimeAxis axis;
    const CPLString text = CPLString(unit).tolower();
    char name[32] = {};
    int end = 0;
    const int count = std::sscanf(text.c_str(), " %31s since %d-%d-%d%n", name, &axis.year, &axis.month, &axis.day, &end);
    // The month must be within 1 to 12 because it indexes monthStart. The day is only checked
    // against 31, as a surplus rolls into the next month.
    if (count < 4 || axis.month < 1 || axis.month > 12 || axis.day < 1 || axis.day > 31 || axis.year < -9999 || axis.year > 9999) return {};
    axis.time = timeOf(text.c_str() + end);
    std::string singular = name;
    // "hours" becomes "hour", while the unit "s" keeps its only letter.
    if (singular.size() > 1 && singular.back() == 's') singular.pop_back();
    for (const auto& entry : units)
        if (singular == entry.name) axis.days = entry.days, axis.months = entry.months;
    const bool isUsual = calendar.empty() || EQUAL(calendar.c_str(), "standard") || EQUAL(calendar.c_str(), "gregorian");
    if (isUsual && axis.year > 0) axis.calendar = Reformed;  // year 0 stands for any year
    if (EQUAL(calendar.c_str(), "noleap") || EQUAL(calendar.c_str(), "365_day")) axis.calendar = WithoutLeapDays;
    if (EQUAL(calendar.c_str(), "all_leap") || EQUAL(calendar.c_str(), "366_day")) axis.calendar = OnlyLeapYears;
    if (EQUAL(calendar.c_str(), "360_day")) axis.calendar = Months30;
    // A unit that is not in the table leaves both lengths 0, which means no axis.
    return axis.days > 0 || axis.months > 0 ? std::optional(axis) : std::nullopt;
}

double TimeAxis::dayNumber(int y, int m, int d) const {
    if (calendar == Months30) return 360.0 * y + 30 * (m - 1) + d - 1;
    // The enumerator's value is the length of the year in days, so it serves as the factor here
    // and as the divisor in ToDate.
    if (calendar >= WithoutLeapDays) return double(calendar) * y + startOf(m, calendar == OnlyLeapYears) + d - 1;
    // Counts 365.25 days a year, rounded down. 4 October 1582 gives -719164 + 577460 + 273 + 3 =
    // -141428, the day just before reform.
    if (calendar == Reformed && y > 0 && std::tuple(y, m, d) < std::tuple(1582, 10, 15))
        return firstJulianDay + (y - 1) * 1461 / 4 + startOf(m, y % 4 == 0) + d - 1;
    using namespace std::chrono;
    return double((sys_days(std::chrono::year(y) / m / 1) + std::chrono::days(d - 1)).time_since_epoch().count());
}

double TimeAxis::ToDate(double value) const {
    int y = year, m = month;
    double addedDays = value * days + time;
    if (months > 0) {
        // Whole months move the calendar month, and the rest counts as parts of 30 days: 1.5
        // months are one month and 15 days. The clamp is there because converting a double beyond
        // the range of int is undefined.
        const double wholeMonths = std::floor(value * months);
        const int count = y * 12 + m - 1 + int(std::clamp(wholeMonths, -1e6, 1e6));
        // Rounding down also works before year 0: a count of -1 is December of year -1, where
        // integer division would give month 0.
        y = int(std::floor(count / 12.0));
        m = count - y * 12 + 1;
        addedDays = (value * months - wholeMonths) * 30 + time;
    }
    addedDays = std::round(addedDays * 86400e3) / 86400e3;  // removes rounding errors of small units
    const double number = dayNumber(y, m, day) + std::floor(addedDays), fraction = addedDays - std::floor(addedDays);
    // Written as a negation so that NaN is caught as well. The limit keeps the int conversions and
    // products below in range.
    if (!(std::fabs(number) < 4e6)) return NAN;
    const int julian = int(number) - firstJulianDay;
    if (calendar == Reformed && julian >= 0 && number < reform) {  // keeps its Julian calendar date
        // Inverse of the sum in dayNumber. Day 1460 gives 5843 / 1461 + 1 = year 4, and 1460 -
        // 1095 = 365 is its 31 December; day 1461 starts year 5.
        const int calendarYear = (4 * julian + 3) / 1461 + 1;
        return dateInYear(calendarYear, julian - (calendarYear - 1) * 1461 / 4, calendarYear % 4 == 0, fraction);
    }
    if (calendar == Gregorian || calendar == Reformed) return dateOf(1970, 1, int(number) + 1, fraction);
    // Rounding down keeps dayOfYear from 0 upwards: day -1 of a 360-day calendar is day 359 of
    // year -1, 30 December.
    const int calendarYear = int(std::floor(number / int(calendar))), dayOfYear = int(number) - calendarYear * calendar;
    if (calendar == Months30) return dateOf(calendarYear, dayOfYear / 30 + 1, dayOfYear % 30 + 1, fraction);
    return dateInYear(calendarYear, dayOfYear, calendar == OnlyLeapYears, fraction);
}

}
