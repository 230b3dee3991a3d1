// Pyramid levels, and small functions shared by code that reads pixels.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// The pyramid level for a scale (2: half size); 0 for a scale that is not finite.
TESSARIN_API int32_t Snap(double scale, norvRasterResamplingHint hint);
TESSARIN_API int32_t Log2(double a, double b);  // how often a can be halved before it falls below b
TESSARIN_API int32_t ComputePyramidLevel(int32_t columns, int32_t rows);  // how often the shorter side can be halved
TESSARIN_API double CubicKernel(double x, double a);  // weight of a sample at distance x; a: -0.5, -0.75, …
TESSARIN_API double CurrentTimeMillis();  // since 1601-01-01, UTC
TESSARIN_API int32_t RasterErrorMessage(int32_t status, BSTR* message);  // null for an unknown code; returns status
TESSARIN_API HRESULT Reverse(IPixelBlock3* block);  // largest value minus value, for unsigned pixels up to 16 bits; 1 - value for F32

}
