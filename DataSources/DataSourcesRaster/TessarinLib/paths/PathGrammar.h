// Dataset names that are more than a file path: subdatasets, archive chains, URLs, cached raster descriptions.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API bool IsSubDataset(const wchar_t* path);  // an image inside a file: NETCDF:"/a.nc":v
TESSARIN_API bool IsChainedDataset(const wchar_t* path);  // a file inside an archive
TESSARIN_API String ExtractFileName(const wchar_t* path);  // for NETCDF:"/a.nc":v "/a.nc", for /vsizip//a.zip/b "/a.zip/b"
// Whether the dataset is opened by this name, and not as a file in a folder: URLs, paths in stores and in /vsi, MRF datasets as XML.
TESSARIN_API bool IsDatasetURL(const wchar_t* path);
TESSARIN_API bool IsSubDatasetURL(const wchar_t* path);
// For HDF, GPKG and JPEG names the part after the last colon; for all others the part after the first: for GTIFF_DIR:2:/a.tif "2", but for
// NETCDF:"/a.nc":v the file. GetVariableName returns the variable: "v".
TESSARIN_API String GetSubDatasetName(const wchar_t* path);
TESSARIN_API String GetVariableName(const wchar_t* path);
TESSARIN_API String ExtractSourceFromMRF(const wchar_t* text);
TESSARIN_API String ExtractCachePathFromMRF(const wchar_t* text);

namespace RasterUtil {

TESSARIN_API bool IsVRK(const wchar_t* format);
TESSARIN_API bool IsVRK(IUnknown* dataset);  // or a raster
TESSARIN_API bool IsMRFString(const wchar_t* text);

}

}
