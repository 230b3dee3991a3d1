/*
 * Implements polygons and polylines as lists of Path objects, each of which owns the points of one
 * ring or line. Operations on a whole shape mostly take a copy with copyOfParts, pass it to the
 * geometry helpers or to OGR and store the result through putParts. Path objects handed out by
 * get_Geometry share their points with the shape for as long as the shape keeps them. The flags
 * isHole, isSimple and isPlaced on the parts decide whether a result can be derived directly or
 * needs the slower route.
 */
#include "objects/geometry/Paths.h"
#include <ogr_api.h>
#include <algorithm>
#include "com/factory.h"
#include "objects/geometry/Topology.h"

inline namespace tessarin {

static const RegisterClass<Polygon> polygonRegistration{CLSID_Polygon, L"Polygon"};
static const RegisterClass<Polyline> polylineRegistration{CLSID_Polyline, L"Polyline"};

namespace {

// Holds copies of its two end points, so it stays valid but unchanged when the path is edited or
// released later.
class Segment final : public ComObject<Segment, ISegment> {
public:
    // The modulo closes a ring stored without its closing point: with 4 points, segment 3 runs
    // from point 3 back to point 0.
    Segment(const Part& part, size_t start) : ends{End(part, start), End(part, (start + 1) % part.size())} {}
    HRESULT QueryStart(IPoint* point) override { return ends[0].copyTo(point); }
    HRESULT QueryEnd(IPoint* point) override { return ends[1].copyTo(point); }
private:
    struct End : WKSPointZ {
        End(const Part& part, size_t index) : WKSPointZ{part.points[index].x, part.points[index].y, part.height(index)} {}
        HRESULT copyTo(IPoint* point) const {
            if (!point) return E_INVALIDARG;
            RETURN_IF_FAILED(point->PutCoords(x, y));
            return point->put_Z(z);
        }
    } ends[2];
};

int32_t segmentsOf(const Part& part, bool isRing) {  // a ring without closing point is closed by its last segment
    // One point makes no segment. For four points, an open line has 3 segments and an unclosed
    // ring 4; a ring of five points whose last repeats the first has 4 as well.
    if (part.size() < 2) return 0;
    return int32_t(part.size()) - (isRing && !part.isClosed() ? 0 : 1);
}

// The C function picks the calculation by geometry type, so polygons and multipolygons need no
// cast here. It takes a non-const handle but only reads, hence the const_cast.
double areaOf(const OGRGeometry& shape) { return OGR_G_Area(OGRGeometry::ToHandle(const_cast<OGRGeometry*>(&shape))); }
WKSPoint centroidOf(const Parts& rings) {
    OGRPoint centre;
    const OgrShape shape = ogrPolygon(rings);
    // NaN coordinates are what Point::get_IsEmpty reports as empty, so a shape without a centroid
    // yields an empty point and not an error.
    if (shape->IsEmpty() || shape->Centroid(&centre) != OGRERR_NONE || centre.IsEmpty()) return {NAN, NAN};
    return {centre.getX(), centre.getY()};
}

}

Path::Path(Part part, bool isRing, ISpatialReference* newReference, bool isZAware) : points(std::move(part)), isClosed(isRing) {
    reference = newReference;
    zAware = isZAware;
}

HRESULT Path::get_GeometryType(norvGeometryType* type) { return answer(isClosed ? norvGeometryPolygon : norvGeometryPolyline, type); }

HRESULT Path::get_Area(double* area) { return answer(points.isHole ? -areaWithin(points) : areaWithin(points), area); }

HRESULT Path::get_Centroid(IPoint** centroid) {
    RETURN_IF_FAILED(answer(nullptr, centroid));
    return guarded([&] { return newPoint(centroidOf({points}), reference.get(), centroid); });
}

HRESULT Path::GetClassID(GUID* clsid) { return answer(isClosed ? CLSID_Polygon : CLSID_Polyline, clsid); }

void Path::apply(const Projection& projection, const Densification& densification) {
    Parts result = projectParts({points}, isClosed, projection, densification.edges, densification.maximumSegment,
                                densification.maximumDeviation);
    // A path holds exactly one part: the first result is kept, and if nothing is left of the
    // projection the path becomes empty.
    points = result.empty() ? Part{} : std::move(result.front());
}

HRESULT Path::writeShape(IStream* stream) const {  // like a PathShape with one part
    RETURN_IF_FAILED(HxStreamWrite(stream, uint8_t(0)));
    RETURN_IF_FAILED(HxStreamWrite(stream, int32_t(1)));
    return writePart(stream, points);
}

HRESULT Path::readShape(IStream* stream) {
    uint8_t flags = 0;
    int32_t count = 0;
    RETURN_IF_FAILED(HxStreamRead(stream, flags));
    RETURN_IF_FAILED(HxStreamRead(stream, count));
    // The flags byte is read only to move past it. A count other than 1 fails before the points
    // are touched.
    return count == 1 ? readPart(stream, points) : E_FAIL;
}

template <class Self, class Kind, class... Others> PathShape<Self, Kind, Others...>::PathShape(const PathShape& other)
    : HeightedShape<Self, Kind, IGeometryCollection, ISegmentCollection, IGeometryTopology, IDensify, Others...>(other) {
    // Each Path is duplicated, because sharing the pointers would let a change to the copy's
    // points alter the source as well.
    for (const auto& path : other.paths) paths.push_back(makeObject<Path>(*path));
}

template <class Self, class Kind, class... Others>
PathShape<Self, Kind, Others...>& PathShape<Self, Kind, Others...>::operator=(const PathShape& other) {
    this->reference = other.reference;
    this->zAware = other.zAware;
    // copyOfParts detaches the points from the source first, so assigning a shape to itself does
    // no harm.
    putParts(other.copyOfParts());
    return *this;
}

template <class Self, class Kind, class... Others> HRESULT PathShape<Self, Kind, Others...>::get_GeometryCount(int32_t* count) {
    return answer(partCount(), count);
}

template <class Self, class Kind, class... Others> HRESULT PathShape<Self, Kind, Others...>::get_Geometry(int32_t index, IGeometry** part) {
    RETURN_IF_FAILED(answer(nullptr, part));
    if (index < 0 || index >= partCount()) return E_INVALIDARG;
    // The temporary ComPtr adds the reference that the caller then owns and has to release.
    return ComPtr<IGeometry>(paths[size_t(index)]).copyTo(part);
}

template <class Self, class Kind, class... Others> HRESULT PathShape<Self, Kind, Others...>::AddGeometry(IGeometry* part) {
    if (!part) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        // The parts are copied before paths grows, so a shape can be added to itself without
        // looping over its own additions.
        Parts newParts;
        const auto* polygon = dynamic_cast<const Polygon*>(part);
        if (const auto* path = dynamic_cast<const Path*>(part)) newParts.push_back(path->points);
        else if (polygon) newParts = polygon->copyOfParts();
        else if (const auto* line = dynamic_cast<const Polyline*>(part)) newParts = line->copyOfParts();
        else if (const auto box = query<IEnvelope>(part)) {
            WKSEnvelope coordinates;
            RETURN_IF_FAILED(box->QueryWKSEnvelope(&coordinates));
            newParts.push_back(ringOf(coordinates));
        } else return E_INVALIDARG;
        // Several rings from another polygon are rebuilt through OGR before they join this one; a
        // single ring is taken as it is.
        if (polygon && Self::isClosed && newParts.size() > 1) newParts = ringsOf(*ogrPolygon(newParts));
        for (Part& newPart : newParts) {
            if (newPart.size() == 0) continue;
            // Parts that are simple on their own may cross or overlap the ones already here.
            // Clearing the flag makes isKnownSimple false, so that get_IsSimple tests again and
            // Simplify does its work.
            newPart.isSimple = false;
            newPart.isPlaced &= polygon && !newParts[0].isHole;  // a ring on its own may be a hole in the others
            // One part with heights is enough to make the shape Z-aware. This has to come before
            // the Path is made, since it receives the flag.
            this->zAware |= !newPart.heights.empty();
            paths.push_back(makeObject<Path>(std::move(newPart), Self::isClosed, this->reference.get(), this->zAware));
        }
        return S_OK;
    });
}

