/*
 * Tests bands, their streams and tiles, and the products written from them, mostly on a raster of
 * 40 x 30 pixels. In that raster the value of a pixel is its column plus ten times its row, so a
 * single value shows whether a tile was read from the right place. Helpers supply a valid
 * description, and a test changes the one property that it wants to see refused. Several
 * expectations pack two numbers into one, such as columns * 10 + rows, to compare them at once.
 */
#include <gtest/gtest.h>
#include "Modules/testing/testing.h"
#include "sar/foundation/Band.h"
#include "sar/foundation/ImageInputStream.h"
#include "sar/foundation/SARProduct.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

constexpr auto beta0 = SARSysCnst::CalibrationBeta0, gamma0 = SARSysCnst::CalibrationGamma0, dn = SARSysCnst::CalibrationDN;

// The defaults describe a valid detected band. Lines and samples must equal the size of scene(),
// since the constructor compares them with the raster.
SARBandDescription describe(const char* productType = "GRD", const char* unit = "Intensity", const char* name = "Band_IW_VV") {
    SARBandDescription band;
    band.inputDataType = band.outputDataType = SARSysCnst::DataTypeFloat32;
    band.azimuthPixelSpacing = band.rangePixelSpacing = 10;
    band.sensor = SARSysCnst::SensorS1;
    band.bandRootName = name;
    band.measurementFileName = "vv.tiff";
    band.polarization = "VV";
    band.productType = productType;
    band.startTime = band.stopTime = "2020-06-01T10:00:00";
    band.swath = "IW";
    band.unit = unit;
    band.missionTakeId = band.sliceNumber = 1;
    band.numberOfLines = 30;
    band.numberOfSamples = 40;
    return band;
}

ComPtr<IRaster> scene(rstPixelType type = rstPixelF32) { return makeRaster({.columns = 40, .rows = 30, .type = type}); }

ComPtr<IRasterDataset> sceneWithTransform() {
    const auto dataset = makeDataset({.columns = 40, .rows = 30, .type = rstPixelF32});
    placeOnMap(dataset.get(), 80, 90);
    check(need<IGeoDatasetSchemaEdit>(dataset)->AlterSpatialReference(spatialReference(4326).get()));
    return dataset;
}

// The braces build the band directly in the caller's variable, which is needed because bands
// cannot be copied. The raster may be a temporary, as the band works on its own clone.
Band calibrated(const SARBandDescription& description = describe(), const ComPtr<IRaster>& raster = scene()) {
    return {description, raster.get(), true, beta0, SARSysCnst::CoordinateRadar};
}

// Stands in for the band of an operator. It fills the protected members itself and skips the
// checks of the public constructors, so its description stays at the defaults.
class OutputBand : public Band {
public:
    explicit OutputBand(const ComPtr<IRaster>& raster) {
        bandType = Output;
        sourceRaster = raster;
    }
};

TEST(SARBand, ServesTilesByTheirCorner) {
    Band band = calibrated();
    EXPECT_EQ(band.GetBandName(), "Band_IW_VV_Intensity_Beta0");
    EXPECT_EQ(band.GetBandCalibrationTypeAndPolarization(), "Beta0_VV");
    size_t columns = 0, rows = 0;
    // Wider than the image. The refusal does not use up the one success that SetTileDimension
    // allows.
    EXPECT_FALSE(band.SetTileDimension(41, 10));
    ASSERT_TRUE(band.SetTileDimension(16, 16, &columns, &rows));
    // 40 x 30 pixels in tiles of 16 make 3 columns and 2 rows, the last of each cut off.
    EXPECT_EQ(columns * 10 + rows, 32u);

    std::vector<ImageTile*> inside, corner, beyond;
    ASSERT_TRUE(band.GetImageTiles(beta0, {{35, 20}}, inside));
    ASSERT_TRUE(band.GetImageTiles(beta0, {{32, 16}}, corner));
    // (35, 20) lies in the tile that begins at (32, 16), and both requests must give the same tile
    // object, not two copies. This tile has only 8 x 14 pixels and is therefore not full.
    EXPECT_EQ(inside, corner);
    EXPECT_FALSE(corner[0]->IsFullTile());
    EXPECT_EQ(corner[0]->GetPixelArrayFloatingPoint32Data()[0], 32 + 160);
    // One position beyond the image fails the whole request, and the tile of the valid position is
    // not handed out either.
    EXPECT_FALSE(band.GetImageTiles(beta0, {{0, 0}, {48, 0}}, beyond));
    EXPECT_TRUE(beyond.empty());

    // Pixels of one calibration are not those of another.
    EXPECT_TRUE(ComPtr<IRaster>::adopt(band.GetBandRaster(dn)));
    EXPECT_FALSE(band.CalibrateData(gamma0));
    EXPECT_FALSE(band.GetBandRaster(gamma0));
    EXPECT_FALSE(band.AreDataCalibrated(SARSysCnst::CalibrationNone) || band.CalibrateData(SARSysCnst::CalibrationNone));
}

