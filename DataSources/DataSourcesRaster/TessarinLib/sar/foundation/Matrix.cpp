/*
 * Implements a dense matrix as an array of separately allocated rows, and solves linear systems
 * with it. Storage comes from allocate or is adopted from the caller, and release returns it with
 * delete[] in both cases. Constructors throw on bad sizes; the methods that build a new matrix or
 * array catch this and return null. Solve and Determinant copy the elements into a contiguous
 * OpenCV matrix first.
 */
#include <algorithm>
#include <opencv2/core.hpp>
#include <stdexcept>
#include "sar/foundation/MathUtils.h"

inline namespace tessarin {

namespace {

constexpr auto invalidArguments = "ERROR: Invalid input argument(s).";

// Rows are copied one by one because they need not be adjacent in memory. Fewer columns than the
// matrix has may be asked for: Solve passes 1 to take just the first column of b.
cv::Mat toOpenCV(const double* const* elements, size_t columns, size_t rows) {
    cv::Mat matrix(int(rows), int(columns), CV_64F);
    for (size_t row = 0; row < rows; ++row) std::copy_n(elements[row], columns, matrix.ptr<double>(int(row)));
    return matrix;
}

// The diagonal of R in A = QR by Householder reflections; a 0 in it shows columns that depend on each other.
bool hasFullRank(cv::Mat a) {
    // With fewer rows than columns, the columns always depend on each other. The elements of a are
    // overwritten from here on.
    if (a.rows < a.cols) return false;
    for (int k = 0; k < a.cols; ++k) {
        auto column = a.col(k).rowRange(k, a.rows);
        auto norm = cv::norm(column);
        // Written as a negation so that a NaN norm fails as well.
        if (!(norm > 0)) return false;
        // The norm takes the sign of the diagonal element, which is then between 0 and 1 after the
        // division and at least 1 after the addition. The division by it further down therefore
        // cannot be by 0.
        if (a.at<double>(k, k) < 0) norm = -norm;
        column /= norm;
        a.at<double>(k, k) += 1;
        for (int j = k + 1; j < a.cols; ++j) {
            auto laterColumn = a.col(j).rowRange(k, a.rows);
            // Reflects a later column. For the columns (0, 2, 0) and (0, 4, 0), the first becomes
            // (1, 1, 0), scale is -4 and the second becomes (-4, 0, 0). Below its first row
            // nothing is left, so the next norm is 0 and the rank is not full.
            const auto scale = -column.dot(laterColumn) / a.at<double>(k, k);
            laterColumn += scale * column;
        }
    }
    return true;
}

}

void MathUtils::Matrix::allocate(size_t columnCount, size_t rowCount) {
    if (columnCount == 0 || rowCount == 0 || (columnCount == 1 && rowCount == 1)) throw std::invalid_argument(invalidArguments);
    // The parentheses set the row pointers to null, so that release can run even if a later row
    // cannot be allocated.
    elements = new double*[rowCount]();
    rows = rowCount;
    columns = columnCount;
    try {
        for (size_t row = 0; row < rows; ++row) elements[row] = new double[columns]();
    } catch (...) {
        // Needed here because the destructor does not run for an object whose constructor throws.
        release();
        throw;
    }
}

void MathUtils::Matrix::release() {
    for (size_t row = 0; row < rows; ++row) delete[] elements[row];
    delete[] elements;
    elements = nullptr;
    rows = columns = 0;
}

MathUtils::Matrix::Matrix(const double* columnPacked, size_t rowCount, size_t length) {
    if (!columnPacked || rowCount == 0 || length < 2) throw std::invalid_argument(invalidArguments);
    if (length % rowCount != 0) throw std::invalid_argument("ERROR: Array length must be a multiple of number of row (\"aDimension\").");
    allocate(length / rowCount, rowCount);
    // The input runs down the columns: 1, 2, 3, 4, 5, 6 with two rows becomes 1, 3, 5 and 2, 4, 6.
    for (size_t row = 0; row < rows; ++row)
        for (size_t column = 0; column < columns; ++column) elements[row][column] = columnPacked[column * rows + row];
}

MathUtils::Matrix::Matrix(double**& source, size_t columnCount, size_t rowCount, bool adopt) {
    if (!source || columnCount == 0 || rowCount == 0 || (columnCount == 1 && rowCount == 1)) throw std::invalid_argument(invalidArguments);
    if (adopt) {
        // Nulls the caller's pointer, so the array has one owner. The checks come first: if they
        // throw, the caller still owns it.
        elements = std::exchange(source, nullptr);
        columns = columnCount;
        rows = rowCount;
        return;
    }
    allocate(columnCount, rowCount);
    for (size_t row = 0; row < rows; ++row) std::copy_n(source[row], columns, elements[row]);
}

MathUtils::Matrix::Matrix(size_t columnCount, size_t rowCount, const double* value) {
    allocate(columnCount, rowCount);
    if (value)
        for (size_t row = 0; row < rows; ++row) std::fill_n(elements[row], columns, *value);
}

MathUtils::Matrix::~Matrix() { release(); }

bool MathUtils::Matrix::SetMatrixElement(double value, size_t column, size_t row) {
    if (column >= columns || row >= rows) return false;
    elements[row][column] = value;
    return true;
}

double* MathUtils::Matrix::GetColumnPackedCopy(size_t& count) const {
    count = columns * rows;
    const auto copy = new (std::nothrow) double[count];
    if (!copy) count = 0;
    // The reverse of the column-packed constructor: i % rows is the row, i / rows the column. An
    // empty matrix has a count of 0 and never reaches the division.
    for (size_t i = 0; i < count; ++i) copy[i] = elements[i % rows][i / rows];
    return copy;
}

double** MathUtils::Matrix::GetCopyOfMatrixArray(size_t& columnCount, size_t& rowCount) const {
    GetMatrixDimension(columnCount, rowCount);
    if (!elements) return nullptr;
    try {
        auto source = elements;
        Matrix copy(source, columns, rows, false);
        // Takes the array away from the temporary copy. Without rows = 0, its destructor would
        // walk through the rows of a null array. The caller must free each row and then the array.
        copy.rows = 0;
        return std::exchange(copy.elements, nullptr);
    } catch (const std::exception&) {
        return nullptr;
    }
}

MathUtils::Matrix* MathUtils::Matrix::GetSubMatrix(size_t lastColumn, size_t firstColumn, size_t lastRow, size_t firstRow) const {
    // Has to precede the subtraction below, which would wrap around if firstRow were greater.
    if (firstRow >= lastRow || lastRow >= rows) return nullptr;
    std::vector<int64_t> indices(lastRow - firstRow + 1);
    for (size_t i = 0; i < indices.size(); ++i) indices[i] = int64_t(firstRow + i);
    return GetSubMatrix(indices.data(), lastColumn, firstColumn, indices.size());
}

MathUtils::Matrix* MathUtils::Matrix::GetSubMatrix(const int64_t* rowIndices, size_t lastColumn, size_t firstColumn,
                                                   size_t indexCount) const {
    if (!rowIndices || indexCount == 0 || lastColumn < firstColumn || lastColumn >= columns) return nullptr;
    // Indices may repeat and come in any order: 2, 0, 2 gives three rows.
    if (std::any_of(rowIndices, rowIndices + indexCount, [&](int64_t row) { return row < 0 || size_t(row) >= rows; })) return nullptr;
    try {
        // A single element is refused by the constructor, so such a selection ends in null.
        auto result = std::make_unique<Matrix>(lastColumn - firstColumn + 1, indexCount, nullptr);
        for (size_t i = 0; i < indexCount; ++i) std::copy_n(elements[rowIndices[i]] + firstColumn, result->columns, result->elements[i]);
        return result.release();
    } catch (const std::exception&) {
        return nullptr;
    }
}

MathUtils::Matrix* MathUtils::Matrix::Transpose() const {
    try {
        auto result = std::make_unique<Matrix>(rows, columns, nullptr);
        for (size_t row = 0; row < rows; ++row)
            for (size_t column = 0; column < columns; ++column) result->elements[column][row] = elements[row][column];
        return result.release();
    } catch (const std::exception&) {
        return nullptr;
    }
}

MathUtils::Matrix* MathUtils::Matrix::Solve(const Matrix& b) const {
    if (!elements || !b.elements || b.rows != rows) return nullptr;
    try {
        const auto square = rows == columns;
        if (square)
            for (size_t i = 0; i < rows; ++i)
                if (!(std::abs(elements[i][i]) > 1e-12)) return nullptr;
        const auto a = toOpenCV(elements, columns, rows);
        // Passing a cv::Mat by value shares its elements, so without the clone the rank test would
        // destroy the matrix that is solved next.
        if (!square && !hasFullRank(a.clone())) return nullptr;
        cv::Mat solution;
        if (!cv::solve(a, toOpenCV(b.elements, 1, b.rows), solution, square ? cv::DECOMP_LU : cv::DECOMP_QR)) return nullptr;
        // The solution has one column, with one row per column of this matrix.
        return new Matrix(solution.ptr<double>(), solution.rows, solution.total());
    } catch (const std::exception&) {
        return nullptr;
    }
}

double MathUtils::Matrix::Determinant() const {
    // An empty matrix has equal dimensions too, so it is the test of elements that gives NaN for
    // it.
    return elements && rows == columns ? cv::determinant(toOpenCV(elements, columns, rows)) : NAN;
}

}
