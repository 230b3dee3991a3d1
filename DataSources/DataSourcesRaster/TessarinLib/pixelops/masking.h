// Keeps the validity masks of pixel blocks in step with their NoData values. After masking, invalid pixels hold the NoData value.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Pixels that equal the band's NoData value, or are NaN, become invalid; invalid pixels take the value. Where pixels can never have it,
// Mask leaves them alone, and MaskStrict fails. bands: an entry a band, negative leaves the band out. other: a second value that counts
// as NoData.
TESSARIN_API HRESULT Mask(const VARIANT& noData, IPixelBlock3* block);
TESSARIN_API HRESULT Mask(const VARIANT& noData, int32_t* const bands, IPixelBlock3* block);
TESSARIN_API HRESULT Mask(const VARIANT& noData, const VARIANT& other, IPixelBlock3* block);
TESSARIN_API HRESULT Mask(uint8_t* mask, void* pixels, rstPixelType type, VARIANT noData, int32_t count);
TESSARIN_API HRESULT MaskStrict(const VARIANT& noData, IPixelBlock3* block);
TESSARIN_API HRESULT MaskStrict(const VARIANT& noData, int32_t* const bands, IPixelBlock3* block);
TESSARIN_API HRESULT MaskStrict(uint8_t* mask, void* pixels, rstPixelType type, VARIANT noData, int32_t count);

// Fills the block with NoData (0 where the pixel type cannot hold the value) and makes it invalid.
TESSARIN_API HRESULT Clear(const VARIANT& noData, IPixelBlock3* block);
// The same but for the upper left columns × rows pixels, which stay. One number below 1 stands for the whole width or height; with two
// nothing stays. A value that the type can't hold changes only the mask.
TESSARIN_API HRESULT Clear(const VARIANT& noData, int32_t columns, int32_t rows, IPixelBlock3* block);

TESSARIN_API HRESULT MissingPixelBlock(IPixelBlock* block);  // S_OK for a block without a valid pixel, else S_FALSE
// A filter that makes these values invalid; S_FALSE when there are none.
TESSARIN_API HRESULT CreateIgnoreFilter(VARIANT values, IPixelFilter** filter);

}
