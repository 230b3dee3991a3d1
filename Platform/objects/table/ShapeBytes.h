#pragma once
#include <memory>
#include <string>
#include "objects/geometry/geometry.h"
struct sqlite3;

inline namespace tessarin {

namespace tables {

// Shapes are stored in GeoPackage's form: a small header with the bounding box, then WKB.
struct ShapeHeader {
    bool empty = true;
    double xmin = 0, xmax = 0, ymin = 0, ymax = 0;  // undefined when empty
    size_t length = 0;  // bytes before the WKB
};
bool readShapeHeader(const void* bytes, size_t size, ShapeHeader& header);  // false for damaged bytes
std::string makeShapeHeader(const WKSEnvelope& box, int32_t srid);  // of an empty shape when the box is empty
std::string packShape(IGeometry* shape, int32_t srid);  // empty when the shape has no such form
ComPtr<IGeometry> unpackShape(const std::string& bytes, ISpatialReference* reference);  // null for damaged bytes

// ST_MinX and its like, for extents, and for the spatial indexes of others, which keep themselves up to date with them.
void registerShapeFunctions(sqlite3* connection);

// The shape part of a query.
class ShapeTest {
public:
    ShapeTest(IGeometry* shape, int32_t relationship, ISpatialReference* tableReference);  // 1: shapes meet, 2: their envelopes meet
    ~ShapeTest();
    bool accepts(const void* bytes, size_t size) const;
private:
    WKSEnvelope box;
    struct Exact;
    std::unique_ptr<Exact> exact;  // none when envelopes decide
};

}

}
