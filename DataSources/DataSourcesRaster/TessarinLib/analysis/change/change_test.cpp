/*
 * Checks change detection on small invented series, where the place of a change is known
 * beforehand. The helpers make dates, a noisy yearly cycle and one value per year, and the tests
 * hand these to the regressions and compare index ranges, models and error codes. CCDC and
 * LandTrendr are run as a whole and also through their single steps, with numbers that can be
 * worked out by hand. The last test sends the same yearly values through a netCDF file and a
 * raster and expects the segments found in memory. No data passes from test to test, so they can
 * run in any order.
 */
#include <cmath>
#include <gdal_priv.h>
#include <gtest/gtest.h>
#include <numbers>
#include <random>
#include "Modules/testing/testing.h"
#include "analysis/change/CCDC.h"
#include "analysis/change/LandTrendr.h"
#include "raster/BasicRaster.h"
#include "util/TimeValues.h"

inline namespace tessarin {

using namespace RasterUtil;
using testing_support::check;
using testing_support::create;
using testing_support::need;

namespace {

double dayOf(const std::wstring& date) {
    double day = 0;
    check(StringToTime(date.c_str(), &day));
    return day;
}

// The default start, 36000, is a day in July 1998 in the count from 30 December 1899, so times
// have the size of real ones and rounding shows as it would in use.
std::vector<double> everyDays(size_t count, double step, double start = 36000) {
    std::vector<double> dates(count);
    for (size_t i = 0; i < count; ++i) dates[i] = start + step * double(i);
    return dates;
}

// A yearly cycle with a little noise, and a jump.
std::vector<double> season(const std::vector<double>& dates, size_t jumpAt = SIZE_MAX, double jump = 0, uint32_t seed = 1) {
    // The standard fixes the output of mt19937 but not that of the distribution classes. With a
    // plain remainder, a seed gives the same series on every platform.
    std::mt19937 random(seed);
    std::vector<double> values;
    for (const double date : dates) {
        // The remainder is 0 to 2000, so the noise is -1 to 1 in steps of 0.001.
        const double noise = double(random() % 2001) / 1000 - 1;
        // values.size() is still the index of the date in hand, so jumpAt is the first raised one.
        // SIZE_MAX is never reached and means no jump. Noise doesn't depend on the jump:
        // season(dates) and season(dates, 100, 400) are equal up to index 99.
        values.push_back(1000 + 100 * std::sin(2 * std::numbers::pi / 365.25 * date) + noise + (values.size() >= jumpAt ? jump : 0));
    }
    return values;
}

using Ranges = std::vector<std::pair<int32_t, int32_t>>;
// Serves CCDC and LandTrendr alike, as both keep the index range of a segment in `first`. Both
// ends belong to the segment: {0, 99} is a hundred dates.
template <class Segments> Ranges rangesOf(const Segments& segments) {
    Ranges ranges;
    for (const auto& segment : segments) ranges.push_back(segment.first);
    return ranges;
}

// The arguments that tests vary are fields, the others are fixed in run(). As run() is const, a
// test can change one field and run the same series again.
struct LandTrendrCase {  // defaults: those of the tests
    Observations observations;
    std::vector<double> sliceTimes;
    int32_t maxSegments = 4, minObservations = 6, startYear = 2000, endYear = 2014, band = 0, outputBand = 0;
    double pValueThreshold = 0.05;
    // A COM boolean: 0 is false and -1 is true.
    int16_t fitAllBands = 0;
    HRESULT run(std::vector<TrendSegment>& segments) const {
        return LandTrendrRegression(observations, L"07-01", 1.25, maxSegments, minObservations, 0.9, 3, 0.25, pValueThreshold, -1, -1,
                                    startYear, endYear, sliceTimes, band, outputBand, segments, fitAllBands);
    }
};

// Observation and slice have the same time, so no choice between observations and no date shift
// comes into play. Fifteen values end in 2014; startYear keeps its default, 2000, which the dates
// must match.
LandTrendrCase yearly(const std::vector<double>& values) {  // from 2000 on, each 1 July
    LandTrendrCase result;
    for (size_t i = 0; i < values.size(); ++i) {
        result.sliceTimes.push_back(dayOf(std::to_wstring(2000 + i) + L"-07-01"));
        result.observations.push_back({result.sliceTimes.back(), {values[i]}});
    }
    result.endYear = 2000 + int32_t(values.size()) - 1;
    return result;
}

// The information of a dataset whose slices cannot be read.
class LostSlices final : public ComObject<LostSlices, testing_support::PartialSlices> {
public:
    explicit LostSlices(IMultidimensionalInfo* info) : info(info) {}
    HRESULT GetDimensionValues(BSTR dimension, BSTR variable, IDoubleArray** minimum, IDoubleArray** maximum) override {
        return info->GetDimensionValues(dimension, variable, minimum, maximum);
    }
    HRESULT GetAllSlices(IArray** slices) override {
        const auto list = create<IArray>(CLSID_ObjectArray);
        // Fifteen entries, as many as the file of the test has years. The count is thus
        // sufficient, and what fails is the use of a null slice.
        for (int32_t i = 0; i < 15; ++i) check(list->Add(nullptr));
        return list.copyTo(slices);
    }

private:
    ComPtr<IMultidimensionalInfo> info;
};

// Each slice consists of two rasters.
struct JoinedSlices final : ComObject<JoinedSlices, BasicRaster> {
    HRESULT GetClassID(GUID*) override { return E_NOTIMPL; }
    // Accepts any definition without selecting anything, so the times that come back can't stem
    // from the rasters.
    HRESULT putref_MultidimensionalDefinition(IMultidimensionalDefinition*) override { return S_OK; }
    // More than one raster in a slice is what makes GetLandTrendrYearValues use the composite date
    // instead of the slice's own times.
    HRESULT get_RasterCount(int32_t* count) override { return answer(2, count); }
};

// Steady near 800 for 2000 to 2005, down to 300 in 2006 (index 6), then up by about 50 a year to
// 700. The fall thus lies between indexes 5 and 6, and these two are vertices wherever this series
// is used.
const std::vector<double> disturbed = {800, 804, 798, 802, 801, 799, 300, 345, 410, 448, 505, 551, 600, 652, 700};

}

// As many coefficients as the observations support; the rest of a longer list becomes zero.
TEST(HarmonicModels, ComplexityFollowsObservations) {
    const auto dates = everyDays(30, 40);
    const BandSeries bands = {season(dates)};
    // The limits are three observations per coefficient: 12 for 4, 18 for 6, 24 for 8.
    // LeastSquareRegression refuses fewer than 12, while the variant without limitation goes on
    // with 4 coefficients down to 5 observations. The cases stand on both sides of each step.
    const struct { size_t observations, coefficients; HRESULT result, shortResult;
    } cases[] = {{4, 0, E_FAIL, E_FAIL}, {5, 4, E_FAIL, S_OK}, {11, 4, E_FAIL, S_OK}, {12, 4, S_OK, S_OK},
                 {17, 4, S_OK, S_OK},    {18, 6, S_OK, S_OK},  {23, 6, S_OK, S_OK},   {24, 8, S_OK, S_OK}};
    for (const auto& c : cases) {
        Window window(c.observations);
        for (size_t i = 0; i < window.size(); ++i) window[i] = int32_t(i);
        for (const bool limited : {true, false}) {
            // Filled with 7 so that a zero found later must have been written by the regression.
            // With 12 observations, 4 of the 8 must be zero.
            Coefficients coefficients(1, std::vector<double>(8, 7.0));
            std::vector<double> rmse(1);
            const HRESULT hr =
                (limited ? LeastSquareRegression : LeastSquareRegressionNoLimitation)(dates, bands, window, coefficients, rmse);
            EXPECT_EQ(hr, limited ? c.result : c.shortResult) << c.observations;
            if (hr != S_OK) continue;
            EXPECT_EQ(size_t(std::count(coefficients[0].begin(), coefficients[0].end(), 0.0)), 8 - c.coefficients) << c.observations;
            std::vector<double> predicted(1);
            ASSERT_EQ(TestSamplePredictValue(dates, coefficients, 2, predicted), S_OK);
            // The noise is at most 1, so a difference of 4 leaves room for a fit with few
            // coefficients but not for a wrong one: the cycle itself swings by 100.
            EXPECT_NEAR(predicted[0], bands[0][2], 4) << c.observations;
        }
    }
    std::vector<double> predicted(1);
    // Five coefficients match none of the model sizes 4, 6 and 8.
    EXPECT_EQ(TestSamplePredictValue(dates, {std::vector<double>(5)}, 0, predicted), E_FAIL);
}

TEST(HarmonicModels, OutliersLeaveTheWindow) {
    const auto dates = everyDays(40, 20);
    auto values = season(dates);
    // Three times the amplitude of the cycle, so no harmonic curve through the neighbours can
    // explain it.
    values[9] += 300;
    // A window lists indexes of dates. TmaskDetection takes outliers from this list and leaves the
    // series alone, so index 9 must vanish and the other 29 stay.
    Window window(30);
    for (int32_t i = 0; i < 30; ++i) window[size_t(i)] = i;
    ASSERT_EQ(TmaskDetection(dates, {values}, window), S_OK);
    EXPECT_EQ(window.size(), 29u);
    EXPECT_EQ(std::count(window.begin(), window.end(), 9), 0);
    window.assign(11, 0);
    EXPECT_EQ(TmaskDetection(dates, {values}, window), E_FAIL);
}

TEST(CCDC, SegmentsEndWhereTheSeriesLeavesItsModel) {
    const auto dates = everyDays(200, 16);
    const BandSeries still = {season(dates)}, broken = {season(dates, 100, 400)}, late = {season(dates, 190, 400)};
    auto spiked = still;
    // Five raised dates, one less than the six in a row that a break needs. The segment must run
    // on through them.
    for (size_t i = 100; i < 105; ++i) spiked[0][i] += 400;
    // `bands` is a reference, which saves copies and lets the check for `late` below recognise its
    // case by address. A copy in this struct would make that check silently never apply.
    const struct { const char* name; const BandSeries& bands; int32_t consecutive; Ranges expected; } cases[] = {
        {"no change", still, 6, {{0, 199}}}, {"a jump", broken, 6, {{0, 99}, {100, 199}}}, {"five anomalies of six", spiked, 6, {{0, 199}}},
        {"a jump with a short rest", late, 6, {{0, 189}, {190, 199}}}};
    for (const auto& c : cases) {
        std::vector<ModelSegment> segments;
        ASSERT_EQ(CCDCRegression(dates, c.bands, {0}, {}, 0.9999999, 365.25, c.consecutive, segments), S_OK) << c.name;
        EXPECT_EQ(rangesOf(segments), c.expected) << c.name;
        ASSERT_EQ(segments[0].second.size(), 1u);
        // The models of a segment are lists of name and value per band. Eight coefficients come
        // first, so the RMSE is at index 8; users who read by position rely on this order.
        EXPECT_EQ(segments[0].second[0][4].first, "Harmonic_sin_2");
        EXPECT_EQ(segments[0].second[0][8].first, "RMSE");
        // The jump at 190 leaves ten dates, fewer than the twelve a model needs. The second
        // segment therefore repeats the models of the first.
        if (&c.bands == &late) { EXPECT_EQ(segments[0].second, segments[1].second); }  // too short for a model of its own
    }
}

TEST(CCDC, CloudsLeaveTheModelsAsTheyAre) {
    const auto dates = everyDays(200, 16);
    const BandSeries whole = {season(dates, 100, 400), season(dates, 100, 200, 2)};
    BandSeries cloudy = whole, clear(2);
    std::vector<double> clearDates;
    for (size_t i = 0; i < dates.size(); ++i) {
        // Hits 1, 8, 15 and so on up to 197, which is 29 of the 200 dates; 99 = 7 * 14 + 1 is
        // among them.
        if (i % 7 == 1) {  // the last date before the jump is one of them
            // One band is spoilt per date, in turn, with NaN or infinity: 8 puts NaN in band 0,
            // and 99 puts infinity in band 1. A date must be dropped for both bands even if just
            // one is unusable, or the result would differ from that of the clear list.
            cloudy[i % 2][i] = i % 3 ? NAN : INFINITY;
            continue;
        }
        clearDates.push_back(dates[i]);
        for (size_t band = 0; band < 2; ++band) clear[band].push_back(whole[band][i]);
    }
    std::vector<ModelSegment> segments, expected;
    ASSERT_EQ(CCDCRegression(clearDates, clear, {0}, {1}, 0.9999999, 365.25, 6, expected), S_OK);
    ASSERT_EQ(CCDCRegression(dates, cloudy, {0}, {1}, 0.9999999, 365.25, 6, segments), S_OK);
    // Indexes count all dates, the cloudy ones included. The first segment ends at 99, although
    // its last usable date is 98, so that no date falls between two segments.
    EXPECT_EQ(rangesOf(segments), (Ranges{{0, 99}, {100, 199}}));
    ASSERT_EQ(expected.size(), 2u);
    // Only the models are compared. The ranges can't be equal, since the clear list has fewer
    // dates and its indexes are shifted.
    for (size_t k = 0; k < 2; ++k) EXPECT_EQ(segments[k].second, expected[k].second) << k;
}

TEST(CCDC, RefusesWhatHasNoModel) {
    // Each list misses one condition only. Eleven dates 40 days apart span 400 days, more than a
    // year, but are too few; sixty dates 6 days apart are plenty but span only 354 days.
    const auto dates = everyDays(60, 20), twelve = everyDays(12, 40), eleven = everyDays(11, 40), shortTime = everyDays(60, 6);
    const std::vector<double> zeros(60), constant(60, 4711.3), unseen(60, NAN);
    const struct {
        const char* name;
        std::vector<double> dates, values;
        std::vector<int32_t> tmask;
        int32_t consecutive;
        HRESULT result;
    } cases[] = {{"eleven dates", eleven, season(eleven), {}, 6, E_FAIL},
                 {"less than a year", shortTime, season(shortTime), {}, 6, E_FAIL},
                 {"all zero", dates, zeros, {}, 6, E_FAIL},
                 {"all the same", dates, constant, {}, 6, E_FAIL},
                 {"never seen", dates, unseen, {}, 6, E_FAIL},
                 {"no anomalies wanted", dates, season(dates), {}, 0, E_INVALIDARG},
                 {"twelve dates", twelve, season(twelve), {}, 6, S_OK},
                 {"twelve dates, screened", twelve, season(twelve), {0}, 6, E_FAIL}};
    for (const auto& c : cases) {
        std::vector<ModelSegment> segments;
        EXPECT_EQ(CCDCRegression(c.dates, {c.values}, {0}, c.tmask, 0.99, 365.25, c.consecutive, segments), c.result) << c.name;
        if (c.result != S_OK) continue;
        EXPECT_EQ(rangesOf(segments), (Ranges{{0, 11}}));
        // Four coefficients can't follow the noise of twelve dates, so the RMSE of a real fit is
        // above zero. A model left at its initial zeros would fail here.
        EXPECT_GT(segments[0].second[0][8].second, 0) << "a fitted model";
    }
    Window window;
    int16_t changed = 1;
    // Six dates counted from index 55 go beyond 59, the last index. The call must refuse this
    // before it reads.
    EXPECT_EQ(CheckChangePoints(dates, {constant}, 6, 1, window, {std::vector<double>(8)}, 55, {1}, changed), E_INVALIDARG)
        << "reaches past the end";
}

TEST(LandTrendr, SpikesArePulledToTheirNeighbours) {
    // In the first case the share to correct is 1 - |12 - 13| / 18 = 0.944, and 30 moves by that
    // share towards the mean 12.5, to 13.472. Then 13 moves by 0.472 of its way to 13.736, giving
    // 13.348. This share is below the threshold 0.75, but the step is still made before the
    // smoothing stops. End values stay.
    const struct { std::vector<double> values; double threshold; std::vector<double> expected;
    } cases[] = {{{10, 12, 30, 13, 14}, 0.75, {10, 12, 13.472222, 13.347608, 14}},
                 {{0, 0, 10, 0, 0}, 0.9, {0, 0, 0, 0, 0}},
                 {{0, 0, 10, 0, 0}, 1, {0, 0, 10, 0, 0}}};
    // A copy per case, because Desawtooth changes the series in place.
    for (auto c : cases) {
        ASSERT_EQ(Desawtooth(c.values, c.threshold), S_OK);
        // The tolerance is relative. For an expected zero it is zero, so the flat cases must come
        // out exactly.
        for (size_t i = 0; i < c.values.size(); ++i) EXPECT_NEAR(c.values[i], c.expected[i], 1e-5 * std::abs(c.expected[i])) << i;
    }
}

TEST(LandTrendr, ADisturbanceAndItsRecovery) {
    auto series = yearly(disturbed);
    std::vector<TrendSegment> segments;
    ASSERT_EQ(series.run(segments), S_OK);
    // Neighbouring segments share a vertex, so 5, 6 and 8 occur twice.
    EXPECT_EQ(rangesOf(segments), (Ranges{{0, 5}, {5, 6}, {6, 8}, {8, 14}}));
    // Element 3 of a model is the change over the segment; the second, about -500, is the fall
    // from 799 to 300.
    const double magnitudes[] = {-0.000173828, -500.11102, 106.03336, 293.03243};
    for (size_t k = 0; k < 4; ++k) EXPECT_NEAR(segments[k].second[0][3], magnitudes[k], 1e-5 * std::abs(magnitudes[k])) << k;

    // A stricter limit leads to a simpler model here: the vertex at 8 goes and the recovery
    // becomes one line.
    series.pValueThreshold = 0;
    ASSERT_EQ(series.run(segments), S_OK);
    EXPECT_EQ(rangesOf(segments), (Ranges{{0, 5}, {5, 6}, {6, 14}}));
    // Element 0 is the slope per day, not per year: 0.1375 * 365.25 is about 50, which fits a rise
    // from 300 to 700 in eight years.
    EXPECT_NEAR(segments[2].second[0][0], 0.13752768, 1e-6);
    EXPECT_NEAR(segments[2].second[0][2], 4.0330718, 4e-5);
}

TEST(LandTrendr, CloudsHideNoDisturbance) {
    auto series = yearly(disturbed);
    for (auto& [time, bands] : series.observations) bands.push_back(bands[0]);
    std::vector<TrendSegment> segments;
    for (const int32_t band : {0, 1}) {
        // The gap is in band 0, in 2003. In the first round band 0 also gives the vertices; in the
        // second they come from band 1, which is complete, and only the output has the gap. Both
        // must find the same segments.
        series.observations[3].second[0] = band == 0 ? NAN : INFINITY;
        series.band = band;  // the output band has the gap in any case
        ASSERT_EQ(series.run(segments), S_OK);
        EXPECT_EQ(rangesOf(segments), (Ranges{{0, 5}, {5, 6}, {6, 8}, {8, 14}}));
        // Looser than in the test above, as the steady years are now fitted without one of their
        // values.
        EXPECT_NEAR(segments[1].second[0][3], -500, 5);
    }
}

// Rounding errors must not look like a change of direction.
TEST(LandTrendr, SteadySeriesAreOneSegment) {
    std::vector<TrendSegment> segments;
    // Slopes are per day: 3.7 lifts the series by over 50000 in 39 years. A slope of 0 gives a
    // constant series, which LandTrendr must accept as one flat segment, whereas CCDC refuses one.
    for (const double slope : {0.0, 3.7, -0.013})
        for (const double base : {0.0, 812.37, 1e6 / 3}) {
            std::vector<double> values;
            // The zeros only set the number of years; the loop below puts the line's values in
            // their place.
            auto series = yearly(std::vector<double>(40));
            for (auto& [time, bands] : series.observations) bands[0] = base + slope * (time - 36000);
            ASSERT_EQ(series.run(segments), S_OK);
            ASSERT_EQ(rangesOf(segments), (Ranges{{0, 39}})) << base << ' ' << slope;
            EXPECT_NEAR(segments[0].second[0][0], slope, 1e-9);
        }
}

TEST(LandTrendr, BandsFollowTheVerticesOfOne) {
    auto series = yearly(disturbed);
    // Band 1 is the known series, band 0 is five times as large and band 2 is constant. The
    // vertices must be those of band 1, and a band without any change must still get a model per
    // segment.
    for (auto& [time, bands] : series.observations) bands = {5 * bands[0], bands[0], 7};
    series.band = series.outputBand = 1;
    series.fitAllBands = -1;
    std::vector<TrendSegment> segments;
    ASSERT_EQ(series.run(segments), S_OK);
    ASSERT_EQ(segments.size(), 4u);
    for (const auto& segment : segments) {
        // The output band comes first and the others follow in their own order. Callers can't take
        // the position in this list for the band number.
        ASSERT_EQ(segment.second.size(), 3u);  // band 1, 0, 2
        EXPECT_NEAR(segment.second[1][3], 5 * segment.second[0][3], 60);
        EXPECT_NEAR(segment.second[2][3], 0, 1e-9);
    }
    // fitAllBands is still -1, but the output band now differs from the band that gives the
    // vertices. Then a segment has just the model of the output band.
    series.outputBand = 2;
    ASSERT_EQ(series.run(segments), S_OK);
    for (const auto& segment : segments) EXPECT_EQ(segment.second.size(), 1u);

    const struct {
        int32_t band, outputBand, minObservations;
        // Bands 0 to 2 exist, so 3 and -1 are wrong arguments. Sixteen observations are a valid
        // demand that fifteen years can't meet, hence E_FAIL.
        HRESULT result;
    } refused[] = {{3, 3, 6, E_INVALIDARG}, {-1, -1, 6, E_INVALIDARG}, {0, 3, 6, E_INVALIDARG}, {0, 0, 16, E_FAIL}};
    for (const auto& c : refused) {
        series.band = c.band, series.outputBand = c.outputBand, series.minObservations = c.minObservations;
        EXPECT_EQ(series.run(segments), c.result) << c.band << ' ' << c.outputBand;
    }
}

TEST(LandTrendr, OneObservationAYear) {
    const std::vector<double> slices = {dayOf(L"2001-07-01"), dayOf(L"2002-07-01"), dayOf(L"2004-07-01")};
    // In 2001, 11 August is 10 days from the composite date and 1 May is 92, so {2} wins. The
    // value of 2003 is dropped for want of a slice, 1999 lies before the range, and the one of 31
    // December 2004 is kept, however far off, as its year has no other.
    const Observations observations = {{dayOf(L"1999-05-01"), {0}}, {dayOf(L"2001-05-01"), {1}},
                                       {dayOf(L"2001-08-11"), {2}}, {dayOf(L"2002-07-21"), {3}},
                                       {dayOf(L"2003-07-01"), {4}}, {dayOf(L"2004-12-31"), {5}}};  // some of years without a slice
    for (const wchar_t* date : {L"08-01", L"8/1", L"08\\01"}) {
        std::vector<std::vector<double>> values;
        std::vector<double> times;
        std::vector<int32_t> indexes;
        ASSERT_EQ(PopulateYearlyData(observations, 2001, 2004, slices, date, values, times, indexes), S_OK);
        EXPECT_EQ(values, (std::vector<std::vector<double>>{{2}, {3}, {5}}));
        // The times are those of the slices, not of the chosen observations: 2001 gets 1 July, not
        // 11 August.
        EXPECT_EQ(times, slices);
        EXPECT_EQ(indexes, (std::vector<int32_t>{0, 1, 2}));
    }
    std::vector<std::vector<double>> values;
    std::vector<double> times;
    std::vector<int32_t> indexes;
    for (const wchar_t* date : {L"08", L"08-01-02"})
        EXPECT_EQ(PopulateYearlyData(observations, 2001, 2004, slices, date, values, times, indexes), E_INVALIDARG);
    EXPECT_EQ(PopulateYearlyData(observations, 2001, 2004, {slices[0], slices[0]}, L"08-01", values, times, indexes), E_INVALIDARG)
        << "two slices of a year";

    int32_t first = 0, last = 0;
    // The two numbers after the lists are positions in the vertex list, not years: 0 and 1 stand
    // for the vertices 0 and 2.
    ASSERT_EQ(CalculateFittingRange({0, 1, 2, 3, 4}, {0, 2, 4}, 0, 1, 5, first, last), S_OK);
    EXPECT_EQ(std::pair(first, last), std::pair(0, 2));
    ASSERT_EQ(CalculateFittingRange({0, 1, 2, 3, 4}, {0, 2, 4}, 1, 2, 5, first, last), S_OK);
    EXPECT_EQ(std::pair(first, last), std::pair(2, 4));
    // Vertex 5 has no entry in a list of five years.
    EXPECT_EQ(CalculateFittingRange({0, 1, 2, 3, 4}, {0, 2, 5}, 1, 2, 5, first, last), E_FAIL);
}

TEST(LandTrendr, ModelsAreRatedByTheirErrors) {
    // In the common case the mean is 3, the squared errors add up to 3.6 and the line explains
    // 6.4. With 5 - 1 - 1 = 3 degrees of freedom, F = 6.4 / (3.6 / 3) = 5.333. An exact fit has no
    // error to divide by and gets 1e8; with no degrees of freedom left, F is 0 and p is 1.
    const struct { const char* name; std::vector<double> y, fitted; int32_t parameters; double f, p;
    } cases[] = {{"exact", {1, 2, 3, 4, 5}, {1, 2, 3, 4, 5}, 1, 1e8, 0},
                 {"no better than the mean", {1, 2, 3, 4, 5}, {5, 4, 3, 2, 1}, 1, 1e-7, 1},
                 {"too few years", {1, 2, 3}, {1, 2, 3}, 3, 0, 1},
                 // As tables of the F distribution have it.
                 {"a common case", {1, 3, 2, 5, 4}, {1.4, 2.2, 3, 3.8, 4.6}, 1, 5.3333333333, 0.1040880}};
    for (const auto& c : cases) {
        RegressionInfo info;
        ASSERT_EQ(CalcFittingStats3(c.y, c.fitted, c.parameters, info), S_OK);
        EXPECT_NEAR(info.fStatistic, c.f, 1e-9 * std::max(1.0, c.f)) << c.name;
        EXPECT_NEAR(info.pValue, c.p, 1e-3) << c.name;
    }
    std::vector<RegressionInfo> models(3);
    models[0].pValue = 0.5, models[1].pValue = models[2].pValue = 0.2;
    // The lowest p value times the proportion is the limit, and the first model within it is
    // chosen. With 1 it is 0.2 and model 1 wins the tie; with 2.5 it is 0.5 and admits model 0;
    // with 0.5 it is 0.1 and nothing fits, so -1 remains. A threshold of 0.6 admits model 0 on its
    // own.
    const struct { double proportion, threshold; int32_t chosen; } choices[] = {{1, 0, 1}, {1, 0.6, 0}, {2.5, 0, 0}, {0.5, 0, -1}};
    for (const auto& c : choices) {
        int32_t chosen = -1;
        ASSERT_EQ(PickBestModel6(models, chosen, c.proportion, c.threshold), S_OK);
        EXPECT_EQ(chosen, c.chosen) << c.proportion << ' ' << c.threshold;
    }
}

// Removes one vertex at a time: the one that costs least, unless a segment recovers too fast.
TEST(LandTrendr, TheWeakestVertexGoes) {
    const std::vector<double> x = {0, 1, 2, 3, 4, 5, 6};
    // A threshold of 9 is too high for any recovery here, so costs decide. In the third case the
    // value rises from 0 to 9, the whole range, in one year: a rate of 1, above 0.5, so vertex 3
    // at its end goes. In the last case the end is the last year, which must stay, so vertex 5
    // goes instead. The equally fast fall from 3 to 4 doesn't count.
    const struct {
        const char* name;
        std::vector<double> y;
        std::vector<int32_t> vertices;
        double threshold;
        std::vector<int32_t> left;
    } cases[] = {{"the middle of three", {0, 0, 0, 6, 6, 6, 6}, {0, 2, 6}, 9, {0, 6}},
                 {"the flattest turn", {0, 1, 2, 3.1, 4, 2, 0}, {0, 3, 4, 6}, 9, {0, 4, 6}},
                 {"the end of a fast recovery", {9, 9, 0, 9, 9, 5, 1}, {0, 2, 3, 4, 6}, 0.5, {0, 2, 4, 6}},
                 {"a fast recovery at the end", {9, 9, 9, 9, 0, 0, 9}, {0, 3, 4, 5, 6}, 0.5, {0, 3, 4, 6}}};
    for (const auto& c : cases) {
        RegressionInfo model;
        TakeOutWeakest2Info simpler;
        FillVerticesInfo trace;
        std::vector<double> values;
        for (const int32_t vertex : c.vertices) values.push_back(c.y[size_t(vertex)]);
        const int32_t count = int32_t(c.vertices.size());
        // TakeOutWeakest2 works from the fitted values and slopes of the model, so the trace
        // through the vertices has to be made first. There is one segment less than vertices.
        ASSERT_EQ(FillFromVertices(x, c.vertices, values, count - 1, 7, trace), S_OK);
        model.fittedValues = trace.fittedValues;
        model.segmentSlopes = trace.segmentSlopes;
        ASSERT_EQ(TakeOutWeakest2(model, x, c.y, c.vertices, values, count, 7, simpler, 1, c.threshold), S_OK) << c.name;
        EXPECT_EQ(simpler.vertices, c.left) << c.name;
    }
}

// A line through two end points, and one fitted from the first point on: the closer one is used.
TEST(LandTrendr, LinesOfASegment) {
    // The 9 at index 0 lies outside the segment from 1 to 4. A function that read from the start
    // of the series would give visibly different results.
    const std::vector<double> x = {0, 1, 2, 3, 4}, y = {9, 1, 2, 3, 7};
    std::vector<double> direct, anchored, better, scores(2);
    double slope = 0;
    int32_t choice = -1;
    ASSERT_EQ(FillLine(x, {1, 4}, {1, 7}, direct, slope), S_OK);
    // Four values, for the years 1 to 4 only, not for the whole series.
    EXPECT_EQ(direct, (std::vector<double>{1, 3, 5, 7}));
    EXPECT_EQ(slope, 2);
    EXPECT_EQ(FillLine(x, {1, 1}, {1, 7}, direct, slope), E_FAIL);
    ASSERT_EQ(AnchoredRegression({1, 2, 3, 4}, {1, 2, 3, 7}, 1, slope, anchored), S_OK);
    // From (1, 1) the steps in x are 0, 1, 2, 3 and those in y 0, 1, 2, 6: (1 + 4 + 18) / (1 + 4 +
    // 9) = 23 / 14.
    EXPECT_NEAR(slope, 23 / 14., 1e-12);  // of all lines through (1, 1) the one with the least squares
    EXPECT_NEAR(anchored[3], 1 + 3 * slope, 1e-12);
    ASSERT_EQ(PickBetterFit({1, 2, 3, 7}, direct, anchored, choice, better), S_OK);
    // The squared errors are 5 for the direct line and about 3.21 for the anchored one. Choice 0
    // is the direct line, 1 the anchored.
    EXPECT_EQ(choice, 1);
    EXPECT_EQ(better, anchored);
    ASSERT_EQ(PickBetterFit({1, 3, 5, 7}, direct, anchored, choice, better), S_OK);
    EXPECT_EQ(choice, 0);
    EXPECT_EQ(PickBetterFit({1}, direct, anchored, choice, better), E_FAIL);
    ASSERT_EQ(ScoreSegments(x, y, scores, {0, 1, 4}, 3), S_OK);
    EXPECT_EQ(scores[0], 0);  // two years make a line
    // The least-squares line through the years 1 to 4 has slope 1.9 and squared errors of 2.7 in
    // all. The score is their mean over the four years.
    EXPECT_NEAR(scores[1], 2.7 / 4, 1e-12);
    EXPECT_EQ(ScoreSegments(x, y, scores, {0, 1, 5}, 3), E_INVALIDARG);
}

TEST(LandTrendr, PositionsOutsideTheSeriesAreRefused) {
    const std::vector<double> x = {0, 1, 2, 3}, y = {1, 2, 0, 3};
    double slope = 0, intercept = 0, rmse = 0;
    // `last` belongs to the range, so 3 is the highest index allowed for four years. A range of
    // one year is within the series but has no slope, hence E_FAIL and not E_INVALIDARG.
    for (const auto& [first, last, result] : {std::tuple(0, 3, S_OK), {0, 4, E_INVALIDARG}, {-1, 2, E_INVALIDARG}, {2, 2, E_FAIL}}) {
        EXPECT_EQ(LinearRegression(x, y, first, last, slope, intercept, rmse), result) << first << ' ' << last;
        EXPECT_EQ(AnchoredRegression(x, y, first, last, 1, slope, intercept, rmse), result) << first << ' ' << last;
    }
    std::vector<double> scores(2);
    // Only the middle one of three vertices has a segment on either side, and so an angle.
    for (const auto& [vertex, result] : {std::pair(1, S_OK), {0, E_INVALIDARG}, {2, E_INVALIDARG}})
        EXPECT_EQ(AngleDiff(x, y, {0, 2, 3}, scores, 3, vertex, 1), result) << vertex;
    EXPECT_EQ(AngleDiff(x, y, {0, 2, 4}, scores, 3, 1, 1), E_INVALIDARG);
    int32_t split = 0;
    bool found = false;
    // A single year can't be divided into two segments.
    EXPECT_EQ(SplitSeries({1}, {1}, true, true, split, found, 1, 0), E_INVALIDARG);
    BestFitModel trace;
    EXPECT_EQ(FindBestTrace(x, y, {0, 7}, 1, trace), E_INVALIDARG);
}

// A file with one slice per year shows when its forest was cut, and keeps its pixels.
TEST(LandTrendr, FromAFileToItsChanges) {
    const testing_support::TemporaryFolder folder;
    const auto expected = yearly(disturbed);
    const size_t years = disturbed.size();
    {
        // The braces close the file at the end of this block. Its contents must be on disk before
        // the dataset is opened below.
        GDALAllRegister();
        const GDALDatasetUniquePtr file(
            GetGDALDriverManager()->GetDriverByName("netCDF")->CreateMultiDimensional((folder / "a.nc").c_str(), nullptr, nullptr));
        const auto root = file->GetRootGroup();
        const auto type = GDALExtendedDataType::Create(GDT_Float64);
        std::vector<std::shared_ptr<GDALDimension>> axes;
        // The unit has the same zero day as the slice times, so these are written as they are and
        // must come back unchanged.
        const struct { const char *name, *kind, *unit; std::vector<double> values;
        } definitions[] = {{"time", GDAL_DIM_TYPE_TEMPORAL, "days since 1899-12-30", expected.sliceTimes},
                           {"y", GDAL_DIM_TYPE_HORIZONTAL_Y, "m", {1, 0}},
                           {"x", GDAL_DIM_TYPE_HORIZONTAL_X, "m", {0, 1}}};
        const GUInt64 start[] = {0, 0, 0};
        for (const auto& each : definitions) {
            const size_t count = each.values.size();
            axes.push_back(root->CreateDimension(each.name, each.kind, "", count, nullptr));
            const auto array = root->CreateMDArray(each.name, {axes.back()}, type, nullptr);
            array->SetUnit(each.unit);
            array->Write(start, &count, nullptr, nullptr, type, each.values.data());
        }
        std::vector<double> pixels;
        // Only the first of the four pixels has the forest series. A mix-up of rows, columns or
        // years would put 1, 2 or 3 into the observations.
        for (const double value : disturbed) pixels.insert(pixels.end(), {value, 1, 2, 3});
        const size_t counts[] = {years, 2, 2};
        root->CreateMDArray("forest", axes, type, nullptr)->Write(start, counts, nullptr, nullptr, type, pixels.data());
    }
    const auto dataset = testing_support::openDataset(folder / "a.nc");
    const auto raster = testing_support::fullRaster(dataset.get());
    ComPtr<IMultidimensionalInfo> info;
    check(need<IMultidimensionalDataset>(dataset)->get_MultidimensionalInfo(&info));
    LandTrendrCase found;
    ASSERT_EQ(GetLandTrendrYearRange(info.get(), found.startYear, found.endYear, found.sliceTimes, L"StdTime"), S_OK);
    EXPECT_EQ(std::tuple(found.startYear, found.endYear, found.sliceTimes), std::tuple(2000, 2014, expected.sliceTimes));
    EXPECT_EQ(GetLandTrendrYearRange(info.get(), found.startYear, found.endYear, found.sliceTimes, L"depth"), E_INVALIDARG);

    ComPtr<IDoubleArray> values, datasetTimes;
    // One slice more than the file has; the next call shows that exactly fifteen are enough.
    EXPECT_EQ(GetLandTrendrYearValues(raster.get(), info.get(), L"07-01", 16, found.sliceTimes, &values, L"StdTime"), HRESULT(0x800482CA));
    ASSERT_EQ(GetLandTrendrYearValues(raster.get(), info.get(), L"07-01", 15, found.sliceTimes, &values, L"StdTime"), S_OK);
    EXPECT_EQ(found.sliceTimes, expected.sliceTimes);
    // Writes into the returned array and then asks the dataset again. Its first time must be
    // unchanged, so the caller has to get an array of its own.
    check(values->put_Element(0, 1));
    check(info->GetDimensionValues(L"StdTime"_bstr, L"*"_bstr, &datasetTimes, nullptr));
    double first = 0;
    check(datasetTimes->get_Element(0, &first));
    EXPECT_EQ(first, expected.sliceTimes[0]) << "the dataset's own list";

    // 2 August is not the date of any slice, so these times can only come from the composite date.
    // All three spellings have to give the same days.
    for (const wchar_t* date : {L"08-02", L"8/2", L"08\\02"}) {
        const auto joined = makeObject<JoinedSlices>();
        ASSERT_EQ(GetLandTrendrYearValues(query<IRaster>(joined).get(), info.get(), date, 15, found.sliceTimes, &values, L"StdTime"), S_OK);
        for (size_t i = 0; i < years; ++i) EXPECT_EQ(found.sliceTimes[i], dayOf(std::to_wstring(2000 + i) + L"-08-02")) << i;
        check(values->get_Element(14, &first));
        EXPECT_EQ(first, found.sliceTimes[14]);
    }

    const auto lost = makeObject<LostSlices>(info.get());
    EXPECT_EQ(GetLandTrendrYearValues(raster.get(), lost.get(), L"07-01", 15, found.sliceTimes, &values, L"StdTime"), E_FAIL);
    // The loop above left 2 August in sliceTimes. The observations below need the times of the
    // real slices.
    found.sliceTimes = expected.sliceTimes;

    ComPtr<IArray> slices;
    check(need<IMultidimensionalInfo2>(info)->GetAllSlices(&slices));
    for (size_t i = 0; i < years; ++i) {
        ComPtr<IUnknown> slice;
        check(slices->get_Element(int32_t(i), &slice));
        // The raster shows one slice at a time, so the slice must be selected before its pixels
        // are read. Otherwise the observations would all show the same year.
        check(need<IMultidimensionalRaster>(raster)->putref_MultidimensionalDefinition(need<IMultidimensionalDefinition>(slice).get()));
        found.observations.push_back({found.sliceTimes[i], {testing_support::readPixels(raster.get())[0]}});
    }
    std::vector<TrendSegment> segments;
    ASSERT_EQ(found.run(segments), S_OK);
    EXPECT_EQ(rangesOf(segments), (Ranges{{0, 5}, {5, 6}, {6, 8}, {8, 14}}));
}

}
