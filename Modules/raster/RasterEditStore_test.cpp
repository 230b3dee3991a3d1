/*
 * Edits pixels through ITransactionalRasterEdit and compares what the raster shows with what its
 * dataset holds. Enable comes first and sets the number of undo levels, Begin opens a step, and
 * Commit, Discard or Disable settles the pending edits. The Editing fixture does this on a small
 * dataset filled with ones, while the later tests use many bands, a second process and a file that
 * cannot grow.
 */
#include <cmath>
#include <csignal>
#include <gmock/gmock.h>
#include <sys/resource.h>
#include "Modules/testing/OtherProcess.h"
#include "Modules/testing/testing.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

struct Editing : testing::Test {
    ComPtr<IRasterDataset> dataset = makeDataset({.columns = 40, .rows = 40, .value = [](int32_t, int32_t, int32_t) { return 1; }});
    ComPtr<IRaster> raster = fullRaster(dataset.get());
    ComPtr<ITransactionalRasterEdit> edit = query<ITransactionalRasterEdit>(raster);

    // Makes one step of each pixel, so that a count given to Undo or Redo is a number of calls to
    // this.
    void set(int32_t column, int32_t row, double value) {
        ASSERT_EQ(edit->Begin(), S_OK);
        ASSERT_EQ(edit->SetPixelValue(column, row, Variant(value)), S_OK);
        ASSERT_EQ(edit->End(), S_OK);
    }
    // Shows columns 14 to 17 of rows 15 and 16: pixel (15, 15) is the second of the first row, and
    // (16, 16) the third of the second.
    std::string window(IRaster* from) { return pixels(from, 14, 15, 4, 2); }  // over the corner of four tiles
};

}

TEST_F(Editing, PendingEditsShowUndoAndCommit) {
    ASSERT_EQ(edit->Enable(2), S_OK);
    set(15, 15, 5);
    set(16, 16, 6);
    set(15, 15, NAN);
    // NAN makes the pixel a missing one, shown as a dot.
    EXPECT_EQ(window(raster.get()), "1 . 1 1 / 1 1 6 1");
    int32_t done = 0;
    ASSERT_EQ(edit->Undo(5, &done), S_OK);  // two levels: the first step can no longer be undone
    EXPECT_EQ(done, 2);
    EXPECT_EQ(window(raster.get()), "1 5 1 1 / 1 1 1 1");
    ASSERT_EQ(edit->Redo(1, &done), S_OK);
    // The step undone last, which set the 6, returns first; the one with NAN stays undone.
    EXPECT_EQ(window(raster.get()), "1 5 1 1 / 1 1 6 1");
    VARIANT_BOOL dirty = VARIANT_FALSE;
    // Touches the tile of columns and rows 16 to 31, which has the edit at (16, 16), but not that
    // pixel. The answer must therefore come from pixels, not from tiles.
    EXPECT_EQ(edit->IsDirty(30, 30, 39, 39, &dirty), S_OK);
    EXPECT_FALSE(dirty);
    ComPtr<IEnvelope> extent;
    ASSERT_EQ(edit->GetDirtyExtent(&extent), S_OK);
    EXPECT_EQ(extentText(extent.get()), "15 23 17 25");
    ASSERT_EQ(edit->Commit(), S_OK);
    // A new raster is made from the dataset, so that the pixels do not come from the edits of the
    // first one.
    EXPECT_EQ(window(fullRaster(dataset.get()).get()), "1 5 1 1 / 1 1 6 1");
}

TEST_F(Editing, DiscardedEditsLeaveThePixelsAlone) {
    ASSERT_EQ(edit->Enable(1), S_OK);
    set(15, 15, 5);
    ASSERT_EQ(edit->Discard(), S_OK);
    EXPECT_EQ(window(raster.get()), "1 1 1 1 / 1 1 1 1");
    set(15, 15, 7);
    // Disabling drops the pending 7 instead of committing it.
    ASSERT_EQ(edit->Disable(), S_OK);
    EXPECT_EQ(window(raster.get()), "1 1 1 1 / 1 1 1 1");
}

TEST(RasterEditing, ManyBandsAreCommittedTogether) {
    constexpr int32_t bands = 30000;  // a time series
    const auto raster = fullRaster(makeDataset({.columns = 1, .rows = 1, .bands = bands}).get());
    const auto edit = query<ITransactionalRasterEdit>(raster);
    ASSERT_EQ(edit->Enable(1), S_OK);
    ASSERT_EQ(edit->Begin(), S_OK);
    // No band is given, and the value is expected in every one of them.
    ASSERT_EQ(edit->SetPixelValue(0, 0, Variant(7)), S_OK);
    EXPECT_EQ(edit->Commit(), S_OK);
    EXPECT_EQ(readPixels(raster.get()), std::vector<double>(bands, 7));
}

