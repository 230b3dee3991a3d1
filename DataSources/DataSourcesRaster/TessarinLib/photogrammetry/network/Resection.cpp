/*
 * Recovers the pose of one camera from known points and their image observations, and on request
 * its focal length and radial distortion too. computeInitials supplies a robust start and marks
 * the inliers, using a P3P estimator if the focal length is given and otherwise a projection
 * matrix that is refined and taken apart. Both resectCamera variants convert that start to angles,
 * keep only the inliers, run up to five Gauss-Newton steps and write the result to pose. They
 * return the root mean square residual in pixels, or one of two large constants on failure.
 */
#include <algorithm>
#include <cmath>
#include <opencv2/calib3d.hpp>
#include <opencv2/core.hpp>
#include "photogrammetry/network/FreeNetworkBuilder.h"
#include "photogrammetry/network/ModelEstimator.h"
#include "photogrammetry/network/NormalEquations.h"
#include "photogrammetry/network/Projection.h"
#include "photogrammetry/network/Rotation.h"

inline namespace tessarin {

namespace {

// Both take the place of a residual in the result of resectCamera: the first if computeInitials
// refuses the input, the second if a later stage fails.
constexpr double tooFewPoints = 10000.0, failed = 99999.0;
constexpr size_t fewestPoints = 7;

// With w = 0 the distance is infinite or NaN, and neither passes the comparison with a tolerance.
double projectionError(const double p[12], const Obs& obs, const Point3D& q) {
    const double w = p[8] * q.x + p[9] * q.y + p[10] * q.z + p[11];
    const double du = obs.x - (p[0] * q.x + p[1] * q.y + p[2] * q.z + p[3]) / w,
                 dv = obs.y - (p[4] * q.x + p[5] * q.y + p[6] * q.z + p[7]) / w;
    return std::sqrt(du * du + dv * dv);
}

constexpr double inlierTolerance = 4.0;  // pixels

// The sign test is needed because projectionError divides by w and so accepts a point behind the
// camera as readily as one in front.
int countSupport(const double p[12], const std::vector<Obs>& obs, const std::vector<Point3D>& points) {
    const double sign = depthSign(p);
    int count = 0;
    for (size_t i = 0; i < obs.size(); ++i)
        count += sign * (p[8] * points[i].x + p[9] * points[i].y + p[10] * points[i].z + p[11]) >= 0
                 && projectionError(p, obs[i], points[i]) < inlierTolerance;
    return count;
}

// Gauss-Newton on the pixel residuals. A projection matrix has no scale of its own, so p[11] stays
// fixed and eleven unknowns remain.
void refineProjection(double p[12], const std::vector<Obs>& obs, const std::vector<Point3D>& points) {
    cv::Mat_<double> step;
    double size;
    int iteration = 0;
    do {
        cv::Mat_<double> normal = cv::Mat_<double>::zeros(11, 11), right = cv::Mat_<double>::zeros(11, 1);
        for (size_t i = 0; i < obs.size(); ++i) {
            const auto& [X, Y, Z] = points[i];
            const double w = p[8] * X + p[9] * Y + p[10] * Z + p[11], a = X / w, b = Y / w, c = Z / w, d = 1 / w;
            const double u = (p[0] * X + p[1] * Y + p[2] * Z + p[3]) / w, v = (p[4] * X + p[5] * Y + p[6] * Z + p[7]) / w;
            // Derivatives of u and v by p[0] to p[10]. The last three act through the denominator
            // w, hence the factors -u and -v.
            const double rows[2][11]{{a, b, c, d, 0, 0, 0, 0, -u * a, -u * b, -u * c}, {0, 0, 0, 0, a, b, c, d, -v * a, -v * b, -v * c}};
            const double difference[2]{obs[i].x - u, obs[i].y - v};
            for (int k = 0; k < 2; ++k)
                for (int r = 0; r < 11; ++r) {
                    for (int s = 0; s < 11; ++s) normal(r, s) += rows[k][r] * rows[k][s];
                    right(r) += rows[k][r] * difference[k];
                }
        }
        // A singular system ends the refinement, and p keeps the steps added so far.
        if (!cv::solve(normal, right, step, cv::DECOMP_LU)) return;
        size = 0;
        for (int r = 0; r < 11; ++r) {
            p[r] += step(r);
            size += std::abs(step(r));
        }
    } while (++iteration < 11 && size > 0.001);
}

// The pose (as angles) and the lens parameters of one camera during a resection.
struct Camera {
    // A point X maps to m X + t, so t is not the camera centre. m and derivatives follow from
    // angles, and update must be called after each change of these.
    double t[3], angles[3], f, k[3], principalX = 0, principalY = 0;
    double m[9], derivatives[3][9];
    void update() {
        rotationFromAngles(angles[0], angles[1], angles[2], m);
        rotationDerivativeOmega(angles[0], angles[1], angles[2], derivatives[0]);
        rotationDerivativePhi(angles[0], angles[1], angles[2], derivatives[1]);
        rotationDerivativeKappa(angles[0], angles[1], angles[2], derivatives[2]);
    }
};

struct Equation { double difference; double columns[10]; };  // t0 t1 t2 omega phi kappa f k1 k2 k3

void equationsOf(const Camera& c, const Obs& obs, const Point3D& point, Equation& u, Equation& v) {
    const double p[3]{point.x, point.y, point.z};
    const auto row = [&](const double* matrix, int i) {
        return matrix[3 * i] * p[0] + matrix[3 * i + 1] * p[1] + matrix[3 * i + 2] * p[2];
    };
    const double z = row(c.m, 2) + c.t[2], x = (row(c.m, 0) + c.t[0]) / z, y = (row(c.m, 1) + c.t[1]) / z;
    // slope times x is the derivative of radial by x. With k1 = 0.1 alone and s = 0.5, radial is
    // 1.05 and slope 0.2.
    const double s = x * x + y * y, radial = 1 + c.k[0] * s + c.k[1] * s * s + c.k[2] * s * s * s,
                 slope = 2 * c.k[0] + 4 * c.k[1] * s + 6 * c.k[2] * s * s;
    const double xx = c.f * (radial + slope * x * x), xy = c.f * slope * x * y, yy = c.f * (radial + slope * y * y);
    u.difference = obs.x - (c.f * x * radial + c.principalX);
    v.difference = obs.y - (c.f * y * radial + c.principalY);
    // Chain rule from dx and dy, the derivatives of one image coordinate by x and y. t[2] changes
    // both x and y through the division by z, hence the negative sum.
    const auto fill = [&](double* out, double dx, double dy, double coordinate) {
        out[0] = dx / z;
        out[1] = dy / z;
        out[2] = -(dx * x + dy * y) / z;
        for (int a = 0; a < 3; ++a) {
            const double r2 = row(c.derivatives[a], 2);
            out[3 + a] = dx * (row(c.derivatives[a], 0) - x * r2) / z + dy * (row(c.derivatives[a], 1) - y * r2) / z;
        }
        out[6] = coordinate * radial;
        out[7] = c.f * coordinate * s;
        out[8] = c.f * coordinate * s * s;
        out[9] = c.f * coordinate * s * s * s;
    };
    fill(u.columns, xx, xy, x);
    fill(v.columns, xy, yy, y);
}

struct Inliers { std::vector<Obs> obs; std::vector<Point3D> points; };

// Common to both resections: the start from the robust pose, and its inliers. Returns 0, or the value to return on failure.
double startResection(const std::vector<Obs>& obs, const std::vector<Point3D>& points, const std::vector<int>& flags,
                      const double centre[3], const double rotation[9], Camera& camera, Inliers& inliers) {
    // rotation[6] is the sine of phi. The four elements used for the other angles share the factor
    // cos phi, which is divided out.
    const double phi = std::asin(rotation[6]), cosine = std::cos(phi);
    camera.angles[0] = std::atan2(-rotation[7] / cosine, rotation[8] / cosine);
    camera.angles[1] = phi;
    camera.angles[2] = std::atan2(-rotation[3] / cosine, rotation[0] / cosine);
    // t = -R C, the inverse of writeCentre in computeInitials.
    for (int i = 0; i < 3; ++i)
        camera.t[i] = -(rotation[3 * i] * centre[0] + rotation[3 * i + 1] * centre[1] + rotation[3 * i + 2] * centre[2]);
    for (size_t i = 0; i < obs.size(); ++i)
        if (flags[i]) { inliers.obs.push_back(obs[i]); inliers.points.push_back(points[i]); }
    if (inliers.obs.size() < fewestPoints) return failed;  // four of several hundred fit any pose
    constexpr double absurd = 10000000.0;
    // The comparison is negated so that a NaN distance is rejected too.
    for (const Point3D& p : inliers.points)
        if (!(std::hypot(p.x - centre[0], p.y - centre[1], p.z - centre[2]) <= absurd)) return failed;
    camera.update();
    return 0;
}

// One Gauss-Newton step of the first n unknowns; the step is added to the camera.
template <int n, class Extra> void improve(Camera& camera, const Inliers& inliers, double step[n], Extra addExtra) {
    // Packed triangles, with the diagonal for matrix and without it for multipliers: 21 and 15
    // elements for n = 6. In that case only the pose columns of an equation are used and the lens
    // stays as it is.
    double matrix[n * (n + 1) / 2]{}, right[n]{}, pivots[n], multipliers[n * (n - 1) / 2];
    Equation u, v;
    for (size_t i = 0; i < inliers.obs.size(); ++i) {
        equationsOf(camera, inliers.obs[i], inliers.points[i], u, v);
        addNormalEquation(u.columns, n, u.difference, matrix, right, 1.0);
        addNormalEquation(v.columns, n, v.difference, matrix, right, 1.0);
    }
    // Extra equations have to be in the sums before they are factored.
    addExtra(matrix, right);
    factorNormalMatrix(matrix, pivots, multipliers, n, n);
    solveNormalEquation(multipliers, pivots, right, step, n, n);
    for (int i = 0; i < 3; ++i) {
        camera.t[i] += step[i];
        camera.angles[i] += step[3 + i];
    }
    if constexpr (n == 10) {
        camera.f += step[6];
        for (int i = 0; i < 3; ++i) camera.k[i] += step[7 + i];
    }
    camera.update();
}

// Writes translation and rotation vector; returns the root mean square residual.
double finishResection(Camera& camera, const Inliers& inliers, const double startRotation[9], double* pose) {
    ExteriorOrientation orientation;
    double start[9];
    std::copy_n(startRotation, 9, start);
    clampRotation(start);
    setRotationFromMatrix(orientation, start);
    // The residuals below use this clamped matrix, so they belong to the rotation that is written
    // to pose.
    clampRotation(camera.m);
    setRotationFromMatrix(orientation, camera.m);
    double squares = 0;
    Equation u, v;
    for (size_t i = 0; i < inliers.obs.size(); ++i) {
        equationsOf(camera, inliers.obs[i], inliers.points[i], u, v);
        squares += u.difference * u.difference + v.difference * v.difference;
    }
    for (int i = 0; i < 3; ++i) {
        pose[i] = camera.t[i];
        pose[3 + i] = orientation.rotationVector[i];
    }
    // The mean is over single coordinates, two per point: one inlier with differences 3 and 4
    // gives the root of 25 / 2, about 3.54.
    return std::sqrt(squares / (2.0 * double(inliers.obs.size())));
}

// Elements 3 to 5 hold angles here; finishResection replaces them with a rotation vector.
void writeStart(const Camera& camera, double* pose) {
    std::copy_n(camera.t, 3, pose);
    std::copy_n(camera.angles, 3, pose + 3);
}

}

// Solves p = k [R | t] for the pose and changes p and k in place. If an odd number of diagonal
// elements of k is negative, both matrices are negated, which leaves the pose as it is. Flipping
// columns then makes the diagonal positive; the three signs multiply to 1, so a rotation remains a
// rotation. Diagonal signs + + - become - - + and then + + +.
void poseFromProjection(double p[12], double k[9], double rotation[9], double translation[3]) {
    const bool isMirrored = ((k[0] < 0) + (k[4] < 0) + (k[8] < 0)) % 2;
    if (isMirrored) {
        for (int i = 0; i < 9; ++i) k[i] = -k[i];
        for (int i = 0; i < 12; ++i) p[i] = -p[i];
    }
    const double s0 = k[0] < 0 ? -1 : 1, s1 = k[4] < 0 ? -1 : 1, signs[3]{s0, s1, s0 * s1};
    for (int i = 0; i < 9; ++i) k[i] *= signs[i % 3];
    const cv::Matx34d pose = cv::Matx33d(k).inv(cv::DECOMP_LU) * cv::Matx34d(p);
    for (int i = 0; i < 3; ++i) {
        for (int j = 0; j < 3; ++j) rotation[3 * i + j] = pose(i, j);
        translation[i] = pose(i, 3);
    }
}

bool FreeNetworkBuilder::computeInitials(std::vector<Obs>& obs, std::vector<Point3D>& points, double& focalLength, double* centre,
                                         double* rotation, int* inliers) {
    const size_t n = obs.size();
    if (n < fewestPoints) return false;
    double translation[3];
    // The centre is -Rt t, so rotation and translation must both be filled before the call.
    const auto writeCentre = [&] {
        for (int i = 0; i < 3; ++i)
            centre[i] = -(rotation[i] * translation[0] + rotation[3 + i] * translation[1] + rotation[6 + i] * translation[2]);
    };
    double model[12]{1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0};
    // A focal length of zero means that it is unknown and will be estimated below.
    if (focalLength != 0) {
        P3PEstimator estimator(&randomEngine, 4, 12, false);
        estimator.focalLength = focalLength;
        estimator.robustFit(obs, points, model, inliers, 6.0, 0.99, 4000);
        for (int i = 0; i < 3; ++i) {
            std::copy_n(model + 4 * i, 3, rotation + 3 * i);
            translation[i] = model[4 * i + 3];
        }
        writeCentre();
        return true;
    }

    DLTEstimator estimator(&randomEngine, 6, 12, false);
    if (!estimator.robustFit(obs, points, model, inliers, inlierTolerance, 0.99, 4000)) {
        for (int i = 0; i < 9; ++i) rotation[i] = i % 4 == 0;
        std::fill_n(centre, 3, 0.0);
        return true;  // without any inliers
    }
    Inliers matches;
    for (size_t i = 0; i < n; ++i) if (inliers[i]) { matches.obs.push_back(obs[i]); matches.points.push_back(points[i]); }
    const int count = int(matches.obs.size());
    double inlierModel[12], refinedModel[12];
    estimator.computeModel(matches.obs, matches.points, inlierModel);
    // The refit to all inliers needs at least the support of the sampled model, the refined model
    // strictly more: if count is 40, then 40 and 41 points. p points to the array in use, which
    // the refined model overwrites.
    double* const p = countSupport(inlierModel, obs, points) >= count ? inlierModel : model;
    std::copy_n(p, 12, refinedModel);
    refineProjection(refinedModel, matches.obs, matches.points);
    if (countSupport(refinedModel, obs, points) > count) std::copy_n(refinedModel, 12, p);
    for (size_t i = 0; i < n; ++i) inliers[i] = projectionError(p, obs[i], points[i]) < inlierTolerance;

    cv::Matx33d calibration, cameraRotation;
    cv::Vec4d homogeneous;
    cv::decomposeProjectionMatrix(cv::Matx34d(p), calibration, cameraRotation, homogeneous);
    poseFromProjection(p, calibration.val, rotation, translation);
    // Read after poseFromProjection has made the diagonal positive. A diagonal of 2400, 2410 and 2
    // gives (1200 + 1205) / 2 = 1202.5.
    focalLength = (calibration(0, 0) / calibration(2, 2) + calibration(1, 1) / calibration(2, 2)) / 2;
    writeCentre();
    return true;
}

// Everything but the pose and the flags is passed by value, so a focal length estimated for an
// input of zero does not reach the caller.
bool FreeNetworkBuilder::computeInitialsP3P(std::vector<Obs> obs, std::vector<Point3D> points, double focalLength, double* centre,
                                            double* rotation, int* inliers) {
    return computeInitials(obs, points, focalLength, centre, rotation, inliers);
}

bool FreeNetworkBuilder::computeInitialsPnP(std::vector<Obs> obs, std::vector<Point3D> points, double& focalLength, double* centre,
                                            double* rotation, int* inliers) {
    if (obs.size() <= 6) return false;
    // The model holds the focal length, the translation and then the rotation by rows; it starts
    // with 1, zero and the identity.
    double m[13]{1, 0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0, 1};
    PnPEstimator estimator(&randomEngine, 6, 13, false);
    estimator.robustFit(obs, points, m, inliers, 20.0, 0.99, 4000);
    focalLength = m[0];
    std::copy_n(m + 4, 9, rotation);
    for (int i = 0; i < 3; ++i) centre[i] = -(rotation[i] * m[1] + rotation[3 + i] * m[2] + rotation[6 + i] * m[3]);
    return true;
}

double FreeNetworkBuilder::resectCamera(std::vector<Obs>& obs, std::vector<Point3D>& points, double* pose, InteriorOrientation interior) {
    std::vector<int> flags(obs.size());
    double centre[3], rotation[9], f = interior.focalLength;
    if (!computeInitials(obs, points, f, centre, rotation, flags.data())) return tooFewPoints;
    // f is the given focal length, or the estimate if that was zero. It stays fixed with the rest
    // of the lens during the six-parameter steps.
    Camera camera{{}, {}, f, {interior.k1, interior.k2, interior.k3}, interior.principalX, interior.principalY, {}, {}};
    Inliers inliers;
    if (const double failure = startResection(obs, points, flags, centre, rotation, camera, inliers)) return failure;
    writeStart(camera, pose);
    double step[6];
    for (int iteration = 0; iteration < 5; ++iteration) improve<6>(camera, inliers, step, [](double*, double*) {});
    if (std::isnan(f)) return failed;
    return finishResection(camera, inliers, rotation, pose);
}

double FreeNetworkBuilder::resectCamera(std::vector<Obs>& obs, std::vector<Point3D>& points, double* pose, double focalLength) {
    constexpr double unit = 0.001;  // the unit of the iteration is 1000 pixels
    std::vector<int> flags(obs.size());
    double centre[3], rotation[9];
    if (!computeInitials(obs, points, focalLength, centre, rotation, flags.data())) return tooFewPoints;
    const double start = focalLength * unit;
    Camera camera{{}, {}, start, {}, 0, 0, {}, {}};
    Inliers inliers;
    if (const double failure = startResection(obs, points, flags, centre, rotation, camera, inliers)) return failure;
    // The inliers were chosen in pixels, so scaling comes after startResection; 3000 pixels become
    // 3. Translation and distortion act on ratios that do not depend on this unit and need no
    // conversion back.
    for (Obs& o : inliers.obs) o = {float(o.x * unit), float(o.y * unit)};
    writeStart(camera, pose);
    pose[6] = start;
    std::fill_n(pose + 7, 3, 0.0);
    double step[10];
    for (int iteration = 0; iteration < 5; ++iteration) {
        improve<10>(camera, inliers, step, [&](double* matrix, double* right) {  // the lens parameters are held near their initial values
            // One extra equation per lens parameter pulls it back to its start: with start = 3 and
            // a current focal length of 3.2 the first difference is -0.2. This also keeps the
            // system solvable where the points say little about the lens.
            const double difference[4]{start - camera.f, -camera.k[0], -camera.k[1], -camera.k[2]}, weights[4]{0.1, 0.001, 0.001, 0.001};
            for (int i = 0; i < 4; ++i) {
                double row[10]{};
                row[6 + i] = 1;
                addNormalEquation(row, 10, difference[i], matrix, right, weights[i]);
            }
        });
        if (step[6] == 0) break;
    }
    if (std::isnan(camera.f)) return failed;
    // Back to pixels: a residual of 0.0005 becomes 0.5.
    const double residual = finishResection(camera, inliers, rotation, pose) / unit;
    pose[6] = camera.f / unit;
    std::copy_n(camera.k, 3, pose + 7);
    // pose has been filled by now, even if failed is returned.
    return camera.f < 0 || std::abs(camera.f) > 1000000.0 ? failed : residual;
}

}
