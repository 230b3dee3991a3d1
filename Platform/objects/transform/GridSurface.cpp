/*
 * Interpolates a pair of values smoothly over a rectangular grid whose rows and columns may be
 * unevenly spaced. fit sorts the samples into a full grid and stores with each node its values,
 * their slopes along x and y, and the mixed slope. at then blends the four nodes around a
 * position, using one set of Weights per axis, and also returns the derivatives. It needs a
 * successful fit first, as the knot search assumes filled knot lists.
 */
#include "objects/transform/GridSurface.h"
#include <algorithm>
#include <map>
#include <set>

inline namespace tessarin {

namespace {

// Cubic Hermite interpolation: the weights of the value and slope at the knot before a position, then of those at the next one; and their
// derivatives. Beyond the outer knots the slope falls to 0 gradually, since around a sudden change, rasters transform every single pixel.
struct Weights {
    size_t knot;
    std::array<double, 4> parts, slopes;

    // The search skips the outer knots, so positions outside still get the first or last interval.
    // With knots 0, 10, 20, 30, position 10 gives knot 1, -5 gives 0 and 35 gives 2.
    Weights(const std::vector<double>& knots, double position)
        : knot(size_t(std::upper_bound(knots.begin() + 1, knots.end() - 1, position) - knots.begin() - 1)) {
        // Past an outer knot, t stays at 0 or 1 and `past` runs to ±1 at three quarters of an
        // interval. There `beyond` is ±0.5, so the value has moved by half an interval times the
        // edge slope and stays constant from then on.
        const double length = knots[knot + 1] - knots[knot], offset = std::clamp((position - knots[knot]) / length, -0.75, 1.75),
                     t = std::clamp(offset, 0., 1.), rest = 1 - t, past = (offset - t) / 0.75, moves = 1 - past * past,
                     beyond = past * (2 + moves) / 4;  // the integral of `moves` from the outer knot
        parts = {rest * rest * (1 + 2 * t), length * (t * rest * rest + std::min(beyond, 0.)), t * t * (3 - 2 * t),
                 length * (std::max(beyond, 0.) - t * t * rest)};
        slopes = {-6 * t * rest / length, moves * rest * (1 - 3 * t), 6 * t * rest / length, moves * t * (3 * t - 2)};
    }
};

}

bool GridSurface::fit(const std::vector<WKSPoint>& positions, const std::vector<WKSPoint>& values) {
    std::set<double> x, y;
    // The key puts y first, so iterating the map yields nodes row by row, as `nodes` is indexed.
    std::map<std::pair<double, double>, Node> nodesByPosition;
    for (size_t i = 0; i < positions.size(); ++i) {
        x.insert(positions[i].x);
        y.insert(positions[i].y);
        const Node node{values[i].x, values[i].y};
        // A repeated position is accepted only with identical values.
        if (nodesByPosition.try_emplace({positions[i].y, positions[i].x}, node).first->second != node) return false;
    }
    // Every crossing must be present: 4 columns and 4 rows need 16 distinct positions. Earlier
    // results are untouched up to here.
    if (x.size() < 4 || y.size() < 4 || nodesByPosition.size() != x.size() * y.size()) return false;
    columns.assign(x.begin(), x.end());
    rows.assign(y.begin(), y.end());
    nodes.clear();
    for (const auto& [position, node] : nodesByPosition) nodes.push_back(node);
    for (size_t row = 0; row < rows.size(); ++row)
        for (const size_t part : {0, 1}) putSlopes(columns, &nodes[row * columns.size()], 1, part, part + 2);
    // Must follow the pass along rows: parts 2 and 3 are the x slopes it wrote, and their slopes
    // along y become the mixed ones in 6 and 7.
    for (size_t column = 0; column < columns.size(); ++column)
        for (const size_t part : {0, 1, 2, 3}) putSlopes(rows, &nodes[column], columns.size(), part, part + 4);
    return true;
}

// Each slope is that of a parabola through three neighbours.
void GridSurface::putSlopes(const std::vector<double>& knots, Node* first, size_t stride, size_t value, size_t slope) {
    const auto rise = [&](size_t i) { return (first[(i + 1) * stride][value] - first[i * stride][value]) / (knots[i + 1] - knots[i]); };
    for (size_t i = 0; i < knots.size(); ++i) {
        // The end knots borrow the nearest inner knot's three neighbours. Knots 0, 1, 3 with
        // values 0, 1, 9 give rises 1 and 4 and bend 1, hence slope 2 at knot 1 and 0 at knot 0.
        const size_t from = std::clamp<size_t>(i, 1, knots.size() - 2) - 1;
        const double bend = (rise(from + 1) - rise(from)) / (knots[from + 2] - knots[from]);
        first[i * stride][slope] = rise(from) + bend * (2 * knots[i] - knots[from] - knots[from + 1]);
    }
}

// Lists the nodes and the midpoints between them, row by row; a 4 by 4 grid gives 7 by 7
// positions.
std::vector<WKSPoint> GridSurface::positions() const {
    std::vector<WKSPoint> result;
    for (size_t j = 0; j + 1 < 2 * rows.size(); ++j)
        for (size_t i = 0; i + 1 < 2 * columns.size(); ++i)
            result.push_back({(columns[i / 2] + columns[(i + 1) / 2]) / 2, (rows[j / 2] + rows[(j + 1) / 2]) / 2});
    return result;
}

Tangent GridSurface::at(const WKSPoint& position) const {
    const Weights across(columns, position.x), down(rows, position.y);
    Tangent result;
    for (size_t j = 0; j < 4; ++j) {
        WKSPoint value{0, 0}, slope{0, 0};
        for (size_t i = 0; i < 4; ++i) {
            // Halving j and i picks the node, and their parity picks value or slope: j = 3, i = 2
            // reads the y slope, at offset 4, of the node in the next row and column.
            const double* const part = &nodes[(down.knot + j / 2) * columns.size() + across.knot + i / 2][j % 2 * 4 + i % 2 * 2];
            value = plus(value, across.parts[i], {part[0], part[1]});
            slope = plus(slope, across.slopes[i], {part[0], part[1]});
        }
        result.point = plus(result.point, down.parts[j], value);
        result.alongX = plus(result.alongX, down.parts[j], slope);
        result.alongY = plus(result.alongY, down.slopes[j], value);
    }
    return result;
}

}
