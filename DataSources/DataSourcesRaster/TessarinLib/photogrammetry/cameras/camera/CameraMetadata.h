// Position, time and camera of a photograph, from its EXIF and XMP items. Returned strings are BSTR, owned by the caller.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace CameraUtil {

// Returns the camera position in degrees (NaN if missing) and its height above mean sea level in metres (-9999 if missing). The flags may
// be null; they become true if the metadata item that specifies the sign is missing or has an unknown value, otherwise false.
TESSARIN_API HRESULT QueryGPSLocation(IDataset* dataset, double& longitude, double& latitude, double& altitude,
                                      bool* noLongitudeReference = nullptr, bool* noLatitudeReference = nullptr,
                                      bool* noAltitudeReference = nullptr);
// Return the size of a pixel on the sensor in micrometres. QueryPixelSize uses the focal plane resolution; E_FAIL if it is missing.
// EstimatePixelSize uses the focal length and its 35 mm equivalent; E_INVALIDARG if one of them or the image size is missing.
TESSARIN_API HRESULT QueryPixelSize(IRasterDataset* dataset, double& width, double& height);
TESSARIN_API HRESULT EstimatePixelSize(IRasterDataset* dataset, double& size);
TESSARIN_API HRESULT QueryMakeAndModel(IRasterDataset* dataset, wchar_t** make, wchar_t** model);  // empty strings if unknown
TESSARIN_API HRESULT QueryDateTimeOriginal(IPropertySet* metadata, double* date);  // days since 30 December 1899; S_FALSE without a time
TESSARIN_API HRESULT QueryFlightID(IRasterDataset* dataset, wchar_t** id);  // E_FAIL if the image has no flight ID

}

}