template <class Self, class Kind, class... Others> HRESULT PathShape<Self, Kind, Others...>::get_SegmentCount(int32_t* count) {
    RETURN_IF_FAILED(answer(0, count));
    // Adds to the caller's variable directly, which relies on the zero written above.
    for (const auto& path : paths) *count += segmentsOf(path->points, Self::isClosed);
    return S_OK;
}

template <class Self, class Kind, class... Others>
HRESULT PathShape<Self, Kind, Others...>::get_Segment(int32_t index, ISegment** segment) {
    RETURN_IF_FAILED(answer(nullptr, segment));
    if (index < 0) return E_INVALIDARG;
    // The index runs through all paths in order. With two rings of 4 segments, index 5 is not
    // below 4, becomes 1, and selects the second segment of the second ring.
    for (const auto& path : paths) {
        const int32_t count = segmentsOf(path->points, Self::isClosed);
        if (index < count) return guarded([&] { *segment = makeObject<Segment>(path->points, size_t(index)).detach(); });
        index -= count;
    }
    return E_INVALIDARG;
}

template <class Self, class Kind, class... Others> bool PathShape<Self, Kind, Others...>::isKnownSimple() const {
    // all_of is true for an empty list, so a shape without paths counts as known to be simple.
    return std::all_of(paths.begin(), paths.end(), [](const auto& path) { return path->points.isSimple; });
}

