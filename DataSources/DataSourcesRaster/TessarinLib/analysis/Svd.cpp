/*
 * Factors a matrix by Householder reflections followed by shifted QR steps, and builds
 * pseudoinverses from the factors. Decompose copies the input into u; svdcmp reduces that copy to
 * bidiagonal form, expands the stored reflections into v and u, and then rotates the entries above
 * the diagonal away. The reflections live in the same matrix that becomes u, so the order of these
 * stages is fixed. Sorting comes last, and PseudoInvert skips it because its sums do not depend on
 * the order.
 */
#include "analysis/Svd.h"
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <numeric>

inline namespace tessarin {

namespace {

double sign(double a, double b) { return b < 0 ? -std::abs(a) : std::abs(a); }

// Rotates two columns by the angle with cosine c and sine s.
void rotate(SvdMatrix& matrix, int32_t first, int32_t second, double c, double s) {
    for (int32_t row = 0; row < matrix.GetHeight(); ++row) {
        double &a = matrix(row, first), &b = matrix(row, second);
        const double x = a, y = b;
        a = x * c + y * s;
        b = y * c - x * s;
    }
}

// The Householder reflection that clears the entries after `first`: stores its vector in the entries, and returns the new first entry.
template <class Entry, class Apply> double reflect(int32_t first, int32_t end, const Entry& entry, const Apply& apply) {
    // Dividing by the sum of the magnitudes keeps the squares from overflowing or underflowing.
    // For the entries 3 and 4, scale is 7, f = 3/7 and g = -5/7; the entries end as 8 and 4, and
    // -5 is returned.
    double scale = 0, squares = 0;
    for (int32_t k = first; k < end; ++k) scale += std::abs(entry(k));
    // Zeros need no reflection: apply is not called, and the accumulate functions recognize the
    // skipped step by this 0.
    if (scale == 0) return 0;
    for (int32_t k = first; k < end; ++k) {
        entry(k) /= scale;
        squares += entry(k) * entry(k);
    }
    // g takes the sign opposite to f, so f - g adds magnitudes and loses no digits. h is minus
    // half the squared length of the vector, which is why adding sum / h times the vector reflects
    // a column or row.
    const double f = entry(first), g = -sign(std::sqrt(squares), f), h = f * g - squares;
    entry(first) = f - g;
    apply(h);
    for (int32_t k = first; k < end; ++k) entry(k) *= scale;
    return scale * g;
}

// a becomes bidiagonal: its diagonal is moved to w, the entries above it to `upper`. The reflections stay in a.
double makeBidiagonal(SvdMatrix& a, std::vector<double>& w, std::vector<double>& upper) {
    const int32_t m = a.GetHeight(), n = a.GetWidth();
    double norm = 0;
    for (int32_t i = 0; i < n; ++i) {
        w[size_t(i)] = i >= m ? 0 : reflect(i, m, [&](int32_t k) -> double& { return a(k, i); }, [&](double h) {
            for (int32_t j = i + 1; j < n; ++j) {
                double sum = 0;
                for (int32_t k = i; k < m; ++k) sum += a(k, i) * a(k, j);
                for (int32_t k = i; k < m; ++k) a(k, j) += sum / h * a(k, i);
            }
        });
        // upper[i] was set by the previous pass. The largest of these sums is the scale against
        // which svdcmp decides what is negligible.
        norm = std::max(norm, std::abs(w[size_t(i)]) + std::abs(upper[size_t(i)]));
        if (i >= m || i + 1 == n) continue;
        upper[size_t(i) + 1] = reflect(i + 1, n, [&](int32_t k) -> double& { return a(i, k); }, [&](double h) {
            for (int32_t j = i + 1; j < m; ++j) {
                double sum = 0;
                for (int32_t k = i + 1; k < n; ++k) sum += a(j, k) * a(i, k);
                for (int32_t k = i + 1; k < n; ++k) a(j, k) += sum / h * a(i, k);
            }
        });
    }
    return norm;
}

void accumulateRight(const SvdMatrix& a, const std::vector<double>& upper, SvdMatrix& v) {
    const int32_t n = a.GetWidth();
    // Going backwards, each reflection has to change only the block of v after row and column i,
    // which is already built.
    for (int32_t i = n - 1; i >= 0; --i) {
        const int32_t next = i + 1;
        if (next < n && upper[size_t(next)] != 0) {
            // Column i of v holds the vector divided by h until it is cleared below. Two divisions
            // avoid a product of two small numbers, which could underflow.
            for (int32_t j = next; j < n; ++j) v(j, i) = a(i, j) / a(i, next) / upper[size_t(next)];
            for (int32_t j = next; j < n; ++j) {
                double sum = 0;
                for (int32_t k = next; k < n; ++k) sum += a(i, k) * v(k, j);
                for (int32_t k = next; k < n; ++k) v(k, j) += sum * v(k, i);
            }
        }
        for (int32_t j = next; j < n; ++j) v(i, j) = v(j, i) = 0;
        v(i, i) = 1;
    }
}

void accumulateLeft(SvdMatrix& a, const std::vector<double>& w) {
    const int32_t m = a.GetHeight(), n = a.GetWidth();
    for (int32_t i = std::min(m, n) - 1; i >= 0; --i) {
        const double g = w[size_t(i)];
        // These entries still held the vectors of the right reflections, so accumulateRight must
        // have run before.
        for (int32_t j = i + 1; j < n; ++j) a(i, j) = 0;
        if (g != 0)
            for (int32_t j = i + 1; j < n; ++j) {
                double sum = 0;
                for (int32_t k = i + 1; k < m; ++k) sum += a(k, i) * a(k, j);
                const double f = sum / a(i, i) / g;
                for (int32_t k = i; k < m; ++k) a(k, j) += f * a(k, i);
            }
        // Continuing with 3 and 4: the stored 8 and 4 with g = -5 become -1.6 and -0.8, and adding
        // 1 to the first gives the unit column -0.6, -0.8.
        for (int32_t j = i; j < m; ++j) a(j, i) = g != 0 ? a(j, i) / g : 0;
        a(i, i) += 1;
    }
}

}

void SvdMatrix::Resize(int32_t newHeight, int32_t newWidth) {
    newHeight = std::max(newHeight, 0), newWidth = std::max(newWidth, 0);
    // An unchanged size keeps the old entries; a caller that needs zeros then has to call Fill.
    if (newHeight == height && newWidth == width) return;
    rows.assign(size_t(newHeight), std::vector<double>(size_t(newWidth)));
    height = newHeight, width = newWidth;
}

void SvdMatrix::Fill(double value) {
    for (auto& row : rows) std::fill(row.begin(), row.end(), value);
}

bool SvdMatrix::GetRow(int32_t row, std::vector<double>& values) const {
    if (row < 0 || row >= height) return false;
    values = rows[size_t(row)];
    return true;
}

bool SvdMatrix::GetCol(int32_t column, std::vector<double>& values) const {
    if (column < 0 || column >= width) return false;
    values.resize(size_t(height));
    for (int32_t row = 0; row < height; ++row) values[size_t(row)] = (*this)(row, column);
    return true;
}

bool SvdMatrix::SetRow(int32_t row, const std::vector<double>& values) {
    if (row < 0 || row >= height || values.size() != size_t(width)) return false;
    rows[size_t(row)] = values;
    return true;
}

bool SvdMatrix::SetCol(int32_t column, const std::vector<double>& values) {
    if (column < 0 || column >= width || values.size() != size_t(height)) return false;
    for (int32_t row = 0; row < height; ++row) (*this)(row, column) = values[size_t(row)];
    return true;
}

SvdMatrix SvdMatrix::Transpose() const {
    SvdMatrix result(width, height);
    for (int32_t row = 0; row < height; ++row)
        for (int32_t column = 0; column < width; ++column) result(column, row) = (*this)(row, column);
    return result;
}

std::vector<double> SvdMatrix::operator*(const std::vector<double>& x) const {
    if (x.size() != size_t(width)) return {};
    std::vector<double> result;
    for (const auto& row : rows) result.push_back(std::inner_product(row.begin(), row.end(), x.begin(), 0.0));
    return result;
}

void SvdMatrix::Display() const {
    std::printf("\nmatrix = \n");
    for (const auto& row : rows) {
        for (const double value : row) std::printf("%12.4f ", value);
        std::printf("\n");
    }
}

bool Svd::svdcmp(SvdMatrix& a, std::vector<double>& w, SvdMatrix& v) const {
    const int32_t n = a.GetWidth();
    std::vector<double> upper(static_cast<size_t>(n));
    const double norm = makeBidiagonal(a, w, upper);
    // A value counts as 0 if adding it to norm changes nothing in double precision: with norm 1,
    // 1e-17 is negligible and 1e-15 is not. NaN compares unequal and so is not negligible.
    const auto isNegligible = [norm](double value) { return std::abs(value) + norm == norm; };
    accumulateRight(a, upper, v);
    accumulateLeft(a, w);

    for (int32_t k = n - 1; k >= 0; --k)
        for (int32_t iteration = 1;; ++iteration) {
            int32_t l = k;  // the block from l to k is independent
            while (l > 0 && !isNegligible(upper[size_t(l)]) && !isNegligible(w[size_t(l) - 1])) --l;
            if (l > 0 && !isNegligible(upper[size_t(l)])) {  // w[l - 1] is negligible: eliminate upper[l]
                // Starting with c = 0 sets upper[l] to 0. The rotations push what it held along
                // row l - 1 until it is negligible or has left the block.
                double c = 0, s = 1;
                for (int32_t i = l; i <= k; ++i) {
                    const double f = s * upper[size_t(i)];
                    upper[size_t(i)] *= c;
                    if (isNegligible(f)) break;
                    const double g = w[size_t(i)], h = std::hypot(f, g);
                    w[size_t(i)] = h;
                    c = g / h;
                    s = -f / h;
                    rotate(a, l - 1, i, c, s);
                }
            }
            const double z = w[size_t(k)];
            if (l == k) {
                // Negating the column of v together with w[k] keeps the product the same. In the
                // example of 3 and 4, w goes from -5 to 5 and v from 1 to -1.
                if (z < 0) {
                    w[size_t(k)] = -z;
                    for (int32_t row = 0; row < n; ++row) v(row, k) = -v(row, k);
                }
                break;
            }
            // Tested after the check for convergence, so a limit of 30 allows 29 QR steps for one
            // value.
            if (iteration >= iterationLimit) {
                std::printf("ERROR in Svd::svdcmp(...): not converged after %d iterations", iterationLimit);
                return false;
            }
            // The scan lowered l below k only past upper[k], w[k - 1] and w[l] that were not
            // negligible, which is what permits dividing by them here.
            double x = w[size_t(l)];
            const double y0 = w[size_t(k) - 1], g0 = upper[size_t(k) - 1], h0 = upper[size_t(k)];
            double f = ((y0 - z) * (y0 + z) + (g0 - h0) * (g0 + h0)) / (2 * h0 * y0), c = 1, s = 1;
            // The shift, from the last two rows and columns.
            f = ((x - z) * (x + z) + h0 * (y0 / (f + sign(std::hypot(f, 1), f)) - h0)) / x;
            for (int32_t j = l; j < k; ++j) {
                const int32_t i = j + 1;
                double g = c * upper[size_t(i)], h = s * upper[size_t(i)], y = w[size_t(i)];
                double length = std::hypot(f, h);
                // In the first pass this writes upper[l], which lies outside the block and is set
                // back to 0 after the loop.
                upper[size_t(j)] = length;
                c = f / length;
                s = h / length;
                f = x * c + g * s;
                g = g * c - x * s;
                h = y * s;
                y *= c;
                rotate(v, j, i, c, s);
                length = std::hypot(f, h);
                w[size_t(j)] = length;
                // With length 0 both f and h are 0 and any rotation fits, so the previous c and s
                // stay in use.
                if (length != 0) c = f / length, s = h / length;
                f = c * g + s * y;
                x = c * y - s * g;
                rotate(a, j, i, c, s);
            }
            upper[size_t(l)] = 0;
            upper[size_t(k)] = f;
            w[size_t(k)] = x;
        }
    return true;
}

bool Svd::Decompose(const SvdMatrix& a, SvdMatrix& u, std::vector<double>& w, SvdMatrix& v, bool sorted) const {
    u = a;
    const int32_t n = u.GetWidth();
    w.resize(size_t(n));
    v.Resize(n, n);
    if (!svdcmp(u, w, v)) return false;
    if (!sorted) return true;
    std::vector<int32_t> order(static_cast<size_t>(n));
    std::iota(order.begin(), order.end(), 0);
    std::stable_sort(order.begin(), order.end(), [&](int32_t i, int32_t j) { return w[size_t(i)] > w[size_t(j)]; });
    // The columns are taken from copies, since moving them in place would overwrite some that are
    // still to be read.
    const SvdMatrix oldU = u, oldV = v;
    const std::vector<double> oldW = w;
    std::vector<double> column;
    for (int32_t i = 0; i < n; ++i) {
        const int32_t source = order[size_t(i)];
        w[size_t(i)] = oldW[size_t(source)];
        if (oldU.GetCol(source, column)) u.SetCol(i, column);
        if (oldV.GetCol(source, column)) v.SetCol(i, column);
    }
    return true;
}

bool Svd::PseudoInvert(const SvdMatrix& a, SvdMatrix& result) const {
    SvdMatrix u, v;
    std::vector<double> w;
    if (!Decompose(a, u, w, v, false)) return false;
    // The limit is absolute, not relative to the largest value: 0.0001 becomes 10000, while
    // 0.00005 becomes 0 instead of 20000.
    for (double& value : w) value = std::abs(value) >= 0.0001 ? 1 / value : 0;
    const int32_t rows = a.GetWidth(), columns = a.GetHeight();
    result.Resize(rows, columns);
    for (int32_t i = 0; i < rows; ++i)
        for (int32_t j = 0; j < columns; ++j) {
            // One entry of v * diag(w) * transposed u, with w already inverted. a is not read
            // after result is resized, so both may be the same matrix.
            double sum = 0;
            for (int32_t k = 0; k < rows; ++k) sum += v(i, k) * w[size_t(k)] * u(j, k);
            result(i, j) = sum;
        }
    return true;
}

}