// Each process keeps the pixels that it has read of the file.
TEST(FileEditing, TwoProcessesKeepEachOthersPixels) {
    const TemporaryFolder folder;
    const std::pair<const char*, const wchar_t*> files[] = {{"a.tif", L"TIFF"}, {"a.img", L"IMAGINE Image"}, {"a.dat", L"ENVI"}};
    // The two take turns with tell and await. This process opens a file and edits it before the
    // other one writes its 77, and commits only after that, when pixels it has read may be out of
    // date.
    OtherProcess other([&](OtherProcess& parent) {
        for (const auto& [file, format] : files) makeFile(folder / file, {}, format).reset();
        parent.tell();
        for (const auto& [file, format] : files) {
            parent.await();
            const auto raster = fullRaster(openDataset(folder / file).get());
            check(query<IRasterEdit>(raster)->Write(makePnt(1, 1).get(), makeBlock(1, 1, 1, rstPixelU8, {77}).get()));
            check(query<IRasterEdit>(raster)->Refresh());
            parent.tell();
        }
    });
    other.await();
    for (const auto& [file, format] : files) {
        const auto raster = fullRaster(openDataset(folder / file).get());
        const auto edit = query<ITransactionalRasterEdit>(raster);
        ASSERT_EQ(edit->Enable(1), S_OK);
        ASSERT_EQ(edit->Begin(), S_OK);
        // These are on both sides of the other's pixel. Writing columns 0 to 2 as one block would
        // put the old 11 back over the 77.
        for (const int32_t column : {0, 2}) ASSERT_EQ(edit->SetPixelValue(column, 1, Variant(88)), S_OK);
        other.tell();
        other.await();
        EXPECT_EQ(edit->Commit(), S_OK);
        EXPECT_EQ(pixels(raster.get()), "0 1 2 3 / 88 77 88 13 / 20 21 22 23") << file;
    }
    EXPECT_EQ(other.end(), 0);
}

// A mask in a TIFF is that of all bands: a pixel that one of them lacks must not be written back as missing.
TEST(FileEditing, NeighboursOfAnEditedPixelStayInEveryBand) {
    const TemporaryFolder folder;
    const auto dataset = makeFile(folder / "a.tif", {.columns = 3, .rows = 1, .bands = 2, .values = {1, 2, NAN, 0, 5, NAN}});
    for (int32_t i = 0; i < 2; ++i) {
        const auto band = bandOf(dataset, i);
        // Column 0 is now 1 in the first band but missing in the second. Writing it along with the
        // edited column 1 could therefore remove the 1 too.
        ASSERT_EQ(query<IRasterProps>(band)->put_NoDataValue(Variant(0)), S_OK);
    }
    const auto raster = fullRaster(dataset.get());
    ASSERT_EQ(query<IRasterEdit>(raster)->Refresh(), S_OK);
    const auto edit = query<ITransactionalRasterEdit>(raster);
    ASSERT_EQ(edit->Enable(1), S_OK);
    ASSERT_EQ(edit->Begin(), S_OK);
    ASSERT_EQ(edit->SetPixelValue(1, 0, Variant(9)), S_OK);
    ASSERT_EQ(edit->Commit(), S_OK);
    EXPECT_EQ(pixels(openDataset(folder / "a.tif").get()), "1 9 . | . 9 .");
}

TEST(FileEditing, EditsThatCouldNotBeStoredStayPending) {
    const TemporaryFolder folder;
    const auto dataset = makeFile(folder / "a.img", {.columns = 3, .rows = 1, .bands = 2}, L"IMAGINE Image");
    const auto raster = fullRaster(dataset.get());
    const auto edit = query<ITransactionalRasterEdit>(raster);
    ASSERT_EQ(edit->Enable(1), S_OK);
    ASSERT_EQ(edit->Begin(), S_OK);
    ASSERT_EQ(edit->SetPixelValue(1, 0, Variant(9)), S_OK);
    rlimit old;
    getrlimit(RLIMIT_FSIZE, &old);
    // By default this signal ends the process when a file exceeds the limit. If it is ignored, the
    // write fails with an error instead.
    const auto previous = std::signal(SIGXFSZ, SIG_IGN);
    // Only the soft limit is lowered, since an ordinary process could not raise the hard one
    // again.
    const rlimit full{10, old.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
    const HRESULT result = edit->Commit();
    setrlimit(RLIMIT_FSIZE, &old);
    std::signal(SIGXFSZ, previous);
    EXPECT_LT(result, 0);
    // The 9 is still shown in both bands, and the second commit stores it without another
    // SetPixelValue.
    EXPECT_EQ(pixels(raster.get()), "0 9 2 | 100 9 102");
    EXPECT_EQ(edit->Commit(), S_OK);
    EXPECT_EQ(pixels(openDataset(folder / "a.img").get()), "0 9 2 | 100 9 102");
}

}