template <class Self, class Kind, class... Others> HRESULT PathShape<Self, Kind, Others...>::get_IsKnownSimple(VARIANT_BOOL* known) {
    return answer(isKnownSimple(), known);
}

template <class Self, class Kind, class... Others> HRESULT PathShape<Self, Kind, Others...>::get_IsSimple(VARIANT_BOOL* simple) {
    RETURN_IF_FAILED(answer(VARIANT_FALSE, simple));
    // The flags are checked first because the geometric test is costly. Its outcome is not stored:
    // until Simplify sets the flags, each call tests again.
    return guarded([&] {
        if constexpr (Self::isClosed) *simple = asVariantBool(isKnownSimple() || areSimple(copyOfParts()));
        else *simple = asVariantBool(isKnownSimple() || ogrShape(this)->IsSimple());
    });
}

template <class Self, class Kind, class... Others> HRESULT PathShape<Self, Kind, Others...>::Simplify() {
    return guarded([&]() -> HRESULT {
        if (paths.empty() || !isKnownSimple()) {
            Parts parts = copyOfParts();
            if constexpr (Self::isClosed) parts = simpleRings(parts);
            else
                std::erase_if(parts, [](const Part& line) {
                    // Drops lines whose bounding box has no extent, such as one with all points in
                    // the same place. The negated comparison also drops a box with NaN, which "<=
                    // 0" would keep.
                    return !(std::hypot(boxOf(line).xmax - boxOf(line).xmin, boxOf(line).ymax - boxOf(line).ymin) > 0);
                });
            // Marks the result so that the next call skips the work, until a part is added or
            // replaced by an unmarked one.
            for (Part& part : parts) part.isSimple = true;
            putParts(std::move(parts));
        }
        // S_FALSE is a success code: FAILED() does not catch it, so callers that care about an
        // empty result must compare for it.
        return paths.empty() ? S_FALSE : S_OK;
    });
}

template <class Self, class Kind, class... Others>
HRESULT PathShape<Self, Kind, Others...>::Intersect(IGeometry* other, int32_t dimension, IGeometry** result) {
    return intersectShapes(this, other, dimension, result);
}

