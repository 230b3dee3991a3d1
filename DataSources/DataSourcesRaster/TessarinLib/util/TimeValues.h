// A time is a number of days that counts from 30 December 1899; its fraction tells the hour. Below -657434 it recurs every year.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Take the usual forms, such as "2021-07-14 3:15". toUtc: a text without an offset is a local time.
TESSARIN_API HRESULT StringToTime(const wchar_t* text, int16_t toUtc, ITime** time);
TESSARIN_API HRESULT StringToTime(const wchar_t* text, ITime** time);
TESSARIN_API HRESULT StringToTime(const wchar_t* text, double* date);
TESSARIN_API String TimeToString(double date);  // "2021-07-04T13:05:06.5"; empty when no date has this number
TESSARIN_API String TimeToString(FILETIME* time);
// A literal for the workspace's SQL; null: "date '...'". offset: days that are added.
TESSARIN_API String TimeToSqlString(double date, double offset, IWorkspace* workspace);
// A range from EncodeRecurringTime(norvTimeUnitsMonths) to 7 is July of every year: `day` is the norvTimeUnits that its end counts.
TESSARIN_API double EncodeRecurringTime(int32_t day);
TESSARIN_API int32_t DecodeRecurringTime(double date);
TESSARIN_API bool RECURRING(double date);
TESSARIN_API bool RECURRING(double first, double second);  // whether both are days of a year, 1 to 366
// Whether the date lies in this month, week, quarter or the like of its year, counted from 1.
TESSARIN_API bool InTimeRange(norvTimeUnits units, double date, int32_t period);
// A month has 31 days here, and a year 365. S_FALSE for an unknown unit: days is the amount.
TESSARIN_API HRESULT ConvertTimeInterval(norvTimeUnits units, double amount, double& days);
// When the file was changed last; latest: or created, if that is later. For null or an empty name the current time. All in UTC.
TESSARIN_API HRESULT GetTimeStamp(const wchar_t* file, int16_t latest, double* date);
TESSARIN_API String GetFormattedTime(int16_t extended);  // the current local time; extended: with separators

}
