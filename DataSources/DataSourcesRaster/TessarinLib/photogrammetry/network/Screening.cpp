/*
 * Screens the network under construction and picks the images to add next. findLargeResiduals
 * lists suspicious observations, and removeBadPoints drops their points along with those whose
 * rays meet too narrowly, renumbering what is left. markAdjustedTiePoints then credits the
 * surviving points to the images that see them, and the camera searches rank images outside the
 * network by these counts. Observations and points refer to images by slot, the position in
 * imageInNetwork, while the counts are kept by image index.
 */
#include <algorithm>
#include <cmath>
#include "photogrammetry/network/FreeNetworkBuilder.h"
#include "photogrammetry/network/Projection.h"

inline namespace tessarin {

// Appends to outliers the indexes of residuals far from the mean. The list is not cleared first.
// removeBadPoints uses these indexes on adjustObs, so residualList must be in the same order.
void FreeNetworkBuilder::findLargeResiduals(std::vector<Obs>& residualList, std::vector<int>& outliers) {
    const auto isOrdinary = [&](const Obs& r) {
        return std::abs(double(r.x)) < config.maxResidual && std::abs(double(r.y)) < config.maxResidual;
    };
    double sum = 0, squares = 0;
    int64_t count = 0;
    // Mean and spread pool x and y of the ordinary residuals only, so gross errors cannot widen
    // the limit that is meant to catch them. Without an ordinary residual there is no spread to
    // judge by, and nothing is reported.
    for (const Obs& r : residualList) if (isOrdinary(r)) { sum += double(r.x) + double(r.y); ++count; }
    if (!count) return;
    const double mean = sum / (2.0 * double(count));
    for (const Obs& r : residualList) if (isOrdinary(r)) squares += (r.x - mean) * (r.x - mean) + (r.y - mean) * (r.y - mean);
    const double limit = config.outlierFactor * std::sqrt(squares / (2.0 * double(count)));
    for (size_t i = 0; i < residualList.size(); ++i) {
        const Obs& r = residualList[i];
        // Residuals of up to 2 in both directions are kept however small the spread, or a very
        // good adjustment would lose sound points.
        if (std::abs(r.x) <= 2.0f && std::abs(r.y) <= 2.0f) continue;
        if (std::abs(r.x - mean) > limit || std::abs(r.y - mean) > limit) outliers.push_back(int(i));
    }
}

// Both results are plain averages of residual lengths; no squares are averaged.
void FreeNetworkBuilder::calcRootMeanSquareError(const std::vector<Obs>& residualList, double& mean, double& screenedMean) {
    const auto meanBelow = [&](double limit, double fallback) {
        double sum = 0;
        int64_t count = 0;
        for (const Obs& r : residualList) {
            const float length = std::sqrt(r.x * r.x + r.y * r.y);
            if (length <= limit) { sum += length; ++count; }
        }
        return count ? sum / double(count) : fallback;
    };
    mean = meanBelow(config.maxResidual, 0);
    // The second pass runs over the whole list again with a limit based on the first mean. With a
    // factor of 3, a mean of 1.2 gives the limit 5 and a mean of 2.5 gives 7.5. If no length is
    // within it, the first mean is used.
    screenedMean = mean == 0 ? 0 : meanBelow(std::max(5.0, config.outlierFactor * mean), mean);
}

void FreeNetworkBuilder::removeBadPoints(std::vector<int>& outliers) {
    std::vector<Point3D> centres;
    for (size_t s = 0; s < imageInNetwork.size(); ++s) centres.push_back(projectionCentre(imageOrientations[s]));
    std::vector<uint8_t> isBad(points.size());
    const double largestCosine = std::cos(config.minIntersectionAngle);
    std::vector<Point3D> rays;
    for (size_t k = 0; k < points.size(); ++k) {
        rays.clear();
        // A point is bad until one pair of its rays meets at minIntersectionAngle or more. With
        // fewer than two rays there is no pair, so it stays bad.
        isBad[k] = 1;
        for (int slot : pointImages[k]) {
            const Point3D ray{centres[slot].x - points[k].x, centres[slot].y - points[k].y, centres[slot].z - points[k].z};
            const double length = std::sqrt(ray.x * ray.x + ray.y * ray.y + ray.z * ray.z);
            rays.push_back({ray.x / length, ray.y / length, ray.z / length});
        }
        for (size_t i = 0; i < rays.size() && isBad[k]; ++i)
            for (size_t j = i + 1; j < rays.size(); ++j)
                if (rays[i].x * rays[j].x + rays[i].y * rays[j].y + rays[i].z * rays[j].z <= largestCosine) { isBad[k] = 0; break; }
    }
    // One outlier condemns its whole point with all its observations. This must come before the
    // renumbering below, since the outlier indexes refer to the old adjustObs and are stale
    // afterwards.
    for (int e : outliers) isBad[adjustObsPoint[e]] = 1;

    std::vector<std::vector<int>> observations(points.size());
    for (size_t e = 0; e < adjustObs.size(); ++e) observations[adjustObsPoint[e]].push_back(int(e));
    std::vector<Point3D> keptPoints;
    std::vector<Obs> keptObs;
    std::vector<int> keptImages, keptObsPoints;
    for (size_t k = 0; k < points.size(); ++k) {
        const int t = pointTiePoint[k];
        if (isBad[k]) {
            tiePointPoint[t] = -1;
            tiePointAdjusted[t] = 0;
            continue;
        }
        const int q = int(keptPoints.size());
        keptPoints.push_back(points[k]);
        for (int e : observations[k]) {
            keptImages.push_back(adjustObsImage[e]);
            keptObsPoints.push_back(q);
            keptObs.push_back(adjustObs[e]);
        }
        tiePointPoint[t] = q;
        // Overwriting in place works because q never exceeds k, so entries still to be read are
        // untouched.
        pointTiePoint[q] = t;
    }
    // Cleared up to the old number of points, so that entries past the new end hold nothing stale.
    for (size_t k = 0; k < points.size(); ++k) { pointImages[k].clear(); pointAdjustObs[k].clear(); }
    points = std::move(keptPoints);
    adjustObs = std::move(keptObs);
    adjustObsImage = std::move(keptImages);
    adjustObsPoint = std::move(keptObsPoints);
    for (size_t e = 0; e < adjustObs.size(); ++e) {
        pointImages[adjustObsPoint[e]].push_back(adjustObsImage[e]);
        pointAdjustObs[adjustObsPoint[e]].push_back(int(e));
    }
}

// The flag makes a tie point count once however often this runs. The count goes to each image that
// sees the tie point, also outside the network, which is what lets the searches below rank
// candidates.
void FreeNetworkBuilder::markAdjustedTiePoints() {
    for (size_t k = 0; k < points.size(); ++k) {
        const int t = pointTiePoint[k];
        if (tiePointAdjusted[t] || tiePointPoint[t] == -1) continue;
        tiePointAdjusted[t] = 1;
        for (int image : tiePointImages[t]) ++imageMatchCount[image];
    }
}

namespace {

std::vector<int> indexesBelow(int n) {
    std::vector<int> indexes(n);
    for (int i = 0; i < n; ++i) indexes[i] = i;
    return indexes;
}

}

int FreeNetworkBuilder::findCameraWithMostMatches(int& count) { return findCameraWithMostMatches(count, indexesBelow(numImages)); }
void FreeNetworkBuilder::findCameraWithNMatches(int n, std::vector<int>& out) { findCameraWithNMatches(n, out, indexesBelow(numImages)); }

int FreeNetworkBuilder::findCameraWithMostMatches(int& count, const std::vector<int>& candidates) {
    const std::vector<uint8_t> isInside = imagesInside();
    int best = -1;
    // Starting at -1 lets an image with no matches be chosen. If every candidate is rejected or
    // already inside, both count and the result are -1. On equal counts the earlier candidate
    // wins.
    count = -1;
    for (int image : candidates)
        if (!imageRejected[image] && !isInside[image] && imageMatchCount[image] > count) {
            count = imageMatchCount[image];
            best = image;
        }
    return best;
}

// Appends to out without clearing it, in the order of the candidates.
void FreeNetworkBuilder::findCameraWithNMatches(int n, std::vector<int>& out, const std::vector<int>& candidates) {
    const std::vector<uint8_t> isInside = imagesInside();
    for (int image : candidates)
        if (!imageRejected[image] && !isInside[image] && imageMatchCount[image] >= n) out.push_back(image);
}

std::vector<uint8_t> FreeNetworkBuilder::imagesInside() const {
    std::vector<uint8_t> isInside(numImages);
    for (int image : imageInNetwork) isInside[image] = 1;
    return isInside;
}

}
