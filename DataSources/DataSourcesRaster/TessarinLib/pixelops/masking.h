// Keeps the validity masks of pixel blocks consistent with their NoData values. After masking, invalid pixels have the NoData value.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Pixels that equal the band's NoData value, or are NaN, become invalid; invalid pixels are set to the value. If the pixel type cannot
// represent it, Mask leaves the pixels unchanged, and MaskStrict fails. bands: one entry per band; a negative one skips the band. other: a
// second value that is treated as NoData.
TESSARIN_API HRESULT Mask(const VARIANT& noData, IPixelBlock3* block);
TESSARIN_API HRESULT Mask(const VARIANT& noData, int32_t* const bands, IPixelBlock3* block);
TESSARIN_API HRESULT Mask(const VARIANT& noData, const VARIANT& other, IPixelBlock3* block);
TESSARIN_API HRESULT Mask(uint8_t* mask, void* pixels, rstPixelType type, VARIANT noData, int32_t count);
TESSARIN_API HRESULT MaskStrict(const VARIANT& noData, IPixelBlock3* block);
TESSARIN_API HRESULT MaskStrict(const VARIANT& noData, int32_t* const bands, IPixelBlock3* block);
TESSARIN_API HRESULT MaskStrict(uint8_t* mask, void* pixels, rstPixelType type, VARIANT noData, int32_t count);

// Fills the block with NoData (0 if the pixel type cannot represent the value) and makes all pixels invalid.
TESSARIN_API HRESULT Clear(const VARIANT& noData, IPixelBlock3* block);
// Clears all but the upper left columns × rows pixels. If one of the numbers is below 1, it means the whole width or height; if both are,
// the whole block is cleared. A value that the type cannot represent changes only the mask.
TESSARIN_API HRESULT Clear(const VARIANT& noData, int32_t columns, int32_t rows, IPixelBlock3* block);

TESSARIN_API HRESULT MissingPixelBlock(IPixelBlock* block);  // S_OK for a block without a valid pixel, otherwise S_FALSE
// Creates a filter that makes pixels with these values invalid; S_FALSE if there are no values.
TESSARIN_API HRESULT CreateIgnoreFilter(VARIANT values, IPixelFilter** filter);

}
