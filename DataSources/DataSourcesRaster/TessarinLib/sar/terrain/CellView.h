// How a small piece of ground looks to a radar.
#pragma once
#include <cstdint>
#include "frame/api.h"
#include "sar/foundation/PosVector.h"

inline namespace tessarin {

namespace TerrainFlattening {

struct Corners {
    PosVector southWest, northWest, southEast, northEast;
    PosVector centre() const { return (southWest + northWest + southEast + northEast) * 0.25; }
};

// Lengths are metres, angles degrees.
struct CellView {
    double surfaceArea, illuminatedArea;  // the latter as seen along the line of sight, without what faces away
    double slantRange, ellipsoidSlantRange, depressionAngle;
    double localIncidenceAngle;           // below 0 where the ground leans over towards the satellite
    double referenceIncidenceAngle;       // on the ellipsoid
    double terrainSlope, foreshortening;
    int8_t flags;                         // NodeFlags
};

// `ellipsoid` are the places of the corners at height 0.
TESSARIN_API CellView viewCell(const Corners& ground, const Corners& ellipsoid, const PosVector& satellite);

}

}
