// A time is a number of days that counts from 30 December 1899; its fraction tells the hour. Below -657434 it recurs every year.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API HRESULT StringToTime(const wchar_t* text, int16_t toUtc, ITime** time);
TESSARIN_API HRESULT StringToTime(const wchar_t* text, ITime** time);
TESSARIN_API HRESULT StringToTime(const wchar_t* text, double* date);
TESSARIN_API String TimeToString(double date);
TESSARIN_API String TimeToString(FILETIME* time);
TESSARIN_API String TimeToSqlString(double date, double offset, IWorkspace* workspace);
TESSARIN_API double EncodeRecurringTime(int32_t day);
TESSARIN_API int32_t DecodeRecurringTime(double date);
TESSARIN_API bool RECURRING(double date);
TESSARIN_API bool RECURRING(double first, double second);
TESSARIN_API bool InTimeRange(norvTimeUnits units, double date, int32_t period);
TESSARIN_API HRESULT ConvertTimeInterval(norvTimeUnits units, double amount, double& days);
TESSARIN_API HRESULT GetTimeStamp(const wchar_t* file, int16_t latest, double* date);
TESSARIN_API String GetFormattedTime(int16_t extended);  // the current local time

}
