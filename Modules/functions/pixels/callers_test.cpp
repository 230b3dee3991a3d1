// What the library builds of these functions.
#include <gtest/gtest.h>
#include "Modules/testing/testing.h"
#include "pixelops/pixelops.h"
#include "util/util.h"

inline namespace tessarin {

using namespace testing_support;

// Bands 1 to 3 stretched from 0-5 to 0-255: 0 255 51 51, 0 255 102 102 and 0 255 153 153. Their sum by weight is 0 255 93 93, with a mean of 110.25.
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
