// Copying between planes with different numbers of values per pixel.
#pragma once
#include "platform.h"

inline namespace tessarin {

namespace rasterobject {

// Copies each valid pixel of `from`, a plane with one value per pixel, to value `slot` of the packed pixel in `to`; all other values of
// `to` are unchanged. False if the types of the values differ, and for complex and raw types.
bool copyStrided(const PixelPlane& from, int32_t slot, const PixelPlane& to);

// Makes the target valid where the source is. Elsewhere the target becomes invalid if `replace` is set, otherwise it is unchanged.
void uniteMasks(const PixelPlane& from, const PixelPlane& to, bool replace);

// Copies source element i to target element offset + i * stride if bit i of the mask is set. mask null: copies all elements.
template <class T> void MaskedStridedCopy(const T* source, T* target, int32_t offset, int32_t stride, size_t count, const uint8_t* mask) {
    target += offset;
    const auto copyRange = [&](size_t begin, size_t end) {
        for (size_t i = begin; i < end; ++i) target[i * stride] = source[i];
    };
    if (!mask) return copyRange(0, count);
    for (size_t begin = 0; begin < count; begin += 8) {
        const uint8_t bits = mask[begin / 8];
        const size_t end = begin + 8 < count ? begin + 8 : count;
        if (bits == 0xFF) {
            copyRange(begin, end);
            continue;
        }
        for (size_t i = begin; bits && i < end; ++i)
            if (bits & 0x80 >> i % 8) target[i * stride] = source[i];
    }
}

}

}
