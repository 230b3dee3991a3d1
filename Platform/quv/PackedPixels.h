// Pixels as stored in tiles: without padding, at any address, several per byte if they have fewer than 8 bits.
#pragma once
#include <cstdint>
#include <cstring>

inline namespace tessarin {

namespace quv {

template <class T> struct BytePixels {
    using Value = T;
    uint8_t* bytes;
    T get(int64_t i) const {
        T value;
        std::memcpy(&value, bytes + i * int64_t(sizeof(T)), sizeof(T));
        return value;
    }
    void set(int64_t i, T value) const { std::memcpy(bytes + i * int64_t(sizeof(T)), &value, sizeof(T)); }
};

template <int bits> struct BitPixels {
    using Value = uint8_t;
    static constexpr int perByte = 8 / bits;
    uint8_t* bytes;
    static constexpr int maxValue = (1 << bits) - 1;
    static int shift(int64_t i) { return 8 - bits - int(i % perByte) * bits; }
    uint8_t get(int64_t i) const { return uint8_t(bytes[i / perByte] >> shift(i) & maxValue); }
    void set(int64_t i, uint8_t value) const {  // stores only the low bits of value; in missing pixels, higher ones may be set
        uint8_t& byte = bytes[i / perByte];
        byte = uint8_t((byte & ~(maxValue << shift(i))) | (value & maxValue) << shift(i));
    }
};

// Calls `visit` with a view of the pixels, by the engine's code of their type. Interleaved bands are treated as additional 8-bit pixels.
template <class Visitor> decltype(auto) visitPixels(int32_t pixelType, const uint8_t* data, Visitor&& visit) {
    auto* bytes = const_cast<uint8_t*>(data);
    switch (pixelType) {
        case 8: return visit(BitPixels<1>{bytes});
        case 32: return visit(BitPixels<4>{bytes});
        case 65: return visit(BytePixels<int8_t>{bytes});
        case 128: return visit(BytePixels<uint16_t>{bytes});
        case 129: return visit(BytePixels<int16_t>{bytes});
        case 256: return visit(BytePixels<uint32_t>{bytes});
        case 257: return visit(BytePixels<int32_t>{bytes});
        case 258: return visit(BytePixels<float>{bytes});
        case 512: return visit(BytePixels<double>{bytes});
        default: return visit(BytePixels<uint8_t>{bytes});
    }
}

inline bool isInterleaved(uint32_t bandTypes) { return (bandTypes >> 8 & 3) == 1; }
inline int32_t bitsPerPixel(uint32_t bandTypes) { return isInterleaved(bandTypes) ? 24 : int32_t(bandTypes >> 19); }
inline bool isValid(const uint8_t* mask, int64_t i) { return mask[i / 8] & 0x80 >> i % 8; }

}

}
