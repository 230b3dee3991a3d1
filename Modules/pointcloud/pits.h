#pragma once
#include <opencv2/core.hpp>

inline namespace tessarin {

// Fills hollows of a few cells that are deeper than the distance and no ground: wrong heights, as surfaces out of photographs and echoes of
// echoes have them. The heights are in metres and should have no hillsides; FLT_MAX stands where nothing was measured.
// unevenness: by how much open ground rises or falls within three cells; the tops of a wood do so by more.
cv::Mat fillPits(const cv::Mat& heights, float distance, float unevenness);

}
