// Geodata transforms in another spatial reference, and geometries with heights or from image space.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Changes the transform itself, which must be polynomial or projective, and move places on the map only a little: others are E_INVALIDARG.
// extent: where it is used, in the target; needed for one without control points. One without a reference just gets the target.
TESSARIN_API HRESULT Project(IGeodataXform* xform, ISpatialReference* target, IEnvelope* extent);
// Heights that are there stay; the missing ones become z.
TESSARIN_API HRESULT MakeZAware(IGeometry* geometry, double z);
// A copy on the map; what lies there already is copied as it is.
TESSARIN_API HRESULT ImageCoordinateSystemToMap(IGeometry* geometry, IGeometry** result);

}
