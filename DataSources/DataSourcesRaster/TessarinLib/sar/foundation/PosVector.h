// Positions and velocities in an Earth-centred, Earth-fixed frame. Unknown components are NaN.
#pragma once
#include <array>
#include <cmath>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

struct PosVector {  // metres
    // NaN passes through the arithmetic below component by component, so one unknown component
    // does not affect the other two.
    double x = NAN, y = NAN, z = NAN;

    PosVector() = default;
    PosVector(double x, double y, double z) : x(x), y(y), z(z) {}

    PosVector operator+(const PosVector& other) const { return {x + other.x, y + other.y, z + other.z}; }
    PosVector operator-(const PosVector& other) const { return {x - other.x, y - other.y, z - other.z}; }
    PosVector operator*(double factor) const { return {x * factor, y * factor, z * factor}; }
    // A zero divisor gives a vector of NaN instead of infinities. Otherwise the reciprocal is
    // used, so the last digit can differ from a direct division.
    PosVector operator/(double divisor) const { return divisor == 0 ? PosVector() : *this * (1 / divisor); }
    PosVector& operator*=(double factor) { return *this = *this * factor; }
    // Here a zero divisor leaves the vector unchanged: (2, 4, 6) stays (2, 4, 6), whereas
    // operator/ returns NaN components.
    PosVector& operator/=(double divisor) { return divisor == 0 ? *this : *this *= 1 / divisor; }

    // Tests for NaN only, so infinite components count as valid.
    bool IsValid() const { return !std::isnan(x) && !std::isnan(y) && !std::isnan(z); }
    void Reset() { *this = {}; }
    void Set(double newX, double newY, double newZ) { *this = {newX, newY, newZ}; }
    double SetX(double value) { return x = value; }
    double SetY(double value) { return y = value; }
    double SetZ(double value) { return z = value; }
    bool Get(double& outX, double& outY, double& outZ) const {  // if a component is unknown: false, and the remaining outputs are unchanged
        if (std::isnan(x)) return false;
        outX = x;
        if (std::isnan(y)) return false;
        outY = y;
        if (std::isnan(z)) return false;
        outZ = z;
        return true;
    }
};

struct VelVector {  // metres per second
    double vx = NAN, vy = NAN, vz = NAN;

    bool IsValid() const { return !std::isnan(vx) && !std::isnan(vy) && !std::isnan(vz); }
};

struct PositionVelocity {
    // By default the position is unknown but the velocity is zero, unlike VelVector, which starts
    // as NaN.
    std::array<double, 3> position{NAN, NAN, NAN}, velocity{};
};

}
