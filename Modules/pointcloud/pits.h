#pragma once
#include <opencv2/core.hpp>

inline namespace tessarin {

// Fills pits of a few cells that are deeper than `distance` and caused by wrong heights, not by the ground. Surfaces derived from
// photographs contain such heights, and multipath echoes cause them. heights: in metres, without the slope of hillsides; FLT_MAX: cells
// without a point. unevenness: a height difference over three cells that open ground usually does not exceed, but treetops do.
cv::Mat fillPits(const cv::Mat& heights, float distance, float unevenness);

}
