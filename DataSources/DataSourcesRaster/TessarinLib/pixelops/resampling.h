// Nearest-neighbour resampling of pixel blocks, masks included. Complex and packed pixels are skipped.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Target pixel (i, j) gets the source pixel at (i * xScale + xOrigin, j * yScale + yOrigin). bands: 1 resamples the band, 0 skips it.
TESSARIN_API HRESULT Resample(IPixelBlock3* source, IPixelBlock3* target, double xOrigin, double yOrigin, double xScale, double yScale);
TESSARIN_API HRESULT Resample(IPixelBlock3* source, IPixelBlock3* target, int32_t* const bands, double xOrigin, double yOrigin,
                              double xScale, double yScale);

// Copies the centre of every xStep × yStep pixels of the source; the results begin at column xOffset, row yOffset of the target. bands: for
// each band of the target, the band of the source; a negative one leaves the target unchanged.
TESSARIN_API HRESULT Resample(IPixelBlock3* source, IPixelBlock3* target, int32_t xOffset, int32_t yOffset, int32_t xStep, int32_t yStep);
TESSARIN_API HRESULT Resample(IPixelBlock3* source, IPixelBlock3* target, int32_t* const bands, int32_t xOffset, int32_t yOffset,
                              int32_t xStep, int32_t yStep);
}
