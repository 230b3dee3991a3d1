/*
 * Checks the geometry, geoid height, terrain model and resampling code against values that can be
 * worked out by hand. Conversions are tested in both directions, and many cases lie on or just
 * past a limit, where calls must fail in a defined way. Expectations of the form "call ||
 * condition" inside EXPECT_FALSE demand two things: the call fails, and its output afterwards is
 * in the state expected of a failure. The raster tests use small windows whose sample values
 * reveal the row and column they came from.
 */
#include <cmath>
#include <gmock/gmock.h>
#include <memory>
#include <numbers>
#include "Modules/testing/rasters.h"
#include "sar/foundation/IResampler.h"
#include "sar/foundation/ITerrainModel.h"
#include "sar/foundation/ResamplingRaster.h"
#include "sar/foundation/SARUtil.h"
#include "sar/foundation/SARUtilCoordSys.h"

inline namespace tessarin {

using namespace testing_support;
using testing::IsNan;

namespace {

constexpr double a = 6378137, e2 = 0.006694379990141381;

// Allocates the rows one by one and leaves them to the raster, which is why nothing is deleted
// here. The width is taken from the first line, so all lines must be equally long.
std::unique_ptr<SARUtil::ResamplingRaster> window(double noData, std::initializer_list<std::initializer_list<double>> values) {
    auto rows = new double*[values.size()];
    auto row = rows;
    for (const auto& line : values) std::copy(line.begin(), line.end(), *row++ = new double[line.size()]);
    return std::make_unique<SARUtil::ResamplingRaster>(noData, rows, values.size(), values.begin()->size());
}

}

// Places five points on the axes and one between them, and compares two ways of computing the
// coordinates before converting back.
TEST(SARGeometry, geodeticToCartesianAndBack) {
    const struct { double latitude, longitude; PosVector point; } cases[] = {
        {0, 0, {a, 0, 0}}, {90, 0, {0, 0, 6356752.314245179}}, {0, 90, {0, a, 0}}, {0, -90, {0, -a, 0}}, {0, 180, {-a, 0, 0}},
        {-45, 135, {-3194419.145, 3194419.145, -4487348.409}}};
    for (const auto& c : cases) {
        PosVector point, *made = nullptr;
        ASSERT_TRUE(SARUtil::GeoToXYZWGS84(0, c.latitude, c.longitude, &point));
        // The tolerance leaves room for the last case, whose coordinates are written with three
        // decimals only.
        EXPECT_LT(std::hypot(point.x - c.point.x, point.y - c.point.y, point.z - c.point.z), 0.002);
        ASSERT_TRUE(SARUtil::FromGeo2xyzWGS84(0, c.latitude, c.longitude, &made));
        // The call creates the object and the caller has to delete it; the same holds for the
        // position further down.
        const std::unique_ptr<PosVector> owned(made);
        EXPECT_LT(std::hypot(point.x - made->x, point.y - made->y, point.z - made->z), 1e-6);

        GeoPosVector* place = nullptr;
        ASSERT_TRUE(SARUtil::FromXYZ2Geo(c.point, &place));
        const std::unique_ptr<GeoPosVector> ownedPlace(place);
        double latitude, longitude;
        place->Get(latitude, longitude);
        EXPECT_NEAR(latitude, c.latitude, 1e-7);
        // The sign counts at the date line: {-a, 0, 0} must come back as 180, not -180.
        EXPECT_NEAR(longitude, c.longitude, 1e-7);
    }
    PosVector point;
    // Two values just outside the limits and a NaN, which must be refused although it compares
    // false with every limit.
    for (const auto& [latitude, longitude] : {std::pair{90.000001, 0.0}, {0.0, -180.5}, {NAN, 0.0}}) {
        EXPECT_FALSE(SARUtil::GeoToXYZWGS84(0, latitude, longitude, &point) || point.IsValid());
    }
    // The limits themselves are allowed.
    EXPECT_TRUE(SARUtil::GeoToXYZWGS84(0, -90, 180, &point));
    EXPECT_FALSE(SARUtil::GeodeticRadiansToXYZ(e2, 0, 0, std::numbers::pi, a, point.x, point.y, point.z));
    EXPECT_FALSE(SARUtil::GeodeticRadiansToXYZ(0, 0, 0, 1, a, point.x, point.y, point.z));
    GeoPosVector* place = nullptr;
    EXPECT_FALSE(SARUtil::FromXYZ2Geo({0, 0, 0}, &place) || place);  // the Earth's centre is below every position
}

TEST(SARGeometry, plausibility) {
    EXPECT_THAT(SARUtil::ComputeLineTimeIntervalMJD(0), IsNan());
    // 8.64 seconds / 86400 seconds per day = 0.0001 days.
    EXPECT_DOUBLE_EQ(SARUtil::ComputeLineTimeIntervalMJD(8.64), 0.0001);
    // The first value must exceed the third: 10 and 10 is refused, 11 and 10 is accepted.
    EXPECT_FALSE(SARUtil::ValidateGeodeticImageBoundingBox(10, 20, 10, 0));
    EXPECT_TRUE(SARUtil::ValidateGeodeticImageBoundingBox(11, 20, 10, 0));
    EXPECT_FALSE(SARUtil::ValidateGeodeticImageBoundingBox(NAN, 20, 10, 0));
}

TEST(SARUtilCoordSys, heightsOverTheGeoid) {
    double between = 0, back = 0;
    ASSERT_TRUE(SARUtilCoordSys::GetEllipsoidalHeight(4.7, 78.8, 10, between, "egm96"));
    // The geoid lies about 103 m below the ellipsoid here, so an orthometric height of 10 m
    // becomes roughly -93 m.
    EXPECT_GT(between, -100);
    EXPECT_LT(between, -90);
    // Goes back with null for the geoid name, which must select the same geoid as "egm96".
    ASSERT_TRUE(SARUtilCoordSys::GetOrthometricHeight(4.7, 78.8, between, back, nullptr));
    EXPECT_NEAR(back, 10, 1e-3);
    EXPECT_FALSE(SARUtilCoordSys::GetEllipsoidalHeight(4.7, 78.8, 10, between, "EGM2008"));
    EXPECT_FALSE(SARUtilCoordSys::GetEllipsoidalHeight(NAN, 78.8, 10, between, nullptr));

    const double latitudes[] = {4.7, 4.7}, longitudes[] = {78.8, 78.8}, heights[] = {10, 20};
    double out[2];
    ASSERT_TRUE(SARUtilCoordSys::GetEllipsoidalHeights(latitudes, longitudes, heights, 2, out, nullptr));
    // Both points share one position and hence one geoid height, so the difference of 20 - 10 must
    // survive unchanged.
    EXPECT_NEAR(out[1] - out[0], 10, 1e-9);
    EXPECT_FALSE(SARUtilCoordSys::GetEllipsoidalHeights(latitudes, longitudes, heights, 0, out, nullptr));
}

TEST(SARUtilCoordSys, ellipsoid) {
    double x, y, z, height, latitude, longitude, radius;
    ASSERT_TRUE(SARUtilCoordSys::FromGeodeticToGeocentric(e2, a, 500, 47, -8, x, y, z));
    // The output order differs from what one might expect: the height comes before latitude and
    // longitude.
    ASSERT_TRUE(SARUtilCoordSys::FromGeocentricToGeodetic(e2, a, x, y, z, height, latitude, longitude));
    EXPECT_NEAR(height, 500, 1e-6);
    EXPECT_NEAR(latitude, 47, 1e-9);
    EXPECT_NEAR(longitude, -8, 1e-9);
    EXPECT_FALSE(SARUtilCoordSys::FromGeocentricToGeodetic(0, a, x, y, z, height, latitude, longitude));

    EXPECT_TRUE(SARUtilCoordSys::RCMeridianPlane(e2, a, 90, radius));
    // At the pole the radius of curvature is a / sqrt(1 - e2), at the equator a * (1 - e2); this
    // is why the larger value belongs to latitude 90.
    EXPECT_NEAR(radius, 6399593.626, 0.001);
    EXPECT_TRUE(SARUtilCoordSys::RCMeridianPlane(e2, a, 0, radius));
    EXPECT_NEAR(radius, 6335439.327, 0.001);
    // A refused call must also set the radius to 0; it still holds the equator's value from the
    // call before.
    EXPECT_FALSE(SARUtilCoordSys::RCMeridianPlane(0, a, 0, radius) || radius != 0);
}

TEST(ITerrainModel, names) {
    // The overrides exist only to make the class concrete. What is tested is the base class, whose
    // InitITerrainModel throws out of the constructor for names it does not accept.
    struct Model : ITerrainModel {
        Model(const char* name, const char* method) { InitITerrainModel(name, method); }
        bool IsInside(double, double, IEnvelope*) const override { return false; }
        bool GetElevation(double, double, double&, double&) const override { return false; }
        bool GetElevation(double, double, double&) const override { return false; }
        bool ConvertToEllipsoidalHeight(double, double, double&, const char*) const override { return false; }
        bool GetElevationsOnEnvelope(IEnvelope*, double**, size_t, size_t, size_t, bool) const override { return false; }
        bool GetElevationsAtPositions(const double* const*, const double* const*, double**, size_t, size_t, size_t, bool) const override {
            return false;
        }
        bool GetLongitudeSeconds(double, double&) const override { return false; }
        bool GetLatitudeSeconds(double, double&) const override { return false; }
        bool FindDEMRasterTile(double, double, size_t&) const override { return false; }
        bool GetDEMCellSize(size_t, double&, double&) const override { return false; }
    };
    const Model model("DEFAULT", "BILINEAR INTERPOLATION");
    // "DEFAULT" is an alias and is stored under the name it stands for.
    EXPECT_EQ(model.GetTerrainModelName(), "NORV");
    EXPECT_EQ(model.GetInterpolationMethod(), "BILINEAR INTERPOLATION");
    EXPECT_EQ(model.GetTerrainModelType(), 4);
    EXPECT_THROW(Model("default", nullptr), std::invalid_argument);
    EXPECT_THROW(Model("", nullptr), std::invalid_argument);
    EXPECT_THROW(Model("NORV", "Nearest"), std::invalid_argument);
    // An unsupported geoid is reported as NaN, since the function returns the height itself and
    // has no flag for failure.
    EXPECT_THAT(ITerrainModel::OrthometricToEllipsoidalHeight(4.7, 78.8, 0, "EGM2008"), IsNan());
    EXPECT_LT(ITerrainModel::OrthometricToEllipsoidalHeight(4.7, 78.8, 0, "EGM96"), -100);
}

TEST(ResamplingRaster, handsOutAWindow) {
    const auto raster = window(-9999, {{0, 1, 2}, {10, -9999, 12}, {20, 21, 22}});
    const size_t rows[] = {0, 2}, outside[] = {1, 3}, columns[] = {0, 1};
    double upper[] = {-1, -1}, lower[] = {-1, -1}, *out[] = {upper, lower};
    bool allValid = false;
    // Column 3 does not exist, so the call stops there. The sample read before it stays in
    // upper[0], and the second row is never reached.
    EXPECT_FALSE(raster->GetValues(&allValid, rows, outside, out, 2, 2));
    EXPECT_EQ(upper[0], 1);
    EXPECT_EQ(lower[0], -1);
    EXPECT_TRUE(raster->GetValues(&allValid, rows, columns, out, 2, 2) && allValid);
    EXPECT_EQ(lower[1], 21);
    // Rows 0 and 1 with columns 0 and 1 include the -9999 in the middle. That is no failure: the
    // call returns true and only allValid becomes false.
    EXPECT_TRUE(raster->GetValues(&allValid, columns, columns, out, 2, 2) && !allValid);
    double *two[2] = {}, **samples = two;
    // Both row pointers are null, so the constructor throws. It must not have taken over or
    // cleared the caller's pointer by then.
    EXPECT_THROW(SARUtil::ResamplingRaster(0, samples, 2, 3), std::invalid_argument);
    EXPECT_EQ(samples, two);  // still owned by the caller
}

TEST(ResamplingRaster, readsHeightsOfARaster) {
    const auto source = makeRaster({.columns = 3,
                                    .rows = 2,
                                    .type = rstPixelF32,
                                    .values = {10, -9999, 30, 40, 50, 60},
                                    .noData = -9999,
                                    .left = 78,
                                    .bottom = 4,
                                    .wkid = 4326});
    const SARUtil::ResamplingRaster raster(source.get());
    double value = 0, spare = 0;
    // The values are listed from the top row down. Latitude 4.5 lies in the lower row and
    // longitude 80.5 in the third column, which holds 60.
    EXPECT_TRUE(raster.GetMapValue(4.5, 80.5, &value, &spare));
    EXPECT_EQ(value, 60);
    // The column comes first here: column 0 of row 1 holds 40, from which the geoid's depth of
    // about 103 m is taken.
    EXPECT_TRUE(raster.GetEllipsoidalHeight(0, 1, &value));
    EXPECT_NEAR(value, 40 - 103, 5);

    const size_t both[] = {0, 1}, outside[] = {0, 7};
    double upper[] = {-1, -1}, lower[] = {-1, -1}, *out[] = {upper, lower};
    bool allValid = true;
    EXPECT_TRUE(raster.GetValues(&allValid, both, both, out, 2, 2));
    EXPECT_FALSE(allValid);
    // The no-data value is handed out like any other sample; allValid is the only warning.
    EXPECT_EQ(upper[1], -9999);
    EXPECT_FALSE(raster.GetValues(&allValid, both, outside, out, 2, 2) || allValid);

    const auto sea =
        makeRaster({.columns = 2, .rows = 2, .type = rstPixelF32, .values = {NAN, 1, 2, 3}, .left = 78, .bottom = 4, .wkid = 4326});
    // The NaN pixel counts as height 0, so what remains is the geoid height alone.
    EXPECT_TRUE(SARUtil::ResamplingRaster(sea.get()).GetEllipsoidalHeight(0, 0, &value));
    EXPECT_NEAR(value, -103, 5);
}

// Pixel centres lie at .5, so position 10 is 9.5 in pixel units: neighbours 9 and 10, weight 0.5.
// At the borders the indices are clamped but the weight is kept: 0.2 gives -0.3, whose neighbours
// -1 and 0 both become 0, with weight 0.7.
TEST(ResamplerBilinearInterpolation, findsNeighbours) {
    const ResamplerBilinearInterpolation resampler;
    const struct {
        double position;
        int64_t first, second;
        double weight;
    } cases[] = {{10, 9, 10, 0.5}, {4.5, 4, 5, 0}, {0.2, 0, 0, 0.7}, {99.9, 99, 99, 0.4}};
    for (const auto& c : cases) {
        IResampler::Index index, atPixel;
        ASSERT_TRUE(resampler.ComputeIndex(c.position, 4.5, &index, 100, 100));
        EXPECT_EQ(index.xIndices[0], c.first);
        EXPECT_EQ(index.xIndices[1], c.second);
        EXPECT_NEAR(index.xWeight, c.weight, 1e-12);
        // Pixel coordinates count from the first centre, so half a pixel less must lead to the
        // same neighbours. This call checks the y direction, the one above x.
        ASSERT_TRUE(resampler.ComputeIndexAtPixel(4, c.position - 0.5, &atPixel, 100, 100));
        EXPECT_EQ(atPixel.yIndices[0], c.first);
        EXPECT_NEAR(atPixel.yWeight, c.weight, 1e-12);
    }
    IResampler::Index index;
    // Besides NaN, a raster only one pixel wide is refused, as it has no two neighbours.
    EXPECT_FALSE(resampler.ComputeIndex(NAN, 1, &index, 3, 3) || resampler.ComputeIndex(1, 1, &index, 1, 3));
}

TEST(ResamplerBilinearInterpolation, resamples) {
    const ResamplerBilinearInterpolation resampler;
    const std::unique_ptr<IResampler::Index> index(resampler.CreateIndex());
    ASSERT_TRUE(resampler.ComputeIndex(1.75, 2, index.get(), 3, 3));
    double value = 0;
    // x = 1.75 lies 0.25 past the centre of column 1, and y = 2 halfway between rows 1 and 2. The
    // rows give 11.25 and 21.25, whose mean is 16.25. The temporary window lives until the end of
    // the statement, long enough for the pointer.
    EXPECT_TRUE(resampler.Resample(*index, window(-1, {{0, 1, 2}, {10, 11, 12}, {20, 21, 22}}).get(), &value));
    EXPECT_DOUBLE_EQ(value, 16.25);
    // One invalid neighbour spoils the result, which becomes the raster's no-data value. Without a
    // raster there is no such value, and NaN takes its place.
    EXPECT_FALSE(resampler.Resample(*index, window(-1, {{0, 1, 2}, {10, 11, 12}, {20, 21, -1}}).get(), &value));
    EXPECT_EQ(value, -1);
    EXPECT_FALSE(resampler.Resample(*index, nullptr, &value) || !std::isnan(value));
}

TEST(ValueRange, spansNumbers) {
    // The NaN is skipped and the order of the numbers does not matter.
    const std::unique_ptr<ValueRange> range(ValueRange::NewValueRange({NAN, 3, -1}));
    ASSERT_TRUE(range);
    EXPECT_EQ(std::pair(range->GetMaximum(), range->GetMinimum()), std::pair(3.0, -1.0));
    // Too few usable numbers give a null pointer, whereas the constructor below reports bad
    // arguments with an exception.
    EXPECT_FALSE(ValueRange::NewValueRange({NAN, NAN}) || ValueRange::NewValueRange({1}));
    EXPECT_THROW(ValueRange(1, 2), std::invalid_argument);
}

}
