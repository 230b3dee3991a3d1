#pragma once
#include <cmath>
#include <mutex>
#include <string>
#include "halvex/String.h"
#include "halvex/records.h"
#include "objects/spatialref/ProjObjects.h"

inline namespace tessarin {

// What coordinate systems are, apart from what can be put on them. Definitions are immutable, made once a text, shared by all
// objects and threads, and never freed.

struct UnitDefinition {
    String name, abbreviation;
    int32_t code = 0;
    double factor = 1;  // metres or radians
    bool angular = false;
};

struct SpheroidDefinition {
    String name;
    double semiMajorAxis = 0, flattening = 0;
};

struct DatumDefinition {
    String name;
    std::string identifier;  // "EPSG:6326"; empty if unknown
    SpheroidDefinition spheroid;
    bool sameAs(const DatumDefinition& other) const;  // compares identifiers if both have one, otherwise names and spheroids
};

struct VerticalDefinition {
    std::string text;
    String name, authority, datumName;
    int32_t code = 0;
    UnitDefinition unit;
    bool ellipsoidal = false;
    DatumDefinition geodeticDatum;  // of ellipsoidal heights
    double shift = 0;
    int32_t direction = 1;
    bool sameAs(const VerticalDefinition& other) const;
};

struct SystemDefinition {
    std::string text;
    String name;
    int32_t code = 0;
    bool projected = false;
    // the same system as PROJ's database has it, else this one: projecting and comparing go by it
    const SystemDefinition* known = nullptr;
    const SystemDefinition* geographic = nullptr;  // the one below a projected system, else this one
    const SystemDefinition* inDegrees = nullptr;   // that one with degrees as its unit
    UnitDefinition unit;
    DatumDefinition datum;
    String meridianName;
    double meridianLongitude = 0;  // degrees from Greenwich
    // of a map: degrees from Greenwich, NaN when it has none; and in its own unit
    double centralMeridian = NAN, falseEasting = 0;
    WKSEnvelope areaOfUse;         // degrees, xmax up to 540; empty when unknown

    double fullTurn() const;  // 360 degrees in this system's unit
    const WKSEnvelope& horizon() const;  // of a projected system: where it is usable, in its own unit
    bool sameAs(const SystemDefinition& other) const;

private:
    mutable std::once_flag horizonFound;
    mutable WKSEnvelope usable;
};

struct ReferenceDefinition {
    const SystemDefinition* system = nullptr;
    const VerticalDefinition* vertical = nullptr;
    bool isUnknown = false;  // a plane without a place on Earth
    explicit operator bool() const { return system || isUnknown; }
};

// Empty for an unknown code and for a text that cannot be read.
ReferenceDefinition referenceFromCode(int32_t code);
ReferenceDefinition referenceFromText(const std::string& text);
const VerticalDefinition* verticalFromCode(int32_t code);
const VerticalDefinition* verticalFromText(const std::string& text, double shift = 0);

// The system together with heights as PROJ wants it; without a vertical system the plane one.
ProjObject projSystem(const SystemDefinition& system, const VerticalDefinition* vertical);

}
