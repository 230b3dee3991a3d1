// Singular value decomposition of small dense matrices.
#pragma once
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// A dense matrix, as used by Svd.
class TESSARIN_API SvdMatrix {
public:
    SvdMatrix() = default;
    SvdMatrix(int32_t rows, int32_t columns) { Resize(rows, columns); }
    SvdMatrix(const SvdMatrix& other) = default;
    virtual ~SvdMatrix() = default;
    virtual SvdMatrix& operator=(const SvdMatrix& other) = default;

    int32_t GetWidth() const { return width; }
    int32_t GetHeight() const { return height; }
    double& operator()(int32_t row, int32_t column) { return rows[size_t(row)][size_t(column)]; }  // not checked
    const double& operator()(int32_t row, int32_t column) const { return rows[size_t(row)][size_t(column)]; }
    bool operator==(const SvdMatrix& other) const { return width == other.width && height == other.height && rows == other.rows; }

    void Resize(int32_t newHeight, int32_t newWidth);  // if the size changes, all entries become 0
    void Fill(double value);
    void Clear() { rows.clear(), width = height = 0; }
    bool GetRow(int32_t row, std::vector<double>& values) const;  // false for an invalid index; when setting, also for a wrong length
    bool GetCol(int32_t column, std::vector<double>& values) const;
    bool SetRow(int32_t row, const std::vector<double>& values);
    bool SetCol(int32_t column, const std::vector<double>& values);
    SvdMatrix Transpose() const;
    std::vector<double> operator*(const std::vector<double>& x) const;  // empty unless the length of x is the width
    void Display() const;  // to the standard output

private:
    std::vector<std::vector<double>> rows;
    int32_t width = 0, height = 0;
};

// Computes singular value decompositions and pseudoinverses.
class TESSARIN_API Svd {
public:
    Svd() = default;
    Svd(const Svd& other) = default;
    virtual ~Svd() = default;
    Svd& operator=(const Svd& other) = default;

    // a = u * diag(w) * transposed v, with w not negative; sorted: w is in descending order. False if the iteration does not converge.
    bool Decompose(const SvdMatrix& a, SvdMatrix& u, std::vector<double>& w, SvdMatrix& v, bool sorted) const;
    bool PseudoInvert(const SvdMatrix& a, SvdMatrix& result) const;  // singular values below 0.0001 are treated as 0

protected:
    bool svdcmp(SvdMatrix& a, std::vector<double>& w, SvdMatrix& v) const;  // a becomes u; w and v must already have their size

private:
    int32_t iterationLimit = 30;  // for each singular value
};

}
