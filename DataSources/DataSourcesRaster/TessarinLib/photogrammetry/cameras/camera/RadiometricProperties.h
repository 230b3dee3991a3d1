// What turns a camera's pixel values into radiance, reflectance or temperature.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace CameraUtil {

// For MicaSense RedEdge and Altum bands and for thermal pictures: "Model" and the camera's calibration, as far as the image has it. For
// other cameras just the names and wavelengths of the bands. RASTER_E_PIXELTYPE unless pixels have 16 bits without a sign.
TESSARIN_API HRESULT QueryRadiometricProps(IRasterDataset* dataset, IPropertySet** properties);

// Which quantity a dataset's functions compute, and which one they support. Those here know 0 alone: pixels as they are stored. E_FAIL
// where none tells.
TESSARIN_API HRESULT GetRadiometricQuantityType(IRasterDataset* dataset, int32_t* type);
TESSARIN_API HRESULT GetSupportedRadiometricQuantityType(IRasterDataset* dataset, int32_t* type);
TESSARIN_API HRESULT ChangeRadiometricQuantityType(IRasterDataset* dataset, int32_t type);

}

}
