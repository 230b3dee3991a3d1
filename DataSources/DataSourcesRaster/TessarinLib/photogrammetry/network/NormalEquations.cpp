/*
 * Adds up weighted observation equations and solves them by a factorization into multipliers and
 * pivots, without square roots. Once factored, a matrix serves any number of right sides. Rows are
 * not exchanged, so the pivots have to stay away from zero, as they do for a positive definite
 * matrix.
 */
#include "photogrammetry/network/NormalEquations.h"
#include <algorithm>
#include <vector>

inline namespace tessarin {

// Adds to what is there and walks the whole triangle, so the sum has to be factored with a width
// of n.
void addNormalEquation(const double* a, int n, double difference, double* matrix, double* right, double weight) {
    for (int i = 0; i < n; ++i) {
        for (int j = i; j < n; ++j) *matrix++ += a[j] * a[i] * weight;
        right[i] += difference * a[i] * weight;
    }
}

void factorNormalMatrix(const double* matrix, double* pivots, double* multipliers, int n, int width) {
    const int size = ((2 * n - width + 1) * width) / 2;
    double stackBuffer[64];  // enough for ten unknowns
    std::vector<double> heapBuffer;
    double* row = stackBuffer;
    if (size > 64) { heapBuffer.resize(size); row = heapBuffer.data(); }
    std::copy_n(matrix, size, row);

    for (int i = 0; i < n; ++i) {
        const int length = std::min(width, n - i);
        pivots[i] = row[0];
        double* below = row + length;
        for (int j = 1; j < length; ++j) {
            const double multiplier = *multipliers++ = row[j] / pivots[i];
            for (int c = j; c < length; ++c) below[c - j] -= row[c] * multiplier;
            below += std::min(width, n - i - j);
        }
        row += length;
    }
}

void solveNormalEquation(const double* multipliers, const double* pivots, const double* right, double* x, int n, int width) {
    std::copy_n(right, n, x);
    const double* m = multipliers;
    for (int i = 0; i < n; ++i)
        for (int j = 1; j < std::min(width, n - i); ++j) x[i + j] -= *m++ * x[i];
    // The forward pass left m behind the last multiplier; from there the rows are read backwards.
    // Row n - 1 has none.
    for (int i = n - 1; i >= 0; --i) {
        x[i] /= pivots[i];
        const int length = std::min(width, n - i) - 1;
        m -= length;
        for (int j = 0; j < length; ++j) x[i] -= m[j] * x[i + 1 + j];
    }
}

}
