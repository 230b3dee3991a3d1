#pragma once
#include <ogr_geometry.h>
#include <memory>
#include "objects/geometry/Part.h"
#include "objects/geometry/geometry.h"
#include "objects/spatialref/Projection.h"
#include "os/gdalDrivers.h"

inline namespace tessarin {

using QuietShapes = QuietErrors;  // what GDAL and GEOS say about a shape is an answer here, too

// Shapes as GEOS takes them, through GDAL.
using OgrShape = std::unique_ptr<OGRGeometry>;

OgrShape ogrPolygon(const Parts& rings);  // finds out which rings are holes unless all are known to be simple; never null
OgrShape ogrShape(IGeometry* geometry);   // any of our shapes; null for others
Parts ringsOf(const OGRGeometry& shape);  // of all its polygons; holes follow their outer ring
ComPtr<IGeometry> shapeOf(const OGRGeometry& shape, ISpatialReference* reference);  // null for kinds that we lack

// Rings mended and put in order: outer ones clockwise, holes the other way. Empty when no area is left.
Parts simpleRings(const Parts& rings);
bool areSimple(const Parts& rings);

// The common area as a new polygon, possibly empty, in the first shape's reference. The second shape is projected there first.
HRESULT intersectShapes(IGeometry* shape, IGeometry* other, int32_t dimension, IGeometry** result);

// Projects rings or lines to the target's units and clips them to its horizon. If nothing is densified or cut, all points keep their
// order.
Parts projectParts(Parts parts, bool areRings, const Projection& projection, bool edges, double maximumSegment, double maximumDeviation);

// The outline of a box as a new polygon in the target's units, with `segmentsPerSide` edges a side (more where a deviation above 0 asks for
// them) and cut off at the target's horizon. Without a usable target it stays unprojected.
HRESULT projectOutline(const WKSEnvelope& box, ISpatialReference* reference, ISpatialReference* target, ITransformation* transformation,
                       int32_t segmentsPerSide, double maximumDeviation, IGeometryCollection** parts);

}
