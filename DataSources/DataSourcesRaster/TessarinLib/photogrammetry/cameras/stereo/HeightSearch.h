// Finds the height of a surface in two images: compares the windows around the projections of points along a vertical line.
#pragma once
#include <functional>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace NORV {

// Pixels around a point, from one pyramid level of an image.
struct ImageRegion {
    const uint16_t* pixels = nullptr;
    int32_t width = 0, height = 0, rowLength = 0;
    int32_t left = 0, top = 0;  // position of the first pixel in the whole image at that level
};

struct WindowSettings {  // which windows are compared, and what is accepted as a match
    int32_t halfWidth = 5, halfHeight = 5;
    int32_t growth = 2;  // added to halfWidth and halfHeight in the wide search
    int32_t lateralRadius = 5;
    int32_t minScore = 6000;
    double minContrast = 0;  // 0: any
    const double* affine = nullptr;  // 2 x 2, from offsets in the left window to offsets in the right one; null: identity
};

// The extent of a search. The wide search has larger windows and twice the steps, and also tries shifted windows in the right image.
struct TESSARIN_API SearchPlan {
    SearchPlan(const WindowSettings& settings, int32_t stepCount, int32_t scale);  // steps above and below z; -n: wide search, 2 n steps
    int32_t steps, halfWidth, halfHeight;
    int32_t lateralRadius = 0, lateralSteps = 0;  // windows are only shifted within lateralSteps height steps of z
    int32_t columns() const { return 2 * halfWidth + 1; }
    int32_t rows() const { return 2 * halfHeight + 1; }
};

// Projects the line's point at height z into an image: column and row at full resolution, integers at pixel centres. False if it fails.
using LineInImage = std::function<bool(double z, WKSPoint& pixel)>;

// Moves `z` to the height of the best match and sets `score`. If no score reaches minScore, `score` is 1 and `z` is unchanged. E_FAIL if a
// point of the line cannot be projected into an image.
TESSARIN_API HRESULT searchHeight(const WindowSettings& settings, const SearchPlan& plan, int32_t scale, double heightStep,
                                  const ImageRegion& left, const ImageRegion& right, const LineInImage& inLeft, const LineInImage& inRight,
                                  double& z, int32_t& score);

}

}