template <class Self, class Kind, class... Others> HRESULT PathShape<Self, Kind, Others...>::Densify(double maximumSegmentLength, double) {
    return guarded([&] {
        // Changes the points in place, so the Path objects that callers hold show the added
        // vertices too.
        for (const auto& path : paths) densify(path->points, Self::isClosed, maximumSegmentLength);
    });
}

template <class Self, class Kind, class... Others> void PathShape<Self, Kind, Others...>::putSinglePart(Part&& part) {
    Parts parts;
    // Initialising parts from a braced list would copy all points, because the elements of an
    // initializer list are const.
    parts.push_back(std::move(part));
    putParts(std::move(parts));
}

template <class Self, class Kind, class... Others> void PathShape<Self, Kind, Others...>::dropEmptyParts() {
    std::erase_if(paths, [](const auto& path) { return path->points.size() == 0; });
}

template <class Self, class Kind, class... Others> void PathShape<Self, Kind, Others...>::putParts(Parts&& parts) {
    // With 2 paths and 3 new parts, all three Path objects are new, and a caller still holding an
    // old one has an object that no longer belongs to this shape. New paths take over reference
    // and zAware, so both must be set before this call.
    if (parts.size() != paths.size()) {
        paths.clear();
        for (size_t i = 0; i < parts.size(); ++i)
            paths.push_back(makeObject<Path>(Part{}, Self::isClosed, this->reference.get(), this->zAware));
    }
    // The caller's parts are left moved-from. Kept paths get new points only.
    for (size_t i = 0; i < parts.size(); ++i) paths[i]->points = std::move(parts[i]);
}

template <class Self, class Kind, class... Others> Parts PathShape<Self, Kind, Others...>::copyOfParts() const {
    Parts parts;
    parts.reserve(paths.size());
    for (const auto& path : paths) parts.push_back(path->points);
    return parts;
}

template <class Self, class Kind, class... Others> void PathShape<Self, Kind, Others...>::setReference(ISpatialReference* newReference) {
    this->reference = newReference;
    // Paths can be used on their own through get_Geometry, so they need the same reference. The
    // coordinates are not transformed.
    for (const auto& path : paths) path->setReference(newReference);
}

template <class Self, class Kind, class... Others>
void PathShape<Self, Kind, Others...>::apply(const Projection& projection, const Densification& densification) {
    Parts result = projectParts(copyOfParts(), Self::isClosed, projection, densification.edges, densification.maximumSegment,
                                densification.maximumDeviation);
    // Works on the projected coordinates, so it has to follow projectParts. Lines are never
    // simplified here.
    if (Self::isClosed && densification.simplify) result = simpleRings(result);
    putParts(std::move(result));
}

template <class Self, class Kind, class... Others> bool PathShape<Self, Kind, Others...>::sameShape(const Self& other) const {
    // Parts are compared pairwise, so the same rings in another order count as different. Passing
    // both end iterators makes unequal counts return false instead of reading past the shorter
    // list.
    return std::equal(paths.begin(), paths.end(), other.paths.begin(), other.paths.end(),
                      [](const auto& a, const auto& b) { return samePart(a->points, b->points); });
}

// Record: the filter flag, count of parts, parts.
template <class Self, class Kind, class... Others> HRESULT PathShape<Self, Kind, Others...>::writeShape(IStream* stream) const {
    VARIANT_BOOL flag = VARIANT_FALSE;
    // Only Polygon has a filter flag; for Polyline this branch is dropped at compile time and the
    // byte stays 0, which gives both the same record layout. The getter is not const, hence the
    // cast.
    if constexpr (requires(Self self) { self.get_FilterFlag(&flag); })
        const_cast<Self*>(static_cast<const Self*>(this))->get_FilterFlag(&flag);
    RETURN_IF_FAILED(HxStreamWrite(stream, uint8_t(flag != 0)));
    RETURN_IF_FAILED(HxStreamWrite(stream, partCount()));
    for (const auto& path : paths) RETURN_IF_FAILED(writePart(stream, path->points));
    return S_OK;
}

