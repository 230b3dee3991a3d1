// Image pyramids of unsigned 16-bit pixels: buffers whose size halves from level to level, and functions that fill them.
#pragma once
#include <memory>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace NORV {

// Reduces the image to half its size, with 3 x 3 weights 1 2 1 / 2 4 2 / 1 2 1. If `*target` is null, it receives a new array, to be freed
// with delete[]. Returns 1 if the array cannot be allocated, otherwise 0.
TESSARIN_API int16_t ReducePyramidLevel(const uint16_t* source, uint16_t** target, int32_t width, int32_t height, int32_t* targetWidth,
                                        int32_t* targetHeight);

// Reads one band of a raster as unsigned 16-bit pixels. Other types are converted to the nearest value that fits, rounded.
class BandReader {
public:
    // If `reader` is not null, it reads the pixels, and `raster` only specifies which ones.
    BandReader(IRaster* raster, IRasterDataset3* reader) : raster(raster), reader(reader) {}
    HRESULT open(int32_t& bandIndex);  // an index past the last band becomes 0
    HRESULT read(int32_t column, int32_t row, int32_t width, int32_t height, uint16_t* target, int32_t level = 0);

private:
    ComPtr<IRaster> raster;
    ComPtr<IRasterDataset3> reader;
    int32_t band = 0, bands = 0;
    rstPixelType type = rstPixelUnknown;
    ComPtr<IPixelBlockInit> block;
    ComPtr<IPnt> corner;
    int32_t blockWidth = 0, blockHeight = 0;
};

// Fills the levels from 2 to topLevel, whose sizes are given, and allocates missing buffers. Does nothing if topLevel is below 2. The full
// resolution is read in strips.
TESSARIN_API HRESULT GetRasterPixelByDirectRead(IRasterDataset3* reader, IRaster* raster, std::unique_ptr<uint16_t[]>* levelPixels,
                                                const int32_t* levelWidths, const int32_t* levelHeights, int32_t topLevel, int32_t& band);
// Reads a pyramid level that the dataset stores, and fills the levels from there to topLevel, except level 1. readLevel: 1 to topLevel - 2.
TESSARIN_API HRESULT GetRasterPixelByPyramidRead(IRasterDataset3* reader, IRaster* raster, std::unique_ptr<uint16_t[]>* levelPixels,
                                                 const int32_t* levelWidths, const int32_t* levelHeights, int32_t topLevel,
                                                 int32_t readLevel, int32_t& band);

// Returns the smallest pixel value, and the minimum contrast of a window: a fiftieth of the value range, or 1 if all pixels have the same
// value.
TESSARIN_API HRESULT GetRasterPixelMinMaxRange(const uint16_t* pixels, int32_t width, int32_t height, double& minimum, double& contrast);

}

}
