#pragma once
#include <optional>
#include <string>

inline namespace tessarin {

// Times of scientific files ("hours since 1900-01-01 00:00") as dates: days since 30 December 1899, the fraction being the time of day.
class TimeAxis {
public:
    static std::optional<TimeAxis> Parse(const std::string& unit, const std::string& calendar);
    double ToDate(double value) const;

private:
    enum Calendar { Gregorian, Reformed, WithoutLeapDays, Months30 };  // Reformed: Julian before 15 October 1582
    double dayNumber(int year, int month, int day) const;  // counted in the axis's own calendar
    Calendar calendar = Gregorian;
    double days = 0, months = 0;  // one unit: either of them
    int year = 1970, month = 1, day = 1;
    double time = 0;  // of the day
};

}
