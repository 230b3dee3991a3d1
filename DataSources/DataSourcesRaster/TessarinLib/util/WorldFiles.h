// World files next to rasters.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// ".tfw" for "a.tif"; "wld" for a name without an extension.
TESSARIN_API String CreateWorldFileExtension(const FileSystemPath& raster);
TESSARIN_API bool FavorWorldFile();  // a setting of the machine; false unless set
// Writes a world file next to the dataset. xform transforms the dataset's map coordinates, or image coordinates if the dataset is not
// georeferenced. An "x" is appended to the extension (".tfwx") if extended is true or the six numbers had to be fitted, unless
// FavorWorldFile returns true. S_FALSE if the dataset is not georeferenced and xform is the identity, or if the file cannot be written.
TESSARIN_API HRESULT CreateWorldFile(IRasterDataset* dataset, IGeodataXform* xform, bool extended);

}
