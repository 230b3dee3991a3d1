// Photographs as their camera or scanner delivered them: rasters over the stored columns and rows, and pixel buffers into files.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

extern "C" {

// A new raster over the rows and columns of the stored image, whatever transform leads it to the ground. The source stays as it is.
TESSARIN_API HRESULT Convert2RawImageRaster(IRaster* source, IRaster** raw);

// The first GDAL dataset that a function raster dataset is built from: its full raster and its block reader (IRasterDataset3). S_OK and a
// null reader when there is none, as for every other source.
TESSARIN_API HRESULT Convert2ImageReaderRaster(IUnknown* source, IRaster** fullRaster, IUnknown** reader);

// Integers from minimum..maximum onto the whole range of the target. Nothing is limited: the range has to cover the data. E_FAIL, and
// nothing written, for an empty range and for pixels that are no integers.
TESSARIN_API HRESULT LinearScalingToWORD(const void* source, uint16_t* target, rstPixelType type, int32_t count, double maximum,
                                         double minimum);
TESSARIN_API HRESULT LinearScalingToBYTE(const void* source, uint8_t* target, rstPixelType type, int32_t count, double maximum,
                                         double minimum);

// 32-bit unsigned values, row by row, as a TIFF file of the pixel type; at least 3 by 3. Pixel centres lie on whole numbers.
TESSARIN_API bool WriteRawBlock2RasterFile(BString path, const void* values, int32_t columns, int32_t rows, rstPixelType type);

// A second file, "<name>_Fidu.tif", stays beside the one that is asked for. An existing file is replaced only by a whole new one.
TESSARIN_API bool SaveToRasterTiffFile(IPixelBlock* block, IEnvelope* extent, BString path);

}

}
