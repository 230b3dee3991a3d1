// The geometry of a terrain cell as a radar sees it.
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
struct CellGeometry {
    double surfaceArea, illuminatedArea;  // the latter projected along the line of sight, without parts that face away
    double slantRange, ellipsoidSlantRange, depressionAngle;
    double localIncidenceAngle;           // negative in layover, where the ground leans over towards the satellite
    double referenceIncidenceAngle;       // on the ellipsoid
    double terrainSlope, foreshortening;
    int8_t flags;                         // NodeFlags
};

// `ellipsoid`: the same corners at ellipsoidal height 0.
TESSARIN_API CellGeometry geometryOf(const Corners& ground, const Corners& ellipsoid, const PosVector& satellite);

}

}
