/*
 * A raster band is driven through its public interfaces, first alone and then inside a test
 * dataset whose fields show what arrived in it. Blocks, pending edits and the cache are checked by
 * the text of the pixels or by the result code. Statistics and colormaps go in by variable or for
 * the band as a whole, and the tests then ask which of them comes back. The helpers at the top
 * build such objects, with the minimum serving as a label that identifies them.
 */
#include <gmock/gmock.h>
#include <thread>
#include "raster/DatasetFixture.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

// The maximum only matters where a NoData value is derived from it, so the other tests leave it at
// 100.
ComPtr<IRasterStatistics> statisticsWith(double minimum, double maximum = 100) {
    ComPtr<IRasterStatistics> statistics;
    HxCreateInstance(CLSID_RasterStatistics, statistics);
    statistics->put_Minimum(minimum);
    statistics->put_Maximum(maximum);
    return statistics;
}

// Null statistics give -1, which none of the tests store as a minimum, so a lookup that finds
// nothing fails its comparison instead of crashing.
double minimumOf(IRasterStatistics* statistics) {
    double minimum = -1;
    if (statistics) statistics->get_Minimum(&minimum);
    return minimum;
}

ComPtr<IRasterColormap> emptyColormap() {
    ComPtr<IRasterColormap> colormap;
    HxCreateInstance(CLSID_RasterColormap, colormap);
    return colormap;
}

}

TEST(BasicRasterBand, KeepsItsDatasetAndGoesWithIt) {
    ComPtr<IRasterBand> used;
    {
        const auto dataset = makeObject<TestDataset>(2);
        dataset->Item(1, &used);
    }
    // The dataset variable is gone, yet both bands live: the one reference to band 1 holds the
    // dataset, and that holds band 0 as well.
    EXPECT_EQ(TestBand::alive, 2);
    ComPtr<IRasterDataset> again;
    used->get_RasterDataset(&again);
    ASSERT_TRUE(again);
    // This reference has to go, or it would keep the dataset alive past the last check.
    again.reset();
    {
        // The threads take and drop 4 * 20000 = 80000 references. If the counting were not atomic,
        // updates would get lost, and the bands would die too early or outlive the final reset.
        std::vector<std::thread> threads;
        for (int i = 0; i < 4; ++i)
            threads.emplace_back([&] { for (int k = 0; k < 20000; ++k) ComPtr<IRasterBand>(used.get()); });
        for (auto& thread : threads) thread.join();
    }
    EXPECT_EQ(TestBand::alive, 2);
    // With the last outside reference both bands must go, which fails if dataset and bands hold
    // each other in a cycle.
    used.reset();
    EXPECT_EQ(TestBand::alive, 0);
}

TEST(BasicRasterBand, AnswersBeforeAnythingIsKnown) {
    const auto band = makeObject<TestBand>();
    rstRepresentationType representation{};
    // The outputs start with values that the expected answers differ from, so a call that leaves
    // them untouched is noticed.
    VARIANT_BOOL flag = VARIANT_TRUE;
    ComPtr<IRasterStatistics> statistics;
    ComPtr<IPolygon> mask;
    int32_t count = 5;
    EXPECT_TRUE(band->IsEmpty());
    band->get_RepresentationType(&representation);
    EXPECT_EQ(representation, rstRepresentationContinuous);
    // Missing statistics are no error: the call succeeds and gives null.
    EXPECT_EQ(band->get_Statistics(&statistics), S_OK);
    EXPECT_FALSE(statistics);
    EXPECT_EQ(band->HasColormap(&flag), S_OK);
    EXPECT_EQ(flag, VARIANT_FALSE);
    EXPECT_EQ(band->IsDirty(0, 0, 9, 9, &flag), S_FALSE);
    EXPECT_EQ(band->get_Mask(&mask), E_FAIL);
    EXPECT_EQ(band->get_BandIndex(&count), E_FAIL);
    // The index is written although the call fails: count was 5 before.
    EXPECT_EQ(count, -1);
    EXPECT_EQ(band->Create(), E_FAIL) << "no dataset, no pyramids";
    EXPECT_EQ(band->RemoveDimension(), E_NOTIMPL);
    EXPECT_EQ(band->put_Width(4), E_FAIL);
    EXPECT_EQ(query<IRasterProps>(band)->get_Width(nullptr), E_POINTER);
    ComPtr<IPnt> size;
    EXPECT_EQ(band->MeanCellSize(&size), RASTER_E_CELLSIZE);
}

