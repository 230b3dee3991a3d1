// World files beside rasters.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// For "a.tif" ".tfw"; for a name without an ending "wld".
TESSARIN_API String CreateWorldFileExtension(const FileSystemPath& raster);
TESSARIN_API bool FavorWorldFile();  // a setting of the machine; false unless it is made
// Beside the dataset. xform goes on from the dataset's place on the map, or from its image when it has none. An "x" follows the ending
// (".tfwx") when extended is true or the six numbers had to be fitted, unless world files are favoured. S_FALSE when neither tells a place
// on the map, or the file cannot be written.
TESSARIN_API HRESULT CreateWorldFile(IRasterDataset* dataset, IGeodataXform* xform, bool extended);

}
