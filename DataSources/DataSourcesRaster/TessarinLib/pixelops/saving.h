// Writes a raster to a dataset that was created for it, and completes the dataset.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Saves pixels, NoData, colormap, attribute table, pyramids if buildPyramids is not 0, and statistics unless the option "ComputeStats" is
// false, the format is GRID or there is a mask file. maskPath: file for the validity mask, empty for none. blockSize: size of the blocks
// copied at a time, null for a default. a to d have no effect. RASTER_E_CANCELLED if the user cancels, E_PENDING while another process
// writes the dataset.
TESSARIN_API HRESULT SaveAs(IRaster* source, IRasterDataset* target, const wchar_t* message, IPropertySet* options, int32_t buildPyramids,
                            String maskPath, IPnt* blockSize, int32_t a, int32_t b, int32_t c, int32_t d);

// Saves only the pixels, including all variables and slices of multidimensional rasters. copyOptions: "NOFILL=1" omits blocks without a
// valid pixel. S_FALSE, with nothing copied, for a transposed target with a single slice.
TESSARIN_API HRESULT SaveAs(IRaster* source, IRaster* target, const wchar_t* message, String maskPath, IPnt* blockSize,
                            int32_t a, int32_t b, int32_t c, int32_t d, String copyOptions);

// Saves only the pixels that the raster reads with its current selection of variables and slices. slices: how many slices each pixel of the
// target packs, 0 or 1 for plain pixels.
TESSARIN_API HRESULT SaveAs(IRaster* source, IRaster* target, const wchar_t* message, String maskPath, IPnt* blockSize,
                            int32_t a, int32_t b, int32_t c, int32_t d, int32_t slices, String copyOptions);

TESSARIN_API HRESULT AlterRasterProperties(IRaster* source, IRasterDataset* target);  // NoData and representation type of every band
// Copies the key properties of the dataset and its bands, except for the cell sizes of pyramids.
TESSARIN_API HRESULT CopyKeyProperties(IRasterKeyProperties* source, IRasterDataset* target);
// Copies scale, offset, units and colour interpretation of the bands. Also called by AlterRasterProperties, and by CopyKeyProperties unless
// the target is multidimensional.
TESSARIN_API void CopyPacking(IRasterKeyProperties* source, IRasterKeyProperties* target, int32_t bands);

}
