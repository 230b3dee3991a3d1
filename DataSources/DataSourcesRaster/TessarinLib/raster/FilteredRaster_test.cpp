/*
 * Tests how a raster converts coordinates, runs its pixel filter and caches single pixel values.
 * The rasters come from the testing helpers; unless a test supplies values, a pixel holds 10 * row
 * + column, so an expected value tells where it was read. Where the number or extent of reads
 * matters, WatchedRaster logs what reaches ReadBasic, the step below filter and cache. MeanFilter
 * and a filter local to one test change pixels in ways that can be worked out by hand.
 */
#include <gmock/gmock.h>
#include "Modules/testing/testing.h"
#include "raster/raster.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

// Records the reads of its bands, and makes them fail on request.
class WatchedRaster : public ComObject<WatchedRaster, BasicRaster> {
public:
    explicit WatchedRaster(const RasterSpec& spec) { AppendBands(query<IRasterBandCollection>(makeDataset(spec)).get()); }
    HRESULT GetClassID(GUID*) override { return E_NOTIMPL; }
    HRESULT ReadBasic(IPnt* topLeft, IPixelBlock* block) override {
        double x = 0, y = 0;
        int32_t width = 0, height = 0;
        topLeft->QueryCoords(&x, &y);
        block->get_Width(&width);
        block->get_Height(&height);
        // The read is logged before a requested failure is returned, so failed reads count as
        // well.
        reads.push_back({x, y, double(width), double(height)});
        return failure ? failure : BasicRaster::ReadBasic(topLeft, block);
    }
    std::vector<std::vector<double>> reads;  // column, row, width, height
    HRESULT failure = S_OK;
};

// Mean over a 3 × 3 kernel. Pixels at the border of the block are unchanged.
class MeanFilter : public ComObject<MeanFilter, IPixelFilter, IPixelFilterBypass> {
public:
    HRESULT GetSize(int32_t* columns, int32_t* rows) override { *columns = *rows = 3; return S_OK; }
    HRESULT GetCenterPosition(int32_t* column, int32_t* row) override { *column = *row = 1; return S_OK; }
    HRESULT get_IsBypassed(int32_t* value) override { *value = bypassed; return S_OK; }
    HRESULT Filter(IPixelBlock* block) override {
        const PixelPlane plane = planeOf(block, 0);
        // The means are written into the same plane, so they must be computed from a copy;
        // otherwise a pixel would average neighbours that are already means.
        const std::vector<float> old(plane.as<float>(), plane.as<float>() + plane.count());
        for (int32_t y = 1; y < plane.height - 1; ++y)
            for (int32_t x = 1; x < plane.width - 1; ++x) {
                float sum = 0;
                // i runs through the kernel row by row: i / 3 - 1 is the row offset and i % 3 - 1
                // the column offset, so i = 5 is the pixel to the right of the centre.
                for (int32_t i = 0; i < 9; ++i) sum += old[size_t(y + i / 3 - 1) * plane.width + x + i % 3 - 1];
                plane.as<float>()[size_t(y) * plane.width + x] = sum / 9;
            }
        return S_OK;
    }
    int32_t bypassed = 0;
};

// With these values the mean over the kernel equals its centre, as (2 + 3 + 4) / 3 = 3, so
// filtered pixels are easy to predict.
double byColumn(int32_t column, int32_t, int32_t) { return column; }

}

