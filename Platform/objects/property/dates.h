#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

struct ITime : IUnknown {  // a date and time of day
    static constexpr GUID iid = "{C8306AD3-285A-459E-97F7-C4A5B1BD50CE}"_guid;
    virtual HRESULT put_Year(int32_t year) = 0;                             // these six store only: callers set them in this order, and
    virtual HRESULT put_Month(int32_t month) = 0;                           // month 2 may meet day 31 for a moment. get_Value checks
    virtual HRESULT put_Day(int32_t day) = 0;                               // and answers E_INVALIDARG for a date that does not exist.
    virtual HRESULT put_Hour(int32_t hour) = 0;
    virtual HRESULT put_Minute(int32_t minute) = 0;
    virtual HRESULT put_Second(int32_t second) = 0;                         // 0 to 59; clears the fraction
    virtual HRESULT get_Month(int32_t* month) = 0;
    virtual HRESULT get_Day(int32_t* day) = 0;                              // of the month
    virtual HRESULT get_DayOfYear(int32_t* day) = 0;                        // 1 to 366
    virtual HRESULT GetWeek(int32_t firstWeekday, int32_t* week) = 0;       // 1 (Monday): week of ISO 8601
    virtual HRESULT put_Value(double date) = 0;                             // out of range (recurring times, NaN): E_INVALIDARG
    virtual HRESULT get_Value(double* date) = 0;
    virtual HRESULT Parse(BSTR text, int32_t* offset) = 0;                  // free; offset: the text's time zone in minutes east, 0 without
    virtual HRESULT ParseFormat(BSTR text, norvTimeStringFormat format) = 0;
    virtual HRESULT ParsePicture(BSTR text, BSTR picture) = 0;
    virtual HRESULT ToText(int32_t form, BSTR* text) = 0;
    virtual HRESULT ShiftMinutes(int32_t minutes) = 0;                      // time-zone conversion: UTC is local time plus the zone's bias
};
inline constexpr GUID CLSID_Time = "{B4FF71E7-D0C7-4068-874F-1C6351E2C468}"_guid;   // 30 December 1899, 0:00; ITime, IClone, IPersistStream

struct ITimeDuration : IUnknown {  // a length of time
    static constexpr GUID iid = "{D4BB7A38-D787-437B-9CC7-B332F4F6A74E}"_guid;
    virtual HRESULT put_Milliseconds(double amount) = 0;
    virtual HRESULT put_Seconds(double amount) = 0;
    virtual HRESULT put_Minutes(double amount) = 0;
    virtual HRESULT put_Hours(double amount) = 0;
    virtual HRESULT put_Days(double amount) = 0;
    virtual HRESULT put_Weeks(double amount) = 0;
    virtual HRESULT get_Days(double* days) = 0;
};
inline constexpr GUID CLSID_TimeDuration = "{6D5D8592-0F9B-4CC2-BF73-3386A8A733DC}"_guid;   // 0

}
