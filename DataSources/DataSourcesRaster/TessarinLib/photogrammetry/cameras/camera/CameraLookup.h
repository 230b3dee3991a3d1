// Picks the camera and the orientation of one image out of loaded tables, and the map projection for its place.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace CameraUtil {

// Out of several cameras the one with that identifier; a single camera unless identifier, or make and model, contradict. S_FALSE: none.
TESSARIN_API HRESULT GetCameraProperties(IPropertySet* cameras, const wchar_t* id, const wchar_t* make, const wchar_t* model,
                                         IPropertySet** camera);

// By the image's path, file name, name without extension, or the number at its end. S_FALSE: none.
TESSARIN_API HRESULT GetOrientation(IPropertySet* orientations, const wchar_t* imagePath, IPropertySet** orientation);

// In degrees; longitudes past 180 count on past zone 60.
TESSARIN_API HRESULT ComputeUTMZone(double longitude, double latitude, int32_t& zone);

// The UTM system of WGS 1984 for a place, for where a photograph was taken, and for the middle of a dataset in degrees.
TESSARIN_API HRESULT CreateUTMZoneSpatialReference(double longitude, double latitude, ISpatialReference** reference);
TESSARIN_API HRESULT CreateUTMZoneSpatialReference(const wchar_t* imagePath, ISpatialReference** reference);
TESSARIN_API HRESULT CreateUTMZoneSpatialReference(IGeoDataset* dataset, ISpatialReference** reference);
// For two satellite images, between their centres. E_INVALIDARG for other sensors.
TESSARIN_API HRESULT CreateStereoSpatialReferenceUTM(IGeodataXform* left, IEnvelope* leftExtent, IGeodataXform* right,
                                                     IEnvelope* rightExtent, ISpatialReference** reference);
}

}
