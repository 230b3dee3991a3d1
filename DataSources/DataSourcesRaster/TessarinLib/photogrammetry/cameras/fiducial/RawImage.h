// Photographs as their camera or scanner delivered them: rasters in the stored columns and rows, and saving pixel buffers to files.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

extern "C" {

// Returns a new raster in the columns and rows of the stored image, whatever its transform to the ground. The source is unchanged.
TESSARIN_API HRESULT Convert2RawImageRaster(IRaster* source, IRaster** raw);

// Finds the first GDAL dataset that a function raster dataset is built from, and returns its full raster and its block reader (an
// IRasterDataset3). S_OK with a null `reader` if there is no GDAL dataset, or `source` is not a function raster dataset.
TESSARIN_API HRESULT Convert2ImageReaderRaster(IUnknown* source, IRaster** fullRaster, IUnknown** reader);

// Scale integers linearly from minimum..maximum to the whole range of the target type. Values are not clamped: the range must cover the
// data. E_FAIL, with nothing written, for an empty range and for pixels that are not integers.
TESSARIN_API HRESULT LinearScalingToWORD(const void* source, uint16_t* target, rstPixelType type, int32_t count, double maximum,
                                         double minimum);
TESSARIN_API HRESULT LinearScalingToBYTE(const void* source, uint8_t* target, rstPixelType type, int32_t count, double maximum,
                                         double minimum);

// Writes row-major 32-bit unsigned values as a TIFF file with pixels of `type`. The image must have at least 3 columns and 3 rows. Pixel
// centres have integer coordinates.
TESSARIN_API bool WriteRawBlock2RasterFile(BString path, const void* values, int32_t columns, int32_t rows, rstPixelType type);

// Saves the block as a TIFF file, and leaves a second file with its pixels, "<name>_Fidu.tif", next to it. An existing file is replaced
// only by a complete new one.
TESSARIN_API bool SaveToRasterTiffFile(IPixelBlock* block, IEnvelope* extent, BString path);

}

}
