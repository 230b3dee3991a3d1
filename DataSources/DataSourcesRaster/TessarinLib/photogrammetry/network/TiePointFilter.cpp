/*
 * Finds tie points that contradict the epipolar geometry between two images. Both public methods
 * use markInliers, which fits a fundamental matrix to random samples and then refines it on the
 * inliers. RANSACFilter applies this to each pair of overlapping images, FundementalRansac to one
 * given pair.
 */
#include <algorithm>
#include "photogrammetry/network/FreeNetworkBuilder.h"
#include "photogrammetry/network/ModelEstimator.h"

inline namespace tessarin {

namespace {

void markInliers(std::mt19937_64* engine, const std::vector<Obs>& first, const std::vector<Obs>& second, std::vector<int>& mask,
                 double threshold) {
    constexpr int sampleSize = 8;
    FundamentalMatrixEstimator estimator(engine, sampleSize, 9, false);
    double model[9];
    if (!estimator.robustFit(first, second, model, mask.data(), threshold, 0.99, 2000)) return;
    const std::vector<int> sampleMask = mask;  // the noise of a single sample rejects good pairs
    const auto count = std::count(mask.begin(), mask.end(), 1);
    // The refinement may end with fewer inliers than the sample had; the earlier mask is then
    // restored.
    if (estimator.refineOnInliers(first, second, mask.data(), model, 10, sampleSize, threshold) < count) mask = sampleMask;
}
}

// A tie point is listed once for each image pair that rejects it, so the list may hold repeats. A
// cancelled run keeps what was found so far.
int32_t FreeNetworkBuilder::RANSACFilter(double threshold, std::vector<int>& rejectedTiePoints, ITrackCancel* tracker,
                                         RasterStatusHelper& status) {
    constexpr size_t tooFew = 20;  // to distinguish good from bad
    for (int i = 0; i < numImages; ++i) {
        status.FirePosition(i);
        for (const auto& [j, count] : imagePairs[i]) {
            if (j <= i) continue;
            if (mustStop(tracker)) return E_ABORT;
            std::vector<Obs> first, second;
            std::vector<int> tiePoints;
            findTiePointsInCommon(i, j, first, second, tiePoints);
            if (first.size() != tiePoints.size() || second.size() != tiePoints.size()) continue;  // an image shows a tie point twice
            // Starts as all rejected, and stays so for pairs with 20 or fewer tie points.
            std::vector<int> mask(tiePoints.size());
            if (tiePoints.size() > tooFew) markInliers(&randomEngine, first, second, mask, threshold);
            for (size_t k = 0; k < tiePoints.size(); ++k) if (!mask[k]) rejectedTiePoints.push_back(tiePoints[k]);
        }
    }
    return S_OK;
}

void FreeNetworkBuilder::FundementalRansac(std::vector<Obs> first, std::vector<Obs> second, bool* inlierFlags, double threshold) {
    // A new engine with the default seed makes the flags repeatable for equal input.
    std::mt19937_64 engine;
    std::vector<int> mask(second.size());
    markInliers(&engine, first, second, mask, threshold);
    std::copy(mask.begin(), mask.end(), inlierFlags);
}

}
