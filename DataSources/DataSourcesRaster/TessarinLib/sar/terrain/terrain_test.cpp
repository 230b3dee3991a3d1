/*
 * Checks the terrain model built over height rasters, the search for ground at a given distance
 * from a satellite, and the distance and heading between two points. Models come from one helper,
 * which returns null for input the factory refuses. The intersector takes a raw pointer to such a
 * model, so the test keeps the owner alive while it works. Flat rasters at height 0 make the
 * expected positions easy to work out.
 */
#include <gtest/gtest.h>
#include "Modules/testing/testing.h"
#include "sar/foundation/SARUtil.h"
#include "sar/terrain/DemLineIntersector.h"
#include "sar/terrain/TerrainModel.h"
#include "sar/terrain/TiePointGeocoding.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

ComPtr<IRaster> heights(double left, int32_t wkid = 4326) {
    // Covers 40 * 0.25 = 10 degrees each way, from 5 south to 5 north.
    return makeRaster({.columns = 40, .rows = 40, .type = rstPixelF32, .left = left, .bottom = -5, .cellSize = 0.25, .wkid = wkid,
                       .value = [](int32_t, int32_t, int32_t) { return 0.0; }});
}

std::unique_ptr<ITerrainModel> model(std::vector<ComPtr<IRaster>> rasters, const char* kind = "DEFAULT") {
    return std::unique_ptr<ITerrainModel>(TerrainModelFactory::NewTerrainModel(rasters, nullptr, kind));
}

TEST(TerrainModel, ReadsAWindowAndLeavesTheRasterAlone) {
    const auto raster = makeRaster({.columns = 4, .rows = 3, .type = rstPixelF32, .left = 10, .bottom = 40, .wkid = 4326});
    const auto terrain = model({heights(0), raster});
    ASSERT_TRUE(terrain);
    // Rasters are numbered in the order given to the model, so the small one, 10 to 14 degrees
    // east, is 1.
    size_t index = 0;
    EXPECT_TRUE(terrain->FindDEMRasterTile(41.5, 11.5, index));
    EXPECT_EQ(index, 1u);
    EXPECT_FALSE(terrain->FindDEMRasterTile(41.5, 20, index));
    double values[2][2] = {}, *rows[] = {values[0], values[1]};
    EXPECT_TRUE(terrain->GetElevationsOnEnvelope(nullptr, rows, 1, 2, 2, false));
    EXPECT_GT(values[1][1], values[0][0]);
    EXPECT_EQ(pixels(raster.get()), "0 1 2 3 / 10 11 12 13 / 20 21 22 23");

    // Latitude 40.5 is in the lowest of three rows and longitude 12.5 in the third column, at the
    // middle of the cell worth 22.
    const double latitude = 40.5, longitude = 12.5, *latitudes[] = {&latitude}, *longitudes[] = {&longitude};
    EXPECT_TRUE(terrain->GetElevationsAtPositions(latitudes, longitudes, rows, 1, 1, 1, false));
    EXPECT_EQ(values[0][0], 22);
    double height = 0;
    EXPECT_TRUE(terrain->GetElevation(0.1, 5.1, height));
    // The raster holds 0 here, so this height comes from the geoid alone.
    EXPECT_NEAR(height, 17, 10);  // of the geoid there, in the Gulf of Guinea
    EXPECT_FALSE(terrain->GetElevation(91, 5, height));
}

TEST(TerrainModel, ServesManyThreads) {
    const auto terrain = model({makeRaster({.columns = 1000, .rows = 1000, .type = rstPixelF32, .left = 10, .bottom = 40, .cellSize = 0.001,
                                            .wkid = 4326, .value = [](int32_t column, int32_t row, int32_t) { return column + row; }})});
    ASSERT_TRUE(terrain);
    const auto heightAt = [&](int64_t cell) {
        // Starts as NAN because the result of the call is dropped: NAN equals nothing, so a failed
        // lookup makes the final comparison fail.
        double height = NAN;
        // The two remainders have different periods, so successive calls wander over the raster
        // within 0.8 degrees of the start.
        terrain->GetElevation(40.1 + 0.0008 * double(cell % 997), 10.1 + 0.0008 * double(cell % 991), height);
        return height;
    };
    std::vector<double> expected(4000), found(4000);
    // Computed on one thread first, as the measure for the others. The workers write to separate
    // elements and need no lock.
    for (size_t cell = 0; cell < expected.size(); ++cell) expected[cell] = heightAt(int64_t(cell));
    EXPECT_EQ(runWorkers(int64_t(found.size()), 8, [&](int64_t cell, int32_t) {
                  found[size_t(cell)] = heightAt(cell);
                  return S_OK;
              }), S_OK);
    EXPECT_EQ(found, expected);
}

TEST(TerrainModel, WantsDegreesOnWGS84) {
    // The kind is matched with regard to case. The other two models fail for their coordinate
    // system and for a null raster.
    EXPECT_FALSE(model({heights(0)}, "default"));
    EXPECT_FALSE(model({heights(0, 3857)}));
    EXPECT_FALSE(model({nullptr}));
}

TEST(DemLineIntersector, FindsTheGroundAcrossTheFlightPath) {
    // Starts at 6 degrees east on purpose: the distance also fits ground west of the satellite, at
    // 4 - 6.1 = -2.1 degrees, which has no heights. That leaves one point.
    const auto terrain = model({heights(6)});
    ASSERT_TRUE(terrain);
    PosVector satellite, ground;
    SARUtil::GeoToXYZWGS84(700000, 0, 4, &satellite);
    SARUtil::GeoToXYZWGS84(0, 0, 10.1, &ground);
    const auto away = [](const PosVector& d) { return std::sqrt(d.x * d.x + d.y * d.y + d.z * d.z); };
    const auto points = DemLineIntersector(terrain.get()).Intersect(away(ground - satellite), satellite, {0, 0, 7500});  // northwards
    ASSERT_EQ(points.size(), 1u);
    EXPECT_LT(away(points[0] - ground), 100);
    // The temporary model lives until the end of the whole expression. Two rasters are refused,
    // even side by side.
    EXPECT_THROW(DemLineIntersector(model({heights(0), heights(10)}).get()), std::runtime_error);
    EXPECT_THROW(DemLineIntersector(nullptr), std::invalid_argument);
}

TEST(TiePointGeocoding, DistanceAndHeading) {
    const auto degree = ComputeDistanceAndHeading(0, 10, 0, 11);
    ASSERT_TRUE(degree);
    // One degree of the equator: 6378137 * pi / 180 = 111319.49 m.
    EXPECT_NEAR(degree->distance, 111319.49, 0.01);
    EXPECT_NEAR(degree->forwardAzimuth, 90, 1e-9);
    EXPECT_NEAR(degree->reverseAzimuth, 270, 1e-9);
    // Between identical points there is no heading, so the result is empty, as it is for a
    // latitude beyond 90.
    EXPECT_FALSE(ComputeDistanceAndHeading(50, 10, 50, 10));
    EXPECT_FALSE(ComputeDistanceAndHeading(50, 10, 91, 10));
}

}

}
