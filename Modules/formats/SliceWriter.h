#pragma once
#include <string>
#include "Modules/raster/gdal/GdalFormats.h"
#include "platform.h"

inline namespace tessarin {

// Whether to save all slices: the raster has variables, the format supports them, and the definition's creation options request it.
bool savesAllSlices(IRaster* raster, const GdalFormat* format, IRasterStorageDef* definition);

// Saves all slices in one new file: pixels, dimension values, and the source's metadata about both. An incomplete file is deleted.
// E_NOTIMPL: the workspace is not a folder.
HRESULT saveSlices(IRaster* raster, const GdalFormat& format, const String& name, IRasterStorageDef* definition, IWorkspace* workspace,
                   bool isPermanent, IRasterDataset** dataset);

}
