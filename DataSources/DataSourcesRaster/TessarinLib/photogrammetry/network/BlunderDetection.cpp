/*
 * Finds tie points with wrong measurements in a block of images whose centres and rotations are
 * given. It puts the images into the network, intersects the rays of each tie point to get start
 * coordinates, and runs a bundle adjustment over all observations. Tie points with large residuals
 * afterwards are reported. The axis convention of the given rotations is not known in advance, so
 * both are tried and the one with more accepted intersections is kept. The run replaces the
 * builder's current network.
 */
#include <algorithm>
#include <cmath>
#include "photogrammetry/network/FreeNetworkBuilder.h"
#include "photogrammetry/network/Projection.h"
#include "photogrammetry/network/Rotation.h"

inline namespace tessarin {

namespace {

// The rotation leads from object to camera axes, so its transpose is applied here. Depth is
// measured along the camera's z axis, not along the ray: an offset of 500 at focal length 5000 and
// depth 1000 gives the ray (100, 0, 1000).
Point3D pointOnRay(const Obs& o, const InteriorOrientation& camera, const ExteriorOrientation& image, double depth) {
    const double ray[3]{(o.x - camera.principalX) / camera.focalLength * depth, (o.y - camera.principalY) / camera.focalLength * depth,
                        depth};
    const Point3D centre = projectionCentre(image);
    const double* const r = image.rotation;
    return {centre.x + r[0] * ray[0] + r[3] * ray[1] + r[6] * ray[2], centre.y + r[1] * ray[0] + r[4] * ray[1] + r[7] * ray[2],
            centre.z + r[2] * ray[0] + r[5] * ray[1] + r[8] * ray[2]};
}

}

// Expects 3 values per image in centres and 9 in rotations, row by row. Found tie points are
// appended to tiePoints, which is not cleared.
bool FreeNetworkBuilder::DetectBlunder(int images, double* centres, double* rotations, std::vector<int>& tiePoints) {
    if (images != numImages || imageCameraIndex.empty() || images == 0) return false;
    constexpr double rounding = 1e-6;
    // No element of a rotation matrix can exceed 1 in size. The negated comparison also rejects
    // NaN.
    if (std::any_of(rotations, rotations + 9 * size_t(images), [](double element) { return !(std::abs(element) <= 1 + rounding); }))
        return false;

    clearNetwork();
    resetSlots();
    for (int i = 0; i < images; ++i) {
        // Images enter in index order, so the image numbers in obsImage also serve as positions in
        // the network.
        imageInNetwork.push_back(i);
        const InteriorOrientation* const entry = listedCamera(i);
        imageCameras[i] = entry ? *entry : pairCamera(i);
    }
    adjustObs.assign(obs, obs + numObs);
    adjustObsPoint.assign(obsTiePoint, obsTiePoint + numObs);
    adjustObsImage.assign(obsImage, obsImage + numObs);
    pointAdjustObs = tiePointObs;
    pointImages = tiePointImages;

    std::vector<int> failedTiePoints;
    std::vector<double> depths;
    std::vector<Obs> rays, rayResiduals;
    std::vector<InteriorOrientation> rayCameras;
    std::vector<ExteriorOrientation> rayImages;
    const auto intersect = [&](int side) {  // returns how many tie points fit; side -1: with the cameras' y and z axes reversed
        // A point that the intersection leaves unset stays NaN and is then counted as failed.
        points.assign(numTiePoints, {NAN, NAN, NAN});
        failedTiePoints.clear();
        depths.clear();
        for (int i = 0; i < images; ++i) {
            double rotation[9];
            // Reverses the second and third rows. Changing two signs keeps the matrix a rotation
            // rather than a mirror image.
            for (int j = 0; j < 9; ++j) rotation[j] = rotations[9 * size_t(i) + size_t(j)] * (j < 3 ? 1 : side);
            clampRotation(rotation);
            setRotationFromMatrix(imageOrientations[i], rotation);
            setCentre(imageOrientations[i], {centres[3 * i], centres[3 * i + 1], centres[3 * i + 2]});
        }
        for (int t = 0; t < numTiePoints; ++t) {
            rays.clear();
            rayCameras.clear();
            rayImages.clear();
            for (size_t j = 0; j < tiePointObs[t].size(); ++j) {
                rays.push_back(obs[tiePointObs[t][j]]);
                rayCameras.push_back(imageCameras[tiePointImages[t][j]]);
                rayImages.push_back(imageOrientations[tiePointImages[t][j]]);
            }
            rayResiduals.assign(rays.size(), {});
            Point3D& point = points[t];
            const bool accepted = computeIntersection(int(rays.size()), rays.data(), rayCameras.data(), rayImages.data(), point,
                                                      rayResiduals.data());
            const bool inFront = std::isfinite(point.x + point.y + point.z)
                                 && std::all_of(rayImages.begin(), rayImages.end(),
                                                [&](const ExteriorOrientation& image) { return toCamera(image, point).z > 0; });
            // A rejected point that is still in front of its cameras keeps its coordinates as a
            // start for the adjustment.
            if (accepted) depths.push_back(toCamera(rayImages[0], point).z);
            else if (!inFront) failedTiePoints.push_back(t);
        }
        return depths.size();
    };
    const size_t reversedCount = intersect(-1);  // as in networks with known positions
    // Each call overwrites the orientations, points, depths and failed tie points, so the reversed
    // variant must be computed again if it wins: with 80 fits against 95 there is a third call. A
    // tie keeps the axes as given.
    if (intersect(1) < reversedCount) intersect(-1);

    // Tie points without an intersection in front of all cameras start on their first ray, at the median depth of the others.
    double depth = 1;
    if (!depths.empty()) {
        // Partial sorting is enough for the median. For an even count it is the upper one: 3 for
        // depths 4, 1, 3, 2.
        std::nth_element(depths.begin(), depths.begin() + long(depths.size() / 2), depths.end());
        depth = depths[depths.size() / 2];
    }
    for (int t : failedTiePoints) {
        // Without observations there is no ray, but NaN must not reach the adjustment.
        if (tiePointObs[t].empty()) { points[t] = {}; continue; }
        const int image = tiePointImages[t][0];
        points[t] = pointOnRay(obs[tiePointObs[t][0]], imageCameras[image], imageOrientations[image], depth);
    }

    std::vector<Obs> errors;
    if (!runBundleAdjustment(imageCameras, imageOrientations, points, adjustObs, adjustObsImage, adjustObsPoint, errors)) return false;
    std::vector<int> outliers;
    findLargeResiduals(errors, outliers);
    std::vector<uint8_t> isOutlier(numTiePoints);
    // Outliers are indexes of observations. The flags report a tie point once, even with several
    // bad observations, and in ascending order.
    for (int e : outliers) isOutlier[adjustObsPoint[e]] = 1;
    for (int t = 0; t < numTiePoints; ++t) if (isOutlier[t]) tiePoints.push_back(t);
    return true;
}

}
