#include "Modules/pointcloud/groundDetection.h"
#include <cfloat>
#include <cmath>
#include <opencv2/imgproc.hpp>
#include "Modules/pointcloud/pits.h"

inline namespace tessarin {

namespace {

constexpr double largestBuilding = 100;  // metres
constexpr double deepestDitch = 2.2;
constexpr double mostCells = 1 << 26;

// Lowest points on a grid about as fine as the cloud itself; on a surface that was a raster each cell becomes one again.
struct Grid {
    double xmin = INFINITY, ymin = INFINITY, zmin = INFINITY, xmax = -INFINITY, ymax = -INFINITY;
    double cell = 1;
    cv::Mat lowest;  // above zmin; FLT_MAX where there is no point

    void include(const LasPoint& point) {
        xmin = std::min(xmin, point.x);
        xmax = std::max(xmax, point.x);
        ymin = std::min(ymin, point.y);
        ymax = std::max(ymax, point.y);
        zmin = std::min(zmin, point.z);
    }
    void layOut(double points, double smallestCell) {
        const double width = xmax - xmin, height = ymax - ymin, gaps = std::min(points, mostCells) - 1;
        if (gaps > 0 && width + height > 0)  // as many cells as points: (width / cell + 1) * (height / cell + 1)
            cell = (width + height + std::sqrt((width + height) * (width + height) + 4 * gaps * width * height)) / (2 * gaps);
        cell = std::max(cell, smallestCell);
        lowest = cv::Mat(int(height / cell + 0.5) + 1, int(width / cell + 0.5) + 1, CV_32F, cv::Scalar(FLT_MAX));
    }
    cv::Point at(const LasPoint& point) const { return {int((point.x - xmin) / cell + 0.5), int((point.y - ymin) / cell + 0.5)}; }
};

cv::Mat square(int radius) { return cv::getStructuringElement(cv::MORPH_RECT, {2 * radius + 1, 2 * radius + 1}); }

// What the surroundings of a cell tell changes slowly: it is worked out once for every few cells, each time from this many to each side.
constexpr int reach = 6;
double spacingFor(int radius) { return std::max(1.0, double(radius) / reach); }
cv::Size coarseSize(const cv::Mat& grid, double spacing) {
    return {int(std::ceil(grid.cols / spacing)), int(std::ceil(grid.rows / spacing))};
}
template <class Work> void forSurroundings(cv::Size size, int column, int row, Work&& work) {
    for (int y = std::max(-reach, -row); y <= std::min(reach, size.height - 1 - row); ++y)
        for (int x = std::max(-reach, -column); x <= std::min(reach, size.width - 1 - column); ++x) work(x, y);
}

// The heights above the plane that fits the surroundings: on a hillside the ground above a house would hide it from the openings.
cv::Mat withoutHillsides(const cv::Mat& lowest, int radius) {
    const cv::Size size = coarseSize(lowest, spacingFor(radius));
    const cv::Mat gaps = lowest == FLT_MAX;
    cv::Mat steady = lowest.clone(), typical, filled, heights, weights, trend(size, CV_32F);
    cv::medianBlur(lowest, typical, 5);
    typical.copyTo(steady, (cv::abs(lowest - typical) > largestBuilding) & (typical < FLT_MAX));  // a single -9999 would tilt the planes
    steady.setTo(0, gaps);
    cv::Mat(gaps == 0).convertTo(filled, CV_32F, 1.0 / 255);
    cv::resize(steady, heights, size, 0, 0, cv::INTER_AREA);  // times their weights
    cv::resize(filled, weights, size, 0, 0, cv::INTER_AREA);
    for (int row = 0; row < size.height; ++row)
        for (int column = 0; column < size.width; ++column) {
            cv::Matx33d products = cv::Matx33d::eye() * 1e-6;  // where there is nothing to fit the plane is flat
            cv::Vec3d sums;
            forSurroundings(size, column, row, [&](int x, int y) {
                const cv::Vec3d place(1, x, y);
                products += double(weights.at<float>(row + y, column + x)) * place * place.t();
                sums += double(heights.at<float>(row + y, column + x)) * place;
            });
            trend.at<float>(row, column) = float(products.solve(sums, cv::DECOMP_CHOLESKY)[0]);
        }
    cv::resize(trend, filled, lowest.size(), 0, 0, cv::INTER_LINEAR);
    cv::Mat levelled = lowest - filled;
    levelled.setTo(FLT_MAX, gaps);
    return levelled;
}

// How much the ground around each cell rises from one cell to the next. What 7 of 10 places there keep to: walls are steep, but few.
cv::Mat steepness(const cv::Mat& heights, int radius) {
    const double spacing = spacingFor(radius);
    const cv::Size size = coarseSize(heights, spacing);
    cv::Mat low, slopes(size, CV_32F, cv::Scalar(-1)), common(size, CV_32F), result;
    cv::erode(heights, low, square(int(spacing / 2)));
    cv::resize(low, low, size, 0, 0, cv::INTER_NEAREST);
    for (int row = 0; row + 1 < size.height; ++row)
        for (int column = 0; column + 1 < size.width; ++column) {
            const float here = low.at<float>(row, column), right = low.at<float>(row, column + 1), below = low.at<float>(row + 1, column);
            if (std::max({here, right, below}) < FLT_MAX)
                slopes.at<float>(row, column) = (std::abs(right - here) + std::abs(below - here)) / float(spacing);
        }
    std::vector<float> around;
    for (int row = 0; row < size.height; ++row)
        for (int column = 0; column < size.width; ++column) {
            around.clear();
            forSurroundings(size, column, row, [&](int x, int y) {
                if (const float slope = slopes.at<float>(row + y, column + x); slope >= 0) around.push_back(slope);
            });
            const auto middle = around.begin() + std::ptrdiff_t(double(around.size()) * 0.7);
            std::nth_element(around.begin(), middle, around.end());
            common.at<float>(row, column) = around.empty() ? 0 : *middle;
        }
    cv::resize(common, result, heights.size(), 0, 0, cv::INTER_LINEAR);
    return result;
}

// How deep each cell lies in a ditch. Beside something that rises more above it than ditches are deep, it is in a street or a yard instead.
cv::Mat ditches(const cv::Mat& heights, double cellsPerMetre, double distance, double deepest) {
    if (distance >= deepest) return cv::Mat::zeros(heights.size(), CV_32F);
    const auto window = [&](double metres) { return square(int(metres * cellsPerMetre / 2)); };
    const auto bridge = [&](const cv::Mat& ground, double metres) {
        cv::Mat highest, bridged;
        cv::dilate(ground, highest, window(metres));
        cv::erode(highest, bridged, window(metres));
        ground.copyTo(bridged, highest - ground >= deepest);
        return bridged;
    };
    cv::Mat fields;
    cv::morphologyEx(heights, fields, cv::MORPH_OPEN, window(16));  // without trees, cars and vines
    fields.setTo(-FLT_MAX, heights == FLT_MAX);  // a cell without points is no bank
    const cv::Mat ground = cv::min(heights, bridge(fields, 30));  // where ditches cross, the opening took the corners of the fields
    cv::Mat depths = bridge(ground, 10) - heights;
    depths.setTo(0, depths <= distance / 2);
    depths.setTo(0, steepness(heights + depths, int(50 * cellsPerMetre)) > deepest / 15 / cellsPerMetre);  // rough land has no fields
    return depths;
}

// How high each cell stands above the bare surface that openings with ever larger windows leave of it.
HRESULT measureObjects(const cv::Mat& heights, const cv::Mat& rise, int largestRadius, double distance, ITrackCancel* tracker,
                       cv::Mat& above) {
    const double least = distance / 5;  // domes and roofs go layer by layer
    cv::Mat eroded = heights.clone(), before = heights.clone(), bare = heights.clone(), opened, drop, allowed;
    for (int radius = 0; radius < largestRadius;) {
        if (isCancelled(tracker)) return E_ABORT;
        const int growth = std::min(radius < 8 ? 1 : 2, largestRadius - radius);
        radius += growth;
        cv::erode(eroded, eroded, square(growth));
        cv::dilate(eroded, opened, square(radius));
        drop = before - opened;
        allowed = least + rise * growth;
        opened.copyTo(bare, drop > allowed);
        std::swap(before, opened);
    }
    above = heights - bare;
    return S_OK;
}
}

HRESULT classifyGround(LasFile& file, GroundMethod method, double distance, ITrackCancel* tracker) {
    const OGRSpatialReference& reference = file.Reference();
    const double metres = reference.IsGeographic() ? ConvertUnits(1, norvDecimalDegrees, norvMeters)
                          : reference.IsEmpty()    ? 1
                                                   : reference.GetLinearUnits();
    const double tolerance = method == GroundMethod::Conservative ? 1 : method == GroundMethod::Aggressive ? 2.5 : 1.5;
    const double building = largestBuilding / metres;

    Grid grid;
    RETURN_IF_FAILED(file.Visit(tracker, [&](std::span<LasPoint> points) { for (const LasPoint& point : points) grid.include(point); }));
    if (file.Count() == 0) return S_OK;
    grid.layOut(double(file.Count()), building / 200);
    RETURN_IF_FAILED(file.Visit(tracker, [&](std::span<LasPoint> points) {
        for (const LasPoint& point : points) {
            float& lowest = grid.lowest.at<float>(grid.at(point));
            lowest = std::min(lowest, float(point.z - grid.zmin));
        }
    }));

    cv::Mat above;
    // A window of more than a third of the site finds no ground to compare with on either side.
    const double site = std::min(grid.xmax - grid.xmin, grid.ymax - grid.ymin);
    const int radius = std::max(1, int(std::ceil(std::min(building, std::max(site, 0.0) / 3) / 2 / grid.cell)));
    cv::Mat heights = withoutHillsides(grid.lowest, radius);
    grid.lowest -= heights;  // leaves the hillsides
    // Heights over degrees are in metres, and the distance knows nothing of the cells there: those of 30 m have deep natural hollows.
    const double depth = reference.IsGeographic() ? std::max(distance, 3 * grid.cell * metres) : distance;
    const double heightUnit = reference.IsGeographic() ? 1 : metres;
    const double unevenness = std::min(depth / 5, 0.3 / heightUnit);
    heights = withoutPits(heights, float(depth), float(unevenness));
    grid.lowest += heights;
    const cv::Mat rise = steepness(heights, radius) * tolerance;  // the banks of ditches belong to the land
    const cv::Mat filled = ditches(heights, 1 / (grid.cell * metres), distance, deepestDitch / heightUnit);
    heights += filled;  // else the fields between ditches pass for objects
    RETURN_IF_FAILED(measureObjects(heights, rise, radius, distance, tracker, above));
    above = cv::max(above - filled, 0);
    return file.Visit(nullptr, [&](std::span<LasPoint> points) {
        for (LasPoint& point : points) {
            const cv::Point cell = grid.at(point);
            const double height = point.z - grid.zmin - double(grid.lowest.at<float>(cell)) + double(above.at<float>(cell));
            point.classification = std::abs(height) <= distance ? LasPoint::Ground : LasPoint::Unclassified;
        }
    }, true);
}

}