template <class Self, class Kind, class... Others> HRESULT PathShape<Self, Kind, Others...>::readShape(IStream* stream) {
    uint8_t flag = 0;
    int32_t count = 0;
    RETURN_IF_FAILED(HxStreamRead(stream, flag));
    RETURN_IF_FAILED(HxStreamRead(stream, count));
    if (count < 0) return E_FAIL;
    if constexpr (requires(Self self) { self.put_FilterFlag(VARIANT_TRUE); })
        this->self().put_FilterFlag(flag ? VARIANT_TRUE : VARIANT_FALSE);
    // Parts are collected here and stored only after the last one was read, so a stream that ends
    // early leaves the old paths in place. Reserving room for count up front would let a damaged
    // value request a huge block.
    Parts parts;
    for (int32_t i = 0; i < count; ++i) {  // each reads from the stream, so that a damaged count fails at its end
        parts.emplace_back();
        RETURN_IF_FAILED(readPart(stream, parts.back()));
    }
    putParts(std::move(parts));
    return S_OK;
}

// The member templates are defined only in this source file, so other files link against these two
// instantiations. They must stay below the definitions, repeat the base class arguments exactly,
// and be joined by another line for each new kind of shape.
template class PathShape<Polygon, IPolygon, IArea, IRelationalTest, IRectangleShape, IFilterFlag>;
template class PathShape<Polyline, IGeometry>;

Polygon::Polygon(Parts&& parts, ISpatialReference* newReference) {
    // Set before putParts, which passes it to the paths it creates.
    reference = newReference;
    putParts(std::move(parts));
}

HRESULT Polygon::get_GeometryType(norvGeometryType* type) { return answer(norvGeometryPolygon, type); }

HRESULT Polygon::get_Area(double* area) {
    RETURN_IF_FAILED(answer(0, area));
    return guarded([&] {
        // Without known simple rings, the sum below could count overlaps twice, so OGR works out
        // the area.
        if (paths.size() > 1 && !isKnownSimple()) {
            *area = areaOf(*ogrPolygon(copyOfParts()));
            return;
        }
        // An outer ring of 100 with a hole of 20 gives 80. A lone ring counts as positive even if
        // marked as a hole, unlike in Path::get_Area.
        for (const auto& path : paths)
            *area += path->points.isHole && paths.size() > 1 ? -areaWithin(path->points) : areaWithin(path->points);
    });
}

HRESULT Polygon::get_Centroid(IPoint** centroid) {
    RETURN_IF_FAILED(answer(nullptr, centroid));
    return guarded([&] { return newPoint(centroidOf(copyOfParts()), reference.get(), centroid); });
}

namespace {

// Whether the point is inside, by the even-odd rule over the rings of each polygon, or on an edge.
bool covers(const Parts& rings, const WKSPoint& point) {
    const bool mayOverlap = arePlaced(rings);
    bool inside = false;
    for (const Part& ring : rings) {
        // Reaching the next outer ring while inside means that the previous polygon contains the
        // point. Without this, a point in two overlapping polygons would be toggled twice and end
        // up outside. No reset is needed, since inside is false whenever the loop goes on to
        // another outer ring.
        if (inside && mayOverlap && !ring.isHole) return true;
        // For an empty ring size() - 1 wraps around, but the loop body never runs. The first edge
        // joins the last point to the first, which closes the ring.
        for (size_t i = 0, previous = ring.size() - 1; i < ring.size(); previous = i++) {
            const WKSPoint &a = ring.points[previous], &b = ring.points[i];
            const double side = (b.x - a.x) * (point.y - a.y) - (point.x - a.x) * (b.y - a.y);
            // A zero side only puts the point on the infinite line: for the edge (0,0)-(10,0), the
            // point (12,0) has side 0 but lies beyond the end. The range checks also cover edges
            // of zero length, where side is 0 for every point.
            if (side == 0 && point.x >= std::min(a.x, b.x) && point.x <= std::max(a.x, b.x) && point.y >= std::min(a.y, b.y)
                && point.y <= std::max(a.y, b.y))
                return true;
            // Counts edges to the right of the point. For (5,5) in a square from 0 to 10, the
            // upward edge at x = 10 gives side 50 and toggles, while the downward edge at x = 0
            // also gives 50 and does not. The uneven comparison counts a shared vertex once and
            // ignores horizontal edges.
            if ((a.y > point.y) != (b.y > point.y) && (b.y > a.y ? side > 0 : side < 0)) inside = !inside;
        }
    }
    return inside;
}

}

