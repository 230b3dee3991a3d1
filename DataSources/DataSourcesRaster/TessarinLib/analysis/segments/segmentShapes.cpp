// Shapes of segments: moments, compactness, and the rectangle that has the same moments.
#include <climits>
#include <cmath>
#include <numbers>
#include "analysis/segments/SegmentAttributes.h"
#include "analysis/segments/SegmentPixels.h"

inline namespace tessarin {

// Adds the pixels of one plane to the raw sums of their rows. x0 and y0 shift the plane's columns
// and lines to raster coordinates, so a segment cut by tile borders ends with the same sums as an
// uncut one. Nothing is cleared here: callers reset spatialStats before the first plane.
void SegmentAttributes::GatherMoments(const PixelPlane& index, const SegmentRows& rows, double x0, double y0) {
    forEachSegmentPixel(index, rows, [&](size_t, size_t row, int32_t column, int32_t line) {
        SpatialStatsItem& item = spatialStats[row];
        const double x = x0 + column, y = y0 + line;
        item.count += 1;
        item.x += x;
        item.xx += x * x;
        item.y += y;
        item.yy += y * y;
        item.xy += x * y;
    });
}

// Turns the raw sums into means and variances in place. It must run once, after the last tile,
// because a second run would take the means for sums.
void SegmentAttributes::FinishMoments() {
    for (SpatialStatsItem& item : spatialStats) {
        if (!(item.count > 0)) continue;
        // The sums are integers. Rounding must not decide which variance is larger, otherwise a shape would depend on its position.
        const double r = 1 / item.count;
        const auto moment = [&](double products, double a, double b) {
            // The variance is (n * sum of squares - square of the sum) / n². Pixels at x = 3 and 4
            // have the sums 7 and 25, which gives (2 * 25 - 49) / 4 = 0.25. The difference is
            // taken in 128 bits, before anything is rounded.
            return double(__int128(item.count) * __int128(products) - __int128(a) * __int128(b)) * r * r;
        };
        // The second moments need x and y as sums, so these two become means only afterwards.
        item.xx = moment(item.xx, item.x, item.x);
        item.yy = moment(item.yy, item.y, item.y);
        item.xy = moment(item.xy, item.x, item.y);
        item.x *= r;
        item.y *= r;
    }
}

HRESULT SegmentAttributes::ComputeSpatialStats(IPixelBlock* index, int32_t segments, const std::vector<int32_t>& mapper) {
    PixelPlane plane;
    RETURN_IF_FAILED(indexPlane(index, plane));
    spatialStats.assign(size_t(segments), {});
    GatherMoments(plane, SegmentRows(mapper, segments, INT_MIN), 0, 0);
    FinishMoments();
    return S_OK;
}

HRESULT SegmentAttributes::ComputeSpatialStatsTest(IRaster* index, int32_t segments, const std::vector<int32_t>& mapper) {
    if (!index) return E_POINTER;
    if (gridAlignedTiles) return E_NOTIMPL;
    IndexRasterTiles grid{tileWidth, tileHeight};
    RETURN_IF_FAILED(grid.cover(index));
    spatialStats.assign(size_t(segments), {});
    const SegmentRows rows(mapper, segments, INT_MIN);
    RETURN_IF_FAILED(
        grid.forEachIndexTile(index, [&](const PixelPlane& plane, double x, double y) { GatherMoments(plane, rows, x, y); return S_OK; }));
    // A segment can have pixels in several tiles, so its sums are complete only here.
    FinishMoments();
    return S_OK;
}

// 1 for a disk, and the smaller the more elongated a segment is.
void SegmentAttributes::ComputeSegmentsCompactness() {
    const size_t column = size_t(usedAttributes.TableColCompactness());
    for (size_t i = 0; i < spatialStats.size(); ++i) {
        const SpatialStatsItem& item = spatialStats[i];
        // A disk of radius R has a total variance of R² / 2 and an area of πR², so the root below
        // gives 1. A block of 10 x 4 pixels has 8.25 + 1.25 = 9.5 and gets about 0.82. Empty rows
        // and single pixels have no spread and get 0.
        const double spread = std::max(0.0, item.xx) + std::max(0.0, item.yy);
        Row(i)[column] = spread > 0 ? std::min(1.0, std::sqrt(item.count / (spread * 2 * std::numbers::pi))) : 0;
    }
}

// Segments more compact than any rectangle, such as squares of pixels and disks, get sides of NaN.
void SegmentAttributes::ComputeSegmentRectangles(std::vector<RectItem>& rectangles) const {
    rectangles.assign(spatialStats.size(), {});
    for (size_t i = 0; i < rectangles.size(); ++i) {
        const SpatialStatsItem& item = spatialStats[i];
        if (!(item.count > 0)) continue;
        // Sides a and b must satisfy a * b = count and (a² + b²) / 12 = xx + yy, so a² is spread +
        // sqrt(spread² - count²). For 10 x 4 pixels spread is 57 and the sides are about 9.88 and
        // 4.05. With spread below count the root is NaN: 3 x 3 pixels have 8 against 9.
        const double spread = 6 * (item.xx + item.yy);
        const double longer = std::sqrt(std::sqrt(spread * spread - item.count * item.count) + spread), shorter = item.count / longer;
        const double angle = item.xx == item.yy ? 0 : std::atan(2 * item.xy / (item.xx - item.yy)) / 2;
        // The halved arctangent stays within 45 degrees of the x axis. For a segment that is
        // higher than wide this is the direction of its shorter side, so the sides change places.
        const bool liesAcross = item.yy > item.xx;
        const double side1 = liesAcross ? shorter : longer, side2 = liesAcross ? longer : shorter;
        // Each normal is scaled by the length of its own side. Contains can then compare both
        // products with half the area instead of dividing by the sides.
        rectangles[i] = {side1 * std::sin(angle), -side1 * std::cos(angle), side1 * side2 / 2,
                         side2 * std::cos(angle), side2 * std::sin(angle),  0};
    }
}

bool SegmentAttributes::RectItem::Contains(double dx, double dy) const {
    // The first test keeps the distance from the axis of side 1 below side2 / 2, the second does
    // the same with the sides exchanged. Comparisons with NaN are false, so a rectangle without
    // sides contains nothing.
    return std::abs(dx * normal1X + dy * normal1Y) < halfArea && std::abs(dx * normal2X + dy * normal2Y) < halfArea;
}

void SegmentAttributes::CountOverlap(const PixelPlane& index, const SegmentRows& rows, double x0, double y0,
                                     std::vector<RectItem>& rectangles) const {
    forEachSegmentPixel(index, rows, [&](size_t, size_t row, int32_t x, int32_t y) {
        // Offsets are taken from the mean, so FinishMoments must have run, and x0 and y0 must have
        // the same origin as when the moments were gathered.
        if (rectangles[row].Contains(x0 + x - spatialStats[row].x, y0 + y - spatialStats[row].y)) rectangles[row].overlap += 1;
    });
}

HRESULT SegmentAttributes::ComputeSegmentsOverlapWithRectangles(IPixelBlock* index, int32_t segments, const std::vector<int32_t>& mapper,
                                                                std::vector<RectItem>& rectangles) const {
    PixelPlane plane;
    RETURN_IF_FAILED(indexPlane(index, plane));
    CountOverlap(plane, SegmentRows(mapper, segments, INT_MIN), 0, 0, rectangles);
    return S_OK;
}

HRESULT SegmentAttributes::ComputeSegmentsOverlapWithRectangles(IEnvelope* envelope, IRaster* index, int32_t segments,
                                                                const std::vector<int32_t>& mapper,
                                                                std::vector<RectItem>& rectangles) const {
    if (!index) return E_POINTER;
    IndexRasterTiles grid{tileWidth, tileHeight};
    RETURN_IF_FAILED(GetTilingParams(envelope, index, grid.x0, grid.y0, grid.columns, grid.rows));
    const SegmentRows rows(mapper, segments);
    return grid.forEachIndexTile(
        index, [&](const PixelPlane& plane, double x, double y) { CountOverlap(plane, rows, x, y, rectangles); return S_OK; });
}

void SegmentAttributes::ComputeSegmentsRectangular(const std::vector<RectItem>& rectangles) {
    const size_t column = size_t(usedAttributes.TableColRectangular());
    // The loop writes one table row for each item of spatialStats, so a table with fewer active
    // rows is left alone.
    if (size_t(NumActiveSegments()) < spatialStats.size()) return;
    for (size_t i = 0; i < spatialStats.size(); ++i) {
        // Half of the pixels inside count as 0 and all of them as 1: 30 of 40 inside give 2 * 0.75
        // - 1 = 0.5.
        const double inside = spatialStats[i].count > 0 ? rectangles[i].overlap / spatialStats[i].count : 0;
        Row(i)[column] = std::max(0.0, 2 * inside - 1);
    }
}

}
