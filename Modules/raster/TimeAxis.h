#pragma once
#include <optional>
#include <string>

inline namespace tessarin {

// Turns times of scientific files ("hours since 1900-01-01 00:00") into dates. These count whole days from 30 December 1899 on, and behind
// the point stands the time of day: -1.25 is the day before at six in the morning.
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
