// Where up and north lie in an image, in degrees from its y axis, clockwise. S_FALSE and 0 when it doesn't tell.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Where the satellite stood, from north: by the key property "SensorAzimuth", else by the files that the vendor put beside the image. S_OK
// and 0 when neither tells.
TESSARIN_API HRESULT GetSatelliteAzimuth(IRasterDataset* dataset, double* azimuth);
TESSARIN_API HRESULT ReadSatelliteAzimuth(const wchar_t* path, double* azimuth);

namespace RasterUtil {

// Which way a plumb line at this place points. reference: where the direction counts; null: in the image.
TESSARIN_API HRESULT ComputeTopAngle(IGeodataXform* xform, IPoint* ground, ISpatialReference* reference, double* angle);
TESSARIN_API HRESULT ComputeTopAngle(IGeodataXform* xform, IGeometry* ground, ISpatialReference* reference, double* angle);
// The same in the middle of the extent; null: of the whole image.
TESSARIN_API HRESULT GetTopAngle(ISpatialReference* imageSystem, IEnvelope* extent, double* angle);
TESSARIN_API HRESULT GetTopAngle(IRasterDataset* dataset, IEnvelope* extent, double* angle);
TESSARIN_API HRESULT GetNorthAngle(ISpatialReference* imageSystem, IEnvelope* extent, double* angle);
TESSARIN_API HRESULT GetNorthAngle(IRasterProps* properties, ISpatialReference* imageSystem, IPoint* point, double* angle);

}

}
