// Symmetric normal equations. The matrix is stored as its upper band, row by row; if `width` is n, this is the packed upper triangle.
#pragma once

inline namespace tessarin {

void addNormalEquation(const double* coefficients, int n, double difference, double* matrix, double* right, double weight);
void factorNormalMatrix(const double* matrix, double* pivots, double* multipliers, int n, int width);
void solveNormalEquation(const double* multipliers, const double* pivots, const double* right, double* solution, int n, int width);

}
