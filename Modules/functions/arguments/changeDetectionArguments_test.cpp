/*
 * Feeds synthetic time series to the LandTrendr and CCDC regressions and checks that the stored
 * arguments change what they find. The argument sets are filled by name, in part saved and loaded
 * again, and then passed on through their typed interfaces. Unusable arguments must make the
 * regression fail instead of falling back to defaults.
 */
#include <cmath>
#include <gtest/gtest.h>
#include <numbers>
#include <random>
#include "Modules/testing/testing.h"
#include "analysis/analysis.h"
#include "util/TimeValues.h"

inline namespace tessarin {

using namespace testing_support;

// An argument set that was stored and loaded controls the regression; arguments that it lacks have their default values.
TEST(ChangeDetectionArguments, SteerTheRegressions) {
    const auto forest = create<IRasterFunctionArguments>(CLSID_LandTrendrFunctionArguments);
    // The threshold is given as text, so its conversion to a number is tested too.
    for (const auto& [name, value] :
         NamedValues{{L"CompositeDate", Variant(L"07-01")}, {L"MaxSegments", Variant(4)}, {L"PValueThreshold", Variant(L"0")}})
        check(forest->PutValue(BString(name), value));
    RasterUtil::Observations observations;
    std::vector<double> times;
    // One value per year from 2000 to 2014: stable near 800, a fall to 300 in 2006, then a rise of
    // about 50 a year. That makes the three segments expected below.
    for (const double value : {800, 804, 798, 802, 801, 799, 300, 345, 410, 448, 505, 551, 600, 652, 700}) {
        double time = 0;
        check(StringToTime((std::to_wstring(2000 + times.size()) + L"-07-01").c_str(), &time));
        times.push_back(time);
        observations.push_back({time, {value}});
    }
    std::vector<RasterUtil::TrendSegment> segments;
    const auto loaded = need<ILandTrendrFunctionArguments>(stored(forest));
    ASSERT_EQ(RasterUtil::LandTrendrRegression(observations, loaded.get(), 2000, 2014, times, 0, 0, segments, 0), S_OK);
    EXPECT_EQ(segments.size(), 3u);
    // The text cannot become a number. The regression must report this and not go on with the
    // default of 5 segments.
    check(forest->PutValue(L"MaxSegments"_bstr, Variant(L"many")));
    EXPECT_EQ(RasterUtil::LandTrendrRegression(observations, need<ILandTrendrFunctionArguments>(forest).get(), 2000, 2014, times, 0, 0,
                                               segments, 0),
              E_INVALIDARG);

    // A generator without a seed argument yields the same numbers in every run, so the expected
    // results are stable.
    std::mt19937 random;
    std::vector<double> dates, values;
    for (int32_t i = 0; i < 100; ++i) {
        dates.push_back(40000 + 20 * i);
        // A yearly wave of amplitude 10 with noise below 1, raised by 300 from index 50 on.
        values.push_back(500 + 10 * std::sin(dates.back() / 365.25 * 2 * std::numbers::pi) + double(random() % 1000) / 1000 +
                         (i < 50 ? 0 : 300));
    }
    const auto land = create<IRasterFunctionArguments>(CLSID_CCDCFunctionArguments);
    const auto typed = need<ICCDCFunctionArguments>(land);
    std::vector<RasterUtil::ModelSegment> models;
    EXPECT_EQ(RasterUtil::CCDCRegression(dates, {values}, typed.get(), models), E_INVALIDARG) << "no bands";
    // Only one series is passed, so band 0 is the only valid index.
    check(land->PutValue(L"ModelBands"_bstr, longs({1})));
    EXPECT_EQ(RasterUtil::CCDCRegression(dates, {values}, typed.get(), models), E_FAIL) << "no such band";
    check(land->PutValue(L"ModelBands"_bstr, longs({0})));
    check(land->PutValue(L"TmaskBands"_bstr, Variant(L"[]")));
    check(land->PutValue(L"ChangeProbability"_bstr, Variant(0.9999999)));
    ASSERT_EQ(RasterUtil::CCDCRegression(dates, {values}, typed.get(), models), S_OK);
    ASSERT_EQ(models.size(), 2u);
    // The second model has to start exactly at the step, index 50, and reach the last observation,
    // index 99.
    EXPECT_EQ(models[1].first, std::pair(50, 99));
}

// Models that are renewed too seldom break by themselves.
TEST(ChangeDetectionArguments, FindFewBreaksWhereNothingChanged) {
    const auto land = create<IRasterFunctionArguments>(CLSID_CCDCFunctionArguments);
    check(land->PutValue(L"ModelBands"_bstr, longs({0, 1, 2, 3, 4})));
    const auto countBreaks = [&] {
        // The generator starts anew in each call, so both counts use the same 20 pixels and differ
        // only by the update interval.
        std::mt19937 random;
        size_t breaks = 0;
        for (int32_t pixel = 0; pixel < 20; ++pixel) {
            std::vector<double> dates;
            RasterUtil::BandSeries bands(5);
            for (int32_t i = 0; i < 600; ++i) {
                // 600 dates, 16 days apart, span about 26 years.
                dates.push_back(31229 + 16 * i);
                for (auto& band : bands)
                    band.push_back(100 * std::sin(dates.back() / 365.25 * 2 * std::numbers::pi) + double(random() % 100 + random() % 100));
            }
            std::vector<RasterUtil::ModelSegment> models;
            check(RasterUtil::CCDCRegression(dates, bands, need<ICCDCFunctionArguments>(stored(land)).get(), models));
            // A series with n models has n - 1 breaks; one model means that no change was found.
            breaks += models.size() - 1;
        }
        return breaks;
    };
    const size_t breaks = countBreaks();
    check(land->PutValue(L"UpdateInterval"_bstr, Variant(1.0)));
    // The default interval of 0.5 must give clearly fewer breaks than 1.0: if the longer one gives
    // 40, fewer than 30 are allowed.
    EXPECT_LT(breaks, countBreaks() * 3 / 4);
}

}
