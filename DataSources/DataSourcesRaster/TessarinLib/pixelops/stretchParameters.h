// Centre and strength of the display curve 255 / (1 + (centre / x) ^ strength) for each of 1 or 3 unsigned bands of 8, 16 or 32 bits.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API HRESULT ComputeNORVRasterStretchParams(IRaster* raster, IDoubleArray** centres, IDoubleArray** strengths);
TESSARIN_API HRESULT ComputeNORVRasterStretchParams(IArray* statsHistograms, rstPixelType type, IDoubleArray** centres,
                                                    IDoubleArray** strengths);
}
