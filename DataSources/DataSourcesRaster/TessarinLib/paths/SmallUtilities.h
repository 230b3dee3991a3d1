// Small things over arrays, names and processes.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

TESSARIN_API bool MatchPrefix(IStringArray* prefixes, const wchar_t* text);  // whether the text begins with one of them
TESSARIN_API bool ValueFound(IStringArray* values, const wchar_t* text);
TESSARIN_API bool ValueFound(IDoubleArray* values, double value);
TESSARIN_API HRESULT AddUnique(IStringArray* source, IStringArray* target);  // but for what begins with a text of the target
TESSARIN_API HRESULT AddUnique(IDoubleArray* source, IDoubleArray* target);
TESSARIN_API HRESULT Minmax(IDoubleArray* values, double& minimum, double& maximum);  // widens the range that is given
TESSARIN_API void SetSize(BaseArray<double>& values, int32_t count);  // all 0
TESSARIN_API rstPixelType ConvertPixelType(const wchar_t* name);  // "8_BIT_UNSIGNED" and the like
TESSARIN_API BString ConvertPixelType(rstPixelType type);
TESSARIN_API HRESULT SaveObject(IUnknown* object, IMemoryBlobStream** stream);
TESSARIN_API HRESULT CompareObject(IUnknown* first, IUnknown* second);  // S_OK when their saved bytes are equal
// Runs a program and waits for its end; a relative path begins in the library's folder. Fails when the program does.
TESSARIN_API HRESULT Execute(const wchar_t* program, const wchar_t* arguments);
// Opens each path or description. E_INVALIDARG when one opens nothing.
TESSARIN_API HRESULT JSONToRasterArray(IJSONArray* json, IArray** rasters);
// As an ILongArray, IDoubleArray or IStringArray, by the first element. S_FALSE for an empty one.
TESSARIN_API HRESULT JSONToValueArray(IJSONArray* json, IUnknown** values);
TESSARIN_API bool WillLog(ILog* log, int32_t level);  // whether the log takes messages of the level

}

}
