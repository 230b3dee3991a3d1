/*
 * Packs shapes into GeoPackage blobs, a header with a bounding box followed by WKB, and tests such
 * blobs against a query shape. readShapeHeader is the common entry: the SQL functions, unpackShape
 * and ShapeTest call it before they use the rest. ShapeTest does the costly work once in its
 * constructor, bringing the query shape into the table's reference and preparing it. accepts then
 * runs per row, comparing boxes first and parsing WKB only if they overlap and an exact test is
 * wanted.
 */
#include "objects/table/ShapeBytes.h"
#include <cmath>
#include <cstring>
#include <ogr_api.h>
#include <sqlite3.h>
#include "objects/geometry/Topology.h"
#include "objects/geometry/wkb.h"
#include "objects/table/copies.h"
#include "os/gdalDrivers.h"

inline namespace tessarin {

namespace tables {
namespace {

struct ReadShape {
    OGRGeometryH shape = nullptr;
    ReadShape(const void* bytes, size_t size) {
        const QuietErrors quiet;  // damaged shapes become null, without an error for every row
        OGR_G_CreateFromWkb(bytes, nullptr, &shape, int(size));
        if (shape) OGR_G_CloseRings(shape);  // GEOS refuses open rings
    }
    ~ReadShape() { if (shape) OGR_G_DestroyGeometry(shape); }
    // A copy would destroy the same geometry twice.
    ReadShape(const ReadShape&) = delete;
};

struct MovePoints : OGRDefaultGeometryVisitor {
    const double shift;
    // The constructor does the whole job, so creating a temporary moves the points in place.
    MovePoints(OGRGeometryH shape, double shift) : shift(shift) { OGRGeometry::FromHandle(shape)->accept(this); }
    void visit(OGRPoint* point) override { point->setX(point->getX() + shift); }
};

// On some maps, the outline of most of the Earth encloses only the rest, or nothing. Returns the projected extent if the outline has lost
// more than three quarters of the shape, judged by 25 points.
ComPtr<IGeometry> projectedShape(const ComPtr<IGeometry>& shape, ISpatialReference* reference, ISpatialReference* target) {
    // A copy is projected because the original is still needed below to decide which points belong
    // to the shape.
    ComPtr<IGeometry> result = copyOf(shape);
    query<IDatumProjection>(result)->ProjectWith(target, norvTransformForward, nullptr, VARIANT_FALSE, HUGE_VAL, 0);
    const auto area = query<IRelationalTest>(shape), projectedArea = query<IRelationalTest>(result);
    ComPtr<IEnvelope> extent;
    WKSEnvelope box;
    if (!area || !query<IProjectedHorizon>(target) || shape->get_Envelope(&extent) != S_OK) return result;
    extent->Project(target);
    extent->QueryWKSEnvelope(&box);
    int32_t expected = 0, found = 0;
    for (int32_t i = 0; i < 25; ++i) {
        // The points are the centres of a 5 by 5 grid over the projected extent. For i = 7, across
        // is (2 + 0.5) / 5 = 0.5 and up is (1 + 0.5) / 5 = 0.3.
        const double across = (i % 5 + 0.5) / 5, up = (i / 5 + 0.5) / 5;
        const auto point = makePoint(std::lerp(box.xmin, box.xmax, across), std::lerp(box.ymin, box.ymax, up), target);
        VARIANT_BOOL isInside = VARIANT_FALSE, isInResult = VARIANT_FALSE;
        // The point must be tested in the result first, because the next step projects that same
        // point back to the shape's own reference.
        projectedArea->Contains(point.get(), &isInResult);
        point->Project(reference);
        area->Contains(point.get(), &isInside);
        expected += isInside != VARIANT_FALSE;
        found += isInside && isInResult;
    }
    // At least 7 points must lie in the shape for a verdict. With 20 expected, 4 found gives 16 <
    // 20 and the extent is used, while 5 found gives 20 and the result stands.
    return expected > 6 && found * 4 < expected ? query<IGeometry>(extent) : result;
}

enum BoxSide : intptr_t { MinX, MaxX, MinY, MaxY, IsEmpty };
void boxFunction(sqlite3_context* context, int, sqlite3_value** values) {
    ShapeHeader header;
    // The user data is not an address but the side itself, as a number, so one function serves
    // five SQL names.
    const auto side = BoxSide(intptr_t(sqlite3_user_data(context)));
    const bool isValid = sqlite3_value_type(values[0]) == SQLITE_BLOB
                         && readShapeHeader(sqlite3_value_blob(values[0]), size_t(sqlite3_value_bytes(values[0])), header);
    if (!isValid) return sqlite3_result_null(context);
    if (side == IsEmpty) return sqlite3_result_int(context, header.empty);
    // An empty shape has no sides, so they are null; ST_IsEmpty has already answered above.
    if (header.empty) return sqlite3_result_null(context);
    sqlite3_result_double(context, side == MinX ? header.xmin : side == MaxX ? header.xmax : side == MinY ? header.ymin : header.ymax);
}

}

void registerShapeFunctions(sqlite3* connection) {
    const std::pair<const char*, BoxSide> sides[] = {{"ST_MinX", MinX},
                                                     {"ST_MaxX", MaxX},
                                                     {"ST_MinY", MinY},
                                                     {"ST_MaxY", MaxY},
                                                     {"ST_IsEmpty", IsEmpty}};
    for (const auto& [name, side] : sides)
        sqlite3_create_function(connection, name, 1, SQLITE_UTF8 | SQLITE_DETERMINISTIC | SQLITE_INNOCUOUS,
                                reinterpret_cast<void*>(intptr_t(side)), boxFunction, nullptr, nullptr);
}

bool readShapeHeader(const void* data, size_t size, ShapeHeader& header) {
    const auto* bytes = static_cast<const uint8_t*>(data);
    header = {};
    if (size < 8 || bytes[0] != 'G' || bytes[1] != 'P') return false;
    static constexpr size_t boxLengths[] = {0, 32, 48, 48, 64};
    // Bit 0 of the flags is the byte order, bits 1 to 3 are the kind of box and bit 4 marks an
    // empty shape. Flags of 0x03 mean little-endian with box kind 1, so the WKB starts at 8 + 32 =
    // 40.
    const int boxKind = bytes[3] >> 1 & 7;
    const bool littleEndian = bytes[3] & 1;
    // Kinds above 4 have no length in the table, and the size must be known to suffice before the
    // box is read.
    if (boxKind > 4 || size < 8 + boxLengths[boxKind]) return false;
    header.length = 8 + boxLengths[boxKind];
    header.empty = bytes[3] & 0x10;
    // The sides are not filled in for an empty shape, so callers must look at header.empty before
    // they use them.
    if (header.empty) return true;
    double box[4];
    if (boxKind != 0) {
        for (int i = 0; i < 4; ++i) {
            uint8_t number[8];
            // Puts the bytes in little-endian order, as memcpy below needs them. For a big-endian
            // number, k = 0 takes the last byte. Only the first four numbers are read; heights and
            // measures follow them.
            for (int k = 0; k < 8; ++k) number[k] = bytes[8 + i * 8 + (littleEndian ? k : 7 - k)];
            memcpy(&box[i], number, 8);
        }
    } else {  // points have no box
        const ReadShape ogrShape(bytes + header.length, size - header.length);
        if (!ogrShape.shape) return false;
        OGREnvelope envelope;
        OGR_G_GetEnvelope(ogrShape.shape, &envelope);
        box[0] = envelope.MinX; box[1] = envelope.MaxX; box[2] = envelope.MinY; box[3] = envelope.MaxY;
    }
    header.xmin = box[0]; header.xmax = box[1]; header.ymin = box[2]; header.ymax = box[3];
    return true;
}

std::string makeShapeHeader(const WKSEnvelope& box, int32_t srid) {
    // 0x11 is little-endian, empty and without a box, which makes 8 bytes; 0x03 is little-endian
    // with a box of four numbers, which makes 40. readShapeHeader derives the start of the WKB
    // from these flags.
    std::string bytes{'G', 'P', 0, char(box.IsEmpty() ? 0x11 : 0x03)};
    bytes.append(reinterpret_cast<const char*>(&srid), 4);
    if (!box.IsEmpty())
        for (const double side : {box.xmin, box.xmax, box.ymin, box.ymax}) bytes.append(reinterpret_cast<const char*>(&side), 8);
    return bytes;
}

std::string packShape(IGeometry* shape, int32_t srid) {
    const std::string wkb = ToWkb(shape);
    // A shape without WKB gives an empty string, not a header alone.
    if (wkb.empty()) return {};
    WKSEnvelope box;
    ComPtr<IEnvelope> envelope;
    if (shape->get_Envelope(&envelope) == S_OK && envelope) envelope->QueryWKSEnvelope(&box);
    return makeShapeHeader(box, srid) += wkb;
}

ComPtr<IGeometry> unpackShape(const std::string& bytes, ISpatialReference* reference) {
    ShapeHeader header;
    if (!readShapeHeader(bytes.data(), bytes.size(), header)) return {};
    return FromWkb(bytes.data() + header.length, bytes.size() - header.length, reference);
}

ShapeTest::ShapeTest(IGeometry* shape, int32_t relationship, ISpatialReference* tableReference) {
    const QuietErrors quiet;
    ComPtr<IGeometry> tableShape = shape;
    ComPtr<ISpatialReference> reference;
    tableShape->get_SpatialReference(&reference);
    if (const auto rectangle = query<IEnvelope>(shape); rectangle && rectangle->QueryWKSEnvelope(&box) == S_OK) {
        box.Intersect({-1e15, -1e15, 1e15, 1e15});  // GEOS refuses infinite coordinates
        tableShape = shapeOf(*ogrPolygon({ringOf(box)}), reference.get());  // its edges can become curves
    }
    // Projects only if both references are known and differ. Otherwise the coordinates are taken
    // to be in the table's reference already.
    if (tableReference && reference && !sameValue(reference, ComPtr<ISpatialReference>(tableReference)))
        tableShape = projectedShape(tableShape, reference.get(), tableReference);
    // The box is measured again, since the projection may have moved it or replaced the shape by
    // its extent.
    ComPtr<IEnvelope> envelope;
    if (tableShape->get_Envelope(&envelope) == S_OK && envelope) envelope->QueryWKSEnvelope(&box);
    WKSEnvelope horizon;
    if (const auto longitudes = query<IGeographicHorizon>(tableReference)) longitudes->QueryHorizon(&horizon);
    const double fullTurn = horizon.xmax - horizon.xmin, reach = std::max(-box.xmin, box.xmax);
    // With a horizon from -180 to 180, a full turn is 360. A box from 170 to 190 reaches 190,
    // which is more than 180, so rows are also tried one turn to either side: one at -175 is found
    // as 185. A box from 10 to 20 needs no shifts.
    if (reach > fullTurn / 2 && reach <= fullTurn * 1.5) shifts = {0, -fullTurn, fullTurn};  // open-ended boxes reach farther
    // Without an exact shape, accepts decides by the boxes alone.
    if (relationship == 2 || box.IsEmpty()) return;
    OgrShape outline = ogrShape(tableShape.get());
    if (outline) makeValid(outline);
    // An outline that cannot be made valid ends the constructor with an exception, so no test
    // object exists for it.
    if (!outline) throw ComError(E_INVALIDARG);
    outline.reset(OGRGeometryFactory::removeLowerDimensionSubGeoms(outline.get()));  // GEOS cannot prepare a polygon with a spike
    exact.reset(OGRCreatePreparedGeometry(OGRGeometry::ToHandle(outline.get())));
}

bool ShapeTest::accepts(const void* bytes, size_t size) const {
    ShapeHeader header;
    if (!readShapeHeader(bytes, size, header) || header.empty || box.IsEmpty()) return false;
    for (const double shift : shifts) {
        // Boxes that merely touch count as overlapping. Only x is shifted, since the turn goes
        // around in longitude.
        if (header.xmin + shift > box.xmax || header.xmax + shift < box.xmin || header.ymin > box.ymax || header.ymax < box.ymin) continue;
        if (!exact) return true;
        // The shape is parsed anew for each shift that gets this far, because MovePoints changes
        // its coordinates and a second shift would add to the first.
        const ReadShape rowShape(static_cast<const char*>(bytes) + header.length, size - header.length);
        if (rowShape.shape && shift) MovePoints(rowShape.shape, shift);
        if (rowShape.shape && OGRPreparedGeometryIntersects(exact.get(), rowShape.shape)) return true;
    }
    return false;
}

}

}