TEST(FilteredRaster, ConvertsBetweenMapAndPixels) {
    // Map y grows upwards while rows count downwards from y = 50. So y = 0.5 is (50 - 0.5) / 10 =
    // 4.95, which is row 4, and x = -5 is column -0.5, which MapToPixel rounds down to -1 and
    // ToPixelColumn truncates to 0.
    const auto raster = query<IRaster2>(makeRaster({.columns = 10, .rows = 5, .cellSize = 10}));  // (0, 0) to (100, 50)
    const struct { double x, y; int32_t column, row, toColumn, toRow; } cases[] = {
        {50, 50, 4, 0, 5, 0},      // between two cells: the one towards the origin
        {0, 50, 0, 0, 0, 0},       // unless there is none
        {-5, 55, -1, -1, 0, 0},    // the single-axis forms truncate
        {99.5, 0.5, 9, 4, 9, 4},
        {NAN, NAN, INT32_MIN, INT32_MIN, INT32_MIN, INT32_MIN},  // beyond every map: outside the raster, too
    };
    for (const auto& c : cases) {
        // No case expects 99, so an output that was not written shows up in the comparison.
        int32_t column = 99, row = 99, toColumn = 99, toRow = 99;
        ASSERT_EQ(raster->MapToPixel(c.x, c.y, &column, &row), S_OK);
        raster->ToPixelColumn(c.x, &toColumn);
        raster->ToPixelRow(c.y, &toRow);
        EXPECT_THAT((std::vector{column, row, toColumn, toRow}), testing::ElementsAre(c.column, c.row, c.toColumn, c.toRow))
            << c.x << ' ' << c.y;
    }
    double x = 0, y = 0;
    // The result is the centre of the cell: x = 0.5 * 10 and y = 50 - 4.5 * 10, both 5.
    raster->PixelToMap(0, 4, &x, &y);
    EXPECT_EQ(x, 5);
    EXPECT_EQ(y, 5);
}

TEST(FilteredRaster, GivesTheFilterItsNeighbours) {
    const auto raster = makeObject<WatchedRaster>(RasterSpec{.columns = 12, .rows = 12, .type = rstPixelF32, .value = byColumn});
    raster->putref_PixelFilter(makeObject<MeanFilter>().get());
    const auto block = makeBlock(1, 4, 2, rstPixelF32);
    ASSERT_EQ(raster->Read(makePnt(3, 3).get(), block.get()), S_OK);
    // A 3 × 3 kernel centred at (1, 1) needs one more pixel on every side, so the request for 4 ×
    // 2 pixels at (3, 3) becomes a read of 6 × 4 pixels at (2, 2).
    EXPECT_THAT(raster->reads, testing::ElementsAre(std::vector<double>{2, 2, 6, 4}));
    EXPECT_EQ(pixelsOfBlock(block.get()), "3 4 5 6 / 3 4 5 6");
}

// Bypassing must leave out the filter but not the read: the caller's block still has to arrive
// filled.
TEST(FilteredRaster, BypassedFilterStillDeliversPixels) {
    const auto raster = makeObject<WatchedRaster>(RasterSpec{.columns = 6, .rows = 6, .type = rstPixelF32});
    const auto filter = makeObject<MeanFilter>();
    filter->bypassed = 1;
    raster->putref_PixelFilter(filter.get());
    const auto block = makeBlock(1, 2, 2, rstPixelF32);
    ASSERT_EQ(raster->Read(makePnt(1, 1).get(), block.get()), S_OK);
    EXPECT_EQ(pixelsOfBlock(block.get()), "11 12 / 21 22");
}

TEST(FilteredRaster, MarksWhatTheFilterTurnedIntoNoData) {
    // The invalid pixel holds the NoData value, which the filter mixes into its neighbours: 5 comes out as 0 and as NaN.
    class Spoiler : public ComObject<Spoiler, IPixelFilter> {
        HRESULT GetSize(int32_t* columns, int32_t* rows) override { *columns = *rows = 1; return S_OK; }
        HRESULT GetCenterPosition(int32_t* column, int32_t* row) override { *column = *row = 0; return S_OK; }
        // Changes the values but not the mask, so the raster itself has to notice which pixels
        // have become invalid.
        HRESULT Filter(IPixelBlock* block) override {
            float* values = planeOf(block, 0).as<float>();
            values[0] = NAN;
            values[1] = -9999;
            return S_OK;
        }
    };
    const auto raster = makeRaster({.columns = 4, .rows = 1, .type = rstPixelF32, .noData = -9999});
    query<IPixelOperation>(raster)->putref_PixelFilter(makeObject<Spoiler>().get());
    // Dots are invalid pixels. Both NaN and the NoData value -9999 have to end up as such, while
    // the untouched 2 and 3 stay valid.
    EXPECT_EQ(pixels(raster.get()), ". . 2 3");
}

