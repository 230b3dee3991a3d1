/*
 * Refines a height by matching the two images of a stereo pair. For each of a series of evenly
 * spaced heights, inLeft and inRight give the position in each image, and the window around the
 * left one is correlated with one or more windows around the right one. SearchPlan sets the size
 * of the windows and the extent of the search. Peak collects the scores in order of height and
 * interpolates between the best and its neighbours. The height is changed only if the best score
 * reaches the minimum.
 */
#include "photogrammetry/cameras/stereo/HeightSearch.h"
#include <algorithm>
#include <vector>
#include "photogrammetry/cameras/stereo/WindowCorrelation.h"

inline namespace tessarin {

namespace NORV {

namespace {

// Finds the best of consecutive scores, and its neighbours. Skipped heights have no score.
class Peak {
public:
    explicit Peak(int32_t steps) : steps(steps) {}
    void add(int32_t index, int32_t score) {
        // Equal scores keep the earlier index, and scores of 0 or less cannot become the best. The
        // score after a new best is unknown until the next index is added.
        if (score > bestScore) {
            bestScore = score;
            bestIndex = index;
            scoreBefore = previousScore;
            scoreAfter = 0;
        } else if (index == bestIndex + 1) {
            scoreAfter = score;
        }
        previousScore = score;
    }
    int32_t score() const { return bestScore; }
    double position() const {  // in steps; not interpolated at either end of the search
        // At the ends one neighbour is missing, and the shift would lean to the other side.
        if (std::abs(bestIndex) >= steps) return bestIndex;
        const int32_t low = std::max(scoreBefore, 0), high = std::max(scoreAfter, 0);
        // Moves towards the better neighbour by at most half a step. Scores of 5000, 9000 and 7000
        // around index 0 give 2000 / 21000, or about 0.1 of a step.
        return bestIndex + double(high - low) / std::max(bestScore + low + high, 1);
    }

private:
    // bestIndex starts at a value whose successor does not overflow and matches no index of the
    // search.
    int32_t steps, bestScore = 0, bestIndex = INT32_MAX - 1, scoreBefore = 0, scoreAfter = 0, previousScore = 0;
};

struct Corner {
    int32_t column, row;
    bool fits(const ImageRegion& region, const SearchPlan& plan) const {
        // The last corner that fits is the size of the region less that of the window: 11 columns
        // in a width of 20 can start at 0 to 9.
        return column >= 0 && row >= 0 && column <= region.width - plan.columns() && row <= region.height - plan.rows();
    }
};

// The corner of the window centred on the pixel that is nearest to a position at full resolution.
Corner cornerAt(const WKSPoint& pixel, int32_t scale, const ImageRegion& region, const SearchPlan& plan) {
    // A position x lies at (x + 1) / scale - 1 in the reduced image, so 99 becomes 24 at scale 4.
    // Adding a half before the fraction is dropped finds the nearest pixel. The result is relative
    // to the region, not to the image.
    return {saturated<int32_t>((pixel.x + 1) / scale - 0.5) - region.left - plan.halfWidth,
            saturated<int32_t>((pixel.y + 1) / scale - 0.5) - region.top - plan.halfHeight};
}

// Resamples the right image to the geometry of the left window. False if the window exceeds the region.
bool resample(const ImageRegion& region, const WKSPoint& centre, const double* affine, const SearchPlan& plan, uint16_t* window) {
    // Rows are the outer loop, so the window is filled row by row without gaps and its row length
    // is its number of columns.
    for (int32_t j = -plan.halfHeight; j <= plan.halfHeight; ++j)
        for (int32_t i = -plan.halfWidth; i <= plan.halfWidth; ++i) {
            const double x = centre.x + affine[0] * i + affine[1] * j, y = centre.y + affine[2] * i + affine[3] * j;
            const int32_t column = saturated<int32_t>(x), row = saturated<int32_t>(y);
            // Interpolation also reads the next column and row, so the sample has to stay off the
            // border: a width of 100 allows columns 1 to 98. One sample outside rejects the whole
            // window.
            if (column < 1 || row < 1 || column > region.width - 2 || row > region.height - 2) return false;
            const double right = x - column, down = y - row;
            const uint16_t *const upper = region.pixels + size_t(row) * size_t(region.rowLength) + column, *const lower =
                                                                                                               upper + region.rowLength;
            *window++ = uint16_t((upper[1] * right + upper[0] * (1 - right)) * (1 - down)
                                 + (lower[1] * right + lower[0] * (1 - right)) * down + 0.5);
        }
    return true;
}

}

SearchPlan::SearchPlan(const WindowSettings& settings, int32_t stepCount, int32_t scale)
    : steps(stepCount), halfWidth(settings.halfWidth), halfHeight(settings.halfHeight) {
    // A positive count is a plain search. Zero or a negative count asks for a wide one, with a
    // larger window and shifts to the side: -8 gives 16 steps each way, with shifts in the middle
    // 12.
    if (stepCount > 0) return;
    steps = -2 * stepCount;
    halfWidth += settings.growth;
    halfHeight += settings.growth;
    // Shifts to the side are tried only at scales 1 and 4. A radius of 5 becomes 1 at scale 4.
    lateralRadius = scale == 1 ? settings.lateralRadius : scale == 4 ? std::max(settings.lateralRadius - 4, 0) : 0;
    lateralSteps = -stepCount + -stepCount / 2;
}

HRESULT searchHeight(const WindowSettings& settings, const SearchPlan& plan, int32_t scale, double heightStep, const ImageRegion& left,
                     const ImageRegion& right, const LineInImage& inLeft, const LineInImage& inRight, double& z, int32_t& score) {
    // A score of 1 tells the caller that no match was found, even when S_OK is returned. z is
    // unchanged then.
    score = 1;
    const int32_t columns = plan.columns(), rows = plan.rows();
    std::vector<uint16_t> window(settings.affine ? size_t(columns) * size_t(rows) : 0);
    Peak peak(plan.steps);
    for (int32_t step = -plan.steps; step <= plan.steps; ++step) {
        // Steps grow with the scale: a height step of 0.5 at scale 4 tries heights 2 apart.
        const double height = z + step * heightStep * scale;
        WKSPoint pixel;
        // A height without an image position ends the search with an error, whereas a window
        // outside the region only skips that height.
        if (!inLeft(height, pixel)) return E_FAIL;
        const Corner a = cornerAt(pixel, scale, left, plan);
        if (!a.fits(left, plan)) continue;
        double variance = 0, mean = 0;
        if (settings.minContrast > 0) {
            uint16_t highest = 0, lowest = 0;
            mean = GetWindowMeanVarianceMinMax(left.pixels, a.column, a.row, columns, rows, left.rowLength, &variance, &highest, &lowest);
            // Flat windows are skipped before the right image is looked at, and leave no score in
            // the peak.
            if (highest - lowest < settings.minContrast) continue;
        } else {
            mean = GetWindowMeanVariance(left.pixels, a.column, a.row, columns, rows, left.rowLength, &variance);
        }

        if (!inRight(height, pixel)) return E_FAIL;
        const Corner b = cornerAt(pixel, scale, right, plan);
        if (!b.fits(right, plan)) continue;
        const int32_t radius = std::abs(step) <= plan.lateralSteps ? plan.lateralRadius : 0;
        int32_t best = -10000;
        if (settings.affine) {
            // Keeps the fraction of the position, since resample interpolates. The corner b is
            // rounded to whole pixels and serves here only to test the fit.
            const WKSPoint centre{(pixel.x + 1) / scale - 1 - right.left, (pixel.y + 1) / scale - 1 - right.top};
            for (int32_t dy = -radius; dy <= radius; ++dy)
                for (int32_t dx = -radius; dx <= radius; ++dx)
                    if (resample(right, {centre.x + dx, centre.y + dy}, settings.affine, plan, window.data()))
                        best = std::max(best, ComputeWindowCorrelationScore(left.pixels, window.data(), a.column, a.row, 0, 0, columns,
                                                                            rows, left.rowLength, columns, mean, variance));
            // No resampled window fitted, so the height is skipped like others outside the region.
            // With a radius the value goes on and becomes 0 below.
            if (radius == 0 && best == -10000) continue;
        } else if (radius == 0) {
            best = ComputeWindowCorrelationScore(left.pixels, right.pixels, a.column, a.row, b.column, b.row, columns, rows, left.rowLength,
                                                 right.rowLength, mean, variance);
        } else {
            // Limits the shifts to windows inside the region. A corner at column 2 with radius 5
            // gives columns 0 to 7, so 8 positions. At least one remains, because b fits.
            const int32_t firstColumn = std::max(b.column - radius, 0), lastColumn = std::min(b.column + radius, right.width - columns);
            const int32_t firstRow = std::max(b.row - radius, 0), lastRow = std::min(b.row + radius, right.height - rows);
            best = BestShiftedScore(left.pixels + size_t(a.row) * size_t(left.rowLength) + a.column,
                                    right.pixels + size_t(firstRow) * size_t(right.rowLength) + firstColumn, columns, rows, left.rowLength,
                                    right.rowLength, mean, variance, lastColumn - firstColumn + 1, lastRow - firstRow + 1);
        }
        // A weak best of several shifts counts as 0, so that it does not pull the interpolated
        // position towards it.
        if (radius > 0 && best < settings.minScore) best = 0;
        peak.add(step, best);
    }
    if (peak.score() < settings.minScore) return S_OK;
    // The position is a fraction of steps from the starting height: 2.1 steps of 0.5 at scale 4
    // add 4.2.
    z += peak.position() * heightStep * scale;
    score = peak.score();
    return S_OK;
}

}

}
