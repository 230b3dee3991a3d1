/*
 * Factorises, solves and inverts symmetric matrices in place, using only their upper triangle. The
 * exported functions wrap the caller's array in a view that maps row and column to an index, then
 * run the shared templates on it. Solving and inverting expect the factors that a decomposition
 * left in that array; only pmlibSymInverse8 factorises by itself first. A result of 0 means
 * success, 1 failure.
 */
#include <algorithm>
#include "photogrammetry/network/PmLib.h"

inline namespace tessarin {

// A = Ut D U with U unit upper triangular: one set of loops over the three ways in which the upper triangle is stored.
namespace {

enum class Scaling { Divide, FirstByReciprocal, AllByReciprocal };  // they round differently

template <class Element, class Offset> struct UpperTriangle {
    Element* values;
    Offset offset;  // of a row; column j of row i is at values[offset(i) + j]
    int first, n, width;  // rows below `first` are not part of the matrix; columns from i + width on are treated as 0
    Element& operator()(int i, int j) const { return values[offset(i) + j]; }
    int rowEnd(int i) const { return std::min(i + width, n); }
    // The first row whose band reaches column j: with width 3, column 5 is reached from row 3 on.
    int columnStart(int j) const { return std::max(first, j - width + 1); }
};

struct FullRows { int n; int operator()(int i) const { return i * n; } };
// An entry tells where column 0 of its row would be, not where the diagonal is: a packed triangle
// of size 3 has the table 0, 2, 3, which puts (1, 1) at index 3.
struct TableRows { const int* rows; int operator()(int i) const { return rows[i]; } };

// D lands on the diagonal and U to its right. With 4, 2 in the first row and 3 below, U gets 2 / 4
// = 0.5 and D gets 4 and 3 - 0.5 * 0.5 * 4 = 2. A pivot of exactly 0 ends it with earlier rows
// already overwritten.
template <class Matrix> int16_t factorise(const Matrix& a, Scaling scaling) {
    const int s = a.first;
    if (a(s, s) == 0.0) return 1;
    const double reciprocal = 1 / a(s, s), pivot = a(s, s);
    for (int j = s + 1; j < a.rowEnd(s); ++j) a(s, j) = scaling == Scaling::Divide ? a(s, j) / pivot : a(s, j) * reciprocal;
    for (int i = s + 1; i < a.n; ++i) {
        for (int k = a.columnStart(i); k < i; ++k) a(i, i) -= a(k, i) * a(k, i) * a(k, k);
        const double d = a(i, i);
        if (d == 0.0) return 1;
        for (int j = i + 1; j < a.rowEnd(i); ++j) {
            for (int k = a.columnStart(j); k < i; ++k) a(i, j) -= a(k, k) * a(k, i) * a(k, j);
            a(i, j) = scaling == Scaling::AllByReciprocal ? a(i, j) * (1 / d) : a(i, j) / d;
        }
    }
    return 0;
}

// Solves for Ut, D and U in turn, replacing b by the solution. The ones on the diagonal of U are
// not stored, so only D divides.
template <class Matrix> int16_t solve(const Matrix& a, double* b) {
    for (int i = a.first + 1; i < a.n; ++i)
        for (int k = a.columnStart(i); k < i; ++k) b[i] -= a(k, i) * b[k];
    for (int i = a.first; i < a.n; ++i) {
        if (a(i, i) == 0.0) return 1;
        b[i] /= a(i, i);
    }
    for (int i = a.n - 2; i >= a.first; --i)
        for (int j = i + 1; j < a.rowEnd(i); ++j) b[i] -= a(i, j) * b[j];
    return 0;
}

template <class Matrix> int16_t invert(const Matrix& a) {  // given the factors
    // Going down, rows below r still hold U, while row r left of j already holds V. The inverse
    // fills the band, so rows need storage up to column n, holding 0 beyond the width.
    for (int r = a.first; r < a.n; ++r)  // U becomes its inverse V
        for (int j = r + 1; j < a.n; ++j) {
            double sum = a(r, j);
            for (int m = std::max(r, j - a.width) + 1; m < j; ++m) sum += a(r, m) * a(m, j);
            a(r, j) = -sum;
        }
    for (int i = a.first; i < a.n; ++i) {
        if (a(i, i) == 0.0) return 1;
        a(i, i) = 1 / a(i, i);
    }
    // Sums V * 1/D * Vt. This order reads only elements not yet overwritten, and the last diagonal
    // element is already final.
    for (int r = a.first; r < a.n - 1; ++r)
        for (int c = r; c < a.n; ++c) {
            double sum = c == r ? a(r, r) : a(r, c) * a(c, c);
            for (int m = c + 1; m < a.n; ++m) sum += a(r, m) * a(c, m) * a(m, m);
            a(r, c) = sum;
        }
    return 0;
}

UpperTriangle<double, FullRows> square(double* matrix, int n) { return {matrix, {n}, 0, n, n}; }
UpperTriangle<const double, FullRows> square(const double* matrix, int n) { return {matrix, {n}, 0, n, n}; }

}

int16_t pmlibSymDecompose8(double matrix[64]) { return factorise(square(matrix, 8), Scaling::Divide); }
int16_t pmlibSymSolution8(const double matrix[64], double right[8]) { return solve(square(matrix, 8), right); }
int16_t pmlibSymInverse8(double matrix[64]) {
    return factorise(square(matrix, 8), Scaling::FirstByReciprocal) ? 1 : invert(square(matrix, 8));
}

// A size below 2 counts as a failure and leaves the matrix untouched.
int16_t pmlibSym1DimDecompose(int n, double* matrix) { return n < 2 ? 1 : factorise(square(matrix, n), Scaling::Divide); }
int16_t pmlibSym1DimSolution(int n, const double* matrix, double* right) { return n < 2 ? 1 : solve(square(matrix, n), right); }
int16_t pmlibSym1DimInverseLD(int n, double* matrix) { return n < 2 ? 1 : invert(square(matrix, n)); }

int16_t pmlibResolveWide(double* matrix, const int* rows, int width, int start, int n) {
    return factorise(UpperTriangle<double, TableRows>{matrix, {rows}, start, n, width}, Scaling::AllByReciprocal);
}
int16_t pmlibSolutionWide(const double* matrix, const int* rows, int width, int start, int n, double* right) {
    return solve(UpperTriangle<const double, TableRows>{matrix, {rows}, start, n, width}, right);
}
int16_t pmlibInverldWide(double* matrix, const int* rows, int width, int start, int n) {
    return invert(UpperTriangle<double, TableRows>{matrix, {rows}, start, n, width});
}

}
