// Times of radar products: conversion of UTC strings to Modified Julian Dates, Julian Dates, Julian day numbers and milliseconds.
#pragma once
#include "sar/foundation/SARSysCnst.h"

inline namespace tessarin {

// Strings are ISO 8601: "2021-03-04T05:06:07.25Z", with "T" or a space, and "." or ",". Failures return false or NaN. Note the order of the
// parts of a date: day, hour, minute, month, second, year. `seconds` includes the fraction, `second` does not.
class TESSARIN_API SARSysCnst::MJD {
public:
    static bool DecomposeISO8601DateTimeFormat(const char* text, double& seconds, int& day, int& hour, int& minute, int& month, int& year);
    static bool DecomposeISO8601DateTimeFormat(const char* text, int& day, int& hour, int& minute, int& month, int& second, int& year,
        int64_t& nanoseconds, double* seconds);
    static bool DecomposeYMDString(const char* text, std::string& dayText, std::string& monthText, std::string& yearText,
        int* day, int* month, int* year);
    static double DateTimeStringToNumberOfSeconds(const char* text);  // since midnight
    static bool FromUTCStringToMillisecSinceEpoch(std::string text, uint64_t& milliseconds);  // since 1970; `text`: no fraction, no "Z"

    static bool IsValidGregorianDateTime(double seconds, int day, int hour, int minute, int month, int year);
    static bool IsLeapYear(unsigned year);  // every fourth year, as in the Julian calendar

    static bool GregorianCalendarDateToJulianDayNumber(int day, int month, int year, int64_t& dayNumber);
    static bool GregorianUTCToJulianDayNumber(const char* text, int64_t& dayNumber);
    static bool GregorianUTCToJulianDate(const char* text, double& date);
    static bool GregorianUTCToJulianDate(const char* text, int64_t& nanoseconds, int64_t& days);
    static bool GregorianUTCToModifiedJulianDate(const char* text, double& date);  // exact to less than a microsecond
    static bool GregorianUTCToModifiedJulianDate(const char* text, int64_t& seconds, int64_t& nanoseconds, int64_t& days);

    // Whether a Julian Date is on or after 1858-11-17, the first day of Modified Julian Dates.
    static bool IsJDValidForComputingMJD(const char* text);
    static bool IsJDValidForComputingMJD(double date);
    static bool IsJDValidForComputingMJD(int64_t nanoseconds, int64_t days);
    static bool GetJD(double& date, int64_t nanoseconds, int64_t days);
    static bool GetMJD(double& date, int64_t seconds, int64_t nanoseconds, int64_t days);

    static MJD* NewMJD(std::string text);  // invalid if the string is not a date and time
    static bool DeleteMJD(MJD** date);

    double GetJD() const { return julianDate; }
    double GetMJD() const { return modifiedJulianDate; }
    int64_t GetJDN() const { return dayNumber; }
    std::string GetUTCString() const { return text; }
    bool GetJD(int64_t& nanoseconds, int64_t& days) const;
    bool GetMJD(int64_t& seconds, int64_t& nanoseconds, int64_t& days) const;
    bool IsValid() const;
    static bool IsEqual(const MJD& a, const MJD& b, bool exactly, double tolerance);  // tolerance: in days; ignored if `exactly`

private:
    explicit MJD(std::string text);
    ~MJD() = default;

    double julianDate = DOUBLE_NAN;
    double modifiedJulianDate = DOUBLE_NAN;
    int64_t julianNanoseconds = -1;
    int64_t julianDays = -1;  // days from noon to noon, unlike the day number
    int64_t dayNumber = -1;
    int64_t modifiedSeconds = -1;
    int64_t modifiedNanoseconds = -1;
    int64_t modifiedDays = -1;
    std::string text;
};

}
