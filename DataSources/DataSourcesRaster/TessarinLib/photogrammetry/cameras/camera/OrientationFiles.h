// Text tables that say where each image of a flight was taken, and how the camera was turned.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace CameraUtil {

// Reads a table of images into a set with an entry for each image name: a set with "lat", "lon" and "alt", unless they are empty, and,
// where the table has them, "roll", "pitch", "yaw", "omega", "phi", "kappa" and "cameraid".
//
// Angles are degrees, and count as a whole: "roll", "pitch" and "yaw", which turns clockwise from true north, or "omega", "phi" and
// "kappa", which count from the map's north. Pitch 0 looks straight down; drones write -90 for that. A table without "roll" and "omega"
// gives none, and CreateFrameXform then takes the camera to look straight down, with the top of the picture to the map's north. So it does
// where "roll" lacks "pitch" or "yaw".
//
// `header` names the columns, with commas between; "cameraid" is then not read. Null: the file's own header does.
// E_INVALIDARG when nothing names those of image, latitude and longitude. In tables with blanks between the fields, a line that seems to
// lack a value is left out: those behind would take its place.
TESSARIN_API HRESULT LoadOrientationInfo(const wchar_t* path, const wchar_t* header, IPropertySet** orientations);

// Appends where the header has image, longitude, latitude, altitude, omega, phi, kappa, roll, pitch and yaw (-1: nowhere), and tells what
// stands between its columns. E_FAIL when the first 20 lines hold no header.
TESSARIN_API HRESULT QueryOrientationFieldIndexes(const wchar_t* path, BaseArray<int32_t>& indexes, String& delimiter);

}

}
