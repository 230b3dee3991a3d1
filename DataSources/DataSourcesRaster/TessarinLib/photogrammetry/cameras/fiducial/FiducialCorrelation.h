// Where a small picture lies in a larger one, to a fraction of a pixel. Positions are columns and rows, pixel centres on whole numbers.
// Scores are correlation coefficients times 10,000; 0 for a picture without contrast and for places that reach over the edge.
#pragma once
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace FiducialUtil {

inline constexpr int32_t matchingScore = 5800;  // from here on a mark counts as found

struct PixelBuffer {  // a picture of one band
    int32_t width = 0, height = 0;
    std::vector<uint32_t> pixels;  // row after row

    bool isEmpty() const { return pixels.empty(); }
    uint32_t at(int32_t column, int32_t row) const { return pixels[size_t(row) * width + column]; }
};

TESSARIN_API PixelBuffer firstBand(IPixelBlock* block);  // empty for a null block and for pixels that are no numbers
TESSARIN_API PixelBuffer ReduceByHalf(const PixelBuffer& source);  // a blurred half; pixel (0, 0) lies on the source's (1, 1)

// The scores of the pattern with its corner on a pixel, and with its middle anywhere.
TESSARIN_API int32_t WholePixelCorrelationScore(const PixelBuffer& pattern, const PixelBuffer& image, int32_t column, int32_t row);
TESSARIN_API int32_t SubpixelCorrelationScore(const PixelBuffer& pattern, const PixelBuffer& image, double x, double y);

// Moves (x, y), where the middle of the pattern lies in the image, until the pattern fits best when it is stretched, turned, and made
// lighter or darker. Answers -k when that took k solutions; else 1: no solution, 13: none after twelve, 14: fewer than 49 pixels or half of
// them outside, 15: moved further than allowed.
TESSARIN_API int16_t LeastSquaresMatch(const PixelBuffer& pattern, const PixelBuffer& image, double& x, double& y, double tolerance = 0.05,
                                       double farthest = 2.2);

// Refines (x, y), where the pattern's place `centre` lies in the image, and answers the score there; 0 when it fails.
TESSARIN_API int32_t LeastSquareCorrelation(const PixelBuffer& pattern, const PixelBuffer& image, const WKSPoint& centre, double& x,
                                            double& y);

// Moves (x, y) onto the middle of a point-symmetric mark, at most about `range` pixels away. 0, and nothing moved, when it fails.
TESSARIN_API int32_t AutoCenterBySymmetry(const PixelBuffer& mark, int32_t range, double& x, double& y);

// Which end of a side a picture falls short of.
enum class Short : int32_t { None = 0, Low = 1, High = 2 };

// How a template is laid over the search window.
struct TemplatePlacing {
    Short columns = Short::None, rows = Short::None;  // a template larger than the window is cut here, else on both ends
    int32_t quarterTurns = 0;  // counter-clockwise as seen; below 1: none
    int32_t reduction = 1;  // 1, 2 or 4: of the first search
};

// Searches the whole window and answers the score: 0 for a mark that isn't found, matchingScore for one that isn't confirmed to a fraction
// of a pixel. `place` goes in as the mark's offset from the middle of the template, and comes out as the mark in the window.
TESSARIN_API int32_t CoarseSearchCorrelation(const PixelBuffer& window, PixelBuffer pattern, const TemplatePlacing& placing,
                                             WKSPoint& place);
}

}
