// Resampling of pixel values at arbitrary positions, for resampled and projected reads.
#pragma once
#include "platform.h"

inline namespace tessarin {

// Positions in source pixels, measured from the source plane's upper left corner: pixel 0 covers [0, 1).
struct SamplePoints {
    const double* x = nullptr;
    const double* y = nullptr;
    int32_t count = 0;
    // The size of a target cell in source pixels: the area that majority, average, minimum and maximum use.
    double cellWidth = 1, cellHeight = 1;
};

// Fills `points.count` pixels of the target from pixel `first` on, values and mask bits. Points outside the source give invalid pixels,
// whose values are unchanged. So do points on invalid pixels, except with area methods, which use all valid pixels under the cell. Invalid
// neighbours are ignored when values are interpolated. Both planes have the same type.
void samplePixels(const PixelPlane& source, rstResamplingTypes method, const SamplePoints& points, const PixelPlane& target, size_t first);

// Methods that use every pixel under a cell: they do not read the pyramid, since its levels no longer contain all of these pixels.
constexpr bool isArea(rstResamplingTypes method) {
    return method == rstResampleMajority || method == rstResampleAverage || method == rstResampleMinimum || method == rstResampleMaximum;
}

// Added to x and y, in pixels, so that a point on a pixel border always belongs to the pixel on the right or below.
constexpr double samplingShift = 1e-6;

// The number of source pixels that a point needs on each side of its own.
int32_t samplingMargin(rstResamplingTypes method, double cellSize);

// The method for a band: thematic values are never interpolated.
rstResamplingTypes methodFor(rstResamplingTypes method, bool thematic);

}
