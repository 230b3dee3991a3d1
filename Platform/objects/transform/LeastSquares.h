#pragma once
#include <cstdint>
#include <vector>

inline namespace tessarin {

// Solves an overdetermined system by Householder reflections. `matrix` is row-major; `sides` contains one or more right-hand sides, one
// after the other, and `solutions` receives one for each, in the same order. False if the columns are linearly dependent, or if there are
// more columns than rows.
bool leastSquares(std::vector<double> matrix, int32_t rows, int32_t columns, std::vector<double> sides, std::vector<double>& solutions);

}
