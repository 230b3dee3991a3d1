// Picks the camera and the orientation of one image out of loaded tables, and the map projection for its place.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace CameraUtil {

// Picks a camera from what LoadCameraInfo read: of several the one with that identifier, a single one unless the identifier, or make and
// model, are others. S_FALSE when there is none, E_INVALIDARG for several without an identifier.
TESSARIN_API HRESULT GetCameraProperties(IPropertySet* cameras, const wchar_t* id, const wchar_t* make, const wchar_t* model,
                                         IPropertySet** camera);

// Picks an image's entry from what LoadOrientationInfo read: by path, file name, name without extension, or the number at that name's end.
// S_FALSE when there is none.
TESSARIN_API HRESULT GetOrientation(IPropertySet* orientations, const wchar_t* imagePath, IPropertySet** orientation);

// Takes degrees. For longitudes past 180 the zones count on past 60.
TESSARIN_API HRESULT ComputeUTMZone(double longitude, double latitude, int32_t& zone);

// The UTM system on WGS 1984 for a place in degrees, for where a photograph was taken, and for the middle of a dataset in degrees.
TESSARIN_API HRESULT CreateUTMZoneSpatialReference(double longitude, double latitude, ISpatialReference** reference);
TESSARIN_API HRESULT CreateUTMZoneSpatialReference(const wchar_t* imagePath, ISpatialReference** reference);
TESSARIN_API HRESULT CreateUTMZoneSpatialReference(IGeoDataset* dataset, ISpatialReference** reference);
// The same for the place between the centres of two satellite images. E_INVALIDARG for other sensors.
TESSARIN_API HRESULT CreateStereoSpatialReferenceUTM(IGeodataXform* left, IEnvelope* leftExtent, IGeodataXform* right,
                                                     IEnvelope* rightExtent, ISpatialReference** reference);
}

}
