// The height of a surface that two images show: along a vertical line the windows about its two pictures are compared.
#pragma once
#include <functional>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace NORV {

// Pixels about a place, out of an image at one level.
struct ImageRegion {
    const uint16_t* pixels = nullptr;
    int32_t width = 0, height = 0, rowLength = 0;
    int32_t left = 0, top = 0;  // of the first pixel in the whole image at that level
};

struct WindowSettings {  // which windows are compared, and what counts as a match
    int32_t halfWidth = 5, halfHeight = 5;
    int32_t growth = 2;  // of both in the wide search
    int32_t lateralRadius = 5;
    int32_t minScore = 6000;
    double minContrast = 0;  // 0: any
    const double* affine = nullptr;  // 2 x 2, from offsets in the left window to those in the right one; null: they are the same
};

// How a search looks. The wide one has larger windows, twice the steps, and tries the right window beside its place too.
struct TESSARIN_API SearchPlan {
    SearchPlan(const WindowSettings& settings, int32_t steps, int32_t scale);  // steps on each side; 0 and less: the wide search
    int32_t steps, halfWidth, halfHeight;
    int32_t lateralRadius = 0, lateralSteps = 0;  // only so many steps about the middle are tried sideways
    int32_t columns() const { return 2 * halfWidth + 1; }
    int32_t rows() const { return 2 * halfHeight + 1; }
};

// Where the line's point at a height lies: column and row at full resolution, whole numbers at the pixels' centres. False: nowhere.
using LineInImage = std::function<bool(double z, WKSPoint& pixel)>;

// Moves z to the best match, and answers its score; a score of 1 and the old z when none is good enough. E_FAIL when an image does not see
// the line.
TESSARIN_API HRESULT searchHeight(const WindowSettings& settings, const SearchPlan& plan, int32_t scale, double heightStep,
                                  const ImageRegion& left, const ImageRegion& right, const LineInImage& inLeft, const LineInImage& inRight,
                                  double& z, int32_t& score);

}

}
