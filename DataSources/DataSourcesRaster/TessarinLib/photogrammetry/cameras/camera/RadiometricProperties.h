// Properties for converting a camera's pixel values to radiance, reflectance or temperature.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace CameraUtil {

// Returns the names and wavelengths of the bands. For MicaSense RedEdge and Altum bands and for thermal images also "Model" and the
// camera's calibration, as far as the image contains it. RASTER_E_PIXELTYPE unless pixels are unsigned 16-bit integers.
TESSARIN_API HRESULT QueryRadiometricProps(IRasterDataset* dataset, IPropertySet** properties);

// Return the quantity that the dataset's functions compute, or the quantity that they support. The functions of this library support only
// 0: pixels as stored. E_FAIL if the dataset does not specify the quantity.
TESSARIN_API HRESULT GetRadiometricQuantityType(IRasterDataset* dataset, int32_t* type);
TESSARIN_API HRESULT GetSupportedRadiometricQuantityType(IRasterDataset* dataset, int32_t* type);
TESSARIN_API HRESULT ChangeRadiometricQuantityType(IRasterDataset* dataset, int32_t type);

}

}
