#include "Modules/pointcloud/pits.h"
#include <algorithm>
#include <cfloat>
#include <queue>
#include <vector>
#include <opencv2/imgproc.hpp>

inline namespace tessarin {

namespace {

constexpr size_t largestPit = 64;  // cells
constexpr int longestPit = 12;  // ditches are longer

// Cells that lie more than the distance below the lowest way out.
struct Hollow {
    cv::Point lowest;
    float bottom, rim;
    std::vector<cv::Point> cells;
    float depth() const { return rim - bottom; }
};

// Fills small hollows one after the other: two that touch become one.
class HollowFinder {
public:
    HollowFinder(const cv::Mat& heights, float distance)
        : distance(distance), filled(heights.clone()), reached(heights.size(), CV_8U, cv::Scalar(0)) {
        cv::Mat lowest, highest;
        cv::erode(heights, lowest, {});
        lowest.copyTo(filled, heights == FLT_MAX);  // a cell that no point fell into is no wall between its neighbours
        highest = filled.clone();
        highest.setTo(-FLT_MAX, filled == FLT_MAX);
        cv::dilate(highest, highest, {}, {-1, -1}, 4);  // 9 x 9 cells: a small hollow has its rim among them
        starts = (heights <= lowest) & (filled + distance < highest);
        for (int y = 0; y < filled.rows; ++y)
            for (int x = 0; x < filled.cols; ++x)
                if (starts.at<uint8_t>(y, x)) fill({x, y});
    }
    std::vector<Hollow> hollows;

private:
    struct Shore {
        float height;
        cv::Point cell;
        bool operator<(const Shore& other) const { return height > other.height; }  // the lowest is the next
    };

    // Water rises from the lowest cell until it runs over or covers too much.
    void fill(cv::Point lowest) {
        Hollow hollow{lowest, filled.at<float>(lowest), filled.at<float>(lowest), {}};
        std::priority_queue<Shore> shore;
        std::vector<cv::Point> seen;
        const auto reach = [&](cv::Point cell) {
            if (!cv::Rect({}, filled.size()).contains(cell) || filled.at<float>(cell) == FLT_MAX || reached.at<uint8_t>(cell)) return;
            reached.at<uint8_t>(cell) = 1;
            seen.push_back(cell);
            shore.push({filled.at<float>(cell), cell});
        };
        for (reach(lowest); !shore.empty() && shore.top().height >= hollow.rim - distance && hollow.cells.size() <= largestPit;) {
            const auto [height, cell] = shore.top();
            shore.pop();
            hollow.rim = std::max(hollow.rim, height);
            hollow.cells.push_back(cell);
            for (int y = -1; y <= 1; ++y)
                for (int x = -1; x <= 1; ++x) reach(cell + cv::Point(x, y));
        }
        for (const cv::Point& cell : seen) reached.at<uint8_t>(cell) = 0;
        for (const cv::Point& cell : hollow.cells)  // water from a higher one would come to the same
            if (filled.at<float>(cell) >= hollow.bottom) starts.at<uint8_t>(cell) = 0;
        if (hollow.depth() <= distance) return;
        std::erase_if(hollow.cells, [&](cv::Point cell) { return filled.at<float>(cell) >= hollow.rim - distance; });
        const cv::Rect box = cv::boundingRect(hollow.cells);
        if (std::max(box.width, box.height) > longestPit) return;
        for (const cv::Point& cell : hollow.cells) filled.at<float>(cell) = hollow.rim;
        hollows.push_back(std::move(hollow));
    }

    const float distance;
    cv::Mat filled, reached, starts;
};

cv::Mat around(const cv::Mat& grid, cv::Point middle, int sight) {
    return grid(cv::Rect(middle.x - sight, middle.y - sight, 2 * sight + 1, 2 * sight + 1) & cv::Rect({}, grid.size()));
}

float median(std::vector<float> values) {
    const auto middle = values.begin() + std::ptrdiff_t(values.size() / 2);
    std::nth_element(values.begin(), middle, values.end());
    return *middle;
}

// The lowest heights around are even where they are ground, but for its slope, and not where they are the tops of trees.
bool isEven(const cv::Mat& lows, float unevenness) {
    constexpr int step = 3;
    std::vector<float> down, across;
    for (int y = step; y < lows.rows; ++y)
        for (int x = step; x < lows.cols; ++x) {
            const float here = lows.at<float>(y, x), above = lows.at<float>(y - step, x), left = lows.at<float>(y, x - step);
            if (std::max({here, above, left}) == FLT_MAX) continue;
            down.push_back(here - above);
            across.push_back(here - left);
        }
    if (down.empty()) return false;
    const float slopeDown = median(down), slopeAcross = median(across);
    size_t even = 0;
    for (size_t i = 0; i < down.size(); ++i)
        even += std::max(std::abs(down[i] - slopeDown), std::abs(across[i] - slopeAcross)) <= unevenness;
    return even * 2 > down.size();
}

// A hollow may also be the ground between plants: then others are as low. Between trees these may be far away, so a hollow in uneven
// heights is only wrong when nearly all others of its kind end higher. numbers: which hollow has its lowest cell there, or -1.
bool isWrong(const Hollow& hollow, const std::vector<Hollow>& all, const cv::Mat& numbers, const cv::Mat& lows, float distance,
             float unevenness) {
    constexpr int many = 8, some = 4, nearlyAll = 20;  // for each that is as low
    int asLow = -1, higher = 0;  // it finds itself
    const cv::Mat neighbours = around(numbers, hollow.lowest, 20);
    for (int y = 0; y < neighbours.rows; ++y)
        for (int x = 0; x < neighbours.cols; ++x) {
            if (neighbours.at<int>(y, x) < 0) continue;
            const Hollow& other = all[size_t(neighbours.at<int>(y, x))];
            asLow += std::abs(other.bottom - hollow.bottom) <= distance;
            higher += other.bottom > hollow.bottom + distance && other.depth() > hollow.depth() / 2;
            if (asLow > many) return false;
        }
    return higher > some + nearlyAll * asLow || isEven(around(lows, hollow.lowest, 15), unevenness);
}

}

cv::Mat withoutPits(const cv::Mat& heights, float distance, float unevenness) {
    const std::vector<Hollow> hollows = HollowFinder(heights, distance).hollows;
    cv::Mat numbers(heights.size(), CV_32S, cv::Scalar(-1)), result = heights.clone(), lows;
    cv::erode(heights, lows, {}, {-1, -1}, 2);  // of 5 x 5 cells: crops show the ground in one of them
    for (size_t i = 0; i < hollows.size(); ++i) numbers.at<int>(hollows[i].lowest) = int(i);
    for (const Hollow& hollow : hollows)
        if (isWrong(hollow, hollows, numbers, lows, distance, unevenness))
            for (const cv::Point& cell : hollow.cells) result.at<float>(cell) = std::max(result.at<float>(cell), hollow.rim);
    return result;
}

}
