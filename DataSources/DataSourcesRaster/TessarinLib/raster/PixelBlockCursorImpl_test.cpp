/*
 * Tests which block sizes a cursor chooses, what it reads in which order, what it reports to the
 * profiler and what it refuses. The profiler test starts this executable again, because the
 * configuration is read once per process: it prepares a folder with the configuration, lets the
 * child run the disabled test and then searches the reports the child has written.
 */
#include <gmock/gmock.h>
#include <cstdlib>
#include <fstream>
#include <sstream>
#include "Modules/testing/testing.h"
#include "frame/RasterProfile.h"
#include "raster/PixelBlockCursorImpl.h"

inline namespace tessarin {

using namespace testing_support;

TEST(PixelBlockCursor, ChoosesABlockSizeThatSuitsTheRaster) {
    // Narrow rasters get whole rows within a budget of 131072 pixels, as in 131072 / 200 = 655
    // rows. If neither side is small, blocks are 256 × 256, and a width of 3 is rounded up to 4.
    const struct { int32_t columns, rows; SIZE block; } cases[] = {
        {101, 5000, {104, 1260}}, {200, 1000, {200, 655}}, {1000, 100, {1000, 100}}, {1000, 1000, {256, 256}}, {3, 2, {4, 2}}};
    for (const auto& [columns, rows, block] : cases) {
        PixelBlockCursorImpl cursor;
        ASSERT_EQ(cursor.Create(makeRaster({.columns = columns, .rows = rows}).get()), S_OK);
        EXPECT_EQ(cursor.GetBlockSize()->cx, block.cx) << columns;
        EXPECT_EQ(cursor.GetBlockSize()->cy, block.cy) << columns;
    }
}

TEST(PixelBlockCursor, ReadsBlockAfterBlock) {
    const auto dataset = makeDataset({.columns = 5, .rows = 3});
    const auto band = bandOf(dataset);
    for (const bool rawPixels : {false, true}) {
        PixelBlockCursorImpl cursor;
        const SIZE size{2, 2};
        // A source may be replaced as long as no block has been read. In the second round raw
        // pixels take the place of a raster.
        ASSERT_EQ(cursor.Create(makeRaster().get()), S_OK) << "another one takes its place";
        ASSERT_EQ(rawPixels ? cursor.Create(query<IRawPixels>(band).get(), size) : cursor.Create(fullRaster(dataset.get()).get(), &size),
                  S_OK);
        std::string text;
        POINT corner{};
        SIZE extent{};
        ComPtr<IPixelBlock> block;
        while (cursor.GetNext(&block, corner, extent) == S_OK) {
            const PixelPlane plane = planeOf(block.get(), 0);
            text += std::to_string(extent.cx) + 'x' + std::to_string(extent.cy) + ':' + std::to_string(plane.as<uint8_t>()[0]) + ' ';
            // The size is fixed from the first block on, as the same block object is filled again
            // and again.
            EXPECT_EQ(cursor.UpdateBlockSize(&size), S_FALSE);
        }
        // Each entry is the extent inside the raster and the block's first pixel, 10 * row +
        // column. The fifth column and the third row leave blocks of one pixel in width or height,
        // so the last block is 1x1 and starts at row 2, column 4.
        EXPECT_EQ(text, "2x2:0 2x2:2 1x2:4 2x1:20 2x1:22 1x1:24 ");
        EXPECT_FALSE(block);
        EXPECT_EQ(cursor.GetNext(&block, corner, extent), S_FALSE);
        EXPECT_EQ(cursor.Create(fullRaster(dataset.get()).get()), E_FAIL) << "one walk a cursor";
    }
}

// Run in a process of its own by the test below, since the configuration is read once.
TEST(PixelBlockCursor, DISABLED_Profiled) {
    // Requests the titles after all calls.
    const RasterProfile whole(RasterProfile::Node, L"", 0, [] { return std::wstring(L"walk"); });
    PixelBlockCursorImpl cursor;
    POINT corner{};
    SIZE extent{};
    ComPtr<IPixelBlock> block;
    ASSERT_EQ(cursor.Create(makeRaster({.columns = 300, .rows = 300}).get()), S_OK);
    while (cursor.GetNext(&block, corner, extent) == S_OK) {}
}

TEST(PixelBlockCursor, TellsTheProfilerWhatItRead) {
    const TemporaryFolder folder;
    // The temporary stream is closed at the end of this statement, so the file is complete before
    // the child starts.
    std::ofstream(folder / "RasterProfile.cfg") << "[RasterProfile]\nEnable=true\n";
    // The child inherits the variable, so it must be set before the start.
    setenv("NORV_HOME", folder.path().c_str(), 1);
    Process walk;
    // The disabled test needs the extra switch to run, and the filter keeps the child from running
    // this test again, which would start yet another process.
    const bool started = walk.Start(
        L"\"" + GetModuleFileNameW(nullptr)
        + L"\" --gtest_also_run_disabled_tests --gtest_brief=1 --gtest_filter=PixelBlockCursor.DISABLED_Profiled");
    // Removed before the assertion, which may leave the function, so that later tests do not see
    // the variable.
    unsetenv("NORV_HOME");
    ASSERT_TRUE(started && walk.Wait(60'000));
    EXPECT_EQ(walk.ExitCode(), 0);
    std::string reports;
    for (const auto& entry : std::filesystem::directory_iterator(folder / "RasterPerformance")) {
        std::ostringstream text;
        text << std::ifstream(entry.path()).rdbuf();
        reports += text.str();
    }
    EXPECT_NE(reports.find("GetNext (X=0, Y=0, CX="), std::string::npos) << reports;
    // GetNext writes whole numbers and CX, so this title with decimals and W shows that another
    // profiled step has reported its area as well.
    EXPECT_NE(reports.find("(X=0.000000, Y=0.000000, W="), std::string::npos) << reports;
}

TEST(PixelBlockCursor, RefusesWhatItCannotWalk) {
    const auto dataset = makeDataset();
    const auto band = bandOf(dataset);
    PixelBlockCursorImpl cursor;
    EXPECT_EQ(cursor.Create(query<IRawPixels>(band).get(), SIZE{0, 4}), E_INVALIDARG);
    EXPECT_EQ(cursor.Create(static_cast<IRaster*>(nullptr)), E_INVALIDARG);
    ComPtr<IPixelBlock> block;
    POINT corner{};
    SIZE extent{};
    // After refused sources the cursor is still in its initial state, which counts as finished, so
    // this is an end and not an error.
    EXPECT_EQ(cursor.GetNext(&block, corner, extent), S_FALSE);
}

}
