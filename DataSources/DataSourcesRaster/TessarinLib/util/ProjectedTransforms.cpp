/*
 * Carries geodata transforms over to another spatial reference, gives geometries heights, and
 * takes geometries out of image space. A transform is not converted by formula: its control
 * points, or substitutes computed from the area of use, are projected on both sides, and the
 * transform is fitted to them again. This works only if source and target points lie in the same
 * map system, so checks on the points come before the first projection. The functions for
 * geometries are independent of that; one changes its argument, the other returns a copy.
 */
#include "util/ProjectedTransforms.h"
#include <algorithm>
#include <cmath>
#include <vector>
#include "util/SpatialReferences.h"

inline namespace tessarin {

namespace {

// Changes the points in place. The reference is assigned first, because Project needs to know
// which system the coordinates are in.
HRESULT projectPoints(IPointCollection* points, ISpatialReference* pointsReference, ISpatialReference* targetReference) {
    const auto shape = query<IGeometry>(points);
    if (!shape) return E_NOINTERFACE;
    RETURN_IF_FAILED(shape->putref_SpatialReference(pointsReference));
    return shape->Project(targetReference);
}

ComPtr<ISpatialReference> referenceOf(IUnknown* shape) {
    ComPtr<ISpatialReference> reference;
    if (const auto geometry = query<IGeometry>(shape)) geometry->get_SpatialReference(&reference);
    return reference;
}

// Pixel coordinates are not map coordinates and cannot be projected.
bool isPixelToMap(IPointCollection* source, IPointCollection* target) {
    // Only a source without a valid reference combined with a target that has one is recognized
    // here. If both lack one, the decision is left to isAdjustment.
    return !IsValidSpatialReference(referenceOf(source).get()) && IsValidSpatialReference(referenceOf(target).get());
}

// An adjustment moves positions slightly. For any other transform, projecting both its source and its target would change its meaning.
bool isAdjustment(IPointCollection* source, IPointCollection* target) {
    const auto boxOf = [](IPointCollection* points) {
        int32_t count = 0;
        WKSEnvelope box;
        points->get_PointCount(&count);
        std::vector<WKSPoint> positions(size_t(std::max(count, 0)));
        if (positions.empty() || FAILED(points->QueryPoints(0, count, positions.data()))) return box;
        const auto [left, right] = std::minmax_element(positions.begin(), positions.end(),
                                                       [](const WKSPoint& a, const WKSPoint& b) { return a.x < b.x; });
        const auto [bottom, top] = std::minmax_element(positions.begin(), positions.end(),
                                                       [](const WKSPoint& a, const WKSPoint& b) { return a.y < b.y; });
        return WKSEnvelope{left->x, bottom->y, right->x, top->y};
    };
    const WKSEnvelope from = boxOf(source), to = boxOf(target);
    // The size of a box is its longer side, so a flat or narrow set of points is still comparable.
    const double fromSize = std::max(from.xmax - from.xmin, from.ymax - from.ymin), toSize = std::max(to.xmax - to.xmin, to.ymax - to.ymin);
    // The distance between the box centres along the axis where it is larger. Boxes from 0 to 100
    // and from 30 to 130 give |100 - 160| / 2 = 30.
    const double shift = std::max(std::abs(from.xmin + from.xmax - to.xmin - to.xmax), std::abs(from.ymin + from.ymax - to.ymin - to.ymax))
                         / 2;
    constexpr double maxScale = 4;
    // Sizes may differ by a factor of 4 at most, and the centres by the sum of both sizes. Pixels
    // 0 to 5000 mapped to 500000 to 505000 have equal sizes, but the shift of 500000 exceeds
    // 10000, so this is no adjustment.
    return fromSize <= maxScale * toSize && toSize <= maxScale * fromSize && shift <= fromSize + toSize;
}

HRESULT makeControlPoints(IGeodataXform* xform, IEnvelope* extent, ISpatialReference* xformReference, ISpatialReference* targetReference,
                          ComPtr<IPointCollection>& source, ComPtr<IPointCollection>& result) {
    if (!extent) return E_INVALIDARG;
    ComPtr<IEnvelope> area;
    WKSEnvelope box;
    // Works on a clone, so the caller's extent keeps its coordinates. It is taken to be in the
    // target reference and brought back to that of the transform, where the transform can be
    // applied.
    RETURN_IF_FAILED(CloneAs(extent, &area));
    RETURN_IF_FAILED(area->putref_SpatialReference(targetReference));
    RETURN_IF_FAILED(area->Project(xformReference));
    RETURN_IF_FAILED(area->QueryWKSEnvelope(&box));
    WKSPoint points[]{{box.xmin, box.ymin},
                      {box.xmin, box.ymax},
                      {box.xmax, box.ymax},
                      {box.xmax, box.ymin},
                      {(box.xmin + box.xmax) / 2, (box.ymin + box.ymax) / 2}};
    source = createObject<IPointCollection>(CLSID_Multipoint);
    result = createObject<IPointCollection>(CLSID_Multipoint);
    if (!source || !result) return E_FAIL;
    // The source must be stored first, because Transform overwrites the array with the target
    // positions.
    RETURN_IF_FAILED(source->SetPoints(5, points));
    RETURN_IF_FAILED(xform->Transform(norvTransformForward, 5, points));
    return result->SetPoints(5, points);
}

template <class Change> HRESULT changeVertices(IPointCollection* points, Change&& change) {
    int32_t count = 0;
    RETURN_IF_FAILED(points->get_PointCount(&count));
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IPoint> point;
        RETURN_IF_FAILED(points->get_Point(i, &point));
        RETURN_IF_FAILED(change(point.get()));
        // Written back explicitly, so the change arrives in the collection even if get_Point hands
        // out a copy.
        RETURN_IF_FAILED(points->UpdatePoint(i, point.get()));
    }
    return S_OK;
}

}

