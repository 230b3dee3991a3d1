#pragma once
#include <array>
#include <vector>
#include "halvex/records.h"

inline namespace tessarin {

inline WKSPoint plus(const WKSPoint& first, double factor, const WKSPoint& second) {
    return {first.x + factor * second.x, first.y + factor * second.y};
}

// The transformed position of a point, and its derivatives along x and y.
struct Tangent {
    WKSPoint point{0, 0}, alongX{0, 0}, alongY{0, 0};
    double area() const { return alongX.x * alongY.y - alongX.y * alongY.x; }
};

// Interpolates smoothly between values at positions that form rows and columns.
class GridSurface {
public:
    // False unless the positions fill a grid of 4 by 4 or more.
    bool fit(const std::vector<WKSPoint>& positions, const std::vector<WKSPoint>& values);
    Tangent at(const WKSPoint& position) const;  // extrapolates beyond the grid, with a slope that falls to 0 within 3/4 of a step
    std::vector<WKSPoint> positions() const;      // the positions of the grid, and those halfway between them

private:
    using Node = std::array<double, 8>;  // x and y of the value, of its slope along x, of its slope along y, and of its mixed derivative
    static void putSlopes(const std::vector<double>& knots, Node* first, size_t stride, size_t value, size_t slope);

    std::vector<double> columns, rows;  // x and y, ascending
    std::vector<Node> nodes;            // row by row
};

}
