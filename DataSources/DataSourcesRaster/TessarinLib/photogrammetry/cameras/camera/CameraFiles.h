// Reads descriptions of cameras from text files.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace CameraUtil {

// Reads the calibration file of one camera (its first word is "camera_calibration_file") or a comma-separated table of cameras. `cameras`
// receives the property set of the camera: "cameraid", "make", "model", "columns", "rows", in millimetres "pixelsize", "focallength", "x0"
// and "y0", and, with the values of the file, "k0" to "k3" and "p1" to "p3". For several cameras, it receives an array of such property
// sets as "cameras".
//
// The first line of a table names its columns: "CameraID", "Maker", "CameraModel", "NCols", "NRows", in micrometres "PixelSize",
// "FocalLength", "PrincipalX" and "PrincipalY", and as semicolon-separated numbers "Radial" (k0 to k3) and "Tangential" (p1, p2).
TESSARIN_API HRESULT LoadCameraInfo(const wchar_t* path, IPropertySet** cameras);

}

}
