// Points with heights: each one is transformed at its own height or, if that is missing, at that of the ground.
#include <cmath>
#include <vector>
#include "raster/BasicRasterHelpers.h"
#include "raster/BasicXform.h"

inline namespace tessarin {

static bool isMissing(double z) { return z == -9999.0 || z != z; }

bool BasicXform::hasTransformer3D() {
    if (!transformer3D) HxCreateInstance(CLSID_Xform3D, transformer3D);
    return bool(transformer3D);
}

HRESULT BasicXform::Transform3D(norvTransformDirection direction, int32_t count, WKSPointZ* points) {
    if (!points || count < 1) return S_FALSE;
    if (direction == norvTransformForward) return hasTransformer3D() ? transformer3D->Transform(this, 0, count, points) : E_FAIL;

    const double ownZ = constantZ;
    const BasicXformHelper restore(&applyDEM, &constantZ);
    for (WKSPointZ* place = points; place != points + count; ++place) {
        constantZ = place->z;
        if (isMissing(place->z)) {
            applyDEM = VARIANT_TRUE;
            double z = ownZ;
            constantZ = GetZ(place->x, place->y, &z) == S_OK && !isMissing(z) ? z : ownZ;
        }
        applyDEM = VARIANT_FALSE;
        WKSPoint moved{place->x, place->y};
        RETURN_IF_FAILED(Transform(direction, 1, &moved));
        *place = {moved.x, moved.y, constantZ};
    }
    return S_OK;
}

HRESULT BasicXform::Transform3DPoints(norvTransformDirection direction, IPointCollection* points) {
    const auto heights = query<IPointCollectionZ>(points);
    int32_t count = 0;
    if (!heights || FAILED(points->get_PointCount(&count)) || count < 1) return S_FALSE;
    return guarded([&]() -> HRESULT {
        std::vector<WKSPointZ> moved(count);
        RETURN_IF_FAILED(heights->QueryPointsZ(0, count, moved.data()));
        RETURN_IF_FAILED(Transform3D(direction, count, moved.data()));
        if (const auto geometry = query<IGeometry>(points)) geometry->putref_SpatialReference(referenceAfter(direction).get());
        return heights->SetPointsZ(count, moved.data());
    });
}

HRESULT BasicXform::Transform3D(IGeodataXform* xform, norvTransformDirection direction, int32_t count, WKSPointZ* points) {
    if (const auto withHeights = query<IGeodataXform2>(xform)) {
        withHeights->Transform3D(direction, count, points);
        return S_OK;
    }
    for (int32_t i = 0; xform && i < count; ++i) {
        WKSPoint moved{points[i].x, points[i].y};
        xform->Transform(direction, 1, &moved);
        points[i].x = moved.x;
        points[i].y = moved.y;
    }
    return S_OK;
}

HRESULT BasicXform::ImageToMap(int32_t count, WKSPointZ* points) {
    if (!points || count < 1) return S_FALSE;
    if (!hasTransformer3D()) return E_FAIL;
    for (WKSPointZ* place = points; place != points + count; ++place) {
        const BasicXformHelper restore(&applyDEM, &constantZ);
        if (!isMissing(place->z)) {
            applyDEM = VARIANT_FALSE;
            constantZ = place->z;
        }
        place->z = 0.0;
        if (FAILED(transformer3D->Transform(this, 0, 1, place))) *place = {NAN, NAN, NAN};  // cannot be transformed
    }
    return S_OK;
}

HRESULT BasicXform::MapToImage(int32_t count, WKSPointZ* points) { return Transform3D(norvTransformReverse, count, points); }

}
