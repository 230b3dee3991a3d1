// Rasters as pictures whose edges can be compared.
#pragma once
#include <opencv2/core.hpp>
#include "platform.h"

inline namespace tessarin {

// The whole raster in 8 bits with even contrast, three and more bands as one; pixels without data in the others' mean. Empty when it cannot
// be read. valid: 255 where there is data; empty when there is everywhere.
cv::Mat PrepareRegistrationImage(IRaster* raster, cv::Mat* valid = nullptr);

cv::Mat ComputeGradientMagnitude(const cv::Mat& image);

}
