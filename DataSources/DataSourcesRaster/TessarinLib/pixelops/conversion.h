// Pixels from one type to another. Values are limited to the range of the new type; floating-point values round half up into integers.
// Among real ones complex pixels count with their magnitude. Masks are copied; NoData values are pixels like all others.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// count pixels of sourceValues values each go into the slots from offset on of pixels with targetValues values. E_INVALIDARG for raw types.
TESSARIN_API HRESULT Convert(void* source, void* target, rstPixelType sourceType, rstPixelType targetType, int32_t count, int32_t offset,
                             int32_t sourceValues, int32_t targetValues);

// Whole blocks with equal band counts; blocks of unequal size share their upper left corner. bands: 1 converts the band, 0 leaves it.
TESSARIN_API HRESULT Convert(IPixelBlock3* source, IPixelBlock3* target, int32_t offset);
TESSARIN_API HRESULT Convert(IPixelBlock3* source, int32_t* const bands, IPixelBlock3* target, int32_t offset);

// S_FALSE for types that are not complex
TESSARIN_API HRESULT ComputeAmplitude(void* source, double* amplitude, rstPixelType type, int32_t count);
TESSARIN_API HRESULT ComputeIntensity(void* source, double* intensity, rstPixelType type, int32_t count);

}
