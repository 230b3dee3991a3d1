// Lists the dataset paths that a graph of objects holds, and where moved data belongs.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

enum norvDatasetPathQuery : int32_t {  // combined
    norvQueryFolders = 1,  // the folder in place of the full path
    norvQueryMissing = 2,  // only paths that do not exist
    norvQueryNames = 8,  // also those of datasets; without it only paths that function arguments hold as texts
    norvQueryCaches = 16  // also cache locations
};
TESSARIN_API HRESULT QueryDatasetPaths(IUnknown* object, IStringArray* paths, int32_t flags);

namespace RasterUtil {

// A place for moved data below the output folder; the same for all that comes from one folder.
TESSARIN_API void GetNewPath(const wchar_t* outputFolder, const wchar_t* path, BSTR* newPath);
TESSARIN_API String GetLastFolders(FileSystemPath path);

}

}
