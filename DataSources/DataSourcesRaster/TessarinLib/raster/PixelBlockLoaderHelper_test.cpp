/*
 * Checks the two ways of getting pixels out of a loader: chunks of consecutive rows through
 * NextRows, and windows through CopyWindow. chunksOf drains a loader and copies what it hands out,
 * for comparison with expected pixel bytes and mask bits. NAN in a source marks an invalid pixel,
 * whose mask bit is 0. In the text form of a window, a dot is an invalid pixel and a slash
 * separates rows.
 */
#include <gmock/gmock.h>
#include "Modules/testing/testing.h"
#include "raster/PixelBlockLoaderHelper.h"

inline namespace tessarin {

using namespace testing_support;
using testing::ElementsAre;

namespace {

struct Chunk { std::vector<uint8_t> pixels, mask; };

std::vector<Chunk> chunksOf(IPixelBlock* block, int32_t rows) {
    PixelBlockLoaderHelper loader;
    EXPECT_EQ(loader.Init(block, 0), S_OK);
    loader.SetRowsPerChunk(rows);
    std::vector<Chunk> chunks;
    for (;;) {
        // Reset in each round: null pixels are the end signal, so a call that fails without
        // setting them ends the loop too.
        int32_t pixelBytes = 0, maskBytes = 0;
        const uint8_t *pixels = nullptr, *mask = nullptr;
        EXPECT_EQ(loader.NextRows(&pixelBytes, &pixels, &maskBytes, &mask), S_OK);
        if (!pixels) return chunks;
        // Copied, because callers pass a temporary block that may be gone when the chunks are
        // compared.
        chunks.push_back({{pixels, pixels + pixelBytes}, {mask, mask + maskBytes}});
    }
}

}

TEST(PixelBlockLoader, HandsOutRowsPlaneAfterPlane) {
    // Three rows in chunks of two give 2 + 1 rows per plane, hence four chunks for two planes.
    const auto chunks = chunksOf(makeBlock(2, 3, 3, rstPixelU8, {1, 2, 3, 4, NAN, 6, 7, 8, 9, 11, 12, 13, 14, 15, 16, 17, 18, NAN}).get(),
                                 2);
    ASSERT_EQ(chunks.size(), 4u);
    EXPECT_THAT(chunks[0].pixels, ElementsAre(1, 2, 3, 4, testing::_, 6));
    // Mask bits have no padding between rows: 111 and 101 become 111101. The two unused bits are
    // masked out.
    EXPECT_EQ(chunks[0].mask[0] & 0xFC, 0b11110100);
    EXPECT_THAT(chunks[1].pixels, ElementsAre(7, 8, 9));
    EXPECT_EQ(chunks[1].mask[0] & 0xE0, 0b11100000);
    EXPECT_THAT(chunks[2].pixels, ElementsAre(11, 12, 13, 14, 15, 16));
    EXPECT_EQ(chunks[3].mask[0] & 0xE0, 0b11000000) << "begins with the row's first bit";
}

TEST(PixelBlockLoader, PacksSmallPixelsRowByRow) {
    // Pixels, unlike mask bits, start each row on a new byte, first pixel in the highest bits: 1 0
    // 1 gives 101 and five zero bits.
    EXPECT_THAT(chunksOf(makeBlock(1, 3, 2, rstPixelU1, {1, 0, 1, 0, 1, 1}).get(), 0)[0].pixels, ElementsAre(0b10100000, 0b01100000));
    EXPECT_THAT(chunksOf(makeBlock(1, 3, 2, rstPixelU2, {1, 2, 3, 3, 0, 1}).get(), 0)[0].pixels, ElementsAre(0b01101100, 0b11000100));
    EXPECT_THAT(chunksOf(makeBlock(1, 3, 2, rstPixelU4, {1, 2, 3, 15, 0, 9}).get(), 0)[0].pixels, ElementsAre(0x12, 0x30, 0xF0, 0x90));
}

TEST(PixelBlockLoader, CutsWindowsOfAnySize) {
    const auto source = makeBlock(1, 3, 2, rstPixelS16, {1, 2, 3, 4, NAN, 6});
    PixelBlockLoaderHelper loader;
    ASSERT_EQ(loader.Init(source.get(), 0), S_OK);
    // The last two numbers place the source inside the window: in the second case it begins at
    // column 1, row 1, and what it does not cover stays invalid.
    const struct { int32_t sourceColumn, sourceRow, width, height, column, row; const char* pixels; } cases[] = {
        {1, 0, 2, 2, 0, 0, "2 3 / . 6"},
        {0, 0, 4, 3, 1, 1, ". . . . / . 1 2 3 / . 4 . 6"},  // larger than the window before
        {2, 1, 2, 2, 0, 0, "6 . / . ."},
        {-1, -1, 2, 2, 0, 0, ". . / . 1"},
        {5, 0, 2, 1, 0, 0, ". ."},
    };
    for (const auto& c : cases) {
        ComPtr<IPixelBlock> window;
        ASSERT_EQ(loader.CopyWindow(c.sourceColumn, c.sourceRow, c.width, c.height, c.column, c.row, 0, &window), S_OK);
        EXPECT_EQ(pixelsOfBlock(window.get()), c.pixels);
    }
    ComPtr<IPixelBlock> window;
    EXPECT_EQ(loader.CopyWindow(0, 0, 2, 2, 0, 0, 1, &window), E_FAIL) << "no such plane";

    ASSERT_EQ(loader.Init(source.get(), 2), S_OK);
    ASSERT_EQ(loader.CopyWindow(2, 0, 2, 2, 0, 0, 0, &window), S_OK);
    EXPECT_EQ(pixelsOfBlock(window.get()), "3 0 / 6 0") << "valid beyond the source";
}

}
