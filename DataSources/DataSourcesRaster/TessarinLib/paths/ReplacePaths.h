// Rewrites the dataset paths that any graph of objects holds, from a list of old and a list of new paths.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// An old path fits all that begin with it, in any letter case: "/data/a" also fits "/data/Ab.tif". "*" fits every path. S_FALSE: none fits.
// repair: such a path is looked up where it may have moved.
TESSARIN_API HRESULT ReplacePath(IStringArray* oldPaths, IStringArray* newPaths, const wchar_t* path, BSTR* newPath, int16_t repair);

namespace RasterUtil {

// Changes names, arguments and functions in place. Open datasets and rasters stay on their files: replacement gets new ones over the new
// paths, unless it is null. Whatever it gets takes the object's place. cacheLocation: also where functions keep their output. S_FALSE:
// nothing was rewritten.
TESSARIN_API HRESULT ReplaceDatasetPaths(IUnknown* object, IUnknown** replacement, IStringArray* oldPaths, IStringArray* newPaths,
                                         int16_t cacheLocation, int16_t repair);
// Where one path of a pair ends in a separator, the other gets one, too.
TESSARIN_API void MatchTrailingSlash(IStringArray* oldPaths, IStringArray* newPaths);

}

}
