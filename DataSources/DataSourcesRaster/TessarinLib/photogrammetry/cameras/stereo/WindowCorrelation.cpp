/*
 * Scores how well two windows of 16-bit pixels match, using sums of pixels, squares and products.
 * The mean and variance of window a are computed beforehand and passed in, so the scoring
 * functions gather just the sums that involve b. A single pair is scored from integer sums; the
 * search over shifts keeps running sums of b and computes the products for twelve columns at a
 * time. Both end in the same formula, so their scores can be compared.
 */
#include "photogrammetry/cameras/stereo/WindowCorrelation.h"
#include <algorithm>
#include <cmath>
#include <vector>
#include "pixelops/PixelLoop.h"

inline namespace tessarin {

namespace NORV {

namespace {

// All sums are integers below 2^53: doubles represent them exactly, in any order of addition.
int32_t scoreOf(double count, double sumB, double squaresB, double products, double meanA, double varianceA) {
    // Count times the variance of b. For a uniform window it is exactly 0 if sumB squared stays
    // below 2^53: 225 pixels of 65535 give about 2.2e14.
    const double spreadB = squaresB - sumB * sumB / count;
    if (spreadB == 0 || varianceA == 0) return 0;
    // The numerator is count times the covariance and the root is count times both standard
    // deviations, so count cancels out.
    return saturated<int32_t>(10000 * ((products - meanA * sumB) / std::sqrt(count * varianceA * spreadB)) + 0.5);
}

// The sums over the window of a times b, with b shifted by 0, 1, 2, ... columns.
constexpr int32_t lanes = 12;
// Reads up to 11 columns to the right of the window in each row of b, so the caller must provide
// rows with that much padding.
PIXEL_LOOP void addProducts(const double* __restrict a, const double* __restrict b, int32_t width, int32_t height, int32_t rowLengthB,
                            double* __restrict products) {
    double sums[lanes]{};
    for (int32_t row = 0; row < height; ++row)
        for (int32_t column = 0; column < width; ++column) {
            const double value = a[row * width + column];
            const double* const pixelsB = b + row * rowLengthB + column;
            for (int32_t lane = 0; lane < lanes; ++lane) sums[lane] += value * pixelsB[lane];
        }
    std::copy_n(sums, lanes, products);
}

}

double GetWindowMeanVariance(const uint16_t* pixels, int32_t column, int32_t row, int32_t width, int32_t height, int32_t rowLength,
                             double* variance) {
    uint64_t sum = 0, squares = 0;
    for (int32_t j = 0; j < height; ++j) {
        const uint16_t* const values = pixels + size_t(row + j) * size_t(rowLength) + column;
        for (int32_t i = 0; i < width; ++i) {
            sum += values[i];
            // The casts matter: 65535 squared is 4294836225, which fits into 32 unsigned bits but
            // would overflow the int that uint16_t is promoted to.
            squares += uint32_t(values[i]) * uint32_t(values[i]);
        }
    }
    const double count = double(width) * height, mean = double(sum) / count;
    *variance = (double(squares) - mean * double(sum)) / count;
    return mean;
}

double GetWindowMeanVarianceMinMax(const uint16_t* pixels, int32_t column, int32_t row, int32_t width, int32_t height, int32_t rowLength,
                                   double* variance, uint16_t* maximum, uint16_t* minimum) {
    // The limits start reversed, so that the first pixel replaces both.
    uint16_t lowest = 65535, highest = 0;
    for (int32_t j = 0; j < height; ++j) {
        const uint16_t* const values = pixels + size_t(row + j) * size_t(rowLength) + column;
        for (int32_t i = 0; i < width; ++i) {
            lowest = std::min(lowest, values[i]);
            highest = std::max(highest, values[i]);
        }
    }
    *minimum = lowest;
    *maximum = highest;
    return GetWindowMeanVariance(pixels, column, row, width, height, rowLength, variance);
}

int32_t ComputeWindowCorrelationScore(const uint16_t* a, const uint16_t* b, int32_t columnA, int32_t rowA, int32_t columnB, int32_t rowB,
                                      int32_t width, int32_t height, int32_t rowLengthA, int32_t rowLengthB, double meanA,
                                      double varianceA) {
    // The sums stay below 2^53, and so convert to double exactly, for windows of up to about two
    // million pixels.
    uint64_t sum = 0, squares = 0, products = 0;
    for (int32_t row = 0; row < height; ++row) {
        const uint16_t* const first = a + size_t(rowA + row) * size_t(rowLengthA) + columnA;
        const uint16_t* const second = b + size_t(rowB + row) * size_t(rowLengthB) + columnB;
        for (int32_t i = 0; i < width; ++i) {
            sum += second[i];
            squares += uint32_t(second[i]) * uint32_t(second[i]);
            products += uint32_t(first[i]) * uint32_t(second[i]);
        }
    }
    return scoreOf(double(width) * height, double(sum), double(squares), double(products), meanA, varianceA);
}

int32_t BestShiftedScore(const uint16_t* a, const uint16_t* b, int32_t width, int32_t height, int32_t rowLengthA, int32_t rowLengthB,
                         double meanA, double varianceA, int32_t columns, int32_t rows) {
    // For a window 15 wide and 11 shifts, the area is 25 wide and its rows are 37 long. The 12
    // extra zeros let addProducts read past the last shift without leaving the row.
    const int32_t areaWidth = width + columns - 1, areaHeight = height + rows - 1, areaLength = areaWidth + lanes;
    std::vector<double> window(size_t(width) * size_t(height)), area(size_t(areaLength) * size_t(areaHeight) + lanes);
    for (int32_t row = 0; row < height; ++row)
        std::copy_n(a + size_t(row) * size_t(rowLengthA), width, &window[size_t(row) * size_t(width)]);
    for (int32_t row = 0; row < areaHeight; ++row)
        std::copy_n(b + size_t(row) * size_t(rowLengthB), areaWidth, &area[size_t(row) * size_t(areaLength)]);

    // Column sums over the window's height, moved down row by row.
    std::vector<double> sums(size_t(areaWidth), 0), squares(size_t(areaWidth), 0);
    const auto addRow = [&](int32_t row, double sign) {
        const double* const values = &area[size_t(row) * size_t(areaLength)];
        for (int32_t i = 0; i < areaWidth; ++i) {
            sums[size_t(i)] += sign * values[i];
            squares[size_t(i)] += sign * values[i] * values[i];
        }
    };
    for (int32_t row = 0; row < height; ++row) addRow(row, 1);

    int32_t best = -10000;
    for (int32_t down = 0; down < rows; ++down) {
        if (down > 0) {
            // With a height of 15, the step to down = 1 takes out row 0 and adds row 15. Integer
            // values keep this exact, so no error builds up over many steps.
            addRow(down - 1, -1);
            addRow(down + height - 1, 1);
        }
        double sum = 0, squareSum = 0;
        // Starts one column short: the loop below adds the last column of a window before scoring
        // it and removes the first one afterwards.
        for (int32_t i = 0; i < width - 1; ++i) {
            sum += sums[size_t(i)];
            squareSum += squares[size_t(i)];
        }
        for (int32_t first = 0; first < columns; first += lanes) {
            double products[lanes];
            addProducts(window.data(), &area[size_t(down) * size_t(areaLength) + size_t(first)], width, height, areaLength, products);
            // The last batch may be partly used: 25 shifts take batches at 0, 12 and 24, and just
            // one lane of the third counts.
            for (int32_t right = first; right < std::min(first + lanes, columns); ++right) {
                sum += sums[size_t(right + width - 1)];
                squareSum += squares[size_t(right + width - 1)];
                best = std::max(best, scoreOf(double(width) * height, sum, squareSum, products[right - first], meanA, varianceA));
                sum -= sums[size_t(right)];
                squareSum -= squares[size_t(right)];
            }
        }
    }
    return best;
}

}

}
