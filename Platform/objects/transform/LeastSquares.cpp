/*
 * Solves least-squares systems in place: each column in turn is reflected onto the diagonal, the
 * same reflection is applied to the later columns and the right-hand sides, and back substitution
 * then reads the solutions from the triangle that remains.
 */
#include "objects/transform/LeastSquares.h"
#include <algorithm>
#include <cmath>

inline namespace tessarin {

bool leastSquares(std::vector<double> matrix, int32_t rows, int32_t columns, std::vector<double> sides, std::vector<double>& solutions) {
    if (rows < columns || columns < 1) return false;
    const int32_t sideCount = int32_t(sides.size()) / rows;
    const auto at = [&](int32_t row, int32_t column) -> double& { return matrix[size_t(row) * columns + column]; };
    double largest = 0;
    for (int32_t column = 0; column < columns; ++column) {
        double length = 0;
        for (int32_t row = column; row < rows; ++row) length = std::hypot(length, at(row, column));
        largest = std::max(largest, length);
        // The negated comparison also rejects NaN and a zero first column, besides a column that
        // earlier ones nearly explain. The limit is relative to the longest remainder so far, so
        // it suits columns of similar magnitude.
        if (!(length > 1e-11 * largest)) return false;
        // The opposite sign makes the subtraction below add magnitudes instead of cancelling them.
        const double diagonal = at(column, column) > 0 ? -length : length;
        at(column, column) -= diagonal;
        // This is 2 / (v·v) for the reflection vector v. For the column (3, 4), diagonal is -5, v
        // is (8, 4) and scale is 1/40, which turns the column into (-5, 0).
        const double scale = -1 / (diagonal * at(column, column));
        const auto reflect = [&](auto&& element) {
            double sum = 0;
            for (int32_t row = column; row < rows; ++row) sum += at(row, column) * element(row);
            for (int32_t row = column; row < rows; ++row) element(row) -= sum * scale * at(row, column);
        };
        for (int32_t other = column + 1; other < columns; ++other) reflect([&](int32_t row) -> double& { return at(row, other); });
        for (int32_t side = 0; side < sideCount; ++side) reflect([&](int32_t row) -> double& { return sides[size_t(side) * rows + row]; });
        at(column, column) = diagonal;  // the reflected column; the elements below are no longer needed
    }
    solutions.assign(size_t(sideCount) * columns, 0);
    for (int32_t side = 0; side < sideCount; ++side) {
        double* const solution = &solutions[size_t(side) * columns];
        for (int32_t row = columns - 1; row >= 0; --row) {
            double sum = sides[size_t(side) * rows + row];
            for (int32_t column = row + 1; column < columns; ++column) sum -= at(row, column) * solution[column];
            solution[row] = sum / at(row, row);
        }
    }
    return std::all_of(solutions.begin(), solutions.end(), [](double value) { return std::isfinite(value); });
}

}
