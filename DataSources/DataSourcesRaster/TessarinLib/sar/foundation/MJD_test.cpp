/*
 * Checks the conversions of date strings against known day numbers and against each other. Dates
 * go in as text and come back as doubles, as whole days with seconds and nanoseconds, or as
 * milliseconds. Refused input is tested as closely as accepted input, including what the output
 * variables hold afterwards. The last test creates value objects, compares them and gives them
 * back through DeleteMJD.
 */
#include "sar/foundation/MJD.h"
#include <gtest/gtest.h>
#include <cmath>

using MJD = SARSysCnst::MJD;

TEST(MJD, ReadsDateTimes) {
    // In the first case, 05:06:07,25 is 5 * 3600 + 6 * 60 + 7.25 = 18367.25 seconds, divided by
    // 86400 to give the fraction of the day.
    const struct {
        const char* text;
        double date;
    } cases[] = {
        {"2021-03-04 05:06:07,25Z", 59277 + 18367.25 / 86400}, {"2000-01-01T12:00:00", 51544.5},
        {" 2000-01-01T12:00:00.000000000Z ", 51544.5},
        {"1858-11-17T00:00:00", 0}, {"2020-02-29T00:00:00", 58908}, {"2000-02-29T00:00:00", 51603}
    };
    for (const auto& [text, expected] : cases) {
        double date = NAN;
        EXPECT_TRUE(MJD::GregorianUTCToModifiedJulianDate(text, date)) << text;
        // 1e-11 days are about 0.9 microseconds.
        EXPECT_NEAR(date, expected, 1e-11) << text;
    }
}

TEST(MJD, KeepsMicroseconds) {
    double first = 0, second = 0;
    ASSERT_TRUE(MJD::GregorianUTCToModifiedJulianDate("2021-03-04T05:06:07.250000", first));
    ASSERT_TRUE(MJD::GregorianUTCToModifiedJulianDate("2021-03-04T05:06:07.250010", second));
    // Near day 59277, neighbouring doubles are about 0.6 microseconds apart, so a difference of 10
    // can be met only to about 1.
    EXPECT_NEAR((second - first) * 86400e6, 10, 1);
}

TEST(MJD, RefusesWhatIsNoDateTime) {
    // 1900 is divisible by four but is no Gregorian leap year. 1858-11-16T23:59:59 is a real time,
    // one second before day 0.
    for (const char* text : {"2021-02-29T00:00:00", "1900-02-29T00:00:00", "2019-06-30T23:59:60", "2019-13-01T00:00:00",
                             "2019-01-01T24:00:00", "0000-01-01T00:00:00", "2019/01/01T00:00:00", "2019-01-01T00:00",
                             "2021-03-04T05:06:07+01:00", "2021-03-04T05:06:07 UTC", "2021-03-04T05:06:07.2.5", "2021-03-04T05:06:-7",
                             "1858-11-16T23:59:59", ""}) {
        // Starts as a number so that the NaN below must come from the call.
        double date = 0;
        EXPECT_FALSE(MJD::GregorianUTCToModifiedJulianDate(text, date)) << text;
        EXPECT_TRUE(std::isnan(date)) << text;
    }
    EXPECT_FALSE(MJD::IsJDValidForComputingMJD("1858-11-16T23:59:59"));
    double seconds = 0, julian = 0;
    int day, hour, minute, month, year = 7;
    EXPECT_FALSE(MJD::DecomposeISO8601DateTimeFormat(nullptr, seconds, day, hour, minute, month, year));
    EXPECT_EQ(year, -1);
    EXPECT_TRUE(MJD::GregorianUTCToJulianDate("1500-02-29T12:00:00", julian));  // the old rule for leap years
}

