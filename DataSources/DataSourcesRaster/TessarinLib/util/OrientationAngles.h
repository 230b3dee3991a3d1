// Directions of up and north in an image, in degrees clockwise from its y axis. S_FALSE and 0 if they cannot be determined.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Azimuth of the satellite, from north: from the key property "SensorAzimuth", otherwise from the vendor's files next to the image. S_OK
// and 0 if neither contains it.
TESSARIN_API HRESULT GetSatelliteAzimuth(IRasterDataset* dataset, double* azimuth);
TESSARIN_API HRESULT ReadSatelliteAzimuth(const wchar_t* path, double* azimuth);

namespace RasterUtil {

// Direction of the upward vertical at a ground point, measured in `reference`, or in the image if that is null.
TESSARIN_API HRESULT ComputeTopAngle(IGeodataXform* xform, IPoint* ground, ISpatialReference* reference, double* angle);
TESSARIN_API HRESULT ComputeTopAngle(IGeodataXform* xform, IGeometry* ground, ISpatialReference* reference, double* angle);
// Up and north at the centre of the extent; null: at the centre of the whole image.
TESSARIN_API HRESULT GetTopAngle(ISpatialReference* imageSystem, IEnvelope* extent, double* angle);
TESSARIN_API HRESULT GetTopAngle(IRasterDataset* dataset, IEnvelope* extent, double* angle);
TESSARIN_API HRESULT GetNorthAngle(ISpatialReference* imageSystem, IEnvelope* extent, double* angle);
TESSARIN_API HRESULT GetNorthAngle(IRasterProps* properties, ISpatialReference* imageSystem, IPoint* point, double* angle);

}

}
