/*
 * Finds a mark in an image to a fraction of a pixel by comparing grey values. A search over whole
 * pixels, if requested first on reduced images, yields the position with the highest correlation
 * coefficient. Least squares matching then refines it, fitting an affine distortion and a linear
 * change of brightness, and the result is scored again at the refined position. A mark can also be
 * centred without a template by matching it with itself turned by 180 degrees. Scores are
 * coefficients times 10000, and 0 stands for no match.
 */
#include "photogrammetry/cameras/fiducial/FiducialCorrelation.h"
#include <algorithm>
#include <array>
#include "photogrammetry/network/PmLib.h"
#include "pixelops/PixelLoop.h"
#include "pixelops/conversion.h"

inline namespace tessarin {

namespace FiducialUtil {

namespace {

struct Sums { double sum = 0, squares = 0; };

// The sum of squared deviations, not divided by the count. The smallest value for differing
// integers occurs with two of them: 5 and 6 give 61 - 121 / 2 = 0.5.
double varianceOf(const Sums& sums, double count) {
    const double variance = sums.squares - sums.sum * sums.sum / count;
    return variance < 0.5 ? 0 : variance;  // at least 0.5 if any of the integers differ: less is a rounding error
}
// An area of constant value has no defined coefficient; it gets 0 instead of a division by zero.
// The missing division by the count in varianceOf cancels out here.
double coefficientOf(double productSum, const Sums& a, const Sums& b, double count) {
    const double variances = varianceOf(a, count) * varianceOf(b, count);
    return variances > 0 ? (productSum - a.sum * b.sum / count) / std::sqrt(variances) : 0;
}
// A coefficient of 0.87654 becomes 8765.
int32_t scoreOf(double coefficient) { return int32_t(coefficient * 10000 + 0.5); }

Sums sumsOf(const PixelBuffer& buffer) {
    Sums sums;
    for (const double value : buffer.pixels) {
        sums.sum += value;
        sums.squares += value * value;
    }
    return sums;
}

template <class Pixel, class Sum>
PIXEL_LOOP Sum productSum(const Pixel* a, const Pixel* b, size_t stride, int32_t width, int32_t height) {
    // Sum must hold the total of all products, which correlate ensures by its choice of types.
    // Where a is padded with zeros, b contributes nothing, whatever it contains.
    Sum sum = 0;
    for (int32_t row = 0; row < height; ++row, a += width, b += stride)
        for (int32_t column = 0; column < width; ++column) sum += Sum(a[column]) * Sum(b[column]);
    return sum;
}

struct Range { int32_t first, last; };  // both included

// The pattern's coefficient at every position of its corner: visit(column, row, coefficient, variance of the image there).
template <class Pixel, class Sum, class Total, class Visit>
void correlateAs(const PixelBuffer& pattern, const PixelBuffer& image, Range columns, Range rows, Visit&& visit) {
    // Rows are padded with zeros to whole vectors.
    constexpr int32_t unit = 16;
    // A pattern of 21 columns is widened to 32.
    const int32_t width = (pattern.width + unit - 1) / unit * unit;
    const int32_t positions = columns.last - columns.first + 1, regionWidth = positions - 1 + pattern.width,
                  regionHeight = rows.last - rows.first + pattern.height;
    // The rows of the region are long enough for the last position to read a whole padded row: 5
    // positions and a padded width of 32 need 36 values, although just 25 of them come from the
    // image if the pattern has 21 columns. The totals have one more column, and below one more
    // row, of zeros, so windows at the edge need no special case.
    const size_t stride = size_t(positions) - 1 + width, totalStride = size_t(regionWidth) + 1;
    std::vector<Pixel> padded(size_t(width) * pattern.height), region(stride * regionHeight);
    for (int32_t row = 0; row < pattern.height; ++row)
        std::copy_n(pattern.pixels.begin() + size_t(row) * pattern.width, pattern.width, padded.begin() + size_t(row) * width);
    std::vector<Total> sums(totalStride * (regionHeight + 1)), squares(sums.size());  // of everything above and to the left
    for (int32_t row = 0; row < regionHeight; ++row) {
        const uint32_t* from = image.pixels.data() + size_t(rows.first + row) * image.width + columns.first;
        std::copy_n(from, regionWidth, region.begin() + row * stride);
        Total sum = 0, square = 0;
        const size_t previousRow = row * totalStride, currentRow = previousRow + totalStride;
        for (int32_t column = 0; column < regionWidth; ++column) {
            sum += Total(from[column]);
            square += Total(from[column]) * Total(from[column]);
            sums[currentRow + column + 1] = sums[previousRow + column + 1] + sum;
            squares[currentRow + column + 1] = squares[previousRow + column + 1] + square;
        }
    }
    const double count = double(pattern.width) * pattern.height;
    const Sums a = sumsOf(pattern);
    for (int32_t row = 0; row <= rows.last - rows.first; ++row)
        for (int32_t column = 0; column < positions; ++column) {
            const size_t top = row * totalStride + column, bottom = top + pattern.height * totalStride;
            const auto windowSum = [&](const std::vector<Total>& integral) {
                // With unsigned totals, an intermediate result may wrap below zero, but adding the
                // last term brings it back to the exact sum.
                return double(integral[bottom + pattern.width] - integral[bottom] - integral[top + pattern.width] + integral[top]);
            };
            const Sums b{windowSum(sums), windowSum(squares)};
            const double products =
                double(productSum<Pixel, Sum>(padded.data(), region.data() + row * stride + column, stride, width, pattern.height));
            visit(columns.first + column, rows.first + row, coefficientOf(products, a, b, count), varianceOf(b, count));
        }
}

// Chooses the narrowest types whose sums cannot overflow, since they are the fastest to multiply.
// The ranges must keep the pattern inside the image, because pixels are read without further
// checks. If a range or the pattern is empty, visit is not called and the caller's initial result
// stands.
template <class Visit> void correlate(const PixelBuffer& pattern, const PixelBuffer& image, Range columns, Range rows, Visit&& visit) {
    if (pattern.isEmpty() || columns.last < columns.first || rows.last < rows.first) return;
    uint32_t bits = 0;
    // Combining the bits gives a bound without comparisons: 5 and 10 give 15, which is at least as
    // large as both.
    for (const uint32_t value : pattern.pixels) bits |= value;
    for (int32_t row = rows.first; row < rows.last + pattern.height; ++row) {
        const uint32_t* pixels = image.pixels.data() + size_t(row) * image.width;
        for (int32_t column = columns.first; column < columns.last + pattern.width; ++column) bits |= pixels[column];
    }
    const uint64_t maxValue = bits;  // an upper bound of all values
    // For a bound of 255, the 32-bit sum suffices up to 33025 pixels, for example for a pattern of
    // 181 by 181. With very large values the product on the left may wrap, but then the second
    // condition fails.
    if (maxValue * maxValue * pattern.pixels.size() <= INT32_MAX && maxValue <= INT16_MAX)
        correlateAs<int16_t, int32_t, uint64_t>(pattern, image, columns, rows, visit);
    else if (maxValue <= UINT16_MAX)
        correlateAs<uint16_t, uint64_t, uint64_t>(pattern, image, columns, rows, visit);
    else
        correlateAs<uint32_t, double, double>(pattern, image, columns, rows, visit);
}

struct BestMatch { int32_t column = 0, row = 0, score = 0; };

// Rounded scores are compared, and the first of several equal ones wins. If no score is positive,
// the score stays 0 and the position means nothing.
BestMatch findBest(const PixelBuffer& pattern, const PixelBuffer& image, Range columns, Range rows) {
    BestMatch best;
    correlate(pattern, image, columns, rows, [&](int32_t column, int32_t row, double coefficient, double) {
        if (const int32_t score = scoreOf(coefficient); score > best.score) best = {column, row, score};
    });
    return best;
}

// A position between pixels. Neighbours without weight are never read.
struct Sample {
    int32_t column, row;
    double right, below;
    // Truncation equals rounding down because callers admit no negative positions. The fractions
    // use column and row, which are declared, and therefore initialised, before them.
    Sample(double x, double y) : column(int32_t(x)), row(int32_t(y)), right(x - column), below(y - row) {}

    // The neighbour to the right or below needs room only if it has weight. With halfWidth 3,
    // position 7.0 fits an image of 11 columns, while 7.25 needs 12.
    bool fits(const PixelBuffer& image, int32_t halfWidth, int32_t halfHeight) const {
        return column >= halfWidth && row >= halfHeight && column + halfWidth + (right > 0) < image.width &&
               row + halfHeight + (below > 0) < image.height;
    }
    double at(const PixelBuffer& image, int32_t offsetX, int32_t offsetY) const {
        const uint32_t* upper = image.pixels.data() + size_t(row + offsetY) * image.width + column + offsetX;
        const uint32_t* lower = below > 0 ? upper + image.width : upper;
        const int next = right > 0;
        return (upper[0] * (1 - right) + upper[next] * right) * (1 - below) + (lower[0] * (1 - right) + lower[next] * right) * below;
    }
};

// Positions must be convertible to int32_t. NaN fails the comparisons and is rejected too.
bool isPosition(double x, double y) { return x >= 0 && y >= 0 && x < INT32_MAX && y < INT32_MAX; }

// The pixels around a position; empty if they exceed the image.
PixelBuffer resampled(const PixelBuffer& from, double x, double y, int32_t halfWidth, int32_t halfHeight) {
    if (halfWidth < 0 || halfHeight < 0 || !isPosition(x, y)) return {};
    const Sample centre(x, y);
    if (!centre.fits(from, halfWidth, halfHeight)) return {};
    // The sizes are odd, so the position falls on the middle pixel.
    PixelBuffer window{2 * halfWidth + 1, 2 * halfHeight + 1, {}};
    window.pixels.reserve(size_t(window.width) * window.height);
    for (int32_t row = -halfHeight; row <= halfHeight; ++row)
        for (int32_t column = -halfWidth; column <= halfWidth; ++column)
            window.pixels.push_back(uint32_t(centre.at(from, column, row) + 0.5));
    return window;
}
// Fractions below 0.01 in both directions are dropped, so the pixels are copied instead of being
// smoothed by interpolation, and no further neighbour is needed. 7.004 becomes 7, but 6.995 is
// still interpolated.
PixelBuffer windowAround(const PixelBuffer& from, double x, double y, int32_t halfWidth, int32_t halfHeight) {
    constexpr double negligible = 0.01;
    const double left = std::trunc(x), top = std::trunc(y);
    return x - left < negligible && y - top < negligible ? resampled(from, left, top, halfWidth, halfHeight)
                                                         : resampled(from, x, y, halfWidth, halfHeight);
}

// One quarter turn goes anticlockwise as seen in the image: the right column becomes the top row.
// Three turns make the left column the top row. Numbers other than 1 to 3 return an unchanged
// copy.
PixelBuffer rotated(const PixelBuffer& from, int32_t quarterTurns) {
    PixelBuffer to = from;
    if (quarterTurns == 2) std::reverse(to.pixels.begin(), to.pixels.end());
    if (quarterTurns != 1 && quarterTurns != 3) return to;
    std::swap(to.width, to.height);
    for (int32_t row = 0; row < to.height; ++row)
        for (int32_t column = 0; column < to.width; ++column)
            to.pixels[size_t(row) * to.width + column] =
                quarterTurns == 1 ? from.at(from.width - 1 - row, column) : from.at(row, from.height - 1 - column);
    return to;
}

struct Cut { int32_t first = 0, size = 0; double shift = 0; };  // shift: from the centre of this part to that of the whole

// If 25 columns must fit into 20, Low drops the first 5 (shift -2.5), High the last 5 (shift 2.5),
// and otherwise 2 are dropped in front and 3 behind (shift 0.5). Without an excess nothing is cut
// and the shift is 0.
Cut cutTo(int32_t window, int32_t size, CropSide side) {
    const int32_t over = std::max(size - window, 0), first = side == CropSide::Low ? over : side == CropSide::High ? 0 : over / 2;
    return {first, size - over, over / 2.0 - first};
}
PixelBuffer cropped(const PixelBuffer& from, const Cut& columns, const Cut& rows) {
    PixelBuffer to{columns.size, rows.size, {}};
    to.pixels.reserve(size_t(to.width) * to.height);
    for (int32_t row = 0; row < rows.size; ++row) {
        const auto first = from.pixels.begin() + size_t(rows.first + row) * from.width + columns.first;
        to.pixels.insert(to.pixels.end(), first, first + columns.size);
    }
    return to;
}

// The contribution of a window's pixel to the normal equations consists of products of these terms: both gradients, each alone and times
// the column, 1, the pattern's value, and the difference from the image.
constexpr int matchTerms = 7;

// The sums of all products over a row. They are added in the same order on every processor.
PIXEL_LOOP void multiplyTerms(const double* values, size_t stride, double (*products)[matchTerms]) {
    constexpr int lanes = 8;
    // Products are symmetric, so just those with i <= j are computed; readers must order their
    // indices accordingly. The values lie term after term, stride apart, and stride must be a
    // multiple of lanes.
    for (int i = 0; i < matchTerms; ++i)
        for (int j = i; j < matchTerms; ++j) {
            const double *a = values + i * stride, *b = values + j * stride;
            double partial[lanes]{};
            for (size_t column = 0; column < stride; column += lanes)
                for (int lane = 0; lane < lanes; ++lane) partial[lane] += a[column + lane] * b[column + lane];
            double sum = 0;
            for (const double part : partial) sum += part;
            products[i][j] = sum;
        }
}

// Collects the terms of one pattern row before they enter the normal equations. The row number is
// the same for all its pixels and can be multiplied in afterwards, so 28 products per pixel
// suffice for the 36 elements of the upper triangle and the right side.
class MatchRow {
public:
    explicit MatchRow(int32_t width) : stride((width + 7) / 8 * 8), values(stride * matchTerms) {}
    // Pixels outside the image are not put, so their places must be zero and not hold values of
    // the previous row.
    void clear() { std::fill(values.begin(), values.end(), 0.0); }
    void put(int32_t column, const std::array<double, matchTerms>& pixel) {
        for (int i = 0; i < matchTerms; ++i) values[i * stride + column] = pixel[i];
    }
    void addTo(double normal[64], double right[8], double row) const {
        double products[matchTerms][matchTerms];
        multiplyTerms(values.data(), stride, products);
        // For each unknown, in the order of p in LeastSquaresMatch, the term and the factor that
        // form its coefficient. Offset and gain get -1 because they are on the pattern's side of
        // the difference, the gradients on the image's side.
        const struct { int term; double factor; } unknowns[8]{{0, 1}, {1, 1}, {0, row}, {2, 1}, {3, 1}, {2, row}, {4, -1}, {5, -1}};
        for (int i = 0; i < 8; ++i) {
            for (int j = i; j < 8; ++j) {
                const auto [low, high] = std::minmax(unknowns[i].term, unknowns[j].term);
                // Fills the upper triangle of the matrix. The element for the shift of x and its
                // slope over rows, for instance, is row times the sum of squared x gradients.
                normal[8 * i + j] += unknowns[i].factor * unknowns[j].factor * products[low][high];
            }
            right[i] += unknowns[i].factor * products[unknowns[i].term][6];
        }
    }

private:
    size_t stride;
    std::vector<double> values;
};

// The gradient along one axis: weights of three neighbouring values, for the difference between half a pixel before and after.
struct Slope {
    int32_t first;
    double weights[3];
    // Both values half a pixel away are interpolated linearly and subtracted, which leaves three
    // weights with sum 0. A fraction of 0.25 gives -0.25, -0.5 and 0.75, starting one pixel before
    // index; 0.75 gives -0.75, 0.5 and 0.25, starting at index.
    Slope(int32_t index, double fraction) {
        const bool isLow = fraction <= 0.5;
        const double part = isLow ? fraction + 0.5 : fraction - 0.5;
        first = isLow ? index - 1 : index;
        weights[0] = part - 1;
        weights[1] = 1 - 2 * part;
        weights[2] = part;
    }
    // Admits positions from 1.5 to size - 1.5, for 10 pixels 1.5 to 8.5. At 8.5 the weights cover
    // pixels 7 to 9, and the interpolation reads pixel 9, the last one.
    static bool leaves(int32_t index, double fraction, int32_t size) {
        return index < 1 || index > size - 2 || (fraction > 0.5 && index == size - 2) || (fraction < 0.5 && index == 1);
    }
    template <class Value> double of(const Value* values, size_t step) const {
        return weights[0] * values[0] + weights[1] * values[step] + weights[2] * values[2 * step];
    }
};

}

// A block without a usable plane and a failed conversion both give an empty buffer.
PixelBuffer firstBand(IPixelBlock* block) {
    const PixelPlane plane = planeOf(block, 0);
    if (!plane) return {};
    PixelBuffer buffer{plane.width, plane.height, std::vector<uint32_t>(plane.count())};
    const HRESULT result =
        Convert(plane.data, buffer.pixels.data(), plane.type, rstPixelU32, int32_t(plane.count()), 0, plane.values, 1);
    return result < 0 ? PixelBuffer{} : buffer;
}

PixelBuffer ReduceByHalf(const PixelBuffer& source) {
    PixelBuffer half{source.width / 2, source.height / 2, {}};
    half.pixels.resize(size_t(half.width) * half.height);
    for (int32_t row = 0; row < half.height; ++row)
        for (int32_t column = 0; column < half.width; ++column) {
            // Pixel n of the result is centred on pixel 2n + 1 of the source and smoothed with the
            // weights 1, 2, 1 along both axes. With an even size, the last pixel has no neighbour
            // beyond it, and its weights sum to 3 instead of 4 along that axis.
            const int32_t x = 2 * column + 1, y = 2 * row + 1;
            const bool hasRight = x + 1 < source.width, hasBelow = y + 1 < source.height;
            uint64_t sum = 0;
            for (int32_t dy = -1; dy <= int32_t(hasBelow); ++dy)
                for (int32_t dx = -1; dx <= int32_t(hasRight); ++dx)
                    sum += uint64_t(source.at(x + dx, y + dy)) * (dx ? 1 : 2) * (dy ? 1 : 2);
            const int32_t weights = (hasRight ? 4 : 3) * (hasBelow ? 4 : 3);
            half.pixels[size_t(row) * half.width + column] = uint32_t((sum + weights / 2) / weights);
        }
    return half;
}

int32_t WholePixelCorrelationScore(const PixelBuffer& pattern, const PixelBuffer& image, int32_t column, int32_t row) {
    // Keeps the pattern inside the image, as correlate requires. A pattern larger than the image
    // fails here as well.
    if (column < 0 || row < 0 || column > image.width - pattern.width || row > image.height - pattern.height) return 0;
    int32_t score = 0;
    correlate(pattern, image, {column, column}, {row, row},
              [&](int32_t, int32_t, double coefficient, double) { score = scoreOf(coefficient); });
    return score;
}

int32_t SubpixelCorrelationScore(const PixelBuffer& pattern, const PixelBuffer& image, double x, double y) {
    const PixelBuffer window = resampled(image, x, y, pattern.width / 2, pattern.height / 2);
    return window.isEmpty() ? 0 : WholePixelCorrelationScore(pattern, window, 0, 0);
}

// Returns the negative number of solutions on success, at least two. Otherwise 1 means that the
// equations cannot be solved, 13 that the shift has not settled after 12 solutions, 14 that too
// few pixels are usable and 15 that the match moved too far. x and y are the centre, and they also
// change with 13 and 15. Width and height of the pattern must be odd, as the loops run from -half
// to +half.
int16_t LeastSquaresMatch(const PixelBuffer& pattern, const PixelBuffer& image, double& x, double& y, double tolerance, double farthest) {
    const int32_t halfWidth = pattern.width / 2, halfHeight = pattern.height / 2;
    const size_t maxOutside = pattern.pixels.empty() ? 0 : (pattern.pixels.size() - 1) / 2;  // pixels that may lie outside
    // Requires at least 49 pixels, such as 7 by 7, of which 24 may lie outside.
    if (maxOutside < 24) return 14;
    constexpr int16_t maxSolutions = 12;
    std::array<double, 8> p{0, 1, 0, 0, 0, 1, 0, 1};  // shift and slopes of x, the same of y, offset and gain of the values
    MatchRow sums(pattern.width);
    for (int16_t solutions = 1;; ++solutions) {
        double normal[64]{}, right[8]{};
        size_t outside = 0;
        for (int32_t r = -halfHeight; r <= halfHeight; ++r) {
            sums.clear();
            for (int32_t c = -halfWidth; c <= halfWidth; ++c) {
                // The image is sampled again in each round at the positions that the current
                // parameters predict, while the pattern stays fixed.
                const double atX = x + p[0] + p[1] * c + p[2] * r, atY = y + p[3] + p[4] * c + p[5] * r;
                if (!isPosition(atX, atY)) {
                    ++outside;
                    continue;
                }
                const int32_t ix = int32_t(atX), iy = int32_t(atY);
                const double fx = atX - ix, fy = atY - iy;
                if (Slope::leaves(ix, fx, image.width) || Slope::leaves(iy, fy, image.height)) {
                    ++outside;
                    continue;
                }
                const size_t stride = size_t(image.width);
                const uint32_t* pixel = image.pixels.data() + iy * stride + ix;
                const Slope across(ix, fx), down(iy, fy);
                const uint32_t *left = pixel + (across.first - ix), *top = pixel + (down.first - iy) * ptrdiff_t(stride);
                const double value =
                    (pixel[0] * (1 - fx) + pixel[1] * fx) * (1 - fy) + (pixel[stride] * (1 - fx) + pixel[stride + 1] * fx) * fy;
                const double gx = across.of(left, 1) * (1 - fy) + across.of(left + stride, 1) * fy;
                const double gy = down.of(top, stride) * (1 - fx) + down.of(top + 1, stride) * fx;
                const double patternValue = pattern.at(c + halfWidth, r + halfHeight);
                sums.put(c + halfWidth, {gx, c * gx, gy, c * gy, 1, patternValue, p[7] * patternValue + p[6] - value});
            }
            sums.addTo(normal, right, r);
        }
        if (outside > maxOutside) return 14;
        // The matrix must be decomposed before the solution, which replaces right by the
        // corrections to p.
        if (pmlibSymDecompose8(normal) || pmlibSymSolution8(normal, right)) return 1;
        for (int i = 0; i < 8; ++i) p[i] += right[i];
        int16_t result = 0;
        // The condition is negated so that NaN also ends the loop with 15. A first solution is not
        // accepted even if its correction is tiny; a second one has to confirm it.
        if (!(std::abs(p[0]) <= farthest && std::abs(p[3]) <= farthest)) result = 15;
        else if (solutions > 1 && std::abs(right[0]) < tolerance && std::abs(right[3]) < tolerance) result = -solutions;
        else if (solutions == maxSolutions) result = 13;
        if (result) {
            x += p[0];
            y += p[3];
            return result;
        }
    }
}

// Cuts the largest suitable window around centre out of the pattern and matches it near x, y.
// Returns 0 if there is no match, in which case x and y may have moved.
int32_t LeastSquareCorrelation(const PixelBuffer& pattern, const PixelBuffer& image, const WKSPoint& centre, double& x, double& y) {
    if (!isPosition(x, y) || !isPosition(centre.x, centre.y)) return 0;
    // The number of whole pixels between a position and the nearer edge: for 10.2 in 21 pixels it
    // is 10.
    const auto room = [](double at, int32_t size) {
        const int32_t nearest = int32_t(at + 0.5);
        return std::min(nearest, size - nearest - 1);
    };
    const int32_t across = room(x, image.width), down = room(y, image.height);
    // Leaves a margin in the image for the window to move: 3 pixels if the room is 40, 5 if it is
    // 100.
    const int32_t margin = std::max(int32_t(std::max(across, down) * 0.0524 + 0.5), 3);
    // One pixel less than the room in the pattern, because a centre between pixels needs a further
    // neighbour. Too little room makes the size negative and the window empty, which the matching
    // rejects.
    const int32_t halfWidth = std::min(std::max(across - margin, 3), room(centre.x, pattern.width) - 1),
                  halfHeight = std::min(std::max(down - margin, 3), room(centre.y, pattern.height) - 1);
    const PixelBuffer window = windowAround(pattern, centre.x, centre.y, halfWidth, halfHeight);
    return LeastSquaresMatch(window, image, x, y) < 0 ? SubpixelCorrelationScore(window, image, x, y) : 0;
}

// A symmetric mark looks the same after half a turn. If the window is cut around x = 20 but the
// true centre is 21, the turned window matches at 22, and the mean of 20 and 22 is the centre.
int32_t AutoCenterBySymmetry(const PixelBuffer& mark, int32_t range, double& x, double& y) {
    if (mark.isEmpty() || !isPosition(x, y)) return 0;
    range = std::max(range, 2);
    // Restricts the window so that it can move within the mark and stays inside it: for 41 pixels,
    // range 3 and position 20, half the size is 15. A negative result leads to an empty window and
    // the return value 0.
    const auto halfSize = [&](double at, int32_t size) { return std::min({size / 2 - range - 2, int32_t(at), size - 2 - int32_t(at)}); };
    PixelBuffer window = windowAround(mark, x, y, halfSize(x, mark.width), halfSize(y, mark.height));
    // varianceOf is not divided by the count, so this demands a standard deviation of at least 2
    // grey values. The search skips flatter places too, where noise alone could correlate.
    const double minVariance = 4.0 * double(window.pixels.size());
    if (window.isEmpty() || varianceOf(sumsOf(window), double(window.pixels.size())) < minVariance) return 0;

    window = rotated(window, 2);
    double best = 0, matchedX = 0, matchedY = 0;
    correlate(window, mark, {0, mark.width - window.width - 1}, {0, mark.height - window.height - 1},
              [&](int32_t column, int32_t row, double coefficient, double variance) {
                  if (variance < minVariance || coefficient <= best) return;
                  best = coefficient;
                  // From the corner of the window to its centre, which LeastSquaresMatch expects.
                  matchedX = column + window.width / 2;
                  matchedY = row + window.height / 2;
              });
    if (best < 0.6 || LeastSquaresMatch(window, mark, matchedX, matchedY) >= 0) return 0;
    x = (x + matchedX) / 2;
    y = (y + matchedY) / 2;
    return SubpixelCorrelationScore(window, mark, x, y);
}

// On entry, mark is relative to the centre of the pattern; after a positive result it is a
// position in the window. It may already have been turned or shifted when 0 is returned, so it
// must not be used then.
int32_t CoarseSearchCorrelation(const PixelBuffer& window, PixelBuffer pattern, const TemplatePlacing& placing, WKSPoint& mark) {
    if (window.isEmpty() || pattern.isEmpty()) return 0;
    auto [columnsShort, rowsShort, turns, reduction] = placing;
    if (turns >= 1 && turns <= 3) {
        pattern = rotated(pattern, turns);
        // Turns the mark about the centre as rotated turns the pixels: after one quarter turn, a
        // mark 5 to the right, (5, 0), lies 5 above, (0, -5).
        mark = turns == 1 ? WKSPoint{mark.y, -mark.x} : turns == 2 ? WKSPoint{-mark.x, -mark.y} : WKSPoint{-mark.y, mark.x};
        if (turns != 2) std::swap(columnsShort, rowsShort);
    }
    if (pattern.width > window.width || pattern.height > window.height) {
        const Cut columns = cutTo(window.width, pattern.width, columnsShort), rows = cutTo(window.height, pattern.height, rowsShort);
        pattern = cropped(pattern, columns, rows);
        // The pattern's centre has moved by the cut, and mark must refer to the new one.
        mark = {mark.x + columns.shift, mark.y + rows.shift};
    }

    Range columns{0, window.width - pattern.width}, rows{0, window.height - pattern.height};
    // The factor must agree with the halving below, which provides for 2 and 4. ReduceByHalf
    // places pixels so that a coarse offset times the factor is the full offset.
    if (reduction > 1) {
        PixelBuffer smallPattern = ReduceByHalf(pattern), smallWindow = ReduceByHalf(window);
        if (reduction == 4) {
            smallPattern = ReduceByHalf(smallPattern);
            smallWindow = ReduceByHalf(smallWindow);
        }
        const BestMatch coarse = findBest(smallPattern, smallWindow, {0, smallWindow.width - smallPattern.width},
                                          {0, smallWindow.height - smallPattern.height});
        if (coarse.score <= matchingScore) return 0;
        const auto near = [&](int32_t at, const Range& range) {
            // Two coarse pixels on either side are searched again at full size: position 10 at
            // reduction 4 gives 32 to 48, limited to the positions where the pattern fits.
            return Range{std::max(0, reduction * (at - 2)), std::min(range.last, reduction * (at + 2))};
        };
        columns = near(coarse.column, columns);
        rows = near(coarse.row, rows);
    }
    const BestMatch best = findBest(pattern, window, columns, rows);
    if (best.score <= matchingScore) return 0;

    // The mark counted from the pattern's first pixel: in 21 columns, the centre is column 10.
    const WKSPoint centre{mark.x + (pattern.width - 1) / 2.0, mark.y + (pattern.height - 1) / 2.0};
    mark = {best.column + centre.x, best.row + centre.y};
    // The matching works on copies, because it may move them without success. If the refined score
    // is too low, mark keeps the whole-pixel position, and the return value is exactly
    // matchingScore.
    double x = mark.x, y = mark.y;
    const int32_t score = LeastSquareCorrelation(pattern, window, centre, x, y);
    if (score <= matchingScore) return matchingScore;
    mark = {x, y};
    return score;
}

}

}
