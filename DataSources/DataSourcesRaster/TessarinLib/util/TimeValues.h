// Times are numbers of days since 30 December 1899, with the time of day as fraction. Values below -657434 recur every year.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// These accept the usual formats, such as "2021-07-14 3:15". toUtc: converts to UTC; a string without an offset is a local time.
TESSARIN_API HRESULT StringToTime(const wchar_t* text, int16_t toUtc, ITime** time);
TESSARIN_API HRESULT StringToTime(const wchar_t* text, ITime** time);
TESSARIN_API HRESULT StringToTime(const wchar_t* text, double* date);
TESSARIN_API String TimeToString(double date);  // "2021-07-04T13:05:06.5"; an empty string for an invalid date
TESSARIN_API String TimeToString(FILETIME* time);
// A literal for the workspace's SQL; null: "date '...'". offset: days to add.
TESSARIN_API String TimeToSqlString(double date, double offset, IWorkspace* workspace);
// The lower limit of a recurring range is EncodeRecurringTime(day), where `day` is a norvTimeUnits; the upper limit is the number of the
// period in the year. EncodeRecurringTime(norvTimeUnitsMonths) to 7 is July of every year.
TESSARIN_API double EncodeRecurringTime(int32_t day);
TESSARIN_API int32_t DecodeRecurringTime(double date);
TESSARIN_API bool RECURRING(double date);
TESSARIN_API bool RECURRING(double first, double second);  // whether both are days of a year, 1 to 366
// Whether the date is in the given month, week, quarter or the like of its year, numbered from 1.
TESSARIN_API bool InTimeRange(norvTimeUnits units, double date, int32_t period);
// Months have 31 days here, years 365. For an unknown unit, S_FALSE and days = amount.
TESSARIN_API HRESULT ConvertTimeInterval(norvTimeUnits units, double amount, double& days);
// date: when the file was last modified; with `latest`, when it was created if that is later; for null or an empty name, the current time.
// All in UTC.
TESSARIN_API HRESULT GetTimeStamp(const wchar_t* file, int16_t latest, double* date);
TESSARIN_API String GetFormattedTime(int16_t extended);  // the current local time; extended: with separators

}
