// Where up and north lie in an image, in degrees.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API HRESULT GetSatelliteAzimuth(IRasterDataset* dataset, double* azimuth);
TESSARIN_API HRESULT ReadSatelliteAzimuth(const wchar_t* path, double* azimuth);

namespace RasterUtil {

TESSARIN_API HRESULT ComputeTopAngle(IGeodataXform* xform, IPoint* ground, ISpatialReference* reference, double* angle);
TESSARIN_API HRESULT ComputeTopAngle(IGeodataXform* xform, IGeometry* ground, ISpatialReference* reference, double* angle);
TESSARIN_API HRESULT GetTopAngle(ISpatialReference* imageSystem, IEnvelope* extent, double* angle);
TESSARIN_API HRESULT GetTopAngle(IRasterDataset* dataset, IEnvelope* extent, double* angle);
TESSARIN_API HRESULT GetNorthAngle(ISpatialReference* imageSystem, IEnvelope* extent, double* angle);
TESSARIN_API HRESULT GetNorthAngle(IRasterProps* properties, ISpatialReference* imageSystem, IPoint* point, double* angle);

}

}
