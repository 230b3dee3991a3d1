#pragma once
#include "objects/geometry/geometry.h"
#include "objects/property/ValueObject.h"
#include "objects/spatialref/Projection.h"
#include "objects/streams/streams.h"

inline namespace tessarin {

// Two coordinates are equal if they are the same number or both NaN.
inline bool sameNumber(double a, double b) { return a == b || (a != a && b != b); }

// How edges are densified while a shape is projected.
struct Densification {
    bool edges = false;           // adds points so that edges follow their projected curve
    double maximumSegment = 0;    // in units of the source; 0: not limited
    double maximumDeviation = 0;  // in units of the target; 0: a ten-thousandth of the diagonal of each part
    bool simplify = false;        // makes polygons simple
};

// Common base of all shapes: the spatial reference, Z-awareness, projecting, and the common part of the stored form.
// Self supplies
//     apply(const Projection&, const Densification&)   projects in place: shapes that cannot be projected become empty, single points NaN
//     sameShape(const Self&)                            compares coordinates exactly
//     writeShape(IStream*), readShape(IStream*)         everything except the reference and Z-awareness
//     dropHeights(), allHeightsDefined()
// and the identifier of its class as `classId`.
template <class Self, class Kind, class... Others>
class Shape : public PersistentObject<Self, Kind, IZAwareGeometry, IDatumProjection2, Others...> {
public:
    HRESULT get_SpatialReference(ISpatialReference** out) override { return reference.copyTo(out); }
    HRESULT putref_SpatialReference(ISpatialReference* newReference) override {
        this->self().setReference(newReference);
        return S_OK;
    }
    HRESULT Project(ISpatialReference* target) override { return projectTo(target, nullptr, 0, 0, 0); }
    HRESULT ProjectWith(ISpatialReference* target, norvTransformDirection, ITransformation* transformation, VARIANT_BOOL,
                        double maximumSegment, double maximumDeviation) override {
        return projectTo(target, transformation, maximumSegment, maximumDeviation, 0);
    }
    HRESULT ProjectFlagged(ISpatialReference* target, int32_t flags) override { return projectTo(target, nullptr, 0, 0, flags); }
    HRESULT ProjectFlaggedWith(ISpatialReference* target, norvTransformDirection, ITransformation* transformation, VARIANT_BOOL,
                               double maximumSegment, double maximumDeviation, int32_t flags) override {
        return projectTo(target, transformation, maximumSegment, maximumDeviation, flags);
    }

    HRESULT get_ZAware(VARIANT_BOOL* aware) override { return answer(zAware, aware); }
    HRESULT put_ZAware(VARIANT_BOOL aware) override {
        if (!aware) this->self().dropHeights();
        zAware = aware != 0;
        return S_OK;
    }
    HRESULT get_ZSimple(VARIANT_BOOL* simple) override { return answer(this->self().allHeightsDefined(), simple); }
    HRESULT DropZs() override {
        this->self().dropHeights();
        return S_OK;
    }

    bool equals(const Self& other) const {
        return static_cast<const Self*>(this)->sameShape(other) && equalReferences(reference.get(), other.reference.get());
    }

    // Record: version 1, Z-awareness, the data of the shape itself, the reference.
    HRESULT save(IStream* stream) const {
        RETURN_IF_FAILED(HxStreamWrite(stream, uint8_t(1)));
        RETURN_IF_FAILED(HxStreamWrite(stream, uint8_t(zAware)));
        RETURN_IF_FAILED(static_cast<const Self*>(this)->writeShape(stream));
        return SaveObject(reference.get(), stream, 0);
    }
    HRESULT load(IStream* stream) {
        uint8_t version = 0, isZAware = 0;
        RETURN_IF_FAILED(HxStreamRead(stream, version));
        if (version != 1) return E_FAIL;
        RETURN_IF_FAILED(HxStreamRead(stream, isZAware));
        zAware = isZAware != 0;
        RETURN_IF_FAILED(this->self().readShape(stream));
        ComPtr<ISpatialReference> newReference;
        RETURN_IF_FAILED(LoadObject(stream, newReference));
        this->self().setReference(newReference.get());
        return S_OK;
    }

protected:
    void setReference(ISpatialReference* newReference) { reference = newReference; }

    ComPtr<ISpatialReference> reference;
    bool zAware = false;

private:
    HRESULT projectTo(ISpatialReference* target, ITransformation* transformation, double maximumSegment, double maximumDeviation,
                      int32_t flags) {
        return guarded([&]() -> HRESULT {
            Projection projection;
            RETURN_IF_FAILED(Projection::find(reference.get(), target, transformation, flags & norvProjectVertical, projection));
            if (!projection.isIdentity()) {
                const bool densified = (flags & norvProjectDensified) == norvProjectDensified;
                this->self().apply(projection,
                                   {densified || maximumSegment > 0 || maximumDeviation > 0, maximumSegment, maximumDeviation, densified});
            }
            if (target) this->self().setReference(target);
            return S_OK;
        });
    }
};

}
