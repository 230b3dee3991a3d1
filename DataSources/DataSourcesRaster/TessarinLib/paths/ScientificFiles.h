// Scientific and multidimensional files.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API bool IsNDPath(const wchar_t* path);
TESSARIN_API bool IsGDALMultidimensionalPath(const wchar_t* path);

namespace RasterUtil {

TESSARIN_API bool IsZarr(const wchar_t* path, String* store = nullptr);
TESSARIN_API bool IsNetCDF(const wchar_t* path);
TESSARIN_API bool IsScientificRasterDatasetFast(const wchar_t* path);
TESSARIN_API bool IsScientificRasterDataset(const wchar_t* path, BSTR* rasterType = nullptr);

}

}
