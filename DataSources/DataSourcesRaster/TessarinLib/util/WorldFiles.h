// World files beside rasters.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API String CreateWorldFileExtension(const FileSystemPath& raster);
TESSARIN_API bool FavorWorldFile();
TESSARIN_API HRESULT CreateWorldFile(IRasterDataset* dataset, IGeodataXform* xform, bool extended);

}
