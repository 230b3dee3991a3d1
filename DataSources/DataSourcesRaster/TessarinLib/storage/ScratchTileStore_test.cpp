/*
 * Checks the scratch store through its public calls, with TEMP pointing to a folder that belongs
 * to the test. Blocks are compared as text: a dot is an invalid pixel, a slash separates rows and
 * a bar separates planes. The cases cover clipping and tile borders, planes and pixel types, the
 * folders left on disk, and a write that fails halfway.
 */
#include <csignal>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include "Modules/testing/testing.h"
#include "storage/ScratchTileStore.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

static_assert(!std::is_copy_constructible_v<WrensTempRasterDs>, "a copy would delete the tiles of both");

struct ScratchTileStore : testing::Test {
    ScratchTileStore() { setenv("TEMP", folder.path().c_str(), 1); }
    ~ScratchTileStore() override { unsetenv("TEMP"); }

    std::string read(int32_t x, int32_t y, int32_t width, int32_t height, int32_t planes = 1, rstPixelType type = rstPixelS32) {
        // Starts with 77 in each pixel, so that one which Read leaves alone shows up in the text.
        const auto block = makeBlock(planes, width, height, type, std::vector<double>(size_t(planes * width * height), 77));
        check(store.Read(makePnt(x, y).get(), block.get()));
        return pixelsOfBlock(block.get());
    }
    size_t folders() const { return size_t(std::distance(std::filesystem::directory_iterator(folder.path()), {})); }

    // Declared before the store and therefore destroyed after it, so the store can still delete
    // its own folder inside.
    TemporaryFolder folder;
    WrensTempRasterDs store;
};

}

TEST_F(ScratchTileStore, KeepsBlocksWherever) {
    ASSERT_EQ(store.Init(L"test", 7, 5, 3), S_OK);
    // Tiles of 3 pixels make this block touch four of them.
    ASSERT_EQ(store.Write(makePnt(1, 1).get(), makeBlock(1, 3, 3, rstPixelS32, {1, 2, 3, 4, NAN, 6, 7, 8, 9}).get()), S_OK);
    ASSERT_EQ(store.Write(makePnt(0, 0).get(), makeBlock(1, 1, 1, rstPixelS32, {5}).get()), S_OK);  // into an existing tile
    // Only the 10 lies inside the raster, at its last pixel.
    ASSERT_EQ(store.Write(makePnt(6, 4).get(), makeBlock(1, 2, 2, rstPixelS32, {10, 11, 12, 13}).get()), S_OK);  // over the edge
    ASSERT_EQ(store.Write(makePnt(-9, 9).get(), makeBlock(1, 2, 2, rstPixelS32, {1, 1, 1, 1}).get()), S_OK);  // outside
    // Starts one column left of the raster and ends one column and one row beyond it, so the 5 of
    // pixel (0, 0) comes second.
    EXPECT_EQ(read(-1, 0, 9, 6),
              ". 5 . . . . . . . / . . 1 2 3 . . . . / . . 4 . 6 . . . . / . . 7 8 9 . . . . / . . . . . . . 10 . / . . . . . . . . .");
    EXPECT_EQ(read(2, 2, 2, 2), ". 6 / 8 9");
}

TEST_F(ScratchTileStore, AllPlanesBeginInvalid) {
    ASSERT_EQ(store.Init(L"test", 4, 4, 4), S_OK);
    ASSERT_EQ(store.Write(makePnt(0, 0).get(), makeBlock(2, 1, 1, rstPixelU8, {1, 2}).get()), S_OK);
    EXPECT_EQ(read(0, 0, 2, 1, 2, rstPixelU8), "1 . | 2 .");
    EXPECT_EQ(read(2, 2, 1, 1, 2, rstPixelU8), ". | .");
    // The stored tile has two planes and cannot be loaded into a block of one.
    EXPECT_EQ(store.Write(makePnt(0, 0).get(), makeBlock(1, 1, 1, rstPixelU8, {1}).get()), E_FAIL) << "other planes";
    EXPECT_EQ(store.Write(makePnt(0, 0).get(), makeBlock(1, 1, 1, rstPixelC64).get()), E_NOTIMPL);
}

TEST_F(ScratchTileStore, LeavesNothingBehind) {
    for (const auto& [prefix, width, tileSize] : {std::tuple(L"", 4, 4), {L"test", 0, 4}, {L"test", 4, 1}})
        EXPECT_EQ(store.Init(prefix, width, 4, tileSize), E_FAIL);
    ASSERT_EQ(store.Init(L"test", 4, 4, 2), S_OK);
    ASSERT_EQ(store.Write(makePnt(0, 0).get(), makeBlock(1, 4, 4, rstPixelU8, std::vector<double>(16)).get()), S_OK);
    // No Clear in between: Init itself has to remove the first folder.
    ASSERT_EQ(store.Init(L"again", 4, 4, 2), S_OK);
    EXPECT_EQ(folders(), 1u);
    struct stat status;
    ASSERT_EQ(stat(std::filesystem::directory_iterator(folder.path())->path().c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0700u) << "nobody else's business";
    store.Clear();
    EXPECT_EQ(folders(), 0u);
}

// A tile that cannot be written completely is a failure, and the old one stays.
TEST_F(ScratchTileStore, FullDisk) {
    ASSERT_EQ(store.Init(L"test", 64, 64, 64), S_OK);
    ASSERT_EQ(store.Write(makePnt(0, 0).get(), makeBlock(1, 1, 1, rstPixelS32, {5}).get()), S_OK);
    std::vector<double> noise(64 * 64);
    // Varied values keep the tile far above the limit of 2000 bytes: the pixels alone take 64 * 64
    // * 4 = 16384.
    for (size_t i = 0; i < noise.size(); ++i) noise[i] = double(i * 2654435761 % 2147483647);
    const auto block = makeBlock(1, 64, 64, rstPixelS32, noise);
    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    // By default this signal ends the process when a file exceeds the limit; ignored, it lets the
    // write fail with an error instead.
    const auto handler = std::signal(SIGXFSZ, SIG_IGN);
    const rlimit small{2000, limit.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    const HRESULT hr = store.Write(makePnt(0, 0).get(), block.get());
    // Restored before any expectation, since the limit applies to the whole process.
    setrlimit(RLIMIT_FSIZE, &limit);
    std::signal(SIGXFSZ, handler);
    EXPECT_EQ(hr, E_FAIL);
    EXPECT_EQ(read(0, 0, 2, 1), "5 .");
}

}
