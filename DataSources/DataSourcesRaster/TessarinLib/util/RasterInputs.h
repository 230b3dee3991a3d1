// Inputs of raster functions that are given as paths. Argument sets and variables keep the text, which is what is stored; whoever looks for
// datasets among them finds the name of the one that lies there.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// The name of the dataset at a path, or what a whole document (JSON or XML) describes; empty for an empty path. Relative paths begin in the
// folder, or in the process's own one when they lead to something only there.
TESSARIN_API ComPtr<IUnknown> DatasetNameAt(const wchar_t* path, const wchar_t* folder = nullptr);
TESSARIN_API ComPtr<IUnknown> InputOf(const VARIANT& raster, const wchar_t* folder = nullptr);  // the object, or what the path names
// What a variable holds, which may be null. Its text is a path only where it stands for a dataset.
TESSARIN_API ComPtr<IUnknown> InputOf(IRasterFunctionVariable* variable, const wchar_t* folder = nullptr);
TESSARIN_API BString BasePathOf(IUnknown* object);  // null when it keeps none
// All values, in the order of the names. For a "Raster" that is given as a path, the dataset's name.
TESSARIN_API ComPtr<IVariantArray> ValuesWithInputs(IRasterFunctionArguments* arguments);

}
