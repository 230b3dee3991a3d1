// Listing the dataset paths in an object graph, and finding new paths for moved data.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

enum norvDatasetPathQuery : int32_t {  // flags, can be combined
    norvQueryFolders = 1,  // the folder instead of the full path
    norvQueryMissing = 2,  // only paths that do not exist
    norvQueryNames = 8,  // also paths of datasets; without this flag, only paths given as strings in function arguments
    norvQueryCaches = 16  // also cache locations
};
TESSARIN_API HRESULT QueryDatasetPaths(IUnknown* object, IStringArray* paths, int32_t flags);

namespace RasterUtil {

// A new path in the output folder for moved data; all data from one folder get the same path.
TESSARIN_API void GetNewPath(const wchar_t* outputFolder, const wchar_t* path, BSTR* newPath);
TESSARIN_API String GetLastFolders(FileSystemPath path);

}

}
