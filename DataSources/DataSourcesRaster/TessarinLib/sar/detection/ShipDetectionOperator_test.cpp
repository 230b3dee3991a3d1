#include <gmock/gmock.h>
#include "sar/detection/ShipDetectionOperator.h"
#include "sar/supportdata/Sentinel1Fixture.h"
#include "sar/terrain/RadarSceneFixture.h"
#include "sar/terrain/TiePointGeocoding.h"

inline namespace tessarin {

using namespace ShipDetectionUtil;

namespace {

struct ShipSearch : ShipDetectionOperator {
    RadarScene& scene;
    explicit ShipSearch(RadarScene* newScene = new RadarScene(120, 120)) : scene(*newScene) { rsd.reset(newScene); }
    using ShipDetectionOperator::getBboxLatLonCorners;
};

TwoDimDoubleArray seaWithShip() {
    TwoDimDoubleArray sea(120, 120, 0);
    for (int32_t j = 0; j < 120; ++j)
        for (int32_t i = 0; i < 120; ++i) {
            const bool ship = i >= 60 && i <= 66 && j >= 50 && j <= 58;
            sea(i, j) = ship ? 200 + (i + j) % 5 : std::min(2.5, -std::log(((37 * i + 61 * j + 13 * i * j) % 101 + 0.5) / 101));
        }
    return sea;
}

TEST(ShipDetectionOperator, TellsWhereTheShipsAre) {
    const auto latitudes = std::unique_ptr<TiePointGrid>(
        NewTiePointGrid(0, 0, 1000, 1000, 0, 2, 2, 120, 120, "latitude", "deg", {10, 10, 9, 9}));
    const auto longitudes = std::unique_ptr<TiePointGrid>(
        NewTiePointGrid(0, 0, 1000, 1000, 0, 2, 2, 120, 120, "longitude", "deg", {20, 21, 20, 21}));
    TiePointGeocoding geocoding(latitudes.get(), longitudes.get());
    for (const signed char validValue : {1, 5}) {
        ShipSearch search;
        search.scene.orbitStateVectors.reset();
        search.scene.geocoding = &geocoding;
        TwoDimCharArray mask(120, 120, validValue), frames(120, 120, 3);
        mask.fillValuesInBox(0, 1, 0, 120, 0, false);
        std::vector<ShipDetectionOperator::Corners> ships;
        ASSERT_TRUE(search.FindShips({seaWithShip(), seaWithShip()}, mask, frames, validValue, 0, 0, 30, 1000, 20,
                                     {"Sigma0_VV", "Sigma0_VH"}, ships));
        EXPECT_EQ(mask.count(1), 63);
        EXPECT_EQ(frames.count(10), 192);
        EXPECT_EQ(frames.count(0), 120 * 120 - 192);
        ASSERT_EQ(ships.size(), 1u);
        const double expected[][2] = {{9.951, 20.059}, {9.951, 20.067}, {9.941, 20.067}, {9.941, 20.059}};
        for (size_t k = 0; k < 4; ++k) {
            EXPECT_NEAR(ships[0][k].first, expected[k][0], 1e-9);
            EXPECT_NEAR(ships[0][k].second, expected[k][1], 1e-9);
        }
    }
    ShipSearch lost;  // neither an orbit nor tie points
    lost.scene.orbitStateVectors.reset();
    TwoDimCharArray mask(120, 120, 1), frames(120, 120, 0);
    std::vector<ShipDetectionOperator::Corners> ships;
    EXPECT_FALSE(lost.FindShips({seaWithShip()}, mask, frames, 1, 0, 0, 30, 1000, 20, {"VV"}, ships));
    EXPECT_TRUE(ships.empty());
}

TEST(ShipDetectionOperator, LeavesOutWhatIsShorterThanAShip) {
    TwoDimDoubleArray sea = seaWithShip();  // 114 m from corner to corner
    sea.fillValuesInBox(20, 22, 20, 21, 200, false);
    sea.fillValuesInBox(100, 103, 20, 21, 200, false);
    for (int32_t k = 0; k < 23; ++k) sea(20 + k, 90 + k) = 200;  // 325 m, and less than 300 m to the east and to the south
    const struct { double minimum; size_t found; } cases[] = {{20, 4}, {30, 3}, {100, 2}, {300, 1}, {400, 0}};
    for (const auto& [minimum, found] : cases) {
        TwoDimCharArray mask(120, 120, 1), frames(120, 120, 0);
        std::vector<ShipDetectionOperator::Corners> ships;
        ASSERT_TRUE(ShipSearch().FindShips({sea}, mask, frames, 1, 0, 0, minimum, 1000, 0, {"VV"}, ships));
        EXPECT_EQ(ships.size(), found) << minimum;
    }
}

TEST(ShipDetectionOperator, FindsPlacesByTheOrbit) {
    struct Conversion : CoordinateConversion {
        Conversion(double time) {
            azimuthTimeMJD = time;
            groundToSlant = {850000, 0.4, 1e-7};
            groundRangeOrigin = 0;
        }
    };
    for (const bool nearRangeOnLeft : {true, false})
        for (const bool isGroundRange : {true, false})
            for (const bool downwards : {true, false}) {
                ShipSearch search;
                search.scene.nearRangeOnLeft = nearRangeOnLeft;
                search.scene.slantRangeToGroundRangeCoeffsExist = isGroundRange;
                search.scene.coordinateConversions = {new Conversion(59000), new Conversion(59000.1)};
                if (downwards) search.scene.FlyDownwards();
                for (const double line : {0.0, 100.0})
                    for (const double column : {-50.0, 0.0, 119.0, 170.0}) {  // the image has 120
                        double latitude = 0, longitude = 0, foundLine = 0, foundColumn = 0;
                        ASSERT_TRUE(findOnGround(search.scene, line, column, 0, latitude, longitude));
                        EXPECT_GT(longitude, 1);  // east of the satellite
                        EXPECT_TRUE(search.GetPixelPosition(0, latitude, longitude + 360, foundLine, foundColumn));  // a full turn further
                        EXPECT_NEAR(foundColumn, column, 0.01);
                        EXPECT_TRUE(search.GetPixelPosition(0, latitude, longitude, foundLine, foundColumn));
                        EXPECT_NEAR(foundLine, line, 0.002);
                        EXPECT_NEAR(foundColumn, column, 0.01);
                        // As far away on the other side of the satellite.
                        EXPECT_FALSE(search.GetPixelPosition(0, latitude, -longitude, foundLine, foundColumn));
                        ShipDetectionOperator::Corners corners;
                        const int32_t i = int32_t(column), j = int32_t(line);
                        EXPECT_TRUE(search.getBboxLatLonCorners({i, i, j, j}, corners));
                        EXPECT_THAT(corners, testing::Each(std::pair(latitude, longitude)));
                    }
                double line = 0, column = 0;
                EXPECT_FALSE(search.GetPixelPosition(0, 90.5, 0, line, column));
                EXPECT_TRUE(std::isnan(line) && std::isnan(column));
            }
}

// The lines of such an image do not follow the flight path.
TEST(ShipDetectionOperator, FindsPlacesOfAnImageOnTheMapByItsRaster) {
    sentinel1_fixture::Metadata metadata(sentinel1_fixture::product());
    for (const bool hasRasters : {true, false}) {
        ShipDetectionOperator::Parameters parameters;
        parameters.supportData = &metadata;
        parameters.appParameters.productLevel = "Level-1";
        parameters.appParameters.numericParameters = {{SARSysCnst::PIXEL_DATA_TYPE, rstPixelF32},
                                                      {SARSysCnst::INPUT_DATA_COORDINATE_INT, SARSysCnst::CoordinateTerrain}};
        for (const wchar_t* name : {L"VV", L"VH"}) {
            const auto dataset = makeDataset({.columns = 20, .rows = 10, .type = rstPixelF32, .left = 500000, .bottom = 0, .cellSize = 100,
                                              .wkid = 32633});
            check(need<IRasterKeyProperties>(dataset)->SetBandProperty(L"BandName"_bstr, 0, Variant(name)));
            if (hasRasters) parameters.appParameters.inputRasters.push_back(fullRaster(dataset.get()));
        }
        RSDParameters* owned = nullptr;
        const std::unique_ptr<ShipDetectionOperator> search(ShipDetectionOperator::NewShipDetectionOperator(parameters, &owned));
        parameters.supportData = nullptr;
        ASSERT_TRUE(search);
        TwoDimCharArray mask(120, 120, 1), frames(120, 120, 0);
        std::vector<ShipDetectionOperator::Corners> ships;
        double line = 0, column = 0;
        EXPECT_EQ(search->FindShips({seaWithShip()}, mask, frames, 1, 0, 0, 30, 1000, 20, {"VV"}, ships), hasRasters);
        EXPECT_EQ(search->GetPixelPosition(0, 0.0045, 15.009, line, column), hasRasters);
        if (!hasRasters) continue;
        EXPECT_NEAR(column, 9.52, 0.02);  // 1002 m east of the central meridian, in which the image begins
        EXPECT_NEAR(line, 4.53, 0.02);  // 497 m north of the equator
        ASSERT_EQ(ships.size(), 1u);
        EXPECT_TRUE(search->GetPixelPosition(0, ships[0][0].first, ships[0][0].second, line, column));
        EXPECT_NEAR(column, 59, 1e-6);
        EXPECT_NEAR(line, 49, 1e-6);
    }
}

TEST(ShipDetectionOperator, IsMadeFromItsOwnParametersOnly) {
    ShipDetectionOperator::Parameters parameters;
    RSDParameters others("Radiometric Terrain Flattening"), *owned = nullptr;
    EXPECT_TRUE(ShipDetectionOperator::SetShipDetectionGenericParameters(parameters));
    EXPECT_EQ(parameters.appParameters.textParameters["SupportedUncalibratedInput"], "false");
    EXPECT_EQ(ShipDetectionOperator::NewShipDetectionOperator(parameters, &owned), nullptr);  // without a product
    EXPECT_EQ(ShipDetectionOperator::NewShipDetectionOperator(others, &owned), nullptr);
    EXPECT_TRUE(ShipDetectionOperator::DeleteShipDetectionOperator(nullptr));
}

}

}
