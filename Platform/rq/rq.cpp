/*
 * Implements the C interface for height transformations and for geocentric coordinates. A
 * transformation is created from a code, but remains unusable until rq_verttran_load_constants
 * attaches the shared geoid; the factory that takes a string does both. The two height conversions
 * differ in the sign with which addGeoid applies the geoid height. The coordinate functions need
 * no object and work on the ellipsoid given by a and e2.
 */
#include "rq/rq.h"
#include <algorithm>
#include <cmath>
#include <new>
#include <string>
#include "rq/Geoid.h"

inline namespace tessarin {

struct rq_object {
    bool spline = false;
    const Geoid* geoid = nullptr;  // null until its constants are loaded
};

namespace {

constexpr int32_t bilinear = 110007, naturalSpline = 110084;  // both EGM96
constexpr int32_t verticalTransformation = 0x80000;

int addGeoid(const rq_object* transformation, double sign, int32_t count, const double* lonLat, double* heights) {
    // All checks come before the loop, so a call that returns 0 has changed no height. With count
    // 0 the arrays may be null.
    if (!rq_verttran_p(transformation) || count < 0 || (count > 0 && (!lonLat || !heights))) return 0;
    const Geoid& geoid = *transformation->geoid;
    for (int32_t i = 0; i < count; ++i) {
        const double longitude = lonLat[2 * i], latitude = lonLat[2 * i + 1];
        heights[i] += sign * (transformation->spline ? geoid.naturalSpline(longitude, latitude) : geoid.bilinear(longitude, latitude));
    }
    return 1;
}

}

rq_object* rq_factory_verttran(int32_t code) {
    return code == bilinear || code == naturalSpline ? new (std::nothrow) rq_object{code == naturalSpline} : nullptr;
}

rq_object* rq_factory_object_from_string_by_type(int32_t type, const char* code) {
    rq_object* transformation = nullptr;
    if (type != verticalTransformation || !code) return nullptr;
    // The text must match exactly: "0110007" or a leading space gives null.
    for (const int32_t knownCode : {bilinear, naturalSpline})
        if (std::to_string(knownCode) == code) transformation = rq_factory_verttran(knownCode);
    if (transformation && rq_verttran_load_constants(transformation, 1)) return transformation;
    // Reached for an unknown code, where the pointer is null, and for a geoid that could not be
    // loaded, where the new object must be freed.
    rq_verttran_del(transformation);
    return nullptr;
}

int rq_verttran_load_constants(rq_object* transformation, int32_t) {
    if (!transformation) return 0;
    try { transformation->geoid = Geoid::egm96(); }
    catch (const std::bad_alloc&) { return 0; }
    return transformation->geoid != nullptr;
}

int rq_verttran_p(const rq_object* object) { return object && object->geoid; }
// The geoid is not deleted with the object, since other transformations share it.
void rq_verttran_del(rq_object* transformation) { delete transformation; }

int rq_vert2_to_vert1(const rq_object* transformation, int32_t count, const double* lonLat, double* heights) {
    return addGeoid(transformation, 1, count, lonLat, heights);
}
int rq_vert1_to_vert2(const rq_object* transformation, int32_t count, const double* lonLat, double* heights) {
    return addGeoid(transformation, -1, count, lonLat, heights);
}

void rq_curv_to_cart(double a, double e2, double latitude, double longitude, double height, double* x, double* y, double* z) {
    const double sine = std::sin(latitude), cosine = std::cos(latitude);
    // At the equator this is a; at a pole it is a / sqrt(1 - e2), so that z below becomes a *
    // sqrt(1 - e2) + height, the polar radius plus the height.
    const double radius = a / std::sqrt(1 - e2 * sine * sine);  // of the prime vertical
    *x = (radius + height) * cosine * std::cos(longitude);
    *y = (radius + height) * cosine * std::sin(longitude);
    *z = (radius * (1 - e2) + height) * sine;
}

// Bowring's iteration on the reduced latitude, kept as sine and cosine. Each iteration squares the error; three are enough for any height
// from the mantle to the satellites.
void rq_cart_to_curv(double a, double e2, double x, double y, double z, double* latitude, double* longitude, double* height) {
    const double distance = std::sqrt(x * x + y * y);  // from the axis
    // On the axis any longitude fits, so 0 is chosen. The centre counts as north unless z is -0.0,
    // and its height is minus the polar radius. A NaN in z takes the general path instead, which
    // passes it on.
    if (distance == 0 && !std::isnan(z)) {
        const double pole = a * std::sqrt(1 - e2);
        *latitude = std::copysign(M_PI / 2, z);
        *longitude = 0;
        *height = std::abs(z) - pole;
        return;
    }
    const double flat = std::sqrt(1 - e2), b = a * flat;
    const double bulge = e2 * a, dent = e2 / (1 - e2) * b;
    // This start is exact for points on the ellipsoid, where the tangent of the reduced latitude
    // is z / (distance * flat).
    double sine = z, cosine = distance * flat;  // of the reduced latitude, up to their common length
    double up = z, out = distance;              // of the latitude
    for (int round = 0; round < 3; ++round) {
        const double length = std::sqrt(sine * sine + cosine * cosine);
        sine /= length;
        cosine /= length;
        up = z + dent * sine * sine * sine;
        // near the Earth's centre the latitude is ambiguous; this keeps it below 90 degrees
        out = std::max(distance - bulge * cosine * cosine * cosine, 1e-9);
        // The tangent of the reduced latitude is flat times that of the latitude; the next round
        // restores the length to 1.
        sine = up * flat;
        cosine = out;
    }
    const double length = std::sqrt(up * up + out * out);
    const double sinLatitude = up / length, cosLatitude = out / length;
    *latitude = std::atan2(up, out);
    *longitude = std::atan2(y, x);
    *height = distance * cosLatitude + z * sinLatitude - a * std::sqrt(1 - e2 * sinLatitude * sinLatitude);
}

}
