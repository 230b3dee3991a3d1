// Weights of the multispectral bands in the panchromatic one.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// rasterType: the name of a sensor, such as those that the next function lists. E_INVALIDARG when it has no weights for this method.
TESSARIN_API HRESULT GetMsToPanWeights(const wchar_t* rasterType, norvPansharpeningType type, IDoubleArray** weights);
TESSARIN_API HRESULT GetPansharpeningRasterTypes(IStringArray** names);
TESSARIN_API HRESULT GetPansharpeningRasterTypesForGUI(IStringArray** names);  // "UNKNOWN" before them

}
