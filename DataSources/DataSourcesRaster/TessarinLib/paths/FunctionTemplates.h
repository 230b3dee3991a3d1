// Raster functions from XML, JSON and binary templates.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API HRESULT LoadFunctionTemplates(const wchar_t* json, IArray** functions);
TESSARIN_API HRESULT SaveFunctionTemplates(IArray* functions, BSTR* json);
// Converts an argument to the form in which it is stored: datasets become names. forXml wraps objects that XML cannot represent.
TESSARIN_API HRESULT ConvertFunctionArgument(IUnknown* value, int16_t forXml, IUnknown** converted);

namespace RasterUtil {

// text: the path of a template file, JSON, XML, or the name of a function.
TESSARIN_API HRESULT LoadRasterFunction(const wchar_t* text, IRasterFunction** function, IRasterFunctionArguments** arguments);
// function: a CLSID_RasterFunctionTemplate; E_INVALIDARG for others. format: "XML", "JSON" or "Binary".
TESSARIN_API HRESULT SaveRasterFunction(IRasterFunction* function, const wchar_t* format, const wchar_t* path);
TESSARIN_API HRESULT LoadSystemFunctionTemplates(IArray** functions, bool refresh);
TESSARIN_API String GetRasterFunctionsHome();
TESSARIN_API String GetRasterTypesHome();
TESSARIN_API String GetRasterDeepLearningModelsHome();

}

}
