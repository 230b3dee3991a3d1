// Values between pixels: what a resampled or projected read takes from the native pixels around a point.
#pragma once
#include "platform.h"

inline namespace tessarin {

// Positions count source pixels from the source plane's upper left corner: pixel 0 covers [0, 1).
struct SamplePoints {
    const double* x = nullptr;
    const double* y = nullptr;
    int32_t count = 0;
    // The size of a target cell in source pixels: the area that majority, average, minimum and maximum look at.
    double cellWidth = 1, cellHeight = 1;
};

// Fills `points.count` pixels of the target from pixel `first` on, values and mask bits. Points outside the source give invalid pixels,
// whose values are unchanged. So do points on invalid pixels, except with area methods, which use all valid pixels under the cell. Invalid
// neighbours are ignored when values are interpolated. Both planes have the same type.
void samplePixels(const PixelPlane& source, rstResamplingTypes method, const SamplePoints& points, const PixelPlane& target, size_t first);

// Methods that look at every pixel under a cell: pyramids do not have them any more.
constexpr bool isArea(rstResamplingTypes method) {
    return method == rstResampleMajority || method == rstResampleAverage || method == rstResampleMinimum || method == rstResampleMaximum;
}

// Of a pixel, to the right and down: keeps points on a pixel border on one side of it.
constexpr double samplingShift = 1e-6;

// How many source pixels beyond its own a point needs on each side.
int32_t samplingMargin(rstResamplingTypes method, double cellSize);

// The method for a band: labels are never mixed.
rstResamplingTypes methodFor(rstResamplingTypes method, bool thematic);

}
