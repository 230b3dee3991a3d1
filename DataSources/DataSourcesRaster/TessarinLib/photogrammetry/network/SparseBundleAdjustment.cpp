/*
 * Refines the centres, rotations, focal lengths and radial distortion of a network's images
 * together with the object points, so that the points project close to their observations.
 * runSparseBundleAdjustment merges repeated observations, scales the data and hands it to
 * SparseAdjustment, whose adjust method repeats linearise, solve and a cost test until the
 * residuals settle. Trial steps are made on copies, so a rejected one leaves the current state
 * untouched. Rotations are estimated as turns relative to reference matrices that stay fixed
 * during the run, and are multiplied into the images at the end.
 */
#include <algorithm>
#include <cfloat>
#include <cmath>
#include <opencv2/core.hpp>
#include "photogrammetry/network/FreeNetworkBuilder.h"
#include "photogrammetry/network/Projection.h"
#include "photogrammetry/network/Rotation.h"

inline namespace tessarin {

namespace {

constexpr double unit = 0.001;  // focal lengths and observations are adjusted in units of 1000 pixels
// Serves twice: as the size in pixels below which relativeChange ignores a residual, and as the
// relative change that counts as converged.
constexpr double epsilon = 0.0004;

struct SeenPair { int point, slot, observation; };  // of a repeated pair, the last observation is used

// The unknowns of one image. linearise and solve address them by position: 0 to 2 are the centre,
// 3 to 5 the turn relative to the reference matrix (axis times angle, in radians), 6 the focal
// length, 7 and 8 the distortion. Whoever adds or moves a member must change those indices too.
struct CameraParameters { double centre[3], rotation[3], focalLength, k1, k2; };
constexpr int cameraSize = 9;
// solve adds its step through a plain double pointer, which needs nine doubles without padding.
static_assert(sizeof(CameraParameters) == cameraSize * sizeof(double));

void multiply(const double a[9], const double b[9], double out[9]) {
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 3; ++j) out[3 * i + j] = a[3 * i] * b[j] + a[3 * i + 1] * b[3 + j] + a[3 * i + 2] * b[6 + j];
}

// Rodrigues' formula: the turn is I + sin(angle) K + (1 - cos(angle)) K K, with K the cross
// product matrix of the unit axis. It is multiplied from the left, so the axis is given in camera
// coordinates. out must not overlap r, which is still being read while out is written.
void applyRotationIncrement(const double r[9], const double rotation[3], double out[9]) {
    const double angle = std::sqrt(rotation[0] * rotation[0] + rotation[1] * rotation[1] + rotation[2] * rotation[2]);
    // Avoids dividing by an angle of zero. The comparison is strict because linearise adds exactly
    // 1e-6 to one component: with a larger limit, the rotation derivatives at a zero turn would
    // vanish.
    if (angle < 1e-6) { std::copy_n(r, 9, out); return; }
    const double u[3]{rotation[0] / angle, rotation[1] / angle, rotation[2] / angle}, s = std::sin(angle), c1 = 1 - std::cos(angle);
    const double cross[9]{0, -u[2], u[1], u[2], 0, -u[0], -u[1], u[0], 0};
    double square[9], increment[9];
    multiply(cross, cross, square);
    // Entries 0, 4 and 8 form the diagonal, where the identity matrix adds 1.
    for (int i = 0; i < 9; ++i) increment[i] = (i % 4 == 0) + s * cross[i] + c1 * square[i];
    multiply(increment, r, out);
}

// Extra cost terms that pull focal lengths towards expected values and distortion towards zero.
// focalLengths has one entry per camera slot, in pixels, but the weights act on adjustment units:
// being 10 pixels off is a difference of 0.01 and costs 0.0001 times focalWeight.
struct Priors {
    bool focal, distortion;
    std::vector<double> focalLengths;
    double focalWeight, distortionWeight;
};

// Levenberg-Marquardt over cameras and points; each step solves the cameras first (the points are eliminated block by block).
class SparseAdjustment {
public:
    // Pairs, reference matrices and priors are kept by reference, so the caller's objects must
    // outlive this one. The pairs must be sorted by point and free of repeats, and the
    // observations hold x and y for each pair in the same order.
    SparseAdjustment(const std::vector<SeenPair>& pairs, const std::vector<double>& reference, const Priors& priors,
                     std::vector<double> observations)
        : pairs(pairs), reference(reference), priors(priors), observations(std::move(observations)) {}

    // To be filled before adjust, with cameras in slot order and points indexed by the point
    // numbers of the pairs. Afterwards both hold the last accepted state.
    std::vector<CameraParameters> cameras;
    std::vector<Point3D> points;

    std::vector<double> adjust() {  // the final residuals in pixels
        std::vector<double> residuals = residualsOf(cameras, points), previousResiduals = residuals;
        double cost = costOf(residuals, cameras), mu = 0;
        for (int count = 0; count < 200; ++count) {
            linearise(residuals);
            if (count == 0) {
                // Starting from the smallest normal number keeps mu above zero even if the
                // diagonals are all zero; a mu of zero could not be raised by multiplying.
                double largest = DBL_MIN;
                for (size_t j = 0; j < cameras.size(); ++j)
                    for (int k = 0; k < cameraSize; ++k) largest = std::max(largest, u[j * 81 + 10 * k]);
                for (size_t i = 0; i < points.size(); ++i) for (int k = 0; k < 3; ++k) largest = std::max(largest, v[i * 9 + 4 * k]);
                mu = 0.001 * largest;
            }
            // Grows the damping ever faster while trials fail: mu is multiplied by 2, then 4, then
            // 8. Each accepted step starts again at 2.
            int64_t factor = 2;
            for (;;) {
                std::vector<CameraParameters> trialCameras = cameras;
                std::vector<Point3D> trialPoints = points;
                double predictedDecrease = 0;
                if (solve(mu, trialCameras, trialPoints, predictedDecrease)) {
                    std::vector<double> trialResiduals = residualsOf(trialCameras, trialPoints);
                    const double trialCost = costOf(trialResiduals, trialCameras), decrease = cost - trialCost;
                    if (decrease > 0 && predictedDecrease > 0) {
                        // The gain is 1 if the cost fell exactly as the linear model predicted,
                        // and mu then shrinks to a third. If half the prediction was reached, the
                        // gain is 0 and mu stays; at a quarter it is -0.5 and mu grows by 1.125.
                        const double gain = 2 * decrease / predictedDecrease - 1;
                        mu *= std::max(1 - gain * gain * gain, 1.0 / 3);
                        // Has to be evaluated before the trial residuals are moved away below. The
                        // sixth accepted step is the first that may end the loop.
                        const bool converged = count > 4 && relativeChange(previousResiduals, trialResiduals) < epsilon;
                        cost = trialCost;
                        cameras = std::move(trialCameras);
                        points = std::move(trialPoints);
                        residuals = previousResiduals = std::move(trialResiduals);
                        if (converged) return inPixels(std::move(residuals));
                        break;
                    }
                }
                mu *= double(factor);
                factor *= 2;
                // Reached after 30 failed trials in a row, when the factor is 2 to the power of
                // 31; this is why it has 64 bits. The residuals still belong to the last accepted
                // state.
                if (factor > INT32_MAX) return inPixels(std::move(residuals));
            }
        }
        return inPixels(std::move(residuals));
    }

private:
    static std::vector<double> inPixels(std::vector<double> values) {
        for (double& value : values) value /= unit;
        return values;
    }

    // The largest relative change of a single residual component; 0.5 to 0.4999 pixels gives
    // 0.0002. Components that are tiny both before and after are skipped, as their ratio would be
    // mostly noise. If all are skipped, the negative start value is returned and counts as
    // converged. An old value of zero gives infinity, so the loop goes on.
    static double relativeChange(const std::vector<double>& oldValues, const std::vector<double>& newValues) {
        double largest = -999999.0;
        for (size_t k = 0; k < newValues.size(); ++k)
            if (std::abs(newValues[k]) / unit >= epsilon || std::abs(oldValues[k]) / unit >= epsilon)
                largest = std::max(largest, std::abs((oldValues[k] - newValues[k]) / oldValues[k]));
        return largest;
    }

    struct Normalised { double x, y, z, r2, radial; };
    // Transforms a point into the camera system and divides by its depth z. The distortion is
    // returned as a factor instead of being applied, because linearise needs the undistorted x and
    // y as well.
    static Normalised normalise(const double r[9], const CameraParameters& c, const Point3D& p) {
        const double d[3]{p.x - c.centre[0], p.y - c.centre[1], p.z - c.centre[2]};
        const double z = r[6] * d[0] + r[7] * d[1] + r[8] * d[2], x = (r[0] * d[0] + r[1] * d[1] + r[2] * d[2]) / z,
                     y = (r[3] * d[0] + r[4] * d[1] + r[5] * d[2]) / z;
        const double r2 = x * x + y * y;
        return {x, y, z, r2, 1 + c.k1 * r2 + c.k2 * r2 * r2};
    }

    // Observed minus projected, x then y for each pair, in units of 1000 pixels. The state is
    // passed in so that the same code evaluates trial steps.
    std::vector<double> residualsOf(const std::vector<CameraParameters>& trialCameras, const std::vector<Point3D>& trialPoints) const {
        std::vector<double> rotations(9 * trialCameras.size()), residuals(2 * pairs.size());
        for (size_t j = 0; j < trialCameras.size(); ++j)
            applyRotationIncrement(reference.data() + 9 * j, trialCameras[j].rotation, rotations.data() + 9 * j);
        for (size_t n = 0; n < pairs.size(); ++n) {
            const CameraParameters& c = trialCameras[pairs[n].slot];
            const Normalised p = normalise(rotations.data() + 9 * size_t(pairs[n].slot), c, trialPoints[pairs[n].point]);
            residuals[2 * n] = observations[2 * n] - c.focalLength * p.x * p.radial;
            residuals[2 * n + 1] = observations[2 * n + 1] - c.focalLength * p.y * p.radial;
        }
        return residuals;
    }

    // The quantity that a step must lower. Its prior terms have to match those that linearise adds
    // to the normal equations, or the predicted and the real decrease could no longer be compared.
    double costOf(const std::vector<double>& residuals, const std::vector<CameraParameters>& trialCameras) const {
        double cost = 0;
        for (double r : residuals) cost += r * r;
        for (size_t j = 0; j < trialCameras.size(); ++j) {
            const CameraParameters& c = trialCameras[j];
            const double df = priors.focal ? unit * priors.focalLengths[j] - c.focalLength : 0;
            cost += priors.focalWeight * df * df;
            if (priors.distortion) cost += priors.distortionWeight * (c.k1 * c.k1 + c.k2 * c.k2);
        }
        return cost;
    }

    // Builds the normal equations at the current state, block by block. The derivatives are those
    // of the projection, and the residuals are observed minus projected, so the gradients point
    // downhill and solve adds its step without changing the sign.
    void linearise(const std::vector<double>& residuals) {
        const size_t m = cameras.size();
        std::vector<double> rotations(36 * m);  // per camera: the current matrix, and three with one rotation component slightly increased
        constexpr double tiny = 1e-6;
        for (size_t j = 0; j < m; ++j)
            for (int k = 0; k < 4; ++k) {
                double rotation[3]{cameras[j].rotation[0], cameras[j].rotation[1], cameras[j].rotation[2]};
                if (k) rotation[k - 1] += tiny;
                applyRotationIncrement(reference.data() + 9 * j, rotation, rotations.data() + 36 * j + 9 * k);
            }
        u.assign(81 * m, 0);
        gradientA.assign(cameraSize * m, 0);
        v.assign(9 * points.size(), 0);
        gradientB.assign(3 * points.size(), 0);
        w.assign(27 * pairs.size(), 0);
        for (size_t n = 0; n < pairs.size(); ++n) {
            const int j = pairs[n].slot, i = pairs[n].point;
            const CameraParameters& c = cameras[j];
            const double *const matrices = rotations.data() + 36 * size_t(j), *const r = matrices, f = c.focalLength;
            const Normalised p = normalise(r, c, points[i]);
            // The chain rule through the distortion: radial changes by slope * x per unit of x and
            // by slope * y per unit of y, so the products xx, xy and yy turn changes of x and y
            // into changes of the image position.
            const double slope = 2 * c.k1 + 4 * c.k2 * p.r2, xx = f * (p.radial + slope * p.x * p.x), xy = f * slope * p.x * p.y,
                         yy = f * (p.radial + slope * p.y * p.y);
            double a[2][cameraSize], b[2][3];
            for (int k = 0; k < 3; ++k) {
                const double dx = (p.x * r[6 + k] - r[k]) / p.z, dy = (p.y * r[6 + k] - r[3 + k]) / p.z;
                a[0][k] = xx * dx + xy * dy;
                a[1][k] = xy * dx + yy * dy;
                // Only the difference between point and centre enters the projection, so moving
                // the point acts like moving the centre the opposite way.
                b[0][k] = -a[0][k];
                b[1][k] = -a[1][k];
                const Normalised q = normalise(matrices + 9 * (k + 1), c, points[i]);
                // The rotation derivatives are forward differences against the matrix with
                // component k increased by tiny; the other columns are analytic.
                a[0][3 + k] = f * (q.x * q.radial - p.x * p.radial) / tiny;
                a[1][3 + k] = f * (q.y * q.radial - p.y * p.radial) / tiny;
            }
            a[0][6] = p.x * p.radial;  a[0][7] = f * p.x * p.r2;  a[0][8] = f * p.x * p.r2 * p.r2;
            a[1][6] = p.y * p.radial;  a[1][7] = f * p.y * p.r2;  a[1][8] = f * p.y * p.r2 * p.r2;
            const double ex = residuals[2 * n], ey = residuals[2 * n + 1];
            for (int k = 0; k < cameraSize; ++k) {
                gradientA[cameraSize * j + k] += a[0][k] * ex + a[1][k] * ey;
                for (int l = 0; l < cameraSize; ++l) u[81 * size_t(j) + 9 * k + l] += a[0][k] * a[0][l] + a[1][k] * a[1][l];
                // Assigned, not summed, since each pair has its own block of 9 by 3. u and v add
                // up the contributions of all pairs of their camera or point.
                for (int l = 0; l < 3; ++l) w[27 * n + 3 * k + l] = a[0][k] * b[0][l] + a[1][k] * b[1][l];
            }
            for (int k = 0; k < 3; ++k) {
                gradientB[3 * i + k] += b[0][k] * ex + b[1][k] * ey;
                for (int l = 0; l < 3; ++l) v[9 * size_t(i) + 3 * k + l] += b[0][k] * b[0][l] + b[1][k] * b[1][l];
            }
        }
        for (size_t j = 0; j < m; ++j) {
            if (priors.focal) {
                // 60 is the diagonal entry of the focal length, 9 * 6 + 6; the distortion terms
                // have 70 and 80.
                u[81 * j + 60] += priors.focalWeight;
                gradientA[9 * j + 6] += priors.focalWeight * (unit * priors.focalLengths[j] - cameras[j].focalLength);
            }
            if (priors.distortion) {
                u[81 * j + 70] += priors.distortionWeight;
                u[81 * j + 80] += priors.distortionWeight;
                gradientA[9 * j + 7] -= priors.distortionWeight * cameras[j].k1;
                gradientA[9 * j + 8] -= priors.distortionWeight * cameras[j].k2;
            }
        }
    }

    // Solves the damped normal equations by the Schur complement. Each point's 3 by 3 block is
    // inverted and its effect subtracted from the camera system, so the dense matrix has 9 rows
    // per camera however many points there are. The camera step is then put back to obtain the
    // point steps. Returns false if the reduced system is singular, which adjust treats like a
    // failed trial.
    bool solve(double mu, std::vector<CameraParameters>& trialCameras, std::vector<Point3D>& trialPoints, double& predictedDecrease) const {
        const int m = int(cameras.size()), size = cameraSize * m;
        cv::Mat_<double> reduced = cv::Mat_<double>::zeros(size, size), right(size, 1), step;
        for (int j = 0; j < m; ++j)
            for (int k = 0; k < cameraSize; ++k) {
                for (int l = 0; l < cameraSize; ++l) reduced(9 * j + k, 9 * j + l) = u[81 * size_t(j) + 9 * k + l] + (k == l ? mu : 0);
                right(9 * j + k) = gradientA[9 * j + k];
            }
        std::vector<cv::Matx33d> inverses(points.size());
        std::vector<double> y;
        // One run of equal point numbers is one point with the images that see it. If the pairs
        // were not sorted by point, a point would be eliminated in pieces and the result would be
        // wrong.
        for (size_t begin = 0, end; begin < pairs.size(); begin = end) {
            const int i = pairs[begin].point;
            for (end = begin; end < pairs.size() && pairs[end].point == i; ++end) {}
            const cv::Matx33d weight(v.data() + 9 * size_t(i));
            // With the same damping for all points, a single diverging one would make everything else shrink to nothing.
            const cv::Matx33d inverse = inverses[i] = (weight + mu * cv::Matx33d::diag(weight.diag())).inv(cv::DECOMP_LU);
            // For each pair of the run, its coupling block times the inverted point block, used
            // for both the right side and the matrix.
            y.assign(27 * (end - begin), 0);
            for (size_t n = begin; n < end; ++n)
                for (int k = 0; k < cameraSize; ++k)
                    for (int l = 0; l < 3; ++l)
                        for (int q = 0; q < 3; ++q) y[27 * (n - begin) + 3 * k + l] += w[27 * n + 3 * k + q] * inverse(q, l);
            for (size_t n = begin; n < end; ++n) {
                const double* const yn = y.data() + 27 * (n - begin);
                for (int k = 0; k < cameraSize; ++k) {
                    for (int q = 0; q < 3; ++q) right(9 * pairs[n].slot + k) -= yn[3 * k + q] * gradientB[3 * i + q];
                    // Each two images that share the point become coupled, an image with itself
                    // included, and both halves of the symmetric matrix are filled.
                    for (size_t o = begin; o < end; ++o)
                        for (int l = 0; l < cameraSize; ++l) {
                            const double* const wo = w.data() + 27 * o + 3 * l;
                            reduced(9 * pairs[n].slot + k, 9 * pairs[o].slot + l) -= yn[3 * k] * wo[0] + yn[3 * k + 1] * wo[1]
                                                                                     + yn[3 * k + 2] * wo[2];
                        }
                }
            }
        }
        if (!cv::solve(reduced, right, step, cv::DECOMP_LU)) return false;
        predictedDecrease = 0;
        for (int j = 0; j < m; ++j) {
            double* const camera = reinterpret_cast<double*>(&trialCameras[j]);
            for (int k = 0; k < cameraSize; ++k) {
                const double d = step(9 * j + k);
                camera[k] += d;
                // Adds up the decrease that the linear model promises. It uses the same damping as
                // the system: mu itself for cameras, and mu times the diagonal entry for points
                // further down.
                predictedDecrease += d * (mu * d + gradientA[9 * j + k]);
            }
        }
        // Back substitution: the part of the point gradient that the camera step already accounts
        // for is removed before the inverted point blocks are applied.
        std::vector<double> pointGradient = gradientB;
        for (size_t n = 0; n < pairs.size(); ++n)
            for (int k = 0; k < cameraSize; ++k)
                for (int l = 0; l < 3; ++l)
                    pointGradient[3 * size_t(pairs[n].point) + l] -= w[27 * n + 3 * k + l] * step(9 * pairs[n].slot + k);
        for (size_t i = 0; i < points.size(); ++i) {
            const cv::Vec3d d = inverses[i] * cv::Vec3d(pointGradient.data() + 3 * i);
            trialPoints[i] = {points[i].x + d[0], points[i].y + d[1], points[i].z + d[2]};
            for (int k = 0; k < 3; ++k) predictedDecrease += d[k] * (mu * v[9 * i + 4 * k] * d[k] + gradientB[3 * i + k]);
        }
        return true;
    }

    const std::vector<SeenPair>& pairs;
    const std::vector<double>& reference;
    const Priors& priors;
    std::vector<double> observations;
    // Written by linearise and read by solve, in row-major order: 81 values per camera, 9 per
    // point, and 27 per pair with camera parameters as rows.
    std::vector<double> u, v, w, gradientA, gradientB;  // camera blocks, point blocks, one coupling block per pair
};

}

