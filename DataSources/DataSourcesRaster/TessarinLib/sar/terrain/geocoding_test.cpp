/*
 * Checks the arithmetic that ties points on the ground to radar images: when the satellite passes
 * a point, which column follows from a slant range, how steeply a slope is seen and how tie points
 * are interpolated. Inputs are simple enough to work out by hand: a straight orbit at constant
 * speed, records with linear ranges, a tilted plane and grids of two by two points. Failures show
 * as NAN, -1, a null pointer or an exception, and the tests fix which of them belongs to which
 * input.
 */
#include <cmath>
#include <gmock/gmock.h>
#include <memory>
#include "sar/foundation/SARUtil.h"
#include "sar/terrain/SARGeocoding.h"
#include "sar/terrain/TiePointGrid.h"

inline namespace tessarin {

using testing::IsNan;

namespace {

// Times are in days, so seconds are divided by 86400 before they are added.
constexpr double day = 59000;

// Straight on, 7500 m/s along y.
std::unique_ptr<OrbitStateVectors> makeOrbit() {
    std::vector<OrbitStateVector*> list;
    // Ten vectors, 10 s apart, with y = 0 at second 45. The orbit ends at second 90, where y is
    // 337,500 m.
    for (int k = 0; k < 10; ++k)
        list.push_back(OrbitStateVector::NewOrbitStateVector(day + 10 * k / 86400.0, 7e6, 7500 * (10 * k - 45), 0, 0, 7500, 0));
    std::unique_ptr<OrbitStateVectors> orbit(OrbitStateVectors::NewOrbitStateVectors(list));
    // The list is released before the orbit is used, so the orbit may not depend on it afterwards.
    OrbitStateVector::DeleteOrbitStateVectorList(list);
    return orbit;
}

struct Record : CoordinateConversion {
    Record(double time, std::vector<double> coefficients, double origin = 0) {
        azimuthTimeMJD = time;
        groundToSlant = std::move(coefficients);
        groundRangeOrigin = origin;
    }
};

}

TEST(SARGeocoding, findsWhenThePointIsPassed) {
    const auto orbit = makeOrbit();
    // The satellite is at y = 7500 * (t - 45). It passes 15000 at second 47 and 7500 * 5 at second
    // 50, exactly on vector 5. It would reach 1e7 long after the orbit's last vector.
    const PosVector point(6.37e6, 15000, 3e5), onVector(6.37e6, 7500 * 5, 3e5), ahead(6.37e6, 1e7, 3e5);
    // The search has to work whichever way its first step goes. A step of 0 gives it no direction
    // and yields NAN, as tested below.
    for (const auto step : {1e-8, -1e-8})
        EXPECT_NEAR(SARGeocoding::GetZeroDopplerTime(*orbit, point, step, 0.055), day + 47 / 86400.0, 1e-10);
    EXPECT_NEAR(SARGeocoding::GetEarthPointZeroDopplerTimeSecant(*orbit, point, 1e-8, 0.055), day + 47 / 86400.0, 1e-10);
    // Compared for equality: a point passed right at a vector gets that vector's own time, without
    // any rounding from a search.
    EXPECT_EQ(SARGeocoding::GetZeroDopplerTime(*orbit, onVector, 1e-8, 0.055), orbit->GetOrbitStateVector(5)->GetTimeMJD());
    EXPECT_THAT(SARGeocoding::GetZeroDopplerTime(*orbit, ahead, 1e-8, 0.055), IsNan());
    EXPECT_THAT(SARGeocoding::GetZeroDopplerTime(*orbit, point, 0, 0.055), IsNan());
    PosVector satellite;
    // The distance has 630,000 m in x and 300,000 m in z, and none along the path at the moment of
    // passing.
    EXPECT_NEAR(SARGeocoding::CalculateSlantRange(*orbit, point, satellite, day + 47 / 86400.0), 697782.201, 0.01);

    std::vector<PosVector> positions;
    std::vector<VelVector> velocities(101, VelVector{0, 7500, 0});
    for (int line = 0; line <= 100; ++line) positions.emplace_back(7e6, 300 * line, 0);
    std::vector<PosVector*> places;
    std::vector<VelVector*> speeds;
    // The addresses are taken once the vectors have their final size; adding elements later could
    // move them and leave the pointers dangling.
    for (auto& position : positions) places.push_back(&position);
    for (auto& velocity : velocities) speeds.push_back(&velocity);
    EXPECT_NEAR(SARGeocoding::GetEarthPointZeroDopplerTimeBinary({6.37e6, 15100, 3e5}, places, speeds, 100, 0.01, 0.055), 100.5033333,
                1e-6);
}

TEST(SARGeocoding, findsTheColumn) {
    Record first(100, {800000, 0.5}), second(100.5, {800010, 0.5});
    const auto index = [&](std::vector<CoordinateConversion*> records, double slantRange, bool isGroundRange = true,
                           double time = 100.125) {
        // Records start at 100 and end at 100.5, so the default time of 100.125 is a quarter of
        // the way between them. Columns are 10 m wide and the near range is 800,000 m.
        return SARGeocoding::ComputeRangeIndex(isGroundRange, records, 100, 100.5, 10, slantRange, 8e5, time, 20000);
    };
    // A quarter of the way the range starts at 800002.5. The remaining 500 m at 0.5 per metre are
    // 1000 m of ground, or column 100.
    EXPECT_NEAR(index({&first, &second}, 800502.5), 100, 1e-4);
    // Exactly at the start, two interpolated records give -1, while a single record gives column
    // 0.
    EXPECT_EQ(index({&first, &second}, 800002.5), -1);
    EXPECT_EQ(index({&first}, 800000), 0);
    EXPECT_NEAR(index({&first, &second}, 800510, true, 100.5), 100, 1e-4);  // at the last record
    // Images in slant range need no polynomial: (800100 - 800000) / 10 = 10. The null record does
    // no harm, but an empty list still yields NAN.
    EXPECT_EQ(index({nullptr}, 800100, false), 10);
    EXPECT_EQ(index({nullptr, nullptr}, 800100), -1);
    EXPECT_THAT(index({}, 800100, false), IsNan());
    EXPECT_THAT(index({&first}, 800000, true, 101), IsNan());
    // With one coefficient fewer than its neighbour, the record cannot be interpolated.
    Record broken(100.5, {800010});
    EXPECT_THROW(index({&first, &broken}, 800100), std::out_of_range);
}

TEST(SARGeocoding, findsColumnsBesideTheImage) {
    Record first(100, {800000, 0.5}), second(100.5, {800010, 0.5});
    const auto index = [&](std::vector<CoordinateConversion*> records, double slantRange, double time, double margin) {
        return SARGeocoding::ComputeExtendedRangeIndex(true, records, 100, 100.5, 10, slantRange, 8e5, time, 20000, 0.01, margin);
    };
    const std::vector<CoordinateConversion*> both{&first, &second};
    // 10 m before the start of the record are 20 m of ground at 0.5 per metre, hence column -2.
    EXPECT_NEAR(index({&first}, 799990, 100.125, 50), -2, 1e-4);
    EXPECT_NEAR(index(both, 799990, 99.995, 50), -2, 1e-4);
    EXPECT_NEAR(index(both, 799992.5, 100.125, 50), -2, 1e-4);  // the margin applies between records, too
    EXPECT_NEAR(index(both, 800000, 100.505, 50), -2, 1e-4);
    // 100 m too near exceeds the margin of 50. The margin is in metres: as columns it would still
    // admit this point, at about -20.
    for (const auto time : {99.995, 100.125, 100.505}) EXPECT_THAT(index(both, 799900, time, 50), IsNan()) << time;
    // The range is well inside the image, but the time is 0.02 before the first record, whereas
    // 0.005 was accepted above.
    EXPECT_THAT(index(both, 800500, 99.98, 50), IsNan());
    // Solves 0.5 g + 1e-6 g^2 = 55000 for g. The result is a distance on the ground in metres, not
    // a column.
    EXPECT_NEAR(SARGeocoding::ComputeExtendedRangeIndexBinary({800000, 0.5, 1e-6}, 0, 1e5, 855000, nullptr), 92782.73, 0.01);
}

// At the equator, with the satellite 45 degrees up in the east over ground that rises by `slope` towards the east.
TEST(SARGeocoding, measuresTheIncidenceOnSlopes) {
    const double cell = 0.001, metres = cell * std::numbers::pi / 180 * 6378137;
    const auto incidence = [&](double slope, double& projected, double noData = -9999) {
        double heights[4][5];
        const double* rows[4];
        for (int row = 0; row < 4; ++row) {
            rows[row] = heights[row];
            // Column 2 is at height 0, and a step to the next column rises by slope times the
            // width of a cell in metres.
            for (int column = 0; column < 5; ++column) heights[row][column] = slope * metres * (column - 2);
        }
        double local = 0;
        const PosVector ground(6378137, 0, 0);
        const auto found =
            SARGeocoding::ComputeLocalIncidenceAngle(true, true, false, {ground, ground + PosVector(7e5, 7e5, 0)},
                                                     {cell, -2 * cell, -cell, cell}, noData, rows, local, projected, 5, 4, 10, 21, 10, 20);
        return found ? local : NAN;
    };
    double projected = 0;
    EXPECT_NEAR(incidence(0, projected), 45, 0.01);
    // Ground that rises towards the satellite's side faces away from it: 45 + 45 = 90. Ground that
    // falls towards it faces it squarely, at 45 - 45 = 0.
    EXPECT_NEAR(incidence(1, projected), 90, 0.01);
    EXPECT_NEAR(projected, 90, 0.01);
    EXPECT_NEAR(incidence(-1, projected), 0, 0.01);
    // Flat ground has height 0 throughout, so declaring 0 as no data leaves no height to work
    // with.
    EXPECT_THAT(incidence(0, projected, 0), IsNan());
}

TEST(TiePointGrid, interpolates) {
    const auto make = [](uint32_t mode, std::vector<double> values, double offset = 0) {
        // The values are given row by row, with the points 100 pixels apart. The result is null
        // where the input is refused.
        return std::unique_ptr<TiePointGrid>(NewTiePointGrid(offset, offset, 100, 100, mode, 2, 2, 100, 100, "angle", "", values));
    };
    const auto longitudes = make(180, {179, -179, 179, -179});
    ASSERT_TRUE(longitudes);
    // Angles are interpolated through sine and cosine, which is why this is 179.49996 and not
    // 179.5. Averaging the numbers would give 0.75 * 179 - 0.25 * 179 = 89.5.
    EXPECT_NEAR(longitudes->GetValue(50, 25), 179.49996, 1e-5);
    EXPECT_NEAR(longitudes->GetValue(50, 75), -179.49996, 1e-5);
    EXPECT_THAT(longitudes->GetValue(50, -1), IsNan());
    // The value of a pixel is taken at its middle, 0.5 along both axes, which is exactly where
    // this grid has its first point.
    EXPECT_EQ(make(0, {1, 2, 3, 4}, 0.5)->GetPixelValue(0, 0), 1);
    // Beyond the last point the slope goes on: 1 + 200 / 100 = 3.
    EXPECT_EQ(make(0, {1, 2, 3, 4})->GetValue(0, 200), 3);
    // Mode 1 chooses the range from the values: 350 and 190 exceed 180 and stay as they are, while
    // -10 and 10 lead to mode 180.
    EXPECT_NEAR(make(1, {350, 190, 350, 190})->GetValue(0, 0), 350, 1e-9);
    EXPECT_EQ(make(1, {-10, 10, -10, 10})->GetDiscontinuityMode(), 180);
    EXPECT_NEAR(make(180, {80, 100, 80, 100})->GetValue(50, 50), 90, 1e-9);
    // A NAN among the values, three values for four points and an unknown mode are refused with
    // null. The setter below throws for the same mode.
    EXPECT_FALSE(make(0, {1, NAN, 3, 4}) || make(0, {1, 2, 3}) || make(2, {1, 2, 3, 4}));
    EXPECT_THROW(longitudes->SetDiscontinuityMode(2), std::invalid_argument);

    const auto times = make(0, {1, 2, 1, 2}), mirrored = make(0, {2, 1, 2, 1}), even = make(0, {1, 1, 1, 1});
    EXPECT_TRUE(SARGeocoding::IsNearRangeOnLeft(100, times.get()) && SARGeocoding::IsNearRangeOnLeft(0, nullptr));
    // Times must grow from left to right; equal times do not count as near range on the left.
    // Without a grid, left is assumed, even for a width of 0.
    EXPECT_FALSE(SARGeocoding::IsNearRangeOnLeft(100, mirrored.get()) || SARGeocoding::IsNearRangeOnLeft(100, even.get()));
    EXPECT_THROW(SARGeocoding::IsNearRangeOnLeft(0, times.get()), std::invalid_argument);
}

}
