// Module paths of script functions, stored relative to the folders of functions and types.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

TESSARIN_API HRESULT GetRelativeModulePath(IPythonAdapterFunctionArguments* arguments, BSTR* path);
TESSARIN_API HRESULT GetAbsoluteModulePath(IPythonAdapterFunctionArguments* arguments, BSTR* path);
TESSARIN_API HRESULT GetAbsoluteModulePath(const wchar_t* module, bool trusted, BSTR* path);
TESSARIN_API HRESULT GetPRTRelativeModulePath(const wchar_t* module, BSTR* path);
TESSARIN_API HRESULT GetPRTAbsoluteModulePath(const wchar_t* stored, BSTR* path);

}

}
