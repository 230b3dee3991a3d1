/*
 * Tests the tile cache of EditVRK against a raster in memory that poses as part of a VRK dataset.
 * EditedRaster notes the x of each corner it is asked to write, so the tests can tell which tiles
 * were written, when and in what order. The pixels are then read through the editor, which
 * includes cached edits, or from the raster itself, which shows only what was written.
 */
#include <gtest/gtest.h>
#include "Modules/testing/testing.h"
#include "raster/BasicRaster.h"
#include "storage/vrk/EditVRK.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

struct TiledDataset : ComObject<TiledDataset, PartialDataset, IDatasetTiling> {
    // The capital extension also checks that its case is ignored.
    String name = L"/data/a.VRK";
    HRESULT GetTilingOrigin(double* x, double* y) override { *x = *y = 0; return S_OK; }
    HRESULT get_CompleteName(BSTR* result) override { return answer(name, result); }
};

// Records where it was written.
struct EditedRaster : ComObject<EditedRaster, BasicRaster> {
    ComPtr<IRasterDataset> pixels;
    ComPtr<TiledDataset> dataset = makeObject<TiledDataset>();
    std::string written;
    HRESULT failure = S_OK;

    explicit EditedRaster(const RasterSpec& spec) : pixels(makeDataset(spec)) { AppendBands(query<IRasterBandCollection>(pixels).get()); }
    HRESULT GetClassID(GUID*) override { return E_NOTIMPL; }
    // The editor sees the tiled dataset, while the bands come from the one in pixels.
    HRESULT get_RasterDataset(IRasterDataset** result) override { return answer(ComPtr<IRasterDataset>(dataset), result); }
    HRESULT Write(IPnt* corner, IPixelBlock* block) override {
        // A refused write is not noted, so written lists successful writes only.
        if (FAILED(failure)) return failure;
        double x = 0, y = 0;
        corner->QueryCoords(&x, &y);
        written += std::to_string(int(x)) + " ";
        return BasicRaster::Write(corner, block);
    }
};

// The pointer returned holds no reference; it is valid as long as the caller keeps its ComPtr, as
// the editor requires.
IRaster* rasterOf(const ComPtr<EditedRaster>& raster) { return static_cast<IRaster*>(query<IRaster>(raster).get()); }
HRESULT write(EditVRK& editor, double x, double value, rstPixelType type = rstPixelU8) {
    return editor.Write(makePnt(x, 0).get(), makeBlock(1, 1, 1, type, {value}).get());
}
std::string read(EditVRK& editor, double x, int32_t width, rstPixelType type = rstPixelU8) {
    // The block starts with 99 everywhere, so a pixel that Read left alone would show.
    const auto block = makeBlock(1, width, 1, type, std::vector<double>(size_t(width), 99));
    check(editor.Read(makePnt(x, 0).get(), block.get()));
    return pixelsOfBlock(block.get());
}

}

// The grid begins 100.4 or 100.5 cells left of the raster.
TEST(EditVRK, TilesLieOnTheDatasetsGrid) {
    const struct {
        double left, column;
        const char* tile;
    } cases[] = {{100.4, 411, "-100 "}, {100.4, 412, "412 "}, {100.5, 410, "-101 "}, {100.5, 411, "411 "}};
    // An offset of 100.4 rounds to 100, so tile 0 covers raster columns -100 to 411 and the next
    // begins at 412. 100.5 rounds to 101, and both borders move one column to the left.
    for (const auto& [left, column, tile] : cases) {
        const auto raster = makeObject<EditedRaster>(
            RasterSpec{.columns = 600, .rows = 1, .left = left, .bottom = -1, .value = [](int32_t, int32_t, int32_t) { return 1; }});
        EditVRK editor;
        ASSERT_EQ(editor.Init(rasterOf(raster), 512, 512), S_OK);
        EXPECT_EQ(write(editor, column, 7), S_OK);
        EXPECT_EQ(raster->written, "");
        // Of the three pixels, some lie in the cached tile and some in a neighbour that is not
        // cached, so the result is put together from both.
        EXPECT_EQ(read(editor, column - 1, 3), "1 7 1");
        EXPECT_EQ(editor.Flush(), S_OK);
        EXPECT_EQ(raster->written, tile);
        EXPECT_EQ(pixels(rasterOf(raster), int32_t(column) - 1, 0, 3, 1), "1 7 1");
    }
}

