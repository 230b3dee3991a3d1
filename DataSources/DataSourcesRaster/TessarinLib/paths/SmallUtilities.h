// Small utilities for arrays, names and processes.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

TESSARIN_API bool MatchPrefix(IStringArray* prefixes, const wchar_t* text);  // whether the text begins with one of the prefixes
TESSARIN_API bool ValueFound(IStringArray* values, const wchar_t* text);
TESSARIN_API bool ValueFound(IDoubleArray* values, double value);
TESSARIN_API HRESULT AddUnique(IStringArray* source, IStringArray* target);  // omits strings that begin with a string in the target
TESSARIN_API HRESULT AddUnique(IDoubleArray* source, IDoubleArray* target);
TESSARIN_API HRESULT Minmax(IDoubleArray* values, double& minimum, double& maximum);  // extends the given range
TESSARIN_API void SetSize(BaseArray<double>& values, int32_t count);  // all values are 0
TESSARIN_API rstPixelType ConvertPixelType(const wchar_t* name);  // "8_BIT_UNSIGNED" and the like
TESSARIN_API BString ConvertPixelType(rstPixelType type);
TESSARIN_API HRESULT SaveObject(IUnknown* object, IMemoryBlobStream** stream);
TESSARIN_API HRESULT CompareObject(IUnknown* first, IUnknown* second);  // S_OK when their saved bytes are equal
// Runs a program and waits for its end; a relative path is resolved in the library's folder. Fails if the program does.
TESSARIN_API HRESULT Execute(const wchar_t* program, const wchar_t* arguments);
// json: paths or descriptions of rasters. E_INVALIDARG if one of them cannot be opened.
TESSARIN_API HRESULT JSONToRasterArray(IJSONArray* json, IArray** rasters);
// Returns an ILongArray, IDoubleArray or IStringArray, depending on the first element. S_FALSE if `json` is empty.
TESSARIN_API HRESULT JSONToValueArray(IJSONArray* json, IUnknown** values);
TESSARIN_API bool WillLog(ILog* log, int32_t level);  // whether the log accepts messages of the level

}

}
