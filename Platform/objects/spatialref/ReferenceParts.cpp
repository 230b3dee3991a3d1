/*
 * Builds the COM objects through which callers read the parts of a coordinate system, and
 * implements the vertical system among them. Units, datums, spheroids and meridians hold a copy of
 * their data, so they don't depend on the object that made them. VerticalSystem holds only a
 * pointer to a shared definition, answers with neutral values while it is null, and creates its
 * datum and unit anew for a request. It is stored as text and shift, from which load() finds the
 * definition again.
 */
#include "objects/spatialref/ReferenceParts.h"
#include "com/factory.h"

inline namespace tessarin {

// An object that is created without arguments has no definition; load() can supply one.
static const RegisterClass<VerticalSystem> registration{CLSID_VerticalCoordinateSystem, L"VerticalCoordinateSystem"};

namespace {

// The factor is left to the derived classes, as its meaning depends on the kind: metres per unit
// for lengths, radians per unit for angles.
template <class Kind> class Unit : public ComObject<Unit<Kind>, Kind> {
public:
    explicit Unit(const UnitDefinition& definition) : definition(definition) {}
    HRESULT get_Name(BSTR* name) override { return answer(definition.name, name); }
    HRESULT get_FactoryCode(int32_t* code) override { return answer(definition.code, code); }
    HRESULT get_Abbreviation(BSTR* text) override { return answer(definition.abbreviation, text); }
protected:
    UnitDefinition definition;
};
class LinearUnit final : public Unit<ILinearUnit> {
public:
    using Unit::Unit;
    HRESULT get_MetersPerUnit(double* factor) override { return answer(definition.factor, factor); }
};
class AngularUnit final : public Unit<IAngularUnit> {
public:
    using Unit::Unit;
    HRESULT get_RadiansPerUnit(double* factor) override { return answer(definition.factor, factor); }
};

class Spheroid final : public ComObject<Spheroid, ISpheroid> {
public:
    explicit Spheroid(const SpheroidDefinition& definition) : definition(definition) {}
    HRESULT get_Name(BSTR* name) override { return answer(definition.name, name); }
    HRESULT get_SemiMajorAxis(double* metres) override { return answer(definition.semiMajorAxis, metres); }
    HRESULT get_Flattening(double* flattening) override { return answer(definition.flattening, flattening); }
private:
    SpheroidDefinition definition;
};

class Datum final : public ValueObject<Datum, IDatum> {
public:
    explicit Datum(const DatumDefinition& definition) : definition(definition) {}
    HRESULT get_Name(BSTR* name) override { return answer(definition.name, name); }
    // S_FALSE and a null pointer if the semi-major axis is zero or less. S_FALSE counts as
    // success, so callers have to check the pointer.
    HRESULT get_Spheroid(IUnknown** spheroid) override {
        RETURN_IF_FAILED(answer(nullptr, spheroid));
        if (definition.spheroid.semiMajorAxis <= 0) return S_FALSE;
        // detach() hands the reference over to the caller, who has to release it.
        return guarded([&] { *spheroid = makeObject<Spheroid>(definition.spheroid).detach(); });
    }
    bool equals(const Datum& other) const { return definition.sameAs(other.definition); }
private:
    DatumDefinition definition;
};

class VerticalDatum final : public ValueObject<VerticalDatum, IVerticalDatum> {
public:
    explicit VerticalDatum(const String& name) : name(name) {}
    HRESULT get_Name(BSTR* out) override { return answer(name, out); }
    // Case doesn't count: "EGM96 geoid" equals "EGM96 Geoid".
    bool equals(const VerticalDatum& other) const { return name.CompareNoCase(other.name) == 0; }
private:
    String name;
};

class PrimeMeridian final : public ComObject<PrimeMeridian, IPrimeMeridian> {
public:
    PrimeMeridian(const String& name, double longitude) : name(name), longitude(longitude) {}
    HRESULT get_Name(BSTR* out) override { return answer(name, out); }
    HRESULT get_Longitude(double* degrees) override { return answer(longitude, degrees); }
private:
    String name;
    double longitude;
};

}

ComPtr<IUnit> makeUnit(const UnitDefinition& definition) {
    if (definition.angular) return makeObject<AngularUnit>(definition);
    return makeObject<LinearUnit>(definition);
}
ComPtr<IDatum> makeDatum(const DatumDefinition& definition) { return makeObject<Datum>(definition); }
ComPtr<IPrimeMeridian> makeMeridian(const String& name, double longitude) { return makeObject<PrimeMeridian>(name, longitude); }

HRESULT VerticalSystem::get_Name(BSTR* name) { return answer(definition ? definition->name : String(), name); }
HRESULT VerticalSystem::get_FactoryCode(int32_t* code) { return answer(definition ? definition->code : 0, code); }

// S_OK with a null pointer if there is no definition or its datum has no name.
HRESULT VerticalSystem::get_Datum(IUnknown** datum) {
    RETURN_IF_FAILED(answer(nullptr, datum));
    if (!definition || definition->datumName.IsEmpty()) return S_OK;
    return guarded([&] {
        // Ellipsoidal heights refer to a geodetic datum with a spheroid, so the object is an
        // IDatum; for other heights it is an IVerticalDatum, which is compared by name only.
        if (definition->ellipsoidal) *datum = makeObject<Datum>(definition->geodeticDatum).detach()->asUnknown();
        else *datum = makeObject<VerticalDatum>(definition->datumName).detach()->asUnknown();
    });
}

HRESULT VerticalSystem::get_CoordinateUnit(ILinearUnit** unit) {
    RETURN_IF_FAILED(answer(nullptr, unit));
    return guarded([&] { if (definition) *unit = makeObject<LinearUnit>(definition->unit).detach(); });
}

HRESULT VerticalSystem::get_VerticalShift(double* shift) { return answer(definition ? definition->shift : 0.0, shift); }
// 1 is up, -1 is down. An undefined system counts as up.
HRESULT VerticalSystem::get_Direction(int32_t* direction) { return answer(definition ? definition->direction : 1, direction); }
HRESULT VerticalSystem::get_AuthorityName(BSTR* name) { return answer(definition ? definition->authority : String(), name); }
HRESULT VerticalSystem::get_AuthorityCode(int32_t* code) { return get_FactoryCode(code); }

HRESULT VerticalSystem::get_IsEllipsoidal(VARIANT_BOOL* ellipsoidal) {
    return answer(definition && definition->ellipsoidal, ellipsoidal);
}

bool VerticalSystem::equals(const VerticalSystem& other) const {
    // Equal pointers include two undefined systems; an undefined system never equals a defined
    // one.
    return definition == other.definition || (definition && other.definition && definition->sameAs(*other.definition));
}

// The order has to match load(). The shift is written separately because PROJ's text lacks it. An
// undefined system becomes an empty text and the shift 0.
HRESULT VerticalSystem::save(IStream* stream) const {
    RETURN_IF_FAILED(HxStreamWrite(stream, uint8_t(1)));
    RETURN_IF_FAILED(HxStreamWrite(stream, definition ? String816(definition->text) : String()));
    return HxStreamWrite(stream, definition ? definition->shift : 0.0);
}

// A failed read or another version leaves the current definition as it is. A text that yields no
// vertical system clears it and returns E_FAIL.
HRESULT VerticalSystem::load(IStream* stream) {
    uint8_t version = 0;
    String text;
    double shift = 0;
    RETURN_IF_FAILED(HxStreamRead(stream, version));
    if (version != 1) return E_FAIL;
    RETURN_IF_FAILED(HxStreamRead(stream, text));
    RETURN_IF_FAILED(HxStreamRead(stream, shift));
    definition = text.IsEmpty() ? nullptr : verticalFromText(text.ToUtf8(), shift);
    return definition || text.IsEmpty() ? S_OK : E_FAIL;
}

}
