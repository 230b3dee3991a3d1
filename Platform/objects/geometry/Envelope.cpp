/*
 * Keeps a rectangle as four doubles and implements its COM interfaces on them. A NaN in any
 * coordinate marks the box as empty, and the methods that empty it assign a default WKSEnvelope.
 * PutCoords sorts its input, while the corner setters store theirs as given. Union and Intersect
 * read the other box into a local first, so a failed read leaves this one unchanged. Projected
 * outlines and intersections of a given dimension are left to helper functions.
 */
#include "objects/geometry/Envelope.h"
#include <algorithm>
#include <cmath>
#include "com/factory.h"
#include "objects/geometry/Point.h"
#include "objects/geometry/Topology.h"

inline namespace tessarin {

static const RegisterClass<Envelope> registration{CLSID_Envelope, L"Envelope"};

namespace {

// Sides that are set one by one may be swapped temporarily: such a box is not empty.
bool isEmpty(const WKSEnvelope& box) {
    return std::isnan(box.xmin) || std::isnan(box.ymin) || std::isnan(box.xmax) || std::isnan(box.ymax);
}

}

Envelope::Envelope(const WKSEnvelope& coordinates, ISpatialReference* newReference) {
    // Going through PutCoords accepts the corners in either order and turns a NaN into the empty
    // box.
    PutCoords(coordinates.xmin, coordinates.ymin, coordinates.xmax, coordinates.ymax);
    reference = newReference;
}

HRESULT Envelope::get_GeometryType(norvGeometryType* type) { return answer(norvGeometryEnvelope, type); }

HRESULT Envelope::get_Envelope(IEnvelope** copy) {
    // The result is null from the start, so a failed creation leaves no stale pointer with the
    // caller.
    RETURN_IF_FAILED(answer(nullptr, copy));
    return guarded([&] { *copy = makeObject<Envelope>(*this).detach(); return S_OK; });
}

HRESULT Envelope::get_IsEmpty(VARIANT_BOOL* empty) { return answer(isEmpty(box), empty); }

HRESULT Envelope::QueryCoords(double* xmin, double* ymin, double* xmax, double* ymax) {
    if (!xmin || !ymin || !xmax || !ymax) return E_POINTER;
    *xmin = box.xmin;
    *ymin = box.ymin;
    *xmax = box.xmax;
    *ymax = box.ymax;
    return S_OK;
}

HRESULT Envelope::PutCoords(double xmin, double ymin, double xmax, double ymax) {
    box = WKSEnvelope{std::min(xmin, xmax), std::min(ymin, ymax), std::max(xmin, xmax), std::max(ymin, ymax)};
    // The inputs are tested because std::min and std::max can drop a NaN: for 3 and NaN, in this
    // order, both return 3, which would look like a valid side.
    if (std::isnan(xmin) || std::isnan(ymin) || std::isnan(xmax) || std::isnan(ymax)) box = WKSEnvelope{};
    return S_OK;
}

HRESULT Envelope::QueryWKSEnvelope(WKSEnvelope* coordinates) { return answer(box, coordinates); }

HRESULT Envelope::get_LowerLeft(IPoint** corner) { return newPoint({box.xmin, box.ymin}, reference.get(), corner); }
HRESULT Envelope::get_UpperRight(IPoint** corner) { return newPoint({box.xmax, box.ymax}, reference.get(), corner); }
// Writes straight into two of the four coordinates without sorting, so the box may be out of order
// until the opposite corner is set too.
HRESULT Envelope::put_LowerLeft(IPoint* corner) { return corner ? corner->QueryCoords(&box.xmin, &box.ymin) : E_INVALIDARG; }
HRESULT Envelope::put_UpperRight(IPoint* corner) { return corner ? corner->QueryCoords(&box.xmax, &box.ymax) : E_INVALIDARG; }

HRESULT Envelope::Union(IEnvelope* other) {
    if (!other) return E_INVALIDARG;
    WKSEnvelope box2;
    RETURN_IF_FAILED(other->QueryWKSEnvelope(&box2));
    if (isEmpty(box2)) return S_OK;
    // An empty box must be replaced, not merged: with NaN as first argument, std::min and std::max
    // return NaN, and the box would stay empty.
    if (isEmpty(box)) box = box2;
    else
        box = WKSEnvelope{std::min(box.xmin, box2.xmin), std::min(box.ymin, box2.ymin), std::max(box.xmax, box2.xmax),
                          std::max(box.ymax, box2.ymax)};
    return S_OK;
}

HRESULT Envelope::Intersect(IEnvelope* other) {
    if (!other) return E_INVALIDARG;
    WKSEnvelope box2;
    RETURN_IF_FAILED(other->QueryWKSEnvelope(&box2));
    // Emptiness is tested separately because comparisons with NaN are false and would not report
    // disjoint boxes. The comparisons are strict, so boxes that only touch still intersect: x
    // ranges 0 to 5 and 5 to 9 leave a box of zero width at 5.
    const bool areDisjoint = isEmpty(box) || isEmpty(box2) || box2.xmin > box.xmax || box2.xmax < box.xmin || box2.ymin > box.ymax
                             || box2.ymax < box.ymin;
    if (areDisjoint) box = WKSEnvelope{};
    else
        box = WKSEnvelope{std::max(box.xmin, box2.xmin), std::max(box.ymin, box2.ymin), std::min(box.xmax, box2.xmax),
                          std::min(box.ymax, box2.ymax)};
    return S_OK;
}

HRESULT Envelope::Expand(double dx, double dy, VARIANT_BOOL asRatio) {
    if (asRatio) {
        // A ratio is converted to a distance per side: width 10 and ratio 1.5 give 10 * 0.5 / 2 =
        // 2.5, so the new width is 15. Without a ratio, dx is added on both sides, and the width
        // grows by 2 * dx.
        dx = (box.xmax - box.xmin) * (dx - 1) / 2;
        dy = (box.ymax - box.ymin) * (dy - 1) / 2;
    }
    const WKSEnvelope newBox{box.xmin - dx, box.ymin - dy, box.xmax + dx, box.ymax + dy};
    const bool isNowEmpty = !(newBox.xmin <= newBox.xmax && newBox.ymin <= newBox.ymax);  // shrunk away, or empty before
    box = isNowEmpty ? WKSEnvelope{} : newBox;
    return S_OK;
}

HRESULT Envelope::Move(double dx, double dy) {
    // An empty box needs no test, as NaN plus a distance is still NaN.
    box = WKSEnvelope{box.xmin + dx, box.ymin + dy, box.xmax + dx, box.ymax + dy};
    return S_OK;
}

HRESULT Envelope::ProjectOutline(double maximumDeviation, int32_t segmentsPerSide, ISpatialReference* target, norvTransformDirection,
                                 ITransformation* transformation, IGeometryCollection** parts) {
    RETURN_IF_FAILED(answer(nullptr, parts));
    return guarded([&] { return projectOutline(box, reference.get(), target, transformation, segmentsPerSide, maximumDeviation, parts); });
}

// An empty box has area 0 here, whereas its width and height are NaN.
HRESULT Envelope::get_Area(double* area) { return answer(isEmpty(box) ? 0 : (box.xmax - box.xmin) * (box.ymax - box.ymin), area); }

HRESULT Envelope::get_Centroid(IPoint** centroid) {
    return newPoint({box.xmin + (box.xmax - box.xmin) / 2, box.ymin + (box.ymax - box.ymin) / 2}, reference.get(), centroid);
}

// Comparing extents is enough because this shape is itself a rectangle. Shared edges count as
// contained, and an empty box on either side gives false, since comparisons with NaN fail.
HRESULT Envelope::Contains(IGeometry* other, VARIANT_BOOL* contained) {
    RETURN_IF_FAILED(answer(VARIANT_FALSE, contained));
    if (!other) return E_INVALIDARG;
    ComPtr<IEnvelope> extent;
    RETURN_IF_FAILED(other->get_Envelope(&extent));
    WKSEnvelope inner;
    RETURN_IF_FAILED(extent->QueryWKSEnvelope(&inner));
    *contained = asVariantBool(inner.xmin >= box.xmin && inner.ymin >= box.ymin && inner.xmax <= box.xmax && inner.ymax <= box.ymax);
    return S_OK;
}

HRESULT Envelope::get_IsSimple(VARIANT_BOOL* simple) { return answer(VARIANT_TRUE, simple); }

HRESULT Envelope::get_IsKnownSimple(VARIANT_BOOL* known) { return get_IsSimple(known); }
// Nothing is changed: S_FALSE only tells the caller that the box is empty.
HRESULT Envelope::Simplify() { return isEmpty(box) ? S_FALSE : S_OK; }

HRESULT Envelope::Intersect(IGeometry* other, int32_t dimension, IGeometry** result) {
    return intersectShapes(this, other, dimension, result);
}

HRESULT Envelope::get_FilterFlag(VARIANT_BOOL* flag) { return answer(filterFlag, flag); }

HRESULT Envelope::put_FilterFlag(VARIANT_BOOL flag) {
    filterFlag = flag != 0;
    return S_OK;
}

// The densification is ignored because a box has no edges to split: it stays a box after
// projecting.
void Envelope::apply(const Projection& projection, const Densification&) { projection.projectBox(box); }

bool Envelope::sameShape(const Envelope& other) const {
    return sameNumber(box.xmin, other.box.xmin) && sameNumber(box.ymin, other.box.ymin) && sameNumber(box.xmax, other.box.xmax) &&
           sameNumber(box.ymax, other.box.ymax);
}

HRESULT Envelope::writeShape(IStream* stream) const {
    // The order of the coordinates and the final flag byte must match readShape.
    for (const double value : {box.xmin, box.ymin, box.xmax, box.ymax}) RETURN_IF_FAILED(HxStreamWrite(stream, value));
    return HxStreamWrite(stream, uint8_t(filterFlag));
}

HRESULT Envelope::readShape(IStream* stream) {
    for (double* value : {&box.xmin, &box.ymin, &box.xmax, &box.ymax}) RETURN_IF_FAILED(HxStreamRead(stream, *value));
    uint8_t flag = 0;
    RETURN_IF_FAILED(HxStreamRead(stream, flag));
    filterFlag = flag != 0;
    return S_OK;
}

ComPtr<IEnvelope> makeEnvelope(double xmin, double ymin, double xmax, double ymax, ISpatialReference* reference) {
    // The constructor sorts the coordinates. Running out of memory gives a null pointer instead of
    // an exception, so callers have to test the result.
    try { return makeObject<Envelope>(WKSEnvelope{xmin, ymin, xmax, ymax}, reference); }
    catch (const std::bad_alloc&) { return nullptr; }
}

}
