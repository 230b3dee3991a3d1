/*
 * Implements the general part of a sensor model on top of one method, Transform, which a derived
 * class supplies for arrays of 2-D points. Cell sizes, extents and point collections are converted
 * by wrapping Transform in a callback and passing it to shared helper functions. Results are
 * labelled with the spatial reference of the side they end up on. Replacing the spatial reference
 * or the elevation model first calls Finish, because prepared heights depend on both. The other
 * setters just store a value, and operations that a general model cannot offer return E_NOTIMPL.
 */
#include "raster/BasicXform.h"

#include <cstring>

inline namespace tessarin {

// Both sides start with an unknown coordinate system, so results can be labelled before a real one
// is set.
BasicXform::BasicXform() {
    HxCreateInstance(CLSID_UnknownCoordinateSystem, spatialReference);
    HxCreateInstance(CLSID_UnknownCoordinateSystem, imageSpatialReference);
    HxCreateInstance(CLSID_Point, point);
}

// This object owns the geoid transformation, which is one reason why the class cannot be copied.
BasicXform::~BasicXform() { rq_verttran_del(geoidTransformation); }

// The callback holds a plain pointer to this object and must not outlive it. It is used only
// during the call it is passed to.
PointTransform BasicXform::pointTransform(norvTransformDirection direction) {
    return [this, direction](int32_t count, WKSPoint* points) { return Transform(direction, count, points); };
}

// Chooses the reference of the result: map space after a forward transform, image space after any
// other. The map reference is fetched through the virtual getter, so a derived class that
// overrides it is respected.
ComPtr<ISpatialReference> BasicXform::referenceAfter(norvTransformDirection direction) {
    if (direction != norvTransformForward) return imageSpatialReference;
    ComPtr<ISpatialReference> reference;
    get_SpatialReference(&reference);
    return reference;
}

// IGeodataXform

HRESULT BasicXform::get_SpatialReference(ISpatialReference** reference) { return answer(spatialReference, reference); }

HRESULT BasicXform::putref_SpatialReference(ISpatialReference* reference) {
    // Runs while the old reference is still in place. Setting the same object again keeps the
    // prepared data.
    if (reference != spatialReference.get()) Finish();
    spatialReference = reference;
    return S_OK;
}

HRESULT BasicXform::get_Domains(IGeometryCollection** result) { return answer(domains, result); }

// Both sizes are input and output: they are converted in place for the given extent.
HRESULT BasicXform::TransformCellsize(norvTransformDirection direction, double* cellWidth, double* cellHeight, IEnvelope* extent) {
    if (!cellWidth || !cellHeight) return E_POINTER;
    return transformCellsize(pointTransform(direction), extent, cellWidth, cellHeight);
}

// Variant for derived classes that need the cell size at one position instead of over an extent.
HRESULT BasicXform::TransformCellsize(norvTransformDirection direction, double x, double y, double& cellWidth, double& cellHeight) {
    return transformCellsizeAt(pointTransform(direction), x, y, &cellWidth, &cellHeight);
}

// Changes the given extent itself and gives it the reference of the target side.
HRESULT BasicXform::TransformExtent(norvTransformDirection direction, IEnvelope* extent) {
    return transformCorners(pointTransform(direction), extent, referenceAfter(direction).get());
}

HRESULT BasicXform::TransformPoints(norvTransformDirection direction, IPointCollection* points) {
    return transformPoints(pointTransform(direction), points, referenceAfter(direction).get());
}

// Passes the transform object and not just the callback, so the helper can use its other methods
// too.
HRESULT BasicXform::ComputeFootprint(norvTransformDirection direction, IGeometry* geometry, int32_t segments, IGeometry** footprint) {
    return transformFootprint(this, direction, geometry, segments, footprint);
}

// There is no simpler form in general, so the transform returns itself.
HRESULT BasicXform::Simplify(IGeodataXform** simpler) { return answer(ComPtr<IGeodataXform>(this), simpler); }

// IRasterXform3: the rest is in BasicXformElevation.cpp

HRESULT BasicXform::get_FullExtent(IEnvelope**) { return S_OK; }
HRESULT BasicXform::put_FullExtent(IEnvelope*) { return S_OK; }
HRESULT BasicXform::get_ApplyDEM(VARIANT_BOOL* apply) { return answer(applyDEM, apply); }
HRESULT BasicXform::put_ApplyDEM(VARIANT_BOOL apply) { applyDEM = apply; return S_OK; }
HRESULT BasicXform::get_Rigorious(VARIANT_BOOL* rigorous) { return answer(VARIANT_TRUE, rigorous); }
// S_FALSE tells the caller that the setting was not taken over; the getter reports true
// regardless.
HRESULT BasicXform::put_Rigorious(VARIANT_BOOL) { return S_FALSE; }
HRESULT BasicXform::QueryLongitudeExtent(double*, double*) { return E_NOTIMPL; }
HRESULT BasicXform::PutLongitudeExtent(double, double) { return E_NOTIMPL; }

// ISensorXform2

HRESULT BasicXform::get_ConstantZ(double* z) { return answer(constantZ, z); }
HRESULT BasicXform::put_ConstantZ(double z) { constantZ = z; return S_OK; }
HRESULT BasicXform::get_ZFactor(double* factor) { return answer(zFactor, factor); }
// Finish is not needed for factor and offset, because the prepared grid holds heights without
// them.
HRESULT BasicXform::put_ZFactor(double factor) { zFactor = factor; return S_OK; }
HRESULT BasicXform::get_ZOffset(double* offset) { return answer(zOffset, offset); }
HRESULT BasicXform::put_ZOffset(double offset) { zOffset = offset; return S_OK; }
HRESULT BasicXform::get_DEM(IRaster** result) { return answer(dem, result); }

HRESULT BasicXform::putref_DEM(IRaster* newDEM) {
    // The prepared grid was read from the old model, so it has to go before another one takes its
    // place.
    if (newDEM != dem.get()) Finish();
    dem = newDEM;
    return S_OK;
}

HRESULT BasicXform::get_RequireDEM(VARIANT_BOOL* required) { return answer(requireDEM, required); }
// While this is on and no model is set, IsIdentity is true and points are left untransformed.
HRESULT BasicXform::put_RequireDEM(VARIANT_BOOL required) { requireDEM = required; return S_OK; }
HRESULT BasicXform::get_CorrectGeoid(VARIANT_BOOL* correct) { return answer(correctGeoid, correct); }
HRESULT BasicXform::put_CorrectGeoid(VARIANT_BOOL correct) { correctGeoid = correct; return S_OK; }
HRESULT BasicXform::get_MinimumZ(double* z) { return answer(minimumZ, z); }
HRESULT BasicXform::put_MinimumZ(double z) { minimumZ = z; return S_OK; }
HRESULT BasicXform::get_MaximumZ(double* z) { return answer(maximumZ, z); }
HRESULT BasicXform::put_MaximumZ(double z) { maximumZ = z; return S_OK; }
HRESULT BasicXform::Resect(IPointCollection*, IPointCollection*) { return E_NOTIMPL; }

// IGeodataXformInfo, IGeodataXformApproximation

HRESULT BasicXform::get_Name(BSTR* text) { return answer(name, text); }
HRESULT BasicXform::put_Name(BSTR text) { name = text; return S_OK; }

HRESULT BasicXform::put_Tolerance(double newTolerance) {
    // Written as a negation so that NaN is refused too; a test for <= 0 would let it through. The
    // initial 0.0 can therefore not be put back.
    if (!(newTolerance > 0)) return E_INVALIDARG;
    tolerance = newTolerance; return S_OK;
}

HRESULT BasicXform::get_Tolerance(double* result) { return answer(tolerance, result); }

HRESULT BasicXform::put_GridSize(int32_t size) {
    // Keeps the size at 1 or more; it starts at 32.
    if (size <= 0) return E_INVALIDARG;
    gridSize = size; return S_OK;
}

HRESULT BasicXform::get_GridSize(int32_t* size) { return answer(gridSize, size); }

// Gives the setting both as a value and as a status, so the pointer may be null. Only
// VARIANT_TRUE, which is -1, counts as on: a stored 1 gives S_FALSE.
static HRESULT returnSetting(VARIANT_BOOL setting, VARIANT_BOOL* result) {
    if (result) *result = setting;
    return setting == VARIANT_TRUE ? S_OK : S_FALSE;
}

HRESULT BasicXform::put_RecalculateTolerance(VARIANT_BOOL recalculate) { recalculateTolerance = recalculate; return S_OK; }
HRESULT BasicXform::get_RecalculateTolerance(VARIANT_BOOL* recalculate) { return returnSetting(recalculateTolerance, recalculate); }
HRESULT BasicXform::get_Approximation(VARIANT_BOOL* allowed) { return returnSetting(approximation, allowed); }
HRESULT BasicXform::put_Approximation(VARIANT_BOOL allowed) { approximation = allowed; return S_OK; }

// ITransformation

HRESULT BasicXform::TransformMValuesFF(norvTransformDirection, int32_t, double*, double*) { return E_NOTIMPL; }
HRESULT BasicXform::TransformMValuesFI(norvTransformDirection, int32_t, double*, int32_t*) { return E_NOTIMPL; }
HRESULT BasicXform::TransformMValuesIF(norvTransformDirection, int32_t, int32_t*, double*) { return E_NOTIMPL; }
HRESULT BasicXform::TransformMValuesII(norvTransformDirection, int32_t, int32_t*, int32_t*) { return E_NOTIMPL; }

// Takes pairs of x and y, so count is the number of points and not of doubles. With no points,
// null pointers are accepted.
HRESULT BasicXform::TransformPointsFF(norvTransformDirection direction, int32_t count, double* in, double* out) {
    if (count < 1) return S_OK;
    if (!in || !out) return E_POINTER;
    // Transform works in place, so the input is copied to the output first: 3 points are 6
    // doubles. The two arrays may overlap, which memcpy would not allow.
    if (in != out) std::memmove(out, in, sizeof(WKSPoint) * size_t(count));
    // Relies on WKSPoint being exactly two doubles, x and then y.
    return Transform(direction, count, reinterpret_cast<WKSPoint*>(out));
}

HRESULT BasicXform::TransformPointsFI(norvTransformDirection, int32_t, double*, int32_t*) { return E_NOTIMPL; }
HRESULT BasicXform::TransformPointsIF(norvTransformDirection, int32_t, int32_t*, double*) { return E_NOTIMPL; }
HRESULT BasicXform::TransformPointsII(norvTransformDirection, int32_t, int32_t*, int32_t*) { return E_NOTIMPL; }

// IClone, IPersistStream and the versions

HRESULT BasicXform::IsIdentical(IClone* other, VARIANT_BOOL* identical) {
    // The cast is needed because the class has several interfaces, and the IClone part can have
    // another address than the object.
    const bool same = other == static_cast<IClone*>(this);
    RETURN_IF_FAILED(answer(asVariantBool(same), identical));
    return same ? S_OK : S_FALSE;
}

// Compares in two stages: first whether it is the same object, then the spatial references. S_OK
// only means that the comparison worked; the answer is in *equal.
HRESULT BasicXform::Equals(IClone* other, VARIANT_BOOL* equal, bool store) {
    // S_FALSE means another object, with *equal already set to false. Anything else is final: the
    // same object or a failure.
    if (const HRESULT hr = IsIdentical(other, equal); hr != S_FALSE) return hr;
    const auto xform = query<IGeodataXform>(other);
    // Something that is no transform is simply unequal, not an error.
    if (!xform) return S_OK;
    ComPtr<ISpatialReference> reference, otherReference;
    RETURN_IF_FAILED(get_SpatialReference(&reference));
    RETURN_IF_FAILED(xform->get_SpatialReference(&otherReference));
    const auto comparable = query<IClone>(otherReference);
    VARIANT_BOOL same = VARIANT_FALSE;
    // Without a reference on the other side nothing is compared, and the result stays unequal.
    if (comparable) RETURN_IF_FAILED(comparable->IsEqual(query<IClone>(reference).get(), &same));
    // With store false a match of the references is not reported, so *equal stays false.
    if (same == VARIANT_TRUE && store) *equal = VARIANT_TRUE;
    return S_OK;
}

// Turns the answer of Equals into the status that IClone callers expect.
HRESULT BasicXform::IsEqual(IClone* other, VARIANT_BOOL* equal) {
    RETURN_IF_FAILED(Equals(other, equal, true));
    return *equal == VARIANT_TRUE ? S_OK : S_FALSE;
}

// In IPersistStream S_OK means changed, so the transform always asks to be saved.
HRESULT BasicXform::IsDirty() { return S_OK; }
HRESULT BasicXform::GetSizeMax(ULARGE_INTEGER*) { return S_OK; }
HRESULT BasicXform::IsSupportedAtVersion(norvVeltisVersion version, VARIANT_BOOL* supported) {
    return answer(asVariantBool(version >= 2), supported);
}
HRESULT BasicXform::ConvertToSupportedObject(norvVeltisVersion, IUnknown**) { return S_OK; }
HRESULT BasicXform::get_MinNamespaceSupported(BSTR* text) { return answer(c_xml_ns_norv_92, text); }

}
