// The transform between a photograph and the ground.
#pragma once
#include <functional>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace CameraUtil {

using CameraWarning = std::function<void(const wchar_t* text)>;  // the text is lent for the call

// Asks the camera's description (LoadCameraInfo), the image's orientation (LoadOrientationInfo, GetOrientation), the built-in camera
// database and the image's metadata, in this order. Lengths are metres. Yaw counts from true north; omega, phi and kappa count from the
// map's. The centre's Z is the height of the ground, and becomes that of the camera. Without a centre the camera stands over the middle of
// the dataset. The flight height serves where no altitude is known.
//
// Altitudes and ground count from one level: the sea, as cameras write them. Where an image has heights above the ellipsoid,
// put_CorrectGeoid turns the transform's correction on. With "IsAltitudeFlightHeight" in the orientation its altitude counts from the
// ground, and a camera lower than "MinimumFlightHeight" above that is refused: E_FAIL.
TESSARIN_API HRESULT CreateFrameXform(IRasterDataset* image, IPoint* centre, double flightHeight, IPropertySet* cameras,
                                      IPropertySet* orientation, IGeodataXform** xform, const CameraWarning& warn = {});

// The same at the place that the orientation or the metadata names, in the target's coordinates (null: degrees). The ground's height is
// the orientation's "z", else that of the elevation source, else 0. RASTER_E_CAMERA_LOCATION for an image without a place.
TESSARIN_API HRESULT CreateFrameXform(IRasterDataset* image, ISpatialReference* target, double flightHeight, IPropertySet* cameras,
                                      IPropertySet* orientation, IElevation* elevation, IGeodataXform** xform);
}

}
