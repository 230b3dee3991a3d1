/*
 * Declares the objects that describe the parts of a coordinate system, and the functions that
 * create them from definitions. VerticalSystem takes its answers from a single definition, so two
 * objects with the same pointer are equal.
 */
#pragma once
#include "objects/property/ValueObject.h"
#include "objects/spatialref/SystemDefinition.h"
#include "objects/spatialref/spatialref.h"

inline namespace tessarin {

// The objects that describe a coordinate system: units, datums, spheroids, meridians, vertical systems.
ComPtr<IUnit> makeUnit(const UnitDefinition& definition);  // an ILinearUnit or an IAngularUnit
ComPtr<IDatum> makeDatum(const DatumDefinition& definition);
ComPtr<IPrimeMeridian> makeMeridian(const String& name, double longitude);

class VerticalSystem final : public PersistentObject<VerticalSystem, IVerticalCoordinateSystem, IAuthorityInfo, IHeightModel> {
public:
    static constexpr GUID classId = CLSID_VerticalCoordinateSystem;
    explicit VerticalSystem(const VerticalDefinition* definition = nullptr) : definition(definition) {}
    // Refuses IAuthorityInfo unless the system has both a code and an authority; other interfaces
    // aren't restricted here. A system with code 0, read from a text that matches nothing in the
    // database, refuses it.
    bool answers(const GUID& iid) const {
        return iid != IAuthorityInfo::iid || (definition && definition->code && !definition->authority.IsEmpty());
    }

    HRESULT get_Name(BSTR* name) override;
    HRESULT get_FactoryCode(int32_t* code) override;
    HRESULT get_Datum(IUnknown** datum) override;
    HRESULT get_CoordinateUnit(ILinearUnit** unit) override;
    HRESULT get_VerticalShift(double* shift) override;
    HRESULT get_Direction(int32_t* direction) override;
    HRESULT get_AuthorityName(BSTR* name) override;
    HRESULT get_AuthorityCode(int32_t* code) override;
    HRESULT get_IsEllipsoidal(VARIANT_BOOL* ellipsoidal) override;

    bool equals(const VerticalSystem& other) const;
    HRESULT load(IStream* stream);
    HRESULT save(IStream* stream) const;

    // Not owned: definitions stay in their table until the process ends.
    const VerticalDefinition* definition;  // null while undefined
};

}
