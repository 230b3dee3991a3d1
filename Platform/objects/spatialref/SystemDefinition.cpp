/*
 * Turns codes and texts into definitions of coordinate systems and vertical systems; PROJ parses
 * them, and its database supplies what a text leaves out. referenceFromCode() and
 * referenceFromText() look in shared tables first. On a miss, PROJ creates the system,
 * defineReference() splits it into plane and heights, and defineSystem() and defineVertical() fill
 * in the definitions. Stored definitions live until the process ends, so callers may keep the
 * pointers. They hold texts and numbers instead of PROJ objects, which projSystem() creates again
 * when they are needed.
 */
#include "objects/spatialref/SystemDefinition.h"
#include <proj_experimental.h>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <map>
#include <numbers>
#include <shared_mutex>
#include <unordered_map>
#include "halvex/text.h"

inline namespace tessarin {

namespace {

// Radians per degree. Units are compared with it by ==, which works because unitOf() replaces a
// factor that is almost the same by the one in the table.
constexpr double degree = 0.017453292519943295;

struct KnownUnit {
    int32_t code;
    double factor;
    bool angular;
    const wchar_t *name, *abbreviation;
};
// Units that callers distinguish by code or exact factor. Sears, Benoit and the others are written as they were defined: in inches per
// metre.
constexpr KnownUnit knownUnits[] = {
    {9001, 1.0, false, L"metre", L"m"},
    {9002, 0.3048, false, L"foot", L"ft"},
    {9003, 1200.0 / 3937.0, false, L"US survey foot", L"us-ft"},
    {9036, 1000.0, false, L"kilometre", L"km"},
    {1033, 0.01, false, L"centimetre", L"cm"},
    {1025, 0.001, false, L"millimetre", L"mm"},
    {109005, 0.1, false, L"decimetre", L"dm"},
    {9096, 0.9144, false, L"yard", L"yd"},
    {9093, 1609.344, false, L"Statute mile", L"mi"},
    {9030, 1852.0, false, L"nautical mile", L"nmi"},
    {9005, 0.3047972654, false, L"Clarke's foot", L""},
    {9035, 5280 * 1200.0 / 3937.0, false, L"US survey mile", L"us-mi"},
    {9037, 0.9143917962, false, L"Clarke's yard", L""},
    {9038, 20.1166195164, false, L"Clarke's chain", L""},
    {9039, 0.201166195164, false, L"Clarke's link", L""},
    {9040, 36 / 39.370147, false, L"British yard (Sears 1922)", L""},
    {9041, 12 / 39.370147, false, L"British foot (Sears 1922)", L""},
    {9042, 792 / 39.370147, false, L"British chain (Sears 1922)", L""},
    {9062, 792 / 39.370113, false, L"British chain (Benoit 1895 B)", L""},
    {9084, 36 / 39.370142, false, L"Indian yard", L""},
    {9085, 0.91439523, false, L"Indian yard (1937)", L""},
    {9094, 6378300.0 / 20926201.0, false, L"Gold Coast foot", L""},
    {9301, 20.116756, false, L"British chain (Sears 1922 truncated)", L""},
    {109002, 3600.0 / 3937.0, false, L"US survey yard", L"us-yd"},
    {109009, 100.0 / 3937.0, false, L"US survey inch", L"us-in"},
    {109030, 50000.0, false, L"50 kilometres", L""},
    {109031, 150000.0, false, L"150 kilometres", L""},
    {9102, degree, true, L"degree", L"deg"},
    {9105, std::numbers::pi / 200, true, L"grad", L"grad"},
    {9101, 1.0, true, L"radian", L"rad"},
    {9103, degree / 60, true, L"arc-minute", L"min"},
    {9104, degree / 3600, true, L"arc-second", L"sec"},
};

String asString(const char* text) { return text ? String816(text) : String(); }

// Factors read from texts have 12 digits or more, which is enough to distinguish all units.
UnitDefinition unitOf(double factor, bool angular, const char* name, const char* code) {
    // A match takes over the name, code and exact factor of the table. The tolerance is relative:
    // 0.0174532925199433 becomes exactly `degree`, while foot and US survey foot, 0.3048 and
    // 0.3048006, differ by two millionths and stay apart. The kind has to match, too: metre and
    // radian both have the factor 1.
    for (const KnownUnit& unit : knownUnits)
        if (unit.angular == angular && std::abs(unit.factor - factor) <= 1e-10 * factor)
            return {unit.name, unit.abbreviation, unit.code, unit.factor, angular};
    // An unlisted unit keeps the factor and name that PROJ reports, and its code or 0.
    return {asString(name), L"", code ? std::atoi(code) : 0, factor, angular};
}

struct Axis {
    UnitDefinition unit;
    std::string name, direction;
};
// Reads the first axis only; its unit is taken for the whole system. Empty if PROJ can't supply
// the axis.
Axis firstAxis(const PJ* crs) {
    PJ_CONTEXT* context = projContext();
    const ProjObject coordinates(proj_crs_get_coordinate_system(context, crs));
    double factor = 1;
    const char *name = nullptr, *direction = nullptr, *unitName = nullptr, *unitCode = nullptr;
    if (!coordinates
        || !proj_cs_get_axis_info(context, coordinates.get(), 0, &name, nullptr, &direction, &factor, &unitName, nullptr, &unitCode))
        return {};
    const bool angular = proj_get_type(crs) == PJ_TYPE_GEOGRAPHIC_2D_CRS || proj_get_type(crs) == PJ_TYPE_GEOGRAPHIC_3D_CRS;
    // Copied into strings because PROJ's texts belong to `coordinates`, which is released on
    // return.
    return {unitOf(factor, angular, unitName, unitCode), name ? name : "", direction ? direction : ""};
}

// Such as "EPSG:6326". Empty for a null object or if either half is missing.
std::string identifierOf(const PJ* object) {
    const char* authority = object ? proj_get_id_auth_name(object, 0) : nullptr;
    const char* code = object ? proj_get_id_code(object, 0) : nullptr;
    return authority && code ? std::string(authority) + ":" + code : std::string();
}

// 0 unless the whole code is a number: "5703" gives 5703, "57a" gives 0.
int32_t codeOf(const PJ* object) {
    const char* code = proj_get_id_code(object, 0);
    char* end = nullptr;
    const long number = code ? std::strtol(code, &end, 10) : 0;
    return code && *end == 0 ? int32_t(number) : 0;
}

SpheroidDefinition spheroidOf(const PJ* object) {
    const ProjObject ellipsoid(proj_get_ellipsoid(projContext(), object));
    if (!ellipsoid) return {};
    double semiMajorAxis = 0, inverseFlattening = 0;
    proj_ellipsoid_get_parameters(projContext(), ellipsoid.get(), &semiMajorAxis, nullptr, nullptr, &inverseFlattening);
    // A sphere has the inverse flattening 0 in PROJ; its flattening is 0 as well and can't be
    // computed by the division.
    return {asString(proj_get_name(ellipsoid.get())), semiMajorAxis, inverseFlattening ? 1 / inverseFlattening : 0};
}

// A datum ensemble, such as that of WGS 84, is turned into a single datum by PROJ here. Without a
// datum, only the spheroid is filled in.
DatumDefinition datumOf(const PJ* crs) {
    const ProjObject datum(proj_crs_get_datum_forced(projContext(), crs));
    if (!datum) return {L"", "", spheroidOf(crs)};
    return {asString(proj_get_name(datum.get())), identifierOf(datum.get()), spheroidOf(crs)};
}

// Empty if PROJ can't write the object in this form. The default form is the key of the tables and
// the text from which projSystem() creates the system again, so it has to describe the system
// completely.
std::string textOf(const PJ* crs, PJ_WKT_TYPE type = PJ_WKT2_2019) {
    const char* const options[] = {"MULTILINE=NO", nullptr};
    const char* text = proj_as_wkt(projContext(), crs, type, options);
    return text ? text : "";
}

// Equal except for the order of the axes, which is always normalised.
bool sameCoordinates(const PJ* a, const PJ* b) {
    PJ_CONTEXT* context = projContext();
    const ProjObject first(proj_normalize_for_visualization(context, a)), second(proj_normalize_for_visualization(context, b));
    return first && second
           && proj_is_equivalent_to_with_ctx(context, first.get(), second.get(), PJ_COMP_EQUIVALENT_EXCEPT_AXIS_ORDER_GEOGCRS);
}

// The system in PROJ's database that equals one read from text, or empty.
ProjObject registeredSystem(const PJ* crs) {
    PJ_CONTEXT* context = projContext();
    for (const char* authority : {"EPSG", "ESRI"}) {
        const ProjList candidates(proj_identify(context, crs, authority, nullptr, nullptr));
        const int count = candidates ? proj_list_get_count(candidates.get()) : 0;
        for (int i = 0; i < count; ++i) {
            ProjObject candidate(proj_list_get(context, candidates.get(), i));
            // proj_identify() also returns systems that are merely similar, so a candidate counts
            // only if its coordinates are the same. EPSG is searched before ESRI.
            if (sameCoordinates(crs, candidate.get())) return candidate;
        }
    }
    return {};
}

// A parameter of a projection, in radians or metres, identified by its possible codes or names.
double parameterOf(const PJ* conversion, std::initializer_list<const char*> codes, double defaultValue) {
    const int count = conversion ? proj_coordoperation_get_param_count(projContext(), conversion) : 0;
    for (int i = 0; i < count; ++i) {
        const char *name = nullptr, *code = nullptr;
        double value = 0, unit = 0;
        if (!proj_coordoperation_get_param(projContext(), conversion, i, &name, nullptr, &code, &value, nullptr, &unit, nullptr, nullptr,
                                           nullptr, nullptr))
            continue;
        // The name counts only if the parameter has no code. The unit's factor converts the value:
        // 9 degrees become 9 * 0.01745 = 0.157 radians.
        for (const std::string identifier : codes)
            if (identifier == (code && *code ? code : name)) return value * unit;
    }
    return defaultValue;
}

// One lock guards all four maps. It is held for a lookup or an insertion, not while PROJ works, so
// defineSystem() can call itself, and two threads may define the same text at once.
struct Tables {
    std::shared_mutex lock;
    std::unordered_map<std::string, const SystemDefinition*> systems;     // by their own text
    std::unordered_map<std::string, const VerticalDefinition*> verticals;
    std::unordered_map<std::string, ReferenceDefinition> references;      // by the text or code that callers gave
    std::map<std::pair<const SystemDefinition*, const SystemDefinition*>, bool> equalities;
};
Tables& definitionTables() {
    // Never destroyed, so definitions remain usable for code that still runs while the process
    // ends.
    static Tables* const tables = new Tables;
    return *tables;
}

constexpr size_t longestText = 64 << 10;  // definitions stay until the process ends: others hold plain pointers to them

// Returns a copy, or an empty value if the key is missing. A stored `false` would look like a
// missing entry, which is why SystemDefinition::sameAs() searches the equalities itself.
template <class Map> typename Map::mapped_type find(const Map& map, const typename Map::key_type& key) {
    const std::shared_lock guard(definitionTables().lock);
    const auto found = map.find(key);
    return found == map.end() ? typename Map::mapped_type{} : found->second;
}
// Keeps an existing value.
template <class Map, class Value> typename Map::mapped_type keep(Map& map, const typename Map::key_type& key, Value value) {
    const std::unique_lock guard(definitionTables().lock);
    // emplace() ignores the new value if another thread was faster. Callers have to go on with the
    // returned value instead of their own.
    return map.emplace(key, value).first->second;
}

const SystemDefinition* defineSystem(const PJ* crs);

// The same geographic system with angles in degrees. The new definition is in degrees itself, so
// the mutual calls with defineSystem() end. If PROJ can't convert the system, it is returned
// unchanged, in its own unit.
const SystemDefinition* withDegrees(const PJ* geographic, const SystemDefinition* system) {
    if (system->unit.factor == degree) return system;
    const ProjObject degreeSystem(proj_crs_alter_cs_angular_unit(projContext(), geographic, "degree", degree, "EPSG", "9122"));
    const SystemDefinition* definition = degreeSystem ? defineSystem(degreeSystem.get()) : nullptr;
    return definition && definition->unit.factor == degree ? definition : system;
}

// Returns the shared definition of a projected or geographic system. If it is new, the definitions
// it refers to are created as well: the registered equal, the geographic base and the variant in
// degrees. Null if PROJ can't write the system as text or if a projected system has no usable
// base.
const SystemDefinition* defineSystem(const PJ* crs) {
    PJ_CONTEXT* context = projContext();
    const std::string text = textOf(crs);
    if (text.empty()) return nullptr;
    if (const SystemDefinition* found = find(definitionTables().systems, text)) return found;

    ProjObject sourceCrs;  // without a datum shift that the text contains
    // The text keeps the shift, so a bound system has a definition of its own, but name, unit,
    // datum and code are those of the system inside.
    if (proj_get_type(crs) == PJ_TYPE_BOUND_CRS) sourceCrs.reset(proj_get_source_crs(context, crs));
    const PJ* system = sourceCrs ? sourceCrs.get() : crs;

    auto definition = std::make_unique<SystemDefinition>();
    definition->text = text;
    definition->name = asString(proj_get_name(system));
    definition->projected = proj_get_type(system) == PJ_TYPE_PROJECTED_CRS;
    definition->unit = firstAxis(system).unit;
    definition->datum = datumOf(system);
    if (const ProjObject meridian{proj_get_prime_meridian(context, system)}) {
        double longitude = 0, factor = degree;
        proj_prime_meridian_get_parameters(context, meridian.get(), &longitude, &factor, nullptr);
        definition->meridianName = asString(proj_get_name(meridian.get()));
        // In degrees, whatever the unit: Paris, at 2.5969213 grads, becomes 2.5969213 * 0.9 =
        // 2.33722917.
        definition->meridianLongitude = longitude * factor / degree;
    }
    double west, south, east, north;
    // PROJ reports -1000 for unknown bounds. An area across the antimeridian has its east below
    // its west; 170 to -170 becomes 170 to 190, so xmin stays below xmax.
    if (proj_get_area_of_use(context, system, &west, &south, &east, &north, nullptr) && west >= -360)
        definition->areaOfUse = WKSEnvelope{west, south, east < west ? east + 360 : east, north};

    definition->code = codeOf(system);
    // A system is its own canonical one unless an equal is found in the database. sameAs()
    // compares these pointers first.
    definition->canonical = definition.get();
    // A system with a code needs no search. A bound system is searched for even so, to tie it to
    // the registered form of the system inside.
    if (const ProjObject original{definition->code && !sourceCrs ? nullptr : registeredSystem(system)}) {
        // With the same text, the registered system is the one being defined here, and there is
        // nothing to take over from it.
        if (textOf(original.get()) != text)
            if (const SystemDefinition* knownSystem = defineSystem(original.get())) {
                // Code and area come from the registered system, as a text often lacks them. Name,
                // unit and datum remain those of the text.
                definition->code = knownSystem->code;
                definition->canonical = knownSystem;
                definition->areaOfUse = knownSystem->areaOfUse;
            }
    }
    if (definition->projected) {
        const ProjObject conversion(proj_crs_get_coordoperation(context, system));
        // of the natural origin, the projection's centre, the false origin, the origin
        const double longitude = parameterOf(conversion.get(), {"8802", "8812", "8822", "8833", "lon_0"}, NAN);
        // The parameter counts from the system's prime meridian, the sum from Greenwich. It is NaN
        // if the projection has none of these parameters.
        definition->centralMeridian = definition->meridianLongitude + longitude / degree;
        // From metres to the system's unit: 500000 m are 500000 / (1200 / 3937) = 1640416.67 US
        // survey feet.
        definition->falseEasting = parameterOf(conversion.get(), {"8806", "8816", "8826"}, 0) / definition->unit.factor;
        const ProjObject base(proj_crs_get_geodetic_crs(context, system));
        definition->geographic = base ? defineSystem(base.get()) : nullptr;
        if (!definition->geographic) return nullptr;
        definition->inDegrees = definition->geographic->inDegrees;
    } else {
        // A geographic system is its own base, so this pointer can be followed without looking at
        // `projected`.
        definition->geographic = definition.get();
        definition->inDegrees = withDegrees(system, definition.get());
    }
    // From here on, other threads can find the definition, so its fields have to be complete.
    const SystemDefinition* entry = keep(definitionTables().systems, text, definition.get());
    // release() leaves a stored definition to the table for good. If another thread stored the
    // same text first, its definition is returned and this one is deleted.
    return entry == definition.get() ? definition.release() : entry;
}

// The geodetic datum of ellipsoidal heights, found by its name or an alias, often prefixed with "D_".
DatumDefinition geodeticDatum(const std::string& name) {
    PJ_CONTEXT* context = projContext();
    const PJ_TYPE types[] = {PJ_TYPE_GEODETIC_REFERENCE_FRAME, PJ_TYPE_DATUM_ENSEMBLE};
    for (const std::string& candidate : {name, "D_" + name}) {
        // Only exact names count, and one result is enough.
        const ProjList found(proj_create_from_name(context, nullptr, candidate.c_str(), types, 2, 0, 1, nullptr));
        if (!found || proj_list_get_count(found.get()) == 0) continue;
        const ProjObject datum(proj_list_get(context, found.get(), 0));
        // The spheroid of an ensemble is that of its first member; the identifier remains that of
        // the ensemble.
        const ProjObject member(
            proj_get_type(datum.get()) == PJ_TYPE_DATUM_ENSEMBLE ? proj_datum_ensemble_get_member(context, datum.get(), 0) : nullptr);
        String datumName = asString(proj_get_name(datum.get()));
        datumName.Replace(L" ensemble", L"");
        return {datumName, identifierOf(datum.get()), spheroidOf(member ? member.get() : datum.get())};
    }
    // An unknown datum keeps its name. Without an identifier, sameAs() compares it by name and
    // spheroid.
    return {String816(name), "", {}};
}

// Works like defineSystem(). PROJ's text lacks the shift, so it is added to the key: the same
// system with the shifts 0 and 2 has two definitions.
const VerticalDefinition* defineVertical(const PJ* crs, double shift) {
    PJ_CONTEXT* context = projContext();
    const std::string text = textOf(crs);
    const std::string key = shift ? text + std::to_string(shift) : text;
    if (text.empty()) return nullptr;
    if (const VerticalDefinition* found = find(definitionTables().verticals, key)) return found;

    auto definition = std::make_unique<VerticalDefinition>();
    definition->text = text;
    definition->name = asString(proj_get_name(crs));
    definition->shift = shift;
    const Axis axis = firstAxis(crs);
    definition->unit = axis.unit;
    // Without its first letter, the word matches "Ellipsoidal" and "ellipsoidal".
    definition->ellipsoidal = axis.name.find("llipsoidal") != std::string::npos;
    // Anything but "down" counts as up, even a missing direction.
    definition->direction = axis.direction == "down" ? -1 : 1;
    const ProjObject datum(proj_crs_get_datum_forced(context, crs));
    const std::string datumName = datum && proj_get_name(datum.get()) ? proj_get_name(datum.get()) : "";
    definition->datumName = String816(datumName);
    if (definition->ellipsoidal) definition->geodeticDatum = geodeticDatum(datumName);
    const char* authority = proj_get_id_auth_name(crs, 0);
    definition->authority = asString(authority);
    definition->code = codeOf(crs);
    if (!definition->code) {  // read from text: looks for a system of that name in the database
        const PJ_TYPE type = PJ_TYPE_VERTICAL_CRS;
        const ProjList found(proj_create_from_name(context, nullptr, proj_get_name(crs), &type, 1, 0, 1, nullptr));
        const ProjObject match(found && proj_list_get_count(found.get()) > 0 ? proj_list_get(context, found.get(), 0) : nullptr);
        // The same name isn't enough: heights in feet must not get the code of a system in metres.
        if (match && firstAxis(match.get()).unit.code == definition->unit.code) {
            definition->authority = asString(proj_get_id_auth_name(match.get(), 0));
            definition->code = codeOf(match.get());
        }
    }
    const VerticalDefinition* entry = keep(definitionTables().verticals, key, definition.get());
    return entry == definition.get() ? definition.release() : entry;
}

// In PROJ, ellipsoidal heights are the third axis of a geographic system; here they are a vertical system of their own.
const VerticalDefinition* ellipsoidalHeights(const PJ* geographic) {
    PJ_CONTEXT* context = projContext();
    const std::string wkt1 = textOf(geographic, PJ_WKT1_ESRI);  // has the short name of the datum: DATUM["D_WGS_1984"
    const size_t start = wkt1.find("DATUM[\"");
    // 7 is the length of DATUM[" including the quote. D_WGS_1984 is cut out here and becomes
    // WGS_1984 below; without a datum in the text, the name is "unknown".
    const size_t end = start == std::string::npos ? start : wkt1.find('"', start + 7);
    std::string name = end == std::string::npos ? "unknown" : wkt1.substr(start + 7, end - start - 7);
    if (name.starts_with("D_")) name.erase(0, 2);
    const PJ_TYPE type = PJ_TYPE_VERTICAL_CRS;
    const ProjList found(proj_create_from_name(context, "ESRI", name.c_str(), &type, 1, 0, 1, nullptr));
    if (found && proj_list_get_count(found.get()) > 0) {
        const ProjObject vertical(proj_list_get(context, found.get(), 0));
        return defineVertical(vertical.get(), 0);
    }
    // Without a registered system, one in metres is composed. Its axis has to be called
    // "ellipsoidal height", since defineVertical() recognises such heights by this name.
    return verticalFromText("VERTCRS[\"" + name + "\",VDATUM[\"D_" + name
                            + "\"],CS[vertical,1],AXIS[\"ellipsoidal height (h)\",up,LENGTHUNIT[\"metre\",1]]]");
}

// Old texts may contain a shift of heights, which PROJ ignores.
double verticalShift(const std::string& text) {
    const size_t found = text.find("\"Vertical_Shift\",");
    double shift = 0;
    // 17 is the length of the searched text with its quotes and comma, so parsing starts at the
    // number.
    if (found != std::string::npos) ParseDouble(String816(std::string_view(text).substr(found + 17, 40)), &shift);
    return shift;
}

// Splits a system into plane and heights. Types that aren't handled give an empty reference. The
// shift belongs to the heights and is used for compound systems only, including those inside a
// bound system.
ReferenceDefinition defineReference(const PJ* crs, double shift) {
    PJ_CONTEXT* context = projContext();
    switch (proj_get_type(crs)) {
    case PJ_TYPE_COMPOUND_CRS: {
        const ProjObject plane(proj_crs_get_sub_crs(context, crs, 0)), heights(proj_crs_get_sub_crs(context, crs, 1));
        // The plane may be bound or have a height axis itself, so it takes the same way, but
        // without the shift, which is meant for the heights below.
        ReferenceDefinition reference = plane ? defineReference(plane.get(), 0) : ReferenceDefinition{};
        if (reference.system && heights && proj_get_type(heights.get()) == PJ_TYPE_VERTICAL_CRS)
            reference.vertical = defineVertical(heights.get(), shift);
        return reference;
    }
    case PJ_TYPE_GEOGRAPHIC_3D_CRS: {
        const ProjObject crs2D(proj_crs_demote_to_2D(context, nullptr, crs));
        return crs2D ? ReferenceDefinition{defineSystem(crs2D.get()), ellipsoidalHeights(crs)} : ReferenceDefinition{};
    }
    case PJ_TYPE_PROJECTED_CRS: {
        const ProjObject coordinates(proj_crs_get_coordinate_system(context, crs));
        // PROJ has no type of its own for projected systems with heights, so the axes are counted.
        if (coordinates && proj_cs_get_axis_count(context, coordinates.get()) == 3) {
            const ProjObject crs2D(proj_crs_demote_to_2D(context, nullptr, crs));
            return crs2D ? ReferenceDefinition{defineSystem(crs2D.get()), ellipsoidalHeights(crs)} : ReferenceDefinition{};
        }
        return {defineSystem(crs)};
    }
    case PJ_TYPE_GEOGRAPHIC_2D_CRS: return {defineSystem(crs)};
    case PJ_TYPE_BOUND_CRS: {
        const ProjObject source(proj_get_source_crs(context, crs));
        const PJ_TYPE type = source ? proj_get_type(source.get()) : PJ_TYPE_UNKNOWN;
        // Passes on the bound system instead of its source, which keeps the datum shift in the
        // text. Other bound systems are replaced by their source.
        if (type == PJ_TYPE_PROJECTED_CRS || type == PJ_TYPE_GEOGRAPHIC_2D_CRS) return {defineSystem(crs)};
        return source ? defineReference(source.get(), shift) : ReferenceDefinition{};
    }
    case PJ_TYPE_ENGINEERING_CRS: return {nullptr, nullptr, true};
    default: return {};
    }
}

// `vertical` tells which kind is wanted, as a number alone doesn't: 5703 is a system of heights in
// EPSG and is passed over there if a plane system is wanted. Null if no authority has a system
// that fits.
ProjObject fromDatabase(int32_t code, bool vertical) {
    PJ_CONTEXT* context = projContext();
    const std::string number = std::to_string(code);
    const auto fits = [vertical](const PJ* object) { return object && (proj_get_type(object) == PJ_TYPE_VERTICAL_CRS) == vertical; };
    const auto fromAuthority = [&](const char* authority) {
        return ProjObject(proj_create_from_database(context, authority, number.c_str(), PJ_CATEGORY_CRS, 0, nullptr));
    };
    for (const char* authority : {"EPSG", "ESRI"})
        if (ProjObject found = fromAuthority(authority); fits(found.get())) return found;
    PROJ_STRING_LIST authorities = proj_get_authorities_from_database(context);
    ProjObject found;
    // Ends at the first system that fits. The list has to be destroyed afterwards, so the loop
    // must not return.
    for (PROJ_STRING_LIST authority = authorities; authority && *authority && !found; ++authority) {
        found = fromAuthority(*authority);
        if (!fits(found.get())) found.reset();
    }
    proj_string_list_destroy(authorities);
    return found;
}

}

bool DatumDefinition::sameAs(const DatumDefinition& other) const {
    // If both have identifiers, these decide alone, even if the names differ.
    if (!identifier.empty() && !other.identifier.empty()) return identifier == other.identifier;
    // The tolerance only covers rounding: the flattenings of WGS 84 and GRS 1980, 1 /
    // 298.257223563 and 1 / 298.257222101, differ by 1.6e-11 and stay apart.
    return name.CompareNoCase(other.name) == 0 && spheroid.semiMajorAxis == other.spheroid.semiMajorAxis &&
           std::abs(spheroid.flattening - other.spheroid.flattening) < 1e-12;
}

bool VerticalDefinition::sameAs(const VerticalDefinition& other) const {
    if (this == &other) return true;
    if (shift != other.shift || direction != other.direction || unit.factor != other.unit.factor || ellipsoidal != other.ellipsoidal)
        return false;
    if (ellipsoidal) return geodeticDatum.sameAs(other.geodeticDatum);
    // Different codes don't make systems unequal if their datums have the same name.
    return (code && code == other.code && authority == other.authority) || datumName.CompareNoCase(other.datumName) == 0;
}

// The division comes first, so it gives exactly 1 for degrees and the result is exactly 360. For
// grads it is 360 / 0.9 = 400.
double SystemDefinition::fullTurn() const { return 360 * (degree / unit.factor); }

bool SystemDefinition::sameAs(const SystemDefinition& other) const {
    if (canonical == other.canonical) return true;
    if (projected != other.projected) return false;
    // The pair is ordered: comparing a with b and b with a makes two entries.
    const std::pair key(canonical, other.canonical);
    {
        // The block releases the shared lock before keep() takes the exclusive one; holding both
        // would block this thread forever.
        const std::shared_lock guard(definitionTables().lock);
        if (const auto found = definitionTables().equalities.find(key); found != definitionTables().equalities.end()) return found->second;
    }
    const ProjObject a = projSystem(*canonical, nullptr), b = projSystem(*other.canonical, nullptr);
    bool equal = a && b && sameCoordinates(a.get(), b.get());
    // datums without a code have arbitrary names
    if (a && b && !equal && datum.identifier.empty() && other.datum.identifier.empty()) {
        // PROJ strings don't contain arbitrary datum names, so systems that differ only in these
        // become equal. The texts belong to a and b, which have to live until the comparison.
        const char* text = proj_as_proj_string(projContext(), a.get(), PJ_PROJ_5, nullptr);
        const char* otherText = proj_as_proj_string(projContext(), b.get(), PJ_PROJ_5, nullptr);
        equal = text && otherText && std::strcmp(text, otherText) == 0;
    }
    return keep(definitionTables().equalities, key, equal);
}

ReferenceDefinition referenceFromCode(int32_t code) {
    if (code <= 0) return {};
    const std::string key = "code " + std::to_string(code);
    if (const ReferenceDefinition found = find(definitionTables().references, key)) return found;
    const ProjObject crs = fromDatabase(code, false);
    const ReferenceDefinition reference = crs ? defineReference(crs.get(), 0) : ReferenceDefinition{};
    // Only successes are stored; an unknown code is searched for again at the next call.
    return reference ? keep(definitionTables().references, key, reference) : reference;
}

ReferenceDefinition referenceFromText(const std::string& text) {
    // Skips blanks and the bytes of a UTF-8 byte order mark.
    const size_t start = text.find_first_not_of(" \t\r\n\xEF\xBB\xBF");
    if (start == std::string::npos || text.size() > longestText) return {};
    std::string spec = text.substr(start);
    spec.erase(spec.find_last_not_of(" \t\r\n") + 1);
    if (const ReferenceDefinition found = find(definitionTables().references, spec)) return found;

    // PROJ also accepts names of systems, and finds one for many strings that are not meant as such.
    const bool parameters = spec.starts_with("+") || spec.starts_with("proj=") || spec.starts_with("init=");
    // WKT, PROJJSON and "EPSG:4326" contain one of these characters; the bare name "WGS 84"
    // doesn't and is refused.
    if (!parameters && spec.find_first_of("[({:") == std::string::npos) return {};
    // Without +type=crs, PROJ takes parameters such as "+proj=utm +zone=32" for an operation
    // instead of a system.
    const ProjObject crs(proj_create(projContext(), parameters && spec.find("type=crs") == std::string::npos ? (spec + " +type=crs").c_str()
                                                                                                             : spec.c_str()));
    const ReferenceDefinition reference = crs ? defineReference(crs.get(), verticalShift(spec)) : ReferenceDefinition{};
    return reference ? keep(definitionTables().references, spec, reference) : reference;
}

// Searches the database at each call, but the same system gets the same pointer, as
// defineVertical() finds it by its text.
const VerticalDefinition* verticalFromCode(int32_t code) {
    const ProjObject crs = code > 0 ? fromDatabase(code, true) : ProjObject();
    return crs ? defineVertical(crs.get(), 0) : nullptr;
}

// Null for a text that is too long, that PROJ rejects, or that isn't a purely vertical system; a
// compound one isn't split here.
const VerticalDefinition* verticalFromText(const std::string& text, double shift) {
    const ProjObject crs(text.size() > longestText ? nullptr : proj_create(projContext(), text.c_str()));
    return crs && proj_get_type(crs.get()) == PJ_TYPE_VERTICAL_CRS ? defineVertical(crs.get(), shift) : nullptr;
}

ProjObject projSystem(const SystemDefinition& system, const VerticalDefinition* vertical) {
    PJ_CONTEXT* context = projContext();
    ProjObject plane(proj_create(context, system.text.c_str()));
    if (!plane || !vertical) return plane;
    // Ellipsoidal heights become a third axis again, the reverse of defineReference(). Other
    // heights are joined to the plane as a compound system.
    if (vertical->ellipsoidal) return ProjObject(proj_crs_promote_to_3D(context, nullptr, plane.get()));
    const ProjObject heights(proj_create(context, vertical->text.c_str()));
    const std::string name = std::string(proj_get_name(plane.get())) + " + " + vertical->name.ToUtf8();
    // Null if the heights can't be created: the plane alone would hide that they are missing.
    return heights ? ProjObject(proj_create_compound_crs(context, name.c_str(), plane.get(), heights.get())) : nullptr;
}

}
