/*
 * Checks tile ranges, level counts and band geometry against fixed numbers. Many cases lie around
 * tile 0, where halving by a shift and by a division differ, and some have a single row or column.
 */
#include <gtest/gtest.h>
#include "quv/quv.h"

using namespace quv;

namespace {

void expectRange(const IntEnvelope& found, const IntEnvelope& expected) {
    EXPECT_EQ(found.minColumn, expected.minColumn);
    EXPECT_EQ(found.minRow, expected.minRow);
    EXPECT_EQ(found.maxColumn, expected.maxColumn);
    EXPECT_EQ(found.maxRow, expected.maxRow);
}

QvRasterBand makeBand(QvEnvelope extent, int32_t width, int32_t height, double originX, double originY) {
    QvRasterBand band{};
    band.extent = extent;
    band.width = width;
    band.height = height;
    band.tileWidth = band.tileHeight = 128;
    band.blockOriginX = originX;
    band.blockOriginY = originY;
    return band;
}

}

TEST(TileRange, SplitsAtZeroAndEndsForEveryRange) {
    // {-1, -1, 5, 0} splits into four parts; those with columns 0 to 5 need the most halvings (5,
    // 2, 1, 0), hence 3 levels. {-1, 0, 0, 0} has two parts of one tile each and needs none.
    const struct { IntEnvelope tiles; size_t parts; int32_t levels; } cases[] = {
        {{0, 0, 0, 0}, 1, 0}, {{0, 0, 1, 1}, 1, 1}, {{5, 0, 6, 0}, 1, 2}, {{-1, 0, 0, 0}, 2, 0}, {{-1, -1, 5, 0}, 4, 3},
        {{-2, -3, -1, -1}, 1, 2},
        {{1, 1, 0, 0}, 0, 0},
    };
    for (const auto& [tiles, parts, levels] : cases) {
        EXPECT_EQ(tiles.split().size(), parts);
        EXPECT_EQ(Pyramid::getMaxLevel(tiles), levels) << tiles.minColumn;
    }
    expectRange(IntEnvelope{5, 0, 6, 0}.square(), {4, 0, 7, 3});
    expectRange(IntEnvelope{-2, -3, -1, -1}.square(), {-4, -4, -1, -1});
    expectRange(IntEnvelope{-1, 0, 0, 0}.square(), {-1, 0, 0, 0});
    // -3 >> 1 is -2, where a division would give -1.
    expectRange(IntEnvelope{-3, -1, 3, 1}.getByLevel(1), {-2, -1, 1, 0});
}

TEST(Pyramid, HalvesUntilTheLongerSideIsShort) {
    // 40000 pixels are 156.25 after 8 halvings and 78.1 after 9. Skipping the first level matters
    // only where the result would be 1, so 257 rows still give 2.
    const struct { int32_t width, height; bool skips; int32_t levels; } cases[] = {
        {128, 1, false, 0}, {129, 1, false, 1}, {129, 1, true, 0}, {1, 257, true, 2}, {40000, 40000, false, 9},
    };
    for (const auto& [width, height, skips, levels] : cases) EXPECT_EQ(Pyramid::getMaxLevel(width, height, skips), levels) << width;
}

TEST(BandGeometry, TilesAreCountedFromTheGridOrigin) {
    // 384 columns, the grid's first tile being the second of the raster
    const RasterBand grown(makeBand({-127.5, 0.5, 255.5, 255.5}, 384, 256, 0.5, 255.5));
    // Column centre -127.5 lies 128 cells left of the origin 0.5, so the first pixel is -128 and
    // the last one 255.
    expectRange(grown.getBlockExtentByLevel(0), {-1, 0, 1, 1});
    expectRange(grown.getBlockExtentByLevel(1), {-1, 0, 0, 0});
    expectRange(grown.getBlockExtentByLevel({-0.5, 200.5, 0.5, 200.5}, 0), {-1, 0, 0, 0});
    double x, y;
    grown.GetTileOrigin(x, y);
    EXPECT_EQ(x, -127.5);
    EXPECT_EQ(y, 255.5);
    EXPECT_TRUE(grown.isOriginMovedCorner({-5, 0, 10, 10}));
    EXPECT_FALSE(grown.isOriginMovedCorner({0.1, 0, 10, 10}));

    // the extent of a single column gives no cell size
    expectRange(RasterBand(makeBand({7, 0, 7, 299}, 1, 300, 7, 299)).getBlockExtentByLevel(0), {0, 0, 0, 2});
}
