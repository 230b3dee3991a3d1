/*
 * Converts between the clock and file times of Linux, the Windows structures FILETIME and
 * SYSTEMTIME, dates counted in days as a double, and text. SYSTEMTIME is the hub: the clock,
 * FILETIME and day counts are split into its fields, and formatting and parsing work on them.
 * Impossible dates and times are caught by isDate and isTime, which the formatters and
 * SystemTimeToVariantTime call. A monotonic tick counter and a pseudo-random generator complete
 * the set.
 */
#include "os/dates.h"
#include <chrono>
#include <cmath>
#include <ctime>
#include <fcntl.h>
#include <sys/stat.h>
#include "os/files.h"

inline namespace tessarin {

namespace {

using namespace std::chrono;

// The offset from 1601 to 1970 is 134774 days of 86400 seconds. It is added on the way to FILETIME
// and subtracted on the way back.
constexpr int64_t TicksPerSecond = 10'000'000, SecondsFrom1601 = 11'644'473'600;
constexpr int64_t SecondsPerDay = 86'400;
constexpr sys_days DayZero = year(1899) / 12 / 30;

FILETIME fileTime(int64_t seconds, int64_t nanoseconds) {
    const uint64_t ticks = uint64_t((seconds + SecondsFrom1601) * TicksPerSecond + nanoseconds / 100);
    return {uint32_t(ticks), uint32_t(ticks >> 32)};
}

SYSTEMTIME dateOf(sys_days day) {
    const year_month_day date(day);
    SYSTEMTIME time{};
    time.wYear = uint16_t(int(date.year()));
    time.wMonth = uint16_t(unsigned(date.month()));
    time.wDay = uint16_t(unsigned(date.day()));
    time.wDayOfWeek = uint16_t(weekday(day).c_encoding());
    return time;
}

// Follows the field order of SYSTEMTIME, with the weekday before the day. A leap second, 60,
// becomes 59 so that isTime accepts the result.
SYSTEMTIME timeOf(const tm& parts, int64_t nanoseconds) {
    return {uint16_t(parts.tm_year + 1900), uint16_t(parts.tm_mon + 1), uint16_t(parts.tm_wday), uint16_t(parts.tm_mday),
            uint16_t(parts.tm_hour), uint16_t(parts.tm_min), uint16_t(std::min(parts.tm_sec, 59)), uint16_t(nanoseconds / 1'000'000)};
}

timespec now() {
    timespec time;
    clock_gettime(CLOCK_REALTIME, &time);
    return time;
}

bool isDate(const SYSTEMTIME& time) { return year_month_day(year(time.wYear), month(time.wMonth), day(time.wDay)).ok(); }
bool isTime(const SYSTEMTIME& time) { return time.wHour < 24 && time.wMinute < 60 && time.wSecond < 60; }

}

void GetSystemTimeAsFileTime(FILETIME* time) {
    const timespec moment = now();
    *time = fileTime(moment.tv_sec, moment.tv_nsec);
}

void GetSystemTime(SYSTEMTIME* utc) {
    const timespec moment = now();
    tm parts;
    gmtime_r(&moment.tv_sec, &parts);
    *utc = timeOf(parts, moment.tv_nsec);
}

void GetLocalTime(SYSTEMTIME* local) {
    const timespec moment = now();
    tm parts;
    localtime_r(&moment.tv_sec, &parts);
    *local = timeOf(parts, moment.tv_nsec);
}

BOOL FileTimeToSystemTime(const FILETIME* time, SYSTEMTIME* utc) {
    const uint64_t ticks = uint64_t(time->dwHighDateTime) << 32 | time->dwLowDateTime;
    if (ticks > INT64_MAX) return 0;
    // Negative for times before 1970. The remainder below is taken from the unsigned count since
    // 1601, so the milliseconds never turn negative.
    const time_t seconds = int64_t(ticks / TicksPerSecond) - SecondsFrom1601;
    tm parts;
    if (!gmtime_r(&seconds, &parts)) return 0;
    *utc = timeOf(parts, int64_t(ticks % TicksPerSecond) * 100);
    return 1;
}

int32_t SystemTimeToVariantTime(const SYSTEMTIME* time, double* date) {
    if (time->wYear < 100 || time->wYear > 9999 || !isDate(*time) || !isTime(*time)) return 0;
    const int64_t days = (sys_days(year(time->wYear) / time->wMonth / time->wDay) - DayZero).count();
    // The fraction points away from zero: noon on 1899-12-28 is day -2 with 0.5, which gives -2.5
    // and not -1.5.
    const double fraction = double(time->wHour * 3600 + time->wMinute * 60 + time->wSecond) / double(SecondsPerDay);
    *date = days < 0 ? double(days) - fraction : double(days) + fraction;
    return 1;
}

int32_t VariantTimeToSystemTime(double date, SYSTEMTIME* time) {
    // Written as a negation so that NaN is refused too. The limit also keeps the conversion to an
    // integer in range.
    if (!(std::fabs(date) < 4e6)) return 0;
    int64_t days = int64_t(std::trunc(date));
    int64_t seconds = std::llround(std::fabs(date - std::trunc(date)) * double(SecondsPerDay));
    // Rounding can reach a full day: 1.999999 gives 86400 seconds, which becomes midnight of day
    // 2.
    if (seconds == SecondsPerDay) { ++days; seconds = 0; }
    const sys_days day = DayZero + std::chrono::days(days);
    const int year = int(year_month_day(day).year());
    if (year < 100 || year > 9999) return 0;
    *time = dateOf(day);
    time->wHour = uint16_t(seconds / 3600);
    time->wMinute = uint16_t(seconds / 60 % 60);
    time->wSecond = uint16_t(seconds % 60);
    return 1;
}

bool GetFileTime(const wchar_t* path, FILETIME* creation, FILETIME* access, FILETIME* write) {
    struct statx status;
    if (statx(AT_FDCWD, HostPath(path).c_str(), 0, STATX_BASIC_STATS | STATX_BTIME, &status) != 0) return false;
    const auto convert = [](const statx_timestamp& time) { return fileTime(time.tv_sec, time.tv_nsec); };
    // The kernel sets this bit in stx_mask only if it filled in the creation time.
    if (creation) *creation = convert(status.stx_mask & STATX_BTIME ? status.stx_btime : status.stx_mtime);
    if (access) *access = convert(status.stx_atime);
    if (write) *write = convert(status.stx_mtime);
    return true;
}

int32_t GetTimeZoneBias() {
    tzset();
    // timezone counts seconds west of UTC and is set by tzset; one hour east of UTC gives -60.
    return int32_t(timezone / 60);
}

String FormatDate(const SYSTEMTIME& time) {
    return isDate(time) ? String().Format(L"%u/%u/%u", time.wMonth, time.wDay, time.wYear) : String(L"");
}

String FormatTime(const SYSTEMTIME& time) {
    if (!isTime(time)) return L"";
    // Maps hours to 12, 1 to 11: 0 gives 11 % 12 + 1 = 12, and 13 gives 24 % 12 + 1 = 1.
    return String().Format(L"%u:%02u:%02u %s", (time.wHour + 11) % 12 + 1, time.wMinute, time.wSecond, time.wHour < 12 ? L"AM" : L"PM");
}

bool ParseDate(const wchar_t* text, double* date) {
    const std::string source = String(text).Trim().ToUtf8();
    SYSTEMTIME time{};
    const char* rest = source.c_str();
    unsigned a = 0, b = 0, c = 0;
    int length = 0;
    // %n stores the number of characters read but does not count as a field, hence 3 and not 4.
    const bool isAmerican = std::sscanf(rest, "%4u/%2u/%4u%n", &a, &b, &c, &length) == 3;
    const bool isDashed = !isAmerican && std::sscanf(rest, "%4u-%2u-%2u%n", &a, &b, &c, &length) == 3;
    if (isAmerican || isDashed) {
        time.wYear = uint16_t(isAmerican ? c : a);
        time.wMonth = uint16_t(isAmerican ? a : b);
        time.wDay = uint16_t(isAmerican ? b : c);
        rest += length;
        if (*rest == 'T' && isDashed) ++rest;
        while (*rest == ' ') ++rest;
    } else time = dateOf(DayZero);

    // A date alone means midnight. Without a date a time is required, so empty text fails; "6:00
    // AM" alone falls on day zero and gives 0.25.
    if (*rest || !(isAmerican || isDashed)) {
        unsigned hour = 0, minute = 0, second = 0;
        if (std::sscanf(rest, "%2u:%2u%n", &hour, &minute, &length) != 2) return false;
        rest += length;
        // Seconds are optional. Without a match rest stays in place, and whatever is left must be
        // a valid suffix.
        if (std::sscanf(rest, ":%2u%n", &second, &length) == 1) rest += length;
        while (*rest == ' ') ++rest;
        const std::string suffix = rest;
        const bool am = suffix == "AM" || suffix == "am", pm = suffix == "PM" || suffix == "pm";
        if ((!suffix.empty() && !am && !pm) || ((am || pm) && (hour < 1 || hour > 12))) return false;
        // 12 AM becomes 0 and 12 PM becomes 12, because 12 % 12 is 0 before the 12 is added.
        time.wHour = uint16_t(am || pm ? hour % 12 + (pm ? 12 : 0) : hour);
        time.wMinute = uint16_t(minute);
        time.wSecond = uint16_t(second);
    }
    // Rejects values that the patterns let through, such as 2/30/2021 or 25:00.
    return SystemTimeToVariantTime(&time, date);
}

// The cast wraps after 2^32 milliseconds, about 49.7 days, so compare times by unsigned
// difference.
uint32_t GetTickCount() { return uint32_t(TickClock() / 10'000); }

int64_t TickClock() { return duration_cast<nanoseconds>(steady_clock::now().time_since_epoch()).count() / 100; }

int32_t Random15() {
    thread_local uint32_t state = 1;
    // Relies on unsigned overflow. The first state is 2745024, whose upper half gives 41.
    state = state * 214013 + 2531011;
    return int32_t(state >> 16 & 0x7FFF);
}

}
