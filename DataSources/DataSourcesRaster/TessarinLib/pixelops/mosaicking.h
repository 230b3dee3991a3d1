// Merges a block into another: where both pixels are valid, an operator decides; elsewhere, the valid one is used. The source must lie
// inside the target, with its upper left corner at (x, y).
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// rule: computes the operators mean, blend and custom; the others need none. For U32, F32 and F64 pixels, it must also implement
// IMosaicOperatorDouble. E_INVALIDARG if a required rule is missing or the pixel types differ. S_OK does not mean that anything was merged:
// the target is unchanged if the rule cannot merge its pixels, or if the source extends beyond it.
TESSARIN_API HRESULT Mosaic(int32_t x, int32_t y, rstMosaicOperatorType type, IMosaicOperator* rule, IPixelBlock* source,
                            IPixelBlock* target);
// Merges one plane, given by its pixels and mask; mask null: all pixels are valid. Operators that need a rule merge nothing. E_INVALIDARG
// if the source extends beyond the target.
TESSARIN_API HRESULT Mosaic(int32_t x, int32_t y, int32_t sourceWidth, int32_t sourceHeight, int32_t targetWidth, int32_t targetHeight,
                            rstPixelType pixelType, rstMosaicOperatorType type, void* sourcePixels, void* sourceMask, void* targetPixels,
                            void* targetMask);
// Merges one plane with a rule. E_INVALIDARG if the source extends beyond the target, if the rule is null, or if it lacks
// IMosaicOperatorDouble although the pixels need it.
TESSARIN_API HRESULT Mosaic(int32_t x, int32_t y, int32_t sourceWidth, int32_t sourceHeight, int32_t targetWidth, int32_t targetHeight,
                            rstPixelType pixelType, IMosaicOperator* rule, void* sourcePixels, void* sourceMask, void* targetPixels,
                            void* targetMask);

// Merges one band of bytes. Mode 0 replaces pixels and validity, any other fills only invalid pixels.
TESSARIN_API HRESULT Mosaic8(int32_t x, int32_t y, int32_t sourceWidth, int32_t sourceHeight, int32_t targetWidth, int32_t targetHeight,
                             int32_t mode, uint8_t* sourcePixels, uint8_t* sourceMask, uint8_t* targetPixels, uint8_t* targetMask);

TESSARIN_API HRESULT CopyMosaicProperties(IMosaicRaster* target, IMosaicRaster* source);

}
