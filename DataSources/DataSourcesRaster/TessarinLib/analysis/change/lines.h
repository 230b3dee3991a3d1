// Straight lines through runs of a series.
#pragma once
#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <vector>

inline namespace tessarin {

namespace change {

struct Line {  // through (x0, y0), which is near the data for precision: days since 1899 are large
    double x0 = 0, y0 = 0, slope = 0;
    double at(double x) const { return y0 + slope * (x - x0); }
    double intercept() const { return y0 - slope * x0; }
};

inline Line leastSquares(const double* x, const double* y, size_t count) {
    Line line;
    for (size_t i = 0; i < count; ++i) line.x0 += x[i], line.y0 += y[i];
    line.x0 /= double(count), line.y0 /= double(count);
    double xy = 0, xx = 0;
    for (size_t i = 0; i < count; ++i) {
        const double dx = x[i] - line.x0;
        xy += dx * (y[i] - line.y0);
        xx += dx * dx;
    }
    if (xx > 0) line.slope = xy / xx;
    return line;
}

// The least-squares line through (x[0], anchor). False if all times are the same.
inline bool fitAnchored(const double* x, const double* y, size_t count, double anchor, Line& line) {
    double xy = 0, xx = 0;
    for (size_t i = 0; i < count; ++i) {
        const double dx = x[i] - x[0];
        xy += (y[i] - anchor) * dx;
        xx += dx * dx;
    }
    if (!(xx > 0)) return false;
    line = {x[0], anchor, xy / xx};
    return true;
}

inline double squaredError(const Line& line, const double* x, const double* y, size_t count) {
    double sum = 0;
    for (size_t i = 0; i < count; ++i) {
        const double residual = line.at(x[i]) - y[i];
        sum += residual * residual;
    }
    return sum;
}

inline bool areVertices(const std::vector<int32_t>& vertices, size_t years) {  // indexes in the series, ascending
    return (vertices.empty() || (vertices.front() >= 0 && size_t(vertices.back()) < years)) &&
           std::adjacent_find(vertices.begin(), vertices.end(), [](int32_t a, int32_t b) { return a >= b; }) == vertices.end();
}

}

}
