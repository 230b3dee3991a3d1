#pragma once
#include <array>
#include <vector>
#include "halvex/records.h"

inline namespace tessarin {

inline WKSPoint plus(const WKSPoint& first, double share, const WKSPoint& second) {
    return {first.x + share * second.x, first.y + share * second.y};
}

// Where a place leads to, and how far that moves with x and with y.
struct Tangent {
    WKSPoint place{0, 0}, alongX{0, 0}, alongY{0, 0};
    double area() const { return alongX.x * alongY.y - alongX.y * alongY.x; }
};

// Leads smoothly through values at places that stand in rows and columns.
class GridSurface {
public:
    // False unless the places fill a grid of 4 by 4 or more.
    bool fit(const std::vector<WKSPoint>& places, const std::vector<WKSPoint>& values);
    Tangent at(const WKSPoint& place) const;  // goes on beyond the outer places, ever less, for three quarters of a step
    std::vector<WKSPoint> places() const;      // of the grid, and halfway between them

private:
    using Node = std::array<double, 8>;  // x and y of the value, of its slope along x, and of the slopes of both along y
    static void putSlopes(const std::vector<double>& knots, Node* first, size_t apart, size_t value, size_t slope);

    std::vector<double> columns, rows;  // x and y, ascending
    std::vector<Node> nodes;            // row by row
};

}
