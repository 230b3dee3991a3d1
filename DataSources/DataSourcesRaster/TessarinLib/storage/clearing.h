/*
 * Zeroes the pixels and masks of a block plane by plane, skipping missing planes.
 */
#pragma once
#include <cstring>
#include "pixelops/copying.h"
#include "raster/BasicRasterHelpers.h"

inline namespace tessarin {

inline bool isStorable(rstPixelType type) { return type >= rstPixelU1 && type <= rstPixelF64; }

// Sets all planes to 0 and invalid.
inline void clearBlock(IPixelBlock* block) {
    for (int32_t i = 0; i < rasterobject::shapeOf(block).planes; ++i) {
        const PixelPlane plane = planeOf(block, i);
        if (!plane) continue;
        // The size is computed only for types from rstPixelU1 to rstPixelF64; the mask below is
        // cleared for other types too.
        if (isStorable(plane.type)) std::memset(plane.data, 0, plane.count() * size_t(bytesPerPixel(plane.type)) * size_t(plane.values));
        if (plane.mask) std::memset(plane.mask, 0, plane.maskBytes());
    }
}

}
