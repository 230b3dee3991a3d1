/*
 * Converts rotations between axis-times-angle vectors, matrices and angle triples, and
 * differentiates the matrices by their parameters. Vectors pass through AxisAngle, which splits
 * them into axis and angle, into matrixOf. setRotationFromMatrix goes the other way, then rebuilds
 * the stored matrix from the vector it has just stored, so the two agree. The functions on omega,
 * phi and kappa form a separate group built on Angles, and their results keep double precision.
 */
#include "photogrammetry/network/Rotation.h"
#include <algorithm>
#include <cmath>
#include <opencv2/core.hpp>

inline namespace tessarin {

namespace {

struct AxisAngle {
    double sine, cosine, inverse, axis[3];  // inverse of the angle; 0 without a rotation
    AxisAngle(double x, double y, double z) {
        const double angle = std::sqrt(x * x + y * y + z * z);
        // A zero vector has no axis. With inverse 0 the axis becomes 0, the sine 0 and the cosine
        // 1, so matrixOf yields the identity instead of dividing by zero.
        inverse = angle == 0.0 ? 0.0 : 1.0 / angle;
        sine = std::sin(angle);
        cosine = std::cos(angle);
        axis[0] = x * inverse;  axis[1] = y * inverse;  axis[2] = z * inverse;
    }
};

// Rodrigues' formula: cosine times the identity, plus (1 - cosine) times the axis' outer product,
// plus sine times its cross-product matrix. The result turns column vectors: (0, 0, pi/2) gives
// the rows 0 -1 0, 1 0 0 and 0 0 1.
void matrixOf(const AxisAngle& r, double matrix[9]) {
    const double *const k = r.axis, c = r.cosine, s = r.sine, c1 = 1 - c;
    const double exact[9]{k[0] * k[0] * c1 + c,        k[0] * k[1] * c1 - s * k[2], k[0] * k[2] * c1 + s * k[1],
                          k[0] * k[1] * c1 + s * k[2], k[1] * k[1] * c1 + c,        k[1] * k[2] * c1 - s * k[0],
                          k[0] * k[2] * c1 - s * k[1], k[1] * k[2] * c1 + s * k[0], k[2] * k[2] * c1 + c};
    for (int i = 0; i < 9; ++i) matrix[i] = float(exact[i]);
}

struct Angles {
    // The angle functions unpack these by position with structured bindings, so reordering the
    // fields would swap sines and cosines there without a compile error.
    double so, co, sp, cp, sk, ck;
    Angles(double omega, double phi, double kappa)
        : so(std::sin(omega)), co(std::cos(omega)), sp(std::sin(phi)), cp(std::cos(phi)), sk(std::sin(kappa)), ck(std::cos(kappa)) {}
};

void write(double matrix[9], std::initializer_list<double> values) { std::copy(values.begin(), values.end(), matrix); }

}

void updateRotationMatrix(ExteriorOrientation& orientation, const float v[3]) { setRotationFromVector(orientation, v[0], v[1], v[2]); }

void setRotationFromVector(ExteriorOrientation& orientation, double x, double y, double z) { matrixOf({x, y, z}, orientation.rotation); }

// The increment is added to the vector's components, not chained as a second rotation. The sum is
// formed in double, so a step too small for a float still counts in the angle.
void rotationMatrixWithIncrement(const float v[3], const double increment[3], double matrix[9]) {
    matrixOf({v[0] + increment[0], v[1] + increment[1], v[2] + increment[2]}, matrix);
}

// Writes three row-major matrices one after another, the i-th being the derivative by v[i]. It
// applies the product rule to the formula in matrixOf, using that the angle changes by k[i] and
// the axis by (unit - k[i] * k) / angle.
void rotationMatrixDerivatives(const float v[3], double derivatives[27]) {
    const AxisAngle r(v[0], v[1], v[2]);
    const double* const k = r.axis;
    const double cross[9]{0, -k[2], k[1], k[2], 0, -k[0], -k[1], k[0], 0};
    for (int i = 0; i < 3; ++i) {
        const double c1 = 1 - r.cosine;
        const double a0 = -r.sine * k[i], a1 = (r.sine - 2 * c1 * r.inverse) * k[i], a2 = c1 * r.inverse;
        const double a3 = (r.cosine - r.sine * r.inverse) * k[i], a4 = r.sine * r.inverse;
        double unit[3]{};
        unit[i] = 1;
        const double unitCross[9]{0, -unit[2], unit[1], unit[2], 0, -unit[0], -unit[1], unit[0], 0};
        for (int row = 0; row < 3; ++row)
            for (int column = 0; column < 3; ++column)
                derivatives[9 * i + 3 * row + column] = a0 * (row == column) + a1 * k[row] * k[column]
                                                        + a2 * (unit[row] * k[column] + k[row] * unit[column])
                                                        + a3 * cross[3 * row + column] + a4 * unitCross[3 * row + column];
    }
}

void clampRotation(double matrix[9]) {
    for (int i = 0; i < 9; ++i) matrix[i] = std::clamp(matrix[i], -1.0, 1.0);
}

bool setRotationFromMatrix(ExteriorOrientation& orientation, const double r[9]) {
    if (std::any_of(r, r + 9, [](double element) { return element > 1.0 || element < -1.0; })) return false;
    // The differences of mirrored elements are the axis times twice the sine of the angle. For a
    // quarter turn about z, az = 1 - (-1) = 2, the sine is 1, the cosine 0, and scale = pi/4 makes
    // the vector's z pi/2.
    const double ax = r[7] - r[5], ay = r[2] - r[6], az = r[3] - r[1];
    const double sine = std::sqrt((ax * ax + ay * ay + az * az) * 0.25), cosine = std::clamp((r[0] + r[4] + r[8] - 1) * 0.5, -1.0, 1.0);
    const double angle = std::acos(cosine);
    double vector[3]{};
    // Near 0 and 180 degrees the sine is too small to divide by. With a positive cosine the vector
    // then stays zero, so tiny rotations become the identity.
    if (sine >= 1e-5) {
        const double scale = angle / (2 * sine);
        vector[0] = ax * scale;  vector[1] = ay * scale;  vector[2] = az * scale;
    } else if (cosine <= 0) {  // rotation by 180 degrees: the diagonal gives the axis, the other elements its signs
        double b[3];
        for (int i = 0; i < 3; ++i) b[i] = std::sqrt(std::max(0.0, (r[4 * i] + 1) * 0.5));
        if (r[1] < 0) b[1] = -b[1];
        if (r[2] < 0) b[2] = -b[2];
        // If the axis has hardly any x, r[1] and r[2] are near zero and their signs mean nothing,
        // so r[5], twice the product of y and z, decides. For the axis (0, 0.707, -0.707), r[5] is
        // -1 while b[1] * b[2] is 0.5, so b[2] is negated.
        if (std::abs(b[1]) > std::abs(b[0]) && std::abs(b[2]) > std::abs(b[0]) && (r[5] > 0) != (b[1] * b[2] > 0)) b[2] = -b[2];
        const double scale = angle / std::sqrt(b[0] * b[0] + b[1] * b[1] + b[2] * b[2]);
        for (int i = 0; i < 3; ++i) vector[i] = b[i] * scale;
    }
    for (int i = 0; i < 3; ++i) orientation.rotationVector[i] = float(vector[i]);
    updateRotationMatrix(orientation, orientation.rotationVector);
    return true;
}

void rotationFromCovariance(const double covariance[9], double matrix[9]) {
    cv::Matx31d values;
    cv::Matx33d u, vt;
    cv::SVD::compute(cv::Matx33d(covariance), values, u, vt);
    // With the covariance split into u, the singular values and vt, this product turns the first
    // set of points onto the second.
    cv::Matx33d r = vt.t() * u.t();
    if (cv::determinant(r) < 0) {  // a reflection: reverse the weakest direction
        // Singular values come in descending order, so the last row of vt belongs to the smallest,
        // where reversing costs the least fit.
        for (int i = 0; i < 3; ++i) vt(2, i) = -vt(2, i);
        r = vt.t() * u.t();
    }
    std::copy_n(r.val, 9, matrix);
}

// Angles are in radians. The matrix is the product K * P * O of the axis rotations by kappa, phi
// and omega, so omega acts first on a column vector. The three derivative functions must follow
// any change of this order or of a sign.
void rotationFromAngles(double omega, double phi, double kappa, double matrix[9]) {
    const auto [so, co, sp, cp, sk, ck] = Angles(omega, phi, kappa);
    write(matrix, {cp * ck, so * sp * ck + co * sk, so * sk - co * sp * ck, -cp * sk, co * ck - so * sp * sk, co * sp * sk + so * ck, sp,
                   -so * cp, co * cp});
}

// Omega mixes only the last two columns: the second column here is the negated third column of
// rotationFromAngles, and the third is its second.
void rotationDerivativeOmega(double omega, double phi, double kappa, double matrix[9]) {
    const auto [so, co, sp, cp, sk, ck] = Angles(omega, phi, kappa);
    write(matrix,
          {0, co * sp * ck - so * sk, co * sk + so * sp * ck, 0, -so * ck - co * sp * sk, co * ck - so * sp * sk, 0, -co * cp, -so * cp});
}

void rotationDerivativePhi(double omega, double phi, double kappa, double matrix[9]) {
    const auto [so, co, sp, cp, sk, ck] = Angles(omega, phi, kappa);
    write(matrix, {-sp * ck, so * cp * ck, -co * cp * ck, sp * sk, -so * cp * sk, co * cp * sk, cp, so * sp, -co * sp});
}

// Kappa mixes only the first two rows: the first row here is the second row of rotationFromAngles,
// and the second is its negated first. The last row does not depend on kappa.
void rotationDerivativeKappa(double omega, double phi, double kappa, double matrix[9]) {
    const auto [so, co, sp, cp, sk, ck] = Angles(omega, phi, kappa);
    write(matrix,
          {-cp * sk, co * ck - so * sp * sk, so * ck + co * sp * sk, -cp * ck, -co * sk - so * sp * ck, co * sp * ck - so * sk, 0, 0, 0});
}

}
