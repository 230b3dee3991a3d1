// Module paths of script functions, stored relative to the folders of functions and types.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

// "[functions]a.py" for a module in the folder of functions, else relative to the base path of the arguments.
TESSARIN_API HRESULT GetRelativeModulePath(IPythonAdapterFunctionArguments* arguments, BSTR* path);
// The way back; S_FALSE and an empty text without a module. A module outside the folders of functions and trained models is a failure,
// unless it is trusted, or "BlockUntrustedModules" of the arguments is not true.
TESSARIN_API HRESULT GetAbsoluteModulePath(IPythonAdapterFunctionArguments* arguments, BSTR* path);
TESSARIN_API HRESULT GetAbsoluteModulePath(const wchar_t* module, bool trusted, BSTR* path);
// "[types]a.py" for a module in the folder of raster types. S_FALSE, and path as it was, for those elsewhere.
TESSARIN_API HRESULT GetPRTRelativeModulePath(const wchar_t* module, BSTR* path);
// The whole path of a module that begins with "[types]". S_FALSE, and path as it was, for others.
TESSARIN_API HRESULT GetPRTAbsoluteModulePath(const wchar_t* stored, BSTR* path);

}

}
