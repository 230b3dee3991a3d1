#include "Modules/pointcloud/groundDetection.h"
#include <cfloat>
#include <cmath>
#include <opencv2/imgproc.hpp>
#include "Modules/pointcloud/pits.h"

inline namespace tessarin {

// Pingel, Clarke and McBride, "An improved simple morphological filter for the terrain classification of airborne LIDAR data" (ISPRS
// Journal 77, 2013): morphological openings with increasing windows remove the objects from a surface of the lowest points, the ground is
// interpolated below them, and points near it are ground. Here, the openings also depend on the slope of the land: they keep hills and
// remove low halls.
namespace {

constexpr double maxCells = 1 << 26;  // with all intermediate results they use 3 GB
constexpr double largestBuilding = 110;  // metres, like all that follow: a hall of 100 m, and the cells at its walls
constexpr double highestStep = 2;  // higher steps are buildings, however large the window
constexpr double widestForWalls = 2.4;  // in wider cells, walls look as gentle as banks
constexpr double narrowestBank = 2.7;  // half the width: rows of solar panels, fruit trees and vines are narrower
constexpr double foot = 0.5, footWidth = 2;  // the lower part of walls and crowns, which would raise the ground below them

// The lowest points on a grid with about the resolution of the cloud; if the cloud was derived from a raster, the grid has the same cells.
// If points are more than a metre apart, twice as many cells locate the heights better.
struct Grid {
    WKSPointZ low{INFINITY, INFINITY, INFINITY}, high{-INFINITY, -INFINITY, -INFINITY};
    double cell = 1;  // in the unit of the points
    cv::Mat lowest;  // above the lowest of all; FLT_MAX where there is no point

    void include(const LasPoint& point) {
        low = {std::min(low.x, point.x), std::min(low.y, point.y), std::min(low.z, point.z)};
        high = {std::max(high.x, point.x), std::max(high.y, point.y), std::max(high.z, point.z)};
    }
    void createCells(double points, double metre) {
        const double width = high.x - low.x, height = high.y - low.y, gaps = std::min(points, maxCells) - 1;
        if (gaps > 0 && width + height > 0)  // as many cells as points: (width / cell + 1) * (height / cell + 1)
            cell = (width + height + std::sqrt((width + height) * (width + height) + 4 * gaps * width * height)) / (2 * gaps);
        cell = std::max({cell * std::clamp(std::sqrt(points / maxCells), M_SQRT1_2, 1.0), std::min(cell, metre), metre / 2});
        lowest = cv::Mat(int(height / cell + 0.5) + 1, int(width / cell + 0.5) + 1, CV_32F, cv::Scalar(FLT_MAX));
    }
    cv::Point at(const LasPoint& point) const { return {int((point.x - low.x) / cell + 0.5), int((point.y - low.y) / cell + 0.5)}; }
};

// Fills gaps with heights interpolated from cells twice as large, in which the gaps are half as wide, and so on.
cv::Mat withoutGaps(const cv::Mat& heights, const cv::Mat& gaps) {
    if (gaps.total() == 1 || cv::countNonZero(gaps) == 0) return heights;
    cv::Mat validCells = gaps == 0, sums, weights, result;
    heights.copyTo(result, validCells);
    cv::resize(result, sums, (heights.size() + cv::Size(1, 1)) / 2, 0, 0, cv::INTER_AREA);
    validCells.convertTo(result, CV_32F, 1.0 / 255);
    cv::resize(result, weights, sums.size(), 0, 0, cv::INTER_AREA);
    cv::resize(withoutGaps(sums / cv::max(weights, 0.01), weights < 0.01), result, heights.size(), 0, 0, cv::INTER_LINEAR);
    heights.copyTo(result, validCells);
    return result;
}

cv::Mat average(const cv::Mat& grid, double radius) {
    cv::Mat result;
    cv::blur(grid, result, cv::Size(1, 1) + cv::Size(2, 2) * std::max(1, int(radius)), {-1, -1}, cv::BORDER_REFLECT);
    return result;
}

cv::Mat steepness(const cv::Mat& ground, double cell) {
    cv::Mat across, down;
    cv::Sobel(ground, across, CV_32F, 1, 0, 3, 1 / (8 * cell), 0, cv::BORDER_REPLICATE);
    cv::Sobel(ground, down, CV_32F, 0, 1, 3, 1 / (8 * cell), 0, cv::BORDER_REPLICATE);
    cv::magnitude(across, down, across);
    return across;
}

cv::Mat disk(int radius) {
    cv::Mat result = cv::Mat::zeros(2 * radius + 1, 2 * radius + 1, CV_8U);
    cv::circle(result, {radius, radius}, radius, 1, cv::FILLED);
    return result;
}

// Runs `work` for strips of rows on several threads, small enough for their caches.
void inStrips(const cv::Mat& grid, const std::function<void(const cv::Range&)>& work) {
    cv::parallel_for_({0, grid.rows}, work, std::max(1, grid.rows / 64));
}
cv::Mat morphed(const cv::Mat& from, cv::MorphTypes operation, const cv::Mat& window, cv::Point anchor = {-1, -1}) {
    cv::Mat to(from.size(), CV_32F);
    inStrips(from, [&](const cv::Range& rows) { cv::morphologyEx(from.rowRange(rows), to.rowRange(rows), operation, window, anchor); });
    return to;
}

// The lowest heights in cells that are wider by this factor.
cv::Mat coarser(const cv::Mat& heights, int factor) {
    cv::Mat result = morphed(heights, cv::MORPH_ERODE, cv::Mat::ones(factor, factor, CV_8U), {0, 0});
    cv::resize(result, result, {(heights.cols + factor - 1) / factor, (heights.rows + factor - 1) / factor}, 0, 0, cv::INTER_NEAREST);
    return result;
}

// The morphological opening with a round window: the highest surface that it can touch from below. A radius of 12 cells is round enough:
// for larger windows, the cells are larger.
cv::Mat opened(const cv::Mat& heights, int radius) {
    const int factor = (radius + 11) / 12;
    const cv::Mat window = disk((radius + factor / 2) / factor), coarse = factor > 1 ? coarser(heights, factor) : heights;
    cv::Mat result = morphed(morphed(coarse, cv::MORPH_ERODE, window), cv::MORPH_DILATE, window);
    if (factor == 1) return result;
    cv::resize(result, result, heights.size(), 0, 0, cv::INTER_LINEAR);
    result = morphed(result, cv::MORPH_DILATE, cv::Mat::ones(2 * factor + 1, 2 * factor + 1, CV_8U));  // restores the edges of the surfaces
    return cv::min(result, heights);
}

// Removes detected objects with a long edge that is hardly anywhere steeper than loose earth: dikes and embankments, even if trees and
// houses stand next to them. Treetops can be as gentle, but their edges are short.
void removeEmbankments(const cv::Mat& heights, double cell, cv::Mat& objects) {
    cv::Mat labels, inside;
    std::vector<int> edges(cv::connectedComponents(objects, labels)), walls(edges.size());
    cv::erode(objects, inside, {});
    const ptrdiff_t stride = objects.cols;
    for (int row = 1; row < objects.rows - 1; ++row)
        for (int column = 1; column < objects.cols - 1; ++column) {
            if (objects.at<uint8_t>(row, column) == inside.at<uint8_t>(row, column)) continue;
            const float* height = heights.ptr<float>(row, column);
            const float drop = *height - std::min({height[-1], height[1], height[-stride], height[stride]});
            const int label = labels.at<int>(row, column);
            ++edges[label];
            walls[label] += drop > 0.8 * cell + 0.2;  // no ground is even
        }
    objects.forEach<uint8_t>([&](uint8_t& isObject, const int* position) {
        const int label = labels.at<int>(position);
        if (8 * walls[label] < edges[label] - 40 / cell) isObject = 0;
    });
}

// Marks the cells of objects: those that a window lowers by more than the slope of the land explains. That is the land's rise over the
// growth of the window, plus a fifth of its rise over the window's radius, since no hill is even. landSlope: the slope around each cell.
HRESULT findObjects(const cv::Mat& heights, double cell, const cv::Mat& landSlope, double slope, double maxRadius, ITrackCancel* tracker,
                    cv::Mat& objects) {
    const int margin = std::max(1, int(footWidth / cell + 0.5)), radiusLimit = int(maxRadius / cell + 0.5);
    cv::Mat surface = heights.clone(), nextSurface(heights.size(), CV_32F), newObjects(heights.size(), CV_8U);
    objects = cv::Mat::zeros(heights.size(), CV_8U);
    for (int radius = 0, growth; radius < radiusLimit; std::swap(surface, nextSurface)) {
        if (isCancelled(tracker)) return E_ABORT;
        growth = std::min(std::max(1, radius / 4), radiusLimit - radius);  // finer steps find the same
        radius += growth;
        const double step = std::min(slope * radius * cell, highestStep);
        const cv::Mat openedSurface = opened(surface, radius);
        inStrips(heights, [&](const cv::Range& rows) {
            const cv::Range paddedRows(std::max(rows.start - margin, 0), std::min(rows.end + margin, heights.rows));
            const cv::Mat drop = surface.rowRange(paddedRows) - openedSurface.rowRange(paddedRows);
            cv::Mat highCells = drop > step + landSlope.rowRange(paddedRows) * ((growth + radius / 5.0) * cell), nearCells;
            cv::dilate(highCells, nearCells, disk(margin));
            highCells |= nearCells & (drop > foot);
            highCells.rowRange(rows.start - paddedRows.start, rows.end - paddedRows.start).copyTo(newObjects.rowRange(rows));
        });
        if (cell < widestForWalls && radius * cell > narrowestBank) removeEmbankments(surface, cell, newObjects);
        objects |= newObjects;
        inStrips(heights, [&](const cv::Range& rows) {
            // Domes are removed layer by layer: cells that are not marked are lowered at most as much as on land five times as steep.
            cv::Mat result = nextSurface.rowRange(rows);
            cv::max(openedSurface.rowRange(rows), surface.rowRange(rows) - landSlope.rowRange(rows) * (5 * growth * cell), result);
            openedSurface.rowRange(rows).copyTo(result, newObjects.rowRange(rows));
        });
    }
    return S_OK;
}
}

HRESULT classifyGround(LasFile& file, GroundMethod method, double distance, ITrackCancel* tracker) {
    const OGRSpatialReference& reference = file.Reference();
    const double unitLength = reference.IsGeographic() ? ConvertUnits(1, norvDecimalDegrees, norvMeters)
                              : reference.IsEmpty()    ? 1
                                                       : reference.GetLinearUnits();
    const double heightUnit = reference.IsGeographic() ? 1 : unitLength;  // heights over degrees are in metres
    distance *= heightUnit;

    Grid grid;
    RETURN_IF_FAILED(file.Visit(tracker, [&](std::span<LasPoint> points) { for (const LasPoint& point : points) grid.include(point); }));
    if (file.Count() == 0) return S_OK;
    grid.createCells(double(file.Count()), 1 / unitLength);
    const double cell = grid.cell * unitLength;
    const auto heightOf = [&](const LasPoint& point) { return float((point.z - grid.low.z) * heightUnit); };
    RETURN_IF_FAILED(file.Visit(tracker, [&](std::span<LasPoint> points) {
        for (const LasPoint& point : points) {
            float& lowest = grid.lowest.at<float>(grid.at(point));
            lowest = std::min(lowest, heightOf(point));
        }
    }));

    // Wrong heights are removed first. They are easiest to find without the slopes, and hillsides are even over 25 m.
    const cv::Mat gaps = grid.lowest == FLT_MAX;
    cv::Mat land, heights;
    cv::medianBlur(withoutGaps(grid.lowest, gaps), land, 5);
    land = average(land, 25 / cell);
    heights = grid.lowest - land;
    heights.setTo(FLT_MAX, gaps);
    // For coordinates in degrees, the distance does not depend on the cell size: cells of 30 m have deep natural pits.
    const double pitDepth = std::max(distance, reference.IsGeographic() ? 3 * cell : 0);
    heights = withoutGaps(fillPits(heights, float(pitDepth), float(std::min(pitDepth / 5, 0.3))) + land, gaps);

    const double slope = method == GroundMethod::Conservative ? 0.1 : method == GroundMethod::Aggressive ? 0.3 : 0.15;  // the paper's
    // A window of more than two fifths of the site finds no ground to compare with on either side.
    const double maxRadius = std::min(largestBuilding, std::min(grid.high.x - grid.low.x, grid.high.y - grid.low.y) * unitLength / 2.5) / 2;

    // The slope of the land determines what is an object, and vice versa: with cells of 4 m, this soon converges.
    const int factor = std::max(1, int(4 / cell));
    const cv::Mat coarse = coarser(heights, factor);
    cv::Mat objects, landSlope = cv::Mat::zeros(coarse.size(), CV_32F);
    for (int round = 0; round < 3; ++round) {
        RETURN_IF_FAILED(findObjects(coarse, cell * factor, landSlope, slope, maxRadius, tracker, objects));
        land = withoutGaps(coarse, objects);
        landSlope = average(steepness(land, cell * factor), largestBuilding / (cell * factor));
    }
    cv::resize(landSlope, landSlope, heights.size(), 0, 0, cv::INTER_LINEAR);
    cv::resize(average(land, largestBuilding / 2 / (cell * factor)), land, heights.size(), 0, 0, cv::INTER_LINEAR);
    heights -= land;  // on a hillside the ground above a house would hide it from the windows

    RETURN_IF_FAILED(findObjects(heights, cell, landSlope, slope, maxRadius, tracker, objects));
    const cv::Mat ground = withoutGaps(heights, objects | gaps) + land;
    cv::Mat tolerance(ground.size(), CV_32F, cv::Scalar(distance));
    if (distance < 10)  // the feet of walls would lift what they surround; cells of more than 3 m show hills as steep as walls
        tolerance.setTo(std::min(distance, std::max(distance / 3, foot)), objects);
    tolerance += 1.25 * steepness(ground, cell);  // the paper's, too: a cell on a slope has many heights
    return file.Visit(nullptr, [&](std::span<LasPoint> points) {
        for (LasPoint& point : points) {
            const cv::Point position = grid.at(point);
            const bool isGround = std::abs(heightOf(point) - ground.at<float>(position)) <= tolerance.at<float>(position);
            point.classification = isGround ? LasPoint::Ground : LasPoint::Unclassified;
        }
    }, true);
}

}
