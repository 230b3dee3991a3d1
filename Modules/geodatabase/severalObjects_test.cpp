// Several objects are open on one raster, in a file or in a geodatabase, as when a map shows what an editor changes.
#include <cfloat>
#include <chrono>
#include <functional>
#include <set>
#include <thread>
#include <gmock/gmock.h>
#include "Modules/testing/OtherProcess.h"
#include "Modules/testing/testing.h"
#include "pixelops/pixelops.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

// Runs each test once per format. `geodatabase` is null for the file formats, and the helpers use
// that to choose between a file and a table. It is declared after `folder`, so it is released
// before the folder is deleted.
struct Rasters : testing::TestWithParam<const wchar_t*> {  // the format
    TemporaryFolder folder;
    ComPtr<IWorkspace> geodatabase = GetParam() == std::wstring_view(L"ZIREZ") ? makeGeodatabase(folder.path()) : nullptr;

    void save(const RasterSpec& spec) {
        // Releases the new dataset at once, so that the tests begin with no object open on it.
        if (!geodatabase) return makeFile(folder / "dem", spec, GetParam()).reset();
        const auto definition = create<IRasterStorageDef>(CLSID_RasterStorageDef);
        // No pyramid levels at first. Tests that need them build their own.
        definition->put_PyramidLevel(0);
        ComPtr<IRasterDataset> dataset;
        check(need<ISaveAs2>(makeRaster(spec))->SaveAsRasterDataset(L"dem"_bstr, geodatabase.get(), BString(GetParam()), definition.get(),
                                                                    &dataset));
    }
    ComPtr<IRasterDataset> open() {
        if (!geodatabase) return openDataset(folder / "dem");
        ComPtr<IRasterDataset> dataset;
        check(need<IGeodatabaseRasterWorkspace>(geodatabase)->OpenRasterDataset(L"dem"_bstr, &dataset));
        return dataset;
    }
};

// Cuts off decimals, which is enough for the whole numbers that these tests use.
std::string noDataOf(const ComPtr<IRasterDataset>& dataset, int32_t band) {
    Variant value;
    need<IRasterProps>(bandOf(dataset, band))->get_NoDataValue(value.Out());
    return value.IsNumeric() ? std::to_string(int32_t(double(value))) : "none";
}

// Asks for the existence first, so that missing statistics give "none" and not an error. Limits
// lose their decimals.
std::string rangeOf(const ComPtr<IRasterDataset>& dataset) {
    VARIANT_BOOL has = VARIANT_FALSE;
    bandOf(dataset)->HasStatistics(&has);
    if (!has) return "none";
    ComPtr<IRasterStatistics> statistics;
    double low = 0, high = 0;
    check(bandOf(dataset)->get_Statistics(&statistics));
    statistics->get_Minimum(&low);
    statistics->get_Maximum(&high);
    return std::to_string(int32_t(low)) + " to " + std::to_string(int32_t(high));
}

void measure(const ComPtr<IRasterDataset>& dataset) { check(need<IDatasetStatistics>(dataset)->ComputeStatistics(0)); }
// The tests call this both to store what an object has changed and to let it see what others have
// stored.
void refresh(const ComPtr<IRasterDataset>& dataset) { check(need<IRasterDataset3>(dataset)->RefreshRasterBlocks()); }

// Sets the first pixel to 200 for a moment. If 200 appears in statistics afterwards, they were
// measured from pixels that were never committed.
void discardEdit(const ComPtr<IRasterDataset>& dataset) {
    const auto edit = need<ITransactionalRasterEdit>(fullRaster(dataset.get()));
    check(edit->Enable(1));
    check(edit->Begin());
    check(edit->SetPixelValue(0, 0, Variant(200)));
    std::this_thread::sleep_for(std::chrono::milliseconds(1));  // who measures at this time reads it
    check(edit->Discard());
}

}

