// Module paths of script functions, stored relative to the folders of functions and types.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

// "[functions]a.py" for a module in the folder of functions, otherwise the path relative to the base path of the arguments.
TESSARIN_API HRESULT GetRelativeModulePath(IPythonAdapterFunctionArguments* arguments, BSTR* path);
// The full path of a module; S_FALSE and an empty string if there is no module. If the argument "BlockUntrustedModules" is true, or
// `trusted` is false, fails for modules outside the folders of functions and trained models.
TESSARIN_API HRESULT GetAbsoluteModulePath(IPythonAdapterFunctionArguments* arguments, BSTR* path);
TESSARIN_API HRESULT GetAbsoluteModulePath(const wchar_t* module, bool trusted, BSTR* path);
// "[types]a.py" for a module in the folder of raster types. S_FALSE, with `path` unchanged, for others.
TESSARIN_API HRESULT GetPRTRelativeModulePath(const wchar_t* module, BSTR* path);
// The full path of a module that begins with "[types]". S_FALSE, with `path` unchanged, for others.
TESSARIN_API HRESULT GetPRTAbsoluteModulePath(const wchar_t* module, BSTR* path);

}

}
