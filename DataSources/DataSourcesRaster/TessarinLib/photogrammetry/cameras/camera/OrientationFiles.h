// Text tables that say where each image of a flight was taken, and how the camera was turned.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace CameraUtil {

// A set of images by name, each a set with "lat", "lon" and "alt", unless they are empty, and, where the table has them, "roll", "pitch",
// "yaw", "omega", "phi", "kappa" and "cameraid". Pitch 0 looks straight down; drones write -90 for that. Without a header text (names
// separated by commas) the file's own header is found. E_INVALIDARG when nothing names the columns of image, latitude and longitude.
// A line between blanks that seems to lack a value is left out: others would take its place.
TESSARIN_API HRESULT LoadOrientationInfo(const wchar_t* path, const wchar_t* header, IPropertySet** orientations);

// The columns of image, lon, lat, alt, omega, phi, kappa, roll, pitch and yaw, -1 for those that are missing, and what separates them.
// E_FAIL when the first 20 lines hold no header.
TESSARIN_API HRESULT QueryOrientationFieldIndexes(const wchar_t* path, BaseArray<int32_t>& indexes, String& delimiter);

}

}
