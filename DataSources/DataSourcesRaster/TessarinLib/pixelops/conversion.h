// Conversion of pixels from one type to another. Values are clamped to the range of the new type; floating-point values are rounded half up
// to integers. For real types, complex pixels are converted to their magnitude. Masks are copied; NoData values are converted like all
// other pixels.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Converts `count` pixels of `sourceValues` values each. Target pixels have `targetValues` values; the results are written from value
// `offset` on. E_INVALIDARG for raw types.
TESSARIN_API HRESULT Convert(void* source, void* target, rstPixelType sourceType, rstPixelType targetType, int32_t count, int32_t offset,
                             int32_t sourceValues, int32_t targetValues);

// Converts whole blocks with equal band counts; blocks of unequal size are aligned at the upper left corner. bands: 1 converts the band, 0
// skips it.
TESSARIN_API HRESULT Convert(IPixelBlock3* source, IPixelBlock3* target, int32_t offset);
TESSARIN_API HRESULT Convert(IPixelBlock3* source, int32_t* const bands, IPixelBlock3* target, int32_t offset);

// S_FALSE for types that are not complex
TESSARIN_API HRESULT ComputeAmplitude(void* source, double* amplitude, rstPixelType type, int32_t count);
TESSARIN_API HRESULT ComputeIntensity(void* source, double* intensity, rstPixelType type, int32_t count);

}
