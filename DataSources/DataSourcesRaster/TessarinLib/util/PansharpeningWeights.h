// Weights of the multispectral bands in the panchromatic one.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// rasterType: the name of a sensor (see GetPansharpeningRasterTypes). E_INVALIDARG if the sensor has no weights for the pansharpening
// method.
TESSARIN_API HRESULT GetMsToPanWeights(const wchar_t* rasterType, norvPansharpeningType type, IDoubleArray** weights);
TESSARIN_API HRESULT GetPansharpeningRasterTypes(IStringArray** names);
TESSARIN_API HRESULT GetPansharpeningRasterTypesForGUI(IStringArray** names);  // "UNKNOWN", followed by the same names

}
