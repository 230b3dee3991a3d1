#pragma once
#include <functional>
#include <vector>
#include "objects/transform/PlainXform.h"

inline namespace tessarin {

// Whether a chain or wrapper contains a sensor model. Both implement the sensor interfaces in any case.
class SensorContainer {
public:
    virtual bool containsSensor() const = 0;
protected:
    ~SensorContainer() = default;
};

// Transforms applied one after the other: forward in order, reverse in reverse order. The base of chains and wrappers, which differ in how
// members are set: Kind is IXformChain or IXformWrapper.
template <class Kind> class CompositeXform
    : public PlaneTransformation<Implements<Kind, IGeodataXform2, IRasterXform3, ISensorXform2, IGeodataXformInfo, ITransformation>>,
      public SensorContainer {
public:
    bool containsSensor() const override { return sensorIndex() < members.size(); }
    CompositeXform() = default;
    CompositeXform(const CompositeXform& other);  // clones the members
    CompositeXform& operator=(const CompositeXform& other);

    HRESULT get_SpatialReference(ISpatialReference** out) override;
    HRESULT putref_SpatialReference(ISpatialReference* newReference) override;
    HRESULT get_Domains(IGeometryCollection** domains) override;
    HRESULT get_IsIdentity(VARIANT_BOOL* identity) override;
    HRESULT Transform(norvTransformDirection direction, int32_t count, WKSPoint* points) override;
    HRESULT TransformCellsize(norvTransformDirection direction, double* width, double* height, IEnvelope* extent) override;
    HRESULT TransformExtent(norvTransformDirection direction, IEnvelope* extent) override;
    HRESULT TransformPoints(norvTransformDirection direction, IPointCollection* points) override;

    HRESULT Transform3D(norvTransformDirection direction, int32_t count, WKSPointZ* points) override;
    HRESULT Transform3DPoints(norvTransformDirection direction, IPointCollection* points) override;
    HRESULT ComputeFootprint(norvTransformDirection direction, IGeometry* geometry, int32_t segments, IGeometry** footprint) override;
    HRESULT GetZ(double x, double y, double* z) override;
    HRESULT Simplify(IGeodataXform** simpler) override;

    HRESULT get_FullExtent(IEnvelope** extent) override;
    HRESULT put_FullExtent(IEnvelope* extent) override;
    HRESULT Prepare(int32_t option, double cellWidth, double cellHeight, IEnvelope* area) override;
    HRESULT Finish() override;
    HRESULT Prepared(int32_t option, double cellWidth, double cellHeight, IEnvelope* area, VARIANT_BOOL* prepared) override;
    HRESULT get_ApplyDEM(VARIANT_BOOL* apply) override;
    HRESULT put_ApplyDEM(VARIANT_BOOL apply) override;
    HRESULT get_Rigorious(VARIANT_BOOL* rigorous) override;
    HRESULT put_Rigorious(VARIANT_BOOL) override { return S_FALSE; }
    HRESULT QueryLongitudeExtent(double*, double*) override { return E_NOTIMPL; }
    HRESULT PutLongitudeExtent(double, double) override { return E_NOTIMPL; }

    HRESULT get_ConstantZ(double* z) override;
    HRESULT put_ConstantZ(double z) override;
    HRESULT get_ZFactor(double* factor) override;
    HRESULT put_ZFactor(double factor) override;
    HRESULT get_ZOffset(double* offset) override;
    HRESULT put_ZOffset(double offset) override;
    HRESULT get_DEM(IRaster** dem) override;
    HRESULT putref_DEM(IRaster* dem) override;
    HRESULT get_RequireDEM(VARIANT_BOOL* required) override;
    HRESULT put_RequireDEM(VARIANT_BOOL required) override;
    HRESULT get_CorrectGeoid(VARIANT_BOOL* correct) override;
    HRESULT put_CorrectGeoid(VARIANT_BOOL correct) override;
    HRESULT get_MinimumZ(double* z) override;
    HRESULT put_MinimumZ(double z) override;
    HRESULT get_MaximumZ(double* z) override;
    HRESULT put_MaximumZ(double z) override;
    HRESULT ComputeMinimumMaximumZ(IEnvelope* area, double cellWidth, double cellHeight) override;
    HRESULT ImageToMap(int32_t count, WKSPointZ* points) override;
    HRESULT MapToImage(int32_t count, WKSPointZ* points) override;
    HRESULT GetNearestZ(double x, double y, double* z) override;
    HRESULT Resect(IPointCollection*, IPointCollection*) override { return E_NOTIMPL; }

    HRESULT get_Name(BSTR* out) override;
    HRESULT put_Name(BSTR newName) override;

protected:
    using Members = std::vector<ComPtr<IGeodataXform>>;

    bool sameMembers(const CompositeXform& other) const {
        return sameField(members, other.members) && equalReferences(ownReference().get(), other.ownReference().get());
    }
    HRESULT saveMembers(IStream* stream) const;
    HRESULT loadMembers(IStream* stream);

    Members members;

private:
    struct Settings {  // values set on this object; returned if there is no sensor model
        double constantZ = 0, zFactor = 1, zOffset = 0, minimumZ = -9999, maximumZ = -9999;
        VARIANT_BOOL requireDEM = VARIANT_FALSE, correctGeoid = VARIANT_TRUE, applyDEM = VARIANT_TRUE;
        ComPtr<IRaster> dem;
    };

    ComPtr<ISpatialReference> ownReference() const;
    ComPtr<ISpatialReference> referenceOf(norvTransformDirection direction) const;
    static bool hasSensor(IGeodataXform* member);   // a sensor model, or a chain or wrapper that contains one
    size_t sensorIndex() const;                     // of the first member for which hasSensor is true; otherwise the number of members
    template <class I> ComPtr<I> sensorAs() const;  // the member at sensorIndex(); null if there is none
    // Transforms points through all members by calling `sensor` for each. If that returns E_NOINTERFACE, the member's Transform is applied
    // to x and y, and z is unchanged.
    HRESULT alongSolid(norvTransformDirection direction, int32_t count, WKSPointZ* points,
                       const std::function<HRESULT(IGeodataXform*, int32_t, WKSPointZ*)>& sensor);
    HRESULT toSensor(int32_t count, WKSPoint* points) const;  // from map space back through the members after the sensor model
    ComPtr<IEnvelope> areaAtSensor(IEnvelope* area, double& cellWidth, double& cellHeight);

    template <class I, class T> HRESULT getSetting(HRESULT (I::*get)(T*), const std::type_identity_t<T>& storedValue, T* out) const;
    template <class I, class T> HRESULT put(HRESULT (I::*put)(T), T value) const;

    Settings settings;
    ComPtr<ISpatialReference> reference = newUnknownReference();  // used while there are no members
    String name;
};
}
