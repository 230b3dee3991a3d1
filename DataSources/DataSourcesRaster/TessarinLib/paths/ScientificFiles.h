// Scientific and multidimensional files.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API bool IsNDPath(const wchar_t* path);  // NetCDF, Zarr, or a URL without an extension of HDF or GRIB
TESSARIN_API bool IsGDALMultidimensionalPath(const wchar_t* path);  // NetCDF, Zarr, or an extension of HDF or GRIB, including .dat

namespace RasterUtil {

// Checks only the name. store: the folder of the store, also for the path of a file in it, such as ".zgroup".
TESSARIN_API bool IsZarr(const wchar_t* path, String* store = nullptr);
TESSARIN_API bool IsNetCDF(const wchar_t* path);  // reads files with the extension .nc
TESSARIN_API bool IsScientificRasterDatasetFast(const wchar_t* path);  // whether a reader supports the file extension
TESSARIN_API bool IsScientificRasterDataset(const wchar_t* path, BSTR* rasterType = nullptr);  // queries the readers themselves

}

}
