// What the source files of the Sentinel-1 calibrator share.
#pragma once
#include <algorithm>
#include <cmath>
#include "sar/calibration/PixelRows.h"
#include "sar/calibration/RecordAccess.h"
#include "sar/calibration/Sentinel1Calibrator.h"

inline namespace tessarin {

// The azimuth times of the first and the last row of an image.
struct Sentinel1Calibrator::ImageTimes { double start = NAN, stop = NAN; int32_t rows = 0; };

// The last of ascending positions that is not beyond x; of the last pair the first, so that there is a next one.
inline int32_t positionBefore(std::span<const int32_t> positions, int64_t x) {
    const auto next = std::upper_bound(positions.begin(), positions.end(), x);
    return int32_t(next - positions.begin()) - (next == positions.end() ? 2 : 1);
}

}
