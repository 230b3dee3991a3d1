// Rewrites the dataset paths that any graph of objects holds, from a list of old and a list of new paths.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// S_FALSE: no old path fits. repair: a path that none fits is looked up where it may have moved.
TESSARIN_API HRESULT ReplacePath(IStringArray* oldPaths, IStringArray* newPaths, const wchar_t* path, BSTR* newPath, int16_t repair);

namespace RasterUtil {

TESSARIN_API HRESULT ReplaceDatasetPaths(IUnknown* object, IUnknown** replacement, IStringArray* oldPaths, IStringArray* newPaths,
                                         int16_t cacheLocation, int16_t repair);
TESSARIN_API void MatchTrailingSlash(IStringArray* oldPaths, IStringArray* newPaths);

}

}