TEST(SARBand, LeavesTheRasterOnTheMap) {
    const auto dataset = sceneWithTransform();
    const auto raster = fullRaster(dataset.get());
    Band band = calibrated(describe(), raster);
    std::vector<ImageTile*> tiles;
    // The tile is read by column and row in spite of the transform, and the extent below shows
    // that the raster passed in still has it.
    ASSERT_TRUE(band.SetTileDimension(16, 16) && band.GetImageTiles(beta0, {{32, 16}}, tiles));
    EXPECT_EQ(tiles[0]->GetPixelArrayFloatingPoint32Data()[0], 32 + 160);
    ComPtr<IEnvelope> extent;
    check(need<IRasterProps>(raster)->get_Extent(&extent));
    EXPECT_EQ(extentText(extent.get()), "0 0 80 90");
}

TEST(SARBand, StreamsOfOtherFiles) {
    const Band band = calibrated();
    const TemporaryFolder folder;
    makeFile(folder / "scene.tif", {.columns = 50, .rows = 20, .type = rstPixelF32});
    // The stream takes its size from the file, 50 x 20, and not from the band of 40 x 30. The tile
    // at (32, 16) thus has 50 - 32 = 18 columns and 20 - 16 = 4 rows, checked as 1804.
    ImageInputStream stream(band, (folder / "scene.tif").string(), true, beta0);
    std::vector<ImageTile*> tiles;
    ASSERT_TRUE(stream.SetTileDimension(32, 16) && stream.GetTiles(beta0, {{32, 16}}, tiles));
    EXPECT_EQ(tiles[0]->GetTileWidth() * 100 + tiles[0]->GetTileHeight(), 1804u);
    EXPECT_EQ(tiles[0]->GetPixelArrayFloatingPoint32Data()[0], 32 + 160);
    EXPECT_FALSE(stream.CalibrateData(gamma0));
    EXPECT_THROW(ImageInputStream(band, (folder / "scene.tif").string(), false, beta0), std::runtime_error);  // nothing to calibrate with
    EXPECT_THROW(ImageInputStream(band, (folder / "none.tif").string(), true, beta0), std::runtime_error);
    makeFile(folder / "placed.tif", {.columns = 50, .rows = 20, .type = rstPixelF32, .cellSize = 0.1, .cellHeight = 0.05, .wkid = 4326});
    uint64_t rows = 0, columns = 0;
    // GetDimension gives the lines first. A file placed on a map in cells of 0.1 x 0.05 keeps its
    // 50 x 20 pixels.
    ImageInputStream(band, (folder / "placed.tif").string(), true, beta0).GetDimension(rows, columns);
    EXPECT_EQ(columns * 100 + rows, 5020u);
}

