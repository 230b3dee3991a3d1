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
constexpr float tallestCrop = 5;

// Cells that are lower than the lowest outlet by more than the distance.
struct Pit {
    cv::Point lowest;
    float bottom, rim;
    std::vector<cv::Point> cells;
    float depth() const { return rim - bottom; }
};

// Fills small pits one after the other: two that touch become one.
class PitFiller {
public:
    PitFiller(const cv::Mat& heights, float distance)
        : filled(heights.clone()), distance(distance), visited(heights.size(), CV_8U, cv::Scalar(0)) {
        cv::Mat lowest, highest;
        cv::erode(heights, lowest, {});
        lowest.copyTo(filled, heights == FLT_MAX);  // a cell without points does not separate its neighbours
        highest = filled.clone();
        highest.setTo(-FLT_MAX, filled == FLT_MAX);
        cv::dilate(highest, highest, {}, {-1, -1}, 4);  // 9 x 9 cells: they include the rim of a small pit
        std::vector<cv::Point> starts;
        cv::findNonZero((heights <= lowest) & (filled + distance < highest), starts);
        for (const cv::Point& cell : starts)
            if (filled.at<float>(cell) == heights.at<float>(cell)) fill(cell);  // no other pit covers it
    }
    std::vector<Pit> pits;
    cv::Mat filled;

private:
    struct Shore {
        float height;
        cv::Point cell;
        bool operator<(const Shore& other) const { return height > other.height; }  // the lowest is the next
    };

    // Water rises from the lowest cell until it overflows, reaches a lower one or spreads too far: the pit is what it covered before.
    void fill(cv::Point lowest) {
        Pit pit{lowest, filled.at<float>(lowest), filled.at<float>(lowest), {}};
        std::priority_queue<Shore> shore;
        std::vector<cv::Point> visitedCells;
        cv::Rect box(lowest, cv::Size(1, 1));
        const auto visit = [&](cv::Point cell) {
            if (!cv::Rect({}, filled.size()).contains(cell) || filled.at<float>(cell) == FLT_MAX || visited.at<uint8_t>(cell)) return;
            visited.at<uint8_t>(cell) = 1;
            visitedCells.push_back(cell);
            shore.push({filled.at<float>(cell), cell});
        };
        visit(lowest);
        while (!shore.empty() && shore.top().height >= std::max(pit.bottom, pit.rim - distance) &&
               pit.cells.size() <= largestPit && std::max(box.width, box.height) <= longestPit) {
            const auto [height, cell] = shore.top();
            shore.pop();
            pit.rim = std::max(pit.rim, height);
            pit.cells.push_back(cell);
            box |= cv::Rect(cell, cv::Size(1, 1));
            for (int y = -1; y <= 1; ++y)
                for (int x = -1; x <= 1; ++x) visit(cell + cv::Point(x, y));
        }
        for (const cv::Point& cell : visitedCells) visited.at<uint8_t>(cell) = 0;
        if (pit.depth() <= distance) return;
        std::erase_if(pit.cells, [&](cv::Point cell) { return filled.at<float>(cell) >= pit.rim - distance; });
        for (const cv::Point& cell : pit.cells) filled.at<float>(cell) = pit.rim;
        pits.push_back(std::move(pit));
    }

    const float distance;
    cv::Mat visited;
};

// The cells around this one. At an edge of the grid, the window is moved inwards.
cv::Mat around(const cv::Mat& grid, cv::Point middle, int radius) {
    const int width = std::min(2 * radius + 1, grid.cols), height = std::min(2 * radius + 1, grid.rows);
    const int left = std::clamp(middle.x - radius, 0, grid.cols - width), top = std::clamp(middle.y - radius, 0, grid.rows - height);
    return grid(cv::Rect(left, top, width, height));
}

float median(std::vector<float> values) {
    const auto middle = values.begin() + std::ptrdiff_t(values.size() / 2);
    std::nth_element(values.begin(), middle, values.end());
    return *middle;
}

