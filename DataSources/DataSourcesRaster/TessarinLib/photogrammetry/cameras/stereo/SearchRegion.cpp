/*
 * Works out which rectangle of an image a height search can touch. regionAbout turns the projected
 * line into a span of top-level pixels for each axis, widens it for the window and its affine
 * transform, and has Span::clip fit it to the image and convert it to full resolution.
 */
#include "photogrammetry/cameras/stereo/SearchRegion.h"
#include <algorithm>
#include <cmath>

inline namespace tessarin {

namespace NORV {

namespace {

struct Span {  // of pixels at the top level, both ends included
    int32_t first, last;
    double start;  // full resolution

    // Rounds to whole pixels and never shrinks the span.
    void grow(double pixels) {
        const int32_t margin = std::max(saturated<int32_t>(pixels + 0.5), 0);
        first -= margin;
        last += margin;
    }
    void clip(int32_t imageSize, int32_t topLevel, int32_t minSize, int32_t reach, bool fromCorner, int32_t& begin, int32_t& size) const {
        const int32_t end = std::max((imageSize >> topLevel) - 1, 0), corner = std::clamp(first, 0, end);
        const int64_t levelSize = std::max(std::min(last, end) - corner + 1, minSize);
        const int64_t fullSize = levelSize << topLevel;
        size = int32_t(std::min<int64_t>(fullSize, largestRegion));
        begin = corner << topLevel;
        if (size == fullSize) return;
        if (!fromCorner) begin += int32_t((fullSize - size) / 2);
        const int32_t middle = saturated<int32_t>(start);
        // Keeps `reach` pixels on both sides of the start, unless the image begins sooner. If
        // centring gives 21248 for a start at 10100 and a reach of 1216, the region moves back to
        // 8884.
        begin = std::max(std::min(std::max(begin, middle + reach - size), middle - reach), 0);
    }
};

}

SearchRegion regionAbout(const ProjectedLine& line, int32_t imageWidth, int32_t imageHeight, int32_t topLevel, int32_t steps,
                         const WindowSettings& settings, bool fromCorner) {
    const auto span = [&](double low, double start, double high, int32_t margin) {
        const double scale = 1 << topLevel;
        // Halving centres pixel t of the top level on (t + 1) * scale - 1. Solving for t subtracts
        // 1, and rounding adds 0.5.
        const int32_t a = saturated<int32_t>((low + 1) / scale - 0.5), b = saturated<int32_t>((high + 1) / scale - 0.5);
        // The column or row may rise or fall with height, so the ends are sorted.
        return Span{std::min(a, b) - margin - 1, std::max(a, b) + margin + 1, start};
    };
    Span columns = span(line.lowest.x, line.start.x, line.highest.x, settings.halfWidth);
    Span rows = span(line.lowest.y, line.start.y, line.highest.y, settings.halfHeight);
    if (const double* const a = settings.affine) {
        const int32_t x = (columns.last - columns.first) / 2, y = (rows.last - rows.first) / 2;
        // Adds what the transformed window's bounding box exceeds the old half extent by; an
        // identity adds 0.
        columns.grow(std::abs(y * a[1]) + std::abs(x * a[0]) - x);
        rows.grow(std::abs(x * a[2]) + std::abs(y * a[3]) - y);
    }
    // The reach allows one top-level pixel per step, plus half the window and one more: (13 + 5 +
    // 1) << 6 = 1216.
    const int32_t minSize = 2 * settings.halfWidth + 5, reach = (steps + settings.halfWidth + 1) << topLevel;
    SearchRegion region;
    columns.clip(imageWidth, topLevel, minSize, reach, fromCorner, region.left, region.width);
    rows.clip(imageHeight, topLevel, minSize, reach, fromCorner, region.top, region.height);
    return region;
}

}

}
