// Format of a stored tile: a byte with the compression code, a byte with flags (bit 0: a mask follows; bit 1: differences), the 32-bit
// length of the pixel part, that part, the deflated mask.
//
// Differences are computed before the pixels are deflated: integers of 16 and 32 bits are stored as the difference from the previous pixel;
// floating-point pixels are split into planes of bytes, the most significant first, and each byte is stored as the difference from the
// previous one in its plane.
//
// Rasters compressed as JPEG store tiles of 8 bits per pixel, and three interleaved bands of 8 bits, as JPEG; JPEG 2000 also supports 16
// bits, with signed pixels shifted to begin at 0. All other tiles are deflated, or stored uncompressed if that saves nothing.
#pragma once
#include "quv/quv.h"
struct libdeflate_compressor;
struct libdeflate_decompressor;

inline namespace tessarin {

namespace quv {

struct TileShape {
    int32_t width, height;  // for decoding, only their product matters
    uint32_t bandTypes;
    int32_t pixelBytes() const;
    int32_t maskBytes() const { return int32_t((int64_t(width) * height + 7) / 8); }
};

class TileCodec {
public:
    TileCodec() = default;
    ~TileCodec();
    TileCodec(const TileCodec&) = delete;
    // data: pixels, and the mask if the length includes it. out: room for safeZipBufSize of pixels and mask.
    int32_t encode(const uint8_t* data, int32_t length, const TileShape& shape, int32_t quality, uint8_t* out);
    // Writes the pixels, followed by the mask if there is one, and returns the length of both. Throws if the bytes are not such a tile.
    int32_t decode(const uint8_t* encoded, int32_t length, const TileShape& shape, uint8_t* buffer);

private:
    int32_t deflate(const uint8_t* data, int32_t length, uint8_t* out, int32_t room);  // 0 if it does not fit
    void inflate(const uint8_t* data, int32_t length, uint8_t* out, int32_t expected);
    int32_t encodePixels(const uint8_t* data, const TileShape& shape, int32_t quality, uint8_t* out, uint8_t& compression, uint8_t& flags);

    libdeflate_compressor* compressor = nullptr;
    libdeflate_decompressor* decompressor = nullptr;
    MemBuffer scratch;
};

// Images of 1 or 3 interleaved bands. encode: 0 if the result does not fit into `room`; decode: false if the bytes are not such an image.
struct Picture { int32_t width, height, bands, bits; };
int32_t encodeJpeg(const uint8_t* pixels, const Picture& picture, int32_t quality, uint8_t* out, int32_t room);
bool decodeJpeg(const uint8_t* encoded, int32_t length, const Picture& picture, uint8_t* pixels);  // bands and width × height must match
int32_t encodeJpeg2000(const uint8_t* pixels, const Picture& picture, int32_t quality, uint8_t* out, int32_t room);
bool decodeJpeg2000(const uint8_t* encoded, int32_t length, const Picture& picture, uint8_t* pixels);

}

}
