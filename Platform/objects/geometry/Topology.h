#pragma once
#include "halvex/records.h"
#include "objects/geometry/geometry.h"

// Polygon operations over any of our shapes. None of them throws.

// The common area as a new polygon, possibly empty, in the first shape's reference. The second shape is projected there first.
HRESULT intersectShapes(IGeometry* shape, IGeometry* other, int32_t dimension, IGeometry** result);

// The outline of a box as a new polygon in the target's units, with `segmentsPerSide` edges a side (more where a deviation above 0 asks for
// them) and cut off at the target's horizon. Without a usable target it stays unprojected.
HRESULT projectOutline(const WKSEnvelope& box, ISpatialReference* reference, ISpatialReference* target, ITransformation* transformation,
                       int32_t segmentsPerSide, double maximumDeviation, IGeometryCollection** parts);
