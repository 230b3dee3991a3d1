#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Geocentric and geodetic coordinates, heights and radii of curvature, in metres and degrees. e2 and a: the squared first eccentricity and
// the semi-major axis of the ellipsoid. Failures return false; a single height is then NaN, a radius 0.
class TESSARIN_API SARUtilCoordSys {
public:
    SARUtilCoordSys() = delete;

    static bool FromGeodeticToGeocentric(double e2, double a, double height, double latitude, double longitude, double& x, double& y,
                                         double& z);
    static bool FromGeodeticToGeocentric(double e2, double a, const double* heights, const double* latitudes, const double* longitudes,
                                         size_t count, double* x, double* y, double* z);
    static bool FromGeocentricToGeodetic(double e2, double a, double x, double y, double z, double& height, double& latitude,
                                         double& longitude);
    static bool FromGeocentricToGeodetic(double e2, double a, const double* x, const double* y, const double* z, size_t count,
                                         double* heights, double* latitudes, double* longitudes);

    // Convert between ellipsoidal heights and heights above the geoid "EGM96", the only one supported; its name may be null.
    static bool GetEllipsoidalHeight(double latitude, double longitude, double orthometricHeight, double& ellipsoidalHeight,
                                     const char* geoid);
    static bool GetEllipsoidalHeights(const double* latitudes, const double* longitudes, const double* heights, int count, double* out,
                                      const char* geoid);
    static bool GetOrthometricHeight(double latitude, double longitude, double ellipsoidalHeight, double& orthometricHeight,
                                     const char* geoid);
    static bool GetOrthometricHeights(const double* latitudes, const double* longitudes, const double* heights, int count, double* out,
                                      const char* geoid);

    static bool RCMeridianPlane(double e2, double a, double latitude, double& radius);
    static bool RCPrimeVerticalPlane(double e2, double a, double latitude, double& radius);
};

}
