// Images as pyramids of unsigned 16-bit pixels: buffers that halve from level to level, and the reads that fill them.
#pragma once
#include <memory>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace NORV {

// The image at half its size, each pixel from 3 x 3 weighted 1 2 1 / 2 4 2 / 1 2 1. A null target becomes a new array, to be deleted with
// delete[]. Answers 1 when there is no memory for it, else 0.
TESSARIN_API int16_t ReducePyramidLevel(const uint16_t* source, uint16_t** target, int32_t width, int32_t height, int32_t* targetWidth,
                                        int32_t* targetHeight);

// One band of a raster as unsigned 16-bit pixels. Other types are converted: the nearest value that fits, rounded.
class BandReader {
public:
    // With a reader the pixels come from there; the raster then only says which ones.
    BandReader(IRaster* raster, IRasterDataset3* reader) : raster(raster), reader(reader) {}
    HRESULT open(int32_t& band);  // a band behind the last one becomes the first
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

// Fills the levels from 2 to the top one, whose sizes are given, and makes the buffers that are missing. Below a top level of 2 there is
// nothing to do. Full resolution is read in strips.
TESSARIN_API HRESULT GetRasterPixelByDirectRead(IRasterDataset3* reader, IRaster* raster, std::unique_ptr<uint16_t[]>* levelPixels,
                                                const int32_t* levelWidths, const int32_t* levelHeights, int32_t topLevel, int32_t& band);
// The same out of a level that the dataset stores: from 1 up to two below the top.
TESSARIN_API HRESULT GetRasterPixelByPyramidRead(IRasterDataset3* reader, IRaster* raster, std::unique_ptr<uint16_t[]>* levelPixels,
                                                 const int32_t* levelWidths, const int32_t* levelHeights, int32_t topLevel,
                                                 int32_t readLevel, int32_t& band);

// The smallest value, and the contrast that a window must have: a fiftieth of the range, 1 for a picture of one value.
TESSARIN_API HRESULT GetRasterPixelMinMaxRange(const uint16_t* pixels, int32_t width, int32_t height, double& minimum, double& contrast);

}

}
