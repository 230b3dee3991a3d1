// Converts rasters to images whose edges can be compared.
#pragma once
#include <opencv2/core.hpp>
#include "platform.h"

inline namespace tessarin {

// Returns the whole raster as an 8-bit image with equalised contrast; three or more bands are combined into one, and missing pixels get the
// mean of the others. Empty if the raster cannot be read. valid: receives a mask, 255 for valid pixels; empty if all pixels are valid.
cv::Mat PrepareRegistrationImage(IRaster* raster, cv::Mat* valid = nullptr);

cv::Mat ComputeGradientMagnitude(const cv::Mat& image);

}
