// Replacing the dataset paths in an object graph, given a list of old and a list of new paths.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// An old path matches all paths that begin with it, case-insensitive: "/data/a" also matches "/data/Ab.tif". "*" matches every path.
// S_FALSE: no old path matches. repair: if none matches and the data has moved, its new location is used instead of `path`.
TESSARIN_API HRESULT ReplacePath(IStringArray* oldPaths, IStringArray* newPaths, const wchar_t* path, BSTR* newPath, int16_t repair);

namespace RasterUtil {

// Changes names, arguments and functions in place where possible. Open datasets and rasters keep their files. If `replacement` receives an
// object, the caller must use it instead of `object`: it has the new paths. replacement may be null. cacheLocation: also changes where
// functions store their output. S_FALSE: nothing was changed.
TESSARIN_API HRESULT ReplaceDatasetPaths(IUnknown* object, IUnknown** replacement, IStringArray* oldPaths, IStringArray* newPaths,
                                         int16_t cacheLocation, int16_t repair);
// If only one path of a pair ends with a separator, adds one to the other path.
TESSARIN_API void MatchTrailingSlash(IStringArray* oldPaths, IStringArray* newPaths);

}

}
