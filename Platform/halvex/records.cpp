/*
 * Implements the arithmetic behind points, envelopes, matrices and length units. Empty points and
 * envelopes are marked by NaN, and an intersection without common area or edge is reset to that
 * form. Matrix inversion works on copies through the two index operators, while unit conversion
 * passes through metres.
 */
#include "halvex/records.h"

inline namespace tessarin {

bool WKSPoint::IsEmpty() const { return std::isnan(x) || std::isnan(y); }
double WKSPoint::Distance(const WKSPoint& other) const { return std::hypot(other.x - x, other.y - y); }
double WKSPoint::Angle() const { return std::atan2(y, x); }

void WKSEnvelope::Put(double left, double bottom, double right, double top) { *this = {left, bottom, right, top}; }
// Negated so that NaN bounds, which fail the comparison, count as empty. A box of zero width or
// height is not empty.
bool WKSEnvelope::IsEmpty() const { return !(xmin <= xmax && ymin <= ymax); }

void WKSEnvelope::Intersect(const WKSEnvelope& other) {
    // Must come first: with NaN, std::max and std::min return one operand or the other depending
    // on their order.
    if (IsEmpty() || other.IsEmpty()) { *this = {}; return; }
    Put(std::max(xmin, other.xmin), std::max(ymin, other.ymin), std::min(xmax, other.xmax), std::min(ymax, other.ymax));
    // The x ranges 0..1 and 2..3 give xmin 2 and xmax 1; such inverted bounds are replaced by NaN.
    if (IsEmpty()) *this = {};
}

Matrix::Matrix(int32_t rows, int32_t columns) : rows(rows), columns(columns), values(size_t(rows) * size_t(columns)) {}
double& Matrix::operator()(int32_t row, int32_t column) { return values[size_t(row) * size_t(columns) + size_t(column)]; }
double Matrix::operator()(int32_t row, int32_t column) const { return values[size_t(row) * size_t(columns) + size_t(column)]; }

// Gauss-Jordan elimination; each pivot is the largest of its column. `terms` holds the largest number that contributed to each element: a
// pivot no larger than the rounding error of that number means a singular matrix, however differently its rows and columns are scaled.
bool Matrix::Inverse(Matrix& inverse) const {
    if (rows != columns) return false;
    Matrix left(*this), right(rows, rows), terms(*this);
    for (int32_t i = 0; i < rows; ++i) right(i, i) = 1;
    for (double& term : terms.values) term = std::fabs(term);

    for (int32_t column = 0; column < rows; ++column) {
        int32_t pivot = column;
        for (int32_t row = column + 1; row < rows; ++row) {
            if (std::fabs(left(row, column)) > std::fabs(left(pivot, column))) pivot = row;
        }
        const double size = std::fabs(left(pivot, column));
        // Negated so that a NaN pivot is refused too. For the rows (1, 2) and (2, 4), the first
        // step leaves 2 - 1 * 2 = 0 in the last element while its term is 2; 0 is not above 2e-15,
        // so the matrix is singular.
        if (!(size > terms(pivot, column) * 1e-15) || !std::isfinite(size)) return false;
        for (int32_t i = 0; i < rows; ++i) {
            std::swap(left(pivot, i), left(column, i));
            std::swap(right(pivot, i), right(column, i));
            std::swap(terms(pivot, i), terms(column, i));
        }
        // Copied, because the loop overwrites the pivot element itself with 1.
        const double scale = left(column, column);
        for (int32_t i = 0; i < rows; ++i) {
            left(column, i) /= scale;
            right(column, i) /= scale;
            terms(column, i) /= size;
        }
        for (int32_t row = 0; row < rows; ++row) {
            const double factor = left(row, column);
            if (row == column || factor == 0) continue;
            for (int32_t i = 0; i < rows; ++i) {
                left(row, i) -= factor * left(column, i);
                right(row, i) -= factor * right(column, i);
                terms(row, i) = std::max(terms(row, i), std::fabs(factor) * terms(column, i));
            }
        }
    }
    // All work was done on copies, so the target may be this matrix itself.
    inverse = right;
    return true;
}

namespace {

double inMeters(norvUnits unit) {  // 0: not a unit of length
    switch (unit) {
    case norvInches: case norvIntInches: return 0.0254;
    case norvPoints: return 0.0254 / 72;
    case norvFeet: case norvIntFeet: return 0.3048;
    case norvYards: case norvIntYards: return 0.9144;
    case norvMiles: case norvIntMiles: return 1609.344;
    case norvNauticalMiles: case norvIntNauticalMiles: return 1852;
    case norvMillimeters: return 0.001;
    case norvCentimeters: return 0.01;
    case norvDecimeters: return 0.1;
    case norvMeters: return 1;
    case norvKilometers: return 1000;
    case norvDecimalDegrees: return 111319.49079327357;
    default: return 0;
    }
}

}

double ConvertUnits(double value, norvUnits from, norvUnits to) {
    const double source = inMeters(from), target = inMeters(to);
    // Equal factors return the value untouched by rounding. One mile in feet is 1 * 1609.344 /
    // 0.3048 = 5280.
    return source == 0 || target == 0 || source == target ? value : value * source / target;
}

}
