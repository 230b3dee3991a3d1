/*
 * Implements a transformation that runs a list of others in sequence: forward from the first
 * member to the last, in reverse from the last to the first, each working on the result of the one
 * before. Calls about heights, preparation and full extents go to the first member that is or
 * contains a sensor model; positions and areas are first taken back through the members behind it.
 * Setters keep a value in the settings and hand it to the members that support it, while getters
 * prefer the sensor model's value. Without members, points stay unchanged and the object's own
 * reference counts.
 */
#include "objects/transform/CompositeXform.h"
#include "objects/geometry/Part.h"
#include "objects/geometry/geometry.h"
#include "objects/raster/raster.h"

inline namespace tessarin {

// Members and the elevation model are cloned, so that changes to the copy do not reach the
// original. The spatial reference is shared. Copying the settings first shares the elevation model
// too, until the last line replaces it with a clone.
template <class Kind> CompositeXform<Kind>::CompositeXform(const CompositeXform& other)
    : PlaneTransformation<Implements<Kind, IGeodataXform2, IRasterXform3, ISensorXform2, IGeodataXformInfo, ITransformation>>(other),
      settings(other.settings),
      reference(other.reference),
      name(other.name) {
    for (const auto& member : other.members) members.push_back(cloneOf(member));
    settings.dem = cloneOf(other.settings.dem);
}

template <class Kind> CompositeXform<Kind>& CompositeXform<Kind>::operator=(const CompositeXform& other) {
    // The members are cloned before anything is assigned. If that throws, this object is
    // unchanged, and assigning an object to itself works too.
    Members copies;
    for (const auto& member : other.members) copies.push_back(cloneOf(member));
    settings = other.settings;
    settings.dem = cloneOf(other.settings.dem);
    members = std::move(copies);
    reference = other.reference;
    name = other.name;
    return *this;
}

// The result of the whole sequence lies in the space of its last member, so that member decides.
// The stored reference is used only while there are no members.
template <class Kind> ComPtr<ISpatialReference> CompositeXform<Kind>::ownReference() const {
    if (members.empty()) return reference;
    ComPtr<ISpatialReference> lastReference;
    members.back()->get_SpatialReference(&lastReference);
    return lastReference;
}

// Only the forward result has a known reference. In reverse, the points end in the input space of
// the first member, which gets an unknown reference.
template <class Kind> ComPtr<ISpatialReference> CompositeXform<Kind>::referenceOf(norvTransformDirection direction) const {
    return direction == norvTransformForward ? ownReference() : newUnknownReference();
}

template <class Kind> HRESULT CompositeXform<Kind>::get_SpatialReference(ISpatialReference** out) { return ownReference().copyTo(out); }

template <class Kind> HRESULT CompositeXform<Kind>::putref_SpatialReference(ISpatialReference* newReference) {
    // The last member must get the reference too, because ownReference asks that member and not
    // the stored value. Earlier members keep theirs.
    reference = newReference;
    return members.empty() ? S_OK : members.back()->putref_SpatialReference(newReference);
}

template <class Kind> HRESULT CompositeXform<Kind>::get_Domains(IGeometryCollection** domains) {
    RETURN_IF_FAILED(answer(nullptr, domains));
    return members.size() == 1 ? members.front()->get_Domains(domains) : S_OK;  // domains of several members are in different spaces
}

template <class Kind> HRESULT CompositeXform<Kind>::get_IsIdentity(VARIANT_BOOL* identity) {
    // Starting with true makes an empty composite the identity. Otherwise every member must be
    // one: two members that cancel each other out still count as no identity.
    RETURN_IF_FAILED(answer(VARIANT_TRUE, identity));
    for (const auto& member : members) {
        RETURN_IF_FAILED(member->get_IsIdentity(identity));
        if (!*identity) return S_OK;
    }
    return S_OK;
}

template <class Kind> HRESULT CompositeXform<Kind>::Transform(norvTransformDirection direction, int32_t count, WKSPoint* points) {
    if (count <= 0 || members.empty()) return S_OK;
    if (!points) return E_POINTER;
    // A single member works directly on the caller's points, so what a failure leaves in them
    // depends on that member.
    if (members.size() == 1) return members.front()->Transform(direction, count, points);
    return guarded([&]() -> HRESULT {
        WKSPoint single = *points;
        // For one point the vector is built from an empty range and stays empty, and `single` on
        // the stack is used instead. This saves a memory allocation when points are transformed
        // one by one.
        std::vector<WKSPoint> copies(points, count > 1 ? points + count : points);
        WKSPoint* const result = count > 1 ? copies.data() : &single;  // a failure half-way leaves the caller's points unchanged
        const size_t size = members.size();
        // In reverse with 3 members, i = 0, 1, 2 selects the members 2, 1, 0.
        for (size_t i = 0; i < size; ++i)
            RETURN_IF_FAILED(members[direction == norvTransformForward ? i : size - 1 - i]->Transform(direction, count, result));
        std::copy_n(result, count, points);
        return S_OK;
    });
}

template <class Kind>
HRESULT CompositeXform<Kind>::TransformCellsize(norvTransformDirection direction, double* width, double* height, IEnvelope* extent) {
    return transformCellsize(this->pointTransform(direction), extent, width, height);
}

template <class Kind> HRESULT CompositeXform<Kind>::TransformPoints(norvTransformDirection direction, IPointCollection* points) {
    return transformPoints(this->pointTransform(direction), points, referenceOf(direction).get());
}

// The new extent is the box around transformed points of the outline. Corners alone would not do,
// because straight edges can become curves that bulge beyond them. The interior is not sampled.
template <class Kind> HRESULT CompositeXform<Kind>::TransformExtent(norvTransformDirection direction, IEnvelope* extent) {
    if (!extent) return S_OK;
    return guarded([&]() -> HRESULT {
        constexpr int steps = 16;
        WKSEnvelope from, to;
        RETURN_IF_FAILED(extent->QueryWKSEnvelope(&from));
        if (!from.IsEmpty()) {
            std::vector<WKSPoint> outline;
            // Each side supplies 16 points, 64 in all, beginning with one corner and leaving the
            // next corner to the next side. For an extent from 0 to 100 in both directions, i = 4
            // gives (0, 25), (25, 100), (100, 75) and (75, 0).
            for (int i = 0; i < steps; ++i) {
                const double share = double(i) / steps;
                const double x = std::lerp(from.xmin, from.xmax, share), y = std::lerp(from.ymin, from.ymax, share);
                outline.push_back({from.xmin, y});
                outline.push_back({x, from.ymax});
                outline.push_back({from.xmax, from.ymin + from.ymax - y});
                outline.push_back({from.xmin + from.xmax - x, from.ymin});
            }
            // A point that cannot be transformed becomes NaN, and the loop that collects the box
            // leaves it out.
            const auto moveOne = [&](WKSPoint& point) {
                if (Transform(direction, 1, &point) < 0) point = {NAN, NAN};
            };
            // All points are tried in one call first. Only if that fails are they transformed one
            // at a time, so that a few points outside the valid range do not spoil the whole
            // extent.
            const HRESULT status = Transform(direction, int32_t(outline.size()), outline.data());
            if (status < 0)
                for (WKSPoint& point : outline) moveOne(point);
            for (const WKSPoint& point : outline)
                if (std::isfinite(point.x) && std::isfinite(point.y)) include(to, point);
            // No usable point remains. The first error is returned if there was one, else E_FAIL,
            // because the call for all points can succeed and still yield no finite coordinates.
            if (to.IsEmpty()) return status < 0 ? status : E_FAIL;
            RETURN_IF_FAILED(extent->PutCoords(to.xmin, to.ymin, to.xmax, to.ymax));
        }
        // An empty extent skips the transformation but still gets the new reference.
        return extent->putref_SpatialReference(referenceOf(direction).get());
    });
}

// Runs 3D points through the members in the order of the direction. `sensor` is the 3D call to try
// on each member; its E_NOINTERFACE means that the member has none. The work is done on a copy, so
// a failure leaves the caller's points unchanged.
template <class Kind> HRESULT CompositeXform<Kind>::alongSolid(norvTransformDirection direction, int32_t count, WKSPointZ* points,
                                   const std::function<HRESULT(IGeodataXform*, int32_t, WKSPointZ*)>& sensor) {
    if (!points || count <= 0) return S_FALSE;
    return guarded([&] {
        std::vector<WKSPointZ> points3D(points, points + count);
        std::vector<WKSPoint> points2D(size_t(count), WKSPoint{});
        for (size_t i = 0; i < members.size(); ++i) {
            IGeodataXform* const member = members[direction == norvTransformForward ? i : members.size() - 1 - i].get();
            const HRESULT status = sensor(member, count, points3D.data());
            if (status != E_NOINTERFACE) {
                RETURN_IF_FAILED(status);
                continue;
            }
            // Fallback for members that are only planar: x and y are transformed, and z passes
            // through as it was.
            for (int32_t j = 0; j < count; ++j) points2D[j] = {points3D[j].x, points3D[j].y};
            RETURN_IF_FAILED(member->Transform(direction, count, points2D.data()));
            for (int32_t j = 0; j < count; ++j) points3D[j] = {points2D[j].x, points2D[j].y, points3D[j].z};
        }
        std::copy(points3D.begin(), points3D.end(), points);
        return S_OK;
    });
}

template <class Kind> HRESULT CompositeXform<Kind>::Transform3D(norvTransformDirection direction, int32_t count, WKSPointZ* points) {
    return alongSolid(direction, count, points, [direction](IGeodataXform* member, int32_t size, WKSPointZ* points3D) {
        const auto xform = query<IGeodataXform2>(member);
        return xform ? xform->Transform3D(direction, size, points3D) : E_NOINTERFACE;
    });
}
template <class Kind> HRESULT CompositeXform<Kind>::ImageToMap(int32_t count, WKSPointZ* points) {
    return alongSolid(norvTransformForward, count, points, [](IGeodataXform* member, int32_t size, WKSPointZ* points3D) {
        const auto xform = query<ISensorXform2>(member);
        return xform ? xform->ImageToMap(size, points3D) : E_NOINTERFACE;
    });
}
template <class Kind> HRESULT CompositeXform<Kind>::MapToImage(int32_t count, WKSPointZ* points) {
    // From map to image the members run backwards, which is why the direction is fixed to reverse
    // here and to forward in ImageToMap.
    return alongSolid(norvTransformReverse, count, points, [](IGeodataXform* member, int32_t size, WKSPointZ* points3D) {
        const auto xform = query<ISensorXform2>(member);
        return xform ? xform->MapToImage(size, points3D) : E_NOINTERFACE;
    });
}

template <class Kind> HRESULT CompositeXform<Kind>::Transform3DPoints(norvTransformDirection direction, IPointCollection* points) {
    return transform3DPoints(this, direction, points, referenceOf(direction).get());
}

template <class Kind> HRESULT CompositeXform<Kind>::ComputeFootprint(norvTransformDirection direction, IGeometry* geometry,
                                                                     int32_t segments, IGeometry** footprint) {
    return transformFootprint(this, direction, geometry, segments, footprint);
}

template <class Kind> bool CompositeXform<Kind>::hasSensor(IGeodataXform* member) {
    // A nested composite implements the sensor interfaces itself, so the query below would succeed
    // even if it held no sensor model. It is therefore asked about its own members.
    if (const auto* inner = dynamic_cast<const SensorContainer*>(member)) return inner->containsSensor();
    return bool(query<ISensorXform>(member));
}

// Gives the position of the first member with a sensor model, or members.size() if there is none.
// Callers must check for that before they use it as an index.
template <class Kind> size_t CompositeXform<Kind>::sensorIndex() const {
    size_t index = 0;
    while (index < members.size() && !hasSensor(members[index].get())) ++index;
    return index;
}

// The result is null without a sensor model, and also if the sensor model lacks the interface I.
template <class Kind> template <class I> ComPtr<I> CompositeXform<Kind>::sensorAs() const {
    const size_t index = sensorIndex();
    return index < members.size() ? query<I>(members[index]) : nullptr;
}

template <class Kind> HRESULT CompositeXform<Kind>::toSensor(int32_t count, WKSPoint* points) const {
    // Walks back from the last member to the one right behind the sensor model. With 3 members and
    // the sensor model at 0, members 2 and 1 are applied in reverse. If the sensor model is last,
    // or there is none, the loop does not run.
    for (size_t i = members.size(); i-- > sensorIndex() + 1;) RETURN_IF_FAILED(members[i]->Transform(norvTransformReverse, count, points));
    return S_OK;
}

template <class Kind> HRESULT CompositeXform<Kind>::GetZ(double x, double y, double* z) {
    if (!z) return E_POINTER;
    const auto sensor = sensorAs<IGeodataXform2>();
    WKSPoint point{x, y};
    // x and y arrive in the output space of the whole sequence, but the sensor model expects its
    // own map space. S_FALSE leaves z untouched: there is no sensor model, or the point cannot be
    // taken back.
    if (!sensor || toSensor(1, &point) < 0) return S_FALSE;
    return sensor->GetZ(point.x, point.y, z);
}

template <class Kind> HRESULT CompositeXform<Kind>::GetNearestZ(double x, double y, double* z) {
    if (!z) return E_POINTER;
    const auto sensor = sensorAs<ISensorXform2>();
    WKSPoint point{x, y};
    if (!sensor || toSensor(1, &point) < 0) return S_FALSE;
    return sensor->GetNearestZ(point.x, point.y, z);
}

template <class Kind> HRESULT CompositeXform<Kind>::Simplify(IGeodataXform** simpler) {
    if (!simpler) return E_POINTER;
    // Only a composite with exactly one member can be replaced by it. An empty one or a longer one
    // returns itself. A member that can simplify itself is asked to, so nested wrappers are
    // removed as well.
    if (members.size() != 1) return ComPtr<IGeodataXform>(this).copyTo(simpler);
    if (const auto inner = query<IGeodataXform2>(members.front())) return inner->Simplify(simpler);
    return members.front().copyTo(simpler);
}

template <class Kind> HRESULT CompositeXform<Kind>::get_FullExtent(IEnvelope** extent) {
    if (extent) *extent = nullptr;
    const auto sensor = sensorAs<IRasterXform>();
    return sensor ? sensor->get_FullExtent(extent) : S_OK;
}
template <class Kind> HRESULT CompositeXform<Kind>::put_FullExtent(IEnvelope* extent) {
    const auto sensor = sensorAs<IRasterXform>();
    return sensor ? sensor->put_FullExtent(extent) : S_OK;
}

// Transforms the area and cell size to the map space of the sensor model.
template <class Kind> ComPtr<IEnvelope> CompositeXform<Kind>::areaAtSensor(IEnvelope* area, double& cellWidth, double& cellHeight) {
    // TransformExtent changes its argument in place, so a clone protects the caller's area. The
    // cell sizes, however, are references and are changed for the calling method.
    ComPtr<IEnvelope> sensorArea = cloneOf(ComPtr<IEnvelope>(area));
    for (size_t i = members.size(); i-- > sensorIndex() + 1;) {
        // The cell size goes first, because at this point the area is still in the output space of
        // the member, where the cell size is measured too. Cell sizes that are not positive are
        // passed on unchanged.
        if (cellWidth > 0 && cellHeight > 0) members[i]->TransformCellsize(norvTransformReverse, &cellWidth, &cellHeight, sensorArea.get());
        // Failures are thrown, so this function must be called inside `guarded`, as its callers
        // do.
        if (sensorArea)
            if (const HRESULT hr = members[i]->TransformExtent(norvTransformReverse, sensorArea.get()); hr < 0) throw ComError(hr);
    }
    return sensorArea;
}

template <class Kind> HRESULT CompositeXform<Kind>::Prepare(int32_t option, double cellWidth, double cellHeight, IEnvelope* area) {
    const auto sensor = sensorAs<IRasterXform>();
    if (!sensor) return S_OK;
    return guarded([&] {
        // This must stay a statement of its own. It changes cellWidth and cellHeight, and inside
        // the argument list below the old sizes could be read before the change.
        const auto sensorArea = areaAtSensor(area, cellWidth, cellHeight);
        return sensor->Prepare(option, cellWidth, cellHeight, sensorArea.get());
    });
}

template <class Kind>
HRESULT CompositeXform<Kind>::Prepared(int32_t option, double cellWidth, double cellHeight, IEnvelope* area, VARIANT_BOOL* prepared) {
    // Without a sensor model there is nothing to prepare, so the answer stays true.
    RETURN_IF_FAILED(answer(VARIANT_TRUE, prepared));
    const auto sensor = sensorAs<IRasterXform>();
    if (!sensor) return S_OK;
    return guarded([&] {
        const auto sensorArea = areaAtSensor(area, cellWidth, cellHeight);
        return sensor->Prepared(option, cellWidth, cellHeight, sensorArea.get(), prepared);
    });
}

template <class Kind> HRESULT CompositeXform<Kind>::Finish() {
    // Unlike Prepare, this reaches every member that is a raster transformation, not just the one
    // with the sensor model. The first failure ends the loop.
    for (const auto& member : members)
        if (const auto xform = query<IRasterXform>(member)) RETURN_IF_FAILED(xform->Finish());
    return S_OK;
}

template <class Kind> HRESULT CompositeXform<Kind>::get_Rigorious(VARIANT_BOOL* rigorous) { return answer(VARIANT_TRUE, rigorous); }

// type_identity_t keeps storedValue out of the deduction of T, which then follows from the getter
// and `out` alone. The stored value is converted to it if necessary.
template <class Kind> template <class I, class T>
HRESULT CompositeXform<Kind>::getSetting(HRESULT (I::*get)(T*), const std::type_identity_t<T>& storedValue, T* out) const {
    if (!out) return E_POINTER;
    if (const auto sensor = sensorAs<I>()) return (sensor.get()->*get)(out);
    *out = storedValue;
    return S_OK;
}
// Hands a value to all members with the interface I, and skips the others. After a failure, the
// members behind the failing one keep their old value, although the settings already hold the new
// one.
template <class Kind> template <class I, class T> HRESULT CompositeXform<Kind>::put(HRESULT (I::*put)(T), T value) const {
    for (const auto& member : members)
        if (const auto xform = query<I>(member)) RETURN_IF_FAILED((xform.get()->*put)(value));
    return S_OK;
}

template <class Kind> HRESULT CompositeXform<Kind>::get_ApplyDEM(VARIANT_BOOL* apply) {
    return getSetting(&IRasterXform::get_ApplyDEM, settings.applyDEM, apply);
}
template <class Kind> HRESULT CompositeXform<Kind>::put_ApplyDEM(VARIANT_BOOL apply) {
    // The assignment inside the argument stores the value first and then passes it on. The other
    // setters of plain values work in the same way.
    return put(&IRasterXform::put_ApplyDEM, settings.applyDEM = apply);
}
template <class Kind> HRESULT CompositeXform<Kind>::get_ConstantZ(double* z) {
    return getSetting(&ISensorXform::get_ConstantZ, settings.constantZ, z);
}
template <class Kind> HRESULT CompositeXform<Kind>::put_ConstantZ(double z) {
    return put(&ISensorXform::put_ConstantZ, settings.constantZ = z);
}
template <class Kind> HRESULT CompositeXform<Kind>::get_ZFactor(double* factor) {
    return getSetting(&ISensorXform::get_ZFactor, settings.zFactor, factor);
}
template <class Kind> HRESULT CompositeXform<Kind>::put_ZFactor(double factor) {
    return put(&ISensorXform::put_ZFactor, settings.zFactor = factor);
}
template <class Kind> HRESULT CompositeXform<Kind>::get_ZOffset(double* offset) {
    return getSetting(&ISensorXform::get_ZOffset, settings.zOffset, offset);
}
template <class Kind> HRESULT CompositeXform<Kind>::put_ZOffset(double offset) {
    return put(&ISensorXform::put_ZOffset, settings.zOffset = offset);
}
template <class Kind> HRESULT CompositeXform<Kind>::get_RequireDEM(VARIANT_BOOL* required) {
    return getSetting(&ISensorXform::get_RequireDEM, settings.requireDEM, required);
}
template <class Kind> HRESULT CompositeXform<Kind>::put_RequireDEM(VARIANT_BOOL required) {
    return put(&ISensorXform::put_RequireDEM, settings.requireDEM = required);
}
template <class Kind> HRESULT CompositeXform<Kind>::get_CorrectGeoid(VARIANT_BOOL* correct) {
    return getSetting(&ISensorXform::get_CorrectGeoid, settings.correctGeoid, correct);
}
template <class Kind> HRESULT CompositeXform<Kind>::put_CorrectGeoid(VARIANT_BOOL correct) {
    return put(&ISensorXform::put_CorrectGeoid, settings.correctGeoid = correct);
}
template <class Kind> HRESULT CompositeXform<Kind>::get_MinimumZ(double* z) {
    return getSetting(&ISensorXform2::get_MinimumZ, settings.minimumZ, z);
}
template <class Kind> HRESULT CompositeXform<Kind>::put_MinimumZ(double z) {
    // The height limits belong to ISensorXform2, so members that implement only ISensorXform do
    // not receive them.
    return put(&ISensorXform2::put_MinimumZ, settings.minimumZ = z);
}
template <class Kind> HRESULT CompositeXform<Kind>::get_MaximumZ(double* z) {
    return getSetting(&ISensorXform2::get_MaximumZ, settings.maximumZ, z);
}
template <class Kind> HRESULT CompositeXform<Kind>::put_MaximumZ(double z) {
    return put(&ISensorXform2::put_MaximumZ, settings.maximumZ = z);
}

template <class Kind> HRESULT CompositeXform<Kind>::get_DEM(IRaster** dem) {
    if (const auto sensor = sensorAs<ISensorXform>()) return sensor->get_DEM(dem);
    return settings.dem.copyTo(dem);
}
template <class Kind> HRESULT CompositeXform<Kind>::putref_DEM(IRaster* dem) {
    // The elevation model is shared with the caller and with the members that take it. Only
    // copying the composite clones it.
    settings.dem = dem;
    return put(&ISensorXform::putref_DEM, dem);
}

template <class Kind> HRESULT CompositeXform<Kind>::ComputeMinimumMaximumZ(IEnvelope* area, double cellWidth, double cellHeight) {
    if (!area) return E_INVALIDARG;
    const auto sensor = sensorAs<ISensorXform2>();
    if (!sensor) return S_FALSE;
    return guarded([&] {
        // Area and cell size must reach the sensor model in the same space, so both are converted
        // before the heights are computed.
        const auto sensorArea = areaAtSensor(area, cellWidth, cellHeight);
        return sensor->ComputeMinimumMaximumZ(sensorArea.get(), cellWidth, cellHeight);
    });
}

template <class Kind> HRESULT CompositeXform<Kind>::get_Name(BSTR* out) {
    if (!out) return E_POINTER;
    *out = nullptr;
    return guarded([&] { *out = name.ToBSTR(); });
}
template <class Kind> HRESULT CompositeXform<Kind>::put_Name(BSTR newName) {
    return guarded([&] { name = newName; });
}

// Record: version 1, name, reference, settings, members. The elevation model is stored with the sensor model.
template <class Kind> HRESULT CompositeXform<Kind>::saveMembers(IStream* stream) const {
    RETURN_IF_FAILED(HxStreamWrite(stream, uint8_t(1)));
    RETURN_IF_FAILED(HxStreamWrite(stream, name));
    RETURN_IF_FAILED(SaveObject(reference.get(), stream, 0));
    // loadMembers reads these values in exactly this order and with the same types. Any change to
    // the record must be made in both methods, and needs a new version number because older
    // records have no other mark.
    for (const double value : {settings.constantZ, settings.zFactor, settings.zOffset, settings.minimumZ, settings.maximumZ})
        RETURN_IF_FAILED(HxStreamWrite(stream, value));
    for (const VARIANT_BOOL flag : {settings.requireDEM, settings.correctGeoid, settings.applyDEM})
        RETURN_IF_FAILED(HxStreamWrite(stream, flag));
    RETURN_IF_FAILED(HxStreamWrite(stream, uint32_t(members.size())));
    for (const auto& member : members) RETURN_IF_FAILED(SaveObject(member.get(), stream, 0));
    return S_OK;
}

template <class Kind> HRESULT CompositeXform<Kind>::loadMembers(IStream* stream) {
    uint8_t version = 0;
    uint32_t count = 0;
    RETURN_IF_FAILED(HxStreamRead(stream, version));
    // Other versions are refused at once, before their bytes could be taken for a name or
    // settings.
    if (version != 1) return E_FAIL;
    RETURN_IF_FAILED(HxStreamRead(stream, name));
    RETURN_IF_FAILED(LoadObject(stream, reference));
    for (double* value : {&settings.constantZ, &settings.zFactor, &settings.zOffset, &settings.minimumZ, &settings.maximumZ})
        RETURN_IF_FAILED(HxStreamRead(stream, *value));
    for (VARIANT_BOOL* flag : {&settings.requireDEM, &settings.correctGeoid, &settings.applyDEM})
        RETURN_IF_FAILED(HxStreamRead(stream, *flag));
    RETURN_IF_FAILED(HxStreamRead(stream, count));
    // Members are appended to the list, so loading expects an object that has none yet. A failure
    // in the middle leaves the parts that were read so far in place.
    for (; count > 0; --count) {
        ComPtr<IGeodataXform> member;
        RETURN_IF_FAILED(LoadObject(stream, member));
        // The other methods call members without checking for null, so a record with a null member
        // is refused.
        if (!member) return E_FAIL;
        members.push_back(member);
    }
    return S_OK;
}

// The method bodies are visible only in this source file, so each Kind in use has to be
// instantiated here. A further kind without such a line would fail to link.
template class CompositeXform<IXformChain>;
template class CompositeXform<IXformWrapper>;

}
