/*
 * Small vector and matrix arithmetic on plain arrays, with everything returned by value. Matrices
 * are stored by rows, so a matrix times a vector is three dot products, and the matrix product and
 * the inverse go through the transpose to reach columns.
 */
#pragma once
#include <array>
#include <cmath>

inline namespace tessarin {

using Vector3 = std::array<double, 3>;
using Matrix3 = std::array<Vector3, 3>;  // rows

inline double dot(const Vector3& a, const Vector3& b) { return a[0] * b[0] + a[1] * b[1] + a[2] * b[2]; }
inline Vector3 cross(const Vector3& a, const Vector3& b) {
    return {a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]};
}
inline Vector3 operator+(const Vector3& a, const Vector3& b) { return {a[0] + b[0], a[1] + b[1], a[2] + b[2]}; }
inline Vector3 operator-(const Vector3& a, const Vector3& b) { return {a[0] - b[0], a[1] - b[1], a[2] - b[2]}; }
inline Vector3 operator*(double s, const Vector3& a) { return {s * a[0], s * a[1], s * a[2]}; }
inline double length(const Vector3& a) { return std::sqrt(dot(a, a)); }
// A vector of length 0 gives NaN, because infinity is multiplied by 0.
inline Vector3 unit(const Vector3& a) { return 1 / length(a) * a; }
inline Vector3 operator*(const Matrix3& m, const Vector3& a) { return {dot(m[0], a), dot(m[1], a), dot(m[2], a)}; }
inline Matrix3 transposed(const Matrix3& m) {
    return {{{m[0][0], m[1][0], m[2][0]}, {m[0][1], m[1][1], m[2][1]}, {m[0][2], m[1][2], m[2][2]}}};
}
inline Matrix3 operator*(const Matrix3& a, const Matrix3& b) {
    const Matrix3 columns = transposed(b);
    Matrix3 result;
    // Row i of the product holds the dot products of row i of a with the columns of b.
    for (int i = 0; i < 3; ++i) result[i] = columns * a[i];
    return result;
}
// Does not check for a determinant of 0: the result then contains infinity or NaN.
inline Matrix3 inverse(const Matrix3& m) {
    // Cross products of two rows are perpendicular to both, so once scaled they are the columns of
    // the inverse; hence the transpose below.
    const Vector3 a = cross(m[1], m[2]), b = cross(m[2], m[0]), c = cross(m[0], m[1]);
    const double scale = 1 / dot(m[0], a);
    return transposed({scale * a, scale * b, scale * c});
}

// Rotations of the coordinate axes about the x, y and z axis; angles in radians.
inline Matrix3 turnedAboutX(double angle) {
    return {{{1, 0, 0}, {0, std::cos(angle), std::sin(angle)}, {0, -std::sin(angle), std::cos(angle)}}};
}
inline Matrix3 turnedAboutY(double angle) {
    return {{{std::cos(angle), 0, -std::sin(angle)}, {0, 1, 0}, {std::sin(angle), 0, std::cos(angle)}}};
}
// The axes turn, not the vector: with a quarter turn, (1, 0, 0) gets the coordinates (0, -1, 0).
inline Matrix3 turnedAboutZ(double angle) {
    return {{{std::cos(angle), std::sin(angle), 0}, {-std::sin(angle), std::cos(angle), 0}, {0, 0, 1}}};
}
}
