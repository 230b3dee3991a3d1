/*
 * Runs small rasters and pixel blocks through SegmentAttributes and compares the segment numbers,
 * the count and the largest size with results worked out by hand. The raster tests go through
 * number(), which supplies a fresh target and collects the outputs; the block test calls the block
 * methods directly with labels it places itself. Because the numbers depend on the tile size, the
 * random test compares a tiled run with a single-tile run up to renaming.
 */
#include <gtest/gtest.h>
#include <map>
#include <random>
#include "Modules/testing/testing.h"
#include "analysis/segments/SegmentAttributes.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

// count is one more than the highest number, because 0 is counted as well: four segments give 5.
struct Numbered { HRESULT hr = S_OK; int32_t count = 0; double largest = 0; ComPtr<IRaster> raster; };

Numbered number(const RasterSpec& segmented, int32_t tileWidth, int32_t tileHeight, bool interOnly = false) {
    Numbered made;
    made.raster = makeRaster({.columns = segmented.columns, .rows = segmented.rows, .type = rstPixelS32,
                              .values = std::vector<double>(size_t(segmented.columns * segmented.rows), NAN), .noData = -2147483647});
    made.hr = SegmentAttributes(tileWidth, tileHeight, false)
                  .CreateIndexRasterFromSegmentRaster(makeRaster(segmented).get(), made.raster.get(), made.count, made.largest, interOnly);
    return made;
}

const RasterSpec image = {.columns = 6, .rows = 4, .values = {1, 1, 2, 2, 2, 2, 1, 3, 3, 2, 2, 2, 1, 1, 3, 4, 4, 2, 1, 1, 1, 4, 4, 2}};

}

TEST(IndexRaster, EachSegmentHasOneNumber) {
    // The first case holds the 6 by 4 image in one tile. The second needs four tiles of 3 by 2, so
    // segments have to be joined across tile borders and come out with other numbers.
    const struct { int32_t width, height; const char* expected;
    } cases[] = {{1024, 1024, "4 4 3 3 3 3 / 4 2 2 3 3 3 / 4 4 2 1 1 3 / 4 4 4 1 1 3"},
                 {3, 2, "2 2 1 1 1 1 / 2 3 3 1 1 1 / 2 2 3 4 4 1 / 2 2 2 4 4 1"}};
    for (const auto& c : cases) {
        const Numbered numbered = number(image, c.width, c.height);
        ASSERT_EQ(numbered.hr, S_OK);
        EXPECT_EQ(pixels(numbered.raster.get()), c.expected);
        EXPECT_EQ(numbered.count, 5);
        // The value 2 covers 4 + 3 + 1 + 1 = 9 pixels, one more than the value 1.
        EXPECT_EQ(numbered.largest, 9);
    }
    // One tile covers the whole image, so no segment crosses a tile border and interOnly numbers
    // none of them.
    const Numbered inter = number(image, 1024, 1024, true);
    EXPECT_EQ(pixels(inter.raster.get(), 0, 0, 2, 1), "-1 -1");
    EXPECT_EQ(inter.count, 1);
    EXPECT_EQ(inter.largest, 9);
    RasterSpec deep = image;
    deep.type = rstPixelU16;
    EXPECT_EQ(number(deep, 3, 2).hr, E_FAIL);
}

// Tiles without a valid pixel must not overwrite the labels of their neighbours.
TEST(IndexRaster, TilesOfNothing) {
    const Numbered numbered = number(
        {.columns = 8, .rows = 8, .noData = 0, .value = [](int32_t column, int32_t, int32_t) { return column < 4 ? NAN : 1; }}, 4, 4);
    ASSERT_EQ(numbered.hr, S_OK);
    EXPECT_EQ(pixels(numbered.raster.get()), [] {
        std::string rows;
        for (int32_t row = 0; row < 8; ++row) rows += std::string(row ? " / " : "") + ". . . . 1 1 1 1";
        return rows;
    }());
    EXPECT_EQ(numbered.count, 2);
    // The valid half has 4 columns and 8 rows, 32 pixels that lie in two tiles and must become one
    // segment.
    EXPECT_EQ(numbered.largest, 32);
}

