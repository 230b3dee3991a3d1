// What a raster shows of a dataset: on its own grid, in its own type, with its own NoData value.
#include <cmath>
#include <numeric>
#include <gmock/gmock.h>
#include "Modules/testing/testing.h"

// Builds small datasets with chosen pixel values, looks at them through a raster and compares the
// result with a line of text. In that text "/" parts the rows, "|" parts the bands and "." is a
// masked pixel. Where a test gives no values, a pixel holds its column plus 10 times its row plus
// 100 times its band, so a wrong place shows at once. Most tests change the grid, pixel type,
// NoData value or resampling method of the raster and read again. Others write through it and
// check the dataset underneath.
inline namespace tessarin {

using namespace testing_support;

namespace {

// Sets the grid of a raster: extent, columns and rows.
void putGrid(IRaster* raster, double xmin, double ymin, double xmax, double ymax, int32_t columns, int32_t rows) {
    // The cell size follows from the three calls together: an extent 4 wide with 2 columns gives
    // cells of 2. A failed ASSERT leaves this helper alone, and the calling test goes on.
    const auto props = query<IRasterProps>(raster);
    ASSERT_EQ(props->put_Extent(makeEnvelope(xmin, ymin, xmax, ymax).get()), S_OK);
    ASSERT_EQ(props->put_Width(columns), S_OK);
    ASSERT_EQ(props->put_Height(rows), S_OK);
}

}

TEST(StoredRasterDataset, FillsWhatLiesOutsideWithNoData) {
    // The fifth pixel holds 255, which is also the NoData value, so it shows as missing between 4
    // and 6.
    const auto raster = makeRaster({.columns = 3, .rows = 2, .values = {1, 2, 3, 4, 255, 6}, .noData = 255});
    // Starts one cell left of and above the raster and ends one cell beyond it, hence the ring of
    // missing pixels.
    EXPECT_EQ(pixels(raster.get(), -1, -1, 5, 4), ". . . . . / . 1 2 3 . / . 4 . 6 . / . . . . .");
    const auto block = makeBlock(1, 2, 1, rstPixelU8, {7, 7});  // blocks are reused: nothing of the last read stays
    ASSERT_EQ(raster->Read(makePnt(10, 10).get(), block.get()), S_OK);
    EXPECT_EQ(pixelsOfBlock(block.get()), ". .");
    // The value under the mask matters too: it is the NoData value, neither the 7 from before nor
    // a zero.
    EXPECT_EQ(planeOf(block.get(), 0).as<uint8_t>()[0], 255);
}

TEST(StoredRasterDataset, TakesBandsInAnyOrderAndTwice) {
    const auto dataset = makeDataset({.columns = 2, .rows = 1, .bands = 3});
    ComPtr<IRaster> raster;
    ASSERT_EQ(query<IRasterDataset2>(dataset)->CreateRaster(&raster), S_OK);
    const auto from = query<IRasterBandCollection>(dataset), to = query<IRasterBandCollection>(raster);
    // Band 2 begins with 200 and band 0 with 0, so the values tell which band each plane came
    // from. Taking band 2 twice must give two full planes.
    for (const int32_t index : {2, 0, 2}) {
        ComPtr<IRasterBand> band;
        ASSERT_EQ(from->Item(index, &band), S_OK);
        ASSERT_EQ(to->AppendBand(band.get()), S_OK);
    }
    EXPECT_EQ(pixels(raster.get()), "200 201 | 0 1 | 200 201");
}

TEST(StoredRasterDataset, ConvertsToThePixelTypeOfTheRaster) {
    // One value for each case of the conversion to U8: -1 is held at 0, 0.4 goes down to 0, 2.5
    // goes up to 3, 300 is held at 255, and NaN becomes a masked pixel.
    const auto raster = makeRaster({.columns = 5, .rows = 1, .type = rstPixelF32, .values = {-1, 0.4, 2.5, 300, NAN}});
    const auto props = query<IRasterProps>(raster);
    ASSERT_EQ(props->put_PixelType(rstPixelU8), S_OK);
    EXPECT_EQ(pixels(raster.get()), "0 0 3 255 .");
    ASSERT_EQ(props->put_PixelType(rstPixelF64), S_OK);
    // The 300 that was cut to 255 is back, so each read has to convert from the stored pixels and
    // not from an earlier result.
    EXPECT_THAT(readPixels(raster.get())[3], 300);
}

TEST(StoredRasterDataset, ANoDataValuePutOnTheRasterCounts) {
    const auto dataset = makeDataset({.columns = 4, .rows = 1, .type = rstPixelS16, .values = {1, 5, NAN, 4}, .noData = -9999});
    const auto raster = fullRaster(dataset.get());
    // Both NoData values apply at once: 5 is masked by the raster's own value, the third pixel by
    // the dataset's.
    ASSERT_EQ(query<IRasterProps>(raster)->put_NoDataValue(Variant(5)), S_OK);
    EXPECT_EQ(pixels(raster.get()), "1 . . 4");
    EXPECT_EQ(pixels(dataset.get()), "1 5 . 4");  // the dataset itself is unchanged
}

TEST(StoredRasterDataset, ShowsAnyWindowAtAnyCellSize) {
    // The tens digit is the row and the units digit the column, with row 0 at the top, so that 23
    // stands for row 2, column 3.
    const auto value = [](int32_t column, int32_t row, int32_t) { return column + 10.0 * row; };
    const RasterSpec spec{.columns = 8, .rows = 8, .cellSize = 2, .value = value};  // 0 to 16 in both directions
    struct Case { double xmin, ymin, xmax, ymax; int32_t columns, rows; rstResamplingTypes method; const char* expected; };
    // In the first case x = 4 is column 4 / 2 = 2 and y = 14 is row (16 - 14) / 2 = 1, which gives
    // 12 at the upper left. With cells of 4, the first cell covers the pixels 0, 1, 10 and 11:
    // nearest takes 11, the average 5.5 becomes 6, and minimum and maximum are 0 and 11.
    for (const Case& test : {
             Case{4, 10, 8, 14, 2, 2, rstResampleNearest, "12 13 / 22 23"},                    // a window on native cells
             Case{-2, 14, 4, 18, 3, 2, rstResampleNearest, ". . . / . 0 1"},                   // over the corner
             Case{0, 8, 8, 16, 2, 2, rstResampleNearest, "11 13 / 31 33"},                     // cells twice as large
             Case{0, 14, 4, 16, 4, 2, rstResampleNearest, "0 0 1 1 / 0 0 1 1"},                // cells half as large
             Case{0, 8, 8, 16, 2, 2, rstResampleAverage, "6 8 / 26 28"},                       // 5.5 rounds up
             Case{0, 8, 8, 16, 2, 2, rstResampleMinimum, "0 2 / 20 22"},
             Case{0, 8, 8, 16, 2, 2, rstResampleMaximum, "11 13 / 31 33"},
             Case{1, 11, 5, 15, 2, 2, rstResampleBilinear, "6 7 / 16 17"},                     // between four pixels: 5.5, 6.5, …
             Case{0, 12, 4, 16, 2, 2, rstResampleCubic, "0 1 / 10 11"},
         }) {
        // A new raster for every case, because the method and the grid stay on a raster once they
        // are put.
        const auto raster = makeRaster(spec);
        ASSERT_EQ(raster->put_ResampleMethod(test.method), S_OK);
        putGrid(raster.get(), test.xmin, test.ymin, test.xmax, test.ymax, test.columns, test.rows);
        EXPECT_EQ(pixels(raster.get()), test.expected) << "method " << test.method << ", from " << test.xmin;
    }
}

// A cell between two pixels takes the same one of them, whatever its position.
TEST(StoredRasterDataset, AveragesAlikeHalfAPixelAside) {
    // The dataset has one column more than the raster, so that the shifted grid still lies inside
    // it. Cell i is centred on x = i + 1, the edge between pixels i and i + 1, and pixel i is
    // expected. Over 300 cells, a position that drifts by rounding would tip some of them to the
    // other neighbour.
    constexpr int32_t columns = 300;
    const auto raster = makeRaster({.columns = columns + 1, .rows = 1, .type = rstPixelS16});
    raster->put_ResampleMethod(rstResampleAverage);
    putGrid(raster.get(), 0.5, 0, columns + 0.5, 1, columns, 1);
    std::vector<double> expected(columns);
    std::iota(expected.begin(), expected.end(), 0);
    EXPECT_EQ(readPixels(raster.get()), expected);
}

TEST(StoredRasterDataset, PyramidsInMemoryMixOnlyValidPixels) {
    const auto dataset = makeDataset({.columns = 9, .rows = 1, .type = rstPixelF32, .values = {9, 9, 9, 9, 4, 5, 6, 7, 9}, .noData = 9});
    // Reads level 2 itself, past the choice of level that an ordinary read through a raster makes.
    const auto farView = [&] {
        const auto block = makeBlock(1, 3, 1, rstPixelF32);
        check(query<IRasterDataset3>(dataset)->ReadPyramidBlock(makePnt(0, 0).get(), 2, fullRaster(dataset.get()).get(), block.get()));
        return pixelsOfBlock(block.get());
    };
    ASSERT_EQ(query<IRasterPyramid3>(dataset)->BuildPyramid(2, rstResampleAverage), S_OK);
    // The last cell mixes the pixels 5, 6 and 7, 9. While 9 is NoData, 7 stands alone: (5.5 + 7) /
    // 2 = 6.25.
    EXPECT_EQ(farView(), ". 4 6.25");
    // Without a NoData value the 9 counts, and the last cell becomes (5.5 + 8) / 2 = 6.75. The
    // pyramid is not built again by the test, so the refresh has to be enough for the level to
    // follow.
    ASSERT_EQ(query<IRasterProps>(bandOf(dataset))->put_NoDataValue(Variant()), S_OK);
    ASSERT_EQ(query<IRasterDataset3>(dataset)->RefreshRasterBlocks(), S_OK);
    EXPECT_EQ(farView(), "9 4 6.75");
}

TEST(StoredRasterDataset, NoDataNeverBleedsIntoInterpolatedPixels) {
    const auto raster = makeRaster({.columns = 4, .rows = 1, .type = rstPixelF32, .values = {10, NAN, 20, 30}, .noData = -9999});
    raster->put_ResampleMethod(rstResampleBilinear);
    // Eight cells of 0.5 over four pixels. The sixth is centred at 2.75, a quarter of the way from
    // the centre of 20 to that of 30, hence 22.5; the seventh, at 3.25, gives 27.5.
    putGrid(raster.get(), 0, 0, 4, 1, 8, 1);
    // The outermost values hold up to the edge, and beside the missing pixel.
    EXPECT_EQ(pixels(raster.get()), "10 10 . . 20 22.5 27.5 30");
}

TEST(StoredRasterDataset, WritesWhereTheRasterStands) {
    const auto dataset = makeDataset({.columns = 4, .rows = 3});
    const auto raster = fullRaster(dataset.get());
    putGrid(raster.get(), 1, 0, 5, 2, 4, 2);  // from column 1, row 1, one column too far
    const auto edit = query<IRasterEdit>(raster);
    // The block lands on columns 1 to 4 of row 1. Its masked pixel makes the 12 there invalid
    // instead of leaving it alone, and 94 falls beyond the last column and is dropped.
    ASSERT_EQ(edit->Write(makePnt(0, 0).get(), makeBlock(1, 4, 1, rstPixelU8, {91, NAN, 93, 94}).get()), S_OK);
    EXPECT_EQ(pixels(dataset.get()), "0 1 2 3 / 10 91 . 93 / 20 21 22 23");
    // Cell 2, 1 of the raster is column 3, row 2 of the dataset, which held 23.
    ASSERT_EQ(edit->Erase(makePnt(2, 1).get(), makeBlock(1, 1, 1, rstPixelU8).get()), S_OK);
    EXPECT_EQ(pixels(dataset.get()), "0 1 2 3 / 10 91 . 93 / 20 21 22 .");
    putGrid(raster.get(), 0.5, 0, 4.5, 2, 4, 2);  // between the cells
    EXPECT_EQ(edit->Write(makePnt(0, 0).get(), makeBlock(1, 1, 1, rstPixelU8).get()), E_INVALIDARG);

    const auto other = query<IRaster2>(fullRaster(dataset.get()));
    Variant value;
    // Reads once before the pixels change, so that a value the raster may have kept would show up
    // below.
    ASSERT_EQ(other->GetPixelValue(0, 0, 0, value.Out()), S_OK);
    writePixels(dataset.get(), {.columns = 1, .rows = 1, .values = {9}});
    ASSERT_EQ(query<IRasterDataset3>(dataset)->RefreshRasterBlocks(), S_OK);
    ASSERT_EQ(other->GetPixelValue(0, 0, 0, value.Out()), S_OK);
    EXPECT_EQ(double(value), 9);
}

// Places beyond every map lie that far away.
TEST(StoredRasterDataset, BlocksFarOutsideShowAndChangeNothing) {
    const auto dataset = makeDataset();
    const auto raster = fullRaster(dataset.get());
    const auto band = query<IRawPixels>(bandOf(dataset));
    const auto edit = query<IRasterEdit>(raster);
    const auto edits = query<ITransactionalRasterEdit>(raster);
    const std::string before = pixels(dataset.get());
    // Writes, erases and reads a block of 2 x 2 at a place off the dataset. All calls succeed, the
    // block comes back masked, and the dataset keeps its pixels.
    const auto writeAll = [&](double x, double y) {
        const auto block = makeBlock(1, 2, 2, rstPixelU8, {91, 92, 93, 94}), seen = makeBlock(1, 2, 2, rstPixelU8, {7, 7, 7, 7});
        const auto corner = makePnt(x, y);
        EXPECT_EQ(band->Write(corner.get(), block.get()), S_OK);
        EXPECT_EQ(edit->Write(corner.get(), block.get()), S_OK);
        EXPECT_EQ(edit->Erase(corner.get(), block.get()), S_OK);
        EXPECT_EQ(band->Read(corner.get(), seen.get()), S_OK);
        EXPECT_EQ(pixelsOfBlock(seen.get()), ". . / . .");
        EXPECT_EQ(pixels(dataset.get()), before) << x << ' ' << y;
    };
    // None of these may reach a plain cast: turning NaN or 1e10 into an int32_t is undefined. At
    // the limits of int32_t, adding the block's size or changing the sign would overflow.
    for (const double away : {double(NAN), -1e10, double(INT32_MIN), double(INT32_MAX), 1e10}) {
        writeAll(away, 0);
        writeAll(0, away);
        // The same must hold while edits are in a transaction, so the third call runs inside one.
        ASSERT_EQ(edits->Enable(1), S_OK);
        ASSERT_EQ(edits->Begin(), S_OK);
        writeAll(away, away);
        ASSERT_EQ(edits->Disable(), S_OK);
    }
    const auto blocks = query<IRawBlocks>(raster);
    // INT32_MIN times the width of a block does not fit into 32 bits either.
    ASSERT_EQ(blocks->WriteBlock(INT32_MIN, 0, 0, makeBlock(1, 2, 2, rstPixelU8, {91, 92, 93, 94}).get()), S_OK);
    EXPECT_EQ(pixels(dataset.get()), before);
}

TEST(StoredRasterDataset, AnswersWhatADatasetShould) {
    const auto dataset = makeDataset();
    const auto raster = fullRaster(dataset.get());
    // Callers tell the kinds of objects apart by asking for interfaces, so the refusals matter as
    // much as the answers.
    EXPECT_FALSE(query<IRaster>(dataset));
    EXPECT_FALSE(query<IGdalDataset>(dataset));
    EXPECT_FALSE(query<ITemporaryDataset>(dataset));
    EXPECT_TRUE(query<INativeRasterDataset>(dataset));
    EXPECT_FALSE(query<IRasterDataset>(raster));
    EXPECT_FALSE(query<IRasterBand>(raster));
    ComPtr<IRasterBand> first, again;
    ComPtr<IRasterDataset> owner;
    ASSERT_EQ(query<IRasterBandCollection>(raster)->Item(0, &first), S_OK);
    ASSERT_EQ(first->get_RasterDataset(&owner), S_OK);
    // Compares identity: the way from raster to band to dataset has to end at the very object it
    // began with.
    EXPECT_TRUE(sameObject(owner.get(), dataset.get()));
    EXPECT_TRUE(query<IRasterTransaction2>(first));
    EXPECT_TRUE(query<IRasterBandEdit>(first));
}

TEST(StoredRasterDataset, LivesAsLongAsItsRasters) {
    ComPtr<IRaster> raster;
    {
        const auto dataset = makeDataset({.columns = 2, .rows = 1});
        // After this block the raster is the only one left here that can keep the dataset alive.
        raster = fullRaster(dataset.get());
    }
    EXPECT_EQ(pixels(raster.get()), "0 1");
}

TEST(StoredRasterDataset, KeepsKeyPropertiesOfDatasetAndBands) {
    const auto dataset = makeDataset({.bands = 2});
    const auto properties = query<IRasterKeyProperties>(dataset);
    Variant value;
    ASSERT_EQ(properties->SetProperty(L"Unit"_bstr, Variant(L"Amplitude")), S_OK);
    // Set as "Unit" and asked for as "unit": the case of a name does not count.
    ASSERT_EQ(properties->GetProperty(L"unit"_bstr, value.Out()), S_OK);
    EXPECT_EQ(value.Text(), L"Amplitude");
    ASSERT_EQ(properties->SetBandProperty(L"BandName"_bstr, 1, Variant(L"VV")), S_OK);
    ASSERT_EQ(properties->SetBandProperty(L"WavelengthMin"_bstr, 1, Variant(450.5)), S_OK);
    // A property belongs to one band; for another one it is absent, which is S_FALSE and no error.
    EXPECT_EQ(properties->GetBandProperty(L"WavelengthMin"_bstr, 0, value.Out()), S_FALSE);
    ASSERT_EQ(properties->GetBandProperty(L"WavelengthMin"_bstr, 1, value.Out()), S_OK);
    EXPECT_EQ(double(value), 450.5);
    int32_t index = -1;
    EXPECT_EQ(query<IRasterBandCollection>(dataset)->get_BandIndex(L"VV"_bstr, &index), S_OK);  // the band has this name
    EXPECT_EQ(index, 1);
}

}
