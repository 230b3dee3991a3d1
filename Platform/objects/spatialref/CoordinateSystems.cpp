/*
 * Implements the geographic, projected and unknown coordinate systems around a shared
 * SystemDefinition, which supplies datum, units and text. The template EarthSystem holds what the
 * first two have in common: export as WKT through PROJ, comparison, and storage in a stream. A
 * projected system also owns a geographic one, which define keeps in step with its own definition.
 * Without a definition, getters that need one return E_PENDING. makeReference chooses the class
 * for a parsed definition.
 */
#include "objects/spatialref/CoordinateSystems.h"
#include "com/factory.h"
#include "halvex/text.h"
#include "objects/spatialref/Projection.h"

inline namespace tessarin {

static const RegisterClass<GeographicSystem> geographicRegistration{CLSID_GeographicCoordinateSystem, L"GeographicCoordinateSystem"};
static const RegisterClass<ProjectedSystem> projectedRegistration{CLSID_ProjectedCoordinateSystem, L"ProjectedCoordinateSystem"};
static const RegisterClass<UnknownSystem> unknownRegistration{CLSID_UnknownCoordinateSystem, L"UnknownCoordinateSystem"};

namespace {

// Tries the WKT types in the given order and takes the first that PROJ can express for this
// system. PROJ owns the returned string, so it is copied while crs is still alive.
HRESULT exportText(const SystemDefinition* system, const VerticalDefinition* vertical, std::initializer_list<PJ_WKT_TYPE> types,
                   String& text) {
    if (!system) return E_PENDING;
    const ProjObject crs = projSystem(*system, vertical);
    const char* const options[] = {"MULTILINE=NO", nullptr};
    for (const PJ_WKT_TYPE type : types)
        if (const char* wkt = crs ? proj_as_wkt(projContext(), crs.get(), type, options) : nullptr) {
            text = String816(wkt);
            return S_OK;
        }
    return E_FAIL;
}

// The size is in bytes, two for each UTF-16 unit: the 35 characters of the unknown system's text
// give 70. bytes may be null if the caller does not need it.
HRESULT returnExport(const String& text, BSTR* out, int32_t* bytes) {
    RETURN_IF_FAILED(answer(text, out));
    if (bytes) *bytes = int32_t(2 * Utf16Length(text));
    return S_OK;
}

// Ignores names, left longitudes and vertical systems.
HRESULT comparePlanes(ISpatialReference* a, ISpatialReference* b, VARIANT_BOOL* equal) {
    RETURN_IF_FAILED(answer(VARIANT_FALSE, equal));
    return guarded([&] {
        const auto first = query<IDefinedSystem>(a), second = query<IDefinedSystem>(b);
        // Definitions are compared directly only if both references have one. Otherwise, as with
        // an unknown system, equalReferences decides.
        const SystemDefinition *plane1 = first ? first->definition() : nullptr, *plane2 = second ? second->definition() : nullptr;
        *equal = asVariantBool(plane1 && plane2 ? plane1->sameAs(*plane2) : equalReferences(a, b));
    });
}

// References that differ are not an error: the result is S_OK with VARIANT_FALSE. Names are
// fetched only once the rest is equal.
HRESULT compare(ISpatialReference* a, ISpatialReference* b, bool withNames, VARIANT_BOOL* equal) {
    RETURN_IF_FAILED(answer(VARIANT_FALSE, equal));
    return guarded([&]() -> HRESULT {
        if (!equalReferences(a, b)) return S_OK;
        if (withNames) {
            BString first, second;
            RETURN_IF_FAILED(a->get_Name(&first));
            RETURN_IF_FAILED(b->get_Name(&second));
            if (first != second) return S_OK;
        }
        *equal = VARIANT_TRUE;
        return S_OK;
    });
}

}

// 2^31 - 1 and 2^53 - 1. A double holds every integer up to the larger one exactly.
constexpr double steps = 2147483647, fineSteps = 9007199254740991;  // of a domain

// The domain is a square with its lower left corner at the origin, as wide as the number of steps
// allows: 1000 units without high precision give 2147483647 / 1000 = 2147483.647. highPrecision
// has to be set before this call, because it selects the number of steps.
void CoordinateDomain::putOriginAndUnits(double falseX, double falseY, double units) {
    const double width = (highPrecision ? fineSteps : steps) / units;
    xy = {falseX, falseY, falseX + width, falseY + width};
}

HRESULT CoordinateDomain::save(IStream* stream) const {
    for (const double value : {xy.xmin, xy.ymin, xy.xmax, xy.ymax, tolerance}) RETURN_IF_FAILED(HxStreamWrite(stream, value));
    // One bit per flag: 1 for Z, 2 for M, 4 for high precision. A domain with Z and high
    // precision, for example, is stored as 5.
    return HxStreamWrite(stream, uint8_t(hasZ | hasM << 1 | highPrecision << 2));
}

HRESULT CoordinateDomain::load(IStream* stream) {
    for (double* value : {&xy.xmin, &xy.ymin, &xy.xmax, &xy.ymax, &tolerance}) RETURN_IF_FAILED(HxStreamRead(stream, *value));
    uint8_t flags = 0;
    RETURN_IF_FAILED(HxStreamRead(stream, flags));
    hasZ = flags & 1;
    hasM = flags & 2;
    highPrecision = flags & 4;
    return S_OK;
}

template <class Self, class Kind, class... Others> HRESULT EarthSystem<Self, Kind, Others...>::Export(BSTR* text, int32_t* bytes) {
    if (!text) return E_POINTER;
    *text = nullptr;
    return guarded([&]() -> HRESULT {
        String wkt;
        RETURN_IF_FAILED(exportText(system, verticalDefinition(), {PJ_WKT2_2019}, wkt));
        return returnExport(wkt, text, bytes);
    });
}

// Prefers the Esri dialect of WKT 1, and falls back to GDAL's for systems that PROJ cannot write
// in it.
template <class Self, class Kind, class... Others> HRESULT EarthSystem<Self, Kind, Others...>::ExportPrj(BSTR* text) {
    if (!text) return E_POINTER;
    *text = nullptr;
    return guarded([&]() -> HRESULT {
        String wkt;
        RETURN_IF_FAILED(exportText(system, verticalDefinition(), {PJ_WKT1_ESRI, PJ_WKT1_GDAL}, wkt));
        return answer(wkt, text);
    });
}

// Two systems are equal if both lack a definition or if their definitions match, and if the same
// holds for their vertical systems. The shared pointer is tested first, which saves the full
// comparison. Left longitude and domain do not count.
template <class Self, class Kind, class... Others> bool EarthSystem<Self, Kind, Others...>::equals(const Self& other) const {
    if (system != other.system && !(system && other.system && system->sameAs(*other.system))) return false;
    const auto vertical1 = query<IClone>(vertical), vertical2 = query<IClone>(other.vertical);
    VARIANT_BOOL equal = VARIANT_TRUE;
    if (vertical1 && vertical2) vertical1->IsEqual(vertical2.get(), &equal);
    return !vertical1 == !vertical2 && equal;
}

// Record: version 1, definition as text, left longitude, domain, vertical system.
template <class Self, class Kind, class... Others> HRESULT EarthSystem<Self, Kind, Others...>::save(IStream* stream) const {
    RETURN_IF_FAILED(HxStreamWrite(stream, uint8_t(1)));
    // A system without a definition is stored as an empty text, which load recognizes.
    RETURN_IF_FAILED(HxStreamWrite(stream, system ? String816(system->text) : String()));
    RETURN_IF_FAILED(HxStreamWrite(stream, const_cast<EarthSystem*>(this)->leftLongitude()));
    RETURN_IF_FAILED(this->domain.save(stream));
    return SaveObject(vertical.get(), stream, 0);
}

// Reads the fields in the order of save. The definition is parsed again from its text and has to
// suit this class, so a projected definition cannot end up in a geographic system. Up to that
// check the object is unchanged; a failure later on can leave it partly loaded.
template <class Self, class Kind, class... Others> HRESULT EarthSystem<Self, Kind, Others...>::load(IStream* stream) {
    uint8_t version = 0;
    String text;
    double longitude = 0;
    RETURN_IF_FAILED(HxStreamRead(stream, version));
    if (version != 1) return E_FAIL;
    RETURN_IF_FAILED(HxStreamRead(stream, text));
    RETURN_IF_FAILED(HxStreamRead(stream, longitude));
    if (!text.IsEmpty()) {
        const ReferenceDefinition newDefinition = referenceFromText(text.ToUtf8());
        if (!newDefinition.system || !this->self().fits(*newDefinition.system)) return E_FAIL;
        this->self().define(newDefinition.system);
    }
    this->self().putLeftLongitude(longitude);
    // The domain reset below is the one that putOriginAndUnits(0, 0, 1) creates: its xmax is
    // exactly one of the two numbers of steps. Only the rectangle is cleared, while tolerance and
    // flags stay as stored.
    RETURN_IF_FAILED(this->domain.load(stream));
    // Geodatabases store this domain where none is defined: nothing may be clipped to it.
    if (WKSEnvelope& xy = this->domain.xy; xy.xmin == 0 && xy.ymin == 0 && (xy.xmax == steps || xy.xmax == fineSteps)) xy = {};
    return LoadObject(stream, vertical);
}

GeographicSystem::GeographicSystem(const SystemDefinition* definition, const VerticalDefinition* verticalDefinition) {
    system = definition;
    if (verticalDefinition) vertical = makeObject<VerticalSystem>(verticalDefinition);
}

HRESULT GeographicSystem::get_Datum(IDatum** datum) {
    RETURN_IF_FAILED(answer(nullptr, datum));
    if (!system) return E_PENDING;
    // detach passes the reference to the caller, who has to release it.
    return guarded([&] { *datum = makeDatum(system->datum).detach(); });
}

HRESULT GeographicSystem::get_PrimeMeridian(IPrimeMeridian** meridian) {
    RETURN_IF_FAILED(answer(nullptr, meridian));
    if (!system) return E_PENDING;
    return guarded([&] { *meridian = makeMeridian(system->meridianName, system->meridianLongitude).detach(); });
}

HRESULT GeographicSystem::get_CoordinateUnit(IUnit** unit) {
    RETURN_IF_FAILED(answer(nullptr, unit));
    if (!system) return E_PENDING;
    return guarded([&] { *unit = makeUnit(system->unit).detach(); });
}

HRESULT GeographicSystem::IsEqualWithNames(ISpatialReference* other, VARIANT_BOOL* equal) { return compare(this, other, true, equal); }
HRESULT GeographicSystem::IsEqualNoNames(ISpatialReference* other, int32_t, VARIANT_BOOL* equal) {
    return comparePlanes(this, other, equal);
}

// left is kept in degrees whatever the unit of the system. In gradians, where a full turn is 400,
// a left of -180 is returned as -180 / 360 * 400 = -200, and put_LeftLongitude turns -200 back
// into -180. Without a definition there is no unit to convert to, and the value counts as degrees.
HRESULT GeographicSystem::get_LeftLongitude(VARIANT_BOOL inDegrees, double* longitude) {
    return answer(inDegrees || !system ? left : left / 360 * system->fullTurn(), longitude);
}

HRESULT GeographicSystem::put_LeftLongitude(VARIANT_BOOL inDegrees, double longitude) {
    if (!std::isfinite(longitude)) return E_INVALIDARG;
    left = inDegrees || !system ? longitude : longitude * 360 / system->fullTurn();
    return S_OK;
}

// One full turn from the left longitude, in the unit of the system. With left = -180 this is -180
// to 180 in degrees, but -200 to 200 in gradians, with latitudes from -100 to 100.
HRESULT GeographicSystem::QueryHorizon(WKSEnvelope* horizon) {
    if (!horizon) return E_POINTER;
    const double unit = system ? system->fullTurn() / 360 : 1;
    *horizon = {left * unit, -90 * unit, (left + 360) * unit, 90 * unit};
    return S_OK;
}

// Moves the left longitude so that the range from xmin to xmax lies within one turn; latitudes
// play no part. The present value is kept if it fits. Otherwise 170 to 190 selects 0, and -190 to
// 10 selects -190, as neither -180 nor 0 fits.
HRESULT GeographicSystem::FitLongitudeRange(double xmin, double, double xmax, double) {
    const double unit = system ? system->fullTurn() / 360 : 1;
    const double west = xmin / unit, east = xmax / unit;
    if (!std::isfinite(west) || !std::isfinite(east)) return E_INVALIDARG;
    const auto fits = [&](double start) { return west >= start && east <= start + 360; };
    if (fits(left)) return S_OK;
    for (const double start : {-180.0, 0.0, std::floor(west), west})  // the customary ranges first
        if (fits(start) || start == west) {
            left = start;
            break;
        }
    return S_OK;
}

// The length of one metre along the equator, in the angular unit of the system, whose factor is in
// radians. In degrees with a radius of 6378137 this is 1 / 111319.5, about 0.000009. Radius and
// unit have defaults, so it also works without a definition.
double GeographicSystem::metre() const {
    const double radius = system && system->datum.spheroid.semiMajorAxis > 0 ? system->datum.spheroid.semiMajorAxis : 6378137.0;
    return 1 / (radius * (system ? system->unit.factor : M_PI / 180));
}

// Every constructor creates the geographic system, because define and the assignment use it
// without a null check. The constructor with a definition therefore delegates to this one first.
ProjectedSystem::ProjectedSystem() : geographic(makeObject<GeographicSystem>()) {}

ProjectedSystem::ProjectedSystem(const SystemDefinition* definition, const VerticalDefinition* verticalDefinition) : ProjectedSystem() {
    define(definition);
    if (verticalDefinition) vertical = makeObject<VerticalSystem>(verticalDefinition);
}

// Copies the geographic system as well. If both shared one object, a change of the left longitude
// in the copy would also move the original.
ProjectedSystem::ProjectedSystem(const ProjectedSystem& other)
    : EarthSystem(other), geographic(makeObject<GeographicSystem>(*other.geographic)) {}

// Assigns into the existing geographic object and does not replace it, so interfaces that callers
// already hold still belong to this system.
ProjectedSystem& ProjectedSystem::operator=(const ProjectedSystem& other) {
    EarthSystem::operator=(other);
    *geographic = *other.geographic;
    return *this;
}

void ProjectedSystem::define(const SystemDefinition* definition) {
    system = definition;
    geographic->define(definition ? definition->geographic : nullptr);
}

// Returns the inner object itself, not a copy: what the caller changes in it also changes this
// projected system.
HRESULT ProjectedSystem::get_GeographicCoordinateSystem(IGeographicCoordinateSystem** out) {
    return ComPtr<IGeographicCoordinateSystem>(geographic).copyTo(out);
}

HRESULT ProjectedSystem::get_CoordinateUnit(IUnit** unit) {
    RETURN_IF_FAILED(answer(nullptr, unit));
    if (!system) return E_PENDING;
    return guarded([&] { *unit = makeUnit(system->unit).detach(); });
}

HRESULT ProjectedSystem::IsEqualLeftLongitudeNoNames(ISpatialReference* other, VARIANT_BOOL* equal) {
    return comparePlanes(this, other, equal);
}

// Unlike a geographic system, which falls back to degrees, a projection has no horizon without a
// definition.
HRESULT ProjectedSystem::QueryHorizon(WKSEnvelope* horizon) {
    if (!horizon) return E_POINTER;
    if (!system) return E_PENDING;
    return guarded([&] { *horizon = system->horizon(); });
}

HRESULT UnknownSystem::get_FactoryCode(int32_t* code) { return answer(0, code); }
HRESULT UnknownSystem::IsEqualNoNames(ISpatialReference* other, int32_t, VARIANT_BOOL* equal) { return comparePlanes(this, other, equal); }
HRESULT UnknownSystem::Export(BSTR* text, int32_t* bytes) {
    if (!text) return E_POINTER;
    *text = nullptr;
    return guarded([&] { return returnExport(L"LOCAL_CS[\"Unknown\",UNIT[\"metre\",1]]", text, bytes); });
}

// The unknown system is tested first, as it needs no definition. A result of null means that there
// is neither a definition nor an explicit unknown system, so callers have to check for it.
ComPtr<ISpatialReference> makeReference(const ReferenceDefinition& definition) {
    if (definition.isUnknown) return makeObject<UnknownSystem>();
    if (!definition.system) return nullptr;
    if (definition.system->projected) return makeObject<ProjectedSystem>(definition.system, definition.vertical);
    return makeObject<GeographicSystem>(definition.system, definition.vertical);
}

}
