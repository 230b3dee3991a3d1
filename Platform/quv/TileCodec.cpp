/*
 * Turns the pixels and mask of a tile into their stored form and back. encode leaves space for the
 * header, lets encodePixels try an image format, then deflate, then a plain copy, appends the
 * deflated mask, and fills in the header last, when the method is known. decode checks the header,
 * reverses that method and throws `damaged` if something does not fit. The libdeflate objects and
 * the scratch buffer are kept between calls, so one codec cannot serve two threads at once.
 */
#include "quv/TileCodec.h"
#include <algorithm>
#include <cstring>
#include <libdeflate.h>
#include "quv/PackedPixels.h"
#include "quv/StoredBytes.h"

inline namespace tessarin {

namespace quv {

namespace {

constexpr int32_t headerBytes = 6;
constexpr uint8_t hasMask = 1, hasDifferences = 2;

// Differences wrap around: the 16-bit pixels 5, 3 become 5, 65534. There must be at least one
// pixel, and the buffers must be separate, because each step reads the original previous pixel.
template <class T> void toDifferences(const uint8_t* from, uint8_t* to, int64_t count) {
    const BytePixels<T> source{const_cast<uint8_t*>(from)}, target{to};
    target.set(0, source.get(0));
    for (int64_t i = 1; i < count; ++i) target.set(i, T(source.get(i) - source.get(i - 1)));
}

// Works in place, since each difference is read before its pixel replaces it: 5, 65534 becomes 5,
// 3 again.
template <class T> void fromDifferences(uint8_t* pixels, int64_t count) {
    const BytePixels<T> values{pixels};
    T sum = 0;
    for (int64_t i = 0; i < count; ++i) values.set(i, sum = T(sum + values.get(i)));
}

// The floats 1 and 2 are 0x3F800000 and 0x40000000, so their planes are 3F 01, 80 80, 00 00 and 00
// 00. The cast to a byte drops the higher bytes that the shift leaves.
template <class T> void toPlanes(const uint8_t* from, uint8_t* to, int64_t count) {
    const BytePixels<T> source{const_cast<uint8_t*>(from)};
    for (size_t plane = 0; plane < sizeof(T); ++plane, to += count) {
        const int shift = int(sizeof(T) - 1 - plane) * 8;
        to[0] = uint8_t(source.get(0) >> shift);
        for (int64_t i = 1; i < count; ++i) to[i] = uint8_t((source.get(i) >> shift) - (source.get(i - 1) >> shift));
    }
}

// Keeps a running sum for each plane and joins byte i of all planes into pixel i. The planes are
// read until the last pixel, so `to` must be another buffer.
template <class T> void fromPlanes(const uint8_t* from, uint8_t* to, int64_t count) {
    const BytePixels<T> target{to};
    uint8_t sums[sizeof(T)]{};
    for (int64_t i = 0; i < count; ++i) {
        T value = 0;
        for (size_t plane = 0; plane < sizeof(T); ++plane) {
            sums[plane] = uint8_t(sums[plane] + from[int64_t(plane) * count + i]);
            value = T(value << 8 | sums[plane]);
        }
        target.set(i, value);
    }
}

bool isFloat(int32_t type) { return type == 258 || type == 512; }

// Converts signed pixels to unsigned ones in the same order, and back.
void flipSigns(uint8_t* pixels, int32_t bytes, int32_t bits) {
    // Begins at the highest byte of a little-endian pixel, which is byte 1 for 16 bits. The signed
    // byte -128 (0x80) becomes 0, and a second call restores it.
    for (int32_t i = bits / 8 - 1; i < bytes; i += bits / 8) pixels[i] ^= 0x80;
}

bool isPicture(int32_t compression, int32_t bits) {
    const bool isBytes = bits == 8 || bits == 24;
    return (compression == QV_COMPRESSION_JPEG && isBytes) || (compression == QV_COMPRESSION_JPEG2000 && (isBytes || bits == 16));
}

Picture pictureOf(const TileShape& shape) {
    const int32_t bits = bitsPerPixel(shape.bandTypes);
    return {shape.width, shape.height, bits == 24 ? 3 : 1, bits == 16 ? 16 : 8};
}

}

// Rounds up to whole bytes: 91 pixels of 1 bit take 12.
int32_t TileShape::pixelBytes() const { return int32_t((int64_t(width) * height * bitsPerPixel(bandTypes) + 7) / 8); }

TileCodec::~TileCodec() {
    if (compressor) libdeflate_free_compressor(compressor);
    if (decompressor) libdeflate_free_decompressor(decompressor);
}

int32_t TileCodec::deflate(const uint8_t* data, int32_t length, uint8_t* out, int32_t room) {
    if (!compressor && !(compressor = libdeflate_alloc_compressor(1))) throw std::bad_alloc();
    return int32_t(libdeflate_deflate_compress(compressor, data, size_t(length), out, size_t(std::max(room, 0))));
}

void TileCodec::inflate(const uint8_t* data, int32_t length, uint8_t* out, int32_t expected) {
    if (!decompressor && !(decompressor = libdeflate_alloc_decompressor())) throw std::bad_alloc();
    size_t writtenBytes = 0;
    // Given a place for the written length, libdeflate also reports success for output shorter
    // than expected, so the length is compared as well.
    if (libdeflate_deflate_decompress(decompressor, data, size_t(length), out, size_t(expected), &writtenBytes) != LIBDEFLATE_SUCCESS
        || writtenBytes != size_t(expected)) throw damaged;
}

// Each attempt has as much room as the plain pixels take, and the next one overwrites what a
// failed one left. `compression` comes in as the band's setting and goes out as the method used;
// encode stores it and `flags` in the header, and decode depends on both.
int32_t TileCodec::encodePixels(const uint8_t* data, const TileShape& shape, int32_t quality, uint8_t* out, uint8_t& compression,
                                uint8_t& flags) {
    const int32_t bytes = shape.pixelBytes(), type = int32_t(shape.bandTypes >> 16), bits = bitsPerPixel(shape.bandTypes);
    if (isPicture(compression, bits)) {
        const Picture picture = pictureOf(shape);
        const uint8_t* pixels = data;
        // Odd types are signed. `data` must not change, so the signs are flipped in a copy.
        if (type & 1) {
            pixels = static_cast<uint8_t*>(std::memcpy(scratch.allocate(bytes), data, bytes));
            flipSigns(scratch.data(), bytes, picture.bits);
        }
        const auto encoder = compression == QV_COMPRESSION_JPEG ? encodeJpeg : encodeJpeg2000;
        if (const int32_t length = encoder(pixels, picture, quality, out, bytes)) return length;
    }
    if (compression != QV_COMPRESSION_NONE) {
        compression = QV_COMPRESSION_LZ77;
        const uint8_t* source = data;
        // Pixels of 8 bits or fewer, and interleaved colours, are deflated as they are.
        if (bits >= 16 && bits != 24) {
            const int64_t count = int64_t(shape.width) * shape.height;
            uint8_t* differences = scratch.allocate(bytes);
            if (bits == 16) toDifferences<uint16_t>(data, differences, count);
            else if (type == 258) toPlanes<uint32_t>(data, differences, count);
            else if (type == 512) toPlanes<uint64_t>(data, differences, count);
            else toDifferences<uint32_t>(data, differences, count);
            flags |= hasDifferences;
            source = differences;
        }
        if (const int32_t length = deflate(source, bytes, out, bytes)) return length;
        // The plain copy below holds no differences, so the flag must not say so.
        flags &= uint8_t(~hasDifferences);
    }
    compression = QV_COMPRESSION_NONE;
    std::memcpy(out, data, bytes);
    return bytes;
}

int32_t TileCodec::encode(const uint8_t* data, int32_t length, const TileShape& shape, int32_t quality, uint8_t* out) {
    const int32_t pixelBytes = shape.pixelBytes(), maskBytes = shape.maskBytes();
    uint8_t compression = uint8_t(shape.bandTypes >> 10 & 0x3F), flags = length > pixelBytes ? hasMask : 0;
    const int32_t pixelPart = encodePixels(data, shape, quality, out + headerBytes, compression, flags);
    int32_t total = headerBytes + pixelPart;
    if (flags & hasMask) {
        const int32_t maskPart = deflate(data + pixelBytes, maskBytes, out + total, RasterCodec::safeZipBufSize(maskBytes));
        if (!maskPart) throw damaged;  // cannot happen: there is as much room as deflate requires
        total += maskPart;
    }
    out[0] = compression;
    out[1] = flags;
    std::memcpy(out + 2, &pixelPart, 4);
    return total;
}

int32_t TileCodec::decode(const uint8_t* encoded, int32_t length, const TileShape& shape, uint8_t* buffer) {
    ByteReader reader(encoded, length);
    const auto compression = reader.get<uint8_t>(), flags = reader.get<uint8_t>();
    const auto pixelPart = reader.get<int32_t>();
    // The pixel part has to lie within the given bytes before a decoder reads it. Input shorter
    // than the header has already made the reader throw.
    if (pixelPart < 1 || size_t(pixelPart) > reader.left()) throw damaged;
    const uint8_t* pixels = encoded + headerBytes;
    const int32_t bytes = shape.pixelBytes(), type = int32_t(shape.bandTypes >> 16), bits = bitsPerPixel(shape.bandTypes);
    const int64_t count = int64_t(shape.width) * shape.height;
    switch (compression) {
        case QV_COMPRESSION_NONE:
            if (pixelPart != bytes) throw damaged;
            std::memcpy(buffer, pixels, bytes);
            break;
        case QV_COMPRESSION_LZ77:
            if (!(flags & hasDifferences)) {
                inflate(pixels, pixelPart, buffer, bytes);
            }
            else if (isFloat(type)) {
                // fromPlanes cannot work in place, so the planes go to the scratch buffer;
                // integers are restored in the buffer itself.
                inflate(pixels, pixelPart, scratch.allocate(bytes), bytes);
                if (type == 258) fromPlanes<uint32_t>(scratch.data(), buffer, count);
                else fromPlanes<uint64_t>(scratch.data(), buffer, count);
            }
            else {
                if (bits != 16 && bits != 32) throw damaged;
                inflate(pixels, pixelPart, buffer, bytes);
                if (bits == 16) fromDifferences<uint16_t>(buffer, count);
                else fromDifferences<uint32_t>(buffer, count);
            }
            break;
        case QV_COMPRESSION_JPEG:
        case QV_COMPRESSION_JPEG2000:
            if (!isPicture(compression, bits)) throw damaged;
            if (const auto decoder = compression == QV_COMPRESSION_JPEG ? decodeJpeg : decodeJpeg2000;
                !decoder(pixels, pixelPart, pictureOf(shape), buffer)) throw damaged;
            if (type & 1) flipSigns(buffer, bytes, pictureOf(shape).bits);
            break;
        default: throw damaged;
    }
    if (!(flags & hasMask)) return bytes;
    // The mask has no stored length: it takes all bytes after the pixel part, and they must yield
    // exactly one mask. The buffer needs room for it behind the pixels.
    inflate(pixels + pixelPart, length - headerBytes - pixelPart, buffer + bytes, shape.maskBytes());
    return bytes + shape.maskBytes();
}

RasterCodec::RasterCodec() : codec(std::make_unique<TileCodec>()) {}
RasterCodec::~RasterCodec() = default;

// `length` is that of the encoded bytes on entry and of the decoded ones on return. The buffer
// needs room for pixels and mask even if `mask` is null, and `damaged` passes on to the caller.
void RasterCodec::decode(const uint8_t* encoded, uint8_t* buffer, int32_t& length, int32_t pixelCount, uint32_t bandTypes, uint8_t* mask,
                         int32_t maskCapacity) {
    // One long row gives the same sizes as the real tile, because pixels and mask bits run on from
    // row to row without padding.
    const TileShape shape{pixelCount, 1, bandTypes};
    length = codec->decode(encoded, length, shape, buffer);
    if (!mask || length <= shape.pixelBytes() || maskCapacity < shape.maskBytes()) return;
    std::memcpy(mask, buffer + shape.pixelBytes(), shape.maskBytes());
}

// 9000 bytes give 9000 + 10 + 64 = 9074. The upper limit stays 64 below INT32_MAX, so that
// maximumBytes can add its 8 without overflow.
int32_t RasterCodec::safeZipBufSize(int32_t bytes) { return int32_t(std::min<int64_t>(bytes + int64_t(bytes) / 900 + 64, INT32_MAX - 64)); }

}

}
