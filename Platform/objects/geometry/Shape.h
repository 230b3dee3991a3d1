#pragma once
#include <cstring>
#include <new>
#include "com/errorInfo.h"
#include "com/stream.h"
#include "objects/base/base.h"
#include "objects/geometry/geometry.h"
#include "objects/spatialref/Projection.h"
#include "objects/streams/streams.h"

// Runs the body of an interface method and turns what it throws into a status.
template <class Body> HRESULT statusOf(Body&& body) {
    try { return body(); }
    catch (const std::bad_alloc&) { return E_OUTOFMEMORY; }
    catch (const ComError& error) { return error.Error(); }
    catch (const std::exception&) { return E_FAIL; }
}

inline VARIANT_BOOL asVariantBool(bool value) { return value ? VARIANT_TRUE : VARIANT_FALSE; }

// Two coordinates are equal when they are the same number or both undefined.
inline bool sameNumber(double a, double b) { return a == b || (a != a && b != b); }

// How far edges are split while a shape is projected.
struct Densification {
    bool edges = false;            // edges follow their true course
    double maximumSegment = 0;     // in units of the source; 0: not limited
    double maximumDeviation = 0;   // in units of the target; 0: not tested
};

// What all shapes have in common: the reference, the mark for heights, projecting, cloning, and the frame of their stored form.
// Self supplies
//     moveBy(const Projection&, const Densification&)   its coordinates, in place; lost ones become NaN, a lost shape empty
//     sameShape(const Self&)                            coordinates, exactly
//     writeShape(IStream*), readShape(IStream*)         everything but reference and mark
//     hasHeights(), dropHeights(), allHeightsDefined()
// and the identifier of its class as `clsid`.
template <class Self, class Kind, class... Others>
class Shape : public Implements<Kind, IZAwareGeometry, IDatumProjection2, IClone, IPersistStream, Others...> {
public:
    HRESULT get_SpatialReference(ISpatialReference** out) override { return reference.copyTo(out); }
    HRESULT putref_SpatialReference(ISpatialReference* newReference) override {
        self().label(newReference);
        return S_OK;
    }
    HRESULT Project(ISpatialReference* target) override { return projectTo(target, nullptr, {}, 0); }
    HRESULT ProjectWith(ISpatialReference* target, norvTransformDirection, ITransformation* transformation, VARIANT_BOOL, double maximumSegment,
                        double maximumDeviation) override {
        return projectTo(target, transformation, {maximumSegment > 0 || maximumDeviation > 0, maximumSegment, maximumDeviation}, 0);
    }
    HRESULT ProjectFlagged(ISpatialReference* target, int32_t flags) override { return projectTo(target, nullptr, {}, flags); }
    HRESULT ProjectFlaggedWith(ISpatialReference* target, norvTransformDirection, ITransformation* transformation, VARIANT_BOOL,
                               double maximumSegment, double maximumDeviation, int32_t flags) override {
        return projectTo(target, transformation, {maximumSegment > 0 || maximumDeviation > 0, maximumSegment, maximumDeviation}, flags);
    }

    HRESULT get_ZAware(VARIANT_BOOL* aware) override {
        if (!aware) return E_POINTER;
        *aware = asVariantBool(zAware);
        return S_OK;
    }
    HRESULT put_ZAware(VARIANT_BOOL aware) override {
        if (!aware) self().dropHeights();
        zAware = aware != 0;
        return S_OK;
    }
    HRESULT get_ZSimple(VARIANT_BOOL* simple) override {
        if (!simple) return E_POINTER;
        *simple = asVariantBool(self().allHeightsDefined());
        return S_OK;
    }
    HRESULT DropZs() override {
        self().dropHeights();
        return S_OK;
    }

    HRESULT Clone(IClone** copy) override {
        if (!copy) return E_POINTER;
        *copy = nullptr;
        return statusOf([&] { *copy = makeObject<Self>(self()).detach(); return S_OK; });
    }
    HRESULT Assign(IClone* source) override {
        const auto* other = dynamic_cast<const Self*>(source);
        if (!other) return E_INVALIDARG;
        return statusOf([&] { self() = Self(*other); return S_OK; });
    }
    HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override {
        if (!equal) return E_POINTER;
        auto* same = dynamic_cast<Self*>(other);
        *equal = asVariantBool(same && (same == this || (self().sameShape(*same) && equalReferences(reference.get(), same->reference.get()))));
        return S_OK;
    }
    HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) override {
        if (!identical) return E_POINTER;
        *identical = asVariantBool(sameObject<IClone, IClone>(this, other));
        return S_OK;
    }

    HRESULT GetClassID(GUID* out) override {
        if (!out) return E_POINTER;
        *out = Self::clsid;
        return S_OK;
    }
    HRESULT IsDirty() override { return S_OK; }
    HRESULT GetSizeMax(ULARGE_INTEGER*) override { return E_NOTIMPL; }
    // Record: version 1, the mark for heights, the shape's own part, the reference.
    HRESULT Save(IStream* stream, BOOL clearDirty) override {
        if (!stream) return E_INVALIDARG;
        RETURN_IF_FAILED(HxStreamWrite(stream, recordVersion));
        RETURN_IF_FAILED(HxStreamWrite(stream, uint8_t(zAware)));
        RETURN_IF_FAILED(self().writeShape(stream));
        return SaveObject(reference.get(), stream, clearDirty);
    }
    HRESULT Load(IStream* stream) override {
        if (!stream) return E_INVALIDARG;
        return statusOf([&]() -> HRESULT {
            Self loaded;
            uint8_t version = 0, aware = 0;
            RETURN_IF_FAILED(HxStreamRead(stream, version));
            if (version != recordVersion) return E_FAIL;
            RETURN_IF_FAILED(HxStreamRead(stream, aware));
            loaded.zAware = aware != 0;
            RETURN_IF_FAILED(loaded.readShape(stream));
            ComPtr<ISpatialReference> loadedReference;
            RETURN_IF_FAILED(LoadObject(stream, loadedReference));
            loaded.label(loadedReference.get());
            self() = std::move(loaded);
            return S_OK;
        });
    }

protected:
    void label(ISpatialReference* newReference) { reference = newReference; }

    ComPtr<ISpatialReference> reference;
    bool zAware = false;

private:
    static constexpr uint8_t recordVersion = 1;

    Self& self() { return static_cast<Self&>(*this); }

    HRESULT projectTo(ISpatialReference* target, ITransformation* transformation, Densification densification, int32_t flags) {
        return statusOf([&]() -> HRESULT {
            Projection projection;
            RETURN_IF_FAILED(Projection::find(reference.get(), target, transformation, flags & norvProjectVertical, projection));
            if (!projection.movesNothing()) {
                densification.edges |= (flags & norvProjectDensified) == norvProjectDensified;
                self().moveBy(projection, densification);
            }
            if (target) self().label(target);
            return S_OK;
        });
    }
};
