#pragma once
#include <ogr_geometry.h>
#include <string>
#include <vector>
#include "objects/geometry/geometry.h"
struct sqlite3;

inline namespace tessarin {

namespace tables {

// Shapes are stored in the GeoPackage format: a small header with the bounding box, then WKB.
struct ShapeHeader {
    bool empty = true;
    double xmin = 0, xmax = 0, ymin = 0, ymax = 0;  // undefined when empty
    size_t length = 0;  // bytes before the WKB
};
bool readShapeHeader(const void* bytes, size_t size, ShapeHeader& header);  // false for damaged bytes
std::string makeShapeHeader(const WKSEnvelope& box, int32_t srid);  // marks the shape as empty if the box is empty
std::string packShape(IGeometry* shape, int32_t srid);  // empty if the shape has no WKB form
ComPtr<IGeometry> unpackShape(const std::string& bytes, ISpatialReference* reference);  // null for damaged bytes

// Adds ST_MinX and similar functions to SQL, for extents and for the spatial indexes of other programs, whose triggers call them.
void registerShapeFunctions(sqlite3* connection);

// The spatial condition of a query.
class ShapeTest {
public:
    ShapeTest(IGeometry* shape, int32_t relationship, ISpatialReference* tableReference);  // 1: shapes intersect, 2: envelopes intersect
    bool accepts(const void* bytes, size_t size) const;
private:
    WKSEnvelope box;
    std::vector<double> shifts{0};       // added to the longitudes of rows, which may differ from the filter's by a full turn
    OGRPreparedGeometryUniquePtr exact;  // null if only envelopes are compared
};

}

}
