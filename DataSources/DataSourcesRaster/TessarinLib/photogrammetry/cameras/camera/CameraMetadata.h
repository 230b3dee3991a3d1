// What a photograph's EXIF and XMP items say about its place, time and camera. Texts that are handed out are BSTR, and the caller's.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace CameraUtil {

// Where the camera stood, in degrees and metres above the sea; NaN, and -9999 for the altitude, where the image doesn't tell. The flags may
// be null; they are true when the item that gives the sign is missing or unknown.
TESSARIN_API HRESULT QueryGPSLocation(IDataset* dataset, double& longitude, double& latitude, double& altitude,
                                      bool* noLongitudeReference = nullptr, bool* noLatitudeReference = nullptr,
                                      bool* noAltitudeReference = nullptr);
// How large a pixel is on the sensor, in micrometres: by the items of the focal plane (E_FAIL without them), or by the focal length and its
// match on 35 mm film (E_INVALIDARG).
TESSARIN_API HRESULT QueryPixelSize(IRasterDataset* dataset, double& width, double& height);
TESSARIN_API HRESULT EstimatePixelSize(IRasterDataset* dataset, double& size);
TESSARIN_API HRESULT QueryMakeAndModel(IRasterDataset* dataset, wchar_t** make, wchar_t** model);  // empty texts when unknown
TESSARIN_API HRESULT QueryDateTimeOriginal(IPropertySet* metadata, double* date);  // the value of a time object; S_FALSE without a time
TESSARIN_API HRESULT QueryFlightID(IRasterDataset* dataset, wchar_t** id);  // E_FAIL without one

}

}
