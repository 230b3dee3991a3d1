#pragma once
#include <string>
#include <gdal_priv.h>

inline namespace tessarin {

// The items of a metadata domain. For "EXIF" those that GDAL keeps among the plain ones too, and what only the first folder of a TIFF file
// says about the camera; for "FLIR" the window's transmission and the humidity under their own names.
CPLStringList readImageTags(GDALDataset& dataset, const std::string& domain);

// The bytes in which a TIFF file tells its coordinate system: files with equal ones have the same. Empty when there are none.
std::string readGeoKeys(const char* path);

}