TEST(BasicRasterBand, ConvertsBlocksOfOtherTypes) {
    const auto dataset = makeObject<TestDataset>(1, rstPixelU8);
    const auto pixels = query<IRawPixels>(dataset->testBands[0]);
    // Pixels of this band are 10 * row + column, so a block of 3 by 2 read at (1, 1) starts with
    // 11 and ends with 23. The second round uses floats on a band of bytes and must read and write
    // the same numbers.
    for (const rstPixelType type : {rstPixelU8, rstPixelF32}) {
        const auto block = makeBlock(1, 3, 2, type);
        ASSERT_EQ(pixels->Read(makePnt(1, 1).get(), block.get()), S_OK);
        EXPECT_EQ(pixelsOfBlock(block.get()), "11 12 13 / 21 22 23");
        EXPECT_EQ(pixels->Write(makePnt(0, 0).get(), block.get()), S_OK);
    }
    EXPECT_THAT(dataset->testBands[0]->written, testing::ElementsAre("11 12 13 / 21 22 23", "11 12 13 / 21 22 23"));
    EXPECT_EQ(pixels->Read(makePnt(0, 0).get(), nullptr), E_INVALIDARG);
    EXPECT_LT(pixels->Write(makePnt(0, 0).get(), makeBlock(2, 3, 2, rstPixelF32).get()), 0) << "two planes do not fit into one band";
    // The refused block must not have reached the band, not even with its first plane.
    EXPECT_EQ(dataset->testBands[0]->written.size(), 2u);
}

TEST(BasicRasterBand, KeepsEditsUntilTheyAreCommitted) {
    const auto dataset = makeObject<TestDataset>();
    TestBand& band = *dataset->testBands[0];
    const auto pixels = query<IRawPixels>(&band);
    const auto block = makeBlock(1, 2, 1, rstPixelU8, {7, 8});
    EXPECT_EQ(band.put_UndoLevels(-1), E_INVALIDARG);
    // With undo levels above zero, writes are held back until Commit.
    ASSERT_EQ(band.put_UndoLevels(3), S_OK);
    EXPECT_EQ(band.ReadBlock(0, 0, 0, block.get()), E_FAIL) << "blocks know nothing of pending edits";
    band.Start();
    EXPECT_EQ(pixels->Write(makePnt(1, 0).get(), block.get()), S_OK);
    band.End();
    EXPECT_TRUE(band.written.empty());
    const auto read = makeBlock(1, 4, 1, rstPixelS16);
    pixels->Read(makePnt(0, 0).get(), read.get());
    // The stored row is 0 1 2 3, and the pending 7 8 lie over it from column 1. The block is of
    // another type than the one written, so the edits are converted as well.
    EXPECT_EQ(pixelsOfBlock(read.get()), "0 7 8 3");
    EXPECT_EQ(band.Commit(), S_OK);
    EXPECT_FALSE(band.written.empty());
    EXPECT_EQ(band.put_UndoLevels(0), S_OK);
    // A different code than before shows that the call now gets past the check for pending edits.
    EXPECT_EQ(band.ReadBlock(0, 0, 0, block.get()), E_NOTIMPL) << "the base has no storage blocks";
}

TEST(BasicRasterBand, TakesItsCacheBackOnlyAsItself) {
    const auto band = makeObject<TestBand>();
    ComPtr<IUnknown> cache;
    int32_t count = 9;
    ASSERT_EQ(band->AcquireCache(&cache), S_OK);
    // An object that did not come from AcquireCache is refused; the cache itself is then still
    // accepted.
    EXPECT_EQ(band->ReturnCache(makePnt(0, 0).get(), &count), E_FAIL);
    EXPECT_EQ(band->ReturnCache(cache.get(), &count), S_OK);
    EXPECT_EQ(count, 0);
}

