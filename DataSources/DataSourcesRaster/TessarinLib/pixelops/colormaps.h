// Colormaps of bands; also HasData for rasters, and InitializeSpatialDomain for spatial references.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// The band's colormap with its remapped colours; null and S_OK if the band has no colormap.
TESSARIN_API HRESULT GetColormap(IRasterBand* band, IRasterColormap** colormap);
TESSARIN_API HRESULT GetRemappedColors(IRasterColormap* colormap, VARIANT* colors);
TESSARIN_API int32_t HasData(IRaster* raster);  // 1 if any pixel is valid

// Gives the reference a coordinate domain around the envelope; S_FALSE if the envelope is empty or a placeholder for a missing extent.
TESSARIN_API HRESULT InitializeSpatialDomain(ISpatialReference* reference, IEnvelope* envelope);

}
