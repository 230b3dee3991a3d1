/*
 * Checks where a raster lies on the map after its spatial reference, extent or geodata
 * transformation has been changed, and that refused changes leave it where it was. Each test
 * builds a small raster or dataset, changes it through interfaces such as IRasterProps and
 * IRasterPrivate, and then compares the factory code, the extent as text, the pixels or a height.
 * The helpers take a plain IUnknown, so that datasets, rasters and clones can go through the same
 * comparison.
 */
#include <gmock/gmock.h>
#include <cmath>
#include "Modules/testing/testing.h"
#include "raster/raster.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

// Stays -1 if the object returns no reference, so a test for a code below 1 accepts a missing
// reference as well.
int32_t codeOf(IUnknown* geodataset) {
    ComPtr<ISpatialReference> reference;
    int32_t code = -1;
    query<IGeoDataset>(geodataset)->get_SpatialReference(&reference);
    if (reference) reference->get_FactoryCode(&code);
    return code;
}

std::string extentOf(IUnknown* geodataset) {
    ComPtr<IEnvelope> extent;
    query<IGeoDataset>(geodataset)->get_Extent(&extent);
    return extentText(extent.get());
}

ComPtr<IRaster> cloneOf(const ComPtr<IRaster>& raster) {
    ComPtr<IClone> copy;
    query<IClone>(raster)->Clone(&copy);
    return query<IRaster>(copy);
}

// Four cells each way from the corner (10, 50) end at (14, 54), the extent that the tests expect,
// so a cell is one degree wide and high.
const RasterSpec degrees{.columns = 4, .rows = 4, .type = rstPixelF32, .left = 10, .bottom = 50, .wkid = 4326};

}

TEST(BasicRasterPlacement, NewReferenceMovesNoOtherRaster) {
    const auto dataset = makeDataset(degrees);
    const auto raster = fullRaster(dataset.get()), other = fullRaster(dataset.get()), clone = cloneOf(raster);
    for (const int32_t code : {3857, 32632}) {
        ASSERT_EQ(query<IRasterProps>(raster)->put_SpatialReference(spatialReference(code).get()), S_OK);
        EXPECT_EQ(codeOf(raster.get()), code);
        ComPtr<IEnvelope> extent;
        double width = 0;
        query<IRasterProps>(raster)->get_Extent(&extent);
        extent->get_Width(&width);
        // Left in degrees, the width would be 4. Four degrees of longitude are about 445 km in
        // 3857 and still more than 250 km in 32632 at these latitudes.
        EXPECT_GT(width, 200e3);  // metres now
        for (IUnknown* same :
             {static_cast<IUnknown*>(dataset.get()), static_cast<IUnknown*>(other.get()), static_cast<IUnknown*>(clone.get())}) {
            EXPECT_EQ(codeOf(same), 4326);
            EXPECT_EQ(extentOf(same), "10 50 14 54");
        }
    }
}

// Without a known reference there is nothing to project from: the raster gets the new code, but
// its extent and pixels stay as they are, and the dataset stays unlabelled.
TEST(BasicRasterPlacement, UnknownReferenceIsOnlyLabelled) {
    const auto dataset = makeDataset({.columns = 4, .rows = 3});
    const auto raster = fullRaster(dataset.get());
    ASSERT_EQ(query<IRasterProps>(raster)->put_SpatialReference(spatialReference(32632).get()), S_OK);
    EXPECT_EQ(codeOf(raster.get()), 32632);
    EXPECT_EQ(extentOf(raster.get()), "0 0 4 3");
    EXPECT_LT(codeOf(dataset.get()), 1);
    EXPECT_EQ(pixels(raster.get()), "0 1 2 3 / 10 11 12 13 / 20 21 22 23");
}

