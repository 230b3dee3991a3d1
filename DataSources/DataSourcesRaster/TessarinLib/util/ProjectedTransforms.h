// Geodata transforms in another spatial reference, and geometries with heights or from image space.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API HRESULT Project(IGeodataXform* xform, ISpatialReference* target, IEnvelope* extent);
TESSARIN_API HRESULT MakeZAware(IGeometry* geometry, double z);
TESSARIN_API HRESULT ImageCoordinateSystemToMap(IGeometry* geometry, IGeometry** result);

}
