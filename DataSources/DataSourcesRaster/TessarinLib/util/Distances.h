// Distances on the ellipsoid, and the scale of the Mercator projection.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

class TESSARIN_API DistanceUtil {  // distances and directions on the ellipsoid
public:
    // Positions are longitude and latitude in radians. The distance is in the unit of the axis, the azimuth in radians,
    // clockwise from north.
    static double AndoyerDistance(double semiMajorAxis, double flattening, const WKSPoint& first, const WKSPoint& second);
    static double BesselAzimuth(double semiMajorAxis, double flattening, const double* first, const double* second);
};

class TESSARIN_API MercatorUtil {  // the scale of the Mercator projection
public:
    static void LookupScaleFactor(double distance, double* scale);  // distance: metres from the equator, in map coordinates
};

}
