#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// A date and time of day. The first six methods do not check the date, so that they can be called in any order. Methods that need a valid
// date return E_INVALIDARG if it does not exist.
struct ITime : IUnknown {
    static constexpr GUID iid = "{C8306AD3-285A-459E-97F7-C4A5B1BD50CE}"_guid;
    virtual HRESULT put_Year(int32_t year) = 0;
    virtual HRESULT put_Month(int32_t month) = 0;
    virtual HRESULT put_Day(int32_t day) = 0;
    virtual HRESULT put_Hour(int32_t hour) = 0;
    virtual HRESULT put_Minute(int32_t minute) = 0;
    virtual HRESULT put_Second(int32_t second) = 0;                         // 0 to 59; clears the fraction
    virtual HRESULT get_Month(int32_t* month) = 0;
    virtual HRESULT get_Day(int32_t* day) = 0;                              // of the month
    virtual HRESULT get_DayOfYear(int32_t* day) = 0;                        // 1 to 366
    virtual HRESULT GetWeek(int32_t firstWeekday, int32_t* week) = 0;       // firstWeekday: 1 (Monday) for ISO 8601
    // days since 30 December 1899; E_INVALIDARG if there is no such date
    virtual HRESULT put_Value(double date) = 0;
    virtual HRESULT get_Value(double* date) = 0;
    // Accepts most common formats. offset (may be null): receives the time zone of the text, in minutes east of UTC; 0 if it has none.
    virtual HRESULT Parse(BSTR text, int32_t* offset) = 0;
    virtual HRESULT ParseFormat(BSTR text, norvTimeStringFormat format) = 0;
    virtual HRESULT ParsePicture(BSTR text, BSTR picture) = 0;              // picture: "yyyy-M-dd h:mm" for "2021-7-14 3:15"
    virtual HRESULT ToText(int32_t form, BSTR* text) = 0;                   // norvTimeStringFormat; 0: "2021-07-04T13:05:06.5"
    virtual HRESULT ShiftMinutes(int32_t minutes) = 0;
};
// Initially 30 December 1899, 0:00. Implements ITime, IClone and IPersistStream.
inline constexpr GUID CLSID_Time = "{B4FF71E7-D0C7-4068-874F-1C6351E2C468}"_guid;

// A duration. Each setter replaces the previous value.
struct ITimeDuration : IUnknown {
    static constexpr GUID iid = "{D4BB7A38-D787-437B-9CC7-B332F4F6A74E}"_guid;
    virtual HRESULT put_Milliseconds(double amount) = 0;
    virtual HRESULT put_Seconds(double amount) = 0;
    virtual HRESULT put_Minutes(double amount) = 0;
    virtual HRESULT put_Hours(double amount) = 0;
    virtual HRESULT put_Days(double amount) = 0;
    virtual HRESULT put_Weeks(double amount) = 0;
    virtual HRESULT get_Days(double* days) = 0;
};
inline constexpr GUID CLSID_TimeDuration = "{6D5D8592-0F9B-4CC2-BF73-3386A8A733DC}"_guid;   // initially 0

}
