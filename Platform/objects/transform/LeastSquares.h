#pragma once
#include <cstdint>
#include <vector>

inline namespace tessarin {

// Solves an overdetermined system by Householder reflections. `matrix` holds the rows one after the other, `sides` each right side whole,
// one after the other; the answers come in the same order. False when the columns do not stand on their own.
bool leastSquares(std::vector<double> matrix, int32_t rows, int32_t columns, std::vector<double> sides, std::vector<double>& answers);

}
