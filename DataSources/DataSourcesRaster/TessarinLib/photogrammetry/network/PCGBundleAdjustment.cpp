/*
 * Runs the adjustment around the solver of the normal equations. Scene and image coordinates are
 * first multiplied by factors that bring the median depth to 2 and the median focal length to 0.5,
 * magnitudes that suit the float arithmetic; after the iterations the scaling is undone in the
 * caller's arrays. The index, built before iterating, orders the rows of the Jacobian by image or
 * point and groups the parameters of each camera with those of its images.
 */
#include "photogrammetry/network/PCGBundleAdjustment.h"
#include <algorithm>
#include <cmath>
#include <new>

inline namespace tessarin {

namespace {

// Reorders the values, which must not be empty; the callers test this.
float medianOf(std::vector<float>& values) {  // the upper one of two
    const auto middle = values.begin() + long(values.size() / 2);
    std::nth_element(values.begin(), middle, values.end());
    return *middle;
}

double scaleTo(double target, float median) { return median > 0 && std::isfinite(median) ? target / median : 1.0; }

}

void PCGBundleAdjustment::computeSceneScale() {
    std::vector<float> depths(nObservations);
    for (int o = 0; o < nObservations; ++o) {
        const ExteriorOrientation& image = exterior[observationImage[o]];
        const Point3D& p = objectPoints[observationPoint[o]];
        const float depth = float(image.rotation[6] * p.x + image.rotation[7] * p.y + image.rotation[8] * p.z + image.translation[2]);
        // A point behind the camera counts as very near, so it cannot make the median negative.
        depths[o] = depth < 0 ? 0.001f : depth;
    }
    // A median depth of 500 gives the factor 0.004.
    sceneScale = depths.empty() ? 1.0 : scaleTo(2.0, medianOf(depths));
}

// With translations and points multiplied alike, all camera coordinates grow by the same factor,
// so the directions of the rays stay as they were and the rotations need no change.
void PCGBundleAdjustment::scaleScene() {
    for (int i = 0; i < nImages; ++i)
        for (double& t : exterior[i].translation) t *= sceneScale;
    for (int j = 0; j < nPoints; ++j)
        objectPoints[j] = {objectPoints[j].x * sceneScale, objectPoints[j].y * sceneScale, objectPoints[j].z * sceneScale};
}

void PCGBundleAdjustment::computeFocalScale() {
    std::vector<float> lengths;
    for (int c = 0; c < nCameras; ++c) lengths.push_back(interior[c].focalLength);
    focalScale = lengths.empty() ? 1.0 : scaleTo(0.5, medianOf(lengths));
}

// Focal lengths, principal points and observations need the same factor, or they would no longer
// fit each other; the prior follows so that it stays comparable. Distortion coefficients are left
// alone. For a median focal length of 3000 the factor is 1/6000, and a coordinate of 1500 becomes
// 0.25.
void PCGBundleAdjustment::scaleInterior() {
    for (int c = 0; c < nCameras; ++c) {
        interior[c].focalLength = float(interior[c].focalLength * focalScale);
        interior[c].principalX = float(interior[c].principalX * focalScale);
        interior[c].principalY = float(interior[c].principalY * focalScale);
        if (!priorInterior) continue;
        priorInterior[c].focalLength = float(priorInterior[c].focalLength * focalScale);
        priorInterior[c].principalX *= focalScale;
        priorInterior[c].principalY *= focalScale;
    }
    for (int o = 0; o < nObservations; ++o)
        observations[o] = {float(observations[o].x * focalScale), float(observations[o].y * focalScale)};
}

void PCGBundleAdjustment::restoreScale() {
    // With the factors replaced by their reciprocals, the same methods undo the scaling. The
    // members keep the reciprocals until the next run computes new factors.
    sceneScale = 1 / sceneScale;
    scaleScene();
    focalScale = 1 / focalScale;
    scaleInterior();
    for (int o = 0; o < nObservations; ++o)
        obsResiduals[o] = {float(obsResiduals[o].x * focalScale), float(obsResiduals[o].y * focalScale)};
}

bool PCGBundleAdjustment::obtainStorage(const Counts& n) {
    // An observation has two rows in the Jacobian: 2 * 6 floats for the image, 2 * 8 for the
    // camera and 2 * 4 for the point, whose fourth lane is padding. The blocks take 36 + 48
    // doubles per image, 64 per camera and 6 per point.
    const size_t o = n.observations, i = n.images, c = n.cameras, p = n.points, parameters = 6 * i + 8 * c + 3 * p;
    return obsResiduals.obtain(o) && trialObsResiduals.obtain(o) && rankInImage.obtain(o) && rankInPoint.obtain(o)
           && imageObsStart.obtain(i + 1) && pointObsStart.obtain(p + 1) && imageRankInCamera.obtain(i) && cameraImageCount.obtain(c)
           && groupParameterStart.obtain(c) && groupBlockSize.obtain(c) && groupBlockStart.obtain(c) && laneProducts.obtain(8 * (i + c))
           && imageJacobian.obtain(12 * o) && cameraJacobian.obtain(16 * o) && pointJacobian.obtain(8 * o) && step.obtain(parameters)
           && diagonal.obtain(parameters) && gradient.obtain(parameters) && cgResidual.obtain(parameters)
           && cgPreconditioned.obtain(parameters) && cgDirection.obtain(parameters) && scaledDirection.obtain(parameters)
           && normalDirection.obtain(parameters) && blockDiagonal.obtain(84 * i + 64 * c + 6 * p) && imageBlockInverses.obtain(36 * i)
           && schurInverses.obtain(64 * c) && crossInverses.obtain(48 * i) && groupWork.obtain(48 * i) && cameraWork.obtain(64)
           && pointCounter.obtain(p) && imageCounter.obtain(i) && cameraCounter.obtain(c);
}

bool PCGBundleAdjustment::reserve(int maxObservations, int maxImages, int maxCameras, int maxPoints) {
    reserved = {maxObservations, maxImages, maxCameras, maxPoints};
    return obtainStorage(reserved);
}

void PCGBundleAdjustment::releaseStorage() {
    const auto release = [](auto&... storage) { (storage.release(), ...); };
    release(obsResiduals, trialObsResiduals, rankInImage, rankInPoint, imageObsStart, pointObsStart, imageRankInCamera, cameraImageCount,
            groupParameterStart, groupBlockSize, groupBlockStart, laneProducts, imageJacobian, cameraJacobian, pointJacobian, step,
            diagonal, gradient, cgResidual, cgPreconditioned, cgDirection, scaledDirection, normalDirection, blockDiagonal,
            imageBlockInverses, schurInverses, crossInverses, groupWork, cameraWork, pointCounter, imageCounter, cameraCounter);
    reserved = {};
}

void PCGBundleAdjustment::begin() {
    imageParameterCount = 6;
    cameraParameterCount = 8;
    imageLanes = 6;
    cameraLanes = 8;
    pointLanes = 4;
    damping = 0.001;
    observationPairs.resize(nObservations);
    for (int o = 0; o < nObservations; ++o) observationPairs[o] = {observationImage[o], observationPoint[o]};
    nParameters = 6 * nImages + 8 * nCameras + 3 * nPoints;
}

int PCGBundleAdjustment::allocate() {
    begin();
    releaseStorage();
    if (!obtainStorage({nObservations, nImages, nCameras, nPoints})) {
        releaseStorage();
        return 0;
    }
    buildIndex();
    return 1;
}

int PCGBundleAdjustment::run() {
    // This comes before any scaling, so running out of memory here leaves the caller's arrays as
    // they were.
    if (nObservations > reserved.observations || nImages > reserved.images || nCameras > reserved.cameras || nPoints > reserved.points)
        if (!reserve(std::max(nObservations, reserved.observations), std::max(nImages, reserved.images),
                     std::max(nCameras, reserved.cameras), std::max(nPoints, reserved.points)))
            throw std::bad_alloc();
    computeSceneScale();
    scaleScene();
    computeFocalScale();
    scaleInterior();
    begin();
    buildIndex();
    const bool improved = optimize();
    restoreScale();
    return improved ? 0 : 2;
}

// The row of an observation is the start of its image or point plus its rank there, so
// observations may come in any order. Element 0 of both start arrays is not written; it is zero
// because storage begins as zeros.
void PCGBundleAdjustment::buildIndex() {
    std::fill_n(imageCounter.get(), nImages, 0);
    std::fill_n(pointCounter.get(), nPoints, 0);
    std::fill_n(cameraCounter.get(), nCameras, 0);
    for (int o = 0; o < nObservations; ++o) {
        rankInImage[o] = imageCounter[observationPairs[o].first]++;
        rankInPoint[o] = pointCounter[observationPairs[o].second]++;
    }
    for (int i = 0; i < nImages; ++i) {
        imageObsStart[i + 1] = imageObsStart[i] + imageCounter[i];
        imageRankInCamera[i] = cameraCounter[imageCamera[i]]++;
    }
    for (int j = 0; j < nPoints; ++j) pointObsStart[j + 1] = pointObsStart[j] + pointCounter[j];
    for (int c = 0; c < nCameras; ++c) {
        cameraImageCount[c] = cameraCounter[c];
        // If camera 0 has two images, its group has 84 * 2 + 64 = 232 block elements and 6 * 2 + 8
        // = 20 parameters, images first, so the group of camera 1 begins at parameter 20.
        groupBlockSize[c] = 84 * cameraCounter[c] + 64;
        groupParameterStart[c] = c ? groupParameterStart[c - 1] + 6 * cameraImageCount[c - 1] + 8 : 0;
        groupBlockStart[c] = c ? groupBlockStart[c - 1] + groupBlockSize[c - 1] : 0;
    }
}

bool PCGBundleAdjustment::optimize() {
    const double startCost = computeResiduals() + priorCost();
    double cost = startCost;
    computeJacobians();
    buildNormalEquations();
    if (iterationLimit < 1) return false;
    if (std::all_of(gradient.get(), gradient.get() + nParameters, [](float g) { return g == 0; })) return true;  // perfect already
    int failures = 0;
    for (int iteration = 0; iteration < iterationLimit; ++iteration) {
        solveStep();
        const double trialCost = trialResiduals() + trialPriorCost(), decrease = cost - trialCost;
        double predictedDecrease = 0;
        for (int k = 0; k < nParameters; ++k) predictedDecrease += (damping * step[k] + gradient[k]) * step[k];
        // A trial cost that is not a number fails this test, too, and is treated as a failed step.
        if (decrease > 0 && predictedDecrease > 0) {
            const double relative = decrease / cost, gain = 2 * decrease / predictedDecrease - 1;
            cost = trialCost;
            // If the decrease equals the prediction, gain is 1 and the damping falls to a third.
            // At half the prediction it stays the same; at a quarter, gain is -0.5 and the factor
            // 1.125.
            damping *= std::max(1.0 / 3, 1 - gain * gain * gain);
            applyStep();
            // The next gradient is built from obsResiduals, so they have to belong to the new
            // state by then.
            std::copy_n(trialObsResiduals.get(), nObservations, obsResiduals.get());
            if (relative < tolerance) return true;
            computeJacobians();
            buildNormalEquations();
            failures = 0;
        } else {
            if (++failures > maxFailures) break;
            // No step was applied, so gradient and Jacobian still hold and only the damping
            // changes. The preconditioner keeps the damping of its last build; this affects how
            // fast the solver converges, not which system it solves.
            damping = std::min(2 * damping, 1e6);
        }
    }
    return startCost > cost;
}

}
