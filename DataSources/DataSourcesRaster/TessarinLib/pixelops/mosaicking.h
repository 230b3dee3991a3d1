// Merges a block into another: where both are valid an operator decides, elsewhere the valid pixel counts. The source must lie inside the
// target, with its corner at (x, y).
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// First, last, minimum, maximum and sum need no rule. Mean, blend and custom are the rule's work: E_INVALIDARG without one, and for U32,
// F32 and F64 pixels it must also answer IMosaicOperatorDouble. S_OK does not tell that anything was merged: where the rule cannot, or
// the source reaches over the target, the target just stays as it is. Different pixel types: E_INVALIDARG.
TESSARIN_API HRESULT Mosaic(int32_t x, int32_t y, rstMosaicOperatorType type, IMosaicOperator* rule, IPixelBlock* source,
                            IPixelBlock* target);
// One plane, by its arrays; a mask may be null: all valid. Operators that need a rule merge nothing. E_INVALIDARG when the source reaches
// over the target.
TESSARIN_API HRESULT Mosaic(int32_t x, int32_t y, int32_t sourceWidth, int32_t sourceHeight, int32_t targetWidth, int32_t targetHeight,
                            rstPixelType pixelType, rstMosaicOperatorType type, void* sourcePixels, void* sourceMask, void* targetPixels,
                            void* targetMask);
// The same by a rule. E_INVALIDARG also when the rule is missing, or no IMosaicOperatorDouble where the pixels need one.
TESSARIN_API HRESULT Mosaic(int32_t x, int32_t y, int32_t sourceWidth, int32_t sourceHeight, int32_t targetWidth, int32_t targetHeight,
                            rstPixelType pixelType, IMosaicOperator* rule, void* sourcePixels, void* sourceMask, void* targetPixels,
                            void* targetMask);

// One band of bytes. Mode 0 replaces pixels and validity, any other fills only what is invalid.
TESSARIN_API HRESULT Mosaic8(int32_t x, int32_t y, int32_t sourceWidth, int32_t sourceHeight, int32_t targetWidth, int32_t targetHeight,
                             int32_t mode, uint8_t* sourcePixels, uint8_t* sourceMask, uint8_t* targetPixels, uint8_t* targetMask);

TESSARIN_API HRESULT CopyMosaicProperties(IMosaicRaster* target, IMosaicRaster* source);

}