TEST(SARBand, RefusesWhatDoesNotFit) {
    EXPECT_THROW(calibrated(describe("SLC")), std::invalid_argument);
    EXPECT_THROW(calibrated(describe("GRD", "real")), std::invalid_argument);
    EXPECT_THROW(calibrated(describe(), scene(rstPixelU16)), std::invalid_argument);
    for (const double cell : {0.1, 1.0})  // rough georeferencing changes no pixel
        EXPECT_NO_THROW(calibrated(describe(), makeRaster({.columns = 40, .rows = 30, .type = rstPixelF32, .cellSize = cell,
                                                           .wkid = 4326})));
    // Only the four corner pixels are NAN, where both the column is 0 or 39 and the row is 0 or
    // 29. Such a raster is refused as radar coordinates.
    const auto turned = makeRaster({.columns = 40, .rows = 30, .type = rstPixelF32, .cellSize = 0.1, .wkid = 4326,
                                    .value = [](int32_t column, int32_t row, int32_t) { return column % 39 || row % 29 ? 1.0 : NAN; }});
    EXPECT_THROW(calibrated(describe(), turned), std::invalid_argument);  // saved in map coordinates
    ComPtr<IFunctionRasterDataset> computed;
    check(CreateFunctionDataset(CLSID_IdentityFunction, fullRaster(sceneWithTransform().get()).get(), nullptr, &computed));
    const auto onMap = fullRaster(computed.get());
    // The raster of a function on a dataset with a transform has pixels computed in map
    // coordinates. That contradicts CoordinateRadar, but the same raster is accepted as
    // CoordinateTerrain.
    EXPECT_THROW(calibrated(describe(), onMap), std::invalid_argument);
    EXPECT_NO_THROW(Band(describe(), onMap.get(), true, beta0, SARSysCnst::CoordinateTerrain));
    auto other = describe();
    // One line more than the raster has.
    other.numberOfLines = 31;
    EXPECT_THROW(calibrated(other), std::invalid_argument);
    EXPECT_EQ(Band(describe("SLC", "real", "rl_IW1_VV"), "Spectral Diversity").GetBandName(), "rl_IW1_VV_ESD");
    EXPECT_EQ(Band(describe("SLC", "imaginary", "im_IW1_VV"), "").GetBandType(), Band::ImaginaryPart);
    EXPECT_THROW(Band(describe("SLC", "real", "IW1_VV"), ""), std::invalid_argument);
}

TEST(SARImageTile, InvalidPixelsOfASource) {
    Band band = calibrated();
    std::vector<double> values(20, 7);
    values[9] = NAN;
    // A tile size of 8 x 8, first pixel (16, 0), tile number (2, 0).
    const ImageTile::TilePosition place{8, 8, 16, 0, 2, 0};
    const ImageTile single(&band, makeBlock(1, 5, 4, rstPixelF32, values).get(), place);
    EXPECT_TRUE(std::isnan(single.GetPixelArrayFloatingPoint32Data()[9]));
    EXPECT_EQ(single.GetPixelArrayFloatingPoint32Data()[10], 7);
    uint64_t x = 0, y = 0;
    single.GetMaxXY(x, y);
    // The block has 5 x 4 pixels, so the last one is (16 + 5 - 1, 0 + 4 - 1) = (20, 3).
    EXPECT_EQ(x * 10 + y, 203u);
    ImageTile::TileIndex index(&single);
    index.CalculateStrideOffset(2);
    EXPECT_EQ(index.GetIndex(17), 11);
    // 9 columns do not fit into a tile 8 wide. The next line is refused for its signed 16 bit
    // pixels, while the 64 bit and unsigned 16 bit blocks below are accepted.
    EXPECT_THROW(ImageTile(&band, makeBlock(1, 9, 4, rstPixelF32).get(), place), std::invalid_argument);
    EXPECT_THROW(ImageTile(&band, makeBlock(1, 5, 4, rstPixelS16).get(), place), std::invalid_argument);
    for (const auto& [first, expected] : {std::pair(7., 7.), {double(NAN), 0.}}) {  // 64 bits: the mask applies only if no pixel is valid
        std::vector<double> numbers(20, NAN);
        numbers[0] = first;
        const auto block = makeBlock(1, 5, 4, rstPixelF64, numbers);
        // Written after the block was made, so the value changes but not the mask, which still
        // calls this pixel invalid. It is read as 7 if pixel 0 is valid, and as 0 if none is.
        planeOf(block.get(), 0).as<double>()[3] = 7;
        EXPECT_EQ(ImageTile(&band, block.get(), place).GetPixelArrayFloatingPoint64Data()[3], expected);
    }
    const ImageTile whole(&band, makeBlock(1, 5, 4, rstPixelU16, values).get(), place);
    EXPECT_EQ(whole.GetPixelArrayUInt16()[10], 7);
}