HRESULT Polygon::Contains(IGeometry* other, VARIANT_BOOL* contained) {
    RETURN_IF_FAILED(answer(VARIANT_FALSE, contained));
    if (!other) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        const Parts rings = copyOfParts();
        norvGeometryType type{};
        RETURN_IF_FAILED(other->get_GeometryType(&type));
        // Points need no OGR: covers tests each one, and a point on the border is contained. An
        // empty point has NaN coordinates, fails every comparison in covers and so is not
        // contained.
        if (type == norvGeometryPoint || type == norvGeometryMultipoint) {
            std::vector<WKSPoint> points(1);
            if (const auto point = query<IPoint>(other)) {
                RETURN_IF_FAILED(point->QueryCoords(&points[0].x, &points[0].y));
            } else if (const auto pointCollection = query<IPointCollection>(other)) {
                int32_t count = 0;
                RETURN_IF_FAILED(pointCollection->get_PointCount(&count));
                points.resize(size_t(count));
                RETURN_IF_FAILED(pointCollection->QueryPoints(0, count, points.data()));
            }
            *contained = asVariantBool(
                !points.empty() && std::all_of(points.begin(), points.end(), [&](const WKSPoint& point) { return covers(rings, point); }));
            return S_OK;
        }
        OgrShape outer = ogrPolygon(rings), inner = ogrShape(other);
        if (!inner) return E_INVALIDARG;
        // The overlay operations can fail on invalid input such as self-crossing rings. Both
        // pointers are tested again afterwards, and an empty inner shape leaves the answer at
        // false.
        makeValid(outer);
        makeValid(inner);
        if (!outer || !inner || inner->IsEmpty()) return S_OK;
        const bool isArea = type == norvGeometryPolygon || type == norvGeometryEnvelope;
        if (isArea) *contained = asVariantBool(outer->Contains(inner.get()));
        else *contained = asVariantBool(OgrShape(inner->Difference(outer.get()))->IsEmpty());  // a line along the border is inside too
        return S_OK;
    });
}

HRESULT Polygon::SetRectangle(IEnvelope* box) {
    if (!box) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        WKSEnvelope coordinates;
        RETURN_IF_FAILED(box->QueryWKSEnvelope(&coordinates));
        Parts rings;
        // An empty box leaves the polygon without rings.
        if (!coordinates.IsEmpty()) rings.push_back(ringOf(coordinates));
        putParts(std::move(rings));
        // A reference the polygon already has wins, and the box coordinates are taken over without
        // projecting them. Otherwise setReference passes the box's own to the new ring too.
        if (reference) return S_OK;
        ComPtr<ISpatialReference> boxReference;
        RETURN_IF_FAILED(box->get_SpatialReference(&boxReference));
        setReference(boxReference.get());
        return S_OK;
    });
}

HRESULT Polygon::get_FilterFlag(VARIANT_BOOL* flag) { return answer(filterFlag, flag); }
HRESULT Polygon::put_FilterFlag(VARIANT_BOOL flag) {
    // Any nonzero value counts as true, not only VARIANT_TRUE, which is -1.
    filterFlag = flag != 0;
    return S_OK;
}

Polyline::Polyline(Parts&& parts, ISpatialReference* newReference) {
    reference = newReference;
    putParts(std::move(parts));
}

HRESULT Polyline::get_GeometryType(norvGeometryType* type) { return answer(norvGeometryPolyline, type); }

}
