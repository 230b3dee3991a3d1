/*
 * Encodes tiles with RasterTile, decodes them and compares: exactly for lossless methods, within a
 * tolerance for images, and by length for noise. Damaged bytes are decoded too, to see that
 * nothing is written past the tile. Encoded tiles are read from outputBuffer() + 4, because
 * RasterTile leaves four bytes in front of them. The random generators have fixed seeds, so a
 * failure can be repeated.
 */
#include <algorithm>
#include <cmath>
#include <cstring>
#include <gtest/gtest.h>
#include <random>
#include "quv/quv.h"

using namespace quv;

namespace {

QvRasterBand makeBand(int32_t pixelType, int32_t compression, int32_t width, int32_t height, bool interleaved = false) {
    QvRasterBand band{};
    // The codec reads the compression code from bits 10 to 15.
    band.bandTypes = uint32_t(pixelType) << 16 | uint32_t(compression) << 10 | (interleaved ? 1u << 8 : 0);
    band.tileWidth = width;
    band.tileHeight = height;
    return band;
}

// The sine stays between 50 and 150 and changes slowly, so differences are small and compress
// well. Signed types are lowered by 90, to about -40 to 60, which covers both signs. Types below 8
// bits have `bytes` 0 and keep the fill pattern 0x5A, which is also the mask, with valid and
// invalid pixels mixed.
std::vector<uint8_t> smoothTile(const RasterTile& codec, int32_t pixelType) {  // with a mask
    std::vector<uint8_t> tile(codec.pixelAndMaskBytes(), 0x5A);
    const int32_t bytes = codec.bitsPerPixel() / 8;
    for (int32_t i = 0; bytes && i < codec.pixelBytes() / bytes; ++i) {
        const double value = 100 + 50 * std::sin(i * 0.01);
        const float single = float(value);
        const int32_t whole = int32_t(value) - (pixelType & 1 ? 90 : 0);
        if (pixelType == 258) std::memcpy(&tile[i * 4], &single, 4);
        else if (pixelType == 512) std::memcpy(&tile[i * 8], &value, 8);
        else if (bytes == 3) std::memset(&tile[i * 3], whole, 3);
        else std::memcpy(&tile[i * bytes], &whole, bytes);
    }
    return tile;
}

}

TEST(TileCodec, KeepsEveryPixelTypeWithAndWithoutMask) {
    for (const int32_t type : {8, 32, 64, 65, 128, 129, 256, 257, 258, 512}) {
        for (const int32_t compression : {QV_COMPRESSION_NONE, QV_COMPRESSION_LZ77}) {
            // 13 x 7 makes 91 pixels, so the last mask byte is partly unused; its spare bits are
            // compared as well.
            for (const auto& [width, height] : {std::pair(128, 128), std::pair(1, 1), std::pair(13, 7)}) {
                RasterTile codec((RasterBand(makeBand(type, compression, width, height))));
                const std::vector<uint8_t> tile = smoothTile(codec, type);
                for (const int32_t length : {codec.pixelBytes(), codec.pixelAndMaskBytes()}) {
                    const int32_t encoded = codec.encode(tile.data(), length, 0);
                    ASSERT_LE(encoded, codec.maximumBytes());
                    std::vector<uint8_t> decoded(length);
                    ASSERT_EQ(codec.decode(codec.outputBuffer() + 4, encoded, decoded.data()), length) << type;
                    EXPECT_TRUE(std::equal(decoded.begin(), decoded.end(), tile.begin())) << type << " " << compression << " " << width;
                    // Only the large tile has to shrink; for a single pixel, the 6-byte header
                    // alone can outweigh any saving.
                    EXPECT_TRUE(width != 128 || compression != QV_COMPRESSION_LZ77 || encoded < length) << type;
                }
            }
        }
    }
}

TEST(TileCodec, NoiseTakesNoMoreThanTheRoomThatIsPromised) {
    std::mt19937 random(7);
    for (const int32_t compression : {1, 2, 3}) {
        for (const int32_t type : {64, 128, 512}) {
            RasterTile codec((RasterBand(makeBand(type, compression, 100, 99))));
            std::vector<uint8_t> tile(codec.pixelAndMaskBytes()), decoded(tile.size());
            // Noise hardly compresses, which drives the encoder towards the plain copy, its
            // longest form.
            for (auto& byte : tile) byte = uint8_t(random());
            const int32_t encoded = codec.encode(tile.data(), int32_t(tile.size()), 100);
            EXPECT_LE(encoded, codec.maximumBytes());
            // The pixels are not compared, since JPEG does not keep them exactly.
            EXPECT_EQ(codec.decode(codec.outputBuffer() + 4, encoded, decoded.data()), int32_t(tile.size())) << compression << " " << type;
        }
    }
}