TEST(SARImageTile, TargetsBeginEmpty) {
    const OutputBand band(scene());
    ImageTile tile(&band, SARSysCnst::DataTypeUInt8, {8, 8, 0, 0, 0, 0}, 4, 5);
    // The tile has the type Float32 although UInt8 was requested.
    EXPECT_EQ(tile.GetDataType(), SARSysCnst::DataTypeFloat32);
    EXPECT_EQ(tile.GetPixelArrayFloatingPoint32Data()[19], 0);
    // All 20 pixels count as valid from the start, although nothing has been written to them.
    EXPECT_EQ(planeOf(ComPtr<IPixelBlock>::adopt(tile.GetPixelBlock()).get(), 0).count(), 20u);

    // NAN until a scale factor is set. Then 2 becomes 2 * 10 + 1 = 21, which also shows that the
    // refused factor of 0 did not replace the 10.
    EXPECT_TRUE(std::isnan(tile.Scale(2)));
    tile.SetScalingOffset(1);
    EXPECT_TRUE(tile.SetScaleFactor(10));
    EXPECT_FALSE(tile.SetScaleFactor(0));
    EXPECT_EQ(tile.Scale(2), 21);
    tile.SetLog10Scaled(true);
    // The logarithm comes first: log10(1e21) = 21, and (21 - 1) / 10 = 2. For 0 there is no finite
    // logarithm, so the result is NAN.
    EXPECT_DOUBLE_EQ(tile.ScaleInverse(1e21), 2);
    EXPECT_TRUE(std::isnan(tile.ScaleInverse(0)));
}

TEST(SARProduct, TakesPixelsOfAProduct) {
    Band band(describe(), scene().get(), true, beta0, SARSysCnst::CoordinateRadar);
    ASSERT_TRUE(band.SetTileDimension(16, 16));
    SARProduct product(&band, {}, SARSysCnst::DataTypeUInt8, "Radiometric Terrain Flattening", "ShadowMask", "Ratio");
    const auto raster = ComPtr<IRaster>::adopt(product.GetSARProductOutputRaster());
    // The block covers the last two columns and rows of the image.
    check(need<IRasterEdit>(raster)->Write(makePnt(38, 28).get(), makeBlock(1, 2, 2, rstPixelF32, {1, 2, 3, 4}).get()));
    EXPECT_EQ(pixels(raster.get(), 38, 28), "1 2 / 3 4");

    std::vector<ImageTile*> tiles, corner;
    const auto mask = SARSysCnst::ProductShadowMask;
    // Tiles of a product are available only after it was added, and adding it a second time is
    // refused.
    EXPECT_FALSE(product.GetSARProductImageTiles(mask, {{0, 0}}, tiles));
    EXPECT_TRUE(product.AddValidOutputSARProduct(mask));
    EXPECT_FALSE(product.AddValidOutputSARProduct(mask));
    ASSERT_TRUE(product.GetSARProductImageTiles(mask, {{35, 20}, {48, 0}}, tiles));
    ASSERT_TRUE(product.GetSARProductImageTiles(mask, {{32, 16}}, corner));
    // Unlike a band, a product answers a position beyond the image with a null pointer in its
    // place and still delivers the other tiles, so callers must check each one.
    EXPECT_EQ(tiles, (std::vector<ImageTile*>{corner[0], nullptr}));
    EXPECT_EQ(corner[0]->GetMinX(), 32u);
}

TEST(SARProduct, LargeOnesLieInAFile) {
    const auto source = scene();
    auto description = describe();
    // 8200 x 8200 pixels of 4 bytes are about 269 MB. The raster is stretched to the same size
    // below, or the band would refuse it.
    description.numberOfLines = description.numberOfSamples = 8200;
    check(need<IRasterProps>(source)->put_Width(8200));
    check(need<IRasterProps>(source)->put_Height(8200));
    for (const bool isNameless : {false, true}) {
        // Declared outside the inner block, so that the path is still known after the product has
        // been destroyed.
        BString path;
        {
            Band band = calibrated(description, source);
            ASSERT_TRUE(band.SetTileDimension(4096, 1024));
            SARProduct product(&band, {}, SARSysCnst::DataTypeFloat32, "Radiometric Terrain Flattening", "Gamma0_VV", "intensity");
            const auto raster = ComPtr<IRaster>::adopt(product.GetSARProductOutputRaster());
            ComPtr<IRasterDataset> dataset;
            check(need<IRaster2>(raster)->get_RasterDataset(&dataset));
            check(dataset->get_CompleteName(&path));
            // Removes the name of the file while the raster is in use. Writing and reading must go
            // on working without it.
            if (isNameless) product.UnlinkScratchFile();
            EXPECT_EQ(FileSystemPath(path).Exists(), !isNameless);
            check(need<IRasterEdit>(raster)->Write(makePnt(8198, 8198).get(), makeBlock(1, 2, 2, rstPixelF32, {1, 2, 3, 4}).get()));
            EXPECT_EQ(pixels(raster.get(), 8198, 8198), "1 2 / 3 4");
        }
        EXPECT_FALSE(FileSystemPath(path).Exists());  // gone with the product
    }
}

}

}
