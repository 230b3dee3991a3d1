/*
 * Checks shrinking, merging, statistics and histograms on tiles of one to nine pixels, small
 * enough to work out the expected values by hand. makeBand describes the band, and Tile supplies
 * bytes in the layout that RasterTile expects, the pixels followed by the mask.
 */
#include <algorithm>
#include <cstring>
#include <gtest/gtest.h>
#include <limits>
#include "quv/quv.h"

using namespace quv;

namespace {

constexpr float nan = std::numeric_limits<float>::quiet_NaN();

// The pixel type goes into the upper 16 bits and bit 8 marks interleaved bands; the compression
// bits stay 0.
QvRasterBand makeBand(int32_t pixelType, int32_t side, uint32_t flags = 0, bool interleaved = false) {
    QvRasterBand band{};
    band.bandTypes = uint32_t(pixelType) << 16 | (interleaved ? 1u << 8 : 0);
    band.bandFlags = flags;
    band.tileWidth = band.tileHeight = side;
    return band;
}

struct Tile {  // its bytes, and the engine's view of them
    Tile(const RasterTile& codec, uint8_t value, int32_t length)
        : bytes(codec.pixelAndMaskBytes(), value), data{bytes.data(), nullptr, length} {
        std::memset(bytes.data() + codec.pixelBytes(), 0xFF, codec.maskBytes());
        data.mask = bytes.data() + codec.pixelBytes();
    }
    // Must be declared before `data`, whose initializer takes the address of these bytes.
    std::vector<uint8_t> bytes;
    RasterTileData data;
};

}

TEST(Interpolation, TakesFourPixelsAndLeavesOutInvalidOnes) {
    // Child 3 alone exists, so only the last parent pixel gets a value. With mask 1001 the mean is
    // (10 + 20) / 2 = 15. Method 3 also yields a mean, since its 4 x 4 pixels would leave the
    // mosaic. With 0x2000 the first pixel, 7, is expected instead of the mean, 4.
    const struct { uint32_t method; uint8_t pixels[4]; uint8_t mask; int value; } cases[] = {
        {1, {1, 2, 3, 4}, 0b1111, 1}, {1, {1, 2, 3, 4}, 0b0110, 2}, {2, {1, 2, 3, 5}, 0b1111, 3}, {2, {10, 0, 0, 20}, 0b1001, 15},
        {2, {1, 2, 3, 4}, 0b0000, -1}, {3, {1, 2, 3, 5}, 0b1111, 3}, {2 | 0x2000, {7, 2, 3, 4}, 0b1111, 7},
    };
    for (const auto& [method, pixels, mask, value] : cases) {
        RasterTile codec((RasterBand(makeBand(64, 2, method))));
        Tile child(codec, 0, codec.pixelAndMaskBytes()), parent(codec, 99, 0);
        std::copy_n(pixels, 4, child.bytes.begin());
        child.bytes[4] = uint8_t(mask << 4);
        const RasterTileData children[4] = {{}, {}, {}, child.data};
        codec.interpolate(children, parent.data);
        EXPECT_EQ(parent.data.length, value < 0 ? 0 : codec.pixelAndMaskBytes());
        if (value < 0) continue;
        EXPECT_EQ(parent.bytes[3], value) << method;
        // Pixel 3 has the bit 0x80 >> 3.
        EXPECT_EQ(parent.data.mask[0], 0x10);
    }
}

TEST(Interpolation, OddTilesInterleavedBandsAndNumbersThatAreNone) {
    RasterTile colour((RasterBand(makeBand(64, 3, 2, true))));
    std::vector<Tile> tiles;
    // Growing the vector moves the tiles, and a moved std::vector keeps its storage, so the
    // pointers in `data` stay valid.
    for (int i = 0; i < 4; ++i) tiles.emplace_back(colour, uint8_t(i * 40), colour.pixelBytes());
    for (Tile& tile : tiles) tile.bytes[1] = 255;  // the green of each first pixel
    const RasterTileData children[4] = {tiles[0].data, tiles[1].data, tiles[2].data, tiles[3].data};
    Tile parent(colour, 0, 0);
    colour.interpolate(children, parent.data);
    EXPECT_EQ(parent.data.length, colour.pixelBytes());
    EXPECT_EQ(parent.bytes[0], 0);
    // The mean of 255, 0, 0 and 0 is 63.75, rounded to 64.
    EXPECT_EQ(parent.bytes[1], 64);
    EXPECT_EQ(parent.bytes[4 * 3], 60);  // the central pixel uses all four tiles

    RasterTile numbers((RasterBand(makeBand(258, 1, 2))));
    // The tiles have one pixel each and no mask, so NaN has to be recognized by its value: (4 + 8)
    // / 2 = 6.
    const float values[4] = {nan, 4, nan, 8};
    RasterTileData singles[4];
    for (int i = 0; i < 4; ++i) singles[i] = {reinterpret_cast<uint8_t*>(const_cast<float*>(values + i)), nullptr, 4};
    Tile number(numbers, 0, 0);
    numbers.interpolate(singles, number.data);
    float found;
    std::memcpy(&found, number.bytes.data(), 4);
    EXPECT_EQ(found, 6);
}

