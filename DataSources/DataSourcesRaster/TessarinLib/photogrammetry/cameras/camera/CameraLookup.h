// Finds the camera and the orientation of an image in loaded tables, and the UTM zone for its position.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace CameraUtil {

// Finds a camera in the result of LoadCameraInfo. From several cameras, returns the one with the identifier `id`; E_INVALIDARG if `id` is
// empty. A single camera is returned unless its identifier differs from `id`. If either identifier is unknown, make and model must match
// instead, but they are only compared if all four values are known. S_FALSE if no camera matches.
TESSARIN_API HRESULT GetCameraProperties(IPropertySet* cameras, const wchar_t* id, const wchar_t* make, const wchar_t* model,
                                         IPropertySet** camera);

// Finds the entry of an image in the result of LoadOrientationInfo: by path, by file name with or without extension, or by the number at
// the end of the name. S_FALSE if there is no entry.
TESSARIN_API HRESULT GetOrientation(IPropertySet* orientations, const wchar_t* imagePath, IPropertySet** orientation);

// Longitude and latitude are in degrees. From longitude 180 on, the zone numbers continue with 61.
TESSARIN_API HRESULT ComputeUTMZone(double longitude, double latitude, int32_t& zone);

// Create the spatial reference of the UTM zone on WGS 1984 for a position in degrees, for the camera position of a photograph, or for the
// centre of a dataset. E_INVALIDARG for a photograph without position, and for a dataset that is not in degrees.
TESSARIN_API HRESULT CreateUTMZoneSpatialReference(double longitude, double latitude, ISpatialReference** reference);
TESSARIN_API HRESULT CreateUTMZoneSpatialReference(const wchar_t* imagePath, ISpatialReference** reference);
TESSARIN_API HRESULT CreateUTMZoneSpatialReference(IGeoDataset* dataset, ISpatialReference** reference);
// Creates the UTM spatial reference for the midpoint between the centres of two satellite images. E_INVALIDARG for other sensors.
TESSARIN_API HRESULT CreateStereoSpatialReferenceUTM(IGeodataXform* left, IEnvelope* leftExtent, IGeodataXform* right,
                                                     IEnvelope* rightExtent, ISpatialReference** reference);
}

}
