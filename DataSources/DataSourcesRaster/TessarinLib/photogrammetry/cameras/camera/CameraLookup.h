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

// Finds the entry of an image in the result of LoadOrientationInfo: by path, by file name with or without extension, or by the number at
// the end of the name. S_FALSE if there is no entry.
TESSARIN_API HRESULT GetOrientation(IPropertySet* orientations, const wchar_t* imagePath, IPropertySet** orientation);

// Longitude and latitude are in degrees. From longitude 180 on, the zone numbers continue with 61.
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
