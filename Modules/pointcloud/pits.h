#pragma once
#include <opencv2/core.hpp>

inline namespace tessarin {

// Fills pits of a few cells that are deeper than `distance` and not ground: wrong heights, as in surfaces derived from photographs and
// from multipath echoes. heights: in metres, without the slope of hillsides; FLT_MAX: cells without a point. unevenness: by how much open
// ground rises or falls within three cells; treetops do so by more.
cv::Mat fillPits(const cv::Mat& heights, float distance, float unevenness);

}
