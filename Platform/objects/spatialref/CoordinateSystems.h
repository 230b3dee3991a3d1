/*
 * Builds the spatial reference objects in layers of class templates. The lowest layer answers the
 * domain, resolution and tolerance calls from one CoordinateDomain; the next adds a pointer to a
 * system definition and an optional vertical system; the final classes cover geographic, projected
 * and unknown systems. The templates reach the final class through self(), whose metre() scales
 * the default tolerance and resolution. A projected system keeps its left longitude in a
 * geographic system of its own.
 */
#pragma once
#include <cmath>
#include "objects/property/ValueObject.h"
#include "objects/spatialref/DefinedSystem.h"
#include "objects/spatialref/ReferenceParts.h"
#include "objects/spatialref/spatialref.h"

inline namespace tessarin {

// Settings of any spatial reference: the domain, resolution and tolerance of its coordinates. Comparisons ignore them.
struct CoordinateDomain {
    WKSEnvelope xy;
    // In coordinate units, not metres. NaN means that none has been set yet.
    double tolerance = NAN;
    // hasZ and hasM record only that a Z or M domain was given; its origin and units are not kept
    // here.
    bool hasZ = false, hasM = false, highPrecision = false;

    // units is the number of steps per coordinate unit, the inverse of the resolution: a
    // resolution of 0.0001 gives 10000.
    void putOriginAndUnits(double falseX, double falseY, double units);
    HRESULT save(IStream* stream) const;
    HRESULT load(IStream* stream);
};

// The methods of ISpatialReference that all kinds share. Self supplies get_Name, get_FactoryCode, and metre(): coordinate units per metre.
template <class Self, class Kind, class... Others> class SpatialReference : public PersistentObject<Self, Kind, Others...> {
public:
    HRESULT QueryXYDomain(double* xmin, double* xmax, double* ymin, double* ymax) override {
        if (!xmin || !xmax || !ymin || !ymax) return E_POINTER;
        *xmin = domain.xy.xmin;
        *xmax = domain.xy.xmax;
        *ymin = domain.xy.ymin;
        *ymax = domain.xy.ymax;
        // The four values are written even for an empty domain, so callers have to check for
        // S_FALSE before they use them.
        return domain.xy.IsEmpty() ? S_FALSE : S_OK;
    }
    HRESULT PutXYDomain(double xmin, double xmax, double ymin, double ymax) override {
        // Negated so that NaN fails as well, since a comparison with NaN is false. A domain
        // without width or height, such as 5 to 5, is refused too.
        if (!(xmin < xmax && ymin < ymax)) return E_INVALIDARG;
        domain.xy = {xmin, ymin, xmax, ymax};
        return S_OK;
    }
    HRESULT get_HasXYDomain(VARIANT_BOOL* defined) override { return answer(!domain.xy.IsEmpty(), defined); }
    HRESULT get_HasZDomain(VARIANT_BOOL* defined) override { return answer(domain.hasZ, defined); }
    HRESULT get_HasMDomain(VARIANT_BOOL* defined) override { return answer(domain.hasM, defined); }
    HRESULT PutXYOriginAndUnits(double falseX, double falseY, double units) override {
        // Zero, negative and NaN units are refused before anything is changed, because the
        // resolution is their inverse.
        if (!(units > 0) || !std::isfinite(falseX) || !std::isfinite(falseY)) return E_INVALIDARG;
        domain.putOriginAndUnits(falseX, falseY, units);
        return S_OK;
    }
    // The false origin is dropped. Valid units alone mark the Z domain as present, which
    // get_HasZDomain then reports.
    HRESULT PutZOriginAndUnits(double, double units) override { return define(domain.hasZ, units); }
    HRESULT PutMOriginAndUnits(double, double units) override { return define(domain.hasM, units); }
    HRESULT get_XYTolerance(double* tolerance) override { return answer(domain.tolerance, tolerance); }
    HRESULT put_XYTolerance(double tolerance) override {
        domain.tolerance = tolerance;
        return S_OK;
    }
    HRESULT SetDefaultXYTolerance() override {
        // One millimetre in coordinate units. With a unit of 0.3048 m, metre() is about 3.2808 and
        // the tolerance about 0.0032808.
        domain.tolerance = 0.001 * this->self().metre();
        return S_OK;
    }
    HRESULT SetDefaultXYResolution() override {  // the domain is centred on the origin
        domain.highPrecision = true;
        // A tenth of a millimetre per step, with 2^52 steps on either side of the origin. That
        // makes 2^53 steps in all, and a double holds whole numbers up to 2^53 exactly. Where
        // metre() is 1, the domain starts at about -450359962737.05 and has 10000 units.
        const double resolution = 0.0001 * this->self().metre(), half = 4503599627370496.0 * resolution;
        domain.putOriginAndUnits(-half, -half, 1 / resolution);
        return S_OK;
    }

protected:
    // Derived classes use it directly: put_HighPrecision writes to it, and for UnknownSystem it is
    // the whole saved state.
    CoordinateDomain domain;

private:
    // Takes the flag by reference so that Z and M share one check. Refused units leave the flag as
    // it was, so a domain defined earlier stays defined.
    static HRESULT define(bool& has, double units) {
        if (!(units > 0)) return E_INVALIDARG;
        has = true;
        return S_OK;
    }
};

// Common base of geographic and projected systems.
template <class Self, class Kind, class... Others> class EarthSystem
    : public SpatialReference<Self, Kind, IVerticalAccess, IPrecisionSwitch, ISpatialReferenceExport, IProjectionFileText, IDefinedSystem,
                              Others...> {
public:
    // An undefined system answers with an empty name here, and with code 0 below, instead of an
    // error.
    HRESULT get_Name(BSTR* name) override { return answer(system ? system->name : String(), name); }
    HRESULT get_FactoryCode(int32_t* code) override { return answer(system ? system->code : 0, code); }
    HRESULT get_VerticalCoordinateSystem(IVerticalCoordinateSystem** out) override { return vertical.copyTo(out); }
    HRESULT putref_VerticalCoordinateSystem(IVerticalCoordinateSystem* newSystem) override {
        vertical = newSystem;
        return S_OK;
    }
    HRESULT put_HighPrecision(VARIANT_BOOL high) override {
        this->domain.highPrecision = high != 0;
        return S_OK;
    }
    HRESULT get_HighPrecision(VARIANT_BOOL* high) override { return answer(this->domain.highPrecision, high); }
    HRESULT Export(BSTR* text, int32_t* bytes) override;
    HRESULT ExportPrj(BSTR* text) override;
    HRESULT ExportGridPrj(BSTR* text) override { return ExportPrj(text); }

    const SystemDefinition* definition() override { return system; }
    const VerticalDefinition* verticalDefinition() override {
        // Only a VerticalSystem carries a definition. The cast gives null both for no vertical
        // system and for another implementation of the interface, so callers treat the two alike.
        const auto* verticalSystem = dynamic_cast<const VerticalSystem*>(vertical.get());
        return verticalSystem ? verticalSystem->definition : nullptr;
    }

    bool equals(const Self& other) const;
    HRESULT save(IStream* stream) const;
    HRESULT load(IStream* stream);

protected:
    // A plain pointer has no part in the lifetime of the definition, which therefore has to
    // outlive this object.
    const SystemDefinition* system = nullptr;  // null while undefined
    ComPtr<IVerticalCoordinateSystem> vertical;
};

class GeographicSystem final
    : public EarthSystem<GeographicSystem, IGeographicCoordinateSystem, ISpatialReferenceComparison, IGeographicHorizon> {
public:
    static constexpr GUID classId = CLSID_GeographicCoordinateSystem;
    GeographicSystem() = default;
    GeographicSystem(const SystemDefinition* definition, const VerticalDefinition* verticalDefinition);

    HRESULT get_Datum(IDatum** datum) override;
    HRESULT get_PrimeMeridian(IPrimeMeridian** meridian) override;
    HRESULT get_CoordinateUnit(IUnit** unit) override;
    HRESULT IsEqualWithNames(ISpatialReference* other, VARIANT_BOOL* equal) override;
    HRESULT IsEqualNoNames(ISpatialReference* other, int32_t option, VARIANT_BOOL* equal) override;
    HRESULT get_LeftLongitude(VARIANT_BOOL inDegrees, double* longitude) override;
    HRESULT put_LeftLongitude(VARIANT_BOOL inDegrees, double longitude) override;
    HRESULT QueryHorizon(WKSEnvelope* horizon) override;
    HRESULT FitLongitudeRange(double xmin, double ymin, double xmax, double ymax) override;

    double leftLongitude() override { return left; }
    void putLeftLongitude(double degrees) { left = degrees; }
    double metre() const;
    void define(const SystemDefinition* definition) { system = definition; }
    // Tells the two kinds of definition apart; ProjectedSystem accepts exactly those that are
    // refused here.
    bool fits(const SystemDefinition& definition) const { return !definition.projected; }

private:
    double left = -180;  // degrees
};

class ProjectedSystem final : public EarthSystem<ProjectedSystem, IProjectedCoordinateSystem2, IProjectedHorizon> {
public:
    static constexpr GUID classId = CLSID_ProjectedCoordinateSystem;
    ProjectedSystem();
    ProjectedSystem(const SystemDefinition* definition, const VerticalDefinition* verticalDefinition);
    // Copying is written out because a memberwise copy would make both objects point to one
    // geographic system. A left longitude put into one of them would then change the other as
    // well.
    ProjectedSystem(const ProjectedSystem& other);
    ProjectedSystem& operator=(const ProjectedSystem& other);

    HRESULT get_GeographicCoordinateSystem(IGeographicCoordinateSystem** out) override;
    HRESULT get_CoordinateUnit(IUnit** unit) override;
    HRESULT IsEqualLeftLongitudeNoNames(ISpatialReference* other, VARIANT_BOOL* equal) override;
    HRESULT QueryHorizon(WKSEnvelope* horizon) override;

    // The geographic system holds the only copy of this value, so a change made through either
    // object is seen by both.
    double leftLongitude() override { return geographic->leftLongitude(); }
    void putLeftLongitude(double degrees) { geographic->putLeftLongitude(degrees); }
    // unit.factor is metres per unit, so its inverse is units per metre: 1 / 0.3048 is about
    // 3.2808. An undefined system counts as being in metres.
    double metre() const { return system ? 1 / system->unit.factor : 1; }
    void define(const SystemDefinition* definition);
    bool fits(const SystemDefinition& definition) const { return definition.projected; }

private:
    // The left longitude methods use it without a null test, so each constructor has to fill it.
    ComPtr<GeographicSystem> geographic;  // never replaced, even if another system is loaded or assigned
};

// Holds coordinate settings without any definition. It does not offer IDefinedSystem, so code that
// asks for a definition, such as the search for transformations, finds none.
class UnknownSystem final : public SpatialReference<UnknownSystem, ISpatialReference, IUnknownSpatialReference, ISpatialReferenceComparison,
                                                    IOwnPrecision, ISpatialReferenceExport> {
public:
    static constexpr GUID classId = CLSID_UnknownCoordinateSystem;
    HRESULT get_Name(BSTR* name) override { return answer(L"Unknown", name); }
    HRESULT get_FactoryCode(int32_t* code) override;
    // There are no names that could differ, so both comparisons share one answer.
    HRESULT IsEqualWithNames(ISpatialReference* other, VARIANT_BOOL* equal) override { return IsEqualNoNames(other, 0, equal); }
    HRESULT IsEqualNoNames(ISpatialReference* other, int32_t option, VARIANT_BOOL* equal) override;
    HRESULT Export(BSTR* text, int32_t* bytes) override;

    double metre() const { return 1; }
    // Two unknown systems differ at most in their domain, which comparisons ignore.
    bool equals(const UnknownSystem&) const { return true; }
    HRESULT save(IStream* stream) const { return domain.save(stream); }
    HRESULT load(IStream* stream) { return domain.load(stream); }
};

ComPtr<ISpatialReference> makeReference(const ReferenceDefinition& definition);  // a new object; null if the definition is empty

}
