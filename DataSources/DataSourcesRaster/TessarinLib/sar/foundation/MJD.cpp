/*
 * Converts UTC date and time text to day counts and Modified Julian Dates back to text. Text with
 * a time passes through readDateTime, which checks layout and ranges; dayNumberOf then turns the
 * date into a whole day number, from which the Julian, Modified Julian and 1970-based results are
 * derived. Results come as a double or, without rounding, as separate integers. An MJD object runs
 * these conversions once in its constructor, and its getters only read the stored results, with -1
 * or NaN marking a failed conversion.
 */
#include "sar/foundation/MJD.h"
#include <algorithm>
#include <chrono>
#include <cmath>
#include "sar/foundation/OrNull.h"
#include "sar/foundation/SARUtil.h"
#include "sar/foundation/SARUtilString.h"

inline namespace tessarin {

namespace {

constexpr int64_t nanosecondsOfSecond = 1'000'000'000, nanosecondsOfDay = 86'400 * nanosecondsOfSecond;
// Modified Julian days begin at midnight, so a whole day number is enough as origin. Example:
// 1970-01-01 has Modified Julian Date 2,440,588 - 2,400,001 = 40,587.
constexpr int64_t dayNumberOfMJD = 2'400'001;  // the day that begins at Modified Julian Date 0
constexpr int64_t dayNumberOf1970 = 2'440'588;

// The initial -1 and NaN reach callers as the marks of a failed parse. The seconds are held twice:
// `seconds` as a double, `second` and `nanoseconds` as exact integers.
struct DateTime {
    int day = -1, hour = -1, minute = -1, month = -1, second = -1, year = -1;
    int64_t nanoseconds = -1;
    double seconds = NAN;  // with their fraction

    double secondsOfDay() const { return hour * 3600.0 + minute * 60.0 + seconds; }
    int64_t nanosecondsOfDay() const { return (hour * 3600LL + minute * 60LL + second) * nanosecondsOfSecond + nanoseconds; }
};

bool readInteger(const std::string& text, size_t start, size_t length, int& number) {
    return SARUtilString::ToInteger(text.substr(start, length).c_str(), number);
}

// "7", "07.25" or "07,25", and nothing else: a zone offset would change the time.
bool readSeconds(std::string text, DateTime& time) {
    if (text.ends_with('Z')) text.pop_back();
    // Without a separator, `point` is the length of the text; the limits on this line and the next
    // keep substr from starting beyond the end, which would throw.
    const size_t point = std::min(text.find_first_of(".,"), text.size());
    std::string fraction = text.substr(std::min(point + 1, text.size()));
    const auto isNumber = [](const std::string& digits) { return digits.find_first_not_of("0123456789") == std::string::npos; };
    if (!isNumber(text.substr(0, point)) || !isNumber(fraction) || !SARUtilString::ToDouble(text.c_str(), time.seconds)) return false;
    // Pads or cuts the fraction to nine digits, so that it reads as nanoseconds: "25" becomes
    // "250000000". Further digits are dropped, not rounded.
    fraction.resize(9, '0');
    return SARUtilString::ToInteger(text.substr(0, point).c_str(), time.second)
        && SARUtilString::ToInt64(fraction.c_str(), time.nanoseconds);
}

// Expects the layout 2020-03-05T07:08:09, with T or a blank in the middle; only the seconds may
// vary in length. Null counts as empty text and fails.
bool readDateTime(const char* source, DateTime& result) {
    const std::string text = SARUtilString::TrimOuterBlanks(source ? source : "");
    if (text.size() < 19 || text[4] != '-' || text[7] != '-' || text[13] != ':' || text[16] != ':') return false;
    if (text[10] != 'T' && text[10] != ' ') return false;
    DateTime time;
    if (!readSeconds(text.substr(17), time) || !readInteger(text, 8, 2, time.day) || !readInteger(text, 11, 2, time.hour)
        || !readInteger(text, 14, 2, time.minute) || !readInteger(text, 5, 2, time.month) || !readInteger(text, 0, 4, time.year)
        || !SARSysCnst::MJD::IsValidGregorianDateTime(time.seconds, time.day, time.hour, time.minute, time.month, time.year)) return false;
    // Assigned only after all checks, so a failed parse leaves the caller's -1 and NaN in place
    // instead of a partial date.
    result = time;
    return true;
}

// After Fliegel and Van Flandern.
int64_t dayNumberOf(int64_t day, int64_t month, int64_t year) {
    // The division truncates toward zero, so `a` is -1 for January and February and 0 for the
    // other months. The first two months thus count to the previous year, which puts the leap day
    // at the end of a year. Example: 1970-01-01 gives 1 - 32075 + 2472377 + 336 - 51 = 2440588.
    const int64_t a = (month - 14) / 12;
    return day - 32075 + 1461 * (year + 4800 + a) / 4 + 367 * (month - 2 - 12 * a) / 12 - 3 * ((year + 4900 + a) / 100) / 4;
}
int64_t dayNumberOf(const DateTime& time) { return dayNumberOf(time.day, time.month, time.year); }

void set(int* part, int value) {
    if (part) *part = value;
}

double julianDateOf(const DateTime& time) {
    // The 12 hours are subtracted because a day number applies from noon: 1970-01-01T00:00:00
    // gives 2440588 - 0.5 = 2440587.5. At this size a double resolves only about 40 microseconds;
    // the integer overload of GregorianUTCToJulianDate keeps the nanoseconds.
    return (time.hour - 12.0) * 0.041666666666666664 + time.minute * 0.0006944444444444445
         + time.seconds * SARSysCnst::D_NUM_SOLAR_SECONDS_PER_JULIAN_DAY_INV + double(dayNumberOf(time));
}

}

bool SARSysCnst::MJD::DecomposeISO8601DateTimeFormat(const char* text, double& seconds, int& day, int& hour, int& minute, int& month,
                                                     int& year) {
    DateTime time;
    // The parts are handed out even on failure; they are then -1, and the seconds NaN.
    const bool valid = readDateTime(text, time);
    seconds = time.seconds, day = time.day, hour = time.hour, minute = time.minute, month = time.month, year = time.year;
    return valid;
}

bool SARSysCnst::MJD::DecomposeISO8601DateTimeFormat(const char* text, int& day, int& hour, int& minute, int& month, int& second, int& year,
                                                     int64_t& nanoseconds, double* seconds) {
    DateTime time;
    const bool valid = readDateTime(text, time);
    day = time.day, hour = time.hour, minute = time.minute, month = time.month, second = time.second, year = time.year;
    nanoseconds = time.nanoseconds;
    if (seconds) *seconds = time.seconds;
    return valid;
}

// Reads only the first ten characters, so text with a time after the date is accepted and the time
// is not checked. On failure the outputs stay unchanged. The three pointers may be null.
bool SARSysCnst::MJD::DecomposeYMDString(const char* source, std::string& dayText, std::string& monthText, std::string& yearText,
                                         int* day, int* month, int* year) {
    const std::string text = SARUtilString::TrimOuterBlanks(source ? source : "");
    DateTime date;
    if (text.size() < 10 || text[4] != '-' || text[7] != '-' || !readInteger(text, 8, 2, date.day) || !readInteger(text, 5, 2, date.month)
        || !readInteger(text, 0, 4, date.year) || !IsValidGregorianDateTime(0, date.day, 0, 0, date.month, date.year)) return false;
    dayText = text.substr(8, 2), monthText = text.substr(5, 2), yearText = text.substr(0, 4);
    if (day) *day = date.day;
    if (month) *month = date.month;
    if (year) *year = date.year;
    return true;
}

// Ignores the date once it has been validated: 01:01:01.5 gives 3661.5 on any day.
double SARSysCnst::MJD::DateTimeStringToNumberOfSeconds(const char* text) {
    DateTime time;
    return readDateTime(text, time) ? time.secondsOfDay() : NAN;
}

bool SARSysCnst::MJD::FromUTCStringToMillisecSinceEpoch(std::string text, uint64_t& milliseconds) {
    text = SARUtilString::Trim(text);
    DateTime time;
    // A date alone means midnight. The length check that follows leaves no room for a fraction
    // after two-digit seconds, so the result is a multiple of 1000: "1970-01-02" gives 86,400,000.
    if (text.size() == 10) text += "T00:00:00";
    if (text.size() != 19 || !readDateTime(text.c_str(), time)) return false;
    const int64_t seconds = (dayNumberOf(time) - dayNumberOf1970) * 86'400 + int64_t(time.secondsOfDay());
    // Times before 1970 fail, since the unsigned result cannot hold them; `milliseconds` then
    // stays unchanged.
    if (seconds < 0) return false;
    milliseconds = uint64_t(seconds) * 1000;
    return true;
}

bool SARSysCnst::MJD::IsValidGregorianDateTime(double seconds, int day, int hour, int minute, int month, int year) {
    constexpr int days[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
    // Written as a negation so that NaN is rejected as well. Second 60, a leap second, is not
    // accepted.
    if (!(seconds >= 0 && seconds < 60) || minute < 0 || minute > 59 || hour < 0 || hour > 23) return false;
    // The month must be checked before it is used as an index into `days`.
    if (month < 1 || month > 12 || year == 0) return false;
    // Up to GREGORIAN_START_YEAR, divisibility by 4 is enough; later century years must also be
    // divisible by 400.
    const bool leapYear = year % 4 == 0 && (year <= GREGORIAN_START_YEAR || year % 100 != 0 || year % 400 == 0);
    return day >= 1 && day <= days[month - 1] + (month == 2 && leapYear);
}

bool SARSysCnst::MJD::IsLeapYear(unsigned year) { return year >= 4 && year % 4 == 0; }

bool SARSysCnst::MJD::GregorianCalendarDateToJulianDayNumber(int day, int month, int year, int64_t& dayNumber) {
    const bool valid = IsValidGregorianDateTime(0, day, 0, 0, month, year);
    dayNumber = valid ? dayNumberOf(day, month, year) : -1;
    return valid;
}

// Unlike the overload for separate parts, leaves dayNumber unchanged on failure.
bool SARSysCnst::MJD::GregorianUTCToJulianDayNumber(const char* text, int64_t& dayNumber) {
    DateTime time;
    if (!readDateTime(text, time)) return false;
    dayNumber = dayNumberOf(time);
    return true;
}

bool SARSysCnst::MJD::GregorianUTCToJulianDate(const char* text, double& date) {
    DateTime time;
    const bool valid = readDateTime(text, time);
    date = valid ? julianDateOf(time) : NAN;
    return valid;
}

// Julian days begin at noon.
bool SARSysCnst::MJD::GregorianUTCToJulianDate(const char* text, int64_t& nanoseconds, int64_t& days) {
    nanoseconds = days = -1;
    DateTime time;
    if (!readDateTime(text, time)) return false;
    // A time before noon still belongs to the previous Julian day. Example: 1970-01-01T06:00:00 is
    // 6 hours before noon, so the day is 2,440,587 and the nanoseconds are those of 18 hours.
    const int64_t sinceNoon = time.nanosecondsOfDay() - nanosecondsOfDay / 2, day = dayNumberOf(time) - (sinceNoon < 0);
    if (day < 0) return false;
    nanoseconds = sinceNoon < 0 ? sinceNoon + nanosecondsOfDay : sinceNoon;
    days = day;
    return true;
}

bool SARSysCnst::MJD::GregorianUTCToModifiedJulianDate(const char* text, double& date) {
    date = NAN;
    DateTime time;
    // Dates before 1858-11-17, day 0 of this count, fail although they are valid dates.
    if (!readDateTime(text, time) || dayNumberOf(time) < dayNumberOfMJD) return false;
    // Both counts start at midnight, so no half day is needed: 1970-01-01T12:00:00 gives 40587.5.
    date = double(dayNumberOf(time) - dayNumberOfMJD) + time.secondsOfDay() / SECONDS_IN_DAY;
    return true;
}

bool SARSysCnst::MJD::GregorianUTCToModifiedJulianDate(const char* text, int64_t& seconds, int64_t& nanoseconds, int64_t& days) {
    seconds = nanoseconds = days = -1;
    DateTime time;
    if (!readDateTime(text, time) || dayNumberOf(time) < dayNumberOfMJD) return false;
    // Whole seconds since midnight; the fraction is returned separately. Example: 01:00:00.5 gives
    // 3600 seconds and 500,000,000 nanoseconds.
    seconds = time.nanosecondsOfDay() / nanosecondsOfSecond;
    nanoseconds = time.nanoseconds;
    days = dayNumberOf(time) - dayNumberOfMJD;
    return true;
}

bool SARSysCnst::MJD::IsJDValidForComputingMJD(const char* text) {
    double date = NAN;
    return GregorianUTCToJulianDate(text, date) && IsJDValidForComputingMJD(date);
}

// False for NaN too, which is what a failed conversion yields.
bool SARSysCnst::MJD::IsJDValidForComputingMJD(double date) { return date >= JD_TO_MJD_CONVERSION_FACTOR; }

bool SARSysCnst::MJD::IsJDValidForComputingMJD(int64_t nanoseconds, int64_t days) {
    double date = NAN;
    return GetJD(date, nanoseconds, days) && IsJDValidForComputingMJD(date);
}

bool SARSysCnst::MJD::GetJD(double& date, int64_t nanoseconds, int64_t days) {
    // A negative part is the mark of a failed conversion and turns the whole date into NaN. There
    // is no upper limit: nanoseconds beyond one day simply add to the date.
    const bool valid = nanoseconds >= 0 && days >= 0;
    date = valid ? double(nanoseconds) * TIME_CONV_DAY_PER_NANOSEC + double(days) : NAN;
    return valid;
}

bool SARSysCnst::MJD::GetMJD(double& date, int64_t seconds, int64_t nanoseconds, int64_t days) {
    const bool valid = seconds >= 0 && nanoseconds >= 0 && days >= 0;
    date = valid ? double(days) + (double(seconds) + double(nanoseconds) * NANOSECONDS_TO_SECONDS) / SECONDS_IN_DAY : NAN;
    return valid;
}

// Does not reject unreadable text: the results of the conversions are ignored, and IsValid tells
// later whether the text was read. For a valid date before 1858-11-17 the Julian members are set,
// but the modified ones stay at -1 and NaN.
SARSysCnst::MJD::MJD(std::string source) : text(std::move(source)) {
    GregorianUTCToJulianDayNumber(text.c_str(), dayNumber);
    GregorianUTCToJulianDate(text.c_str(), julianDate);
    GregorianUTCToJulianDate(text.c_str(), julianNanoseconds, julianDays);
    GregorianUTCToModifiedJulianDate(text.c_str(), modifiedJulianDate);
    GregorianUTCToModifiedJulianDate(text.c_str(), modifiedSeconds, modifiedNanoseconds, modifiedDays);
}

SARSysCnst::MJD* SARSysCnst::MJD::NewMJD(std::string text) {
    return orNull([&] { return new MJD(std::move(text)); });
}

// Clears the caller's pointer, so a second call with the same pointer does nothing.
bool SARSysCnst::MJD::DeleteMJD(MJD** date) {
    if (date) {
        delete *date;
        *date = nullptr;
    }
    return true;
}

bool SARSysCnst::MJD::GetJD(int64_t& nanoseconds, int64_t& days) const {
    nanoseconds = julianNanoseconds, days = julianDays;
    return days >= 0;
}

// Can return false for an object whose IsValid is true, namely for dates before 1858-11-17.
bool SARSysCnst::MJD::GetMJD(int64_t& seconds, int64_t& nanoseconds, int64_t& days) const {
    seconds = modifiedSeconds, nanoseconds = modifiedNanoseconds, days = modifiedDays;
    return days >= 0;
}

bool SARSysCnst::MJD::IsValid() const { return !std::isnan(julianDate); }

bool SARSysCnst::MJD::IsEqual(const MJD& a, const MJD& b, bool exactly, double tolerance) {
    if (!a.IsValid() || !b.IsValid()) return false;
    if (exactly) return a.julianDays == b.julianDays && a.julianNanoseconds == b.julianNanoseconds;
    // Days and nanoseconds are subtracted as integers before the conversion to double. Subtracting
    // two values of julianDate instead would lose differences of a few microseconds. The tolerance
    // is in days, so one second is 1 / 86,400.
    const double days = double(a.julianDays - b.julianDays), nanoseconds = double(a.julianNanoseconds - b.julianNanoseconds);
    return std::abs(days + nanoseconds * TIME_CONV_DAY_PER_NANOSEC) <= tolerance;
}

std::string SARUtil::ModifiedJulianDateToGregorianYMD(int64_t date, int* day, int* month, int* year) {
    // The Modified Julian Date of 9999-12-31; the limit keeps the year within the four digits of
    // the format.
    constexpr int64_t endOf9999 = 2'973'483;
    set(day, -1), set(month, -1), set(year, -1);
    if (date < 0 || date > endOf9999) return {};
    // Shifts the count to days since 1970, as sys_days expects: 40,587 becomes 0, and 0 becomes
    // -40,587, which is 1858-11-17.
    const std::chrono::year_month_day ymd = std::chrono::sys_days(std::chrono::days(date + dayNumberOfMJD - dayNumberOf1970));
    const int dayOfMonth = int(unsigned(ymd.day())), monthOfYear = int(unsigned(ymd.month())), fullYear = int(ymd.year());
    set(day, dayOfMonth), set(month, monthOfYear), set(year, fullYear);
    char text[40];
    snprintf(text, sizeof text, "%04d-%02d-%02d", fullYear, monthOfYear, dayOfMonth);
    return text;
}

std::string SARUtil::ModifiedJulianDateToGregorianYMDHMS(double date, double* seconds, int* day, int* hour, int* minute, int* month,
                                                         int* year) {
    set(hour, -1), set(minute, -1);
    if (seconds) *seconds = -1;
    // The range is checked before the cast, because converting NaN or a too large double to an
    // integer is undefined. The -1 makes ModifiedJulianDateToGregorianYMD return empty text and
    // set the date parts to -1.
    int64_t days = date >= 0 && date < INT32_MAX ? int64_t(date) : -1;
    int64_t secondOfDay = days < 0 ? 0 : std::llround((date - double(days)) * SARSysCnst::SECONDS_IN_DAY);
    // Rounding to whole seconds can reach the end of the day, which must carry over or the text
    // would read 24:00:00. Example: 40587.999999 is 86,399.9 seconds into its day and becomes
    // 1970-01-02T00:00:00.
    if (secondOfDay == 86'400) ++days, secondOfDay = 0;
    const std::string dateText = ModifiedJulianDateToGregorianYMD(days, day, month, year);
    if (dateText.empty()) return {};
    const int h = int(secondOfDay / 3600), m = int(secondOfDay / 60 % 60), s = int(secondOfDay % 60);
    set(hour, h), set(minute, m);
    if (seconds) *seconds = s;
    char text[40];
    snprintf(text, sizeof text, "T%02d:%02d:%02d", h, m, s);
    return dateText + text;
}

}
