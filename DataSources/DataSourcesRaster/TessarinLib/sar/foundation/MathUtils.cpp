/*
 * Implements limiting and rounding, interpolation, vector products, polynomial fitting and
 * inversion, and the solution of linear systems. Least-squares problems take two routes: PolyFit
 * works through the Matrix class, while fitPolynomial, the SolveAXEqB functions and ApproximateFX
 * build an OpenCV matrix and share the local solve, which turns exceptions and NaN into false.
 * Inverting a polynomial either samples it and fits the swapped samples, or computes the series
 * term by term with Bell polynomials. No state is kept between calls.
 */
#include "sar/foundation/MathUtils.h"
#include <algorithm>
#include <opencv2/core.hpp>
#include "sar/foundation/PolynomialSurface.h"

inline namespace tessarin {

namespace {

// The upper limit comes before the lower one, here and in the public functions. Swapped limits are
// not put right but yield failureValue and false.
template <class T> bool crop(T value, T upper, T lower, T& out, T failureValue) {
    out = upper >= lower ? value < lower ? lower : value > upper ? upper : value : failureValue;
    return upper >= lower;
}

// Rounds down first and limits afterwards: 7.9 within 0..5 becomes 7, then 5. NaN is caught
// beforehand because it has no place between the limits.
template <class T> bool floorAndCrop(double value, T upper, T lower, T& out) {
    if (std::isnan(value)) {
        out = 0;
        return false;
    }
    return crop(saturated<T>(std::floor(value)), upper, lower, out, T(0));
}

// x must have room for count values. They are copied before the check for NaN, so after false x
// may hold a partial result, which the callers overwrite or discard.
bool solve(const cv::Mat& a, const cv::Mat& b, int method, double* x, size_t count) {
    cv::Mat solution;
    try {
        if (!cv::solve(a, b, solution, method) || solution.total() != count) return false;
    } catch (const cv::Exception&) {
        return false;
    }
    std::copy_n(solution.ptr<double>(), count, x);
    return std::none_of(x, x + count, [](double value) { return std::isnan(value); });
}

// Callers report mismatched sizes by passing null for a or b, which leads to the NaN fill at the
// end. A null x or fewer than two unknowns return before x is touched.
bool solveRows(const double* const* a, const double* b, double* x, size_t rows, size_t unknowns, int method) {
    if (!x || unknowns < 2) return false;
    // OpenCV counts rows in int, hence the upper bound.
    if (a && b && rows >= unknowns && rows <= INT32_MAX) {
        cv::Mat matrix(int(rows), int(unknowns), CV_64F);
        for (size_t i = 0; i < rows; ++i) std::copy_n(a[i], unknowns, matrix.ptr<double>(int(i)));
        // This matrix is only a view of b, not a copy. The constructor wants a non-const pointer,
        // but cv::solve does not write to its inputs.
        if (solve(matrix, cv::Mat(int(rows), 1, CV_64F, const_cast<double*>(b)), method, x, unknowns)) return true;
    }
    std::fill_n(x, unknowns, NAN);
    return false;
}

}

// Rounding has to come before the conversion, since a plain cast cuts towards zero: -2.5 must give
// -3, not -2.
int64_t MathUtils::FloorInt64(double x) { return saturated<int64_t>(std::floor(x)); }
int64_t MathUtils::CeilInt64(double x) { return saturated<int64_t>(std::ceil(x)); }
size_t MathUtils::FloorSizeT(double x) { return saturated<size_t>(std::floor(x)); }
size_t MathUtils::CeilSizeT(double x) { return saturated<size_t>(std::ceil(x)); }

bool MathUtils::Crop(double value, double upper, double lower, double& out) { return crop<double>(value, upper, lower, out, NAN); }
bool MathUtils::Crop(int64_t value, int64_t upper, int64_t lower, int64_t& out) { return crop<int64_t>(value, upper, lower, out, -1); }
bool MathUtils::Crop(size_t value, size_t upper, size_t lower, size_t& out) { return crop<size_t>(value, upper, lower, out, 0); }
bool MathUtils::FloorAndCrop(double value, int64_t upper, int64_t lower, int64_t& out) { return floorAndCrop(value, upper, lower, out); }
bool MathUtils::FloorAndCrop(double value, size_t upper, size_t lower, size_t& out) { return floorAndCrop(value, upper, lower, out); }

double MathUtils::Interpolate2D(double dx, double dy, double f00, double f10, double f01, double f11) {
    // The last term makes the result exact at the fourth corner. With 1, 3, 5 and 9 at dx = dy =
    // 0.5: 1 + 1 + 2 + 2 * 0.25 = 4.5, the mean of the corners.
    return f00 + (f10 - f00) * dx + (f01 - f00) * dy + (f00 + f11 - f10 - f01) * dx * dy;
}

double MathUtils::Interpolate2DGridData(const double* grid, double dx, double dy, size_t count, size_t column, size_t row, size_t width,
                                        size_t height) {
    // The last row is refused because the row below it is read; the last column is allowed because
    // its right neighbour is replaced by itself.
    if (!grid || width < 2 || height < 2 || count != width * height || column >= width || row + 1 >= height) return NAN;
    const auto right = std::min(column + 1, width - 1);
    const auto upper = grid + row * width, lower = upper + width;
    return Interpolate2D(dx, dy, upper[column], upper[right], lower[column], lower[right]);
}

double MathUtils::InnerProduct(const PosVector* a, const PosVector* b) { return a && b ? a->x * b->x + a->y * b->y + a->z * b->z : NAN; }

bool MathUtils::CrossProduct(PosVector* out, const PosVector* a, const PosVector* b) {
    // The new coordinates are computed in full before they are assigned, so out may point to the
    // same vector as a or b.
    if (!out || !a || !b) return false;
    *out = {a->y * b->z - b->y * a->z, b->x * a->z - a->x * b->z, a->x * b->y - b->x * a->y};
    return out->IsValid();
}

bool MathUtils::NormalizeVector(PosVector* vector) {
    if (!vector) return false;
    const auto length = std::sqrt(InnerProduct(vector, vector));
    // A NaN length fails this comparison too, so such a vector is reset like one that is too short
    // to have a direction.
    const auto usable = length > 1e-16;
    *vector = usable ? PosVector(vector->x / length, vector->y / length, vector->z / length) : PosVector();
    return usable;
}

double MathUtils::Distance(const double* a, const double* b) {
    return a && b ? std::sqrt((a[0] - b[0]) * (a[0] - b[0]) + (a[1] - b[1]) * (a[1] - b[1]) + (a[2] - b[2]) * (a[2] - b[2])) : NAN;
}

double MathUtils::ComputePolynomialValue(const std::vector<double>& coefficients, double x) {
    // NaN is tested here because a constant polynomial never uses x and would return its
    // coefficient.
    return std::isnan(x) ? NAN : PolyValue(coefficients.data(), x, coefficients.size());
}

double MathUtils::PolyValue(const double* coefficients, double x, size_t count) {
    if (!coefficients || count == 0) return NAN;
    auto value = coefficients[count - 1];
    // Horner's scheme, from the highest power down: 1, 2, 3 at x = 2 gives 3, then 3 * 2 + 2 = 8,
    // then 8 * 2 + 1 = 17. With a single coefficient the loop does not run.
    for (auto i = count - 1; i-- > 0;) value = value * x + coefficients[i];
    return value;
}

double MathUtils::evaluateExpansion(double x, double x0, const std::vector<double>& coefficients) {
    // An empty expansion counts as 0 here, whereas PolyValue answers NaN.
    return coefficients.empty() ? 0 : PolyValue(coefficients.data(), x - x0, coefficients.size());
}

MathUtils::Matrix* MathUtils::CreateVandermondeMatrix(const double* x, size_t count, size_t degree) {
    if (!x || count == 0 || std::any_of(x, x + count, [](double value) { return std::isnan(value); })) return nullptr;
    try {
        const double one = 1;
        // Filling with ones completes column 0. Each later column is the previous one times x, so
        // columns must be filled in ascending order: x = 3 gives 1, 3, 9.
        auto matrix = std::make_unique<Matrix>(degree + 1, count, &one);
        for (size_t row = 0; row < count; ++row)
            for (size_t column = 1; column <= degree; ++column)
                matrix->SetMatrixElement(matrix->GetMatrixElementAt(column - 1, row) * x[row], column, row);
        return matrix.release();
    } catch (const std::exception&) {
        return nullptr;
    }
}

double* MathUtils::PolyFit(const double* y, const Matrix& vandermonde, size_t count, size_t& coefficientCount) {
    coefficientCount = 0;
    if (!y || count < 2) return nullptr;
    try {
        // Equal row count and length make y a single column. If the Vandermonde matrix does not
        // have count rows, Solve returns null and so does this method.
        const std::unique_ptr<Matrix> solution(vandermonde.Solve(Matrix(y, count, count)));
        return solution ? solution->GetColumnPackedCopy(coefficientCount) : nullptr;
    } catch (const std::exception&) {
        return nullptr;
    }
}

std::vector<double> MathUtils::fitPolynomial(double x0, const std::vector<double>& xs, double y0, const std::vector<double>& ys, int order,
                                             int startPower) {
    // Surplus values in the longer list are ignored. Limiting the unknowns to the number of points
    // keeps at least as many rows as columns, which the QR method needs.
    const auto count = int(std::min(xs.size(), ys.size())), unknowns = std::min(count, order);
    if (unknowns < 1) return {};
    cv::Mat designMatrix(count, unknowns, CV_64F), rightSide(count, 1, CV_64F);
    for (int i = 0; i < count; ++i) {
        const auto x = xs[i] - x0;
        // With startPower 1 there is no constant column, which forces the curve through (x0, y0).
        auto power = startPower == 0 ? 1 : std::pow(x, startPower);
        for (int j = 0; j < unknowns; ++j, power *= x) designMatrix.at<double>(i, j) = power;
        rightSide.at<double>(i) = ys[i] - y0;
    }
    // Sized by order and filled with 0, so powers dropped for lack of points keep a coefficient of
    // 0.
    std::vector<double> coefficients(order);
    return solve(designMatrix, rightSide, cv::DECOMP_QR, coefficients.data(), unknowns) ? coefficients : std::vector<double>();
}

void MathUtils::invertPolyFit(double x0, const std::vector<double>& coefficients, double& y0, std::vector<double>& inverse, double range,
                              double step) {
    constexpr double maxSamples = 100'000;
    inverse.clear();
    y0 = coefficients.empty() ? NAN : coefficients[0];
    if (coefficients.empty() || !(step > 0) || !std::isfinite(range)) return;
    // For a range of 1e6 and a step of 1, the step becomes 10.
    step = std::max(step, range / maxSamples);
    std::vector<double> dx, dy;
    for (int i = 0; i * step <= range; ++i) {
        dx.push_back(i * step);
        dy.push_back(evaluateExpansion(dx.back(), 0, coefficients) - y0);
    }
    // The roles are swapped: dy is the argument and dx the value. Starting at power 1 maps y0
    // exactly to x0, which is then put in front. For coefficients 5, 2 and x0 = 10, dy = 2 dx
    // gives the inverse 10, 0.5. A constant polynomial has no powers to fit and leaves just x0.
    inverse = fitPolynomial(0, dy, 0, dx, int(coefficients.size()) - 1, 1);
    inverse.insert(inverse.begin(), x0);
}

void MathUtils::invertTaylorSeries(double x0, const std::vector<double>& coefficients, double& y0, std::vector<double>& inverse) {
    inverse.clear();
    y0 = coefficients.empty() ? NAN : coefficients[0];
    const auto n = int(coefficients.size());
    if (n < 2 || coefficients[1] == 0) return;
    std::vector<double> factorials(n + 1, 1);
    for (int i = 2; i <= n; ++i) factorials[i] = i * factorials[i - 1];

    const auto slope = coefficients[1];
    std::vector<double> ratios(n - 1);  // derivatives of f' against f'(x0), each divided by its order
    // Multiplying by the factorial turns a coefficient into a derivative.
    for (int k = 1; k <= n - 2; ++k) ratios[k - 1] = coefficients[k + 1] * factorials[k + 1] / ((k + 1) * slope);
    inverse = {x0, 1 / slope};
    // Lagrange inversion, one derivative of the inverse per pass, divided by m! to become a
    // coefficient. For y - y0 = 2 dx + 3 dx^2 the first ratio is 3 * 2 / (2 * 2) = 1.5, and m = 2
    // gives -2 * 1.5 / 2^2 / 2 = -0.375.
    for (int m = 2; m < n; ++m) {
        double sum = 0, risingFactorial = 1;
        for (int k = 1; k < m; ++k) {
            risingFactorial *= -(m + k - 1);
            sum += risingFactorial * BellPolynomial(m - 1, k, ratios, factorials);
        }
        inverse.push_back(sum / std::pow(slope, m) / factorials[m]);
    }
}

double MathUtils::BellPolynomial(int n, int k, const std::vector<double>& x, const std::vector<double>& factorials) {
    // Outside 0 <= k <= n the polynomial is 0. A factorial table that ends before n! also gives 0,
    // except for B(0, 0) = 1.
    if (n < 0 || k < 0 || k > n || factorials.size() <= size_t(n)) return k == 0 && n == 0 ? 1 : 0;
    // B(m, j) = sum over i of binomial(m - 1, i - 1) x_i B(m - i, j - 1), one j after the other
    std::vector<double> values(n + 1), next(n + 1);
    values[0] = 1;
    // Before pass j, values holds B(m, j - 1) for every m; the swap makes the new row the input of
    // the next pass. For B(3, 2) the terms are x1 x2 and 2 x2 x1, together 3 x1 x2.
    for (int j = 1; j <= k; ++j, values.swap(next))
        for (int m = 0; m <= n; ++m) {
            next[m] = 0;
            // Arguments beyond the end of x count as 0.
            for (int i = 1; i <= m && size_t(i) <= x.size(); ++i)
                next[m] += factorials[m - 1] / (factorials[i - 1] * factorials[m - i]) * x[i - 1] * values[m - i];
        }
    return values[n];
}

bool MathUtils::FitDimension(int width, int height, int n, int& columns, int& rows) {
    columns = rows = 0;
    if (n < 1 || width <= 0 || height <= 0) return false;
    // Square cells need width / columns = height / rows, and with columns * rows = n this gives
    // the rows. Converting n first keeps the product out of int arithmetic.
    const auto exactRows = std::sqrt(double(n) * height / width);
    const auto floorColumns = std::floor(n / exactRows), floorRows = std::floor(exactRows);
    auto minError = std::numeric_limits<double>::infinity();
    // Tries the whole numbers around the exact solution and keeps the squarest cells; on a tie the
    // earlier, smaller pair stays. For 300 x 200 and n = 10, the exact 2.58 rows and 3.87 columns
    // become 2 and 3, because 2 * 300 = 3 * 200.
    for (const auto candidateRows : {std::max(floorRows, 1.0), floorRows + 1})
        for (const auto candidateColumns : {std::max(floorColumns, 1.0), floorColumns + 1})
            if (const auto error = std::abs(candidateRows * width - candidateColumns * height); error < minError) {
                minError = error;
                columns = saturated<int>(candidateColumns);
                rows = saturated<int>(candidateRows);
            }
    return true;
}

bool MathUtils::SolveAXEqB(const double* const* a, const double* b, double* x, size_t rows, size_t length, size_t unknowns) {
    // A wrong length is passed on as a null b, so that x is still filled with NaN.
    return solveRows(a, length == rows ? b : nullptr, x, rows, unknowns, cv::DECOMP_QR);
}

bool MathUtils::SolveAXEqBSVD(const double* const* a, const double* b, double* x, size_t rows, size_t columns, size_t unknowns) {
    return solveRows(columns == unknowns ? a : nullptr, b, x, rows, unknowns, cv::DECOMP_SVD);
}

bool MathUtils::ApproximateFX(const std::vector<const FX*>& basis, const double* const* samples, size_t count,
                              std::vector<double>& coefficients, std::pair<size_t, size_t> columns) {
    coefficients.clear();
    const auto n = int(basis.size());
    if (n < 2 || !samples || count == 0 || std::count(basis.begin(), basis.end(), nullptr)) return false;
    // Sums up the normal equations sample by sample, so their size depends on the number of
    // functions, not of samples. For functions with the values 1 and x and samples (1, 3), (2, 5),
    // the matrix is 2, 3 / 3, 5 and the right side 8, 13, solved by 1 and 2.
    cv::Mat normalMatrix = cv::Mat::zeros(n, n, CV_64F), rightSide = cv::Mat::zeros(n, 1, CV_64F);
    std::vector<double> values(n);
    for (size_t sample = 0; sample < count; ++sample) {
        const auto x = samples[sample][columns.first], y = samples[sample][columns.second];
        for (int i = 0; i < n; ++i) values[i] = basis[i]->Evaluate(x);
        for (int i = 0; i < n; ++i) {
            for (int j = 0; j < n; ++j) normalMatrix.at<double>(i, j) += values[i] * values[j];
            rightSide.at<double>(i) += values[i] * y;
        }
    }
    std::vector<double> solution(n);
    // Cholesky needs a positive definite matrix, so functions that depend on each other over the
    // samples make the fit fail.
    if (!solve(normalMatrix, rightSide, cv::DECOMP_CHOLESKY, solution.data(), n)) return false;
    coefficients = std::move(solution);
    return true;
}

}
