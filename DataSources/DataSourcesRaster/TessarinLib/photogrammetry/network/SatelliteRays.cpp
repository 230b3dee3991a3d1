/*
 * Corrects satellite lines of sight for aberration and atmospheric refraction, and holds the small
 * vector, quaternion and interpolation helpers for such work. The forward functions start from a
 * look direction and the backward ones from a ground point; both pass through aberrate with
 * opposite signs, then through SatAtmosphereCorrectVector. Positions are in metres from the
 * Earth's centre and velocities in metres per second. The corrected directions are scaled to unit
 * length.
 */
#include <algorithm>
#include <cmath>
#include "photogrammetry/network/PmLib.h"

inline namespace tessarin {

namespace {

constexpr double earthRadius = 6.371e6, earthRotation = 7.2921159e-5;  // metres, rad/s
constexpr double inverseLightSpeed = 3.335640952e-9;
constexpr double arcSecond = 4.8481368e-6;

// Aberration: shifts a direction by the satellite's velocity across the line of sight, relative to the rotating ground.
void aberrate(const double velocity[3], const double direction[3], double distance, double sign, double out[3]) {
    // The ground's motion enters only through its offset from the satellite, distance times
    // direction. The share of the satellite's own position is not added, which fits a velocity
    // measured in the rotating Earth frame.
    const double motion[3]{velocity[0] + distance * earthRotation * direction[1], velocity[1] - distance * earthRotation * direction[0],
                           velocity[2]};
    const double component = getDotProduct(motion, direction, 3);
    // Only the part of the motion across the line of sight turns it. At 7500 m/s crosswise the
    // shift is about 2.5e-5 rad, or 12.5 m on the ground from 500 km.
    for (int i = 0; i < 3; ++i) out[i] = direction[i] + sign * (motion[i] - component * direction[i]) * inverseLightSpeed;
    getUnitVector(out, out, 3);
}

}

// Lagrange weights for n equally spaced samples; they sum to 1. With n = 2 and t - t0 = 0.25 they
// are 0.75 and 0.25. Times before t0 are refused and leave weight untouched, but those past the
// last node are extrapolated.
bool getEqualInterLagrangeCoef(double t, double t0, double dt, int n, double* weight) {
    if (n < 2 || dt <= 0 || t - t0 < 0) return false;
    const double u = t - t0;  // t is in steps: whatever dt is, the nodes are 0, 1, ..., n - 1
    for (int i = 0; i < n; ++i) {
        weight[i] = 1;
        for (int j = 0; j < n; ++j)
            if (j != i) weight[i] *= (u - j) / (i - j);
    }
    return true;
}

// The scalar part comes last in q. The formula holds for a unit quaternion and nothing here
// normalizes it, so scale q first.
void QuaternionToRotationMatrix(const double q[4], double r[9]) {
    const double x = q[0], y = q[1], z = q[2], w = q[3];
    r[0] = 1 - 2 * (y * y + z * z);  r[1] = 2 * (x * y - z * w);  r[2] = 2 * (x * z + y * w);
    r[3] = 2 * (x * y + z * w);  r[4] = 1 - 2 * (x * x + z * z);  r[5] = 2 * (y * z - x * w);
    r[6] = 2 * (x * z - y * w);  r[7] = 2 * (y * z + x * w);  r[8] = 1 - 2 * (x * x + y * y);
}

double getDotProduct(const double* a, const double* b, int n) {
    double sum = 0;
    for (int i = 0; i < n; ++i) sum += a[i] * b[i];
    return sum;
}

double getDisVector(const double* v, int n) { return std::sqrt(getDotProduct(v, v, n)); }

// A zero vector is copied as it is. The length is taken before anything is written, so in and out
// may be the same array.
void getUnitVector(const double* in, double* out, int n) {
    const double length = getDisVector(in, n);
    for (int i = 0; i < n; ++i) out[i] = length == 0.0 ? in[i] : in[i] / length;
}

void satFortSpeedAberratCorrectVect(const double position[3], const double velocity[3], const double look[3], double out[3]) {
    double up[3], direction[3];
    getUnitVector(position, up, 3);
    getUnitVector(look, direction, 3);
    double r = getDisVector(position, 3);
    if (r == 0.0) r = 1.0;
    // b is the distance along the ray to its point nearest the Earth's centre, and subtracting the
    // root gives the nearer crossing of the sphere. Straight down from r = 6.871e6, b is 6.871e6,
    // the root 6.371e6 and the distance 500 km.
    const double b = -getDotProduct(up, direction, 3) * r;
    const double distance = b - std::sqrt(std::abs(b * b + earthRadius * earthRadius - r * r));  // finite for a ray that misses the Earth
    aberrate(velocity, direction, distance, -1, out);
}

void satBackSpeedAberratCorrectECF(const double position[3], const double velocity[3], const double ground[3], double out[3]) {
    double direction[3]{ground[0] - position[0], ground[1] - position[1], ground[2] - position[2]};
    const double distance = getDisVector(direction, 3);
    getUnitVector(direction, direction, 3);
    aberrate(velocity, direction, distance, 1, out);
}

void SatAtmosphereCorrectVector(const double position[3], const double look[3], double out[3], int backward) {
    const double r = getDisVector(position, 3), length = getDisVector(look, 3);
    // Rounding can make the cosine of a nadir look exceed 1.
    const double offNadir = std::acos(std::clamp(-getDotProduct(position, look, 3) / (length * r), -1.0, 1.0));
    const double altitude = (r - earthRadius) * 0.001;
    // The refraction angle in radians, from the altitude in kilometres. At 500 km and 45 degrees
    // off nadir it is about 4.9e-6. The denominator cannot reach zero, as its minimum is 241 at 3
    // km.
    const double refraction = std::tan(offNadir) * 0.00241 * altitude / (altitude * altitude - 6.0 * altitude + 250.0);
    const double sine = std::sin(offNadir - refraction);
    // By the sine rule, this multiple of the position turns the look by the refraction angle,
    // towards the nadir when subtracted. Close to the nadir the sine in the denominator vanishes,
    // so no shift is applied there.
    const double shift = std::abs(sine) < arcSecond ? 0.0 : std::sin(refraction) / sine * length / r;
    for (int i = 0; i < 3; ++i) out[i] = look[i] + (backward ? shift : -shift) * position[i];
    getUnitVector(out, out, 3);
}

void getSpeedAndAtmosVectFort(const double position[3], const double velocity[3], const double look[3], double out[3]) {
    double direction[3];
    satFortSpeedAberratCorrectVect(position, velocity, look, direction);
    SatAtmosphereCorrectVector(position, direction, out, 0);
}

void getSpeedAndAtmosVectBack(const double position[3], const double velocity[3], const double ground[3], double out[3]) {
    double direction[3];
    satBackSpeedAberratCorrectECF(position, velocity, ground, direction);
    SatAtmosphereCorrectVector(position, direction, out, 1);
}

}