TEST_P(Rasters, KeepWhatEachObjectStored) {
    save({.bands = 2, .type = rstPixelS16});
    const ComPtr<IRasterDataset> objects[] = {open(), open()};
    Variant unused;
    // Both objects load the properties before either changes them. If one then stored its whole
    // copy, it would delete what the other had added.
    for (const auto& object : objects) need<IRasterKeyProperties>(object)->GetProperty(L"Sensor"_bstr, unused.Out());
    for (int32_t i = 0; i < 2; ++i) {
        const auto properties = need<IRasterKeyProperties>(objects[i]);
        check(properties->SetProperty(i ? L"Second"_bstr : L"First"_bstr, Variant(i)));
        check(properties->SetBandProperty(L"WavelengthMin"_bstr, i, Variant(500 + i)));
        // Each object sets the NoData value of its own band: 5 on the first, 6 on the second.
        check(need<IRasterProps>(bandOf(objects[i], i))->put_NoDataValue(Variant(5 + i)));
        refresh(objects[i]);
    }
    // Removes what the other object had set. That one is refreshed last and must accept this, not
    // store its old copy again.
    check(need<IRasterKeyProperties>(objects[1])->RemoveProperty(L"First"_bstr));
    refresh(objects[1]);
    refresh(objects[0]);
    // A new object shows what is stored, the old one what it has taken over from the other.
    for (const auto& object : {open(), objects[0]}) {
        const auto properties = need<IRasterKeyProperties>(object);
        EXPECT_NE(properties->GetProperty(L"First"_bstr, unused.Out()), S_OK);
        EXPECT_EQ(properties->GetProperty(L"Second"_bstr, unused.Out()), S_OK);
        for (int32_t i = 0; i < 2; ++i) {
            Variant wavelength;
            EXPECT_EQ(properties->GetBandProperty(L"WavelengthMin"_bstr, i, wavelength.Out()), S_OK) << i;
            EXPECT_TRUE(wavelength == Variant(500 + i)) << i;
            EXPECT_EQ(noDataOf(object, i), std::to_string(5 + i));
        }
    }
}

TEST_P(Rasters, ShowANoDataValueThatCameLate) {
    // The first pixel is meant as NoData, but nothing says so yet, and it counts as the minimum.
    save({.columns = 4, .rows = 1, .type = rstPixelS16, .values = {-9999, 100, 200, 300}});
    const auto map = open();
    measure(map);
    ASSERT_EQ(rangeOf(map), "-9999 to 300");
    {
        // The block closes the editor, so its NoData value is stored before the map measures
        // again.
        const auto editor = open();
        check(need<IRasterProps>(bandOf(editor))->put_NoDataValue(Variant(-9999)));
    }
    measure(map);  // as it still sees them
    // The map's result still includes -9999, so it must not be stored as statistics of a band in
    // which that is NoData.
    EXPECT_EQ(rangeOf(open()), "none");
    refresh(map);
    EXPECT_EQ(pixels(map.get()), ". 100 200 300");
    EXPECT_EQ(rangeOf(map), "none");
    // Once refreshed, the map leaves the first pixel out, and its result is stored.
    measure(map);
    EXPECT_EQ(rangeOf(open()), "100 to 300");
}

TEST_P(Rasters, LeaveALateNoDataValueOutOfTheirLevels) {
    // Columns alternate between 100 and -9999. An average that includes both is far from 100, so
    // one wrong pixel in a level is enough to be noticed.
    const auto value = [](int32_t column, int32_t, int32_t) { return column % 2 ? -9999 : 100; };
    save({.columns = 600, .rows = 600, .type = rstPixelS16, .value = value});
    const auto coarse = [&] {
        const auto raster = fullRaster(open().get());
        // 600 / 150 = 4, so the pixels can come from the second level, where each side is halved
        // twice.
        need<IRasterProps>(raster)->put_Width(150);
        need<IRasterProps>(raster)->put_Height(150);
        return pixels(raster.get(), 3, 3, 2, 1);
    };
    // Opened before another object builds the levels, so setting the NoData value has to update
    // levels that the editor did not build.
    const auto editor = open();
    check(need<IRasterPyramid3>(open())->BuildPyramid(2, rstResampleAverage));
    EXPECT_NE(coarse(), "100 100");
    check(need<IRasterProps>(bandOf(editor))->put_NoDataValue(Variant(-9999)));
    EXPECT_EQ(coarse(), "100 100");
    // Builds them anew as well: levels made after the NoData value must give the same as those
    // updated by it.
    check(need<IRasterPyramid3>(open())->BuildPyramid(0, rstResampleAverage));
    check(need<IRasterPyramid3>(open())->BuildPyramid(2, rstResampleAverage));
    EXPECT_EQ(coarse(), "100 100");
}

