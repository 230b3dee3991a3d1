// Descriptions of cameras in text files.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace CameraUtil {

// Reads a calibration file of one camera (its first word is "camera_calibration_file") or a table of cameras with commas between the
// fields. A camera is a set: "cameraid", "make", "model", "columns", "rows", and in millimetres "pixelsize", "focallength", "x0", "y0",
// besides "k0" to "k3" and "p1" to "p3" as the file has them. Several cameras come as an array of such sets under "cameras".
//
// The first line of a table names its columns: "CameraID", "Maker", "CameraModel", "NCols", "NRows", in micrometres "PixelSize",
// "FocalLength", "PrincipalX" and "PrincipalY", and with semicolons between their numbers "Radial" (k0 to k3) and "Tangential" (p1, p2).
TESSARIN_API HRESULT LoadCameraInfo(const wchar_t* path, IPropertySet** cameras);

}

}
