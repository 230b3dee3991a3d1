// Inputs of raster functions that are given as paths. Arguments and variables keep and store the path itself; the functions here return
// the name (IName) of the dataset instead.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// The name of the dataset at a path, or the object that a complete JSON or XML document describes; null for an empty path. Relative paths
// are resolved against the folder, or against the current directory if they exist only there.
TESSARIN_API ComPtr<IUnknown> DatasetNameAt(const wchar_t* path, const wchar_t* folder = nullptr);
TESSARIN_API ComPtr<IUnknown> InputOf(const VARIANT& raster, const wchar_t* folder = nullptr);  // the object, or DatasetNameAt for a path
// The input that a variable contains; the variable may be null. A string is a path only if the variable stands for a dataset.
TESSARIN_API ComPtr<IUnknown> InputOf(IRasterFunctionVariable* variable, const wchar_t* folder = nullptr);
TESSARIN_API BString BasePathOf(IUnknown* object);  // null if it has none
// All values, in the order of the names. For a "Raster" that is given as a path, the dataset's name.
TESSARIN_API ComPtr<IVariantArray> ValuesWithInputs(IRasterFunctionArguments* arguments);

}
