#pragma once
#include <string>
#include "Modules/raster/gdal/GdalFormats.h"
#include "platform.h"

inline namespace tessarin {

// Whether the caller wants to save all slices that a raster shows, if it has variables, in a format that takes them.
bool savesAllSlices(IRaster* raster, const GdalFormat* format, IRasterStorageDef* definition);

// Saves all slices in one new file: pixels, the values of each dimension, and what the source tells of both. Nothing stays of a file that
// does not become whole. E_NOTIMPL: the workspace is no folder.
HRESULT saveSlices(IRaster* raster, const GdalFormat& format, const String& name, IRasterStorageDef* definition, IWorkspace* workspace,
                   bool isPermanent, IRasterDataset** dataset);

}
