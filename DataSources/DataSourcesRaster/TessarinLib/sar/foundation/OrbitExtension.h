// Extends orbits beyond the acquisition time of an image, so that interpolation has neighbours on both sides.
#pragma once
#include <array>
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

using OrbitState = std::array<double, 7>;  // time (Modified Julian Date), x, y, z, vx, vy, vz

// Returns the states from `margin` intervals before `start` to `margin` intervals after `end`, in ascending order of time. Missing states
// are extrapolated, up to `margin` on either side; at least two are kept. Empty if there are no states or a time is not finite.
std::vector<OrbitState> extendOrbit(std::vector<OrbitState> states, double start, double end, int margin);

namespace RadarUtil {
// Like extendOrbit, for arrays with the seven values of an OrbitState. Appends to `output`.
TESSARIN_API HRESULT EnhanceOrbitStateVectors(double start, double end, const std::vector<ComPtr<IDoubleArray>>& input,
                                              std::vector<ComPtr<IDoubleArray>>& output, int margin);
}

}
