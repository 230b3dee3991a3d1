// Function raster datasets for sources that no raster format reads directly.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// path: a scientific file, optionally followed by "#" and names of variables, separated by ";", which are added to `variables`.
// "DisableND", and "SpatialReference" if it is a string, are moved from `properties` to the arguments of the function.
TESSARIN_API HRESULT CreateMultidimensionalDataset(const wchar_t* path, IStringArray* variables, IPropertySet* properties,
                                                   IFunctionRasterDataset** dataset);
TESSARIN_API HRESULT CreateWCSDataset(const wchar_t* path, IStringArray* coverages, IPropertySet* properties,
                                      IFunctionRasterDataset** dataset);
}