TEST(TileCodec, PicturesStayCloseAndSignedOnesToo) {
    // Code 3 with quality 0 has to be lossless, hence the tolerance of 0.
    const struct { int32_t type, compression, quality, tolerance; bool interleaved; } cases[] = {
        {64, 2, 90, 4, false}, {65, 2, 90, 4, false}, {64, 2, 90, 6, true}, {64, 3, 0, 0, false}, {65, 3, 0, 0, false},
        {128, 3, 0, 0, false},
        {129, 3, 0, 0, false}, {64, 3, 0, 0, true}, {64, 3, 128, 3, false}, {128, 3, 128, 3, false},
    };
    for (const auto& [type, compression, quality, tolerance, interleaved] : cases) {
        RasterTile codec((RasterBand(makeBand(type, compression, 64, 48, interleaved))));
        const std::vector<uint8_t> tile = smoothTile(codec, type);
        const int32_t encoded = codec.encode(tile.data(), codec.pixelBytes(), quality);
        // The first byte of a tile tells the method used. Without this check, a fallback to
        // deflate would pass unnoticed, as its pixels are exact.
        EXPECT_EQ(codec.outputBuffer()[4], compression) << type;
        std::vector<uint8_t> decoded(codec.pixelAndMaskBytes());
        ASSERT_EQ(codec.decode(codec.outputBuffer() + 4, encoded, decoded.data()), codec.pixelBytes());
        const bool wide = type >= 128;
        for (int32_t i = 0; i < codec.pixelBytes(); i += wide ? 2 : 1) {
            const auto value = [&](const std::vector<uint8_t>& bytes) {
                // Joins little-endian bytes and restores the sign; otherwise the signed bytes -1
                // and 0 would seem 255 apart.
                return type == 64 ? bytes[i] : type == 65 ? int8_t(bytes[i]) : type == 128 ? bytes[i] | bytes[i + 1] << 8
                                                                                           : int16_t(bytes[i] | bytes[i + 1] << 8);
            };
            ASSERT_NEAR(value(decoded), value(tile), tolerance) << type << " " << compression << " " << quality;
        }
    }
}

// Whatever the database contains, no byte past the tile is written.
TEST(TileCodec, DamagedTilesAreNone) {
    std::mt19937 random(3);
    for (const int32_t compression : {0, 1, 2, 3}) {
        // Code 1 gets 16-bit pixels so that differences have to be undone as well.
        RasterTile codec((RasterBand(makeBand(compression == 1 ? 128 : 64, compression, 32, 32))));
        const std::vector<uint8_t> tile = smoothTile(codec, 64);
        const int32_t length = codec.encode(tile.data(), codec.pixelAndMaskBytes(), 0);
        const std::vector<uint8_t> good(codec.outputBuffer() + 4, codec.outputBuffer() + 4 + length);
        std::vector<uint8_t> buffer(codec.pixelAndMaskBytes() + 64);
        const auto decode = [&](const std::vector<uint8_t>& bytes) {
            // The last 64 bytes lie behind the tile. They are refilled before each call, so a
            // write past the tile shows up as a changed byte.
            std::fill(buffer.end() - 64, buffer.end(), 0xEE);
            const int32_t found = codec.decode(bytes.data(), int32_t(bytes.size()), buffer.data());
            EXPECT_LE(found, codec.pixelAndMaskBytes());
            EXPECT_EQ(std::count(buffer.end() - 64, buffer.end(), 0xEE), 64);
            return found;
        };
        // Cut 0 is empty input; later cuts end in the pixel part or in the mask, and the whole
        // tile has to be rejected in both cases.
        for (int32_t cut = 0; cut < length - 1; cut += 7) {
            EXPECT_EQ(decode({good.begin(), good.begin() + cut}), 0) << compression << " " << cut;
        }
        for (int round = 0; round < 300; ++round) {
            std::vector<uint8_t> bad = good;
            for (int i = 0; i < 3; ++i) bad[random() % bad.size()] = uint8_t(random());
            // Changed bytes may still form a readable tile with other pixels, so the result is
            // ignored and the checks in the lambda are what counts.
            decode(bad);
        }
        RasterTile smaller((RasterBand(makeBand(compression == 1 ? 128 : 64, compression, 16, 16))));  // a tile of another band
        // The tile holds 1024 pixels where 256 are expected, and each method has to notice.
        EXPECT_EQ(smaller.decode(good.data(), length, buffer.data()), 0);
    }
}
