/*
 * Converts shapes between this library and GDAL, and uses GEOS through GDAL to test, repair and
 * intersect them. Polygons travel as flat lists of rings: polygonOf() groups rings into polygons,
 * and addRings() flattens polygons back into rings, marking holes so that they can be grouped
 * again. An intersection uses both directions: ogrShape() converts each input, makeValid() repairs
 * it, and simpleRings() repairs and orients the rings of the result. A repair can leave a null
 * shape, which has to be checked before use.
 */
#include "objects/geometry/Topology.h"
#include <algorithm>
#include <cmath>
#include "objects/geometry/Paths.h"

inline namespace tessarin {

namespace {

// Copies only points that have both coordinates. The line is first sized for all points and
// finally cut to the number copied: five points with one NaN among them leave four.
void copyPoints(const Part& part, bool withHeights, OGRSimpleCurve& line) {
    line.setNumPoints(int(part.size()), FALSE);
    int count = 0;
    for (size_t i = 0; i < part.size(); ++i) {
        const WKSPoint& point = part.points[i];
        if (std::isnan(point.x) || std::isnan(point.y)) continue;
        if (withHeights) line.setPoint(count++, point.x, point.y, part.height(i));
        else line.setPoint(count++, point.x, point.y);
    }
    line.setNumPoints(count);
}

Part partOf(const OGRSimpleCurve& line) {
    Part part;
    const int count = line.getNumPoints();
    part.points.resize(size_t(count));
    // GDAL writes straight into the array, which relies on WKSPoint having the layout of
    // OGRRawPoint: two doubles, x first.
    line.getPoints(reinterpret_cast<OGRRawPoint*>(part.points.data()));
    if (line.Is3D())
        for (int i = 0; i < count; ++i) part.putHeight(size_t(i), line.getZ(i));
    return part;
}

// Groups rings into polygons. If the holes are known, a hole joins the polygon started before it,
// so outer, hole, outer gives two polygons, the first with a hole. Otherwise each ring starts as
// its own polygon and GDAL works out the nesting. Rings with fewer than three usable points are
// left out.
OgrShape polygonOf(const Parts& rings, bool withHeights) {
    std::vector<std::unique_ptr<OGRPolygon>> polygons;
    const bool inOrder = arePlaced(rings);
    OGREnvelope outerBox, box;
    for (const Part& ring : rings) {
        auto line = std::make_unique<OGRLinearRing>();
        copyPoints(ring, withHeights, *line);
        if (line->getNumPoints() < 3) continue;
        line->closeRings();
        line->getEnvelope(&box);
        // outerBox belongs to the ring that started the current polygon. A hole whose box doesn't
        // meet it starts a polygon of its own.
        if (!(inOrder && ring.isHole && !polygons.empty() && outerBox.Intersects(box))) {  // callers can move holes out of their ring
            polygons.push_back(std::make_unique<OGRPolygon>());
            outerBox = box;
        }
        polygons.back()->addRingDirectly(line.release());
    }
    if (polygons.empty()) return std::make_unique<OGRPolygon>();
    if (polygons.size() == 1) return std::move(polygons.front());
    if (inOrder) {
        auto multiPolygon = std::make_unique<OGRMultiPolygon>();
        for (auto& polygon : polygons) multiPolygon->addGeometryDirectly(polygon.release());
        return multiPolygon;
    }
    // organizePolygons() takes ownership of the polygons but not of the array, hence the release()
    // calls.
    std::vector<OGRGeometry*> ogrPolygons;
    for (auto& polygon : polygons) ogrPolygons.push_back(polygon.release());
    int valid = 0;
    return OgrShape(OGRGeometryFactory::organizePolygons(ogrPolygons.data(), int(ogrPolygons.size()), &valid, nullptr));
}

void addRings(const OGRGeometry& shape, Parts& rings) {
    switch (wkbFlatten(shape.getGeometryType())) {
    case wkbPolygon: {
        const OGRPolygon& polygon = *shape.toPolygon();
        OGREnvelope outerBox, box;
        for (const OGRLinearRing* ring : polygon) {
            ring->getEnvelope(&box);
            const bool isHole = ring != polygon.getExteriorRing();
            if (!isHole) outerBox = box;
            rings.push_back(partOf(*ring));
            rings.back().isHole = isHole;
            rings.back().isPlaced = outerBox.Contains(box);  // some files store a hole before its outer ring
        }
        return;
    }
    // Collections are searched recursively, and members that hold no polygon add nothing. This
    // discards points and lines that repairs and intersections can leave beside areas.
    case wkbMultiPolygon:
    case wkbGeometryCollection:
        for (const OGRGeometry* member : *shape.toGeometryCollection()) addRings(*member, rings);
        return;
    default: return;
    }
}

void addLines(const OGRGeometry& shape, Parts& lines) {
    const OGRwkbGeometryType type = wkbFlatten(shape.getGeometryType());
    if (type == wkbLineString) lines.push_back(partOf(*shape.toLineString()));
    else if (type == wkbMultiLineString)
        for (const OGRLineString* member : *shape.toMultiLineString()) lines.push_back(partOf(*member));
}

bool isZAware(IGeometry* geometry) {
    VARIANT_BOOL aware = VARIANT_FALSE;
    if (const auto heights = query<IZAwareGeometry>(geometry)) heights->get_ZAware(&aware);
    return aware;
}

OgrShape lineOf(const Parts& parts, bool withHeights) {
    auto lines = std::make_unique<OGRMultiLineString>();
    for (const Part& part : parts) {
        auto line = std::make_unique<OGRLineString>();
        copyPoints(part, withHeights, *line);
        lines->addGeometryDirectly(line.release());
    }
    return lines;
}

// Sums the cross products of a fan of triangles around the first point, which gives twice the
// signed area, negative for clockwise rings. The square (0,0), (0,1), (1,1), (1,0), (0,0) yields
// -2. Heights are reversed with the points so that both lists still match.
void putClockwise(Part& ring, bool clockwise) {
    double doubleArea = 0;
    for (size_t i = 1; i + 1 < ring.size(); ++i)
        doubleArea += (ring.points[i].x - ring.points[0].x) * (ring.points[i + 1].y - ring.points[0].y) -
                 (ring.points[i + 1].x - ring.points[0].x) * (ring.points[i].y - ring.points[0].y);
    if ((doubleArea < 0) == clockwise) return;
    std::reverse(ring.points.begin(), ring.points.end());
    std::reverse(ring.heights.begin(), ring.heights.end());
}

}

void makeValid(OgrShape& shape) {
    if (shape->IsValid()) return;
    if (wkbFlatten(shape->getGeometryType()) != wkbMultiPolygon) return shape.reset(shape->MakeValid());
    Parts rings;
    for (const OGRPolygon* polygon : *shape->toMultiPolygon()) {
        const OgrShape validPolygon(polygon->MakeValid());
        if (!validPolygon) return shape.reset();
        addRings(*validPolygon, rings);
    }
    // The repaired polygons may still overlap. The structure method merges them: squares from 0 to
    // 2 and from 1 to 3 on both axes become one outline with an area of 7.
    const char* const united[] = {"METHOD=STRUCTURE", nullptr};
    shape.reset(polygonOf(rings, shape->Is3D())->MakeValid(united));
}

OgrShape ogrPolygon(const Parts& rings) {
    return polygonOf(rings, std::any_of(rings.begin(), rings.end(), [](const Part& ring) { return !ring.heights.empty(); }));
}

Parts ringsOf(const OGRGeometry& shape) {
    Parts rings;
    addRings(shape, rings);
    return rings;
}

// The order of the tests matters: polygons and polylines also offer IPointCollectionZ, so they
// must be recognised before the branch for multipoints.
OgrShape ogrShape(IGeometry* geometry) {
    const bool aware = isZAware(geometry);
    if (const auto* polygon = dynamic_cast<const Polygon*>(geometry)) return polygonOf(polygon->copyOfParts(), aware);
    if (const auto* line = dynamic_cast<const Polyline*>(geometry)) return lineOf(line->copyOfParts(), aware);
    if (const auto* path = dynamic_cast<const Path*>(geometry))
        return path->isClosed ? polygonOf({path->points}, aware) : lineOf({path->points}, aware);
    if (const auto box = query<IEnvelope>(geometry)) {
        WKSEnvelope coordinates;
        box->QueryWKSEnvelope(&coordinates);
        return polygonOf({ringOf(coordinates)}, false);
    }
    if (const auto point = query<IPoint>(geometry)) {
        double x = NAN, y = NAN, z = NAN;
        point->QueryCoords(&x, &y);
        point->get_Z(&z);
        // A point without a position becomes GDAL's empty point, which shapeOf() turns back into
        // NaN.
        if (std::isnan(x) || std::isnan(y)) return std::make_unique<OGRPoint>();
        return aware ? std::make_unique<OGRPoint>(x, y, z) : std::make_unique<OGRPoint>(x, y);
    }
    if (const auto points = query<IPointCollectionZ>(geometry)) {
        int32_t count = 0;
        query<IPointCollection>(geometry)->get_PointCount(&count);
        std::vector<WKSPointZ> coordinates(size_t(count), WKSPointZ{});
        points->QueryPointsZ(0, count, coordinates.data());
        auto multiPoint = std::make_unique<OGRMultiPoint>();
        for (const WKSPointZ& point : coordinates) {
            const OGRPoint member = aware ? OGRPoint(point.x, point.y, point.z) : OGRPoint(point.x, point.y);
            multiPoint->addGeometry(&member);
        }
        return multiPoint;
    }
    return nullptr;
}

ComPtr<IGeometry> shapeOf(const OGRGeometry& shape, ISpatialReference* reference) {
    // Curves are first replaced by straight segments, and the resulting copy goes through this
    // function again.
    if (shape.hasCurveGeometry()) {
        const OgrShape linearShape(shape.getLinearGeometry());
        return linearShape ? shapeOf(*linearShape, reference) : nullptr;
    }
    ComPtr<IGeometry> result;
    switch (wkbFlatten(shape.getGeometryType())) {
    case wkbPoint: {
        const OGRPoint& point = *shape.toPoint();
        if (point.IsEmpty()) result = makeObject<Point>(NAN, NAN, NAN, reference);
        else result = makeObject<Point>(point.getX(), point.getY(), point.Is3D() ? point.getZ() : NAN, reference);
        break;
    }
    case wkbMultiPoint: {
        ComPtr<IPointCollectionZ> points;
        if (HxCreateInstance(CLSID_Multipoint, points) < 0) return nullptr;
        std::vector<WKSPointZ> coordinates;
        for (const OGRPoint* point : *shape.toMultiPoint())
            coordinates.push_back(point->IsEmpty() ? WKSPointZ{NAN, NAN, NAN}
                                                   : WKSPointZ{point->getX(), point->getY(), point->Is3D() ? point->getZ() : NAN});
        points->SetPointsZ(int32_t(coordinates.size()), coordinates.data());
        result = query<IGeometry>(points);
        result->putref_SpatialReference(reference);
        break;
    }
    case wkbLineString:
    case wkbMultiLineString: {
        Parts lines;
        addLines(shape, lines);
        result = makeObject<Polyline>(std::move(lines), reference);
        break;
    }
    default:  // collections may contain polygons
        // A collection without polygon rings is unsupported; of the others, only the polygons are
        // kept.
        if (ringsOf(shape).empty()) return nullptr;
        [[fallthrough]];
    case wkbPolygon:
    case wkbMultiPolygon: result = makeObject<Polygon>(ringsOf(shape), reference); break;
    }
    // Set explicitly, so that a 3D shape is Z-aware even if none of its heights is defined.
    if (shape.Is3D()) query<IZAwareGeometry>(result)->put_ZAware(VARIANT_TRUE);
    return result;
}

bool areSimple(const Parts& rings) {
    const QuietShapes quiet;
    // Closure is tested separately because ogrPolygon() closes open rings itself, which would hide
    // them from IsValid().
    return std::all_of(rings.begin(), rings.end(), [](const Part& ring) { return ring.isClosed(); }) && ogrPolygon(rings)->IsValid();
}

Parts simpleRings(const Parts& rings) {
    const QuietShapes quiet;
    OgrShape shape = ogrPolygon(rings);
    makeValid(shape);
    Parts result = shape ? ringsOf(*shape) : Parts();
    // The negated comparison also drops rings whose area is NaN.
    std::erase_if(result, [](const Part& ring) { return !(areaWithin(ring) > 0); });
    for (Part& ring : result) {
        putClockwise(ring, !ring.isHole);
        // Holds until points change: the editing methods of VertexShape clear it again.
        ring.isSimple = true;
    }
    return result;
}

HRESULT intersectShapes(IGeometry* shape, IGeometry* other, int32_t dimension, IGeometry** result) {
    RETURN_IF_FAILED(answer(nullptr, result));
    if (!shape || !other || dimension != 4) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        const QuietShapes quiet;
        ComPtr<ISpatialReference> reference, otherReference;
        RETURN_IF_FAILED(shape->get_SpatialReference(&reference));
        RETURN_IF_FAILED(other->get_SpatialReference(&otherReference));
        ComPtr<IGeometry> second = other;
        // If either shape lacks a reference, the coordinates are used as they are. A second shape
        // in a different system is projected as a copy, which leaves the caller's object
        // unchanged, and densified because its straight edges may be curves in the new system.
        if (reference && otherReference && !equalReferences(reference.get(), otherReference.get())) {
            ComPtr<IClone> copy;
            RETURN_IF_FAILED(query<IClone>(other)->Clone(&copy));
            second = query<IGeometry>(copy);
            RETURN_IF_FAILED(query<IDatumProjection2>(second)->ProjectFlagged(reference.get(), norvProjectDensified));
        }
        OgrShape a = ogrShape(shape), b = ogrShape(second.get());
        // Null here means an unsupported kind of shape. Null after makeValid() means a failed
        // repair and ends in E_FAIL.
        if (!a || !b) return E_INVALIDARG;
        makeValid(a);
        makeValid(b);
        // Areas that merely touch give points or lines, which ringsOf() drops, so the result is an
        // empty polygon and S_OK.
        const OgrShape intersection(a && b ? a->Intersection(b.get()) : nullptr);
        if (!intersection) return E_FAIL;
        *result = makeObject<Polygon>(simpleRings(ringsOf(*intersection)), reference.get()).detach();
        return S_OK;
    });
}

}
