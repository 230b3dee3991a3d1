// Inputs of raster functions that are given as paths. Argument sets and variables keep the text, which is what is stored; whoever looks for
// datasets among them finds the name of the one that lies there.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// The folder is where relative paths begin; empty, or when there is nothing: the process's own.
// for a whole document what it describes; empty: nothing
TESSARIN_API ComPtr<IUnknown> DatasetNameAt(const wchar_t* path, const wchar_t* folder = nullptr);
TESSARIN_API ComPtr<IUnknown> InputOf(const VARIANT& raster, const wchar_t* folder = nullptr);  // the object, or what the path names
// null allowed. Texts are paths where it stands for a dataset
TESSARIN_API ComPtr<IUnknown> InputOf(IRasterFunctionVariable* variable, const wchar_t* folder = nullptr);
TESSARIN_API BString BasePathOf(IUnknown* object);  // null when it keeps none
// in the order of the names; "Raster" may be a path
TESSARIN_API ComPtr<IVariantArray> ValuesWithInputs(IRasterFunctionArguments* arguments);

}