TEST_P(Rasters, HaveNoHolesAfterANoDataValueIsTakenBack) {
    // The left half is 0 and the right half 7.
    save({.columns = 64, .rows = 64, .value = [](int32_t column, int32_t, int32_t) { return column < 32 ? 0 : 7; }});
    const auto dataset = open();
    const auto coarse = [&] {
        const auto raster = fullRaster(open().get());
        // At a quarter of the size, the halves meet between columns 7 and 8, as 8 * 4 = 32. The
        // two pixels read below are one from each side.
        need<IRasterProps>(raster)->put_Width(16);
        need<IRasterProps>(raster)->put_Height(16);
        return pixels(raster.get(), 7, 7, 2, 1);
    };
    // The NoData value is taken back in two ways: replaced by one that does not occur, and
    // removed.
    for (const Variant& next : {Variant(255), Variant()}) {
        check(need<IRasterProps>(bandOf(dataset))->put_NoDataValue(Variant(0)));
        refresh(dataset);
        // These levels are built while 0 is NoData, so they have holes in the left half.
        check(need<IRasterPyramid3>(dataset)->BuildPyramid(2, rstResampleNearest));
        EXPECT_EQ(coarse(), ". 7");
        check(need<IRasterProps>(bandOf(dataset))->put_NoDataValue(next));
        refresh(dataset);
        // The zeros are ordinary pixels again, and the levels must show them just as the full
        // raster does.
        EXPECT_EQ(coarse(), "0 7");
    }
}

TEST_P(Rasters, ForgetStatisticsOfOldPixels) {
    enum { AfterTheEditor, AfterTheEdit, BeforeTheEdit };
    // The map measures the old pixels, the editor then changes one. Whichever closes first, the
    // range 1 to 4 must not survive: neither as stored before the edit nor as stored by the map
    // afterwards.
    for (const auto mapCloses : {AfterTheEditor, AfterTheEdit, BeforeTheEdit}) {
        save({.columns = 4, .rows = 1, .values = {1, 2, 3, 4}});
        auto map = open(), editor = open();
        // Lets the editor learn that there are no statistics. It must still delete those that the
        // map measures later.
        EXPECT_EQ(rangeOf(editor), "none");
        measure(map);
        if (mapCloses == BeforeTheEdit) map.reset();
        check(need<IRasterEdit>(fullRaster(editor.get()))->Write(makePnt(3, 0).get(), makeBlock(1, 1, 1, rstPixelU8, {99}).get()));
        if (mapCloses == AfterTheEdit) map.reset();
        editor.reset();
        map.reset();
        EXPECT_EQ(rangeOf(open()), "none") << mapCloses;
        // The next round saves under the same name, which must be free in the geodatabase.
        if (geodatabase) check(need<IDataset>(open())->Delete());
    }
}

TEST_P(Rasters, KeepWhatWasMeasuredAfterAnotherObjectWroteThem) {
    save({.columns = 4, .rows = 1, .values = {1, 2, 3, 4}});
    const auto editor = open(), map = open();
    // The editor has now made any older statistics invalid, but stays open.
    check(need<IRasterEdit>(fullRaster(editor.get()))->Write(makePnt(3, 0).get(), makeBlock(1, 1, 1, rstPixelU8, {99}).get()));
    measure(map);
    refresh(map);
    // The editor comes last. What it still has to store must not delete the map's statistics,
    // which already include the 99.
    refresh(editor);
    EXPECT_EQ(rangeOf(editor), "1 to 99");
    EXPECT_EQ(rangeOf(open()), "1 to 99");
}

// Programs pass numbers of any type, and 32 bits hold few of them exactly.
TEST_P(Rasters, KeepStatisticsWhileTheNoDataValueStaysTheSame) {
    save({.columns = 4, .rows = 1, .type = rstPixelF32, .values = {1, 2, 3, 4}});
    const auto dataset = open();
    // Each pair is the same value for 32 bit pixels: a different number type, a double and its
    // nearest float, and a decimal just beyond -FLT_MAX that rounds to it. NaN does not equal
    // itself, so a plain comparison would see a change there.
    const std::pair<Variant, Variant> cases[] = {{4.0, int32_t(4)}, {0.1, 0.1f}, {-3.40282346638529e38, -FLT_MAX}, {NAN, double(NAN)}};
    for (const auto& [noData, again] : cases) {
        check(need<IRasterProps>(bandOf(dataset))->put_NoDataValue(noData));
        open();  // which has the first one store it
        measure(dataset);
        refresh(dataset);
        // Only the first case leaves out a pixel and gives 1 to 3. The others give 1 to 4.
        const std::string range = rangeOf(open());
        EXPECT_NE(range, "none") << double(noData);
        check(need<IRasterProps>(bandOf(dataset))->put_NoDataValue(again));
        refresh(dataset);
        // Setting an equal value must not count as a change, as that would delete the statistics.
        EXPECT_EQ(rangeOf(open()), range) << double(noData);
    }
}

