#pragma once
#include "com/types.h"
#include "halvex/String.h"

inline namespace tessarin {

struct FILETIME { uint32_t dwLowDateTime, dwHighDateTime; };  // 100 ns since 1601-01-01, UTC
struct SYSTEMTIME { uint16_t wYear, wMonth, wDayOfWeek, wDay, wHour, wMinute, wSecond, wMilliseconds; };  // months from 1, Sunday is 0
void GetSystemTimeAsFileTime(FILETIME* time);
void GetSystemTime(SYSTEMTIME* utc);  void GetLocalTime(SYSTEMTIME* local);
BOOL FileTimeToSystemTime(const FILETIME* time, SYSTEMTIME* utc);
// Days since 1899-12-30, without milliseconds. The fraction is the time of day, also of negative dates: -1.25 is 06:00 on the 29th. Returns
// 0 for an impossible date or time, and for years outside 100 to 9999.
int32_t SystemTimeToVariantTime(const SYSTEMTIME* time, double* date);
int32_t VariantTimeToSystemTime(double date, SYSTEMTIME* time);  // to the nearest second; returns 0 for years outside 100 to 9999
// The times may be null. File systems without a creation time give the time of the last write instead.
bool GetFileTime(const wchar_t* path, FILETIME* creation, FILETIME* access, FILETIME* write);
int32_t GetTimeZoneBias();  // minutes to add to local standard time for UTC
String FormatDate(const SYSTEMTIME& time);  // "7/4/2021"; empty for an impossible date
String FormatTime(const SYSTEMTIME& time);  // "1:05:06 PM"; empty for an impossible time
bool ParseDate(const wchar_t* text, double* date);  // reads the output of FormatDate, FormatTime or both, and "2021-07-04 13:05:06"
uint32_t GetTickCount();  // milliseconds, monotonic, wraps
int64_t TickClock();  // 100 ns, monotonic
int32_t Random15();  // 0 to 32767; the same sequence on every thread

}
