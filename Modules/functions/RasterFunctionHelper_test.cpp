/*
 * Runs the object behind CLSID_RasterFunctionHelper through its two interfaces. As a builder it is
 * given a dataset, a band or a raster, and the raster information that it then returns is compared
 * with known geometry. As a helper it is bound to an input and fills pixel blocks on grids that
 * the caller chooses. Expected pixels are written as text, with a dot where there is no data.
 */
#include <gmock/gmock.h>
#include "Modules/testing/testing.h"

inline namespace tessarin {

using namespace testing_support;

TEST(RasterInfoBuilder, DescribesDatasetsBandsAndRasters) {
    const auto dataset = makeDataset(
        {.columns = 4, .rows = 2, .bands = 2, .type = rstPixelS16, .noData = -1, .left = 10, .bottom = 20, .cellSize = 5, .wkid = 3857});
    const auto band = bandOf(dataset, 1);
    const auto window = fullRaster(dataset.get());
    // The dataset covers 10 to 30 by 20 to 30. This raster shows its upper left quarter with as
    // many pixels, so its cells are 10 / 4 = 2.5 wide and 5 / 2 = 2.5 high.
    query<IRasterProps>(window)->put_Extent(makeEnvelope(10, 25, 20, 30).get());
    query<IRasterProps>(window)->put_Width(4);
    query<IRasterProps>(window)->put_Height(2);

    ComPtr<IRasterInfoBuilder> builder;
    ASSERT_EQ(HxCreateInstance(CLSID_RasterFunctionHelper, builder), S_OK);
    struct Case { ComPtr<IUnknown> object; int32_t bands; const char* extent; double cell; };
    // One builder describes all three objects in turn, so what it returns must not keep anything
    // of the object before.
    for (const Case& test : {Case{query<IUnknown>(dataset), 2, "10 20 30 30", 5},
                             {query<IUnknown>(band), 1, "10 20 30 30", 5},
                             {query<IUnknown>(window), 2, "10 25 20 30", 2.5}}) {
        ComPtr<IRasterInfo> info;
        ASSERT_EQ(builder->Describe(test.object.get()), S_OK);
        ASSERT_EQ(builder->get_RasterInfo(&info), S_OK);
        ComPtr<IEnvelope> extent;
        ComPtr<IPnt> cell;
        int32_t bands = 0, columns = 0;
        double width = 0, height = 0;
        rstPixelType type;
        Variant noData;
        info->get_Extent(&extent);
        info->get_CellSize(&cell);
        info->get_BandCount(&bands);
        info->get_Columns(&columns);
        info->get_PixelType(&type);
        info->get_NoData(noData.Out());
        cell->QueryCoords(&width, &height);
        EXPECT_EQ(extentText(extent.get()), test.extent);
        EXPECT_EQ(width, test.cell);
        EXPECT_EQ(bands, test.bands);
        EXPECT_EQ(columns, 4);
        EXPECT_EQ(type, rstPixelS16);
        EXPECT_FALSE(noData.IsEmpty());
    }
    EXPECT_EQ(builder->Describe(nullptr), E_INVALIDARG);
}

TEST(RasterFunctionHelper, ReadsItsInputOnAnyGrid) {
    const auto input = makeRaster({.columns = 4, .rows = 2, .bands = 2});
    ComPtr<IRasterFunctionHelper> helper;
    ASSERT_EQ(HxCreateInstance(CLSID_RasterFunctionHelper, helper), S_OK);
    const auto block = makeBlock(1, 3, 2, rstPixelF32);
    const auto grid = makeRaster({.columns = 2, .rows = 2, .left = 2, .bottom = 0});
    // Reading needs a bound input: until BindInput is called, the answer is E_PENDING.
    EXPECT_EQ(helper->Read(makePnt(0, 0).get(), nullptr, grid.get(), block.get()), E_PENDING);
    ASSERT_EQ(helper->BindInput(input.get()), S_OK);
    ASSERT_EQ(helper->Read(makePnt(0, 0).get(), nullptr, grid.get(), block.get()), S_OK);
    // The grid starts two cells to the right, so the block begins with the input's columns 2 and
    // 3. Its third column lies beyond the four input columns and has no data.
    EXPECT_EQ(pixelsOfBlock(block.get()), "2 3 . / 12 13 .");
    EXPECT_EQ(pixels(input.get(), 0, 0, 1, 1), "0 | 100");  // the input keeps its own grid
}

TEST(RasterFunctionHelper, ReadsItsInputAfterAMapTileFarAway) {
    const auto input = makeRaster({.columns = 2, .rows = 1, .left = -2e6, .bottom = 3e5, .cellSize = 1000, .wkid = 5070});  // America
    const auto asia = makeRaster({.columns = 2, .rows = 1, .left = 1.1e7, .cellSize = 1e6, .wkid = 3857});
    const auto helper = create<IRasterFunctionHelper>(CLSID_RasterFunctionHelper);
    check(helper->BindInput(input.get()));
    // The same helper reads all three grids. The last round repeats the first, to show that the
    // distant grid in between, in another spatial reference, leaves nothing behind that spoils
    // later reads.
    for (const auto& [grid, expected] : {std::pair{input, "0 1"}, {asia, ". ."}, {input, "0 1"}}) {
        const auto block = makeBlock(1, 2, 1, rstPixelF32);
        EXPECT_EQ(helper->Read(makePnt(0, 0).get(), nullptr, grid.get(), block.get()), S_OK);
        EXPECT_EQ(pixelsOfBlock(block.get()), expected);
    }
}

}
