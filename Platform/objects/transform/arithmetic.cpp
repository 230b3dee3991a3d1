/*
 * Applies transforms to point collections, extents, cell sizes and whole geometries. The functions
 * share a pattern: read coordinates into a buffer, transform the buffer, then write it back with
 * the new spatial reference, so that a failing transform leaves the caller's object unchanged. The
 * transform is passed as a function for plane points, or as an IGeodataXform2 where heights count.
 * Extents and cell sizes can't be transformed directly and are derived from transformed sample
 * points.
 */
#include <cmath>
#include <vector>
#include "com/factory.h"
#include "objects/geometry/Part.h"
#include "objects/property/ValueObject.h"
#include "objects/transform/PlainXform.h"

inline namespace tessarin {

HRESULT transformPoints(const PointTransform& transform, IPointCollection* points, ISpatialReference* resultReference) {
    if (!points) return S_FALSE;
    return guarded([&]() -> HRESULT {
        int32_t count = 0;
        RETURN_IF_FAILED(points->get_PointCount(&count));
        // S_FALSE tells the caller that there was nothing to transform.
        if (count < 1) return S_FALSE;
        WKSPoint single;
        std::vector<WKSPoint> many(count > 1 ? size_t(count) : 0, WKSPoint{});
        // A single point uses the stack, and the vector then stays empty without an allocation.
        WKSPoint* const buffer = count > 1 ? many.data() : &single;
        RETURN_IF_FAILED(points->QueryPoints(0, count, buffer));
        RETURN_IF_FAILED(transform(count, buffer));
        if (const auto geometry = query<IGeometry>(points)) RETURN_IF_FAILED(geometry->putref_SpatialReference(resultReference));
        return points->SetPoints(count, buffer);
    });
}

HRESULT transformCorners(const PointTransform& transform, IEnvelope* extent, ISpatialReference* resultReference, int32_t steps) {
    if (!extent) return S_OK;
    return guarded([&]() -> HRESULT {
        WKSEnvelope from, to;
        RETURN_IF_FAILED(extent->QueryWKSEnvelope(&from));
        // The result is the box around the transformed outline. Straight edges may become curved,
        // so corners alone can miss the outermost places.
        std::vector<WKSPoint> outline{{from.xmin, from.ymin}, {from.xmin, from.ymax}, {from.xmax, from.ymax}, {from.xmax, from.ymin}};
        // Each round adds one point per edge, which makes 4 * steps points in total: 16 for 4
        // steps. With 1 step or fewer the corners remain alone.
        for (int32_t i = 1; i < steps; ++i) {
            const double x = std::lerp(from.xmin, from.xmax, double(i) / steps), y = std::lerp(from.ymin, from.ymax, double(i) / steps);
            outline.insert(outline.end(), {{x, from.ymin}, {x, from.ymax}, {from.xmin, y}, {from.xmax, y}});
        }
        RETURN_IF_FAILED(transform(int32_t(outline.size()), outline.data()));
        for (const WKSPoint& point : outline) include(to, point);
        RETURN_IF_FAILED(extent->PutCoords(to.xmin, to.ymin, to.xmax, to.ymax));
        return extent->putref_SpatialReference(resultReference);
    });
}

HRESULT transformCellsizeAt(const PointTransform& transform, double x, double y, double* width, double* height) {
    if (!width || !height) return E_POINTER;
    // Sizes that are zero, negative or NaN are left as they are, and this counts as success.
    if (!(*width > 0) || !(*height > 0)) return S_OK;
    WKSPoint corner[] = {{x, y}, {x, y + *height}, {x + *width, y + *height}};
    // Calculated from the corners and not from width and height: far from the origin y + height is
    // rounded, and the area before should contain the same rounding as the points that are
    // transformed.
    const double areaBefore = (corner[2].x - x) * (corner[2].y - y);
    RETURN_IF_FAILED(transform(3, corner));
    // The cross product of the two sides that meet at corner[1], which is the area of the
    // transformed cell even if it is rotated or skewed.
    const double areaAfter = std::abs((corner[2].y - corner[1].y) * (corner[0].x - corner[1].x)
                                      - (corner[2].x - corner[1].x) * (corner[0].y - corner[1].y));
    // The position can't be transformed. Width and height are still unchanged, so that
    // transformCellsize can try another one.
    if (std::isnan(areaAfter)) return S_FALSE;
    // Both sides get the same factor, so the cell keeps its proportions and has the transformed
    // area. If x is doubled and y is multiplied by 8, the area grows by 16 and both sides by 4.
    const double scale = std::sqrt(areaAfter / areaBefore);
    *width *= scale;
    *height *= scale;
    return S_OK;
}

HRESULT transformCellsize(const PointTransform& transform, IEnvelope* extent, double* width, double* height) {
    if (!width || !height) return E_POINTER;
    if (!(*width > 0) || !(*height > 0)) return S_OK;
    WKSEnvelope box;
    if (extent) extent->QueryWKSEnvelope(&box);
    // Without a usable extent the size is determined at the origin; otherwise at the centre, with
    // the corners as substitutes.
    std::vector<WKSPoint> positions{{0, 0}};
    if (!box.IsEmpty())
        positions = {{(box.xmin + box.xmax) / 2, (box.ymin + box.ymax) / 2},
                     {box.xmin, box.ymin},
                     {box.xmin, box.ymax},
                     {box.xmax, box.ymax},
                     {box.xmax, box.ymin}};
    // The first position that yields S_OK decides. Errors and S_FALSE both lead to the next one,
    // and if none works, the size becomes 0 while the call still succeeds.
    for (const WKSPoint& position : positions)
        if (transformCellsizeAt(transform, position.x, position.y, width, height) == S_OK) return S_OK;
    *width = *height = 0;
    return S_OK;
}

HRESULT transformFootprint(IGeodataXform2* xform, norvTransformDirection direction, IGeometry* geometry, int32_t segments,
                           IGeometry** footprint) {
    RETURN_IF_FAILED(answer(nullptr, footprint));
    if (!xform || !geometry) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        // The steps below change the geometry in place, so they work on a clone and not on the
        // caller's object.
        const auto copy = cloneOf(ComPtr<IGeometry>(geometry));
        if (!copy) return E_INVALIDARG;
        ComPtr<IGeometry> shape = copy;
        ComPtr<IEnvelope> box = query<IEnvelope>(copy);
        if (box) {
            WKSEnvelope corners;
            RETURN_IF_FAILED(box->QueryWKSEnvelope(&corners));
            ComPtr<IRectangleShape> polygon;
            RETURN_IF_FAILED(HxCreateInstance(CLSID_Polygon, polygon));
            RETURN_IF_FAILED(polygon->SetRectangle(box.get()));
            const double perimeter = 2 * (corners.xmax - corners.xmin) + 2 * (corners.ymax - corners.ymin);
            // An envelope becomes a polygon with extra vertices, so that its edges can bend. For a
            // box of 30 by 20 the perimeter is 100, and 50 segments make a length of 2.
            if (segments > 0) RETURN_IF_FAILED(query<IDensify>(polygon)->Densify(perimeter / segments, 0));
            shape = query<IGeometry>(polygon);
        } else {
            // Taken before the points are transformed, since the substitute at the end needs the
            // original extent.
            RETURN_IF_FAILED(copy->get_Envelope(&box));
        }

        const auto points = query<IPointCollection>(shape);
        const auto pointsZ = query<IPointCollectionZ>(shape);
        const auto sensor = query<ISensorXform2>(xform);
        int32_t count = 0;
        if (points) RETURN_IF_FAILED(points->get_PointCount(&count));
        if (direction == norvTransformReverse && pointsZ && sensor && count > 0) {  // ground points are transformed at their terrain height
            std::vector<WKSPointZ> vertices(size_t(count), WKSPointZ{});
            RETURN_IF_FAILED(pointsZ->QueryPointsZ(0, count, vertices.data()));
            // The status is not examined: a vertex without terrain doesn't stop the others.
            for (WKSPointZ& vertex : vertices) sensor->GetNearestZ(vertex.x, vertex.y, &vertex.z);
            RETURN_IF_FAILED(pointsZ->SetPointsZ(count, vertices.data()));
        }
        RETURN_IF_FAILED(xform->Transform3DPoints(direction, points.get()));

        const auto topology = query<IGeometryTopology>(shape);
        // If the transformed shape can't be simplified, the rectangle around the transformed
        // extent takes its place.
        if (topology && topology->Simplify() != S_OK) {
            RETURN_IF_FAILED(query<IGeodataXform>(xform)->TransformExtent(direction, box.get()));
            ComPtr<IRectangleShape> rectangle;
            RETURN_IF_FAILED(HxCreateInstance(CLSID_Polygon, rectangle));
            RETURN_IF_FAILED(rectangle->SetRectangle(box.get()));
            shape = query<IGeometry>(rectangle);
        }
        return shape.copyTo(footprint);
    });
}

HRESULT transform3DPoints(IGeodataXform2* xform, norvTransformDirection direction, IPointCollection* points, ISpatialReference* reference) {
    const auto pointsZ = query<IPointCollectionZ>(points);
    int32_t count = 0;
    // Collections without heights, and empty ones, are left alone; S_FALSE says so.
    if (!pointsZ || points->get_PointCount(&count) < 0 || count < 1) return S_FALSE;
    return guarded([&]() -> HRESULT {
        std::vector<WKSPointZ> vertices(size_t(count), WKSPointZ{});
        RETURN_IF_FAILED(pointsZ->QueryPointsZ(0, count, vertices.data()));
        RETURN_IF_FAILED(xform->Transform3D(direction, count, vertices.data()));
        if (const auto geometry = query<IGeometry>(points)) RETURN_IF_FAILED(geometry->putref_SpatialReference(reference));
        return pointsZ->SetPointsZ(count, vertices.data());
    });
}

}