TEST(EditVRK, KeepsEightTiles) {
    const auto raster = makeObject<EditedRaster>(RasterSpec{.columns = 18, .rows = 1, .bottom = -1});
    EditVRK editor;
    ASSERT_EQ(editor.Init(rasterOf(raster), 2, 1), S_OK);
    // Sixteen pixels in tiles of 2 fill exactly eight slots, and the second pixel of each tile
    // finds it cached.
    for (int32_t x = 0; x < 16; ++x) ASSERT_EQ(write(editor, x, 50 + x), S_OK);
    EXPECT_EQ(raster->written, "");
    ASSERT_EQ(write(editor, 16, 66), S_OK);
    // The ninth tile takes the first slot, so the tile with its corner at 0 is written.
    EXPECT_EQ(raster->written, "0 ");
    // Columns -1 and 18 lie outside the raster and are invalid, and 17 is the raster's own value
    // beside the new 66.
    EXPECT_EQ(read(editor, -1, 20), ". 50 51 52 53 54 55 56 57 58 59 60 61 62 63 64 65 66 17 .");
    raster->failure = E_PENDING;
    // Init flushes first and has to fail with the raster's error while the tile width stays 2.
    EXPECT_EQ(editor.Init(rasterOf(raster), 4, 1), E_PENDING) << "edited tiles would be lost";
    raster->failure = S_OK;
    EXPECT_EQ(editor.Flush(), S_OK);
    // The tile at 16 took the first slot, so it is written before those at 2 to 14. Corners in
    // steps of 2 show that the failed Init changed nothing.
    EXPECT_EQ(raster->written, "0 16 2 4 6 8 10 12 14 ");
}

// A U8 block goes into an F32 raster. A tile of the block's type could not hold the neighbour
// 1000.5, and the tile of 4 by 4 reaches beyond the 3 by 1 raster.
TEST(EditVRK, NarrowBlocksLeaveTheirNeighboursAlone) {
    const auto raster = makeObject<EditedRaster>(
        RasterSpec{.columns = 3, .rows = 1, .type = rstPixelF32, .values = {1000.5, 2, NAN}, .noData = -1, .bottom = -1});
    {
        EditVRK editor;
        ASSERT_EQ(editor.Init(rasterOf(raster), 4, 4), S_OK);
        ASSERT_EQ(write(editor, 1, 7), S_OK);
        EXPECT_EQ(read(editor, 1, 2), "7 .");
        // The tile is cached with one plane, so a block with two can't be merged into it.
        EXPECT_EQ(editor.Write(makePnt(0, 0).get(), makeBlock(2, 1, 1, rstPixelF32, {1, 1}).get()), E_FAIL) << "other planes";
    }
    // The editor has been destroyed by now, and its destructor has written the tile.
    EXPECT_EQ(pixels(rasterOf(raster)), "1000.5 7 .");
}

TEST(EditVRK, WritesOtherDatasetsDirectly) {
    const auto raster = makeObject<EditedRaster>(RasterSpec{.columns = 3, .rows = 1});
    raster->dataset->name = L"/data/a.tif";
    EditVRK editor;
    // Without a raster there is nothing to flush, which counts as success, while the write below
    // fails.
    EXPECT_EQ(editor.Flush(), S_OK);
    EXPECT_EQ(write(editor, 1, 7), E_FAIL);
    EXPECT_EQ(editor.Init(rasterOf(raster), 0, 4), E_INVALIDARG);
    ASSERT_EQ(editor.Init(rasterOf(raster), 4, 4), S_OK);
    ASSERT_EQ(write(editor, 1, 7), S_OK);
    // The write arrives at once and at the pixel's own position; a tile would begin at 0.
    EXPECT_EQ(raster->written, "1 ");
    EXPECT_EQ(read(editor, 0, 3), "0 7 2");
    // Pixels of less than a byte are refused by Read for directly edited rasters as well.
    EXPECT_EQ(editor.Read(makePnt(0, 0).get(), makeBlock(1, 1, 1, rstPixelU4).get()), E_NOTIMPL);
}

}
