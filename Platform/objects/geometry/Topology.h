#pragma once
#include <ogr_geometry.h>
#include <memory>
#include "objects/geometry/Part.h"
#include "objects/geometry/geometry.h"
#include "objects/spatialref/Projection.h"
#include "os/gdalDrivers.h"

inline namespace tessarin {

using QuietShapes = QuietErrors;  // suppresses the messages of GDAL and GEOS about invalid shapes, which are expected here

// A shape as a GDAL geometry, which GEOS operations need.
using OgrShape = std::unique_ptr<OGRGeometry>;

OgrShape ogrPolygon(const Parts& rings);  // uses `isHole` if it is known for all rings, otherwise finds the holes itself; never null
OgrShape ogrShape(IGeometry* geometry);   // any shape of this library; null for others
Parts ringsOf(const OGRGeometry& shape);  // the rings of all its polygons; holes follow their outer ring
ComPtr<IGeometry> shapeOf(const OGRGeometry& shape, ISpatialReference* reference);  // null for unsupported geometry types

// Repairs polygons one by one and unites them: GEOS alone would turn those that others surround into holes. Null if GEOS fails.
void makeValid(OgrShape& shape);

// Makes rings valid and orients them: outer ones clockwise, holes anticlockwise. Empty if no area is left.
Parts simpleRings(const Parts& rings);
bool areSimple(const Parts& rings);

// The intersection as a new polygon, possibly empty, in the first shape's reference. The second shape is projected to it first.
HRESULT intersectShapes(IGeometry* shape, IGeometry* other, int32_t dimension, IGeometry** result);

// Projects rings or lines to the target's units. Rings are clipped to the horizon of the target, unless they span less than 180 degrees of
// longitude and Projection::mayLieBeyond() is true; lines only lose points that cannot be projected. If nothing is densified or cut, all
// points keep their order. The last three parameters are those of Densification.
Parts projectParts(Parts parts, bool areRings, const Projection& projection, bool edges, double maximumSegment, double maximumDeviation);

// The outline of a box as a new polygon in the target's units, with `segmentsPerSide` edges per side (more if maximumDeviation is above 0
// and requires them), clipped like the rings of projectParts(). It isn't projected if the target is null or unknown.
HRESULT projectOutline(const WKSEnvelope& box, ISpatialReference* reference, ISpatialReference* target, ITransformation* transformation,
                       int32_t segmentsPerSide, double maximumDeviation, IGeometryCollection** parts);

}