// None of the refused calls may have a partial effect: the last two lines expect the reference and
// extent from before all of them.
TEST(BasicRasterPlacement, RefusesWhereItCannotBe) {
    const auto raster = makeRaster(degrees);
    const auto properties = query<IRasterProps>(raster);
    ComPtr<ISpatialReferenceFactory2> factory;
    ComPtr<ISpatialReference> otherSide;  // of the world
    HxCreateInstance(CLSID_SpatialReferenceEnvironment, factory);
    // An orthographic projection shows only the hemisphere around its centre, here 50 south and
    // 170 west. The raster's corner at 10 east, 50 north is exactly opposite, so it has no
    // coordinates there.
    ASSERT_EQ(factory->CreateFromText(L"+proj=ortho +lat_0=-50 +lon_0=-170 +datum=WGS84"_bstr, &otherSide), S_OK);
    EXPECT_LT(properties->put_SpatialReference(otherSide.get()), 0);
    EXPECT_EQ(properties->put_Extent(nullptr), E_INVALIDARG);
    EXPECT_EQ(properties->put_Extent(makeEnvelope(NAN, 50, 14, 54).get()), E_INVALIDARG);
    EXPECT_EQ(properties->put_Extent(makeEnvelope(10, 50, INFINITY, 54).get()), E_INVALIDARG);
    EXPECT_EQ(properties->put_SpatialReference(nullptr), E_FAIL);
    EXPECT_EQ(codeOf(raster.get()), 4326);
    EXPECT_EQ(extentOf(raster.get()), "10 50 14 54");
}

TEST(BasicRasterPlacement, TakesExtentsInAnyReference) {
    const auto raster = makeRaster(degrees);
    // Meridians and parallels are straight in 3857, so the rectangle survives the way there and
    // back into the raster's degrees.
    const auto window = makeEnvelope(11, 51, 13, 53, spatialReference(4326).get());
    ASSERT_EQ(window->Project(spatialReference(3857).get()), S_OK);
    ASSERT_EQ(query<IRasterProps>(raster)->put_Extent(window.get()), S_OK);
    EXPECT_EQ(extentOf(raster.get()), "11 51 13 53");
}

TEST(BasicRasterPlacement, CloneOfAProjectedRasterFindsHeights) {
    const auto raster = makeRaster(degrees);
    query<IRasterProps>(raster)->put_SpatialReference(spatialReference(3857).get());
    const auto clone = cloneOf(raster);
    double z = 0;
    // The point is in degrees while the clone is in 3857. It lies 2.5 cells right of 10 and 1.5
    // cells below 54, so in column 2 of row 1, whose value is 12.
    ASSERT_EQ(query<IElevation>(clone)->GetZ(makePoint(12.5, 52.5, spatialReference(4326).get()).get(), &z), S_OK);
    EXPECT_EQ(z, 12);
}

TEST(BasicRasterPlacement, ReturnsToImageSpace) {
    ComPtr<IPolynomialXform> shift;
    HxCreateInstance(CLSID_PolynomialXform, shift);
    // Four by three cells become 40 by 30 map units, so each cell is 10 units wide and high.
    shift->DefineFromEnvelopes(makeEnvelope(0, 0, 4, 3).get(), makeEnvelope(1000, 2000, 1040, 2030).get());
    shift->putref_SpatialReference(spatialReference(32632).get());
    const auto dataset = makeDataset();
    ASSERT_EQ(query<IGeoDatasetSchemaEdit2>(dataset)->AlterGeodataXform(shift.get()), S_OK);
    const auto raster = fullRaster(dataset.get());
    EXPECT_EQ(extentOf(raster.get()), "1000 2000 1040 2030");
    const auto settings = query<IRasterPrivate>(raster);
    EXPECT_EQ(settings->RemoveGeodataXform(), S_OK);
    EXPECT_EQ(extentOf(raster.get()), "0 0 4 3");
    EXPECT_EQ(pixels(raster.get()), "0 1 2 3 / 10 11 12 13 / 20 21 22 23");
    ComPtr<ISpatialReference> reference;
    query<IRasterProps>(raster)->get_SpatialReference(&reference);
    EXPECT_TRUE(query<IUnknownSpatialReference>(reference));  // pixels are not metres
    EXPECT_EQ(settings->RemoveGeodataXform(), S_FALSE);

    // Cells are square on the map, and twelve of them lie where the image has four.
    shift->DefineFromEnvelopes(makeEnvelope(0, 0, 4, 3).get(), makeEnvelope(1000, 2000, 1120, 2030).get());
    ASSERT_EQ(query<IGeoDatasetSchemaEdit2>(dataset)->AlterGeodataXform(shift.get()), S_OK);
    ComPtr<IRaster> stretched;
    ASSERT_EQ(dataset->CreateDefaultRaster(&stretched), S_OK);
    // The map grid has 120 / 10 = 12 columns; removing the transformation must bring back the four
    // of the image, not only move the extent.
    EXPECT_EQ(query<IRasterPrivate>(stretched)->RemoveGeodataXform(), S_OK);
    EXPECT_EQ(pixels(stretched.get()), "0 1 2 3 / 10 11 12 13 / 20 21 22 23");
}

}
