/*
 * Merges a plane with one value per pixel into a packed one: values are copied by element type,
 * validity masks bytewise.
 */
#include "raster/BasicRasterPixels.h"
#include <cstring>

inline namespace tessarin {

namespace rasterobject {

bool copyStrided(const PixelPlane& from, int32_t slot, const PixelPlane& to) {
    return from.type == to.type && visitElementType(from.type, [&](auto element) {
        using T = decltype(element);
        // With slot 1 and 3 values per pixel, pixel 2 lands at element 1 + 2 * 3 = 7.
        MaskedStridedCopy(from.as<T>(), to.as<T>(), slot, to.values, from.count(), from.mask);
    });
}

void uniteMasks(const PixelPlane& from, const PixelPlane& to, bool replace) {
    if (!to.mask) return;
    const size_t bytes = to.maskBytes();
    // Without a source mask all pixels are valid, whatever `replace` says.
    if (!from.mask) std::memset(to.mask, 0xFF, bytes);
    else if (replace) std::memcpy(to.mask, from.mask, bytes);
    else
        for (size_t i = 0; i < bytes; ++i) to.mask[i] |= from.mask[i];
}

}

}
