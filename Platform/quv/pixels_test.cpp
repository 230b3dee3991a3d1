/*
 * Checks bit copies, masks, pixel blocks and the stored forms of statistics and colormaps. The
 * stored forms are tested both ways: intact bytes must restore the object, and shortened or
 * altered ones must end in an int32_t exception. The random bytes come from a fixed seed, so a
 * failure can be repeated.
 */
#include <gtest/gtest.h>
#include <random>
#include "quv/quv.h"

using namespace quv;

TEST(Bits, CopyAtEveryOffsetAndLeaveTheirNeighbours) {
    std::mt19937 random(1);
    std::vector<uint8_t> from(16), before(16);
    for (auto& byte : from) byte = uint8_t(random());
    for (auto& byte : before) byte = uint8_t(random());
    // Reads bits from the highest of each byte without using PixelUtil, so that the test cannot
    // share an error with the code it checks.
    const auto bit = [](const std::vector<uint8_t>& bytes, int i) { return bytes[i / 8] >> (7 - i % 8) & 1; };
    for (int fromBit = 0; fromBit < 9; ++fromBit) {
        for (int toBit = 0; toBit < 9; ++toBit) {
            for (const int count : {0, 1, 7, 8, 20, 100}) {
                std::vector<uint8_t> to = before;
                PixelUtil::copyPixels_1bit(to.data(), toBit, from.data(), fromBit, count);
                // All 128 bits are compared, since a copy that spills over into its neighbours
                // would otherwise pass. The longest run ends before bit 108, inside the 16 bytes.
                for (int i = 0; i < 128; ++i) {
                    const bool copied = i >= toBit && i < toBit + count;
                    const int expected = copied ? bit(from, i - toBit + fromBit) : bit(before, i);
                    ASSERT_EQ(bit(to, i), expected) << fromBit << " " << toBit << " " << count;
                }
            }
        }
    }
}

TEST(Bitmap, RectanglesEndAtTheMask) {
    uint8_t bytes[4]{};
    RasterBitmap mask;
    mask.setBuffer(bytes, sizeof bytes);
    mask.setSize(5, 5);
    EXPECT_FALSE(mask.anyValid());
    mask.setRectangle(-3, -3, 99, 99);
    EXPECT_TRUE(mask.allValid());
    EXPECT_EQ(bytes[3], 0x80);  // the pixels past the last one are unchanged
    mask.clearRectangle(4, 4, 4, 4);
    EXPECT_FALSE(mask.allValid());
    mask.clearRectangle(0, 0, 4, 3);
    // With pixel 24 cleared above, this leaves only pixel 23 valid, at column 3 of row 4.
    mask.clearRectangle(0, 4, 2, 4);
    EXPECT_TRUE(mask.anyValid());
    mask.clearRectangle(3, 4, 3, 4);
    EXPECT_FALSE(mask.anyValid());
}

TEST(PixelBlock, ComesBackFromItsBytesOrNotAtAll) {
    QvPixelBlock block;
    block.create(2, 5, 3, 128);
    block.clear(0);
    block.pixels(1)[4] = 77;
    block.mask(1)[0] = 0x20;
    SerializedObject* stored = block.serialize();
    const std::vector<uint8_t> bytes(stored->getObject(), stored->getObject() + stored->getObjectLength());
    const auto load = [](QvPixelBlock& into, const std::vector<uint8_t>& from) {
        std::copy(from.begin(), from.end(), into.allocSerializedObject(from.size())->getObject());
        into.deserialize();
    };
    QvPixelBlock loaded;
    load(loaded, bytes);
    EXPECT_EQ(loaded.planes(), 2);
    EXPECT_EQ(loaded.pixels(1)[4], 77);
    EXPECT_EQ(loaded.mask(1)[0], 0x20);
    // The same block is loaded again, so no plane of the earlier load may remain.
    load(loaded, {});
    EXPECT_EQ(loaded.planes(), 0);

    for (size_t changed = 0; changed < 16; ++changed) {  // sizes that do not fit the bytes
        std::vector<uint8_t> damaged = bytes;
        // Flips the highest and lowest bit of one header byte, so that a number is out of range or
        // no longer fits the 64 bytes that follow the header.
        damaged[changed] ^= 0x81;
        EXPECT_THROW(load(loaded, damaged), int32_t) << changed;
    }
    EXPECT_THROW(load(loaded, {1, 2, 3}), int32_t);
}

TEST(Records, ComeBackFromTheirBytesAndRefuseCutOnes) {
    QvStatistics statistics;
    statistics.pixelCount = 9;
    statistics.mean = 2.5;
    statistics.addIgnoreValue(-1);
    ASSERT_TRUE(statistics.histogramAlloc(3));
    statistics.histogram[2] = 9;
    RasterColormap colormap;
    colormap.type = 3;
    colormap.entries = 2;
    colormap.data = {1, 2, 3, 4, 5, 6};

    const auto check = [](auto& original, auto&& compare) {
        const uint8_t* bytes = nullptr;
        int32_t length = 0;
        ASSERT_EQ(original.serialize(bytes, length), 0);
        auto loaded = original;
        for (int32_t cut = 0; cut < length; ++cut) EXPECT_THROW(loaded.deserialize(bytes, cut), int32_t);
        // Without the reset, values copied from the original would hide a field that deserialize()
        // does not fill. The bytes belong to the original, so they outlast it.
        loaded = {};
        loaded.deserialize(bytes, length);
        compare(loaded);
    };
    check(statistics, [&](const QvStatistics& loaded) {
        EXPECT_EQ(loaded.mean, 2.5);
        EXPECT_EQ(loaded.ignoreValues, statistics.ignoreValues);
        EXPECT_EQ(loaded.histogram, statistics.histogram);
    });
    check(colormap, [&](const RasterColormap& loaded) { EXPECT_EQ(loaded.data, colormap.data); });
}
