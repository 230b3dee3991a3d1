// Copies pixels with their masks between blocks, without conversion.
#pragma once
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Fills the target with the part of the source that begins at column x, row y.
TESSARIN_API HRESULT Subset(int32_t x, int32_t y, IPixelBlock* source, IPixelBlock* target);

// Copies the source to the target with its upper left corner at (x, y), which may be negative. values: for packed pixels, which value of
// the source is written to each slot of the target. The overloads without size reset the target first, unless reset is false.
TESSARIN_API HRESULT Copy(int32_t x, int32_t y, IPixelBlock* source, IPixelBlock* target);
TESSARIN_API HRESULT Copy(int32_t x, int32_t y, const std::vector<int32_t>& values, IPixelBlock* source, IPixelBlock* target);
TESSARIN_API HRESULT Copy(int32_t x, int32_t y, const std::vector<int32_t>& values, bool reset, IPixelBlock* source, IPixelBlock* target);

// bands: for each band of the target, the band of the source; a negative one leaves the target unchanged.
TESSARIN_API HRESULT Copy(int32_t x, int32_t y, int32_t width, int32_t height, int32_t* const bands, IPixelBlock* source,
                          IPixelBlock* target);
TESSARIN_API HRESULT Copy(int32_t x, int32_t y, int32_t width, int32_t height, int32_t* const bands, const std::vector<int32_t>& values,
                          IPixelBlock* source, IPixelBlock* target);

// Copies one value of each packed pixel to a block of plain pixels of the same size.
TESSARIN_API HRESULT Slice(IPixelBlock* source, IPixelBlock* target, int32_t value);

}
