// Sources that no raster format reads directly, as function raster datasets.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// A scientific file. The path may name variables behind "#", separated by ";": they join the caller's list. "DisableND" and a text
// "SpatialReference" move from the properties to the arguments.
TESSARIN_API HRESULT CreateMultidimensionalDataset(const wchar_t* path, IStringArray* variables, IPropertySet* properties,
                                                   IFunctionRasterDataset** dataset);
TESSARIN_API HRESULT CreateWCSDataset(const wchar_t* path, IStringArray* coverages, IPropertySet* properties,
                                      IFunctionRasterDataset** dataset);
}