TEST_P(Rasters, LeaveOutWhatWasMeasuredOfOtherPixels) {
    save({.columns = 4, .rows = 1, .values = {1, 2, 3, 4}});
    using Dataset = ComPtr<IRasterDataset>;
    const auto write = [](const Dataset& dataset) {
        check(need<IRasterEdit>(fullRaster(dataset.get()))->Write(makePnt(3, 0).get(), makeBlock(1, 1, 1, rstPixelU8, {99}).get()));
    };
    const auto putNoData = [](const Dataset& dataset, int32_t value) {
        check(need<IRasterProps>(bandOf(dataset))->put_NoDataValue(Variant(value)));
        refresh(dataset);
    };
    // The cases run one after the other on the same raster. The NoData values 1 and 2 differ so
    // that each is a real change. "nothing" is the control: it shows that statistics are stored if
    // the state is still current.
    const std::pair<const char*, std::function<void(const Dataset&)>> changes[] = {
        {"an edit", write},
        {"an edit through another object", [&](const Dataset&) { write(open()); }},
        {"a discarded edit", [](const Dataset& map) { discardEdit(map); }},
        {"a NoData value", [&](const Dataset& map) { putNoData(map, 1); }},
        {"a NoData value of another object", [&](const Dataset& map) { putNoData(open(), 2), refresh(map); }},
        {"nothing", [](const Dataset&) {}},
    };
    for (const auto& [name, change] : changes) {
        const auto map = open();
        const auto band = need<IRasterBandStatisticsStore>(bandOf(map));
        const auto statistics = create<IRasterStatistics>(CLSID_RasterStatistics);
        int64_t pixels = 0;
        // Taken before the change. PutStatistics gets this older state below and must recognise
        // that the statistics belong to other pixels.
        check(band->get_PixelState(&pixels));
        change(map);
        // Only the maximum is set, so the minimum stays 0 and the control case expects "0 to 4".
        statistics->put_Maximum(4);
        check(band->PutStatistics(pixels, statistics.get(), nullptr));
        // Closing gives the map its last chance to store the statistics, so the next object sees
        // whether it kept them.
        check(need<IRasterDatasetPrivate>(map)->Close());
        EXPECT_EQ(rangeOf(open()), name == std::string_view("nothing") ? "0 to 4" : "none") << name;
    }
}

TEST_P(Rasters, AreEditedWhileTheyAreMeasured) {
    save({.columns = 300, .rows = 300, .value = [](int32_t, int32_t, int32_t) { return 1; }});
    const auto dataset = open();
    const auto edit = need<IRasterEdit>(fullRaster(dataset.get()));
    std::atomic<bool> ended = false;
    // Measures the same object all the time while the main thread edits it, so that a measurement
    // can begin and end at any point of an edit.
    std::thread measuring([&] { while (!ended) measure(dataset); });
    std::set<std::string> wrong;
    for (int32_t value = 2; value <= 60; ++value) {
        EXPECT_EQ(edit->Write(makePnt(5, 5).get(), makeBlock(1, 1, 1, rstPixelU8, {double(value)}).get()), S_OK);
        discardEdit(dataset);
        const std::string range = rangeOf(open()), right = "1 to " + std::to_string(value);
        // "none" is right too, as perhaps no measurement has ended since the write. Wrong are an
        // older maximum and the 200 of the discarded edit.
        if (range != "none" && range != right) wrong.insert(range + " in place of " + right);
    }
    // Must be set before the join, otherwise the thread would never end.
    ended = true;
    measuring.join();
    EXPECT_THAT(wrong, testing::IsEmpty());
}

