/*
 * Encodes, decodes, merges and shrinks one tile of a raster band. encode and decode hand the
 * tile's shape to the codec. To merge, the new tile goes into `decoded` with setDecodedData, merge
 * changes it in place, and decodedData returns the result. interpolate joins four child tiles into
 * one mosaic and computes each parent pixel from 2 x 2 or 4 x 4 mosaic pixels. The work buffers
 * belong to the object, so calls on one object must not overlap.
 */
#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <limits>
#include "quv/PackedPixels.h"
#include "quv/StoredBytes.h"
#include "quv/TileCodec.h"

inline namespace tessarin {

namespace quv {

RasterTile::RasterTile(const RasterBand& band)
    : bandTypes(band.record().bandTypes), bandFlags(band.record().bandFlags), tileWidth(band.record().tileWidth),
      tileHeight(band.record().tileHeight),
      codec(std::make_unique<TileCodec>()) {
    // Byte counts are 32-bit, and these limits keep them in range: 4096 x 4096 pixels of 64 bits
    // take 128 MiB.
    if (tileWidth < 1 || tileHeight < 1 || tileWidth > 4096 || tileHeight > 4096 || quv::bitsPerPixel(bandTypes) < 1) throw damaged;
}

RasterTile::~RasterTile() = default;

void RasterTile::setMergeMode(int32_t mode) { mergeMode = mode; }
int32_t RasterTile::bitsPerPixel() const { return quv::bitsPerPixel(bandTypes); }
int32_t RasterTile::pixelBytes() const { return TileShape{tileWidth, tileHeight, bandTypes}.pixelBytes(); }
int32_t RasterTile::maskBytes() const { return TileShape{tileWidth, tileHeight, bandTypes}.maskBytes(); }
int32_t RasterTile::pixelAndMaskBytes() const { return pixelBytes() + maskBytes(); }
int32_t RasterTile::maximumBytes() const { return RasterCodec::safeZipBufSize(pixelAndMaskBytes()) + 8; }

uint8_t* RasterTile::outputBuffer() { return output.data(); }

int32_t RasterTile::encode(const uint8_t* data, int32_t length, int32_t quality) {
    // The tile is written 4 bytes into the buffer, so it begins at outputBuffer() + 4; the
    // returned length leaves these bytes out. The 8 bytes that maximumBytes adds cover the codec's
    // 6-byte header.
    return codec->encode(data, length, {tileWidth, tileHeight, bandTypes}, quality, output.allocate(size_t(maximumBytes()) + 4) + 4);
}

int32_t RasterTile::decode(const uint8_t* encoded, int32_t length, uint8_t* buffer) {
    // The codec throws an int32_t for damaged bytes, which becomes length 0 here; other
    // exceptions, such as std::bad_alloc, pass through. Part of the buffer may have been
    // overwritten by then.
    try { return codec->decode(encoded, length, {tileWidth, tileHeight, bandTypes}, buffer); }
    catch (int32_t) { return 0; }
}

void RasterTile::setDecodedData(const uint8_t* data, int32_t length) {
    std::memcpy(decoded.allocate(pixelAndMaskBytes()), data, std::min(length, pixelAndMaskBytes()));
}

uint8_t* RasterTile::decodedData() { return decoded.data(); }

// `length` is that of the new tile on entry and that of the result on return: 0 if no pixel is
// valid, without the mask if all are. A null storedMask means that all stored pixels are valid.
// With new mask 1100 and stored mask 0110, the normal mode keeps the new pixels and adds the third
// from the store (1110); mode 2 keeps just the stored pixel that both masks contain (0100).
void RasterTile::merge(const uint8_t* storedPixels, const uint8_t* storedMask, int32_t& length) {
    const int32_t pixelPart = pixelBytes(), maskPart = maskBytes(), pixels = tileWidth * tileHeight;
    uint8_t* data = decoded.data();
    uint8_t* mask = data + pixelPart;
    // No mask came with the pixels, so one is made: all valid, or all invalid if the tile is
    // empty.
    if (length <= pixelPart) std::memset(mask, length > 0 ? 0xFF : 0, maskPart);
    PixelUtil copier;
    copier.initCopyPixels(bitsPerPixel(), 1);
    const bool erases = mergeMode == 2;
    int64_t validCount = 0;
    for (int32_t first = 0; first < pixels; first += 8) {
        const int32_t count = std::min(pixels - first, 8);
        // A mask byte covers eight pixels, the first in its highest bit. Bits beyond the tile are
        // cleared so that they are not counted as valid: with 4 pixels left, 0xFF00 >> 4 cut to a
        // byte is 0xF0.
        const uint8_t inside = uint8_t(0xFF00 >> count), oldBits = uint8_t((storedMask ? storedMask[first / 8] : 0xFF) & inside);
        uint8_t& newBits = mask[first / 8];
        newBits &= inside;
        const uint8_t takenBits = erases ? oldBits & newBits : oldBits & ~newBits;
        if (takenBits == 0xFF) copier.copyPixels(data, first, storedPixels, first, 8);
        else if (takenBits) {
            for (int32_t i = 0; i < count; ++i) {
                if (takenBits & 0x80 >> i) copier.copyPixels(data, first + i, storedPixels, first + i, 1);
            }
        }
        newBits = erases ? takenBits : uint8_t(newBits | takenBits);
        validCount += std::popcount(newBits);
    }
    length = validCount == 0 ? 0 : validCount == pixels ? pixelPart : pixelPart + maskPart;
}

namespace {

// The pixels of four adjacent tiles, each with a byte that indicates whether it is valid.
template <class T> struct Mosaic {
    const T* pixels;
    const uint8_t* valid;
    int32_t width, height, step;  // step: values to the next pixel

    bool has(int64_t at) const {
        // NaN is not equal to itself, so it counts as missing even where the mask calls it valid.
        if constexpr (std::is_floating_point_v<T>) return valid[at / step] && pixels[at] == pixels[at];
        else return valid[at / step];
    }
};

// Halves round up: 2.5 gives 3 and -2.5 gives -2. The clamp is needed because the negative cubic
// weights can carry a result beyond the range of T.
template <class T> T roundTo(double value) {
    if constexpr (std::is_floating_point_v<T>) return T(value);
    else return T(std::clamp(std::floor(value + 0.5), double(std::numeric_limits<T>::min()), double(std::numeric_limits<T>::max())));
}

template <class T> T nearest(const Mosaic<T>& source, int64_t at, int64_t row) {
    for (const int64_t pixel : {at, at + source.step, at + row, at + row + source.step}) {
        if (source.valid[pixel / source.step]) return source.pixels[pixel];
    }
    return source.pixels[at];
}

template <class T> T mean(const Mosaic<T>& source, int64_t at, int64_t row) {
    double sum = 0;
    int count = 0;
    for (const int64_t pixel : {at, at + source.step, at + row, at + row + source.step}) {
        if (!source.has(pixel)) continue;
        sum += double(source.pixels[pixel]);
        ++count;
    }
    // 1, 2, 3 and 5 give 2.75, which becomes 3 for integers. If all four are invalid or NaN,
    // nearest decides, so the result can be NaN.
    return count ? roundTo<T>(sum / count) : nearest(source, at, row);
}

// Interpolates at the centre of 4 x 4 pixels. If one of them is missing or outside the mosaic, the mean of the four central ones.
template <class T> T cubic(const Mosaic<T>& source, int32_t x, int32_t y, int64_t at, int64_t row) {
    if (x < 1 || y < 1 || x + 2 >= source.width || y + 2 >= source.height) return mean(source, at, row);
    // The weights add up to 1, so an area of equal pixels keeps its value.
    static constexpr double weights[4] = {-0.0625, 0.5625, 0.5625, -0.0625};
    double sum = 0;
    for (int j = 0; j < 4; ++j) {
        for (int i = 0; i < 4; ++i) {
            const int64_t pixel = at + (j - 1) * row + (i - 1) * source.step;
            if (!source.has(pixel)) return mean(source, at, row);
            sum += weights[i] * weights[j] * double(source.pixels[pixel]);
        }
    }
    return roundTo<T>(sum);
}

}

// The children are upper left, upper right, lower left and lower right. A length below 1 means
// that there is no tile, the length of the pixels that all are valid, and a greater one that a
// mask follows. out.pixels needs room for pixels and mask.
void RasterTile::interpolate(const RasterTileData children[4], RasterTileData& out) {
    const int32_t width = tileWidth, height = tileHeight, pixelPart = pixelBytes(), step = isInterleaved(bandTypes) ? 3 : 1;
    const int64_t pixels = int64_t(width) * height;
    // Pixels of a colour map are indexes, and the mean of two indexes can be an unrelated colour.
    const int32_t method = bandFlags & QV_BAND_COLORMAP ? QV_INTERPOLATION_NEAREST : int32_t(bandFlags & QV_BAND_INTERPOLATION);
    bool allValid = true;
    for (int i = 0; i < 4; ++i) allValid = allValid && children[i].length == pixelPart;

    int64_t validCount = 0;
    out.mask = out.pixels + pixelPart;
    visitPixels(isInterleaved(bandTypes) ? 64 : int32_t(bandTypes >> 16), out.pixels, [&](auto target) {
        using T = typename decltype(target)::Value;
        const size_t valueBytes = size_t(pixels) * 4 * step * sizeof(T);
        auto* values = reinterpret_cast<T*>(mosaic.allocate(valueBytes + size_t(pixels) * 4));
        uint8_t* valid = mosaic.data() + valueBytes;
        for (int child = 0; child < 4; ++child) {
            const RasterTileData& data = children[child];
            const decltype(target) source{data.pixels};
            const uint8_t* mask = data.length > pixelPart ? data.pixels + pixelPart : nullptr;
            for (int32_t y = 0; y < height; ++y) {
                // Positions count pixels, not values. For tiles of 2 x 2, row 0 of child 3 begins
                // at (2 + 0) * 4 + 2 = 10.
                const int64_t to = (int64_t(child / 2) * height + y) * 2 * width + (child % 2) * width, from = int64_t(y) * width;
                if (data.length < 1) {
                    std::memset(valid + to, 0, width);
                    std::fill_n(values + to * step, int64_t(width) * step, T());
                    continue;
                }
                for (int64_t i = 0; i < int64_t(width) * step; ++i) values[to * step + i] = source.get(from * step + i);
                if (!mask) std::memset(valid + to, 1, width);
                else for (int32_t x = 0; x < width; ++x) valid[to + x] = isValid(mask, from + x);
            }
        }

        const Mosaic<T> source{values, valid, 2 * width, 2 * height, step};
        const int64_t row = int64_t(2) * width * step;
        // The loop below only sets bits, so the mask must start at 0.
        if (!allValid) std::memset(out.mask, 0, maskBytes());
        for (int32_t y = 0; y < height; ++y) {
            if (allValid && method == QV_INTERPOLATION_BILINEAR && step == 1 && sizeof(T) <= 2) {  // as in most images
                const T* upper = values + int64_t(2) * y * row;
                const T* lower = upper + row;
                for (int32_t x = 0; x < width; ++x) {
                    // Four values of at most 16 bits fit into the sum, and adding 2 before the
                    // shift rounds as roundTo does.
                    const int32_t sum = upper[2 * x] + upper[2 * x + 1] + lower[2 * x] + lower[2 * x + 1];
                    target.set(int64_t(y) * width + x, T((sum + 2) >> 2));
                }
                continue;
            }
            for (int32_t x = 0; x < width; ++x) {
                const int64_t corner = int64_t(2) * y * 2 * width + 2 * x, pixel = int64_t(y) * width + x;
                // One valid source pixel is enough to make the parent pixel valid.
                if (!allValid && (valid[corner] | valid[corner + 1] | valid[corner + 2 * width] | valid[corner + 2 * width + 1])) {
                    out.mask[pixel / 8] |= uint8_t(0x80 >> pixel % 8);
                    ++validCount;
                }
                for (int32_t part = 0; part < step; ++part) {
                    const int64_t at = corner * step + part;
                    const T value = method == QV_INTERPOLATION_BILINEAR ? mean(source, at, row)
                                  : method == QV_INTERPOLATION_CUBIC ? cubic(source, 2 * x, 2 * y, at, row) : nearest(source, at, row);
                    target.set(pixel * step + part, value);
                }
            }
        }
    });
    out.length = allValid || validCount == pixels ? pixelPart : validCount ? pixelPart + maskBytes() : 0;
}

}

}
