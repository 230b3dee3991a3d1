/*
 * Checks the conversions between names of units, OLE dates, texts, file times and error blobs. A
 * date is a count of days from 30 December 1899 with the time as its fraction, so the expected
 * values can be worked out by hand. Tests with several inputs run through a table of cases and
 * name the failing one in the message. Two tests change state outside themselves, the time zone of
 * the process and the error object of the thread, and set it to a known value first.
 */
#include <cstdlib>
#include <fstream>
#include <gtest/gtest.h>
#include "Modules/testing/testing.h"
#include "util/ErrorBlobs.h"
#include "util/TimeFormats.h"
#include "util/TimeValues.h"
#include "util/Units.h"

inline namespace tessarin {

TEST(Times, UnitNames) {
    // Unknown names give 0, the same as null: the singular "Second" is not a unit, while "Seconds"
    // is.
    const struct { const wchar_t* name; int32_t units; } cases[] = {
        {L"daily", 5}, {L"Days", 5}, {L"norvTimeUnitsDays", 5}, {L"Second", 0}, {L"Seconds", 2}, {nullptr, 0}};
    for (const auto& [name, units] : cases) EXPECT_EQ(RasterUtil::StringToTimeUnits(name), units) << String(name).ToUtf8();
    EXPECT_EQ(RasterUtil::StringToNorvUnits(L"Meters"), 9);
    // These names are case-sensitive, and an unknown one gives -1, not 0 as for units of time.
    EXPECT_EQ(RasterUtil::StringToNorvUnits(L"meters"), -1);
    EXPECT_EQ(RasterUtil::StringToNorvUnits(L"Knots"), 102);
    EXPECT_EQ(RasterUtil::NorvUnitsToString(102), L"Knots");
    EXPECT_EQ(RasterUtil::NorvUnitsToString(18), L"");
}

TEST(Times, UnitsAsDaysOfACalendar) {
    // A month without leap years is 365 / 12 days. A year of the calendar "None" succeeds with a
    // factor of 0, so callers that divide must look out for it.
    const struct { const wchar_t *unit, *calendar; HRESULT result; double days; } cases[] = {
        {L"months", L"noleap", S_OK, 30.416666666666664}, {L"hours", L"360_day", S_OK, 1. / 24}, {L"year", L"None", S_OK, 0},
        {L"fortnight", L"standard", E_INVALIDARG, -1}};
    for (const auto& c : cases) {
        double days = -1;
        EXPECT_EQ(RasterUtil::GetTimeConversionFactor(c.unit, c.calendar, &days), c.result) << String(c.unit).ToUtf8();
        // The factor is compared exactly, without a tolerance, so a different order of arithmetic
        // can fail here.
        if (c.result == S_OK) { EXPECT_EQ(days, c.days) << String(c.unit).ToUtf8(); }
    }
}

TEST(Times, DaysThatRecurEachYear) {
    // Recurring days are counted down from -657434, 1 January 100, the earliest OLE date: day 5 is
    // -657434 - 5. Day 1 is therefore the first value that no real date can have.
    EXPECT_EQ(EncodeRecurringTime(5), -657439);
    EXPECT_EQ(DecodeRecurringTime(-657439.0), 5);
    EXPECT_FALSE(RECURRING(-657434.0));
    EXPECT_TRUE(RECURRING(-657435.0));

    // Dekads start anew with each month: 15 March is in the second of the third month, 2 * 3 + 2 =
    // 8. 31 January stays in the third, though it is the 31st day, and likewise in the sixth
    // pentad.
    const double march15 = 44270, january31 = 44227;
    const struct { int32_t units; double date; int32_t period; bool inside; } cases[] = {
        {8, march15, 8, true}, {8, march15, 7, false}, {8, january31, 3, true}, {8, january31, 4, false}};
    const auto dekads = RasterUtil::StringToTimeUnits(L"Dekads");
    for (const auto& c : cases) EXPECT_EQ(InTimeRange(dekads, c.date, c.period), c.inside) << c.date << ' ' << c.period;
    EXPECT_TRUE(InTimeRange(RasterUtil::StringToTimeUnits(L"Pentads"), january31, 6));
}

TEST(Times, Intervals) {
    // Two quarters are 2 * 365 / 4 = 182.5 days. Without a unit, the amount stands and the result
    // is S_FALSE.
    const struct { const wchar_t* units; double amount, days; HRESULT result; } cases[] = {
        {L"Quarters", 2, 182.5, S_OK}, {L"Dekads", 3, 30, S_OK}, {L"Weeks", 1, 7, S_OK}, {L"", 4, 4, S_FALSE}};
    for (const auto& c : cases) {
        double days = c.amount;
        EXPECT_EQ(ConvertTimeInterval(RasterUtil::StringToTimeUnits(c.units), c.amount, days), c.result) << String(c.units).ToUtf8();
        EXPECT_DOUBLE_EQ(days, c.days) << String(c.units).ToUtf8();
    }
}

// Before 30 December 1899, the time of day is counted away from zero; an offset carries over midnight.
TEST(Times, OffsetsCarryTheDay) {
    // -1.25 is 6:00 on 29 December; 21 hours later it is 3:00 on the 30th, written -0.125. Plain
    // addition would give -0.375, which is 9:00.
    const struct {
        double date, offset, expected;
    } cases[] = {{-1.25, 0.875, -0.125}, {-1.25, 0.75, 0}, {44270.5, 0.75, 44271.25}, {44270.25, -0.5, 44269.75}};
    for (const auto& c : cases)
        EXPECT_EQ(TimeToSqlString(c.date, c.offset, nullptr), TimeToSqlString(c.expected, 0, nullptr)) << c.date << " + " << c.offset;
}

TEST(Times, TextsBothWays) {
    double date = 0;
    ASSERT_EQ(StringToTime(L"2021-07-04T12:00:00", &date), S_OK);
    EXPECT_EQ(date, 44381.5);
    EXPECT_TRUE(FAILED(StringToTime(L"no time", &date)));
    double again = 0;
    ASSERT_EQ(StringToTime(TimeToString(44381.5), &again), S_OK);
    EXPECT_EQ(again, 44381.5);
    // The low half comes first. The value is the start of the year 2000, day 36526 as an OLE date.
    FILETIME year2000{0x256D4000, 0x01BF53EB};
    EXPECT_EQ(TimeToString(&year2000), TimeToString(36526.0));
    EXPECT_EQ(GetFormattedTime(1).Length(), 23);  // 2024-02-02T09:05:03.007
}

TEST(Times, BecomeUtc) {
    const char* const old = std::getenv("TZ");
    // The text is copied because setenv may invalidate the pointer; afterwards `old` only tells
    // whether the variable was set.
    const std::string zone = old ? old : "";
    // Five hours behind UTC without daylight saving, so noon without an offset is 17:00 UTC in
    // July too. Texts with their own offset must ignore the zone.
    setenv("TZ", "EST5", 1);
    const struct {
        const wchar_t* text;
        double hour;
    } cases[] = {{L"2021-07-04T12:00:00", 17},
                 {L"2021-07-04T12:00:00+02:00", 10},
                 {L"2021-07-04T12:00:00Z", 12},
                 {L"2021-07-04T12:00:00+00:00", 12}};
    for (const auto& [text, hour] : cases) {
        ComPtr<ITime> time;
        double date = 0;
        ASSERT_EQ(StringToTime(text, VARIANT_TRUE, &time), S_OK);
        time->get_Value(&date);
        EXPECT_NEAR((date - 44381) * 24, hour, 1e-6) << String(text).ToUtf8();
    }
    old ? setenv("TZ", zone.c_str(), 1) : unsetenv("TZ");
}

TEST(Times, OfFiles) {
    const testing_support::TemporaryFolder folder;
    std::ofstream(folder / "a") << 'a';
    double stamp = 0, now = 0;
    ASSERT_EQ(GetTimeStamp(String((folder / "a").c_str()), -1, &stamp), S_OK);
    // An empty path gives the present time, and the new file may differ from it by one minute.
    ASSERT_EQ(GetTimeStamp(L"", -1, &now), S_OK);
    EXPECT_NEAR(stamp, now, 1. / 1440);
}

TEST(Times, ErrorsTravelAsBlobs) {
    // Clears what earlier calls may have left on this thread.
    SetErrorInfo(0, nullptr);
    Variant blob;
    ASSERT_EQ(RasterUtil::SaveErrorInfoAsBlob(HRESULT(0x8004803C), &blob), S_OK);
    EXPECT_EQ(RasterUtil::LoadErrorInfoFromBlob(blob), HRESULT(0x8004803C));
    const String first = GetErrorInfoAsString(L"[", L", ", L"]");
    // Reading the text twice must give the same: it may not use up the error, as a plain
    // GetErrorInfo would.
    EXPECT_EQ(GetErrorInfoAsString(L"[", L", ", L"]"), first);
    EXPECT_GE(first.Find(L"0X8004803C"), 0) << first.ToUtf8();
    SetErrorInfo(0, nullptr);
    // Without an error, the three parts are empty and the two separators remain.
    EXPECT_EQ(GetErrorInfoAsString(L"[", L"-", L"]"), L"[--]");
    EXPECT_EQ(RasterUtil::LoadErrorInfoFromBlob(Variant(3)), S_FALSE);
}

}
