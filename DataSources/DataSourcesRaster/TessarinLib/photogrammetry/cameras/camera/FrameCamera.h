// The transform between a photograph and the ground.
#pragma once
#include <functional>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace CameraUtil {

using CameraWarning = std::function<void(const wchar_t* text)>;  // the text is valid only during the call

// Creates the transform from the camera's description in `cameras` (see LoadCameraInfo), the image's orientation (see GetOrientation), the
// built-in camera database and the image's metadata; earlier sources take precedence, except for the image's size. Heights are in metres.
// Yaw is measured from true north; omega, phi and kappa are measured from grid north. centre: the horizontal position of the camera; its Z
// is the height of the ground (in) and of the camera (out). If `centre` is null, the camera is placed above the centre of the dataset.
// flightHeight: height of the camera above the ground, used if no altitude is known.
//
// Altitudes and ground heights must have the same datum, usually mean sea level. If only the altitudes are ellipsoidal heights, call
// put_CorrectGeoid on the transform. If "IsAltitudeFlightHeight" is true in `orientation`, altitudes are measured from the ground. E_FAIL
// if the camera is less than the orientation's "MinimumFlightHeight" above the ground.
TESSARIN_API HRESULT CreateFrameXform(IRasterDataset* image, IPoint* centre, double flightHeight, IPropertySet* cameras,
                                      IPropertySet* orientation, IGeodataXform** xform, const CameraWarning& warn = {});

// Creates the transform for the camera position in `orientation` or in the metadata, projected to `target` (null: degrees). The ground
// height is the orientation's "z", else that of the elevation source, else 0. RASTER_E_CAMERA_LOCATION for an image without a position.
TESSARIN_API HRESULT CreateFrameXform(IRasterDataset* image, ISpatialReference* target, double flightHeight, IPropertySet* cameras,
                                      IPropertySet* orientation, IElevation* elevation, IGeodataXform** xform);
}

}
