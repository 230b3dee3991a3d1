/*
 * Tests the raw image functions on small rasters and files whose pixels and extents can be written
 * out in full. Each test builds its input, makes the call and compares the result as text or
 * numbers, with files kept in a temporary folder. Replacing the image coordinate system helper by
 * a class with a fractional extent gives an image size that the conversion must round. Failing
 * calls are followed by checks that they left no output behind.
 */
#include <gtest/gtest.h>
#include "Modules/testing/testing.h"
#include "photogrammetry/cameras/fiducial/RawImage.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

// Puts size and extent into one string, so that a single comparison notices a change in either.
std::string gridOf(IRaster* raster) {
    ComPtr<IEnvelope> extent;
    int32_t columns = 0, rows = 0;
    const auto grid = need<IRasterProps>(ComPtr<IRaster>(raster));
    check(grid->get_Extent(&extent));
    check(grid->get_Width(&columns));
    check(grid->get_Height(&rows));
    return std::to_string(columns) + " x " + std::to_string(rows) + ": " + extentText(extent.get());
}

// An image of 1000.4 by 800.6 cells, for any dataset.
struct UnevenImage : ComObject<UnevenImage, IImageCoordinateSystemHelper> {
    // Accepts these two settings without storing them, so the extent below does not depend on the
    // input.
    HRESULT put_IncludePlainImages(VARIANT_BOOL) override { return S_OK; }
    HRESULT putref_RasterDataset(IRasterDataset*) override { return S_OK; }
    // Builds a new system for each call, with cells of 1 by 1.
    HRESULT get_SpatialReference(ISpatialReference** reference) override {
        const auto system = create<IImageCoordinateSystem>(CLSID_ImageCoordinateSystem);
        check(system->Define(create<IGeodataXform>(CLSID_PolynomialXform).get(), makeEnvelope(0, 0, 1000.4, 800.6).get(),
                             makePnt(1, 1).get()));
        return queryTo(system, reference);
    }
    HRESULT put_Enabled(VARIANT_BOOL) override { return E_NOTIMPL; }
    HRESULT Reset() override { return E_NOTIMPL; }
    HRESULT get_RasterDataset(IRasterDataset**) override { return E_NOTIMPL; }
    HRESULT putref_Raster(IRaster*) override { return E_NOTIMPL; }
    HRESULT GetTopAngle(IEnvelope*, double*) override { return E_NOTIMPL; }
};

}

TEST(RawImage, TakesWholeCellsFromTheUpperLeft) {
    const auto source = makeRaster({.cellHeight = 0.5});
    // Kept for two comparisons: with the result for a plain image, and with the source after all
    // conversions.
    const std::string before = gridOf(source.get());
    ComPtr<IRaster> raw;
    ASSERT_EQ(Convert2RawImageRaster(source.get(), &raw), S_OK);
    EXPECT_EQ(gridOf(raw.get()), before);  // a plain image has no image space of its own
    const auto scan = makeDataset();
    placeOnMap(scan.get(), 8, 5);
    ASSERT_EQ(Convert2RawImageRaster(fullRaster(scan.get()).get(), &raw), S_OK);
    // Each value is 10 * row + column, so a flipped, turned or resampled result would show.
    EXPECT_EQ(pixels(raw.get()), "0 1 2 3 / 10 11 12 13 / 20 21 22 23");

    // Replaces the helper until the end of the test. The conversions above need the regular one,
    // so this must come after them.
    const RegisterClass<UnevenImage> registration(CLSID_ImageCoordinateSystemHelper);
    ASSERT_EQ(Convert2RawImageRaster(source.get(), &raw), S_OK);
    // 1000.4 columns round to 1000 and 800.6 rows to 801. The upper left corner (0, 800.6) stays
    // fixed, so the right edge moves to 1000 and the lower edge to 800.6 - 801 = -0.4.
    EXPECT_EQ(gridOf(raw.get()), "1000 x 801: 0 -0.4 1000 800.6");
    EXPECT_EQ(gridOf(source.get()), before);
    EXPECT_EQ(Convert2RawImageRaster(nullptr, &raw), E_FAIL);
}

