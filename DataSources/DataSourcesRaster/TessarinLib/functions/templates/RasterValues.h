// Raster inputs as templates store them, and templates as JSON. A raster value is a variable, an open dataset, a template, an array of
// raster values, or the number or string that was passed in.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API HRESULT OpenDatasetFromLocation(const wchar_t* location, IDataset** dataset);
TESSARIN_API HRESULT CreateRasterValue(const wchar_t* name, VARIANT* value);  // a variable for a dataset; the previous value is not freed

// listsBecomeArrays: lists become arrays of raster values. takesScalars: numbers remain numbers. The mapper is not used.
TESSARIN_API HRESULT GetRasterValue(VARIANT value, IRasterFunctionTemplateMapper* mapper, int32_t listsBecomeArrays, int32_t takesScalars,
                                    VARIANT* result);
// S_FALSE: not a list.
TESSARIN_API HRESULT GetRasterArray(IUnknown* list, IRasterFunctionTemplateMapper* mapper, int32_t takesScalars, IArray** rasters);
TESSARIN_API bool IsScalarObject(VARIANT value);

TESSARIN_API HRESULT GetDereferencedValue(const wchar_t* name, IRasterFunctionArguments* arguments, VARIANT* value);  // S_FALSE: missing
TESSARIN_API HRESULT TryGetValueAsDouble(IRasterFunctionArguments* arguments, const wchar_t* name, double* value);
TESSARIN_API HRESULT TryGetValueAsObject(IRasterFunctionArguments* arguments, const wchar_t* name, IUnknown** object);
TESSARIN_API HRESULT QueryVariables(IUnknown* node, IArray* variables);

TESSARIN_API HRESULT SerializeRasterFunctionTemplate(IRasterFunctionTemplate* functionTemplate, IJSONObject** json);
TESSARIN_API HRESULT DeserializeRasterFunctionTemplate(IJSONObject* json, IRasterFunctionTemplate** functionTemplate);

}
