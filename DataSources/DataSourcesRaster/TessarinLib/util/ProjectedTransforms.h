// Geodata transforms in another spatial reference, and geometries with heights or from image space.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Changes the transform itself, which must be polynomial or projective and move map coordinates only slightly; otherwise E_INVALIDARG.
// extent: the area where the transform is used, in the target; required if the transform has no control points. A transform without a
// spatial reference is only assigned the target.
TESSARIN_API HRESULT Project(IGeodataXform* xform, ISpatialReference* target, IEnvelope* extent);
// Existing heights are kept; missing ones are set to z.
TESSARIN_API HRESULT MakeZAware(IGeometry* geometry, double z);
// Returns a copy in map coordinates. A geometry that is not in image coordinates is copied unchanged.
TESSARIN_API HRESULT ImageCoordinateSystemToMap(IGeometry* geometry, IGeometry** result);

}
