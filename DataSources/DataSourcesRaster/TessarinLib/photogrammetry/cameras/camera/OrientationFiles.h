// Text tables with the camera position and attitude for each image of a flight.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace CameraUtil {

// Reads a table of images into a property set with an entry for each image name: a property set with "lat", "lon" and "alt", unless the
// fields are empty, and, if the table has them, "roll", "pitch", "yaw", "omega", "phi", "kappa" and "cameraid".
//
// Angles are in degrees and used as triples: "roll", "pitch" and "yaw" (clockwise from true north), or "omega", "phi" and "kappa" (from
// grid north). At pitch 0 the camera points to the nadir; drones write -90 for that, which is not converted. If a table has neither "roll"
// nor "omega", no angles are read: CreateFrameXform then assumes a camera that points to the nadir, with the top of the image towards grid
// north. It assumes this, too, if a table has "roll" without "pitch" or "yaw", and none of "omega", "phi" and "kappa".
//
// header: comma-separated column names, of which "cameraid" is ignored; null: the header in the file is used. E_INVALIDARG if no header
// names the columns of image, latitude and longitude. In space-separated tables, lines that seem to lack a value are skipped, since the
// values after the missing one would be assigned to the wrong columns.
TESSARIN_API HRESULT LoadOrientationInfo(const wchar_t* path, const wchar_t* header, IPropertySet** orientations);

// Appends the column indexes of image, longitude, latitude, altitude, omega, phi, kappa, roll, pitch and yaw (-1: no such column), and
// returns the delimiter of the header. E_FAIL if the first 20 lines contain no header.
TESSARIN_API HRESULT QueryOrientationFieldIndexes(const wchar_t* path, BaseArray<int32_t>& indexes, String& delimiter);

}

}