TEST(RawImage, FindsTheFileBelowFunctions) {
    const TemporaryFolder folder;
    // The identity function leaves pixels as they are, so the raster found below it can be
    // compared with the file itself.
    const auto function = [](const ComPtr<IRasterDataset>& input) {
        ComPtr<IFunctionRasterDataset> dataset;
        check(CreateFunctionDataset(CLSID_IdentityFunction, makeArguments({{L"Raster", Variant(input)}}).get(), nullptr, &dataset));
        return dataset;
    };
    const auto file = makeFile(folder.path() / "a.tif");
    ComPtr<IRaster> full;
    ComPtr<IUnknown> reader;
    ASSERT_EQ(Convert2ImageReaderRaster(function(file).get(), &full, &reader), S_OK);
    EXPECT_TRUE(query<IRasterDataset3>(reader));
    EXPECT_EQ(pixels(full.get()), pixels(file.get()));
    // One source is a function without a file below it, the other a file without a function.
    // `reader` still refers to the first result here, so the check also shows that it does not
    // survive the call.
    for (const auto& source : {need<IUnknown>(function(makeDataset())), need<IUnknown>(file)}) {
        EXPECT_EQ(Convert2ImageReaderRaster(source.get(), &full, &reader), S_OK);
        EXPECT_FALSE(reader);
    }
    EXPECT_EQ(Convert2ImageReaderRaster(nullptr, &full, &reader), E_FAIL);
}

TEST(RawImage, ScalesIntegersWithoutLimits) {
    const uint8_t bytes[]{0, 128, 255};
    const int16_t shorts[]{500, -1000, 1000};
    uint16_t words[3]{7, 7, 7};
    uint8_t small[3]{7, 7, 7};
    // 255 maps to 65535, a factor of 257, so 128 becomes 32896.
    ASSERT_EQ(LinearScalingToWORD(bytes, words, rstPixelU8, 3, 255, 0), S_OK);
    EXPECT_EQ(std::vector<int>(words, words + 3), (std::vector{0, 32896, 65535}));
    // 500 becomes 127.5, which rounds up to 128. -1000 lies below the minimum and becomes -255;
    // with the half for rounding added and the fraction cut off it is -254, stored as 2 modulo
    // 256.
    ASSERT_EQ(LinearScalingToBYTE(shorts, small, rstPixelS16, 3, 1000, 0), S_OK);
    EXPECT_EQ(std::vector<int>(small, small + 3), (std::vector{128, 2, 255}));  // -254.5 wraps
    EXPECT_EQ(LinearScalingToBYTE(shorts, small, rstPixelS16, 3, 5, 5), E_FAIL);
    // Three 32-bit values would take 12 bytes but `shorts` has 6, so the type must be refused
    // before a pixel is read.
    EXPECT_EQ(LinearScalingToBYTE(shorts, small, rstPixelF32, 3, 5, 0), E_FAIL);
    EXPECT_EQ(small[0], 128);
}

TEST(RawImage, WritesChips) {
    const TemporaryFolder folder;
    const std::wstring path = (folder.path() / "chip.tif").wstring();
    // 300 does not fit into 8 bits and is expected as 255 in the files, so values are clamped
    // here, unlike in the scaling functions.
    const uint32_t values[]{0, 1, 2, 300, 4, 5, 6, 7, 8};
    EXPECT_FALSE(WriteRawBlock2RasterFile(path.c_str(), values, 2, 3, rstPixelU8));
    EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
    // The old file is larger than the chip, so any remains of it would show in the size.
    makeFile(folder.path() / "chip.tif", {.columns = 50, .rows = 40});  // is replaced
    ASSERT_TRUE(WriteRawBlock2RasterFile(path.c_str(), values, 3, 3, rstPixelU8));
    for (const char* name : {"chip.tif", "chip_Fidu.tif"}) {
        const auto written = fullRaster(openDataset(folder.path() / name).get());
        EXPECT_EQ(pixels(written.get()), "0 1 2 / 255 4 5 / 6 7 8") << name;
        // Pixel centres run from 0 to 2, and the extent reaches half a cell further on each side.
        EXPECT_EQ(gridOf(written.get()), "3 x 3: -0.5 -0.5 2.5 2.5") << name;
    }
}

// A failure leaves the old file alone.
TEST(RawImage, KeepsTheOldFileWhenSavingFails) {
    const TemporaryFolder folder;
    // One row instead of three, so the old content cannot be mistaken for that of the block.
    makeFile(folder.path() / "chip.tif", {.columns = 3, .rows = 1});
    const auto block = makeBlock(1, 3, 3, rstPixelU8);
    // The extent of NaN makes saving fail.
    EXPECT_FALSE(SaveToRasterTiffFile(block.get(), makeEnvelope(NAN, NAN, NAN, NAN).get(), (folder.path() / "chip.tif").wstring().c_str()));
    EXPECT_EQ(pixels(openDataset(folder.path() / "chip.tif").get()), "0 1 2");
}

}
