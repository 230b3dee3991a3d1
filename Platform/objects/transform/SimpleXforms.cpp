/*
 * Changes points and extents in three ways: not at all, by projecting between two spatial
 * references, or by passing them to a plane transformation that the object holds. The classes
 * build on PlainXform and add the state of their own, which sameParameters, saveParameters and
 * loadParameters handle. The projecting class stores no projection: it looks one up in each call
 * that needs it, from the references and datum transformations set at that time, so a setter takes
 * effect with the next call.
 */
#include "objects/geometry/geometry.h"
#include "objects/spatialref/environment.h"
#include "objects/transform/PlainXform.h"

inline namespace tessarin {

namespace {

class IdentityXform final : public PlainXform<IdentityXform, IGeodataXform, IIdentityXform> {
public:
    static constexpr GUID classId = CLSID_IdentityXform;
    HRESULT get_IsIdentity(VARIANT_BOOL* identity) override { return answer(VARIANT_TRUE, identity); }
    // The points aren't looked at, so even a null pointer is accepted here.
    HRESULT Transform(norvTransformDirection, int32_t, WKSPoint*) override { return S_OK; }
    bool sameParameters(const IdentityXform&) const { return true; }
    // There is no state, so nothing is written; loadParameters must then read nothing, or it would
    // consume data that follows in the stream.
    HRESULT saveParameters(IStream*) const { return S_OK; }
    HRESULT loadParameters(IStream*) { return S_OK; }
};

// Projects from the native reference into its own.
class ProjectionXform final
    : public PlainXform<ProjectionXform, IGeodataXform, IProjectionXform, IProjectionXformSettings, ITransformationHolder> {
public:
    static constexpr GUID classId = CLSID_ProjectionXform;

    HRESULT get_IsIdentity(VARIANT_BOOL* identity) override {
        Projection projection;
        // A failed lookup isn't reported as an error: without a projection the answer is simply
        // that this is no identity.
        const bool found = find(norvTransformForward, projection) >= 0;
        return answer(found && projection.isIdentity(), identity);
    }
    HRESULT Transform(norvTransformDirection direction, int32_t count, WKSPoint* points) override {
        if (count <= 0) return S_OK;
        if (!points) return E_POINTER;
        return guarded([&]() -> HRESULT {
            Projection projection;
            RETURN_IF_FAILED(find(direction, projection));
            if (projection.isIdentity()) return S_OK;
            // A single point is handled on the stack, which saves the allocation of a vector.
            if (count == 1) {
                WKSPoint point = *points;
                if (projection.project(1, &point) == 0) return E_FAIL;
                *points = point;
                return S_OK;
            }
            // The projection works on a copy, so that the caller's points stay unchanged if it
            // fails.
            std::vector<WKSPoint> copy(points, points + count);
            if (projection.project(count, copy.data()) == 0) return E_FAIL;
            std::copy(copy.begin(), copy.end(), points);
            return S_OK;
        });
    }
    HRESULT TransformExtent(norvTransformDirection direction, IEnvelope* extent) override {
        if (!extent) return S_OK;
        return guarded([&]() -> HRESULT {
            Projection projection;
            RETURN_IF_FAILED(find(direction, projection));
            WKSEnvelope box;
            RETURN_IF_FAILED(extent->QueryWKSEnvelope(&box));
            // An empty box has no corners to project, and an identity would not change them. In
            // both cases the extent still gets its new reference below.
            if (!projection.isIdentity() && !box.IsEmpty()) {
                if (!projection.projectBox(box)) return E_FAIL;
                RETURN_IF_FAILED(extent->PutCoords(box.xmin, box.ymin, box.xmax, box.ymax));
            }
            // The extent is now in the system that the direction leads to: the target for forward,
            // the native reference for reverse.
            return extent->putref_SpatialReference(referenceOf(direction).get());
        });
    }
    ComPtr<ISpatialReference> referenceOf(norvTransformDirection direction) const {
        return direction == norvTransformForward ? reference : nativeReference;
    }

    HRESULT put_Relabelled(VARIANT_BOOL) override { return S_OK; }  // the native reference doesn't depend on the target
    HRESULT get_NativeSpatialReference(ISpatialReference** out) override { return nativeReference.copyTo(out); }
    HRESULT putref_NativeSpatialReference(ISpatialReference* newReference) override {
        nativeReference = newReference;
        return S_OK;
    }
    HRESULT putref_Transformations(IGeoTransformationOperationSet* set, int32_t) override {
        transformations = set;
        return S_OK;
    }
    HRESULT get_Transformations(IGeoTransformationOperationSet** set) override { return transformations.copyTo(set); }

    // The native reference is what this class compares, saves and loads. The set of datum
    // transformations takes no part in these three methods, so loading leaves the set of this
    // object as it is.
    bool sameParameters(const ProjectionXform& other) const { return equalReferences(nativeReference.get(), other.nativeReference.get()); }
    HRESULT saveParameters(IStream* stream) const { return SaveObject(nativeReference.get(), stream, 0); }
    HRESULT loadParameters(IStream* stream) { return LoadObject(stream, nativeReference); }

private:
    // A geographic system is returned as it is, and a projected one yields the geographic system
    // it is based on. For other systems the result is null, and find then does without a datum
    // shift.
    static ComPtr<IGeographicCoordinateSystem> geographicOf(const ComPtr<ISpatialReference>& system) {
        if (auto geographic = query<IGeographicCoordinateSystem>(system)) return geographic;
        ComPtr<IGeographicCoordinateSystem> baseSystem;
        if (const auto projected = query<IProjectedCoordinateSystem>(system)) projected->get_GeographicCoordinateSystem(&baseSystem);
        return baseSystem;
    }
    HRESULT find(norvTransformDirection direction, Projection& projection) const {
        ComPtr<IGeoTransformation> shift;
        if (transformations) {
            // The set is asked for the shift from native to target whatever the direction is.
            // These two names hide nothing yet: the pair declared further down holds the full
            // systems and is swapped for the reverse direction.
            const auto from = geographicOf(nativeReference), to = geographicOf(reference);
            norvTransformDirection unusedDirection{};  // Projection determines it itself
            // A failure of the set fails the whole lookup, rather than continuing without a shift.
            if (from && to) RETURN_IF_FAILED(transformations->Get(from.get(), to.get(), &unusedDirection, &shift));
        }
        // Both branches name members, so these are references to the members and no reference
        // count changes.
        const auto &from = direction == norvTransformForward ? nativeReference : reference,
                   &to = direction == norvTransformForward ? reference : nativeReference;
        return Projection::find(from.get(), to.get(), shift.get(), false, projection);
    }

    // A new object has an unknown native reference rather than null, until one is set or loaded.
    ComPtr<ISpatialReference> nativeReference = newUnknownReference();
    ComPtr<IGeoTransformationOperationSet> transformations;
};

// Applies a plane transformation; without one, points are unchanged.
class TransformationXform final : public PlainXform<TransformationXform, IGeodataXform, ITransformationXform> {
public:
    static constexpr GUID classId = CLSID_TransformationXform;
    TransformationXform() = default;
    // The inner transformation is cloned, since copying the pointer would let a change made
    // through one object affect the other.
    TransformationXform(const TransformationXform& other) : PlainXform(other), transformation(cloneOf(other.transformation)) {}
    TransformationXform& operator=(const TransformationXform& other) {
        // The base part holds state too and has to be assigned explicitly, as this operator is
        // written by hand.
        PlainXform::operator=(other);
        transformation = cloneOf(other.transformation);
        return *this;
    }

    HRESULT get_IsIdentity(VARIANT_BOOL* identity) override {
        // A held object that is itself a geodata transform can answer the question. Other
        // transformations count as not being the identity, whatever their parameters are; only a
        // missing one does.
        if (const auto inner = query<IGeodataXform>(transformation)) return inner->get_IsIdentity(identity);
        return answer(!transformation, identity);
    }
    HRESULT Transform(norvTransformDirection direction, int32_t count, WKSPoint* points) override {
        if (count <= 0 || !transformation) return S_OK;
        // The points are passed as a plain run of doubles, x and y in turn, beginning at the first
        // x. Input and output are the same memory, so the points are replaced in place.
        return points ? transformation->TransformPointsFF(direction, count, &points->x, &points->x) : E_POINTER;
    }
    // The object is shared with the caller, not cloned: later changes to it affect this transform
    // as well. Null removes the transformation.
    HRESULT putref_Transformation(ITransformation* newTransformation) override {
        transformation = newTransformation;
        return S_OK;
    }
    HRESULT get_Transformation(ITransformation** out) override { return transformation.copyTo(out); }

    bool sameParameters(const TransformationXform& other) const { return sameField(transformation, other.transformation); }
    HRESULT saveParameters(IStream* stream) const { return SaveObject(transformation.get(), stream, 0); }
    HRESULT loadParameters(IStream* stream) { return LoadObject(stream, transformation); }

private:
    ComPtr<ITransformation> transformation;
};

const RegisterClass<IdentityXform> identityRegistration{CLSID_IdentityXform, L"IdentityXform"};
const RegisterClass<ProjectionXform> projectionRegistration{CLSID_ProjectionXform, L"ProjectionXform"};
const RegisterClass<TransformationXform> transformationRegistration{CLSID_TransformationXform, L"TransformationXform"};

}

}
