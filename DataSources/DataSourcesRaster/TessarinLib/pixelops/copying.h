// Pixels with their masks from block to block, without conversion.
#pragma once
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Fills the target with the part of the source that begins at column x, row y.
TESSARIN_API HRESULT Subset(int32_t x, int32_t y, IPixelBlock* source, IPixelBlock* target);

// Lays the source over the target with its corner at (x, y), which may be negative. values: for packed pixels, which value of the source
// goes into each slot of the target. The forms without size reset the target first, unless told not to.
TESSARIN_API HRESULT Copy(int32_t x, int32_t y, IPixelBlock* source, IPixelBlock* target);
TESSARIN_API HRESULT Copy(int32_t x, int32_t y, const std::vector<int32_t>& values, IPixelBlock* source, IPixelBlock* target);
TESSARIN_API HRESULT Copy(int32_t x, int32_t y, const std::vector<int32_t>& values, bool reset, IPixelBlock* source, IPixelBlock* target);

// bands: for each band of the target the band of the source, negative leaves it alone.
TESSARIN_API HRESULT Copy(int32_t x, int32_t y, int32_t width, int32_t height, int32_t* const bands, IPixelBlock* source,
                          IPixelBlock* target);
TESSARIN_API HRESULT Copy(int32_t x, int32_t y, int32_t width, int32_t height, int32_t* const bands, const std::vector<int32_t>& values,
                          IPixelBlock* source, IPixelBlock* target);

// One value of each packed pixel into a block of plain pixels of the same size.
TESSARIN_API HRESULT Slice(IPixelBlock* source, IPixelBlock* target, int32_t value);

}