// Whether the lowest heights nearby are even, except for a slope: those of ground are, those of treetops are not.
bool isEven(const cv::Mat& lows, float unevenness) {
    constexpr int step = 3;
    std::vector<float> down, across;
    for (int y = step; y < lows.rows; ++y)
        for (int x = step; x < lows.cols; ++x) {
            const float height = lows.at<float>(y, x), above = lows.at<float>(y - step, x), left = lows.at<float>(y, x - step);
            if (std::max({height, above, left}) == FLT_MAX) continue;
            down.push_back(height - above);
            across.push_back(height - left);
        }
    if (down.empty()) return false;
    const float slopeDown = median(down), slopeAcross = median(across);
    size_t evenCount = 0;
    for (size_t i = 0; i < down.size(); ++i)
        evenCount += std::max(std::abs(down[i] - slopeDown), std::abs(across[i] - slopeAcross)) <= unevenness;
    return evenCount * 2 > down.size();
}

// Whether at most one in `cells` cells within `radius` has the height of the pit's bottom, give or take the distance.
bool isRare(const Pit& pit, const cv::Mat& lows, float distance, int cells, int radius) {
    const cv::Mat neighbours = around(lows, pit.lowest, radius);
    int allowed = int(neighbours.total()) / cells;
    for (int y = 0; y < neighbours.rows && allowed >= 0; ++y)
        for (int x = 0; x < neighbours.cols; ++x) allowed -= std::abs(neighbours.at<float>(y, x) - pit.bottom) <= distance;
    return allowed >= 0;
}

bool isBelowEvenGround(const Pit& pit, const cv::Mat& lows, float distance, float unevenness) {
    const cv::Mat ground = around(lows, pit.lowest, 15);
    return cv::countNonZero(ground > pit.bottom + distance / 2) * 3 > int(ground.total()) && isEven(ground, unevenness);
}

// Most of the land around the pit is even to a metre, unlike woods, and the pit is deeper than any crop is tall.
bool isDeepBelowEvenLand(const Pit& pit, const cv::Mat& heights, const cv::Mat& filled) {
    if (pit.depth() <= tallestCrop) return false;
    const cv::Mat land = around(filled, pit.lowest, 5), rim = land == around(heights, pit.lowest, 5);
    double lowest = 0;
    cv::minMaxLoc(land, &lowest, nullptr, nullptr, nullptr, rim);
    return cv::countNonZero(rim & (land <= lowest + 1)) * 2 > cv::countNonZero(rim);
}

}

cv::Mat fillPits(const cv::Mat& heights, float distance, float unevenness) {
    const PitFiller finder(heights, distance);
    const std::vector<Pit>& pits = finder.pits;
    cv::Mat result = heights.clone(), bottoms(heights.size(), CV_32F, cv::Scalar(FLT_MAX)), lows;
    for (const Pit& pit : pits) bottoms.at<float>(pit.lowest) = pit.bottom;
    const auto fillWhere = [&](const auto& isWrong) {
        for (const Pit& pit : pits)
            if (isWrong(pit))
                for (const cv::Point& cell : pit.cells) result.at<float>(cell) = std::max(result.at<float>(cell), pit.rim);
    };
    // A pit may also be the ground between plants. Then other cells are as low: in dense woods one in 1,000, and more in crops, whose tops
    // are as even as ground. Each wrong height that is filled leaves the ground around it more even for the next. On a hill, the ground
    // further down is as low, too: it is enough if hardly any cell nearby is.
    fillWhere([&](const Pit& pit) { return isRare(pit, heights, distance, 1300, 40); });
    fillWhere([&](const Pit& pit) { return isDeepBelowEvenLand(pit, heights, finder.filled); });
    for (const int radius : {2, 4}) {  // little ground shows in a wood: 9 x 9 cells have some of it, 5 x 5 fewer wrong heights
        cv::erode(result, lows, {}, {-1, -1}, radius);
        fillWhere([&](const Pit& pit) {
            return (isRare(pit, bottoms, distance, 250, 40) || isRare(pit, bottoms, distance, 250, 20))
                   && isBelowEvenGround(pit, lows, distance, unevenness);
        });
    }
    return result;
}

}
