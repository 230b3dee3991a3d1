#pragma once
#include <cmath>
#include <mutex>
#include <string>
#include "halvex/String.h"
#include "halvex/records.h"
#include "objects/spatialref/ProjObjects.h"

inline namespace tessarin {

// Definitions of coordinate systems, without the settings of single objects. They are immutable, created once per text, shared by all
// objects and threads, and never freed.

struct UnitDefinition {
    String name, abbreviation;
    int32_t code = 0;
    double factor = 1;  // metres or radians per unit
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
    // the same system as defined in PROJ's database, otherwise this definition; used for projecting and comparing
    const SystemDefinition* canonical = nullptr;
    const SystemDefinition* geographic = nullptr;  // the geographic system of a projected one, otherwise this definition
    const SystemDefinition* inDegrees = nullptr;   // the geographic system with degrees as its unit
    UnitDefinition unit;
    DatumDefinition datum;
    String meridianName;
    double meridianLongitude = 0;  // degrees from Greenwich
    // of a projected system: the meridian in degrees from Greenwich, NaN if it has none; the easting in the system's unit
    double centralMeridian = NAN, falseEasting = 0;
    WKSEnvelope areaOfUse;         // degrees, xmax up to 540; empty when unknown

    double fullTurn() const;  // 360 degrees in this system's unit
    const WKSEnvelope& horizon() const;  // of a projected system: the area where it can be used, in its own unit
    bool sameAs(const SystemDefinition& other) const;

private:
    mutable std::once_flag horizonFound;
    mutable WKSEnvelope usable;
};

struct ReferenceDefinition {
    const SystemDefinition* system = nullptr;
    const VerticalDefinition* vertical = nullptr;
    bool isUnknown = false;  // a plane with an unknown position on the Earth
    explicit operator bool() const { return system || isUnknown; }
};

// Empty or null for an unknown code and for a string that cannot be read.
ReferenceDefinition referenceFromCode(int32_t code);
ReferenceDefinition referenceFromText(const std::string& text);
const VerticalDefinition* verticalFromCode(int32_t code);
const VerticalDefinition* verticalFromText(const std::string& text, double shift = 0);

// The system and its vertical system as one PROJ object; without a vertical system, the horizontal one alone.
ProjObject projSystem(const SystemDefinition& system, const VerticalDefinition* vertical);

}
