/*
 * Converts between geodetic coordinates and Earth-centred Cartesian coordinates in metres, on the
 * GRS80 or WGS84 ellipsoid. The conversions to Cartesian coordinates all end in toCartesian, which
 * takes the radius that PrimeVerticalRadius computes for the latitude. LatitudeTerms keeps that
 * radius with the sine and cosine, so points on one parallel need them only once. Bad input is
 * reported by a false result or NaN, except in LatitudeTerms::Init, which throws.
 */
#include <cmath>
#include <numbers>
#include <stdexcept>
#include "sar/foundation/SARUtil.h"

inline namespace tessarin {

namespace {

constexpr double degree = std::numbers::pi / 180;  // in radians

struct Ellipsoid {
    double a, b, e2, secondE2;  // axes in metres, squares of the first and second eccentricity
};
// Indexed by EarthModel, so the rows must stay in the order of its GRS80 and WGS84 values. The two
// differ by about 0.1 mm in the minor axis.
constexpr Ellipsoid ellipsoids[] = {
    {6378137, 6356752.31414, 0.006694380023011879, 0.006739496775591552},
    {6378137, 6356752.314245179, 0.006694379990141381, 0.006739496742276499},
};
constexpr auto& wgs84 = ellipsoids[SARUtil::Geo2xyzWGS84::WGS84];

const Ellipsoid* find(SARUtil::Geo2xyzWGS84::EarthModel model) {
    return model == SARUtil::Geo2xyzWGS84::GRS80 || model == SARUtil::Geo2xyzWGS84::WGS84 ? &ellipsoids[model] : nullptr;
}

// Comparisons with NaN are false, so the limits already refuse a NaN angle; only the height needs
// its own test.
bool isOnGlobe(double height, double latitude, double longitude) {
    return !std::isnan(height) && std::abs(latitude) <= 90 && std::abs(longitude) <= 180;
}

// Takes the longitude in radians. At the pole the radius is about 6399593.6 m, and taking off its
// share e2 leaves the minor axis, 6356752.3 m.
PosVector toCartesian(double e2, double radius, double sine, double cosine, double height, double longitude) {
    return {(radius + height) * cosine * std::cos(longitude), (radius + height) * cosine * std::sin(longitude),
            (radius + height - radius * e2) * sine};
}

}

// On success the caller owns the new vector. On failure, which includes a failed allocation, *out
// is null.
bool SARUtil::FromGeo2xyzWGS84(double height, double latitude, double longitude, Geo2xyzWGS84::EarthModel model, PosVector** out) {
    if (!out) return false;
    *out = nullptr;
    const auto ellipsoid = find(model);
    if (!ellipsoid || !isOnGlobe(height, latitude, longitude)) return false;
    const auto angle = latitude * degree, radius = PrimeVerticalRadius(ellipsoid->e2, angle, ellipsoid->a);
    *out = new (std::nothrow) PosVector(toCartesian(ellipsoid->e2, radius, std::sin(angle), std::cos(angle), height, longitude * degree));
    return *out != nullptr;
}

bool SARUtil::FromGeo2xyzWGS84(double height, double latitude, double longitude, PosVector** out) {
    return FromGeo2xyzWGS84(height, latitude, longitude, Geo2xyzWGS84::WGS84, out);
}

// Gives latitude and longitude in degrees but no height. The caller owns the result.
bool SARUtil::FromXYZ2Geo(const PosVector& point, GeoPosVector** out, Geo2xyzWGS84::EarthModel model) {
    if (!out) return false;
    *out = nullptr;
    const auto ellipsoid = find(model);
    if (!ellipsoid || !point.IsValid()) return false;
    // One step of Bowring's method
    const auto p = std::hypot(point.x, point.y);
    // The reduced latitude, from which the next statement derives the geodetic one.
    const auto theta = std::atan2(point.z * ellipsoid->a, p * ellipsoid->b);
    const auto latitude = std::atan2(point.z + ellipsoid->secondE2 * ellipsoid->b * std::pow(std::sin(theta), 3),
                                     p - ellipsoid->e2 * ellipsoid->a * std::pow(std::cos(theta), 3)) / degree;
    const auto longitude = std::atan2(point.y, point.x) / degree;
    // At the centre itself theta is 0 and the second argument of atan2 is about -42.7 km, which
    // gives a latitude of 180 degrees. The negated test also catches NaN.
    if (!(std::abs(latitude) <= 90)) return false;  // close to the Earth's centre
    *out = new (std::nothrow) GeoPosVector(latitude, longitude);
    return *out != nullptr;
}

bool SARUtil::FromXYZ2Geo(const PosVector& point, GeoPosVector** out) { return FromXYZ2Geo(point, out, Geo2xyzWGS84::WGS84); }

bool SARUtil::GeoToXYZWGS84(double height, double latitude, double longitude, PosVector* out) {
    if (!out) return false;
    out->Reset();
    // The latitude is tested before LatitudeTerms is built, because Init throws for one that is
    // out of range.
    return std::abs(latitude) <= 90 && LatitudeTerms(latitude).ToXYZ(height, longitude, out);
}

// Takes radians, with the longitude before the latitude. Longitudes of exactly plus or minus pi
// are refused. Invalid input sets x, y and z to the coordinates of a default PosVector.
bool SARUtil::GeodeticRadiansToXYZ(double e2, double height, double longitude, double latitude, double a, double& x, double& y, double& z) {
    const auto radius = PrimeVerticalRadius(e2, latitude, a);
    const auto valid =
        std::abs(longitude) < std::numbers::pi && std::abs(latitude) < std::numbers::pi && !std::isnan(radius) && !std::isnan(height);
    const auto point = valid ? toCartesian(e2, radius, std::sin(latitude), std::cos(latitude), height, longitude) : PosVector();
    x = point.x;
    y = point.y;
    z = point.z;
    return point.IsValid();
}

// The latitude is in radians. The radius grows from a at the equator to a / sqrt(1 - e2) at the
// poles. A sphere, with e2 of 0, gives NaN like any other unusable input.
double SARUtil::PrimeVerticalRadius(double e2, double latitude, double a) {
    const auto sine = std::sin(latitude), square = 1 - e2 * sine * sine;
    return e2 > 0 && a > 0 && square > 0 ? a / std::sqrt(square) : NAN;
}

void SARUtil::LatitudeTerms::Init(double latitude) {
    if (!(std::abs(latitude) <= 90)) throw std::invalid_argument("ERROR: Invalid input argument(s).");
    radians = latitude * degree;
    sine = std::sin(radians);
    cosine = std::cos(radians);
    primeVerticalRadius = PrimeVerticalRadius(wgs84.e2, radians, wgs84.a);
}

bool SARUtil::LatitudeTerms::ToXYZ(double height, double longitude, PosVector* out) const {
    if (!out) return false;
    *out = std::abs(longitude) <= 180 ? toCartesian(wgs84.e2, primeVerticalRadius, sine, cosine, height, longitude * degree) : PosVector();
    return out->IsValid();
}

// Seconds to days: 0.00864 s gives 1e-7. Zero, negative and NaN intervals give NaN.
double SARUtil::ComputeLineTimeIntervalMJD(double seconds) { return seconds > 1e-16 ? seconds / 86400 : NAN; }

// A box across the 180 degree meridian, such as west 170 and east -170, is refused, and so is one
// without area or with NaN.
bool SARUtil::ValidateGeodeticImageBoundingBox(double north, double east, double south, double west) {
    return -90 <= south && south < north && north <= 90 && -180 <= west && west < east && east <= 180;
}

}
