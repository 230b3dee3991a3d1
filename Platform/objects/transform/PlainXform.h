/*
 * Turns one in-place Transform method into the other ways of transforming points, cell sizes and
 * extents, and adds the name, spatial reference and storage that such transforms share.
 * PlaneTransformation routes its calls to Transform, directly or through the callable from
 * pointTransform; PlainXform builds on it and calls Self statically for the parameters. A stored
 * object consists of a version byte, the name, the reference and then whatever Self writes, so
 * load must read in the order of save.
 */
#pragma once
#include "com/factory.h"
#include "objects/property/ValueObject.h"
#include "objects/spatialref/PointsOnly.h"
#include "objects/spatialref/Projection.h"
#include "objects/spatialref/spatialref.h"
#include "objects/transform/transform.h"

inline namespace tessarin {

inline ComPtr<ISpatialReference> newUnknownReference() {
    ComPtr<ISpatialReference> reference;
    HxCreateInstance(CLSID_UnknownCoordinateSystem, reference);
    return reference;
}

// Implements Transform3DPoints with Transform3D. reference: that of the transformed points.
HRESULT transform3DPoints(IGeodataXform2* xform, norvTransformDirection direction, IPointCollection* points, ISpatialReference* reference);

// Implements ITransformation with the Transform method of Base.
template <class Base> class PlaneTransformation : public PointsOnly<Base> {
public:
    HRESULT TransformPointsFF(norvTransformDirection direction, int32_t count, double* in, double* out) override {
        if (count <= 0) return S_OK;
        if (!in || !out) return E_POINTER;
        // Transform works in place, so the input is copied to the output first; when both are the
        // same array, the copy is skipped.
        if (in != out) std::copy_n(in, 2 * size_t(count), out);
        // The cast requires WKSPoint to be laid out as two consecutive doubles.
        return this->Transform(direction, count, reinterpret_cast<WKSPoint*>(out));
    }

protected:
    // The callable keeps a bare pointer to this object, so it must not outlive the object.
    PointTransform pointTransform(norvTransformDirection direction) {
        return [this, direction](int32_t count, WKSPoint* points) { return this->Transform(direction, count, points); };
    }
};

// Base of transforms that are not sensor models. Self supplies Transform, get_IsIdentity, sameParameters, saveParameters and
// loadParameters.
template <class Self, class Kind, class... Others>
class PlainXform : public PlaneTransformation<PersistentObject<Self, Kind, IGeodataXformInfo, ITransformation, Others...>> {
public:
    // Transforms start with an unknown reference, which stays until putref_SpatialReference, load
    // or the derived class replaces it.
    PlainXform() : reference(newUnknownReference()) {}

    HRESULT get_SpatialReference(ISpatialReference** out) override { return reference.copyTo(out); }
    HRESULT putref_SpatialReference(ISpatialReference* newReference) override {
        reference = newReference;
        return S_OK;
    }
    HRESULT get_Domains(IGeometryCollection** domains) override { return answer(nullptr, domains); }
    HRESULT TransformCellsize(norvTransformDirection direction, double* width, double* height, IEnvelope* extent) override {
        return transformCellsize(this->pointTransform(direction), extent, width, height);
    }
    HRESULT TransformExtent(norvTransformDirection direction, IEnvelope* extent) override {
        return transformCorners(this->pointTransform(direction), extent, this->self().referenceOf(direction).get());
    }
    HRESULT TransformPoints(norvTransformDirection direction, IPointCollection* points) override {
        return transformPoints(this->pointTransform(direction), points, this->self().referenceOf(direction).get());
    }

    HRESULT get_Name(BSTR* out) override {
        if (!out) return E_POINTER;
        *out = nullptr;
        return guarded([&] { *out = name.ToBSTR(); });
    }
    HRESULT put_Name(BSTR newName) override {
        return guarded([&] { name = newName; });
    }

    // The reference of transformed points.
    ComPtr<ISpatialReference> referenceOf(norvTransformDirection direction) const {
        // Only the forward direction leads into the stored reference; reverse results get a fresh
        // unknown one on each call.
        return direction == norvTransformForward ? reference : newUnknownReference();
    }

    // The name does not take part in the comparison.
    bool equals(const Self& other) const {
        return static_cast<const Self*>(this)->sameParameters(other) && equalReferences(reference.get(), other.reference.get());
    }
    HRESULT save(IStream* stream) const {
        RETURN_IF_FAILED(HxStreamWrite(stream, uint8_t(1)));
        RETURN_IF_FAILED(HxStreamWrite(stream, name));
        RETURN_IF_FAILED(SaveObject(reference.get(), stream, 0));
        return static_cast<const Self*>(this)->saveParameters(stream);
    }
    HRESULT load(IStream* stream) {
        uint8_t version = 0;
        RETURN_IF_FAILED(HxStreamRead(stream, version));
        // Another version is refused before anything else is read, so the members are still
        // unchanged at this point.
        if (version != 1) return E_FAIL;
        RETURN_IF_FAILED(HxStreamRead(stream, name));
        RETURN_IF_FAILED(LoadObject(stream, reference));
        return this->self().loadParameters(stream);
    }

protected:
    ComPtr<ISpatialReference> reference;
    String name;
};

}
