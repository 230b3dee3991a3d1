// What the library builds of these functions.
#include <gtest/gtest.h>
#include "Modules/testing/testing.h"
#include "pixelops/pixelops.h"
#include "util/util.h"

inline namespace tessarin {

using namespace testing_support;

// Bands 1 to 3 stretched from 0-5 to 0-255: 0 255 51 51, 0 255 102 102 and 0 255 153 153. Their sum by weight is 0 255 93 93, with a mean
// of 110.25.
TEST(FunctionCallers, GammaOfAStretchedImage) {
    const auto image = makeRaster({.columns = 2, .rows = 2, .bands = 4, .type = rstPixelS16,
                                   .values = {9, 9, 9, 9, 0, 5, 1, 1, 0, 5, 2, 2, 0, 5, 3, 3}});
    const auto bands = create<ILongArray>(CLSID_LongArray);
    for (const int32_t band : {1, 2, 3}) bands->Add(band);
    EXPECT_NEAR(ComputeGamma(query<IRasterBandCollection>(image).get(), bands.get(), 0), 1.222876, 1e-6);
}

TEST(FunctionCallers, ClipADatasetToAPolygon) {
    const auto dataset = makeDataset({.columns = 5, .rows = 4, .type = rstPixelS16, .wkid = 3857});
    const auto triangle = create<IPointCollection>(CLSID_Polygon);
    for (const WKSPoint& corner : {WKSPoint{1, -2}, {9, -2}, {1, 3}}) triangle->AddPoint(makePoint(corner.x, corner.y).get());
    need<IGeometry>(triangle)->putref_SpatialReference(spatialReference(3857).get());
    ComPtr<IFunctionRasterDataset> clipped;
    ComPtr<IEnvelope> extent;
    ASSERT_EQ(ClipDataset(dataset.get(), need<IGeometry>(triangle).get(), &clipped), S_OK);
    need<IGeoDataset>(clipped)->get_Extent(&extent);
    EXPECT_EQ(extentText(extent.get()), "1 0 5 3");
    EXPECT_EQ(pixels(clipped.get()), "11 . . . / 21 22 . . / 31 32 33 34");  // row by row the line meets x = 1.8, 3.4 and 5
}

TEST(FunctionCallers, ClipADatasetToAPolygonInDegrees) {
    const auto dataset = makeDataset({.columns = 4, .rows = 1, .cellSize = 111319.49, .wkid = 3857});
    const auto square = create<IPointCollection>(CLSID_Polygon);
    for (const WKSPoint& corner : {WKSPoint{1, 0}, {3, 0}, {3, 1}, {1, 1}}) square->AddPoint(makePoint(corner.x, corner.y).get());
    need<IGeometry>(square)->putref_SpatialReference(spatialReference(4326).get());
    ComPtr<IFunctionRasterDataset> clipped;
    ASSERT_EQ(ClipDataset(dataset.get(), need<IGeometry>(square).get(), &clipped), S_OK);
    EXPECT_EQ(pixels(clipped.get()), "1 2");
}

// Column by column the middle of its ten degrees: from 5 to 355.
TEST(FunctionCallers, TakeGridsInLongitudesFrom0To360) {
    const auto world = makeDataset({.columns = 36, .rows = 2, .type = rstPixelS16, .left = 0, .bottom = -10, .cellSize = 10, .wkid = 4326,
                                    .value = [](int32_t column, int32_t, int32_t) { return 10 * column + 5; }});
    const struct {
        double west, east;
        const char* expected;
    } clips[] = {{-100, -80, "265 275"}, {-20, 20, "345 355"}, {260, 280, "265 275"}};
    for (const auto& [west, east, expected] : clips) {
        const auto area = create<IRectangleShape>(CLSID_Polygon);
        check(area->SetRectangle(makeEnvelope(west, -10, east, 10, spatialReference(4326).get()).get()));
        check(need<IGeometry>(area)->putref_SpatialReference(spatialReference(4326).get()));
        ComPtr<IFunctionRasterDataset> clipped;
        ASSERT_EQ(ClipDataset(world.get(), need<IGeometry>(area).get(), &clipped), S_OK) << west;
        EXPECT_NE(pixels(clipped.get()).find(expected), std::string::npos) << west << ": " << pixels(clipped.get());
        EXPECT_EQ(pixels(clipped.get()).find("5 15 ") == 0, west == -20) << pixels(clipped.get());  // at the grid's other end as well
    }

    double height = 0;
    ASSERT_EQ(GetZ(fullRaster(world.get()).get(), makePoint(-89.5, 1, spatialReference(4326).get()).get(), false, &height), S_OK);
    EXPECT_NEAR(height, 270.5, 0.6);
    const auto map = fullRaster(world.get());
    const auto grid = need<IRasterProps>(map);
    constexpr double degree = 111319.49079327357;
    check(grid->put_SpatialReference(spatialReference(3857).get()));
    check(grid->put_Extent(makeEnvelope(-100 * degree, 0, -60 * degree, 10 * degree, spatialReference(3857).get()).get()));
    check(grid->put_Width(4));
    check(grid->put_Height(1));
    EXPECT_EQ(pixels(map.get()), "265 275 285 295");
}

TEST(FunctionCallers, MaskADatasetByAMaskedOne) {
    const auto dataset = makeDataset({.columns = 4, .rows = 2, .type = rstPixelF32, .values = {0, 1, 1.5, 2, 3, 4, 5, NAN}});
    ComPtr<IRasterFunctionArguments> arguments;
    ComPtr<IFunctionRasterDataset> same, masked, twice;
    check(CreateFunctionArguments({{L"Raster", Variant(dataset)}}, &arguments));
    check(CreateFunctionDataset(CLSID_IdentityFunction, arguments.get(), nullptr, &same));
    ASSERT_EQ(ConstructMaskFRD(same.get(), Variant(1), Variant(2), &masked), S_OK);
    EXPECT_EQ(pixels(masked.get()), "0 . . . / 3 4 5 .");
    ASSERT_EQ(ConstructMaskFRD(masked.get(), Variant(4), Variant(4), &twice), S_OK);
    EXPECT_EQ(pixels(twice.get()), "0 . . . / 3 . 5 .");
}

}