TEST(IndexRaster, TilesChangeNothingButTheNumbers) {
    std::mt19937 random(3);
    for (int32_t round = 0; round < 40; ++round) {
        RasterSpec spec = {.columns = 13, .rows = 11, .noData = 0};
        const uint32_t colours = 1 + random() % 3, gaps = 2 + random() % 6;
        // One pixel in gaps, between a half and a seventh of them on average, gets no value.
        for (int32_t i = 0; i < 13 * 11; ++i) spec.values.push_back(random() % gaps ? 1 + random() % colours : NAN);
        const Numbered whole = number(spec, 64, 64), tiled = number(spec, 1 + int32_t(random() % 9), 1 + int32_t(random() % 9));
        ASSERT_EQ(whole.hr, S_OK);
        ASSERT_EQ(tiled.hr, S_OK);
        EXPECT_EQ(tiled.count, whole.count);
        EXPECT_EQ(tiled.largest, whole.largest);
        const auto a = readPixels(whole.raster.get()), b = readPixels(tiled.raster.get());
        std::map<double, double> counterpart;
        for (size_t i = 0; i < a.size(); ++i) {
            ASSERT_EQ(std::isnan(a[i]), std::isnan(b[i])) << i;
            if (!std::isnan(a[i])) {
                // emplace keeps the first partner, so a segment that the tiling splits fails here.
                // Two segments merged into one would pass, but then the counts compared above
                // differ.
                ASSERT_EQ(counterpart.emplace(a[i], b[i]).first->second, b[i]) << "round " << round << ", pixel " << i;
            }
        }
    }
}

TEST(IndexBlock, TakesLabelsFromEarlierBlocks) {
    const SegmentAttributes attributes;
    int32_t count = 0;
    double largest = 0;
    const auto segmented = makeBlock(1, 4, 4, rstPixelU8, std::vector<double>(16, 1));
    // In the first case the pixel at row 2, column 1 has label 2 on its left and label 1 above, so
    // both merge and the count is 2, with 0 included. Labels 1 and 3 leave a gap and are refused.
    const struct { std::vector<double> labels; HRESULT result; int32_t count; } cases[] = {
        {{1, 0, 0, 0, 0, 0, 0, 0, 2, 0, 0, 0, 0, 0, 0, 0}, S_OK, 2}, {{1, 0, 0, 0, 0, 0, 0, 0, 3, 0, 0, 0, 0, 0, 0, 0}, E_FAIL, 0}};
    for (const auto& c : cases) {
        EXPECT_EQ(
            attributes.CreateIndexBlockFromSegmentBlock(segmented.get(), makeBlock(1, 4, 4, rstPixelS32, c.labels).get(), count, largest),
            c.result);
        if (c.result == S_OK) { EXPECT_EQ(count, c.count); }
    }

    // Only the last band differs; and pixels that a larger index already numbers are left out.
    std::vector<double> colours(25 * 3, 7);
    // Pixel 12 is the centre of the 5 by 5 block. Of the 3 by 3 inner pixels, 8 form a ring around
    // it, hence a count of 3 and a largest size of 8.
    colours[25 * 2 + 12] = 8;
    const auto image = makeBlock(3, 5, 5, rstPixelU8, colours), index = makeBlock(1, 5, 5, rstPixelS32, std::vector<double>(25));
    ASSERT_EQ(attributes.CreateIndexBlockFromSegmentBlock(image.get(), index.get(), count, largest), S_OK);
    EXPECT_EQ(count, 3);
    EXPECT_EQ(largest, 8);
    EXPECT_EQ(attributes.CreateIntraIndexBlockFromSegmentBlock(makeBlock(1, 5, 5, rstPixelS32, std::vector<double>(25, 1)).get(),
                                                               image.get(), index.get(), count, largest),
              S_FALSE);
    EXPECT_EQ(count, 0);
    EXPECT_EQ(attributes.CreateIndexBlockFromSegmentBlock(makeBlock(2, 5, 5, rstPixelU8).get(), index.get(), count, largest), E_INVALIDARG);

    BitMask mask(3, 1);
    mask.SetValid(0);
    mask.SetValid(2);
    std::vector<int32_t> pixelToIndex, indexToPixel;
    ASSERT_EQ(attributes.SetupMapperVec(mask, pixelToIndex, indexToPixel), S_OK);
    EXPECT_EQ(pixelToIndex, (std::vector<int32_t>{0, -1, 1}));
    EXPECT_EQ(indexToPixel, (std::vector<int32_t>{0, 2}));
}

}
