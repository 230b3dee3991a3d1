#pragma once
#include <optional>
#include <vector>
#include <opencv2/core.hpp>
#include "platform.h"

inline namespace tessarin {

// Edge strengths of a raster's first band, without directions: they are similar in bands that show the same ground with other brightness.
class GradientImage {
public:
    HRESULT Read(IRaster* raster);
    void Resize(cv::Size size);
    cv::Size Size() const { return edges.size(); }

    std::vector<cv::Point2f> Corners(int32_t count) const;  // spread over the image, away from its border and from invalid pixels
    // Searches another image of this size for the surroundings of `point`, and returns the best match within `radius` pixels, with subpixel
    // precision. similarity: the minimum correlation coefficient, up to 1. Empty if there is no such match.
    std::optional<cv::Point2f> Find(cv::Point2f point, const GradientImage& other, int32_t radius, double similarity) const;

private:
    cv::Mat edges, valid;
};

}
