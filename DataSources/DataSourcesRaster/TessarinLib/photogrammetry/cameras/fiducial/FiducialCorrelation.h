// Locates a small image in a larger one with subpixel accuracy. Positions are columns and rows; pixel centres have integer coordinates.
// Scores are correlation coefficients times 10,000; 0 for an image without contrast and for positions where the small image exceeds the
// larger one.
#pragma once
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace FiducialUtil {

inline constexpr int32_t matchingScore = 5800;  // the lowest score of a mark that is treated as found

struct PixelBuffer {  // an image of one band
    int32_t width = 0, height = 0;
    std::vector<uint32_t> pixels;  // row after row

    bool isEmpty() const { return pixels.empty(); }
    uint32_t at(int32_t column, int32_t row) const { return pixels[size_t(row) * width + column]; }
};

TESSARIN_API PixelBuffer firstBand(IPixelBlock* block);  // empty for a null block and for non-numeric pixel types
TESSARIN_API PixelBuffer ReduceByHalf(const PixelBuffer& source);  // smoothed, half the size; (0, 0) is centred on (1, 1) of `source`

// The score with the pattern's upper left pixel at (column, row), or with its centre at (x, y).
TESSARIN_API int32_t WholePixelCorrelationScore(const PixelBuffer& pattern, const PixelBuffer& image, int32_t column, int32_t row);
TESSARIN_API int32_t SubpixelCorrelationScore(const PixelBuffer& pattern, const PixelBuffer& image, double x, double y);

// Refines (x, y), the position of the pattern's centre in the image, by least squares matching with an affine transform of the pattern and
// a linear change of its values. Returns -k if the last of k iterations moved the centre by less than `tolerance` pixels in x and y;
// otherwise 1: no solution, 13: not converged after 12 iterations, 14: the pattern has fewer than 49 pixels, or at least half of them are
// outside the image, 15: moved by more than `farthest` pixels in x or y.
TESSARIN_API int16_t LeastSquaresMatch(const PixelBuffer& pattern, const PixelBuffer& image, double& x, double& y, double tolerance = 0.05,
                                       double farthest = 2.2);

// Refines (x, y), the position of the pattern's point `centre` in the image, and returns the score there; 0 if it fails.
TESSARIN_API int32_t LeastSquareCorrelation(const PixelBuffer& pattern, const PixelBuffer& image, const WKSPoint& centre, double& x,
                                            double& y);

// Moves (x, y) to the centre of a point-symmetric mark, at most about `range` pixels away, and returns the score. Returns 0, with (x, y)
// unchanged, if it fails.
TESSARIN_API int32_t AutoCenterBySymmetry(const PixelBuffer& mark, int32_t range, double& x, double& y);

// An end of an image's columns or rows: Low is left or top, High is right or bottom.
enum class CropSide : int32_t { None = 0, Low = 1, High = 2 };

// How a template is placed on the search window.
struct TemplatePlacing {
    CropSide columns = CropSide::None, rows = CropSide::None;  // where a template larger than the window is cropped; None: at both ends
    int32_t quarterTurns = 0;  // counter-clockwise rotation of the template: 1 to 3; others: none
    int32_t reduction = 1;  // 1, 2 or 4: the first search uses images reduced by this factor
};

// Searches the whole window for the pattern and returns the score: 0 if the mark is not found, matchingScore if it is found only with
// whole-pixel accuracy. mark: in, its offset from the centre of the template; out, its position in the window.
TESSARIN_API int32_t CoarseSearchCorrelation(const PixelBuffer& window, PixelBuffer pattern, const TemplatePlacing& placing,
                                             WKSPoint& mark);
}

}
