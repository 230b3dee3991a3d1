// Rasters that several processes work with.
#include <atomic>
#include <chrono>
#include <cmath>
#include <csignal>
#include <thread>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include "Modules/testing/OtherProcess.h"
#include "Modules/testing/testing.h"
#include "raster/raster.h"

inline namespace tessarin {

namespace {

using namespace testing_support;

// The folder belongs to the fixture, so each test has a database of its own. The database must
// exist before openDatabase is called. Where two processes take part, tell and await keep that
// order: the process that makes the database tells the other one only after the raster is saved or
// created.
struct SharedRasters : testing::Test {
    TemporaryFolder folder;
    ComPtr<IWorkspace> openDatabase() { return openWorkspace(CLSID_FileJOVWorkspaceFactory, folder / "test.jov"); }
};

// The default name is the one that save gives. A test can hold one dataset from an early call and
// open another later, to compare a view from before a change with a new one.
ComPtr<IRasterDataset> open(const ComPtr<IWorkspace>& workspace, const wchar_t* name = L"dem") {
    ComPtr<IRasterDataset> dataset;
    check(need<IGeodatabaseRasterWorkspace>(workspace)->OpenRasterDataset(BString(name), &dataset));
    return dataset;
}

ComPtr<IRaster> square(int32_t left, int32_t bottom, double value) {
    return makeRaster({.columns = 200, .rows = 200, .type = rstPixelS16, .noData = -1, .left = double(left), .bottom = double(bottom),
                       .value = [=](int32_t, int32_t, int32_t) { return value; }});
}

// The compression is lossless, so pixels can be compared exactly. With tiles of 32, a square of
// 200 pixels takes 6.25 tiles in each direction, so its edges cannot all lie on tile borders and
// some tiles are only partly filled.
ComPtr<IRasterDataset> save(const ComPtr<IWorkspace>& workspace, const ComPtr<IRaster>& raster) {
    const auto definition = create<IRasterStorageDef>(CLSID_RasterStorageDef);
    definition->put_CompressionType(norvCompressionLZ77);
    definition->put_TileWidth(32);
    definition->put_TileHeight(32);
    ComPtr<IRasterDataset> dataset;
    check(need<ISaveAs2>(raster)->SaveAsRasterDataset(L"dem"_bstr, workspace.get(), L"ZIREZ"_bstr, definition.get(), &dataset));
    return dataset;
}

// Empty if the raster is intact: one value everywhere, except where nothing was written, and its NoData value.
std::string whatIsWrong(const ComPtr<IRasterDataset>& dataset, double value, bool asLevels) {
    Variant noData;
    const auto band = bandOf(dataset);
    need<IRasterProps>(band)->get_NoDataValue(noData.Out());
    if (!noData.IsNumeric() || double(noData) != -1) return "NoData value";
    const auto raster = fullRaster(dataset.get());
    const auto props = need<IRasterProps>(raster);
    int32_t width = 0, height = 0, found = 0;
    props->get_Width(&width);
    props->get_Height(&height);
    // A quarter of the size makes the following read work at reduced resolution, where pyramid
    // levels can serve it. The variables shrink along with the raster, because the count below
    // needs the reduced width.
    if (asLevels) props->put_Width(width /= 4), props->put_Height(height /= 4);
    for (const double pixel : readPixels(raster.get())) {
        // Pixels without data arrive as NaN and are passed over here. They also compare unequal to
        // the value, so they do not count as found.
        if (!std::isnan(pixel) && pixel != value) return "pixel " + std::to_string(pixel);
        found += pixel == value;
    }
    // The tests add squares from corner to corner, so the width tells how many there must be. A
    // width of 1400 means 7 squares and 280000 pixels, or 350 / 50 = 7 squares and 17500 pixels as
    // levels. A raster that has grown to 400 but holds only the first square is reported, as 40000
    // is not 80000.
    const int32_t squares = width / (asLevels ? 50 : 200), side = asLevels ? 50 : 200;  // the diagonal
    return found == squares * side * side ? "" : std::to_string(found) + " pixels of " + std::to_string(width)
        + " x " + std::to_string(height);
}

TEST_F(SharedRasters, AreWholeForReadersWhileOneProcessWrites) {
    // The other process is started before this one opens the database, so no connection is open at
    // that moment. The other tests keep this order too.
    OtherProcess writer([&](OtherProcess& parent) {
        const auto workspace = makeGeodatabase(folder.path());
        const auto dataset = save(workspace, square(0, 0, 7));
        parent.tell();
        parent.await();
        // Each square touches the upper left corner of the one before, so every write enlarges the
        // raster by 200 in both directions: after the sixth, the width is 200 + 6 * 200 = 1400.
        for (int32_t i = 1; i <= 6; ++i) EXPECT_EQ(query<IRasterDatasetEdit>(dataset)->WriteRaster(square(-200 * i, 200 * i, 7).get(), 0),
            S_OK);
        parent.tell();
        parent.await();
    });
    writer.await();
    const auto workspace = openDatabase();
    // Opened before the writer goes on, this dataset may lag behind the new extent, but what it
    // shows has to be consistent in itself.
    const auto kept = open(workspace);
    writer.tell();
    int32_t width = 0;
    // 1400 is the width after the last write, so the loop ends when a newly opened dataset shows
    // all of them. Odd rounds read levels, even rounds full resolution. The limit on rounds ends
    // the test if the writer stops early.
    for (int reads = 0; width < 1400; ++reads) {
        const auto dataset = open(workspace);
        ASSERT_EQ(whatIsWrong(dataset, 7, reads % 2), "");
        ASSERT_EQ(whatIsWrong(kept, 7, reads % 2), "");
        need<IRasterProps>(fullRaster(dataset.get()))->get_Width(&width);
        ASSERT_LT(reads, 100000);
    }
    writer.await();
    writer.tell();
    EXPECT_EQ(writer.end(), 0);
    EXPECT_EQ(query<IRasterDataset3>(kept)->RefreshRasterBlocks(), S_OK);
    EXPECT_EQ(whatIsWrong(kept, 7, false), "");
}

TEST_F(SharedRasters, ShowWhatOthersChangedAndAreNotDeletedMeanwhile) {
    OtherProcess reader([&](OtherProcess& parent) {
        parent.await();
        const auto workspace = openDatabase();
        // The raster stays open across both waits. This is what locks the dataset against the
        // other process, and the second read has to show the new pixel through the same object.
        const auto raster = fullRaster(open(workspace).get());
        EXPECT_EQ(pixels(raster.get(), 10, 10, 2, 1), "7 7");
        parent.tell();
        parent.await();
        EXPECT_EQ(pixels(raster.get(), 10, 10, 2, 1), "7 8");
        parent.tell();
        parent.await();
    });
    const auto workspace = makeGeodatabase(folder.path());
    const auto dataset = save(workspace, square(0, 0, 7));
    reader.tell();
    reader.await();
    const auto edit = need<IRasterEdit>(fullRaster(dataset.get()));
    EXPECT_EQ(edit->Write(makePnt(11, 10).get(), makeBlock(1, 1, 1, rstPixelS16, {8}).get()), S_OK);
    EXPECT_EQ(need<IDataset>(dataset)->Delete(), TABLE_E_LOCKED);
    EXPECT_EQ(need<IDataset>(dataset)->Rename(L"dtm"_bstr), TABLE_E_LOCKED);
    // The refused deletion and renaming must have left the pixels as they were, including the one
    // just written.
    EXPECT_EQ(pixels(fullRaster(dataset.get()).get(), 10, 10, 2, 1), "7 8");
    reader.tell();
    reader.await();
    reader.tell();
    EXPECT_EQ(reader.end(), 0);
    // Only the other process stood in the way: the dataset that this process still holds does not
    // prevent the deletion.
    EXPECT_EQ(need<IDataset>(dataset)->Delete(), S_OK);
}

TEST_F(SharedRasters, OfLongNamesAreNotDeletedWhileOthersReadThem) {
    // The names differ in their last character only and take 90 bytes each in UTF-8. A lock that
    // depended on a shortened name would cover both datasets, and deleting the second would fail.
    const std::wstring names[] = {std::wstring(30, L'\u5C71'), std::wstring(29, L'\u5C71') + L'\u5DDD'};
    OtherProcess reader([&](OtherProcess& parent) {
        parent.await();
        // The workspace is a temporary that goes at the end of this statement, so the dataset
        // alone has to keep the raster locked until the wait is over.
        const auto dataset = open(openDatabase(), names[0].c_str());
        parent.tell();
        parent.await();
    });
    const auto workspace = makeGeodatabase(folder.path());
    for (const std::wstring& name : names) {
        ComPtr<IRasterDataset> dataset;
        check(need<IGeodatabaseRasterWorkspace>(workspace)->CreateRasterDataset(BString(name.c_str()), 1, rstPixelU8, nullptr, L""_bstr,
                                                                                nullptr, nullptr, &dataset));
    }
    reader.tell();
    reader.await();
    EXPECT_EQ(need<IDataset>(open(workspace, names[0].c_str()))->Delete(), TABLE_E_LOCKED);
    EXPECT_EQ(need<IDataset>(open(workspace, names[1].c_str()))->Delete(), S_OK);
    reader.tell();
    EXPECT_EQ(reader.end(), 0);
    EXPECT_EQ(need<IDataset>(open(workspace, names[0].c_str()))->Delete(), S_OK);
}

TEST_F(SharedRasters, AreMeasuredWhileAnotherProcessChangesThem) {
    OtherProcess writer([&](OtherProcess& parent) {
        const auto workspace = makeGeodatabase(folder.path());
        const auto dataset = save(workspace, square(0, 0, 7));
        // The change stays open while the other process measures, so the 8 is written but not yet
        // committed when the statistics are computed.
        RasterChange change(workspace.get());
        EXPECT_EQ(change.begin(), S_OK);
        EXPECT_EQ(need<IRasterEdit>(fullRaster(dataset.get()))->Write(makePnt(0, 0).get(), makeBlock(1, 1, 1, rstPixelS16, {8}).get()),
            S_OK);
        parent.tell();
        parent.await();
        EXPECT_EQ(change.commit(), S_OK);
        parent.tell();
        parent.await();
    });
    writer.await();
    const auto workspace = openDatabase();
    const auto hasStatistics = [](const ComPtr<IRasterDataset>& dataset) {
        VARIANT_BOOL has = VARIANT_FALSE;
        const auto band = bandOf(dataset);
        band->HasStatistics(&has);
        return has != VARIANT_FALSE;
    };
    auto dataset = open(workspace);
    const auto start = std::chrono::steady_clock::now();
    // The writer commits only after the next tell, so waiting for it here could not succeed. The
    // statistics have to be computed from the committed pixels, all 7, and stored despite the open
    // change.
    EXPECT_EQ(need<IDatasetStatistics>(dataset)->ComputeStatistics(0), S_OK);
    EXPECT_TRUE(hasStatistics(dataset));
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(4));  // others have 5
    writer.tell();
    writer.await();
    // The old object is released first, so that the answer comes from a newly opened dataset and
    // not from anything this one remembers.
    dataset.reset();
    EXPECT_FALSE(hasStatistics(open(workspace)));  // they were those of the old pixels
    writer.tell();
    EXPECT_EQ(writer.end(), 0);
}

TEST_F(SharedRasters, AreReadWhileTheirLevelsComeAndGo) {
    const auto workspace = makeGeodatabase(folder.path());
    const auto dataset = save(workspace, square(0, 0, 7));
    std::atomic<bool> ended = false;
    std::thread other([&] {
        // Even rounds build two levels and odd rounds remove them, so a reader at a quarter of the
        // size may lose its level at any time. Nearest neighbour resampling copies pixels, so
        // levels hold 7 as well.
        for (int32_t i = 0; i < 150; ++i) EXPECT_EQ(need<IRasterPyramid3>(dataset)->BuildPyramid(i % 2 ? 0 : 2, rstResampleNearest), S_OK);
        ended = true;
    });
    // A second dataset object, so that the two threads do not share one.
    const auto shown = open(workspace);
    while (!ended) EXPECT_NO_THROW(EXPECT_EQ(whatIsWrong(shown, 7, true), ""));
    other.join();
}

TEST_F(SharedRasters, SurviveAFullDisk) {
    OtherProcess writer([&](OtherProcess& parent) {
        const auto workspace = makeGeodatabase(folder.path());
        const auto dataset = save(workspace, square(0, 0, 7));
        // By default this signal ends the process when a file reaches the limit. Ignored, it lets
        // the write fail with an error that the database can handle. The limit of 1 MiB holds for
        // this process only.
        std::signal(SIGXFSZ, SIG_IGN);
        const rlimit limit{1 << 20, 1 << 20};
        EXPECT_EQ(setrlimit(RLIMIT_FSIZE, &limit), 0);
        uint32_t seed = 1;
        // Random values of 14 bits hardly compress: 4 million of them need about 7 MB, far above
        // the limit. The raster lies beside the square, so a part that remained would show in the
        // width or the pixels.
        const auto noise = makeRaster({.columns = 2000, .rows = 2000, .type = rstPixelS16, .left = -2000, .bottom = 200,
                                       .value = [&](int32_t, int32_t, int32_t) { return double((seed = seed * 1664525 + 1013904223) >> 18);
                                           }});
        EXPECT_LT(query<IRasterDatasetEdit>(dataset)->WriteRaster(noise.get(), 0), 0);
        EXPECT_EQ(std::filesystem::file_size(folder / "test.jov/geodatabase.gpkg-wal"), 0u);  // others need the room
        EXPECT_EQ(whatIsWrong(dataset, 7, false), "");
        parent.tell();
        parent.await();
    });
    writer.await();
    {
        const auto workspace = openDatabase();
        EXPECT_EQ(whatIsWrong(open(workspace), 7, false), "");
    }
    writer.tell();
    EXPECT_EQ(writer.end(), 0);
}

TEST_F(SharedRasters, SurviveAWriterThatIsKilled) {
    OtherProcess writer([&](OtherProcess& parent) {
        const auto workspace = makeGeodatabase(folder.path());
        const auto dataset = save(workspace, square(0, 0, 7));
        const auto unfinished = makeRaster({.columns = 200, .rows = 200, .type = rstPixelS16, .left = -200, .bottom = 200, .value =
            [](int32_t, int32_t, int32_t) { return 9.0; }});
        // The change is begun and never committed, and the process is ended while it waits below.
        // The value 9 makes any pixel that got through stand out from the 7 expected.
        RasterChange change(workspace.get());
        EXPECT_EQ(change.begin(), S_OK);
        EXPECT_EQ(query<IRasterDatasetEdit>(dataset)->WriteRaster(unfinished.get(), 0), S_OK);
        parent.tell();
        parent.await();
    });
    writer.await();
    writer.endNow();
    const auto workspace = openDatabase();
    const auto dataset = open(workspace);
    EXPECT_EQ(whatIsWrong(dataset, 7, false), "");
    // The killed process must not leave a lock behind. The new square lies where the unfinished
    // one was, so the raster is now 400 wide and has 2 * 50 * 50 = 5000 pixels of 7 at a quarter
    // of the size.
    EXPECT_EQ(query<IRasterDatasetEdit>(dataset)->WriteRaster(square(-200, 200, 7).get(), 0), S_OK);
    EXPECT_EQ(whatIsWrong(dataset, 7, true), "");
}

}

}
