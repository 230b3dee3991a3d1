/*
 * Checks numeric helpers for statistics, regression, distances, cell sizes, elevations, value
 * conversion and raster statistics. Expected values come from closed formulas, from known
 * quantiles or from grids so small that the result can be worked out by hand. The tests share no
 * state: each builds the rasters, arrays or files it needs. Many run a table of cases through one
 * loop, so a further case is a further row. Exact comparison marks results that must come out
 * without rounding error, and a tolerance marks the others.
 */
#include <cmath>
#include <fstream>
#include <numbers>
#include <gtest/gtest.h>
#include "Modules/testing/testing.h"
#include "util/ArrayConversions.h"
#include "util/CellSizes.h"
#include "util/Distances.h"
#include "util/Distributions.h"
#include "util/Elevations.h"
#include "util/Helpers.h"
#include "util/PansharpeningWeights.h"
#include "util/StatisticsCopy.h"

inline namespace tessarin {

using namespace testing_support;

namespace {
// The envelope has no spatial reference, so its numbers are in the raster's own coordinates.
// ElevationsRoundTheWorld uses makeEnvelope instead, because there the reference matters.
ComPtr<IEnvelope> makeExtent(double xMin, double yMin, double xMax, double yMax) {
    const auto extent = createObject<IEnvelope>(CLSID_Envelope);
    extent->PutCoords(xMin, yMin, xMax, yMax);
    return extent;
}
}

TEST(Numbers, Distributions) {
    using namespace RasterUtil;
    EXPECT_EQ(zProb(0, 0), 0.5);
    // With 2 as the second argument both tails count: beyond 1.96 lie 2.5 percent on either side,
    // together 0.05.
    EXPECT_NEAR(zProb(1.96, 2), 0.05, 1e-4);
    // The normal tail beyond 8 is about 6e-16, yet exactly 0 is expected.
    EXPECT_EQ(zProb(8, 1), 0);
    EXPECT_EQ(tProb(0, 7, 0), 0.5);
    // These are the two-sided 5 percent limits of Student's t. With two billion degrees of freedom
    // the distribution is practically normal, so the limit is 1.959964, as for z.
    for (const auto& [t, freedom] : {std::pair(12.706205, 1), {4.302653, 2}, {3.182446, 3}, {2.570582, 5}, {1.959964, 2000000000}})
        EXPECT_NEAR(tProb(t, freedom, 2), 0.05, 1e-7) << freedom;
    // There is no t distribution with zero degrees of freedom.
    EXPECT_TRUE(std::isnan(tProb(2, 0, 2)));
    // With one degree of freedom the upper tail approaches 1 / (pi * t), so multiplying by t
    // leaves 1 / pi. Computing the tail as 1 minus the lower part would lose it completely at this
    // size.
    EXPECT_NEAR(tProb(1e16, 1, 1) * 1e16, std::numbers::inv_pi, 1e-12);
    // The degrees of freedom come first. With two of them the upper tail is exp(-x / 2), here for
    // x = 3.
    EXPECT_DOUBLE_EQ(chisqrProb(2, 3), std::exp(-1.5));
    EXPECT_EQ(chisqrProb(0, 3), 0);
    // The inverse takes the probability first. A probability of 0 has no finite limit, so 99999
    // stands for it; a probability of 1 leads back to 0.
    EXPECT_EQ(chisqrValue(0, 6), 99999);
    EXPECT_EQ(chisqrValue(1, 6), 0);
    EXPECT_NEAR(chisqrValue(0.01, 6), 16.81189, 1e-5);
    EXPECT_NEAR(PValueFTest(4, 3, 10), 0.0413476810, 1e-9);
    // With equal parameters the distribution is symmetric, so half of it lies below 0.5.
    EXPECT_EQ(IncompleteBetaFunction(0.5, 3, 3), 0.5);
    EXPECT_NEAR(Gamma(5), 24, 1e-9);
    // The lower function is not divided by Gamma(a): for a = 5 it rises to 4! = 24, also at
    // infinity. For a = 1 it is 1 - exp(-x), and at x = 0 nothing has been accumulated.
    for (const auto& [a, x, expected] : {std::tuple(5., 300., 24.), {5., INFINITY, 24.}, {1., 2., 1 - std::exp(-2)}, {2., 0., 0.}})
        EXPECT_NEAR(IncompleteGammaFunction(a, x), expected, 1e-12) << a << ' ' << x;
    EXPECT_TRUE(std::isnan(IncompleteGammaFunction(NAN, 0)) && std::isnan(IncompleteGammaFunction(2, NAN)));
    // B(2, 3) = 1! * 2! / 4! = 2 / 24.
    EXPECT_NEAR(BetaFunction(2, 3), 1. / 12, 1e-12);
    // The continued fraction becomes the incomplete beta function when multiplied by x^a * (1 -
    // x)^b / (a * B(a, b)). With a = 2 and b = 3 that is the division by 2 and, since B is 1/12,
    // the factor 12.
    EXPECT_NEAR(LentzFunction(200, 0.3, 2, 3) * 0.3 * 0.3 * 0.7 * 0.7 * 0.7 / 2 * 12, IncompleteBetaFunction(0.3, 2, 3), 1e-12);
    EXPECT_TRUE(std::isnan(chisqrValue(NAN, 6)) && std::isnan(IncompleteBetaFunction(NAN, 2, 3)));
}

TEST(Numbers, Regressions) {
    // The old entry must be gone afterwards: the first result is expected at index 0.
    std::vector<std::pair<std::string, double>> line{{"old", 1}}, harmonic;
    // The means are 1.5 and 4, the sum of products is 11 and the sum of squares 5. So the slope is
    // 11 / 5 = 2.2 and the intercept 4 - 2.2 * 1.5 = 0.7.
    ASSERT_EQ(RasterUtil::LinearRegression({0, 1, 2, 3}, {1, 3, 4, 8}, line), S_OK);
    ASSERT_GE(line.size(), 2u);
    EXPECT_EQ(line[0].first, "Slope");
    EXPECT_NEAR(line[0].second, 2.2, 1e-12);
    EXPECT_EQ(line[1].first, "Intercept");
    EXPECT_NEAR(line[1].second, 0.7, 1e-12);

    std::vector<double> x(48), y(48);  // days; one wave per year around a rising line
    // x[i] has to be assigned before y[i], which reads it; the comma operator guarantees that
    // order. The samples span 1410 days, nearly four waves.
    for (int i = 0; i < 48; ++i) x[i] = 30.0 * i, y[i] = 3 + 2 * x[i] + 5 * std::sin(2 * std::numbers::pi * x[i] / 365.25);
    ASSERT_EQ(RasterUtil::HarmonicRegression(x, y, 1, harmonic), S_OK);
    // Slope 2 and intercept 3 come from the line, 5 is the height of the wave, and the last value
    // is 0 because the sine starts without a shift.
    const double expected[] = {2, 3, 5, 0};
    ASSERT_EQ(harmonic.size(), std::size(expected));
    for (size_t i = 0; i < std::size(expected); ++i) EXPECT_NEAR(harmonic[i].second, expected[i], 1e-8) << harmonic[i].first;
}

TEST(Numbers, DistancesOnTheEllipsoid) {
    // Longitude comes first, then latitude, both in radians.
    const double equator[] = {0, 0}, north[] = {0, 0.1}, east[] = {0.1, 0};
    // Equal points are a special case for Andoyer's formula, whose correction terms would divide
    // zero by zero. The result has to be exactly 0.
    EXPECT_EQ(DistanceUtil::AndoyerDistance(6378137, 1 / 298.257223563, {0.3, 0.2}, {0.3, 0.2}), 0);
    // Opposite points on a unit sphere, half a circumference apart. The formula has its other
    // singular place here.
    EXPECT_NEAR(DistanceUtil::AndoyerDistance(1, 0, {0, 0}, {std::numbers::pi, 0}), std::numbers::pi, 1e-9);
    // Half of the way from the equator to the pole.
    EXPECT_NEAR(DistanceUtil::AndoyerDistance(6378137, 1 / 298.257223563, {0, 0}, {0, std::numbers::pi / 4}), 4984944.4, 50);
    // Azimuths count from north towards east, so due north is 0 and due east a quarter turn.
    EXPECT_EQ(DistanceUtil::BesselAzimuth(1, 0, equator, north), 0);
    EXPECT_NEAR(DistanceUtil::BesselAzimuth(1, 0, equator, east), std::numbers::pi / 2, 1e-12);
    // The sign of the distance does not matter. At 250000 the scale is the mean of those at 0 and
    // 500000, (1 + 1.003094976) / 2 = 1.001547488, which shows linear interpolation. Far distances
    // end at 60.
    const struct {
        double distance, scale;
    } scales[] = {{0, 1}, {500000, 1.003094976}, {-500000, 1.003094976}, {250000, 1.001547488}, {31e6, 60}, {1e9, 60}};
    for (const auto& [distance, expected] : scales) {
        double scale = 0;
        MercatorUtil::LookupScaleFactor(distance, &scale);
        EXPECT_DOUBLE_EQ(scale, expected) << distance;
    }
}

TEST(Numbers, SnappingToCells) {
    // A point moves to the upper left corner of its cell: x goes down from 25 to 20, y up from 25
    // to 30. The last point misses a corner by 1e-10 and must snap to it, not go on to 10 and 40.
    const struct { double x, y, toX, toY; } points[] = {{25, 25, 20, 30}, {20, 30, 20, 30}, {19.9999999999, 30.0000000001, 20, 30}};
    for (const auto& c : points) {
        const auto point = makePoint(c.x, c.y);
        ASSERT_EQ(RasterUtil::SnapToCellSize(point.get(), 10, 10, nullptr), S_OK);
        double x, y;
        point->QueryCoords(&x, &y);
        EXPECT_EQ(x, c.toX);
        EXPECT_EQ(y, c.toY);
    }
    const auto origin = makePoint(5, 5);
    // Extents grow outwards to whole cells. From the origin (5, 5), with cells of 10 by 20, x 12
    // to 47 becomes 5 to 55 and y 7 to 66 becomes 5 to 85. Without an origin the grid starts at 0.
    // An excess of 0.05, half a percent of a cell, does not add a column.
    const struct { ComPtr<IEnvelope> extent; double width, height; IPoint* origin; const char* expected; } extents[] = {
        {makeExtent(12, 7, 47, 66), 10, 20, origin.get(), "5 5 55 85"},
        {makeExtent(3, 3, 41, 41), 10, 10, nullptr, "0 0 50 50"},
        {makeExtent(0, 0, 40.05, 40), 10, 10, nullptr, "0 0 40 40"}};
    for (const auto& c : extents) {
        ASSERT_EQ(RasterUtil::SnapToCellSize(c.extent.get(), c.width, c.height, c.origin), S_OK);
        EXPECT_EQ(extentText(c.extent.get()), c.expected);
    }
}

TEST(Numbers, RoundCellSizes) {
    // Nine significant digits are kept. A size of 0 gives E_FAIL and leaves the point as it was,
    // including its valid y.
    const struct {
        double x, y, toX, toY;
        HRESULT result;
    } cases[] = {{0.000123456789123, 0.5, 0.000123456789, 0.5, S_OK}, {30, 30, 30, 30, S_OK}, {0, 5, 0, 5, E_FAIL}};
    for (const auto& c : cases) {
        const auto size = makePnt(c.x, c.y);
        EXPECT_EQ(RoundCellSize(size.get()), c.result);
        double x, y;
        size->QueryCoords(&x, &y);
        EXPECT_DOUBLE_EQ(x, c.toX);
        EXPECT_DOUBLE_EQ(y, c.toY);
    }
}

// Cell sizes from the distances between coordinates in two rasters.
TEST(Numbers, CellSizesFromCoordinates) {
    const auto grid = [](std::vector<double> values, int32_t columns, int32_t rows) {
        return makeRaster({.columns = columns, .rows = rows, .type = rstPixelF64, .values = std::move(values)});
    };
    // The first row has steps of 0.25, 0.5 and 0.25; the expected 0.375 lies midway between the
    // smallest and the largest and is not their mean of 1/3. The second case gives x and y as
    // separate single rows, with y falling by 3. A lone value has no distance to measure, and
    // grids of different sizes do not belong together.
    const struct { ComPtr<IRaster> x, y; HRESULT result; double cellX, cellY; } cases[] = {
        {grid({0, 0.25, 0.75, 1, 0, 0.25, 0.75, 1}, 4, 2), grid({2, 2, 2, 2, 0, 0, 0, 0}, 4, 2), S_OK, 0.375, 2},
        {grid({1, 2, 3, 4, 5}, 5, 1), grid({10, 7, 4}, 3, 1), S_OK, 1, 3},
        {grid({1}, 1, 1), grid({1}, 1, 1), E_FAIL, 0, 0},
        {grid({1, 2, 3, 4}, 2, 2), grid({1, 2, 3, 4, 5, 6}, 3, 2), E_FAIL, 0, 0}};
    for (const auto& c : cases) {
        double cellX = 0, cellY = 0;
        EXPECT_EQ(RasterUtil::ComputeCellSize(c.x.get(), c.y.get(), -9999, cellX, cellY, makeExtent(0, 0, 1, 1).get()), c.result);
        // The cell sizes are not checked after a failure.
        if (c.result != S_OK) continue;
        EXPECT_DOUBLE_EQ(cellX, c.cellX);
        EXPECT_DOUBLE_EQ(cellY, c.cellY);
    }
}

TEST(Numbers, RasterDimensionsFollowTheCellSize) {
    const auto raster = makeRaster({.columns = 101, .rows = 51});
    const auto properties = query<IRasterProps>(raster);
    properties->put_Extent(makeExtent(0, 0, 100.4, 50.5).get());
    int32_t rows = 0, columns = 0;
    ComPtr<IEnvelope> extent;
    // At a cell size of 1, a width of 100.4 rounds to 100 columns and a height of 50.5 to 51 rows.
    // The extent is then refitted to whole cells from its lower left corner, so its top moves up
    // to 51.
    ASSERT_EQ(AdjustRasterDimensionsAndExtent(raster.get(), 1, &rows, &columns, &extent), S_OK);
    EXPECT_EQ(columns, 100);
    EXPECT_EQ(rows, 51);
    EXPECT_EQ(extentText(extent.get()), "0 0 100 51");
}

TEST(Numbers, Elevations) {
    const auto raster = makeRaster({.columns = 3, .rows = 3, .values = {1, 2, 3, 4, 5, 6, 7, 8, 9}});
    // Values are interpolated between cell centres. At (1.75, 1.25) the centre value 5 gains 0.25
    // * 1 to the right and 0.25 * 3 downwards, which makes 6; at (1, 2) the cells 1, 2, 4 and 5
    // meet and average 3. Outside the raster the result is -9999, or the nearest edge value if
    // clamp is set.
    const struct { double x, y; bool clamp; double expected;
    } cases[] = {{1.75, 1.25, false, 6}, {1, 2, false, 3},    {1.5, 1.5, false, 5}, {-1, 1.5, false, -9999},
                 {-1, 1.5, true, 4},     {0.1, 1.5, true, 4}, {1.5, 2.9, true, 2}};
    for (const auto& c : cases) {
        double elevation = 0;
        EXPECT_EQ(GetZ(raster.get(), makePoint(c.x, c.y).get(), c.clamp, &elevation), S_OK);
        EXPECT_DOUBLE_EQ(elevation, c.expected) << c.x << ' ' << c.y;
    }
    // Reading elevations must not leave the raster with another pixel type.
    rstPixelType type;
    query<IRasterProps>(raster)->get_PixelType(&type);
    EXPECT_EQ(type, rstPixelU8);

    // The point lies where all four cells meet. One of them is NaN, and that makes the whole
    // result undefined.
    const auto holes = makeRaster({.columns = 2, .rows = 2, .type = rstPixelF32, .values = {NAN, 2, 3, 4}, .noData = -1});
    double elevation = 0;
    EXPECT_EQ(GetZ(holes.get(), makePoint(1, 1).get(), false, &elevation), S_OK);
    EXPECT_EQ(elevation, -9999);
    EXPECT_TRUE(IsUndefinedElevation(-10000) && IsUndefinedElevation(NAN) && !IsUndefinedElevation(-9998.9));
}

TEST(Numbers, AverageElevations) {
    // Each column holds ten times its number, so the full area averages (0 + 10 + 20 + 30) / 4 =
    // 15.
    const auto raster = makeRaster(
        {.columns = 4, .rows = 4, .type = rstPixelF32, .value = [](int32_t column, int32_t, int32_t) { return column * 10.; }});
    double average = 0, minimum = -9999, maximum = -9999;
    ASSERT_EQ(ComputeAverageZ(raster.get(), query<IGeometry>(makeExtent(0, 0, 4, 4)).get(), &average, &minimum, &maximum), S_OK);
    EXPECT_NEAR(average, 15, 1e-6);
    EXPECT_EQ(minimum, 0);
    EXPECT_EQ(maximum, 30);
    // A point covers no area: the call succeeds but leaves average alone, which the value 123
    // makes visible. An empty polygon is an error instead.
    average = 123;
    EXPECT_EQ(ComputeAverageZ(raster.get(), query<IGeometry>(makePoint(1.5, 1.5)).get(), &average, &minimum, &maximum), S_OK);
    EXPECT_EQ(average, 123);
    EXPECT_EQ(ComputeAverageZ(raster.get(), createObject<IGeometry>(CLSID_Polygon).get(), &average, &minimum, &maximum), E_FAIL);
}

// Each column of ten degrees contains its number. Areas and points may have longitudes that differ from those of the grid by a full turn,
// or cross its edge.
TEST(Numbers, ElevationsRoundTheWorld) {
    // Metres per degree of longitude in Web Mercator, from half the length of its equator.
    constexpr double degree = 20037508.342789244 / 180;
    // Two rows, one on each side of the equator, so latitudes from -9 to 9 stay inside the grid.
    const auto world = [](double left, double cellSize, int32_t wkid) {
        return makeRaster({.columns = 36, .rows = 2, .type = rstPixelF32, .left = left, .bottom = -cellSize, .cellSize = cellSize,
                           .wkid = wkid, .value = [](int32_t column, int32_t, int32_t) { return column; }});
    };
    const auto fromWest = world(-180, 10, 4326), fromZero = world(0, 10, 4326), map = world(-180 * degree, 10 * degree, 3857);
    struct Case { IRaster* raster; double west, east, average, minimum, maximum; };
    // On the grid from -180, 260 to 280 is the same as -100 to -80, columns 8 and 9. The range 170
    // to 190 crosses the edge and covers columns 35 and 0, average 17.5. From -210 to -170 the
    // columns are 33, 34, 35 and 0, so the average is 102 / 4 = 25.5. For the map grid the area
    // must be projected as well.
    for (const Case& test : {Case{fromWest.get(), 260, 280, 8.5, 8, 9}, {fromWest.get(), 170, 190, 17.5, 0, 35},
                             {fromWest.get(), -210, -170, 25.5, 0, 35}, {fromZero.get(), -100, -80, 26.5, 26, 27},
                             {fromZero.get(), -10, 10, 17.5, 0, 35}, {map.get(), 170, 190, 17.5, 0, 35},
                             {map.get(), -100, -80, 8.5, 8, 9}}) {
        SCOPED_TRACE(testing::Message() << test.west << " to " << test.east);
        double average = 0, minimum = 0, maximum = 0;
        const auto area = makeEnvelope(test.west, -9, test.east, 9, spatialReference(4326).get());
        ASSERT_EQ(ComputeAverageZ(test.raster, query<IGeometry>(area).get(), &average, &minimum, &maximum), S_OK);
        EXPECT_NEAR(average, test.average, 1e-6);
        EXPECT_EQ(minimum, test.minimum);
        EXPECT_EQ(maximum, test.maximum);
    }
    // At 3 and 357 degrees the points lie closer to the edge than half a cell, and the value of
    // their own column is expected, not a mixture of columns 0 and 35. On the grid from -180,
    // longitude 180 is the left edge again and so gives column 0.
    for (const auto& [raster, longitude, expected] : {std::tuple(fromWest.get(), 265.0, 8.0), {fromZero.get(), -95.0, 26.0},
                                                      {fromZero.get(), 3.0, 0.0}, {fromZero.get(), 357.0, 35.0},
                                                      {fromWest.get(), 180.0, 0.0}}) {
        double elevation = 0;
        EXPECT_EQ(GetZ(raster, makePoint(longitude, 0, spatialReference(4326).get()).get(), false, &elevation), S_OK);
        EXPECT_NEAR(elevation, expected, 1e-6);
    }
}

TEST(Numbers, VariantsAndArrays) {
    Variant value;
    // Fractions are cut off towards zero, so -3.9 gives -3. A number too large for the type wraps:
    // 300 - 256 = 44.
    const struct { double number; rstPixelType type; VARTYPE vt; double stored; } cases[] = {
        {3.9, rstPixelS16, VT_I2, 3}, {-3.9, rstPixelS32, VT_I4, -3}, {300, rstPixelU8, VT_UI1, 44}, {2.5, rstPixelF32, VT_R4, 2.5}};
    for (const auto& c : cases) {
        VariantFromPixelType(c.number, c.type, &value);
        EXPECT_EQ(value.vt, c.vt);
        EXPECT_EQ(double(value), c.stored);
    }
    const double five[] = {2.9, -2.9, 3, 4, 5};
    ComPtr<IDoubleArray> doubles;
    ASSERT_EQ(DoubleToArray(five, 5, &doubles), S_OK);
    ComPtr<ILongArray> longs;
    ASSERT_EQ(DoubleArrayToLongArray(doubles.get(), &longs), S_OK);
    int32_t first = 0, second = 0;
    longs->get_Element(0, &first);
    longs->get_Element(1, &second);
    EXPECT_EQ(first, 2);
    EXPECT_EQ(second, -2);
    // The third element lies beyond the requested count of two and has to keep its 7.
    double two[3] = {0, 0, 7};
    EXPECT_EQ(ArrayToDouble(doubles.get(), two, 2), S_OK);
    EXPECT_EQ(two[1], -2.9);
    EXPECT_EQ(two[2], 7);
    const auto json = createObject<IJSONArray>(CLSID_JSONArray);
    ASSERT_EQ(DoubleToArray(five, 5, json.get()), S_OK);
    ComPtr<IDoubleArray> fromJson;
    ASSERT_EQ(ArrayToDouble(json.get(), &fromJson), S_OK);
    // Copying appends: the target already holds five values and ends up with ten.
    ASSERT_EQ(CopyDoubleValues(doubles.get(), fromJson.get()), S_OK);
    double* numbers = nullptr;
    int32_t count = 0;
    ASSERT_EQ(ArrayToDouble(fromJson.get(), &numbers, &count), S_OK);
    EXPECT_EQ(std::vector(numbers, numbers + count), (std::vector<double>{2.9, -2.9, 3, 4, 5, 2.9, -2.9, 3, 4, 5}));
    // This overload allocates the array with new[], and the caller has to release it.
    delete[] numbers;
    double outside = 5;
    // A plain number is not an array: the call returns false and leaves the output at 5.
    EXPECT_FALSE(VariantArrayToDouble(Variant(2.5), 0, &outside));
    EXPECT_EQ(outside, 5);
    int32_t index = 0;
    // As a list of indexes, in contrast, a plain number counts as a list of one.
    EXPECT_EQ(QueryIndexes(Variant(7), &index), 1);
    EXPECT_EQ(index, 7);
}

TEST(Numbers, FileSizesAndNames) {
    // Whole multiples of a unit appear without decimals, others with two: 1536 / 1024 = 1.50. A
    // negative size gives an empty text.
    const struct { int64_t size; const wchar_t* text; } cases[] = {
        {0, L"0 B"}, {1023, L"1023 B"}, {1024, L"1 KB"}, {1536, L"1.50 KB"}, {1048576, L"1 MB"}, {1610612736, L"1.50 GB"}, {-1, L""}};
    for (const auto& [size, expected] : cases) {
        BString text;
        ConvertFileSizeToString(size, &text);
        EXPECT_EQ(String(text), expected);
    }
    EXPECT_EQ(GetUniqueName().Length(), 37);
    EXPECT_NE(GetUniqueName(), GetUniqueName());
    // Placeholders are filled by number, not by their order in the text.
    EXPECT_EQ(FormatMessageText(L"%2 of %1", L"ten", L"one"), L"one of ten");
}

TEST(Numbers, StatisticsOfSeveralRasters) {
    const auto statistics = createObject<IRasterStatisticsArray>(CLSID_RasterStatisticsArray);
    const auto histograms = createObject<IRasterHistogramArray>(CLSID_RasterHistogramArray);
    // Both rasters have a variance of 4, and their means lie 1 away from the common mean of 6. The
    // merged variance is 4 + 1 = 5; averaging the deviations would wrongly keep 2.
    for (const double mean : {5., 7.}) {
        const auto one = createObject<IRasterStatistics>(CLSID_RasterStatistics);
        one->put_Minimum(0);
        one->put_Maximum(10);
        one->put_Mean(mean);
        one->put_StandardDeviation(2);
        statistics->Add(one.get());
        histograms->Add(createObject<IRasterHistogram>(CLSID_RasterHistogram).get());
    }
    ComPtr<IRasterStatistics> merged;
    ComPtr<IRasterHistogram> histogram;
    ASSERT_EQ(AggregateHistogramStatistics(statistics.get(), histograms.get(), &merged, &histogram), S_OK);
    double mean = 0, deviation = 0;
    merged->get_Mean(&mean);
    merged->get_StandardDeviation(&deviation);
    EXPECT_DOUBLE_EQ(mean, 6);
    EXPECT_DOUBLE_EQ(deviation, std::sqrt(5));
}

// Statistics of a dataset are valid for another one with the same pixels. NoData values may have any type that can represent them.
TEST(Numbers, StatisticsServeEqualRasters) {
    // Variant(value) holds a 32-bit integer. Small integers share its low bytes in the union, so
    // changing vt alone turns it into the narrower type with the same value, even for -7.
    const auto whole = [](VARTYPE type, int32_t value) {
        Variant result(value);
        result.vt = type;
        return result;
    };
    // The value is compared as the pixel type stores it: 0.1f and 0.1 differ as doubles but are
    // the same 32-bit float. Two NaNs count as equal although NaN == NaN is false. Having no
    // NoData value differs from having 7.
    const struct { rstPixelType type; Variant first, second; bool expected; } cases[] = {
        {rstPixelU8, {}, {}, true},
        {rstPixelU8, Variant(7), {}, false},
        {rstPixelU8, {}, Variant(7), false},
        {rstPixelF32, Variant(double(NAN)), Variant(NAN), true},
        {rstPixelF32, Variant(0.1f), Variant(0.1), true},
        {rstPixelF32, Variant(double(NAN)), Variant(0.0), false},
        {rstPixelS8, Variant(-7.0), whole(VT_I1, -7), true},
        {rstPixelU16, Variant(65535.0), whole(VT_UI2, 65535), true},
        {rstPixelS16, whole(VT_I2, -7), Variant(-8.0), false}};
    for (const auto& [type, first, second, expected] : cases) {
        ComPtr<IRasterDataset> datasets[2];
        for (int i = 0; i < 2; ++i) {
            datasets[i] = makeDataset({.type = type});
            check(need<IRasterProps>(bandOf(datasets[i]))->put_NoDataValue(i ? second : first));
            check(need<IDatasetStatistics>(datasets[i])->ComputeStatistics(0));
        }
        EXPECT_EQ(RasterUtil::CanCopyStats(datasets[0].get(), datasets[1].get()), expected)
            << type << ": " << first.Text().ToUtf8() << " and " << second.Text().ToUtf8();
    }
    const auto measured = makeDataset(), smaller = makeDataset({.columns = 3});
    // The first dataset has to have statistics, the second need not. Once they are computed, the
    // differing number of columns is no obstacle, while the reverse direction still fails.
    EXPECT_FALSE(RasterUtil::CanCopyStats(measured.get(), smaller.get()));
    check(need<IDatasetStatistics>(measured)->ComputeStatistics(0));
    EXPECT_TRUE(RasterUtil::CanCopyStats(measured.get(), smaller.get()));
    EXPECT_FALSE(RasterUtil::CanCopyStats(smaller.get(), measured.get()));
}

// A file next to another one, found by the prefix and suffix of its name.
TEST(Numbers, FilesBesideOthers) {
    const TemporaryFolder folder;
    // Each stream is a temporary that closes its file at the end of the statement, before the
    // search starts.
    for (const char* name : {"x.tif", "x_m.ovr", "m_x.tif"}) std::ofstream(folder / name) << 'x';
    // The name sought is prefix, "x", suffix and extension. A null or empty extension keeps that
    // of the given file, ".tif".
    const struct { const wchar_t *prefix, *suffix, *extension; const char* expected; } cases[] = {
        {nullptr, nullptr, nullptr, "x.tif"},
        {nullptr, L"_m", L"ovr", "x_m.ovr"},
        {L"m_", nullptr, L"", "m_x.tif"},
        {L"n_", nullptr, nullptr, nullptr}};
    for (const auto& [prefix, suffix, extension, expected] : cases) {
        const auto list = create<IStringArray>(CLSID_StringArray);
        BString found;
        EXPECT_EQ(AddFilePath(list.get(), String((folder / "x.tif").c_str()), prefix, suffix, extension), expected ? S_OK : S_FALSE);
        // When nothing was added, found stays empty and matches the empty String expected below.
        list->get_Element(0, &found);
        EXPECT_EQ(String(found), expected ? String((folder / expected).c_str()) : String());
    }
}

TEST(Numbers, RangesOfBands) {
    const auto dataset = makeDataset({.bands = 2, .type = rstPixelS16, .value = [](int32_t column, int32_t, int32_t) { return column; }});
    // The order of the passes matters, since computed statistics remain with the dataset. Without
    // them the range is that of the 16-bit type; with them it is 0 to 3, the column numbers.
    for (const bool isMeasured : {false, true}) {
        if (isMeasured) check(need<IDatasetStatistics>(dataset)->ComputeStatistics(0));
        ComPtr<IRasterInfo> info;
        ComPtr<IDoubleArray> lows, highs;
        check(need<IRawBlocks>(dataset)->get_RasterInfo(&info));
        ASSERT_EQ(RasterUtil::QueryRasterCheckerboardValues(info.get(), &lows, &highs), S_OK);
        double low = 0, high = 0;
        // Index 1 is the second band, so the arrays must hold a value for every band.
        lows->get_Element(1, &low);
        highs->get_Element(1, &high);
        EXPECT_EQ(low, isMeasured ? 0 : -32768);
        EXPECT_EQ(high, isMeasured ? 3 : 32767);
    }
}

}
