// The similarity of two windows of 16-bit pixels: their correlation times 10000, rounded half up.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace NORV {

// Return the mean of a window, whose upper left pixel is (column, row), and set `variance` to the variance of all its pixels.
TESSARIN_API double GetWindowMeanVariance(const uint16_t* pixels, int32_t column, int32_t row, int32_t width, int32_t height,
                                          int32_t rowLength, double* variance);
TESSARIN_API double GetWindowMeanVarianceMinMax(const uint16_t* pixels, int32_t column, int32_t row, int32_t width, int32_t height,
                                                int32_t rowLength, double* variance, uint16_t* maximum, uint16_t* minimum);

// The score of two windows; 0 if all pixels of one window have the same value. meanA, varianceA: of the window in `a`.
TESSARIN_API int32_t ComputeWindowCorrelationScore(const uint16_t* a, const uint16_t* b, int32_t columnA, int32_t rowA, int32_t columnB,
                                                   int32_t rowB, int32_t width, int32_t height, int32_t rowLengthA, int32_t rowLengthB,
                                                   double meanA, double varianceA);

// The best score of two windows if the one in `b` is shifted by 0 to columns - 1 pixels to the right and by 0 to rows - 1 pixels down.
TESSARIN_API int32_t BestShiftedScore(const uint16_t* a, const uint16_t* b, int32_t width, int32_t height, int32_t rowLengthA,
                                      int32_t rowLengthB, double meanA, double varianceA, int32_t columns, int32_t rows);
}

}