HRESULT Project(IGeodataXform* xform, ISpatialReference* targetReference, IEnvelope* extent) {
    if (!xform || !targetReference) return E_INVALIDARG;
    ComPtr<ISpatialReference> xformReference;
    RETURN_IF_FAILED(xform->get_SpatialReference(&xformReference));
    // Without a valid reference there is nothing to project from, so the control points stay as
    // they are.
    if (!IsValidSpatialReference(xformReference.get())) return xform->putref_SpatialReference(targetReference);

    const auto polynomial = query<IPolynomialXform>(xform);
    const auto projective = query<IProjectiveXform>(xform);
    if (!polynomial && !projective) return E_INVALIDARG;
    ComPtr<IPointCollection> from, to;
    if (polynomial) polynomial->get_ControlPoints(&from, &to);
    else projective->get_ControlPoints(&from, &to);
    // Missing control points are replaced by the corners and the centre of the extent, together
    // with their transformed positions.
    if (!from || !to) RETURN_IF_FAILED(makeControlPoints(xform, extent, xformReference.get(), targetReference, from, to));
    else if (isPixelToMap(from.get(), to.get())) return E_INVALIDARG;
    else {  // the transform's own points are unchanged until it is defined again
        ComPtr<IPointCollection> fromCopy, toCopy;
        RETURN_IF_FAILED(CloneAs(from.get(), &fromCopy));
        RETURN_IF_FAILED(CloneAs(to.get(), &toCopy));
        from = fromCopy;
        to = toCopy;
    }
    // The last check before the points are moved. Up to here the transform itself is unchanged, so
    // a rejected one can still be used as before.
    if (!isAdjustment(from.get(), to.get())) return E_INVALIDARG;
    // Source and target points are both in the transform's reference, so both go through the same
    // projection.
    RETURN_IF_FAILED(projectPoints(from.get(), xformReference.get(), targetReference));
    RETURN_IF_FAILED(projectPoints(to.get(), xformReference.get(), targetReference));
    if (!polynomial) return projective->DefineFromControlPoints(from.get(), to.get());
    // Read before the new definition, so that the polynomial keeps its order; 1 is used if the
    // order cannot be read.
    int32_t order = 1;
    polynomial->get_Order(&order);
    return polynomial->DefineFromControlPoints(from.get(), to.get(), order);
}

// isAware keeps the state from before put_ZAware, and the later steps depend on that: only a
// geometry that was aware already can have heights to keep. With z = 5, heights of 12 and NaN
// become 12 and 5, while a geometry that was not aware gets 5 everywhere.
HRESULT MakeZAware(IGeometry* geometry, double z) {
    const auto heights = query<IZAwareGeometry>(geometry);
    if (!heights) return E_INVALIDARG;
    VARIANT_BOOL isAware = VARIANT_FALSE, areDefined = VARIANT_FALSE;
    RETURN_IF_FAILED(heights->get_ZAware(&isAware));
    RETURN_IF_FAILED(heights->get_ZSimple(&areDefined));
    if (isAware && areDefined) return S_OK;
    if (!isAware) RETURN_IF_FAILED(heights->put_ZAware(VARIANT_TRUE));

    const auto setHeight = [&](IPoint* point) -> HRESULT {
        // NaN stands for a missing height, and remains if the point was not aware before, so z is
        // set then.
        double height = NAN;
        if (isAware) RETURN_IF_FAILED(point->get_Z(&height));
        return std::isnan(height) ? point->put_Z(z) : S_OK;
    };
    // The geometry's own operations come first, since they treat it as a whole; single points and
    // other point collections are changed point by point.
    if (const auto operations = query<IZOperations>(geometry)) return isAware ? operations->FillMissingZs(z) : operations->SetConstantZ(z);
    if (const auto point = query<IPoint>(geometry)) return setHeight(point.get());
    const auto points = query<IPointCollection>(geometry);
    return points ? changeVertices(points.get(), setHeight) : E_FAIL;
}

HRESULT ImageCoordinateSystemToMap(IGeometry* geometry, IGeometry** result) {
    RETURN_IF_FAILED(answer(nullptr, result));
    if (!geometry) return S_OK;
    CloneAs(geometry, result);
    // The image space is recognized by the geometry's spatial reference, and only the copy is
    // transformed. A null geometry has already returned with a null result.
    if (const auto image = query<IImageCoordinateSystem>(referenceOf(geometry)); image && *result)
        RETURN_IF_FAILED(image->Transform(1, *result));
    return S_OK;
}

}
