// Scientific and multidimensional files.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API bool IsNDPath(const wchar_t* path);  // whether it is NetCDF or Zarr, or an address that does not end like HDF or GRIB
TESSARIN_API bool IsGDALMultidimensionalPath(const wchar_t* path);  // whether it is NetCDF or Zarr, or ends like HDF or GRIB: also .dat

namespace RasterUtil {

// By the name alone. store: the folder of the store, also for the path of a file in it, such as ".zgroup".
TESSARIN_API bool IsZarr(const wchar_t* path, String* store = nullptr);
TESSARIN_API bool IsNetCDF(const wchar_t* path);  // looks into files that end in .nc
TESSARIN_API bool IsScientificRasterDatasetFast(const wchar_t* path);  // whether a reader knows the ending of the path
TESSARIN_API bool IsScientificRasterDataset(const wchar_t* path, BSTR* rasterType = nullptr);  // asks the readers themselves

}

}
