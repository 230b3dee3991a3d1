// Numerical functions of the radar code. On failure they return NaN, false, null or an empty list; only the constructors of the matrix
// throw. Polynomial coefficients are in ascending order of power.
#pragma once
#include <utility>
#include <vector>
#include "frame/api.h"
#include "platform.h"
#include "sar/foundation/PosVector.h"

inline namespace tessarin {

class FX;

class TESSARIN_API MathUtils {
public:
    class Matrix;
    struct Point { double x, y, z; };

    static int64_t FloorInt64(double x);
    static int64_t CeilInt64(double x);
    static size_t FloorSizeT(double x);
    static size_t CeilSizeT(double x);

    // Clamp a value to lower..upper. If upper < lower: false, and `out` is NaN (double), -1 (int64_t) or 0 (size_t, and FloorAndCrop).
    static bool Crop(double value, double upper, double lower, double& out);
    static bool Crop(int64_t value, int64_t upper, int64_t lower, int64_t& out);
    static bool Crop(size_t value, size_t upper, size_t lower, size_t& out);
    static bool FloorAndCrop(double value, int64_t upper, int64_t lower, int64_t& out);
    static bool FloorAndCrop(double value, size_t upper, size_t lower, size_t& out);

    static double LinearInterpolation(double t, double a, double b) { return (1 - t) * a + t * b; }
    static double Interpolate2D(double dx, double dy, double f00, double f10, double f01, double f11);  // f10 to the right, f01 below
    // Interpolates in a row-major grid between the sample at (column, row) and its right and lower neighbours. `count`: width * height. In
    // the last column, the sample is its own right neighbour.
    static double Interpolate2DGridData(const double* grid, double dx, double dy, size_t count, size_t column, size_t row, size_t width,
                                        size_t height);

    static double InnerProduct(const PosVector* a, const PosVector* b);
    static bool CrossProduct(PosVector* out, const PosVector* a, const PosVector* b);
    static bool NormalizeVector(PosVector* vector);
    static double Distance(const double* a, const double* b);  // of two points with three coordinates

    static double ComputePolynomialValue(const std::vector<double>& coefficients, double x);
    static double PolyValue(const double* coefficients, double x, size_t count);
    static double evaluateExpansion(double x, double x0, const std::vector<double>& coefficients);  // polynomial in x - x0
    static Matrix* CreateVandermondeMatrix(const double* x, size_t count, size_t degree);           // owned by the caller
    static double* PolyFit(const double* y, const Matrix& vandermonde, size_t count, size_t& coefficientCount);  // free with delete[]

    // Fits a polynomial in x - x0 to y - y0 by least squares. Returns the coefficients of `order` powers, the first of which is startPower.
    // If there are fewer points, the last coefficients are 0.
    static std::vector<double> fitPolynomial(double x0, const std::vector<double>& xs, double y0, const std::vector<double>& ys, int order,
                                             int startPower);
    // The inverse x = inverse[0] + inverse[1] (y - y0) + ... of a polynomial in x - x0, fitted to samples from x0 to x0 + range. y0: the
    // polynomial's value at x0. Empty unless `step` is positive. Very short steps are lengthened to limit the number of samples.
    static void invertPolyFit(double x0, const std::vector<double>& coefficients, double& y0, std::vector<double>& inverse, double range,
                              double step);
    // Like invertPolyFit, but by a Taylor series. Empty unless there are at least two coefficients and the second is not 0.
    static void invertTaylorSeries(double x0, const std::vector<double>& coefficients, double& y0, std::vector<double>& inverse);
    // The partial Bell polynomial B(n, k) of x[0], x[1], ...; factorials from 0! to n!.
    static double BellPolynomial(int n, int k, const std::vector<double>& x, const std::vector<double>& factorials);

    // The numbers of columns and rows that divide a rectangle into about n cells, as square as possible.
    static bool FitDimension(int width, int height, int n, int& columns, int& rows);

    // Solve A x = b for the rows `a` of A, by least squares if there are more rows than unknowns. x is NaN on failure. `length`, the size
    // of b, must equal `rows`, and `columns` must equal `unknowns`.
    static bool SolveAXEqB(const double* const* a, const double* b, double* x, size_t rows, size_t length, size_t unknowns);
    static bool SolveAXEqBSVD(const double* const* a, const double* b, double* x, size_t rows, size_t columns, size_t unknowns);
    // Least-squares fit of a weighted sum of the basis functions to the samples. `columns`: the indexes of x and y in each sample.
    static bool ApproximateFX(const std::vector<const FX*>& basis, const double* const* samples, size_t count,
                              std::vector<double>& coefficients, std::pair<size_t, size_t> columns = {0, 1});
};

// A dense matrix, empty or with at least two elements. Elements are addressed by column, then row. The caller owns returned matrices.
class TESSARIN_API MathUtils::Matrix {
public:
    Matrix() = default;
    Matrix(const double* columnPacked, size_t rows, size_t length);
    Matrix(double**& elements, size_t columns, size_t rows, bool adopt);  // adopt: takes ownership of the rows and their array, from new[]
    Matrix(size_t columns, size_t rows, const double* value);  // of all elements; null: 0
    Matrix(const Matrix&) = delete;
    Matrix& operator=(const Matrix&) = delete;
    ~Matrix();

    size_t GetColumnDimension() const { return columns; }
    size_t GetRowDimension() const { return rows; }
    void GetMatrixDimension(size_t& columnCount, size_t& rowCount) const { columnCount = columns, rowCount = rows; }
    const double* const* GetMatrix() const { return elements; }
    const double* const* GetMatrix(size_t& columnCount, size_t& rowCount) const {
        GetMatrixDimension(columnCount, rowCount); return elements;
    }
    double GetMatrixElementAt(size_t column, size_t row) const { return column < columns && row < rows ? elements[row][column] : NAN; }
    bool SetMatrixElement(double value, size_t column, size_t row);
    double* GetColumnPackedCopy(size_t& count) const;
    double** GetCopyOfMatrixArray(size_t& columnCount, size_t& rowCount) const;

    Matrix* GetSubMatrix(size_t lastColumn, size_t firstColumn, size_t lastRow, size_t firstRow) const;  // inclusive; at least two rows
    Matrix* GetSubMatrix(const int64_t* rowIndices, size_t lastColumn, size_t firstColumn, size_t indexCount) const;
    Matrix* Transpose() const;
    // Solves A x = b, where A is this matrix, by least squares if A is not square. Null for a square matrix with a 0 on its diagonal.
    Matrix* Solve(const Matrix& b) const;
    double Determinant() const;  // NaN unless square

private:
    void allocate(size_t columnCount, size_t rowCount);
    void release();

    double** elements = nullptr;  // rows
    size_t columns = 0, rows = 0;
};

}
