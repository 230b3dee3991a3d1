// Shared by the source files of the Sentinel-1 calibrator.
#pragma once
#include <algorithm>
#include <cmath>
#include "sar/calibration/PixelRows.h"
#include "sar/calibration/RecordAccess.h"
#include "sar/calibration/Sentinel1Calibrator.h"

inline namespace tessarin {

// The azimuth times of the first and the last row of an image.
struct Sentinel1Calibrator::ImageTimes { double start = NAN, stop = NAN; int32_t rows = 0; };

// Index i of the interval from positions[i] to positions[i + 1] that contains x. Past the last position, this is the last interval; before
// the first one, -1. With fewer than two positions, the index is negative. Positions must be in ascending order.
inline int32_t positionBefore(std::span<const int32_t> positions, int64_t x) {
    const auto next = std::upper_bound(positions.begin(), positions.end(), x);
    return int32_t(next - positions.begin()) - (next == positions.end() ? 2 : 1);
}

}