// networkCameras, images and observationImages use the slot in the network, and imageInNetwork
// translates a slot into the image number. Cameras, images and points are overwritten with the
// result; residuals are appended to residualList in the order of the observations passed in.
void FreeNetworkBuilder::runSparseBundleAdjustment(std::vector<InteriorOrientation>& networkCameras,
                                                   std::vector<ExteriorOrientation>& images, std::vector<Point3D>& objectPoints,
                                                   std::vector<Obs> observations, std::vector<int> observationImages,
                                                   std::vector<int> observationPoints, std::vector<Obs>& residualList) {
    const int m = int(imageInNetwork.size());
    std::vector<SeenPair> pairs;
    for (size_t o = 0; o < observations.size(); ++o) pairs.push_back({observationPoints[o], observationImages[o], int(o)});
    const auto precedes = [](const SeenPair& a, const SeenPair& b) { return std::pair(a.point, a.slot) < std::pair(b.point, b.slot); };
    // The stable sort keeps repeats in the order of their observations, so overwriting below
    // leaves the last one. If observations 5 and 9 show the same point in the same image, 9 is
    // adjusted and both receive its residual through pairOf.
    std::stable_sort(pairs.begin(), pairs.end(), precedes);
    std::vector<int> pairOf(observations.size());
    size_t pairCount = 0;
    for (const SeenPair& pair : pairs) {
        if (pairCount == 0 || precedes(pairs[pairCount - 1], pair)) ++pairCount;
        // Compacts in place: the write position is never ahead of the element being read.
        pairs[pairCount - 1] = pair;
        pairOf[pair.observation] = int(pairCount - 1);
    }
    pairs.resize(pairCount);
    std::vector<double> scaledObs;
    for (const SeenPair& pair : pairs)
        scaledObs.insert(scaledObs.end(), {observations[pair.observation].x * unit, observations[pair.observation].y * unit});

    std::vector<double> reference;
    Priors priors{useCameraList, useDistortionPrior, {}, focalWeight(), config.distortionWeight};
    std::vector<CameraParameters> parameters;
    for (int j = 0; j < m; ++j) {
        const Point3D c = projectionCentre(images[j]);
        const InteriorOrientation* const entry = listedCamera(imageInNetwork[j]);
        parameters.push_back({{c.x, c.y, c.z}, {}, networkCameras[j].focalLength * unit, networkCameras[j].k1, networkCameras[j].k2});
        // Pushed for each image, listed or not, so that the index stays equal to the slot.
        priors.focalLengths.push_back(entry ? double(entry->focalLength) : config.defaultFocalLength);
        reference.insert(reference.end(), images[j].rotation, images[j].rotation + 9);
    }
    SparseAdjustment adjustment(pairs, reference, priors, std::move(scaledObs));
    adjustment.cameras = std::move(parameters);
    adjustment.points = objectPoints;
    const std::vector<double> newResiduals = adjustment.adjust();

    for (int pair : pairOf) residualList.push_back({float(newResiduals[2 * size_t(pair)]), float(newResiduals[2 * size_t(pair) + 1])});
    for (int j = 0; j < m; ++j) {
        const CameraParameters& c = adjustment.cameras[j];
        networkCameras[j].focalLength = float(c.focalLength / unit);
        networkCameras[j].k1 = c.k1;
        networkCameras[j].k2 = c.k2;
        double rotation[9];
        // The turn applies to the matrix that was copied into reference, and images[j] has not
        // been changed since then.
        applyRotationIncrement(images[j].rotation, c.rotation, rotation);
        clampRotation(rotation);
        setRotationFromMatrix(images[j], rotation);
        setCentre(images[j], {c.centre[0], c.centre[1], c.centre[2]});
    }
    objectPoints = std::move(adjustment.points);
}
}
