// Orbits that reach past the time of an image, so that interpolation has neighbours on both sides.
#pragma once
#include <array>
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

using OrbitState = std::array<double, 7>;  // time (Modified Julian Date), x, y, z, vx, vy, vz

// Cuts the states to the time from `start` to `end` and `margin` intervals on either side, but not below two, and puts
// extrapolated ones at its ends where they are missing. In the order of time; empty when a time is not finite.
std::vector<OrbitState> extendOrbit(std::vector<OrbitState> states, double start, double end, int margin);

namespace RadarUtil {
// The same over arrays of seven values. Appends to `output`.
TESSARIN_API HRESULT EnhanceOrbitStateVectors(double start, double end, const std::vector<ComPtr<IDoubleArray>>& input,
                                              std::vector<ComPtr<IDoubleArray>>& output, int margin);
}

}
