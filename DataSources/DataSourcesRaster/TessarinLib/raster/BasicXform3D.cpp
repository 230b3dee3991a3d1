// Points with heights: each one is transformed at its own height or, if that is missing, at that of the ground.
#include <cmath>
#include <vector>
#include "raster/BasicRasterHelpers.h"
#include "raster/BasicXform.h"

inline namespace tessarin {

// The comparison with itself holds only for NaN, so NaN and the marker -9999 both count as
// missing; a height such as -9998.5 does not.
static bool isMissing(double z) { return z == -9999.0 || z != z; }

// Created at the first use and then kept. After a failed creation the pointer is still empty, so
// the next call tries again.
bool BasicXform::hasTransformer3D() {
    if (!transformer3D) HxCreateInstance(CLSID_Xform3D, transformer3D);
    return bool(transformer3D);
}

HRESULT BasicXform::Transform3D(norvTransformDirection direction, int32_t count, WKSPointZ* points) {
    if (!points || count < 1) return S_FALSE;
    // The loop below looks up the ground at x and y, which works only where they are map
    // coordinates; forward, they are image coordinates.
    if (direction == norvTransformForward) return hasTransformer3D() ? transformer3D->Transform(this, 0, count, points) : E_FAIL;

    const double initialZ = constantZ;
    // Both members are overwritten for each point. The helper puts them back on every way out,
    // including the early return after a failure.
    const BasicXformHelper restore(&applyDEM, &constantZ);
    for (WKSPointZ* pointZ = points; pointZ != points + count; ++pointZ) {
        constantZ = pointZ->z;
        if (isMissing(pointZ->z)) {
            // An earlier point has switched the model off, so it is switched on again for this
            // lookup. Without a model, GetZ sees the missing height in constantZ and reports
            // S_FALSE, which leads to initialZ.
            applyDEM = VARIANT_TRUE;
            double z = initialZ;
            constantZ = GetZ(pointZ->x, pointZ->y, &z) == S_OK && !isMissing(z) ? z : initialZ;
        }
        // Transform has to use the height now in constantZ instead of looking up another one.
        applyDEM = VARIANT_FALSE;
        WKSPoint position{pointZ->x, pointZ->y};
        // After a failure the points before this one are already converted, while this one and
        // those behind it keep their values.
        RETURN_IF_FAILED(Transform(direction, 1, &position));
        *pointZ = {position.x, position.y, constantZ};
    }
    return S_OK;
}

HRESULT BasicXform::Transform3DPoints(norvTransformDirection direction, IPointCollection* points) {
    const auto heights = query<IPointCollectionZ>(points);
    int32_t count = 0;
    if (!heights || FAILED(points->get_PointCount(&count)) || count < 1) return S_FALSE;
    return guarded([&]() -> HRESULT {
        std::vector<WKSPointZ> pointsZ(count);
        RETURN_IF_FAILED(heights->QueryPointsZ(0, count, pointsZ.data()));
        // The work is done on a copy, so a failure here leaves the collection and its spatial
        // reference as they were.
        RETURN_IF_FAILED(Transform3D(direction, count, pointsZ.data()));
        if (const auto geometry = query<IGeometry>(points)) geometry->putref_SpatialReference(referenceAfter(direction).get());
        return heights->SetPointsZ(count, pointsZ.data());
    });
}

HRESULT BasicXform::Transform3D(IGeodataXform* xform, norvTransformDirection direction, int32_t count, WKSPointZ* points) {
    if (const auto xform2 = query<IGeodataXform2>(xform)) {
        xform2->Transform3D(direction, count, points);
        return S_OK;
    }
    // The plain interface knows no heights: only x and y move, and z stays as it is.
    for (int32_t i = 0; xform && i < count; ++i) {
        WKSPoint position{points[i].x, points[i].y};
        xform->Transform(direction, 1, &position);
        points[i].x = position.x;
        points[i].y = position.y;
    }
    return S_OK;
}

HRESULT BasicXform::ImageToMap(int32_t count, WKSPointZ* points) {
    if (!points || count < 1) return S_FALSE;
    if (!hasTransformer3D()) return E_FAIL;
    for (WKSPointZ* pointZ = points; pointZ != points + count; ++pointZ) {
        // Inside the loop, so that a point without a height finds the original settings again
        // after one that had its own.
        const BasicXformHelper restore(&applyDEM, &constantZ);
        if (!isMissing(pointZ->z)) {
            applyDEM = VARIANT_FALSE;
            constantZ = pointZ->z;
        }
        pointZ->z = 0.0;
        // One point per call, so that a failure marks this point alone and the others are still
        // transformed.
        if (FAILED(transformer3D->Transform(this, 0, 1, pointZ))) *pointZ = {NAN, NAN, NAN};  // cannot be transformed
    }
    return S_OK;
}

HRESULT BasicXform::MapToImage(int32_t count, WKSPointZ* points) { return Transform3D(norvTransformReverse, count, points); }

}