TEST(MJD, SplitsSecondsIntoNanoseconds) {
    // Digits after the ninth are cut off, not rounded: .1234567899 gives 123456789, not 123456790.
    for (const auto& [text, expected] : {std::pair{"2019-01-01T01:02:07", 0}, {"2019-01-01T01:02:07.5", 500'000'000},
                                         {"2019-01-01T01:02:07,123456Z", 123'456'000}, {"2019-01-01T01:02:07.1234567899", 123'456'789}}) {
        int day, hour, minute, month, second, year;
        int64_t nanoseconds = -1;
        ASSERT_TRUE(MJD::DecomposeISO8601DateTimeFormat(text, day, hour, minute, month, second, year, nanoseconds, nullptr)) << text;
        EXPECT_EQ(second, 7);
        EXPECT_EQ(nanoseconds, expected) << text;
    }
    EXPECT_DOUBLE_EQ(MJD::DateTimeStringToNumberOfSeconds("2019-01-01T01:02:03.5"), 3723.5);
}

// The integer forms agree with the doubles, before and after noon.
TEST(MJD, WholePartsAddUpToTheDate) {
    // A Julian day begins at noon, so these two times of one date have different whole Julian
    // days, 2459277 and 2459278.
    for (const char* text : {"2021-03-04T05:06:07.25", "2021-03-04T17:06:07.25"}) {
        double julian, modified, again;
        int64_t nanoseconds, days, seconds;
        ASSERT_TRUE(MJD::GregorianUTCToJulianDate(text, julian));
        ASSERT_TRUE(MJD::GregorianUTCToJulianDate(text, nanoseconds, days));
        ASSERT_TRUE(MJD::GetJD(again, nanoseconds, days));
        EXPECT_NEAR(again, julian, 1e-9);
        ASSERT_TRUE(MJD::GregorianUTCToModifiedJulianDate(text, modified));
        ASSERT_TRUE(MJD::GregorianUTCToModifiedJulianDate(text, seconds, nanoseconds, days));
        ASSERT_TRUE(MJD::GetMJD(again, seconds, nanoseconds, days));
        EXPECT_NEAR(again, modified, 1e-11);
        // Julian Dates are so large that neighbouring doubles are about 40 microseconds apart,
        // hence a wider tolerance than for Modified Julian Dates.
        EXPECT_NEAR(julian - modified, 2400000.5, 1e-9);
    }
}

TEST(MJD, CountsMillisecondsSince1970) {
    for (const auto& [text, expected] : {std::pair{"2019-06-30T23:59:59", 1'561'939'199'000u}, {"1970-01-02", 86'400'000u},
                                         {"\t1970-01-01T00:00:01 ", 1000u}}) {
        uint64_t milliseconds = 0;
        EXPECT_TRUE(MJD::FromUTCStringToMillisecSinceEpoch(text, milliseconds)) << text;
        EXPECT_EQ(milliseconds, expected) << text;
    }
    // A failure leaves the output as it was, here 7, whereas the day conversions overwrite theirs
    // with NaN.
    for (const char* text : {"2019-06-30T23:59:59Z", "1970-01-01T00:00:01.5", "1969-12-31", "2019-02-29"}) {
        uint64_t milliseconds = 7;
        EXPECT_FALSE(MJD::FromUTCStringToMillisecSinceEpoch(text, milliseconds)) << text;
        EXPECT_EQ(milliseconds, 7u);
    }
}

TEST(MJD, ValueObjectHoldsItsText) {
    MJD* noon = MJD::NewMJD("2000-01-01T12:00:00");
    MJD* later = MJD::NewMJD("2000-01-01T12:00:01");
    // Text that is no date still gives an object, which has to be deleted like the others.
    MJD* wrong = MJD::NewMJD("yesterday");
    EXPECT_EQ(noon->GetJD(), 2451545.0);
    EXPECT_EQ(noon->GetMJD(), 51544.5);
    EXPECT_EQ(noon->GetJDN(), 2451545);
    EXPECT_FALSE(MJD::IsEqual(*noon, *later, true, 1));
    // The times are one second apart, so 1.1 seconds, written in days, accept them and 0.9 do not.
    EXPECT_TRUE(MJD::IsEqual(*noon, *later, false, 1.1 / 86400));
    EXPECT_FALSE(MJD::IsEqual(*noon, *later, false, 0.9 / 86400));
    EXPECT_FALSE(wrong->IsValid());
    EXPECT_TRUE(std::isnan(wrong->GetMJD()));
    for (MJD** date : {&noon, &later, &wrong}) EXPECT_TRUE(MJD::DeleteMJD(date) && !*date);
}