TEST(Merge, StoredPixelsShowThroughOrAreErased) {
    // Masks read from left to right, pixel 0 first. In `pixels`, n is a new pixel, s a stored one,
    // and a dot one whose value does not matter.
    const struct { int32_t mode, newMask, storedMask; const char* pixels; int mask; } cases[] = {
        {0, 0b1100, 0b1111, "nnss", 0b1111}, {0, 0b1100, 0b1010, "nns.", 0b1110}, {0, 0b1100, 0, "nn..", 0b1100}, {0, 0, 0, "....", 0},
        {2, 0b1100, 0b1111, "ss..", 0b1100}, {2, 0b1100, 0b0110, ".s..", 0b0100}, {2, 0b0011, 0b1100, "....", 0},
    };
    for (const int32_t type : {32, 64, 512}) {
        for (const auto& [mode, newMask, storedMask, pixels, mask] : cases) {
            RasterTile codec((RasterBand(makeBand(type, 2))));
            codec.setMergeMode(mode);
            Tile fresh(codec, 0x11, 0), stored(codec, 0x22, 0);
            *fresh.data.mask = uint8_t(newMask << 4);
            *stored.data.mask = uint8_t(storedMask << 4);
            codec.setDecodedData(fresh.bytes.data(), codec.pixelAndMaskBytes());
            int32_t length = codec.pixelAndMaskBytes();
            codec.merge(stored.bytes.data(), stored.data.mask, length);
            EXPECT_EQ(length, mask == 0 ? 0 : mask == 15 ? codec.pixelBytes() : codec.pixelAndMaskBytes());
            EXPECT_EQ(codec.decodedData()[codec.pixelBytes()], mask << 4);
            for (int i = 0; i < 4; ++i) {
                // The low four bits are 1 in new pixels and 2 in stored ones. With type 32 two
                // pixels share a byte, the first in its upper half; with type 512 a pixel takes 8
                // bytes.
                const int value = type == 32 ? codec.decodedData()[i / 2] >> (i % 2 ? 0 : 4) & 15 : codec.decodedData()[i * type / 64] & 15;
                EXPECT_TRUE(pixels[i] == '.' || value == (pixels[i] == 'n' ? 1 : 2)) << type << " " << mode << pixels;
            }
        }
    }
}

TEST(Statistics, CountValidPixelsOnlyAndAddUp) {
    RasterTile codec((RasterBand(makeBand(65, 2))));
    Tile tile(codec, 0, codec.pixelAndMaskBytes());
    const int8_t values[4] = {-128, 2, 4, 100};
    std::memcpy(tile.bytes.data(), values, 4);
    *tile.data.mask = 0xE0;
    QvStatistics statistics;
    statistics.addIgnoreValue(-128);
    QvStatistics* list[] = {&statistics};
    std::vector<double> bins(256);
    // The second call adds to the first. Each contributes 2 and 4, as -128 is ignored and 100 is
    // masked out, so the count is 4 and each value is 1 from the mean.
    for (int i = 0; i < 2; ++i) codec.calculateStats(tile.bytes.data(), tile.data.length, list, 1, bins.data());
    EXPECT_EQ(statistics.pixelCount, 4);
    EXPECT_EQ(statistics.minimum, 2);
    EXPECT_EQ(statistics.maximum, 4);
    EXPECT_EQ(statistics.mean, 3);
    EXPECT_DOUBLE_EQ(statistics.standardDeviation, 1);
    EXPECT_EQ(bins[130], 2);  // bin 0 is -128
    EXPECT_EQ(bins[0], 0);
}

TEST(Statistics, BinsByTheirFunction) {
    RasterTile codec((RasterBand(makeBand(129, 2))));
    const int16_t values[4] = {-10, -9, 0, 10};
    const auto count = [&](QV_BIN_FUNCTION_TYPE function, int32_t bins) {
        QvStatistics range;
        range.minimum = -10;
        range.maximum = 10;
        range.binFunction = function;
        range.binCount = bins;
        range.binTable = {-10, 5};
        std::vector<double> histogram(256);
        codec.getHistogram(reinterpret_cast<const uint8_t*>(values), 8, range, histogram.data());
        histogram.resize(bins);
        return histogram;
    };
    // Bins are 5 wide: -10 and -9 fall into the first, 0 into the third, and the maximum, 10, into
    // the last instead of a fifth.
    EXPECT_EQ(count(QV_BIN_EQUAL, 4), (std::vector<double>{2, 0, 1, 1}));
    // One bin per value from the minimum: -10 and -9 fill the two bins, and 0 and 10 lie beyond
    // them.
    EXPECT_EQ(count(QV_BIN_UNIQUE, 2), (std::vector<double>{1, 1}));
    // Table entries are upper limits that belong to their bin: -10 is in the first, -9 and 0 in
    // the second, and 10 is above both limits.
    EXPECT_EQ(count(QV_BIN_TABLE, 3), (std::vector<double>{1, 2, 1}));
}
