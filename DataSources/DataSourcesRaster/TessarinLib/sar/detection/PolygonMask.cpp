/*
 * Divides a mask into the areas on the two sides of polygon edges, with a boundary between them.
 * applyPolyMask draws the edges as direction bits, which tell fillFromBoundary which side lies
 * where when it fills along rows and, if gaps remain, along columns. fillHoles then treats what
 * neither pass reached. The codes occupy the same elements as the final values, so the translation
 * to the caller's values must follow the filling.
 */
#include "sar/detection/DetectionMasks.h"
#include "sar/detection/DiagnosticLog.h"
#include "sar/detection/IslandLabels.h"

inline namespace tessarin {

namespace ShipDetectionUtil {

namespace {

// While a mask is split, an element is 0, one of the two sides, or a boundary with the directions of the edges that pass there.
enum : signed char { toLowerJ = 1, toHigherJ = 2, toHigherI = 4, toLowerI = 8, ccwSide = 16, cwSide = 32 };

// Vertices may be anywhere: only the part of an edge near the mask is drawn, in steps of a pixel or less.
void drawEdge(TwoDimCharArray& mask, const std::pair<double, double>& from, const std::pair<double, double>& to) {
    // An edge between equal points has the code 0 and leaves no trace, so a polygon may repeat its
    // first vertex at the end.
    const signed char code = (to.second < from.second ? toLowerJ : to.second > from.second ? toHigherJ : 0) |
                             (to.first > from.first ? toHigherI : to.first < from.first ? toLowerI : 0);
    // Adding 1 avoids a division by zero and keeps a step within a pixel: from (10, 5) to (14, 9)
    // takes 5 steps of 0.8.
    const double i = from.first - to.first, j = from.second - to.second, steps = std::floor(std::max(std::abs(i), std::abs(j))) + 1;
    if (!std::isfinite(i) || !std::isfinite(j)) return;
    double start = 0, end = 1;  // fractions of the distance from `to`
    // Limits the fractions to those within two pixels of the mask: origin -50, delta 200 and size
    // 100 give 0.24 to 0.76. For a delta of 0 the quotients are ignored, and an edge outside gets
    // an end that fails the test below.
    const auto clip = [&](double origin, double delta, double size) {
        constexpr double margin = 2;
        const auto [low, high] = std::minmax({(-margin - origin) / delta, (size + margin - origin) / delta});
        if (delta != 0) start = std::max(start, low), end = std::min(end, high);
        else if (origin < -margin || origin > size + margin) end = -1;
    };
    clip(to.first, i, mask.ni);
    clip(to.second, j, mask.nj);
    if (!(start <= end)) return;
    // Starting on a whole step keeps the drawn points on the same grid as without clipping.
    const double first = std::floor(start * steps), count = std::ceil(end * steps) - first;
    for (double step = 0; step <= count; ++step) {
        const double t = (first + step) / steps;
        const int64_t x = saturated<int32_t>(from.first * t + to.first * (1 - t)),
                      y = saturated<int32_t>(to.second * (1 - t) + from.second * t);
        // Blocks of two by two pixels close the gaps of slanted lines. With 64 bits, x + 1 can't
        // overflow at the largest int32_t.
        for (const int64_t row : {y, y + 1})
            for (const int64_t column : {x, x + 1})
                if (column >= 0 && column < mask.ni && row >= 0 && row < mask.nj) mask(int32_t(column), int32_t(row)) |= code;
    }
}

// Fills from every boundary pixel to both sides, along rows or columns, until another value is reached.
void fillFromBoundary(TwoDimCharArray& mask, bool alongRows) {
    const signed char forward = alongRows ? toHigherJ : toLowerI, backward = alongRows ? toLowerJ : toHigherI;
    const auto hasBoth = [](signed char code, signed char pair) { return (code & pair) == pair; };
    for (int32_t j = 0; j < mask.nj; ++j)
        for (int32_t i = 0; i < mask.ni; ++i) {
            const signed char code = mask(i, j);
            // Sides already filled, pixels passed in opposite directions and edges parallel to the
            // fill can't tell which side is which.
            if (code < 1 || code > 15 || hasBoth(code, toHigherI | toLowerI) || hasBoth(code, toLowerJ | toHigherJ) ||
                !(code & (forward | backward)))
                continue;
            const auto fillLine = [&](int32_t step, signed char side) {
                for (int32_t column = i, row = j;;) {
                    (alongRows ? column : row) += step;
                    if (column < 0 || column >= mask.ni || row < 0 || row >= mask.nj || (mask(column, row) && mask(column, row) != side))
                        return;
                    mask(column, row) = side;
                }
            };
            // Code 6, toward higher i and j, gives cwSide to higher i in a row and to lower j in a
            // column, which is the same side of the edge.
            const int32_t cwStep = code & forward ? 1 : -1;
            fillLine(cwStep, cwSide);
            fillLine(-cwStep, ccwSide);
        }
}

// Areas that were not filled join the side that they touch, unless they touch both.
void fillHoles(TwoDimCharArray& mask) {
    TwoDimIntArray holes(mask.ni, mask.nj, 0);
    std::transform(mask.data.begin(), mask.data.end(), holes.data.begin(), [](signed char code) { return code == 0; });
    std::vector<uint64_t> counts;
    labelIslands(holes, counts);
    std::vector<signed char> touchedSides(counts.size());
    for (int32_t j = 0; j < mask.nj; ++j)
        for (int32_t i = 0; i < mask.ni; ++i) {
            const int32_t hole = holes(i, j);
            if (!hole) continue;
            const auto addSide = [&](int32_t column, int32_t row) {
                if (column >= 0 && column < mask.ni && row >= 0 && row < mask.nj)
                    touchedSides[size_t(hole)] |= mask(column, row) & (ccwSide | cwSide);
            };
            addSide(i - 1, j), addSide(i + 1, j), addSide(i, j - 1), addSide(i, j + 1);
        }
    // A hole that touches both sides, or neither, is 0 afterwards and ends as boundaryValue.
    for (size_t k = 0; k < mask.size(); ++k)
        if (holes[k] && touchedSides[size_t(holes[k])] != (ccwSide | cwSide)) mask[k] = touchedSides[size_t(holes[k])];
}

}

void DataUtilities::applyPolyMask(TwoDimCharArray& mask, const std::vector<Polygon>& polygons, signed char cwValue, signed char ccwValue,
                                  signed char boundaryValue, signed char unflaggedValue, int32_t fixBorder) {
    const auto report = [&] {
        if (!diagnosticLog()) return;
        const int64_t ccw = mask.count(ccwValue), cw = mask.count(cwValue), boundary = mask.count(boundaryValue),
                      unflagged = mask.count(unflaggedValue);
        logLine("mask dimension: ", mask.ni, " x ", mask.nj);
        logLine("CCW values: ", ccw, ", CW values: ", cw, ", bdry values = ", boundary, ", unflagged: ", unflagged, ", other: ",
                int64_t(mask.size()) - ccw - cw - boundary - unflagged);
    };
    mask.reset(0);
    for (const Polygon& polygon : polygons)
        for (size_t k = 0; k < polygon.size(); ++k) drawEdge(mask, polygon[k], polygon[(k + 1) % polygon.size()]);
    report();
    fillFromBoundary(mask, true);
    report();
    if (mask.have(0)) fillFromBoundary(mask, false), report();
    if (mask.have(0)) fillHoles(mask), report();
    for (signed char& code : mask.data) code = code & ccwSide ? ccwValue : code & cwSide ? cwValue : boundaryValue;
    report();
    if (fixBorder > 0 && mask.ni >= 7 && mask.nj >= 7) {  // smaller masks have no interior to repeat
        // Interior elements map to themselves, so the copy can be made in place: (0, 1) takes the
        // value of (3, 3). The border is three pixels wide for any positive fixBorder.
        for (int32_t j = 0; j < mask.nj; ++j)
            for (int32_t i = 0; i < mask.ni; ++i) mask(i, j) = mask(std::clamp(i, 3, mask.ni - 4), std::clamp(j, 3, mask.nj - 4));
        report();
    }
}

}

}
