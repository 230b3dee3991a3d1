/*
 * Finds the point of a second image that corresponds to a given point of the first, by correlating
 * small grey value windows from coarse to fine. Both images are first stretched in contrast and
 * reduced to pyramids. The search starts at the coarsest level the two have in common, with a wide
 * range, and each finer level refines the position, multiplied by 3, within a few pixels. At each
 * level the best whole pixel is improved by a parabola through its neighbours' scores. Scores run
 * from 0 to 100, and 0 also stands for a point that could not be tried.
 */
#include <algorithm>
#include <cmath>
#include <vector>
#include "photogrammetry/network/PmLib.h"

inline namespace tessarin {

namespace {

// Does not own its pixels, which lie in rows without padding.
struct Level {
    const uint8_t* pixels;
    int width, height;
    const uint8_t* row(int y) const { return pixels + size_t(y) * width; }
};

// Level 0 points to the caller's image, which must outlive the pyramid, and the others point into
// buffer. Moving the pyramid keeps those pointers valid, but a copy would still refer to the
// buffer of its source.
struct MatchPyramid {  // each level a third of the one before
    std::vector<Level> levels;
    std::vector<uint8_t> buffer;
};

struct Position { double x, y; };

void stretchContrast(uint8_t* image, int width, int height) {
    const size_t size = size_t(width) * height;
    int64_t histogram[256]{};
    for (size_t i = 0; i < size; ++i) ++histogram[image[i]];
    // Half a percent of the pixels, but at least 32, may lie beyond each end. For 200 by 200
    // pixels that is 200. The levels 0 and 255 are left out of both counts.
    const int64_t clip = std::max<int64_t>(32, int64_t(0.005f * float(size)));
    int low = 255, high = 1;
    int64_t count = 0;
    for (int level = 1; level < 255; ++level)
        if ((count += histogram[level]) > clip) { low = level; break; }
    count = 0;
    for (int level = 254; level >= 2; --level)
        if ((count += histogram[level]) > clip) { high = level; break; }
    // An image that already covers 200 levels stays as it is.
    if (high - low >= 200) return;
    uint8_t table[256];
    // The division is reached only for low <= value < high, so the divisor is at least 1 even
    // though low can exceed high when few pixels are counted. With low 40 and high 167, the value
    // 103 becomes 1 + 254 * 63 / 127 = 127.
    for (int value = 0; value < 256; ++value)
        table[value] = value < low ? 0 : value < high ? uint8_t(1 + int(254.0f * float(value - low) / float(high - low))) : 255;
    for (size_t i = 0; i < size; ++i) image[i] = table[image[i]];
}

MatchPyramid buildMatchPyramid(const uint8_t* image, int width, int height) {
    constexpr int maxLevels = 6;
    Level sizes[maxLevels + 1]{{image, width, height}};
    int count = maxLevels;
    for (int k = 1; k <= maxLevels; ++k) {
        sizes[k] = {nullptr, sizes[k - 1].width / 3, sizes[k - 1].height / 3};
        // Stops at the first level below 52 pixels, which is left out; level 1 is kept whatever
        // its size. A width and height of 1000 give 1000, 333 and 111, since the next would be 37.
        if (k >= 2 && (sizes[k].width < 52 || sizes[k].height < 52)) { count = k; break; }
    }
    size_t bytes = 0, lastLevelBytes = 0;
    for (int k = 1; k < count; ++k) bytes += size_t(sizes[k].width) * sizes[k].height;
    if (count <= 3) lastLevelBytes = size_t(sizes[count - 1].width / 2) * (sizes[count - 1].height / 2);
    MatchPyramid pyramid;
    // A very small image gets no levels at all, not even full resolution, and matchPyramidLevels
    // then returns 0. For 30 by 30 pixels the sum is 100 + 25 = 125, which is too little.
    if (bytes + lastLevelBytes < 128) return pyramid;

    // The buffer gets its final size before any level points into it, because growing it later
    // would leave those pointers dangling.
    pyramid.buffer.resize(bytes);
    pyramid.levels.push_back(sizes[0]);
    uint8_t* out = pyramid.buffer.data();
    for (int k = 1; k < count; ++k) {
        // This is a copy because push_back may reallocate the levels, which would invalidate a
        // reference.
        const Level above = pyramid.levels.back();
        pyramid.levels.push_back({out, sizes[k].width, sizes[k].height});
        for (int y = 0; y < sizes[k].height; ++y)
            for (int x = 0; x < sizes[k].width; ++x) {
                int sum = 0;
                for (int i = 0; i < 3; ++i)
                    for (int j = 0; j < 3; ++j) sum += above.row(3 * y + i)[3 * x + j];
                *out++ = uint8_t(sum / 9);
            }
    }
    return pyramid;
}

struct WindowStatistics { double sum, variance; };

// The statistics of every window of `size` pixels square in the block that begins at (left, top). Running sums make each cost the same.
std::vector<WindowStatistics> getWindowStatistics(const Level& image, int left, int top, int columns, int rows, int size) {
    const int width = columns + size - 1, n = size * size;
    // Each entry covers one pixel column over the rows of the current window. The slide function
    // adds a row with sign 1 and removes it with -1.
    std::vector<int> sums(width), squares(width);
    const auto slide = [&](int y, int sign) {
        const uint8_t* const pixels = image.row(y) + left;
        for (int x = 0; x < width; ++x) {
            sums[x] += sign * pixels[x];
            squares[x] += sign * pixels[x] * pixels[x];
        }
    };
    // One row fewer than the window is loaded here. Each pass below then adds its bottom row first
    // and drops its top row last.
    for (int y = 0; y < size - 1; ++y) slide(top + y, 1);
    std::vector<WindowStatistics> statistics;
    statistics.reserve(size_t(columns) * rows);
    for (int i = 0; i < rows; ++i) {
        slide(top + i + size - 1, 1);
        int64_t sum = 0, square = 0;
        for (int x = 0; x < size - 1; ++x) { sum += sums[x]; square += squares[x]; }
        for (int j = 0; j < columns; ++j) {
            sum += sums[j + size - 1];
            square += squares[j + size - 1];
            // The variance is the mean of the squares less the square of the mean.
            statistics.push_back({double(sum), (double(square) - double(sum) * double(sum) / n) / n});
            sum -= sums[j];
            square -= squares[j];
        }
        slide(top + i, -1);
    }
    return statistics;
}

// The correlation, from 0 to 100, of the template around (x1, y1) with every window whose centre lies within (hx, hy) of (cx, cy).
std::vector<int> correlateWindows(const Level& image1, int x1, int y1, const Level& image2, int cx, int cy, int r, int hx, int hy) {
    const int size = 2 * r + 1, columns = 2 * hx + 1, rows = 2 * hy + 1, n = size * size;
    std::vector<int> scores(size_t(columns) * rows);
    const int templateTop = std::max(y1 - r, 0), templateLeft = std::max(x1 - r, 0);
    const int top = std::max(cy - hy - r, 0), left = std::max(cx - hx - r, 0);
    // Where the template or the search block does not fit, all scores stay 0, which callers read
    // as no match.
    if (templateTop + size > image1.height || templateLeft + size > image1.width || top + rows + size > image2.height
        || left + columns + size > image2.width)
        return scores;

    int64_t sum = 0, squares = 0;
    for (int y = 0; y < size; ++y)
        for (int x = 0; x < size; ++x) {
            const int value = image1.row(templateTop + y)[templateLeft + x];
            sum += value;
            squares += value * value;
        }
    // A nearly flat template has no texture to correlate and would bring the divisor below close
    // to 0. The limit is 7 grey values squared, or less for a search under 7 columns.
    const double threshold = std::min(7, columns), variance = (double(squares) - double(sum) * double(sum) / n) / n;
    if (variance < threshold) return scores;

    const std::vector<WindowStatistics> windows = getWindowStatistics(image2, left, top, columns, rows, size);
    for (int i = 0; i < rows; ++i)
        for (int j = 0; j < columns; ++j) {
            const WindowStatistics& window = windows[size_t(i) * columns + j];
            if (!(window.variance > threshold && window.sum > threshold)) continue;
            int product = 0;
            for (int y = 0; y < size; ++y) {
                const uint8_t* const a = image1.row(templateTop + y) + templateLeft;
                const uint8_t* const b = image2.row(top + i + y) + left + j;
                for (int x = 0; x < size; ++x) product += a[x] * b[x];
            }
            const double covariance = (product - window.sum * double(sum) / n) / n;
            // Windows with opposite contrast keep the score 0.
            if (covariance <= 0) continue;
            const int score = int(100 * covariance / std::sqrt(window.variance * variance));
            scores[size_t(i) * columns + j] = score > 100 ? 0 : score;
        }
    return scores;
}

double parabolaPeak(int previous, int peak, int next) {  // offset of the peak from the centre
    const int curvature = previous + next - 2 * peak;
    // Scores of 60, 80 and 70 give 0.5 * (60 - 70) / -30 = 0.17, towards the higher neighbour. As
    // the peak is no lower than its neighbours, the offset stays within half a pixel, and three
    // equal scores give 0.
    return curvature ? 0.5 * (previous - next) / curvature : 0.0;
}

// Takes match as the expected position and replaces it only if the best score is at least 41. The
// score is returned either way, so the caller can go on from the old position.
int matchOneLevel(const Level& image1, Position point, const Level& image2, Position& match, int r, int hx, int hy) {
    hx = std::min(hx, 22);
    hy = std::min(hy, 22);
    const int x1 = int(point.x + 0.5), y1 = int(point.y + 0.5);
    const auto fits = [&] { return x1 - r >= 1 && x1 + r < image1.width && y1 - r >= 1 && y1 + r < image1.height; };
    // Near the border a smaller template is tried before giving up.
    if (!fits()) r = 3;
    if (!fits()) return 0;
    const int x2 = int(match.x + 0.5), y2 = int(match.y + 0.5);
    if (x2 < 0 || y2 < 0 || x2 > image2.width || y2 > image2.height) return 0;
    // Near the border the search shrinks by 2 each way, so the usual 3 becomes 1, and its centre
    // is then pushed inwards until the block fits.
    if (x2 - r - hx < 0 || x2 + r + hx + 1 >= image2.width || y2 - r - hy < 0 || y2 + r + hy + 1 >= image2.height) {
        hx -= 2;
        hy -= 2;
    }
    int cx = x2 - r - hx < 0 ? r + hx : x2, cy = y2 - r - hy < 0 ? r + hy : y2;
    if (cx + r + hx + 1 >= image2.width) cx = image2.width - r - hx - 2;
    if (cy + r + hy + 1 >= image2.height) cy = image2.height - r - hy - 2;

    const std::vector<int> scores = correlateWindows(image1, x1, y1, image2, cx, cy, r, hx, hy);
    const int columns = 2 * hx + 1, rows = 2 * hy + 1, best = int(std::max_element(scores.begin(), scores.end()) - scores.begin());
    if (scores[best] >= 41) {
        const int i = best / columns, j = best % columns;
        // The scores begin at (cx - hx, cy - hy). Should a centre still be too close to the left
        // or top, the image is too small for the block, all scores are 0 and this line is not
        // reached.
        match = {double(cx - hx + j), double(cy - hy + i)};
        // The parabola needs a score on both sides, so a peak at the edge of the search stays at
        // its whole pixel.
        if (i > 0 && i < rows - 1) match.y += parabolaPeak(scores[best - columns], scores[best], scores[best + columns]);
        if (j > 0 && j < columns - 1) match.x += parabolaPeak(scores[best - 1], scores[best], scores[best + 1]);
    }
    return scores[best];
}

int matchPyramidLevels(const MatchPyramid& first, Position point, const MatchPyramid& second, Position& match, int rangeX, int rangeY) {
    const int top = int(std::min(first.levels.size(), second.levels.size())) - 1;
    if (top < 0) return 0;
    Position pixel = match;
    // Brings the point, the expected position and the range down to the coarsest common level,
    // dividing by 3 per level.
    for (int level = 0; level < top; ++level) {
        point = {point.x / 3.0, point.y / 3.0};
        pixel = {pixel.x / 3.0, pixel.y / 3.0};
        rangeX /= 3;
        rangeY /= 3;
    }
    constexpr int halfSizes[]{8, 5, 2};  // from the top level down; 3 at full resolution
    int bestScore = 0, score = 0;
    for (int level = top; level >= 0; --level) {
        const Level &image1 = first.levels[level], &image2 = second.levels[level];
        // The wide search happens at the top only. Below it 3 pixels are enough for an error of
        // one pixel above. For an image 200 wide the range is 100, then 33 at level 1, limited to
        // 15, which spans 45 pixels at full resolution.
        const int hx = level == top ? std::clamp(rangeX, 3, 15) : 3, hy = level == top ? std::clamp(rangeY, 3, 15) : 3;
        int r = level == 0 ? 3 : halfSizes[std::min(top - level, 2)];
        if (pixel.x - r - hx < 0 || pixel.x + r + hx >= image2.width || pixel.y - r - hy < 0 || pixel.y + r + hy >= image2.height) r = 3;
        score = matchOneLevel(image1, point, image2, pixel, r, hx, hy);
        bestScore = std::max(bestScore, score);
        if (level > 0) {
            point = {point.x * 3, point.y * 3};
            pixel = {pixel.x * 3, pixel.y * 3};
        }
    }
    match = pixel;
    // A weak result at full resolution counts as it is, while from 66 up the best level decides.
    // Scores of 80 above and 70 here return 80, but 80 and 60 return 60.
    return score < 66 ? score : bestScore;
}

}

// Stretches both images in place, even when the point is then rejected. The expected position
// comes in through x2 and y2, which are left alone on rejection and otherwise overwritten whatever
// the score.
uint8_t pmlibSPtMatchOrigin(unsigned char* image1, int width1, int height1, unsigned char* image2, int width2, int height2, double x1,
                            double y1, double* x2, double* y2) {
    stretchContrast(image1, width1, height1);
    stretchContrast(image2, width2, height2);
    // Written as a negated condition so that a coordinate that is not a number is rejected too.
    if (!(x1 >= 6 && x1 <= width1 - 9 && y1 >= 6 && y1 <= height1 - 9 && *x2 >= 17 && *x2 <= width2 - 17 && *y2 >= 17
          && *y2 <= height2 - 17))
        return 0;
    Position match{*x2, *y2};
    const int score = matchPyramidLevels(buildMatchPyramid(image1, width1, height1), {x1, y1}, buildMatchPyramid(image2, width2, height2),
                                         match, width2 / 2, height2 / 2);
    *x2 = match.x;
    *y2 = match.y;
    return uint8_t(score);
}

uint8_t pmlibSPtMatch(const unsigned char* image1, int width1, int height1, const unsigned char* image2, int width2, int height2, double x1,
                      double y1, double* x2, double* y2) {
    // The matching changes its images, so it gets copies, at the cost of copying both in full for
    // each point.
    std::vector<uint8_t> copy1(image1, image1 + size_t(width1) * height1), copy2(image2, image2 + size_t(width2) * height2);
    return pmlibSPtMatchOrigin(copy1.data(), width1, height1, copy2.data(), width2, height2, x1, y1, x2, y2);
}
}
