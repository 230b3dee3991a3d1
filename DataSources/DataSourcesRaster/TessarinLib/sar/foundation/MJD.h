// Times of radar products: UTC texts as Modified Julian Dates, Julian Dates, day numbers and milliseconds.
#pragma once
#include "sar/foundation/SARSysCnst.h"

inline namespace tessarin {

// Texts are ISO 8601: "2021-03-04T05:06:07.25Z", with "T" or a blank, and "." or ",". Failures give false or NaN. The parts of a date come
// in this order: day, hour, minute, month, second, year; seconds with a fraction stand before or behind them.
class TESSARIN_API SARSysCnst::MJD {
public:
    static bool DecomposeISO8601DateTimeFormat(const char* text, double& seconds, int& day, int& hour, int& minute, int& month, int& year);
    static bool DecomposeISO8601DateTimeFormat(const char* text, int& day, int& hour, int& minute, int& month, int& second, int& year,
        int64_t& nanoseconds, double* seconds);
    static bool DecomposeYMDString(const char* text, std::string& dayText, std::string& monthText, std::string& yearText,
        int* day, int* month, int* year);
    static double DateTimeStringToNumberOfSeconds(const char* text);  // since midnight
    static bool FromUTCStringToMillisecSinceEpoch(std::string text, uint64_t& milliseconds);  // since 1970; whole seconds, no "Z"

    static bool IsValidGregorianDateTime(double seconds, int day, int hour, int minute, int month, int year);
    static bool IsLeapYear(unsigned year);  // without the exception of the centuries

    static bool GregorianCalendarDateToJulianDayNumber(int day, int month, int year, int64_t& dayNumber);
    static bool GregorianUTCToJulianDayNumber(const char* text, int64_t& dayNumber);
    static bool GregorianUTCToJulianDate(const char* text, double& date);
    static bool GregorianUTCToJulianDate(const char* text, int64_t& nanoseconds, int64_t& days);
    static bool GregorianUTCToModifiedJulianDate(const char* text, double& date);  // exact to less than a microsecond
    static bool GregorianUTCToModifiedJulianDate(const char* text, int64_t& seconds, int64_t& nanoseconds, int64_t& days);

    // Whether a Julian Date lies in 1858-11-17 or later, where Modified Julian Dates begin.
    static bool IsJDValidForComputingMJD(const char* text);
    static bool IsJDValidForComputingMJD(double date);
    static bool IsJDValidForComputingMJD(int64_t nanoseconds, int64_t days);
    static bool GetJD(double& date, int64_t nanoseconds, int64_t days);
    static bool GetMJD(double& date, int64_t seconds, int64_t nanoseconds, int64_t days);

    static MJD* NewMJD(std::string text);  // not valid when the text is no date and time
    static bool DeleteMJD(MJD** date);

    double GetJD() const { return julianDate; }
    double GetMJD() const { return modifiedJulianDate; }
    int64_t GetJDN() const { return dayNumber; }
    std::string GetUTCString() const { return text; }
    bool GetJD(int64_t& nanoseconds, int64_t& days) const;
    bool GetMJD(int64_t& seconds, int64_t& nanoseconds, int64_t& days) const;
    bool IsValid() const;
    static bool IsEqual(const MJD& a, const MJD& b, bool exactly, double tolerance);  // the tolerance in days, unless exactly

private:
    explicit MJD(std::string text);
    ~MJD() = default;

    double julianDate = DOUBLE_NAN;
    double modifiedJulianDate = DOUBLE_NAN;
    int64_t julianNanoseconds = -1;
    int64_t julianDays = -1;  // begin at noon, unlike the day number
    int64_t dayNumber = -1;
    int64_t modifiedSeconds = -1;
    int64_t modifiedNanoseconds = -1;
    int64_t modifiedDays = -1;
    std::string text;
};

}