TEST(BasicRasterBand, ChoosesBetweenItsOwnStatisticsAndThoseOfVariables) {
    const auto dataset = makeObject<TestDataset>(2);
    TestBand& band = *dataset->testBands[1];
    HxCreateInstance(CLSID_MultidimensionalInfo, dataset->info);
    ASSERT_TRUE(dataset->info);
    dataset->info->AddVariable(L"temperature"_bstr, nullptr);
    dataset->info->AddVariable(L"salt"_bstr, nullptr);
    // Gives -1 if there are no statistics for the variable.
    const auto ofVariable = [&](BSTR variable) {
        ComPtr<IRasterStatistics> statistics;
        band.get_Statistics(variable, &statistics);
        return minimumOf(statistics.get());
    };
    EXPECT_EQ(band.AlterStatistics(L"salt"_bstr, statisticsWith(30).get()), S_OK);
    EXPECT_TRUE(dataset->changed);
    EXPECT_EQ(band.AlterStatistics(L"temperature"_bstr, statisticsWith(4).get()), S_OK);
    EXPECT_EQ(ofVariable(L"salt"_bstr), 30);
    EXPECT_EQ(ofVariable(L"*"_bstr), 4) << "the first variable";
    // Storing for the same variable again replaces the earlier statistics.
    EXPECT_EQ(band.AlterStatistics(L"salt"_bstr, statisticsWith(31).get()), S_OK);
    EXPECT_EQ(ofVariable(L"salt"_bstr), 31);

    // Without a variable name the statistics become the band's own. From then on they win over
    // those of the first variable, unless a variable is named.
    EXPECT_EQ(band.AlterStatistics(statisticsWith(99).get()), S_OK);
    EXPECT_EQ(ofVariable(L"*"_bstr), 99) << "the band's own";
    EXPECT_EQ(ofVariable(nullptr), 99);
    EXPECT_EQ(ofVariable(L"salt"_bstr), 31) << "the variable was named";

    const auto first = emptyColormap(), second = emptyColormap();
    ComPtr<IRasterColormap> found;
    // The second round shows that a colormap is replaced; comparing pointers tells the two empty
    // ones apart.
    for (const auto& colormap : {first, second}) {
        EXPECT_EQ(band.AlterColormap(L"salt"_bstr, colormap.get()), S_OK);
        EXPECT_EQ(band.get_Colormap(L"salt"_bstr, &found), S_OK);
        EXPECT_EQ(found.get(), colormap.get());
    }
}

TEST(BasicRasterBand, StoresStatisticsItselfWithoutVariables) {
    const auto dataset = makeObject<TestDataset>();
    TestBand& band = *dataset->testBands[0];
    ComPtr<IRasterStatistics> statistics;
    // This dataset was given no variables, so "*" leads to the band's own statistics, which the
    // call without a name then finds.
    EXPECT_EQ(band.AlterStatistics(L"*"_bstr, statisticsWith(5).get()), S_OK);
    band.get_Statistics(&statistics);
    EXPECT_EQ(minimumOf(statistics.get()), 5);
    band.AlterColormap(L"*"_bstr, emptyColormap().get());
    VARIANT_BOOL has = VARIANT_FALSE;
    band.HasColormap(&has);
    EXPECT_EQ(has, VARIANT_TRUE);
}

TEST(BasicRasterBand, FindsAFreeNoDataValue) {
    const auto band = makeObject<TestBand>();
    band->pixelType = rstPixelU8;
    const auto computed = [&] {
        Variant value;
        band->ComputeNoDataValue(value.Out());
        return int32_t(value);
    };
    // A byte holds 0 to 255, so 256 cannot collide with a pixel.
    EXPECT_EQ(computed(), 256) << "the type's default";
    band->AlterStatistics(statisticsWith(0, 254).get());
    // The maximum of 254 leaves 255 unused, and that value still fits into the pixel type.
    EXPECT_EQ(computed(), 255);
    const auto sampled = statisticsWith(0, 254);
    // With a skip factor of 2 the statistics have missed pixels, and one of those might be 255.
    sampled->put_SkipFactorX(2);
    band->AlterStatistics(sampled.get());
    EXPECT_EQ(computed(), 256) << "not all pixels were looked at";
    band->put_NoDataValue(Variant(17));
    // A value that was set explicitly goes before a computed one.
    EXPECT_EQ(computed(), 17);
}

}
