// The null space of the equations that five point pairs give for the essential matrix, from a singular value decomposition.
#include <algorithm>
#include <cmath>
#include <utility>
#include "photogrammetry/network/RelativeOrientation.h"

inline namespace tessarin {

namespace {

constexpr double tiny = 1e-30;  // treated as zero

// A view that does not own its memory. Rotating or swapping columns here is how the decomposition
// keeps its singular vectors in step with the values.
struct Columns {  // of a row-major matrix
    double* values;
    int stride;
    double& operator()(int row, int column) const { return values[row * stride + column]; }
    void rotate(int rows, int a, int b, double c, double s) const {
        for (int i = 0; i < rows; ++i) {
            double &x = (*this)(i, a), &y = (*this)(i, b);
            const double rotated = c * x + s * y;
            y = c * y - s * x;
            x = rotated;
        }
    }
    void swap(int rows, int a, int b) const { for (int i = 0; i < rows; ++i) std::swap((*this)(i, a), (*this)(i, b)); }
};

// Finds c and s that turn (a, b) into (r, 0), where r has the sign of the larger input: (3, 4)
// gives r = 5, c = 0.6, s = 0.8, and (-4, 3) gives r = -5, c = 0.8, s = -0.6. Two values near 0
// give the identity.
void constructGivensRotation(double ab[2], double cs[2]) {
    const double a = ab[0], b = ab[1];
    if (std::abs(a) + std::abs(b) < tiny) { cs[0] = 1; cs[1] = ab[0] = ab[1] = 0; return; }
    const double r = std::copysign(std::sqrt(a * a + b * b), std::abs(a) > std::abs(b) ? a : b);
    cs[0] = a / r;
    cs[1] = b / r;
    ab[0] = r;
    ab[1] = std::abs(a) > std::abs(b) ? cs[1] : std::abs(cs[0]) <= tiny ? 1 : 1 / cs[0];
}

// f becomes the length r. g is passed by value: the caller treats it as eliminated and has to
// replace it itself.
void givens(double& f, double g, double& c, double& s) {
    double ab[2]{f, g}, cs[2];
    constructGivensRotation(ab, cs);
    f = ab[0];
    c = cs[0];
    s = cs[1];
}

// A Householder reflection of count values, stride apart: they become the reflector; returns the first value after the reflection.
double reflect(double* values, int stride, int count) {
    double norm = 0;
    for (int i = 0; i < count; ++i) norm += values[i * stride] * values[i * stride];
    norm = std::sqrt(norm);
    if (std::abs(norm) <= tiny) return 0;
    // Taking the sign of the first value keeps the addition below from cancelling: the first
    // element ends up between 1 and 2, so it can be divided by later. (3, 4) becomes (1.6, 0.8)
    // and the result is -5.
    if (std::abs(values[0]) > tiny) norm = std::copysign(norm, values[0]);
    for (int i = 0; i < count; ++i) values[i * stride] /= norm;
    values[0] += 1;
    return -norm;
}

}

// Decomposes the n x p matrix, which is overwritten. left receives n x n numbers with the singular
// vectors in columns, right p x p with them in rows, sorted by falling singular value. Returns n,
// or -1 if the size is too large or the iteration does not converge.
int singularValueDecomposition(double* matrix, int n, int p, double* left, double* right, double epsilon) {
    constexpr int maxSize = 16;
    if (n + 1 >= maxSize || p >= maxSize) return -1;
    const Columns x{matrix, p}, u{left, n}, v{right, p};
    double s[maxSize]{}, e[maxSize]{}, work[maxSize];

    // Two-sided reflections make the matrix bidiagonal, with s on the diagonal and e above it.
    const int columnSteps = std::min(n - 1, p), rowSteps = std::max(0, std::min(p - 2, n));
    // A 5 x 9 matrix takes 4 column and 5 row steps, so the last round has a row step only.
    for (int l = 0; l < std::max(columnSteps, rowSteps); ++l) {
        const bool column = l < columnSteps;
        if (column) s[l] = reflect(&x(l, l), p, n - l);
        for (int j = l + 1; j < p; ++j) {
            if (column && std::abs(s[l]) > tiny) {
                // The reflector's squared length is twice its first element, so reflecting a
                // column takes one dot product and a division by x(l, l).
                double t = 0;
                for (int i = l; i < n; ++i) t -= x(i, l) * x(i, j);
                t /= x(l, l);
                for (int i = l; i < n; ++i) x(i, j) += t * x(i, l);
            }
            // Row l is copied out after the column reflection has changed it; the row reflection
            // below is built from this copy.
            e[j] = x(l, j);
        }
        if (column) for (int i = l; i < n; ++i) u(i, l) = x(i, l);
        if (l < rowSteps) {
            e[l] = reflect(e + l + 1, 1, p - l - 1);
            if (l + 1 < n && std::abs(e[l]) > tiny) {
                std::fill(work + l + 1, work + n, 0.0);
                for (int j = l + 1; j < p; ++j)
                    for (int i = l + 1; i < n; ++i) work[i] += e[j] * x(i, j);
                for (int j = l + 1; j < p; ++j)
                    for (int i = l + 1; i < n; ++i) x(i, j) -= e[j] / e[l + 1] * work[i];
            }
            for (int i = l + 1; i < p; ++i) v(i, l) = e[i];
        }
    }
    // A wide matrix leaves one element beyond its last row, so it is treated as having one more
    // value, which is 0. For 5 x 9, m is 6 and s[5] = 0.
    int m = std::min(p, n + 1);
    const int values = m;
    if (columnSteps < p) s[columnSteps] = x(columnSteps, columnSteps);
    if (n < m) s[m - 1] = 0;
    if (rowSteps + 1 < m) e[rowSteps] = x(rowSteps, m - 1);
    e[m - 1] = 0;

    // The reflections, multiplied out.
    for (int j = columnSteps; j < n; ++j)
        for (int i = 0; i < n; ++i) u(i, j) = i == j;
    // Going backwards, each reflection only touches columns from l on, as the earlier ones are
    // still reflectors. Column l then becomes the unit vector minus its reflector. Where s[l] is 0
    // there was no reflection, so the column is that of the identity.
    for (int l = columnSteps - 1; l >= 0; --l) {
        if (std::abs(s[l]) > tiny) {
            for (int j = l + 1; j < n; ++j) {
                double t = 0;
                for (int i = l; i < n; ++i) t -= u(i, l) * u(i, j);
                t /= u(l, l);
                for (int i = l; i < n; ++i) u(i, j) += t * u(i, l);
            }
            for (int i = 0; i < n; ++i) u(i, l) = i < l ? 0 : -u(i, l);
            u(l, l) += 1;
        } else for (int i = 0; i < n; ++i) u(i, l) = i == l;
    }
    // The same for the rows, whose reflectors start one element later. Column l may be overwritten
    // only after its reflector has been applied to the columns to its right.
    for (int l = p - 1; l >= 0; --l) {
        if (l < rowSteps && std::abs(e[l]) > tiny)
            for (int j = l + 1; j < p; ++j) {
                double t = 0;
                for (int i = l + 1; i < p; ++i) t -= v(i, l) * v(i, j);
                t /= v(l + 1, l);
                for (int i = l + 1; i < p; ++i) v(i, j) += t * v(i, l);
            }
        for (int i = 0; i < p; ++i) v(i, l) = i == l;
    }

    // Compares with the neighbouring elements, so that the test does not depend on the scale of
    // the matrix. Setting the value to 0 splits the problem in two.
    const auto negligible = [&](double& value, double neighbours) {
        if (std::abs(value) <= tiny) return true;
        if (std::abs(value) > epsilon * neighbours) return false;
        value = 0;
        return true;
    };
    constexpr int sweeps = 60;  // for one value
    int sweepsLeft = sweeps, result = n;
    // The part still to be solved ends at m - 1. Each round either finishes the last value,
    // removes an element next to a 0 or makes one sweep; only sweeps count towards the limit.
    while (m > 0) {
        if (sweepsLeft == 0) { result = -1; break; }
        int l = m - 2;
        while (l >= 0 && !negligible(e[l], std::abs(s[l]) + std::abs(s[l + 1]))) --l;
        if (l == m - 2) {  // a value has converged: make it positive and sort it in
            ++l;
            if (s[l] < 0) {
                // Changing the sign of a value together with its right vector leaves the product
                // the same.
                s[l] = -s[l];
                for (int i = 0; i < p; ++i) v(i, l) = -v(i, l);
            }
            for (; l + 1 < values && s[l] < s[l + 1]; ++l) {
                std::swap(s[l], s[l + 1]);
                // The extra value of a wide matrix has no left vector, hence the separate limits
                // for u and v.
                if (l + 1 < p) v.swap(p, l, l + 1);
                if (l + 1 < n) u.swap(n, l, l + 1);
            }
            sweepsLeft = sweeps;
            --m;
            continue;
        }
        // Looks upwards for a value of 0; ending at l means that there is none.
        int split = m - 1;
        while (split > l
               && !negligible(s[split], (split != m - 1 ? std::abs(e[split]) : 0) + (split != l + 1 ? std::abs(e[split - 1]) : 0)))
            --split;
        double c, sine;
        if (split == m - 1) {  // the last value is 0
            ++l;
            // The element above the 0 is rotated away through the columns to its left. This
            // involves right vectors only, and afterwards the last value stands alone.
            double f = std::exchange(e[m - 2], 0.0);
            for (int k = m - 2; k >= l; --k) {
                givens(s[k], f, c, sine);
                if (k != l) { f = -sine * e[k - 1]; e[k - 1] *= c; }
                v.rotate(p, k, m - 1, c, sine);
            }
        } else if (split > l) {  // an earlier value is 0
            l = split + 1;
            // The element beside the 0 is pushed out to the right by row rotations, which involve
            // left vectors only.
            double f = std::exchange(e[l - 1], 0.0);
            for (int k = l; k < m; ++k) {
                givens(s[k], f, c, sine);
                f = -sine * e[k];
                e[k] *= c;
                if (k < n) u.rotate(n, k, l - 1, c, sine);
            }
        } else {  // a shifted sweep
            ++l;
            // Dividing by the largest element involved keeps the squares below from overflowing.
            const double scale = std::max({std::abs(s[m - 1]), std::abs(s[m - 2]), std::abs(e[m - 2]), std::abs(s[l]), std::abs(e[l])});
            const double sm = s[m - 1] / scale, previous = s[m - 2] / scale, em = e[m - 2] / scale, sl = s[l] / scale, el = e[l] / scale;
            const double b = ((previous + sm) * (previous - sm) + em * em) / 2, cc = (sm * em) * (sm * em);
            const double shift = std::abs(b) <= tiny && std::abs(cc) <= tiny ? 0 : cc / (b + std::copysign(std::sqrt(b * b + cc), b));
            double f = (sl + sm) * (sl - sm) - shift, g = sl * el;
            // The first rotation of each round creates an element below the diagonal. The second
            // removes it but creates one to the right of the upper diagonal, which the next round
            // removes, until it has left the matrix at the end.
            for (int k = l; k < m - 1; ++k) {
                givens(f, g, c, sine);
                if (k != l) e[k - 1] = f;
                f = c * s[k] + sine * e[k];
                e[k] = c * e[k] - sine * s[k];
                g = sine * s[k + 1];
                s[k + 1] *= c;
                v.rotate(p, k, k + 1, c, sine);
                givens(f, g, c, sine);
                s[k] = f;
                f = c * e[k] + sine * s[k + 1];
                s[k + 1] = c * s[k + 1] - sine * e[k];
                g = sine * e[k + 1];
                e[k + 1] *= c;
                if (k + 1 < n) u.rotate(n, k, k + 1, c, sine);
            }
            e[m - 2] = f;
            --sweepsLeft;
        }
    }
    // Returns the values on the diagonal of the input matrix; elements off the two diagonals keep
    // leftovers of the reflections.
    for (int k = 0; k < std::min(n, p); ++k) {
        x(k, k) = s[k];
        if (k + 1 < p) x(k, k + 1) = e[k];
    }
    // Transposes right in place, so that each vector can be read as nine consecutive numbers by
    // the function below.
    for (int i = 0; i < p; ++i)
        for (int j = 0; j < i; ++j) std::swap(v(i, j), v(j, i));
    return result;
}

bool computeFivePointNullSpace(const float a[10], const float b[10], double basis[36]) {
    double matrix[45], left[25], right[81];
    for (int k = 0; k < 5; ++k) {
        const float xa = a[2 * k], ya = a[2 * k + 1], xb = b[2 * k], yb = b[2 * k + 1];
        // The coefficients of bt * E * a = 0, with E row by row and 1 as the third coordinate of
        // both points.
        const double row[9]{xb * xa, xb * ya, xb, yb * xa, yb * ya, yb, xa, ya, 1};
        std::copy_n(row, 9, matrix + 9 * k);
    }
    singularValueDecomposition(matrix, 5, 9, left, right, 1e-6);
    // Five equations leave four of the nine dimensions free: rows 5 to 8, which start at 5 * 9 =
    // 45 and hold 4 * 9 = 36 numbers. Each row is one 3 x 3 matrix.
    std::copy_n(right + 45, 36, basis);  // the right singular vectors without a singular value
    return true;
}

}