TEST(FilteredRaster, ReadsSinglePixelsInSmallBlocks) {
    const auto raster = makeObject<WatchedRaster>(RasterSpec{.columns = 12, .rows = 12});
    const auto valueAt = [&](int32_t column, int32_t row) {
        Variant value;
        // Stands for a failed call as well as for a value that is not a number; no pixel of this
        // raster is negative.
        return raster->GetPixelValue(0, column, row, value.Out()) == S_OK && value.IsNumeric() ? double(value) : -1;
    };
    EXPECT_EQ(valueAt(5, 5), 55);
    EXPECT_EQ(valueAt(6, 6), 66);
    // The block read for (5, 5) also covers (6, 6), so the second value comes from the cache. (7,
    // 5) lies outside that block and costs another read.
    EXPECT_EQ(raster->reads.size(), 1u);
    EXPECT_EQ(valueAt(7, 5), 57);
    EXPECT_EQ(raster->reads.size(), 2u);

    Variant value;
    // In cells of size 1, x from 1.5 to 5.5 touches columns 1 to 5. With 12 rows, y = 9.5 is row 2
    // and y = 4.5 is row 7, so 5 × 6 pixels from (1, 2) on are read.
    const auto window = makeEnvelope(1.5, 4.5, 5.5, 9.5);
    ASSERT_EQ(raster->Sample(0, 3, 4, window.get(), value.Out()), S_OK);
    EXPECT_EQ(double(value), 43);
    EXPECT_THAT(raster->reads.back(), testing::ElementsAre(1, 2, 5, 6));  // all that the window touches
    // (5, 7) is the last pixel of the sampled window, so the cache that Sample filled answers
    // without a read.
    EXPECT_EQ(valueAt(5, 7), 75);
    EXPECT_EQ(raster->reads.size(), 3u);
}

TEST(FilteredRaster, ForgetsPixelsOfAFailedRead) {
    const auto raster = makeObject<WatchedRaster>(RasterSpec{.columns = 4, .rows = 4});
    Variant value;
    raster->failure = E_ABORT;
    EXPECT_EQ(raster->GetPixelValue(0, 0, 0, value.Out()), E_ABORT);
    // Asking again must fail again: the first attempt must not leave a position behind that makes
    // the cache look filled.
    EXPECT_EQ(raster->GetPixelValue(0, 0, 0, value.Out()), E_ABORT);
    raster->failure = S_OK;
    ASSERT_EQ(raster->GetPixelValue(0, 1, 1, value.Out()), S_OK);
    raster->failure = E_ABORT;
    // The pixel lies outside the block cached around (1, 1), so a new read is tried, and its
    // failure must also discard the earlier block.
    EXPECT_EQ(raster->GetPixelValue(0, 3, 3, value.Out()), E_ABORT);
    raster->failure = S_OK;
    // The value has to be correct although the last read into the cache failed.
    ASSERT_EQ(raster->GetPixelValue(0, 1, 1, value.Out()), S_OK);
    EXPECT_EQ(double(value), 11);
}

TEST(FilteredRaster, GivesHeights) {
    const auto raster = makeRaster({.columns = 2, .rows = 1, .type = rstPixelF32, .values = {250, NAN}, .noData = -9999, .cellSize = 10});
    const auto elevation = query<IElevation>(raster);
    // The points lie in the first cell, in the second cell, which holds NaN, and beyond the
    // raster. Without a height the result is S_FALSE, not an error, and z still receives the
    // NoData value.
    const struct { double x; HRESULT result; double z; } cases[] = {{5, S_OK, 250}, {15, S_FALSE, -9999}, {500, S_FALSE, -9999}};
    for (const auto& c : cases) {
        double z = 0;
        EXPECT_EQ(elevation->GetZ(makePoint(c.x, 5).get(), &z), c.result) << c.x;
        EXPECT_EQ(z, c.z);
    }
}

}