TEST_P(Rasters, ForgetStatisticsOfDiscardedEdits) {
    save({.columns = 4, .rows = 1, .values = {1, 2, 3, 4}});
    measure(open());
    const auto dataset = open();
    const auto edit = need<ITransactionalRasterEdit>(fullRaster(dataset.get()));
    check(edit->Enable(2));
    // The edit is taken back in two ways, first by discarding it, then by undoing it. Each must
    // bring back the range from before.
    for (const bool undo : {false, true}) {
        int32_t done = 0;
        check(edit->Begin());
        check(edit->SetPixelValue(0, 0, Variant(200)));
        check(edit->End());
        measure(dataset);
        // The 1 has become 200, so the pixels are 200, 2, 3 and 4.
        EXPECT_EQ(rangeOf(dataset), "2 to 200");
        // The edit is not committed, so other objects must still see the statistics of the stored
        // pixels.
        EXPECT_EQ(rangeOf(open()), "1 to 4");
        check(undo ? edit->Undo(1, &done) : edit->Discard());
        EXPECT_EQ(rangeOf(dataset), "1 to 4");
    }
}

TEST_P(Rasters, ForgetStatisticsOfOldPixelsAlthoughAnotherEditIsDiscarded) {
    save({.columns = 4, .rows = 1, .values = {1, 2, 3, 4}});
    const auto dataset = open();
    measure(dataset);
    // Stores the range 1 to 4, so that there is something old which a discarded edit could wrongly
    // restore.
    refresh(dataset);
    check(need<IRasterEdit>(fullRaster(dataset.get()))->Write(makePnt(3, 0).get(), makeBlock(1, 1, 1, rstPixelU8, {99}).get()));
    measure(dataset);
    discardEdit(dataset);
    // Both "1 to 99" and "none" would be right. Only the range from before the write is wrong,
    // since discarding the second edit does not take back the first.
    EXPECT_NE(rangeOf(dataset), "1 to 4");
    EXPECT_NE(rangeOf(open()), "1 to 4");
}

TEST_P(Rasters, ShowSingleValuesAsAnotherProcessStoredThem) {
    OtherProcess editor([&](OtherProcess& parent) {
        // The other process waits until this one has read the pixel, and writes only then.
        parent.await();
        writePixels(open().get(), {.columns = 1, .rows = 1, .values = {9}});
    });
    save({});
    const auto map = open();
    const auto raster = need<IRaster2>(fullRaster(map.get()));
    Variant value;
    // Reads the old value first, so that anything the raster keeps of it is out of date after the
    // write.
    check(raster->GetPixelValue(0, 0, 0, value.Out()));
    editor.tell();
    // The other process has to end before the refresh, otherwise its pixel might not be stored
    // yet.
    EXPECT_EQ(editor.end(), 0);
    refresh(map);
    check(raster->GetPixelValue(0, 0, 0, value.Out()));
    EXPECT_EQ(double(value), 9);
}

// Opening a raster makes the other objects store their changes.
TEST_P(Rasters, AreCommittedWhileOthersOpenThem) {
    save({.columns = 64, .rows = 64});
    std::vector<std::thread> editors;
    // Each thread has its own object and its own column, so no commit has a reason to change what
    // another thread wrote.
    for (const int32_t column : {0, 1, 2}) editors.emplace_back([&, column] {
        const auto dataset = open();
        const auto edit = need<ITransactionalRasterEdit>(fullRaster(dataset.get()));
        check(edit->Enable(1));
        for (int32_t row = 0; row < 64; ++row) {
            check(edit->Begin());
            check(edit->SetPixelValue(column, row, Variant(200)));
            check(edit->End());
            // A commit must succeed even while the other threads commit or open the raster.
            EXPECT_EQ(edit->Commit(), S_OK);
            open();
        }
    });
    for (std::thread& editor : editors) editor.join();
    // All 3 * 64 = 192 pixels must be 200. Another value would mean that a commit had overwritten
    // neighbouring pixels with an older state.
    for (const double pixel : readPixels(fullRaster(open().get()).get(), 0, 0, 3, 64)) EXPECT_EQ(pixel, 200);
}

// Test names may only contain letters, digits and underscores. The first four characters avoid the
// space in "IMAGINE Image" and still differ.
INSTANTIATE_TEST_SUITE_P(Each, Rasters, testing::Values(L"TIFF", L"IMAGINE Image", L"ZIREZ"),
                         [](const auto& info) { return String(info.param).Left(4).ToUtf8(); });

}
