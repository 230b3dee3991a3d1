// The bands that a sensor or a well-known combination has.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API HRESULT GetBandDefinitionKeywords(IStringArray** keywords, IStringArray** displayNames);
TESSARIN_API HRESULT GetBandDefinition(const wchar_t* keyword, IArray** bands);  // a property set a band: name and wavelengths
// Of a raster's bands or a raster type; null: all well-known ones.
TESSARIN_API HRESULT GetBandNames(IUnknown* source, IStringArray** names);

}
