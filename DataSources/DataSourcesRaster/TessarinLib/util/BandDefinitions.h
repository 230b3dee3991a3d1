// Band definitions of sensors and of well-known band combinations.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API HRESULT GetBandDefinitionKeywords(IStringArray** keywords, IStringArray** displayNames);
TESSARIN_API HRESULT GetBandDefinition(const wchar_t* keyword, IArray** bands);  // one property set per band: name and wavelengths
// source: the bands of a raster, or a raster type; null: returns all well-known band names.
TESSARIN_API HRESULT GetBandNames(IUnknown* source, IStringArray** names);

}
