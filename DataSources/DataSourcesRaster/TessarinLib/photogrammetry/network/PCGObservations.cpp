/*
 * Evaluates a bundle adjustment at its present state and at a proposed one: residuals, the cost of
 * departing from given camera values, and derivatives. The vector `step` holds 6 numbers for an
 * image, 8 for a camera and 3 for a point. The trial functions combine it with the present values
 * without changing them, so a step can be judged before applyStep writes it into exterior,
 * interior and objectPoints. Residuals are observed minus projected, but the Jacobians
 * differentiate the projection itself, so a good step makes J * step approach the residual. After
 * applyStep, residuals and Jacobians still describe the old state until they are computed again.
 */
#include <algorithm>
#include "photogrammetry/network/PCGBundleAdjustment.h"
#include "photogrammetry/network/Projection.h"
#include "photogrammetry/network/Rotation.h"

inline namespace tessarin {

namespace {

struct Distorted { float x, y; };

// Single precision on normalised coordinates; only the factor of the radial terms is formed in double.
inline Distorted distortNormalised(float u, float v, double k1, double k2, double k3, double p1, double p2) {
    const float r2 = u * u + v * v, r4 = r2 * r2, r6 = r4 * r2;
    const float factor = float(1 + k1 * r2 + k2 * r4 + k3 * r6);
    // With u = 0.5, v = 0 and only k1 = -0.1 set, r2 is 0.25, factor is 0.975 and x becomes
    // 0.4875. computeJacobians holds the hand-written derivatives of these two expressions, so a
    // change here must be repeated there.
    return {float(factor * u + 2 * p1 * u * v + p2 * (r2 + 2 * u * u)), float(factor * v + p1 * (r2 + 2 * v * v) + 2 * p2 * u * v)};
}

// Shared by computeResiduals and trialResiduals, so that both sums come from the same projection
// and rounding and their difference reflects the step.
inline Obs residualOf(const Obs& observation, const ExteriorOrientation& image, const InteriorOrientation& camera, const Point3D& point) {
    const CameraPoint c = toCamera(image, point);
    const float x = float(c.x), y = float(c.y), z = float(c.z);
    const Distorted d = distortNormalised(x / z, y / z, camera.k1, camera.k2, camera.k3, camera.p1, camera.p2);
    return {float(observation.x - (camera.focalLength * d.x + camera.principalX)),
            float(observation.y - (camera.focalLength * d.y + camera.principalY))};
}

double square(double value) { return value * value; }

}

void PCGBundleAdjustment::distort(float x, float y, float z, double k1, double k2, double k3, double p1, double p2, float& xd,
                                  float& yd) const {
    // z is a divisor and is not tested, so it must not be 0.
    const Distorted d = distortNormalised(x / z, y / z, k1, k2, k3, p1, p2);
    xd = d.x;
    yd = d.y;
}

double PCGBundleAdjustment::computeResiduals() {
    double sum = 0;
    for (int o = 0; o < nObservations; ++o) {
        const auto [i, j] = observationPairs[o];
        const Obs r = obsResiduals[o] = residualOf(observations[o], exterior[i], interior[imageCamera[i]], objectPoints[j]);
        sum += double(r.x) * r.x + double(r.y) * r.y;
    }
    return sum;
}

// Returns the sum of squares that the state would have after `step`. The residuals go to
// trialObsResiduals, so obsResiduals stays valid if the step is rejected.
double PCGBundleAdjustment::trialResiduals() {
    std::vector<ExteriorOrientation> images(exterior, exterior + nImages);
    for (int i = 0; i < nImages; ++i) {
        const double* const d = step.get() + imageStart(i);
        for (int k = 0; k < 3; ++k) images[i].translation[k] += d[k];
        // Only the matrix of the copy includes the rotation step; its rotationVector keeps the old
        // value. The increment starts from the unchanged vector in exterior.
        rotationMatrixWithIncrement(exterior[i].rotationVector, d + 3, images[i].rotation);
    }
    std::vector<InteriorOrientation> cameras(interior, interior + nCameras);
    for (int c = 0; c < nCameras; ++c) {
        const double* const d = step.get() + cameraStart(c);
        InteriorOrientation& camera = cameras[c];
        camera.focalLength += float(d[0]);
        // The principal point is rounded to single precision before the step is added, whereas
        // applyStep adds the step directly. The two results can differ in the last digits.
        camera.principalX = float(camera.principalX) + float(d[1]);
        camera.principalY = float(camera.principalY) + float(d[2]);
        camera.k1 += d[3];  camera.k2 += d[4];  camera.k3 += d[5];  camera.p1 += d[6];  camera.p2 += d[7];
    }
    double sum = 0;
    for (int o = 0; o < nObservations; ++o) {
        const auto [i, j] = observationPairs[o];
        const double* const d = step.get() + pointStart(j);
        const Point3D point{objectPoints[j].x + d[0], objectPoints[j].y + d[1], objectPoints[j].z + d[2]};
        const Obs r = trialObsResiduals[o] = residualOf(observations[o], images[i], cameras[imageCamera[i]], point);
        sum += double(r.x) * r.x + double(r.y) * r.y;
    }
    return sum;
}

namespace {

// Squared distance of camera `a`, moved by the step `d`, from the prior `b`. The indices of `d`
// follow the camera block of `step`: focal length 0, principal point 1 and 2, distortion 3 to 7.
double focalCost(const InteriorOrientation& a, const InteriorOrientation& b, const double* d) {
    return square(double(a.focalLength) + d[0] - b.focalLength) + square(a.principalX + d[1] - b.principalX)
           + square(a.principalY + d[2] - b.principalY);
}

double distortionCost(const InteriorOrientation& a, const InteriorOrientation& b, const double* d) {
    return square(a.k1 + d[3] - b.k1) + square(a.k2 + d[4] - b.k2) + square(a.k3 + d[5] - b.k3) + square(a.p1 + d[6] - b.p1)
           + square(a.p2 + d[7] - b.p2);
}

}

double PCGBundleAdjustment::priorCost() {
    // A step of zeros lets the present cost use the same formulas as trialPriorCost, so the two
    // can be compared.
    const double noStep[8]{};
    double cost = 0;
    // Without prior cameras the loop ends at once and the cost is 0, whatever the two switches
    // say.
    for (int c = 0; c < nCameras && priorInterior; ++c) {
        if (focalPriorOn) cost += focalPriorWeight * focalCost(interior[c], priorInterior[c], noStep);
        if (distortionPriorOn) cost += distortionPriorWeight * distortionCost(interior[c], priorInterior[c], noStep);
    }
    return cost;
}

double PCGBundleAdjustment::trialPriorCost() {
    double cost = 0;
    for (int c = 0; c < nCameras && priorInterior; ++c) {
        const double* const d = step.get() + cameraStart(c);
        if (focalPriorOn) cost += focalPriorWeight * focalCost(interior[c], priorInterior[c], d);
        if (distortionPriorOn) cost += distortionPriorWeight * distortionCost(interior[c], priorInterior[c], d);
    }
    return cost;
}

void PCGBundleAdjustment::computeJacobians() {
    // Three 3 by 3 matrices for each image, one for each component of the rotation vector. They
    // are computed once here because all observations of an image share them.
    std::vector<double> derivatives(27 * size_t(nImages));
    for (int i = 0; i < nImages; ++i) rotationMatrixDerivatives(exterior[i].rotationVector, derivatives.data() + 27 * size_t(i));
    for (int o = 0; o < nObservations; ++o) {
        const auto [i, j] = observationPairs[o];
        const InteriorOrientation& camera = interior[imageCamera[i]];
        const ExteriorOrientation& image = exterior[i];
        const Point3D& p = objectPoints[j];
        const CameraPoint c = toCamera(image, p);
        const float u = float(c.x / c.z), v = float(c.y / c.z), r2 = u * u + v * v, r4 = r2 * r2;
        const Distorted d = distortNormalised(u, v, camera.k1, camera.k2, camera.k3, camera.p1, camera.p2);
        // slope is the derivative of factor with respect to r2. By the chain rule, u contributes 2
        // * u * slope and v contributes 2 * v * slope.
        const float factor = float(1 + camera.k1 * r2 + camera.k2 * r4 + camera.k3 * (r4 * r2)),
                    slope = float(camera.k1 + 2 * camera.k2 * r2 + 3 * camera.k3 * r4);
        const double f = camera.focalLength, a = f / c.z, p1 = camera.p1, p2 = camera.p2;
        // Derivatives of the image position with respect to u and v, already multiplied by f / z.
        // The distortion model makes the mixed derivatives of x and y equal, so xy serves for
        // both.
        const double xx = (factor + 2.0 * u * u * slope + 2 * p1 * v + 6 * p2 * u) * a,
                     xy = (2.0 * u * v * slope + 2 * p1 * u + 2 * p2 * v) * a;
        const double yy = (factor + 2.0 * v * v * slope + 6 * p1 * v + 2 * p2 * u) * a;

        float *const ix = imageJacobian.get() + 12 * size_t(imagePosition(o)), *const iy = ix + 6;
        // The three arguments are the changes of the camera point's x, y and z. Without
        // distortion, for the camera point (1, 2, 10) and f = 1000, a is 100, u is 0.1 and v is
        // 0.2; a change of z alone then gives about -10 in x and -20 in y.
        const auto fill = [&](int k, double first, double second, double third, float* x, float* y) {  // for a change of the camera point
            x[k] = float(xx * (first - u * third) + xy * (second - v * third));
            y[k] = float(xy * (first - u * third) + yy * (second - v * third));
        };
        fill(0, 1, 0, 0, ix, iy);
        fill(1, 0, 1, 0, ix, iy);
        fill(2, 0, 0, 1, ix, iy);
        const double* dr = derivatives.data() + 27 * size_t(i);
        for (int k = 0; k < 3; ++k, dr += 9)
            fill(3 + k, dr[0] * p.x + dr[1] * p.y + dr[2] * p.z, dr[3] * p.x + dr[4] * p.y + dr[5] * p.z,
                 dr[6] * p.x + dr[7] * p.y + dr[8] * p.z, ix, iy);

        const double fu = f * u, fv = f * v, r6 = double(r4) * r2;
        // Columns in the order of the camera step. The first is the distorted coordinate because
        // the focal length multiplies it after distortion.
        const double rowX[8]{d.x, 1, 0, fu * r2, fu * r4, fu * r6, 2 * fu * v, f * (r2 + 2.0 * u * u)},
            rowY[8]{d.y, 0, 1, fv * r2, fv * r4, fv * r6, f * (r2 + 2.0 * v * v), 2 * fu * v};
        float* const cx = cameraJacobian.get() + 16 * size_t(imagePosition(o));
        for (int k = 0; k < 8; ++k) { cx[k] = float(rowX[k]); cx[8 + k] = float(rowY[k]); }

        // Each row takes four floats, of which three are written here. Point blocks are placed by
        // pointPosition, but image and camera blocks by imagePosition, so readers must use the
        // matching index.
        float* const px = pointJacobian.get() + 8 * size_t(pointPosition(o));
        const double* const r = image.rotation;
        // Moving the point along axis m moves the camera point along column m of the rotation
        // matrix.
        for (int m = 0; m < 3; ++m) fill(m, r[m], r[3 + m], r[6 + m], px, px + 4);
    }
}

// Makes the step permanent. A second call with the same `step` would add it again.
void PCGBundleAdjustment::applyStep() {
    for (int i = 0; i < nImages; ++i) {
        const double* const d = step.get() + imageStart(i);
        for (int k = 0; k < 3; ++k) {
            exterior[i].translation[k] += d[k];
            exterior[i].rotationVector[k] = float(exterior[i].rotationVector[k] + d[3 + k]);
        }
        // Must follow the loop, since the matrix is rebuilt from the complete new vector.
        updateRotationMatrix(exterior[i], exterior[i].rotationVector);
    }
    for (int c = 0; c < nCameras; ++c) {
        const double* const d = step.get() + cameraStart(c);
        InteriorOrientation& camera = interior[c];
        camera.focalLength += float(d[0]);
        camera.principalX += d[1];  camera.principalY += d[2];
        camera.k1 += d[3];  camera.k2 += d[4];  camera.k3 += d[5];  camera.p1 += d[6];  camera.p2 += d[7];
    }
    for (int j = 0; j < nPoints; ++j) {
        const double* const d = step.get() + pointStart(j);
        objectPoints[j] = {objectPoints[j].x + d[0], objectPoints[j].y + d[1], objectPoints[j].z + d[2]};
    }
}

}
