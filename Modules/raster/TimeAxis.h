#pragma once
#include <optional>
#include <string>

inline namespace tessarin {

// Converts CF time coordinates (netCDF: "hours since 1900-01-01 00:00") to OLE Automation dates (VT_DATE): the integer part counts days
// from 30 December 1899, the fraction is the time of day. -1.25 is 29 December 1899 at 6:00.
class TimeAxis {
public:
    static std::optional<TimeAxis> Parse(const std::string& unit, const std::string& calendar);
    double ToDate(double value) const;

private:
    // Reformed: Julian before 15 October 1582. Calendars with years of equal length are numbered by their days.
    enum Calendar { Gregorian, Reformed, Months30 = 360, WithoutLeapDays = 365, OnlyLeapYears = 366 };
    double dayNumber(int year, int month, int day) const;  // counted in the axis's own calendar
    Calendar calendar = Gregorian;
    double days = 0, months = 0;  // length of one unit, in days or in months; the other is 0
    int year = 1970, month = 1, day = 1;
    double time = 0;  // time of day, in days
};

}
