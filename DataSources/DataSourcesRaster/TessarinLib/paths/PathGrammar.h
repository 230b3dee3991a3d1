// Dataset texts that are more than a file path: subdatasets, archive chains, addresses, cached raster descriptions.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API bool IsSubDataset(const wchar_t* path);  // an image inside a file: NETCDF:"/a.nc":v
TESSARIN_API bool IsChainedDataset(const wchar_t* path);  // a file inside an archive
TESSARIN_API String ExtractFileName(const wchar_t* path);  // of NETCDF:"/a.nc":v "/a.nc", of /vsizip//a.zip/b "/a.zip/b"
// Whatever is opened by its text, and not as a file of a folder: web addresses, paths in stores and below /vsi, MRF datasets as XML.
TESSARIN_API bool IsDatasetURL(const wchar_t* path);
TESSARIN_API bool IsSubDatasetURL(const wchar_t* path);
// Of HDF, GPKG and JPEG texts what follows the last colon; of all others the part behind the first: of GTIFF_DIR:2:/a.tif "2", but of
// NETCDF:"/a.nc":v the file. GetVariableName gives the variable: "v".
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
