/*
 * Runs whole scans and compares the sequence of blocks: a table gives the expected order for
 * several modes on small grids with blocks of one pixel, and a second test checks how blocks are
 * clipped at the right and bottom edges. Both set mode, size and block size in this order before
 * the first ScanBlock.
 */
#include <gmock/gmock.h>
#include "raster/RasterScan.h"

inline namespace tessarin {

namespace {

// The two numbers are written without a separator, so a grid may have at most 10 blocks in each
// direction to stay readable.
std::string walk(SIZE size, SIZE blockSize, int32_t mode) {  // "column row" of each block
    RasterScan scan;
    scan.SetMode(norvRasterScanModeEnum(mode));
    scan.SetSize(size);
    scan.SetBlockSize(blockSize);
    std::string text;
    POINT corner{};
    SIZE extent{};
    while (scan.ScanBlock(corner, extent)) text += std::to_string(corner.x / blockSize.cx) + std::to_string(corner.y / blockSize.cy) + ' ';
    return text;
}

}

TEST(RasterScan, VisitsBlocksInTheOrderOfTheMode) {
    const struct { SIZE size; int32_t mode; const char* blocks; } cases[] = {
        {{3, 2}, 0, "00 10 20 01 11 21 "},
        {{3, 2}, 1, "00 10 20 21 11 01 "},
        {{3, 2}, 2, "00 10 20 21 11 01 "},
        {{4, 4}, 3, "00 01 11 10 20 21 31 30 33 32 22 23 13 12 02 03 "},
        {{2, 3}, 3, "00 01 11 10 02 12 "},
        {{1, 8}, 4, "00 04 02 06 01 03 05 07 "},
        {{1, 5}, 4, "00 04 02 01 03 "},
        {{1, 1}, 4, "00 "},
        {{0, 4}, 0, ""},
        {{3, 2}, -1, ""},
    };
    for (const auto& [size, mode, blocks] : cases) EXPECT_EQ(walk(size, {1, 1}, mode), blocks) << mode;
}

TEST(RasterScan, CutsBlocksAtTheEdges) {
    RasterScan scan;
    scan.SetMode(norvScanAlternatingRows);
    scan.SetSize({1000, 800});
    // A block size without width yields no blocks, but the same scan accepts a proper one
    // afterwards.
    EXPECT_EQ(scan.SetBlockSize({0, 256}), 0);
    ASSERT_EQ(scan.SetBlockSize({256, 256}), 1);
    std::vector<std::array<int32_t, 4>> blocks;
    POINT corner{};
    SIZE extent{};
    while (scan.ScanBlock(corner, extent)) blocks.push_back({corner.x, corner.y, extent.cx, extent.cy});
    ASSERT_EQ(blocks.size(), 16u);
    // Row 1 runs from the right and starts in column 3, where 1000 - 768 = 232 pixels are left.
    // Row 3 ends in column 0 with 800 - 768 = 32 pixels of height.
    EXPECT_EQ(blocks[4], (std::array{768, 256, 232, 256}));
    EXPECT_EQ(blocks[15], (std::array{0, 768, 256, 32}));
}

}
