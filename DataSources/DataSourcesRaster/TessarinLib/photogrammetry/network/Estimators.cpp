/*
 * Computes camera geometry from point matches and measures how well single observations fit it.
 * Each estimator pairs computeModel, which returns the number of models it wrote (0 or 1), with
 * computeResiduals, which writes one image distance per observation. The two share the layout of
 * the model array, so they have to change together. Matches belong together by index, so the
 * second list must be at least as long as the first.
 */
#include <algorithm>
#include <cmath>
#include <opencv2/calib3d.hpp>
#include <opencv2/core.hpp>
#include "photogrammetry/network/ModelEstimator.h"
#include "photogrammetry/network/NormalEquations.h"

inline namespace tessarin {

namespace {

// Shifts and scales coordinates to about 1 around 0: otherwise products of pixels would outweigh the constants.
cv::Matx33d normalisation(const std::vector<Obs>& points) {
    double x = 0, y = 0, distance = 0;
    for (const Obs& p : points) x += p.x, y += p.y;
    x /= double(points.size());
    y /= double(points.size());
    for (const Obs& p : points) distance += std::hypot(p.x - x, p.y - y);
    // Makes the mean distance from the centroid sqrt(2): (0, 0) and (200, 0) become about (-1.41,
    // 0) and (1.41, 0). Points that all coincide have distance 0 and keep scale 1.
    const double scale = distance > 0 ? std::sqrt(2.0) * double(points.size()) / distance : 1;
    return {scale, 0, -scale * x, 0, scale, -scale * y, 0, 0, 1};
}

}

bool solveFundamentalLinear(const std::vector<Obs>& first, const std::vector<Obs>& second, double fundamental[9]) {
    const cv::Matx33d a = normalisation(first), b = normalisation(second);
    cv::Mat_<double> design(int(first.size()), 9);
    for (int i = 0; i < design.rows; ++i) {
        const double x1 = a(0, 0) * first[i].x + a(0, 2), y1 = a(1, 1) * first[i].y + a(1, 2);
        const double x2 = b(0, 0) * second[i].x + b(0, 2), y2 = b(1, 1) * second[i].y + b(1, 2);
        // The coefficients of p1t * F * p2 = 0, with F row by row. Exchanging the two images would
        // transpose F.
        const double row[9]{x1 * x2, x1 * y2, x1, y1 * x2, y1 * y2, y1, x2, y2, 1};
        std::copy_n(row, 9, design[i]);
    }
    cv::Mat_<double> solution;
    // Finds the unit vector for which design * solution is smallest; fixing the length rules out
    // the trivial answer of all zeros.
    cv::SVD::solveZ(design, solution);
    // Undoes both normalisations, so that the matrix applies to pixels. The division below then
    // makes its last element 1.
    const cv::Matx33d pixelMatrix = a.t() * cv::Matx33d(solution.ptr<double>()) * b;
    for (int i = 0; i < 9; ++i) fundamental[i] = pixelMatrix.val[i] / pixelMatrix.val[8];
    return true;
}

// A least squares fit of the 3 x 4 matrix, row by row, with the last element fixed at 1. Each
// point gives two equations for the 11 unknowns, so at least six points are needed.
void solveProjectionDLT(const std::vector<Obs>& image, const std::vector<Point3D>& points, double projection[12]) {
    constexpr int unknowns = 11;
    // 66 = 11 * 12 / 2 elements for a triangle with its diagonal, 55 = 11 * 10 / 2 for one without
    // it.
    double matrix[66]{}, right[unknowns]{}, pivots[unknowns], multipliers[55];
    for (size_t i = 0; i < image.size(); ++i) {
        const double x = image[i].x, y = image[i].y;
        const auto& [X, Y, Z] = points[i];
        // From x * (p8 X + p9 Y + p10 Z + 1) = p0 X + p1 Y + p2 Z + p3, with the unknowns gathered
        // on one side; v does the same for y.
        const double u[unknowns]{X, Y, Z, 1, 0, 0, 0, 0, -x * X, -x * Y, -x * Z},
            v[unknowns]{0, 0, 0, 0, X, Y, Z, 1, -y * X, -y * Y, -y * Z};
        addNormalEquation(u, unknowns, x, matrix, right, 1.0);
        addNormalEquation(v, unknowns, y, matrix, right, 1.0);
    }
    factorNormalMatrix(matrix, pivots, multipliers, unknowns, unknowns);
    solveNormalEquation(multipliers, pivots, right, projection, unknowns, unknowns);
    projection[11] = 1.0;
}

// A projection matrix is known only up to a factor, which may be negative, so this tells which
// sign of w means in front of the camera. The rotation has determinant 1, hence an odd number of
// negative diagonal elements means a negative determinant: +, +, - gives -1. Elements that are not
// finite give 1.
double depthSign(const double projection[12]) {
    const double* const p = projection;
    const cv::Matx33d left(p[0], p[1], p[2], p[4], p[5], p[6], p[8], p[9], p[10]);
    if (!std::all_of(p, p + 12, [](double element) { return std::isfinite(element); })) return 1;
    cv::Matx33d upper, rotation;
    cv::RQDecomp3x3(left, upper, rotation);
    return ((upper(0, 0) < 0) + (upper(1, 1) < 0) + (upper(2, 2) < 0)) % 2 ? -1 : 1;
}

namespace {

// The pose from three points; a fourth chooses between the solutions.
bool solveP3P(const std::vector<Obs>& image, const std::vector<Point3D>& points, double imageScale, double focalLength,
              cv::Matx33d& rotation, cv::Vec3d& translation) {
    const auto finite = [](double value) { return std::isfinite(value); };
    std::vector<cv::Point2d> pixels;
    std::vector<cv::Point3d> objects;
    // Reads just the first four matches, the number that SOLVEPNP_P3P takes.
    for (int i = 0; i < 4; ++i) {
        pixels.emplace_back(image[i].x / imageScale, image[i].y / imageScale);
        objects.emplace_back(points[i].x, points[i].y, points[i].z);
        // A scale of 0 or NaN, which a degenerate projection can produce, ends here instead of
        // reaching OpenCV.
        if (!finite(pixels[i].x) || !finite(pixels[i].y)) return false;
    }
    const cv::Matx33d camera(focalLength, 0, 0, 0, focalLength, 0, 0, 0, 1);
    cv::Vec3d rotationVector;
    if (!cv::solvePnP(objects, pixels, camera, cv::noArray(), rotationVector, translation, false, cv::SOLVEPNP_P3P)) return false;
    cv::Rodrigues(rotationVector, rotation);
    return true;
}

// r: the rotation matrix, whose rows begin `stride` numbers apart.
double reprojectionError(const Obs& image, const Point3D& p, const double* r, int stride, double t0, double t1, double t2,
                         double focalLength) {
    // The depth in the camera's frame. The translation is added after the rotation, so it is not
    // the position of the camera.
    const double w = r[2 * stride] * p.x + r[2 * stride + 1] * p.y + r[2 * stride + 2] * p.z + t2;
    const double u = focalLength * (r[0] * p.x + r[1] * p.y + r[2] * p.z + t0) / w;
    const double v = focalLength * (r[stride] * p.x + r[stride + 1] * p.y + r[stride + 2] * p.z + t1) / w;
    return std::sqrt((image.x - u) * (image.x - u) + (image.y - v) * (image.y - v));
}
}

int FundamentalMatrixEstimator::computeModel(const std::vector<Obs>& first, const std::vector<Obs>& second, double* model) {
    return solveFundamentalLinear(first, second, model);
}

void FundamentalMatrixEstimator::computeResiduals(const std::vector<Obs>& first, const std::vector<Obs>& second, const double* f,
                                                  double* residuals) {
    for (size_t i = 0; i < first.size(); ++i) {
        const double x1 = first[i].x, y1 = first[i].y;
        // (a, b, c) is the epipolar line of the first point in the second image; the residual is
        // the second point's distance from it.
        const double a = x1 * f[0] + y1 * f[3] + f[6], b = x1 * f[1] + y1 * f[4] + f[7], c = x1 * f[2] + y1 * f[5] + f[8];
        residuals[i] = std::abs(a * second[i].x + b * second[i].y + c) / std::sqrt(a * a + b * b);
    }
}

int DLTEstimator::computeModel(const std::vector<Obs>& first, const std::vector<Point3D>& second, double* model) {
    solveProjectionDLT(first, second, model);
    return 1;
}

void DLTEstimator::computeResiduals(const std::vector<Obs>& first, const std::vector<Point3D>& second, const double* p, double* residuals) {
    const double sign = depthSign(p);
    for (size_t i = 0; i < first.size(); ++i) {
        const auto& [X, Y, Z] = second[i];
        const double w = p[8] * X + p[9] * Y + p[10] * Z + p[11];
        const double du = first[i].x - (p[0] * X + p[1] * Y + p[2] * Z + p[3]) / w,
                     dv = first[i].y - (p[4] * X + p[5] * Y + p[6] * Z + p[7]) / w;
        // A point behind the camera could still project close to its observation, so it gets a
        // huge residual instead.
        residuals[i] = w * sign < 0 ? 99999.0 : std::sqrt(du * du + dv * dv);
    }
}

int PnPEstimator::computeModel(const std::vector<Obs>& first, const std::vector<Point3D>& second, double* model) {
    double p[12];
    solveProjectionDLT(first, second, p);
    const auto square = [&](int row) {
        return p[4 * row] * p[4 * row] + p[4 * row + 1] * p[4 * row + 1] + p[4 * row + 2] * p[4 * row + 2];
    };
    // With the principal point at 0, the first two rows are f times as long as the third, whatever
    // the matrix's scale: lengths 1, 1.02 and 0.001 give 1000 and 1020, so f = 1010.
    const double f = (std::sqrt(square(0) / square(2)) + std::sqrt(square(1) / square(2))) / 2;
    cv::Matx33d rotation;
    cv::Vec3d translation;
    // Dividing the pixels by f suits a camera with focal length 1. All matches shape f, but only
    // the first four shape the pose.
    if (!solveP3P(first, second, f, 1.0, rotation, translation)) return 0;
    // Layout: f, then the translation, then the rotation row by row, 13 numbers in all.
    model[0] = f;
    std::copy_n(translation.val, 3, model + 1);
    std::copy_n(rotation.val, 9, model + 4);
    return 1;
}

void PnPEstimator::computeResiduals(const std::vector<Obs>& first, const std::vector<Point3D>& second, const double* m, double* residuals) {
    for (size_t i = 0; i < first.size(); ++i) residuals[i] = reprojectionError(first[i], second[i], m + 4, 3, m[1], m[2], m[3], m[0]);
}

int P3PEstimator::computeModel(const std::vector<Obs>& first, const std::vector<Point3D>& second, double* model) {
    cv::Matx33d rotation;
    cv::Vec3d translation;
    if (!solveP3P(first, second, 1.0, focalLength, rotation, translation)) return 0;
    // Layout: a 3 x 4 matrix with the translation as its last column, which is why
    // computeResiduals passes a stride of 4.
    for (int i = 0; i < 3; ++i) {
        std::copy_n(rotation.val + 3 * i, 3, model + 4 * i);
        model[4 * i + 3] = translation[i];
    }
    return 1;
}

void P3PEstimator::computeResiduals(const std::vector<Obs>& first, const std::vector<Point3D>& second, const double* m, double* residuals) {
    for (size_t i = 0; i < first.size(); ++i) residuals[i] = reprojectionError(first[i], second[i], m, 4, m[3], m[7], m[11], focalLength);
}

}
