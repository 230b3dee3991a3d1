/*
 * Offers three small COM services and registers a class for each: projecting an array of points in
 * place, projecting a copy of a whole shape so that its edges follow their curves, and recognising
 * coordinates that are undefined or out of range. Only the shape projector keeps state between
 * calls: Define() has to supply the target before Project() can succeed.
 */
#include <cmath>
#include "com/factory.h"
#include "objects/geometry/Shape.h"

inline namespace tessarin {

namespace {

class PointProjector final : public ComObject<PointProjector, IPointProjector> {
public:
    HRESULT Project(int32_t count, WKSPoint* points, ISpatialReference* from, ISpatialReference* to, int32_t* projected,
                    norvTransformDirection, ITransformation* transformation, int32_t, VARIANT_BOOL) override {
        if (count < 0) return E_INVALIDARG;
        if (count > 0 && !points) return E_POINTER;
        return guarded([&]() -> HRESULT {
            Projection projection;
            RETURN_IF_FAILED(Projection::find(from, to, transformation, false, projection));
            // Overwrites the caller's array. validCount can be smaller than count without making
            // the call fail.
            const int32_t validCount = projection.project(count, points);
            if (projected) *projected = validCount;
            return S_OK;
        });
    }
};

class ShapePreservingProjector final : public ComObject<ShapePreservingProjector, IShapePreservingProjector> {
public:
    HRESULT Define(ISpatialReference* newFrom, ISpatialReference* newTo) override {
        // Only the target is required. With a null source, a shape is projected from the reference
        // it already has.
        if (!newTo) return E_INVALIDARG;
        from = newFrom;
        to = newTo;
        return S_OK;
    }
    HRESULT Project(IGeometry* geometry, ITransformation* transformation, IGeometry** result) override {
        RETURN_IF_FAILED(answer(nullptr, result));
        if (!geometry) return E_INVALIDARG;
        if (!to) return E_PENDING;
        ComPtr<IGeometry> shape;
        // Works on a copy, so the caller's shape keeps its coordinates and reference.
        RETURN_IF_FAILED(CloneAs(geometry, &shape));
        if (const auto box = query<IEnvelope>(shape)) {  // its edges become curves: converts it to a polygon
            ComPtr<IRectangleShape> polygon;
            RETURN_IF_FAILED(HxCreateInstance(CLSID_Polygon, polygon));
            RETURN_IF_FAILED(polygon->SetRectangle(box.get()));
            shape = query<IGeometry>(polygon);
        }
        // Relabels the copy without moving it. This must come before projecting, which starts from
        // the shape's own reference.
        if (from) RETURN_IF_FAILED(shape->putref_SpatialReference(from.get()));
        const auto dense = query<IDatumProjection2>(shape);
        RETURN_IF_FAILED(
            dense ? dense->ProjectFlaggedWith(to.get(), norvTransformForward, transformation, VARIANT_FALSE, 0, 0, norvProjectDensified)
                  : shape->Project(to.get()));
        return shape.copyTo(result);
    }

private:
    ComPtr<ISpatialReference> from, to;
};

class PlaceholderTest final : public ComObject<PlaceholderTest, IPlaceholderTest> {
public:
    HRESULT Test(double x, double y, VARIANT_BOOL* placeholder) override {
        constexpr double farthest = 1e15;
        // Negating the whole test also catches NaN, for which the comparison is false. 1e15 itself
        // still passes as real; 1.1e15 doesn't.
        const bool isPlaceholder = !(std::abs(x) <= farthest && std::abs(y) <= farthest);
        if (placeholder) *placeholder = asVariantBool(isPlaceholder);
        return isPlaceholder ? S_OK : S_FALSE;
    }
};

const RegisterClass<PointProjector> projectorRegistration{CLSID_PointProjector, L"PointProjector"};
const RegisterClass<ShapePreservingProjector> preservingRegistration{CLSID_ShapePreservingProjector, L"ShapePreservingProjector"};
const RegisterClass<PlaceholderTest> testRegistration{CLSID_PlaceholderTest, L"PlaceholderTest"};

}

}
