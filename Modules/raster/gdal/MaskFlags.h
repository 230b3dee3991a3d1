#pragma once
#include "pixelops/MaskBits.h"

inline namespace tessarin {

// Writes validity as a kernel computes it, one byte of 0 or 1 per pixel, into the bits of a mask from pixel `start` on.
inline void writeMaskFlags(uint8_t* mask, size_t start, const uint8_t* flags, size_t count) {
    for (; count >= 64; count -= 64, start += 64, flags += 64) MaskBits::write(mask, start, 64, MaskBits::pack(flags));
    if (!count) return;
    uint8_t rest[64] = {};
    std::memcpy(rest, flags, count);
    MaskBits::write(mask, start, count, MaskBits::pack(rest));
}

inline void readMaskFlags(const uint8_t* mask, size_t start, uint8_t* flags, size_t count) {
    for (; count >= 64; count -= 64, start += 64, flags += 64) MaskBits::unpack(MaskBits::read(mask, start, 64), flags);
    if (!count) return;
    uint8_t rest[64];
    MaskBits::unpack(MaskBits::read(mask, start, count), rest);
    std::memcpy(flags, rest, count);
}

}
