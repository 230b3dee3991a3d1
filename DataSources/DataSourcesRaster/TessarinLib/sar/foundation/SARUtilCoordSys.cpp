/*
 * Converts points between geodetic and geocentric coordinates, converts heights between ellipsoid
 * and geoid, and computes the ellipsoid's radii of curvature. For coordinates, the single-point
 * functions call the array functions with a count of 1, so checks and unit changes exist once. The
 * height functions only choose a direction and leave the work to two helpers around
 * convertHeights. Both radii come from one shared formula with different exponents. Nothing is
 * stored between calls.
 */
#include "sar/foundation/SARUtilCoordSys.h"
#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>
#include "sar/foundation/Geoid.h"

inline namespace tessarin {

namespace {

// Degrees are multiplied by this factor to get radians, and radians are divided by it to get
// degrees.
constexpr double radians = std::numbers::pi / 180;

// A sphere, with e2 = 0, is rejected, and so is NaN, because comparisons with it are false.
bool isEllipsoid(double e2, double a) { return e2 > 0 && a > 0; }

bool convertAll(HeightConversion conversion, const double* latitudes, const double* longitudes, const double* heights, int count,
                double* out, const char* geoid) {
    if (!latitudes || !longitudes || !heights || !out || count <= 0) return false;
    // The geoid code takes interleaved pairs with the longitude first: latitudes {10, 20} and
    // longitudes {30, 40} become {30, 10, 40, 20}. The size is computed as size_t because doubling
    // a large int count could overflow.
    std::vector<double> lonLat(2 * size_t(count));
    for (int i = 0; i < count; ++i) {
        lonLat[2 * size_t(i)] = longitudes[i];
        lonLat[2 * size_t(i) + 1] = latitudes[i];
    }
    // convertHeights works in place, so the heights are copied first and the caller's input stays
    // as it was. After a failure `out` may still hold unconverted heights, so use it only if the
    // result is true.
    std::copy_n(heights, count, out);
    return convertHeights(GeoidInterpolation::Bilinear, conversion, count, lonLat.data(), out, geoid);
}

bool convertOne(HeightConversion conversion, double latitude, double longitude, double height, double& out, const char* geoid) {
    const double lonLat[] = {longitude, latitude};
    // The by-value parameter `height` serves as the buffer that is converted in place.
    const auto converted = convertHeights(GeoidInterpolation::Bilinear, conversion, 1, lonLat, &height, geoid);
    out = converted ? height : NAN;
    return converted;
}

// a / (1 - e2 sin2 latitude) ^ exponent, which both radii contain; 0 if the ellipsoid or the latitude is invalid.
bool curvature(double e2, double a, double latitude, double exponent, double& radius) {
    // With e2 up to 1 the base of the power cannot be negative. A NaN latitude fails the range
    // test too.
    const auto valid = isEllipsoid(e2, a) && e2 <= 1 && std::abs(latitude) <= 90;
    const auto sine = std::sin(latitude * radians);
    radius = valid ? a / std::pow(1 - e2 * sine * sine, exponent) : 0;
    return valid;
}

}

bool SARUtilCoordSys::FromGeodeticToGeocentric(double e2, double a, double height, double latitude, double longitude, double& x, double& y,
                                               double& z) {
    return FromGeodeticToGeocentric(e2, a, &height, &latitude, &longitude, 1, &x, &y, &z);
}

bool SARUtilCoordSys::FromGeodeticToGeocentric(double e2, double a, const double* heights, const double* latitudes,
                                               const double* longitudes, size_t count, double* x, double* y, double* z) {
    // The count is not tested: 0 succeeds and writes nothing, whereas the height arrays need at
    // least one point.
    if (!isEllipsoid(e2, a) || !heights || !latitudes || !longitudes || !x || !y || !z) return false;
    for (size_t i = 0; i < count; ++i)
        rq_curv_to_cart(a, e2, latitudes[i] * radians, longitudes[i] * radians, heights[i], x + i, y + i, z + i);
    return true;
}

bool SARUtilCoordSys::FromGeocentricToGeodetic(double e2, double a, double x, double y, double z, double& height, double& latitude,
                                               double& longitude) {
    return FromGeocentricToGeodetic(e2, a, &x, &y, &z, 1, &height, &latitude, &longitude);
}

bool SARUtilCoordSys::FromGeocentricToGeodetic(double e2, double a, const double* x, const double* y, const double* z, size_t count,
                                               double* heights, double* latitudes, double* longitudes) {
    if (!isEllipsoid(e2, a) || !x || !y || !z || !heights || !latitudes || !longitudes) return false;
    for (size_t i = 0; i < count; ++i) {
        // The angles arrive in radians and are changed to degrees in the output arrays, so pi / 2
        // ends as 90.
        rq_cart_to_curv(a, e2, x[i], y[i], z[i], latitudes + i, longitudes + i, heights + i);
        latitudes[i] /= radians;
        longitudes[i] /= radians;
    }
    return true;
}

bool SARUtilCoordSys::GetEllipsoidalHeight(double latitude, double longitude, double orthometricHeight, double& ellipsoidalHeight,
                                           const char* geoid) {
    return convertOne(HeightConversion::OrthometricToEllipsoidal, latitude, longitude, orthometricHeight, ellipsoidalHeight, geoid);
}

bool SARUtilCoordSys::GetEllipsoidalHeights(const double* latitudes, const double* longitudes, const double* heights, int count,
                                            double* out, const char* geoid) {
    return convertAll(HeightConversion::OrthometricToEllipsoidal, latitudes, longitudes, heights, count, out, geoid);
}

bool SARUtilCoordSys::GetOrthometricHeight(double latitude, double longitude, double ellipsoidalHeight, double& orthometricHeight,
                                           const char* geoid) {
    return convertOne(HeightConversion::EllipsoidalToOrthometric, latitude, longitude, ellipsoidalHeight, orthometricHeight, geoid);
}

bool SARUtilCoordSys::GetOrthometricHeights(const double* latitudes, const double* longitudes, const double* heights, int count,
                                            double* out, const char* geoid) {
    return convertAll(HeightConversion::EllipsoidalToOrthometric, latitudes, longitudes, heights, count, out, geoid);
}

// The meridian radius is a (1 - e2) / (1 - e2 sin2 latitude) ^ 1.5. For a = 9 and e2 = 0.19 it is
// 9 * 0.81 = 7.29 at the equator and 9 / 0.729 * 0.81 = 10 at a pole.
bool SARUtilCoordSys::RCMeridianPlane(double e2, double a, double latitude, double& radius) {
    const auto valid = curvature(e2, a, latitude, 1.5, radius);
    if (valid) radius *= 1 - e2;
    return valid;
}

bool SARUtilCoordSys::RCPrimeVerticalPlane(double e2, double a, double latitude, double& radius) {
    // The exponent 0.5 is a square root: for a = 9 and e2 = 0.19 the radius is 9 at the equator
    // and 9 / 0.9 = 10 at a pole, where it equals the meridian radius.
    return curvature(e2, a, latitude, 0.5, radius);
}

}
