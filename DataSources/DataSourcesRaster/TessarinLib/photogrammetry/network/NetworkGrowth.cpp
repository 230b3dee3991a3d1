/*
 * Builds a network of images without known positions, from one image pair outwards. BuildNetwork
 * looks for a pair that grows into a usable core, adds the images with the most matches in rounds
 * through growOnce, tries rejected images again and removes those with too few observations. After
 * a round that adds points, bundle adjustment runs and points with large residuals are screened,
 * so that errors do not spread to the next images. Cameras, orientations and image numbers share
 * one index, the slot of an image in the network.
 */
#include <algorithm>
#include <cmath>
#include "photogrammetry/network/FreeNetworkBuilder.h"

inline namespace tessarin {

void FreeNetworkBuilder::adjustNetwork(bool sparse) {
    std::vector<Obs> list;
    if (sparse) runSparseBundleAdjustment(imageCameras, imageOrientations, points, adjustObs, adjustObsImage, adjustObsPoint, list);
    else runBundleAdjustment(imageCameras, imageOrientations, points, adjustObs, adjustObsImage, adjustObsPoint, list);
    residuals = std::move(list);
}

void FreeNetworkBuilder::adjustAndScreen(const GrowthRules& rules) {
    const size_t oldCount = points.size();
    adjustNetwork(rules.sparse);
    std::vector<int> outliers;
    findLargeResiduals(residuals, outliers);
    if (!rules.cautious || double(outliers.size()) < 0.1 * double(adjustObs.size())) removeBadPoints(outliers);
    if (!points.empty() && points.size() < oldCount) adjustNetwork(rules.sparse);
}

// Runs adjust at most seven times: at the start, after each of five removals, and after the pairs
// are screened. The removals stop early when more than a tenth of the observations are outliers,
// such as 101 of 1000. points may be empty on return.
void FreeNetworkBuilder::adjustIteratively(const std::function<void()>& adjust) {
    constexpr int maxRounds = 5;
    adjust();
    for (int round = 0; round < maxRounds; ++round) {
        std::vector<int> outliers;
        findLargeResiduals(residuals, outliers);
        if (outliers.empty() || 10 * outliers.size() > adjustObs.size()) break;
        removeBadPoints(outliers);
        if (points.empty()) return;
        adjust();
    }
    if (hasFocalLengthMoved() && screenPairs()) adjust();
}

bool FreeNetworkBuilder::hasFocalLengthMoved() const {
    for (size_t slot = 0; slot < imageInNetwork.size(); ++slot) {
        const InteriorOrientation* const entry = listedCamera(imageInNetwork[slot]);
        if (entry && std::abs(imageCameras[slot].focalLength / entry->focalLength - 1) > 0.01) return true;
    }
    return false;
}

// Points seen in only two images hide errors along the epipolar line, which leave no residual.
// They are dropped together or not at all: if one image would keep fewer than 20 observations,
// nothing changes.
bool FreeNetworkBuilder::screenPairs() {
    constexpr int minCount = 20;  // observations that each image must keep
    std::vector<int> pairs, counts(imageInNetwork.size());
    for (size_t k = 0; k < points.size(); ++k) {
        if (pointAdjustObs[k].size() < 3) pairs.push_back(pointAdjustObs[k].front());
        else
            for (const int slot : pointImages[k]) ++counts[size_t(slot)];
    }
    if (std::any_of(counts.begin(), counts.end(), [](int count) { return count < minCount; })) return false;
    removeBadPoints(pairs);
    return true;
}

std::vector<uint8_t> FreeNetworkBuilder::rejectedImages() const {
    std::vector<size_t> obsCounts(imageInNetwork.size());
    for (const int slot : adjustObsImage) ++obsCounts[size_t(slot)];
    std::vector<uint8_t> isRejected;
    for (size_t i = 0; i < obsCounts.size(); ++i) {
        const std::vector<int>& obsList = imageObs[imageInNetwork[i]];
        // An image with 600 observations, 210 of them on network points, needs max(7, 20, 30) =
        // 30.
        const auto onPoints = std::count_if(obsList.begin(), obsList.end(), [&](int o) { return tiePointPoint[obsTiePoint[o]] >= 0; });
        // Over water and forest, four of five matches are wrong, and some of many agree by chance. So an image must keep 1/30 of its
        // observations, and 1/7 of those whose tie points are in the network, which are few while the network is small.
        isRejected.push_back(obsCounts[i] < std::max({size_t(7), obsList.size() / 30, size_t(onPoints) / 7}));
    }
    return isRejected;
}

void FreeNetworkBuilder::removeRejectedImages() {
    const std::vector<uint8_t> isRejected = rejectedImages();
    // Runs backwards, so that erasing a slot moves only slots already visited. An empty entry is
    // appended for each one erased, which keeps the length of both lists.
    for (size_t slot = isRejected.size(); slot-- > 0;)
        if (isRejected[slot]) {
            const int image = imageInNetwork[slot];
            imageNetworkPosition[image] = -1;
            for (const int o : imageObs[image]) obsUsed[o] = 0;
            imageInNetwork.erase(imageInNetwork.begin() + long(slot));
            imageOrientations.erase(imageOrientations.begin() + long(slot));
            imageOrientations.emplace_back();
            imageCameras.erase(imageCameras.begin() + long(slot));
            imageCameras.emplace_back();
        }
}

// Returns false if no image has 8 matches, or if cautious rules leave no points. After a round
// without new points it returns true but leaves state.size as it was.
bool FreeNetworkBuilder::growOnce(const GrowthRules& rules, GrowthState& state) {
    int best;
    findCameraWithMostMatches(best);
    if (best < 8) return false;
    std::vector<int> candidates;
    findCameraWithNMatches(std::max(8, int(0.9 * best)), candidates);
    const size_t oldCount = points.size();
    for (int image : candidates) {
        const InteriorOrientation camera = imageCameras[0];
        const auto join = [&] { return rules.knownCamera ? InitializeOneCamera(image, camera) : InitializeOneCamera(image, 0.0); };
        bool joined = join();
        for (int attempt = 0; !joined && attempt < config.maxCameraAttempts; ++attempt) joined = join();
        if (joined) continue;
        imageRejected[image] = 1;
        ++state.rejected;
    }
    state.tried += int(candidates.size());
    if (points.size() == oldCount) return true;
    adjustAndScreen(rules);
    if (rules.cautious && points.empty()) return false;
    markAdjustedTiePoints();
    state.size = int(imageInNetwork.size());
    return true;
}

int FreeNetworkBuilder::BuildNetwork(ITrackCancel* tracker, RasterStatusHelper& status, bool showProgress) {
    const auto hasPartner = [](const auto& pairs) {
        return std::any_of(pairs.begin(), pairs.end(), [](const auto& pair) { return pair.second >= 8; });
    };
    const int coreSize = std::min(config.coreImageCount, int(std::count_if(imagePairs.begin(), imagePairs.end(), hasPartner)));
    std::vector<std::pair<int, int>> triedPairs;
    GrowthState state;
    int lostCount = 0;
    do {  // until there is a small core, and at most a third of the images tried for it were rejected
        if (showProgress && mustStop(tracker)) return E_ABORT;
        initializeNetwork();
        int first, second;
        if (findFirstPair(first, second, triedPairs) < 8) return -1;
        // Remembered so that the next try can start from another pair; the search gives up with -1
        // when no pair with 8 matches is found.
        triedPairs.emplace_back(first, second);
        imageInNetwork = {first, second};
        state = {};
        adjustNetwork(true);
        std::vector<int> outliers;
        findLargeResiduals(residuals, outliers);
        removeBadPoints(outliers);
        markAdjustedTiePoints();
        if (coreSize > 2)
            while (growOnce({.sparse = true}, state) && state.tried + 2 < coreSize) {}
        // Images that joined but have too few observations by now count as lost. With a size of
        // 10, 1 lost and 2 rejected, 6 > 9 is false and the core can stand; 4 rejected give 10 > 9
        // and a new start.
        const std::vector<uint8_t> isRejected = rejectedImages();
        lostCount = int(std::count(isRejected.begin(), isRejected.end(), 1));
    } while (state.size == 2 || state.size + state.rejected < coreSize || 2 * (state.rejected + lostCount) > state.size - lostCount);

    while (state.rejected + state.size < numImages) {
        if (showProgress) {
            if (mustStop(tracker)) return E_ABORT;
            status.FirePosition(state.rejected + state.size);
        }
        if (!growOnce({}, state) || state.size > maxNetworkImages) break;
    }
    const auto adjust = [this] { adjustNetwork(false); };
    adjustIteratively(adjust);

    const size_t oldSize = imageInNetwork.size();
    if (state.size < numImages)  // tries rejected images again
        for (int image = 0; image < numImages; ++image) {
            const size_t oldCount = points.size();
            // The network is larger now, so an image that failed early may find enough points. It
            // gets a single attempt here.
            if (!imageRejected[image] || !InitializeOneCamera(image, 0.0) || points.size() == oldCount) continue;
            adjustAndScreen({});
            markAdjustedTiePoints();
            if (int(imageInNetwork.size()) > maxNetworkImages) break;
        }
    if (imageInNetwork.size() > oldSize) adjustIteratively(adjust);
    // Comes after the last adjustment, because each removal of points changes the counts that
    // decide which images stay.
    removeRejectedImages();
    return int(imageInNetwork.size());
}

}
