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
TESSARIN_API void SetSize(BaseArray<double>& values, int32_t count);
TESSARIN_API rstPixelType ConvertPixelType(const wchar_t* name);
TESSARIN_API BString ConvertPixelType(rstPixelType type);
TESSARIN_API HRESULT SaveObject(IUnknown* object, IMemoryBlobStream** stream);
TESSARIN_API HRESULT CompareObject(IUnknown* first, IUnknown* second);  // S_OK when their saved bytes are equal
TESSARIN_API HRESULT Execute(const wchar_t* program, const wchar_t* arguments);  // and waits for its end
TESSARIN_API HRESULT JSONToRasterArray(IJSONArray* json, IArray** rasters);
TESSARIN_API HRESULT JSONToValueArray(IJSONArray* json, IUnknown** values);
TESSARIN_API bool WillLog(ILog* log, int32_t level);

}

}
