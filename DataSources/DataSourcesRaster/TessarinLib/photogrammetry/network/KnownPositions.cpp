/*
 * Orients images whose camera positions are known, as many small networks instead of one large
 * one. A seed image gets a partner, the pair grows image by image, and the finished sub-network is
 * moved into the coordinate system of the positions, so that results can be merged without a
 * common adjustment. The two build functions differ in where seeds and candidates come from: image
 * blocks, or all images in order. Sub-networks reuse the builder's network members, so each result
 * must be merged before the next seed clears them.
 */
#include <algorithm>
#include <new>
#include "photogrammetry/network/FreeNetworkBuilder.h"
#include "photogrammetry/network/ImageBlocks.h"
#include "photogrammetry/network/PCGBundleAdjustment.h"

inline namespace tessarin {

// Sub-networks in the coordinate system of known camera positions, merged one after another: an image keeps its first orientation.
struct FreeNetworkBuilder::PositionedBuild {
    FreeNetworkBuilder& builder;
    std::vector<int> oldCameraIndex;  // the builder's list, restored at the end; until then, that has an entry for each image
    const std::vector<Point3D>& positions;
    PCGBundleAdjustment adjustment;
    std::vector<int> mergedImages;
    std::vector<ExteriorOrientation> mergedOrientations;
    // isProcessed only keeps an image from being a seed. It may still join a later sub-network,
    // and isMerged then keeps its first orientation.
    std::vector<uint8_t> isProcessed, isMerged;

    PositionedBuild(FreeNetworkBuilder& builder, const std::vector<Point3D>& positions, int capacity)
        : builder(builder), positions(positions), isProcessed(builder.numImages), isMerged(builder.numImages) {
        // The product is formed in 64 bits because it can exceed an int. With 60 images of at most
        // 5000 observations and 200000 in all, 200000 are reserved instead of 300000.
        const int observations = int(std::min<int64_t>(int64_t(capacity) * builder.maxImageObsCount, builder.numObs));
        // Must come before the builder's camera list is replaced: the destructor does not run
        // after a throw from the constructor, so nothing would restore the list.
        if (!adjustment.reserve(observations, capacity, capacity, std::min(observations, builder.numTiePoints))) throw std::bad_alloc();
        oldCameraIndex = builder.imageCameraIndex;
        const bool isAmbiguous = builder.useCameraList && builder.cameras.size() > 1 && int(oldCameraIndex.size()) < builder.numImages;
        if (isAmbiguous) std::fill(isProcessed.begin(), isProcessed.end(), 1);  // unknown which camera took an image: none is oriented
        builder.imageCameraIndex = cameraIndexOfAll(oldCameraIndex, builder.numImages, builder.cameras);
    }
    ~PositionedBuild() { builder.imageCameraIndex.swap(oldCameraIndex); }
    void merge(const std::vector<int>& images, const std::vector<ExteriorOrientation>& orientations) {
        for (size_t i = 0; i < images.size(); ++i) {
            isProcessed[images[i]] = 1;
            if (std::exchange(isMerged[images[i]], 1)) continue;
            mergedImages.push_back(images[i]);
            mergedOrientations.push_back(orientations[i]);
        }
    }
};

void FreeNetworkBuilder::adjustPositioned(PositionedBuild& build) {
    residuals.clear();
    runBundleAdjustment(build.adjustment, imageCameras, imageOrientations, points, adjustObs, adjustObsImage, adjustObsPoint, residuals);
}

// Adds images in rounds until the network has `target` images or more than `limit`, or no
// candidate has 8 matches. points may be empty on return, which the caller must test.
void FreeNetworkBuilder::growPositioned(PositionedBuild& build, const std::vector<int>& candidates, int target, int capacity, int limit) {
    int tried = 0;
    do {
        int best;
        findCameraWithMostMatches(best, candidates);
        if (best < 8) return;
        std::vector<int> nextImages;
        // Images with at least 90% of the best match count join in the same round: a best count of
        // 100 admits 90 and more, one of 8 still needs 8.
        findCameraWithNMatches(std::max(8, int(0.9 * best)), nextImages, candidates);
        const size_t oldCount = points.size();
        for (int image : nextImages) {
            // An image of the same camera supplies its interior orientation as adjusted so far.
            // imageCameras has the order of imageInNetwork, so the position in one is the index in
            // the other.
            const auto sameCamera = std::find_if(imageInNetwork.begin(), imageInNetwork.end(),
                                                 [&](int other) { return imageCameraIndex[other] == imageCameraIndex[image]; });
            const auto join = [&] {
                return sameCamera == imageInNetwork.end()
                           ? InitializeOneCamera(image, 0.0)
                           : InitializeOneCamera(image, InteriorOrientation(imageCameras[sameCamera - imageInNetwork.begin()]));
            };
            bool joined = join();
            for (int attempt = 0; !joined && attempt < config.maxCameraAttempts; ++attempt) joined = join();
            ++tried;
            if (!joined) imageRejected[image] = 1;
            else if (int(imageInNetwork.size()) > capacity) break;
        }
        if (points.size() == oldCount) continue;
        residuals.clear();
        if (tried >= 3) {
            const size_t count = points.size();
            adjustPositioned(build);
            std::vector<int> outliers;
            findLargeResiduals(residuals, outliers);
            // Of 1000 observations, 99 outliers are removed but 100 are all kept, so that one
            // badly placed image cannot strip the network of its points.
            if (double(outliers.size()) < 0.1 * double(adjustObs.size())) removeBadPoints(outliers);
            if (points.empty()) return;
            residuals.clear();
            if (points.size() < count) adjustPositioned(build);
            tried = 0;
        }
        markAdjustedTiePoints();
        if (int(imageInNetwork.size()) > limit) return;
    } while (int(imageInNetwork.size()) < target);
}

// Builds one sub-network around `seed` and returns true only if it could be transformed to the
// known positions. On false the network members hold the remains of the failed try and must not be
// merged. A null block makes every image a candidate.
bool FreeNetworkBuilder::orientFrom(PositionedBuild& build, int seed, const std::vector<int>* block, int target, int capacity, int limit) {
    initializeImageInNetwork();
    clearNetwork();
    std::fill(imageRejected.begin(), imageRejected.end(), 0);  // an image that fits into no sub-network so far may fit into the next
    std::fill(imageMatchCount.begin(), imageMatchCount.end(), 0);
    int partner;
    if ((block ? initializeFirstPair(seed, partner, *block) : initializeFirstPair(seed, partner)) < 8) return false;
    imageInNetwork = {seed, partner};
    adjustPositioned(build);
    std::vector<int> outliers;
    findLargeResiduals(residuals, outliers);
    removeBadPoints(outliers);
    if (points.empty()) return false;
    markAdjustedTiePoints();
    if (block || target > 2) {
        std::vector<int> allImages;
        if (!block) for (int i = 0; i < numImages; ++i) allImages.push_back(i);
        growPositioned(build, block ? *block : allImages, target, capacity, limit);
    }
    if (points.empty()) return false;
    adjustIteratively([&] { adjustPositioned(build); });
    if (points.empty()) return false;
    removeRejectedImages();  // they start a sub-network of their own
    // Comes last: the adjustments above work in the free coordinate system of the first pair, and
    // the images just removed must not influence the fit.
    return SimilarityTransformation(imageOrientations, imageInNetwork, build.positions);
}

void FreeNetworkBuilder::recordBlock() {
    const long n = long(imageInNetwork.size());
    // The camera and orientation lists can be longer than the network, as removeRejectedImages
    // fills them up again, so only the first n entries are copied.
    blockAdjustCamera.emplace_back(imageCameras.begin(), imageCameras.begin() + n);
    blockAdjustImage.emplace_back(imageOrientations.begin(), imageOrientations.begin() + n);
    blockAdjustIndex.push_back(imageInNetwork);
    BlockStatistics statistics;
    calcRootMeanSquareError(residuals, statistics.meanResidual, statistics.screenedMeanResidual);
    statistics.pointCount = int(points.size());
    statistics.observationCount = int(adjustObs.size());
    const std::vector<uint8_t> isInside = imagesInside();
    std::vector<uint8_t> isCounted(numTiePoints);
    for (int image : imageInNetwork)
        for (int o : imageObs[image]) {
            const int t = obsTiePoint[o];
            // A tie point is reached from every image that sees it but counted once. One seen in
            // images 3, 5 and 9, with 3 and 5 in the network, adds 1 to the tie points and 2 to
            // their observations.
            if (std::exchange(isCounted[t], 1)) continue;
            const int imageCount = int(
                std::count_if(tiePointImages[t].begin(), tiePointImages[t].end(), [&](int other) { return isInside[other]; }));
            if (imageCount < 2) continue;
            ++statistics.tiePointCount;
            statistics.tiePointObservationCount += imageCount;
        }
    blockStatistics.push_back(statistics);
}

int FreeNetworkBuilder::finishPositioned(PositionedBuild& build) {
    imageInNetwork = std::move(build.mergedImages);
    imageOrientations = std::move(build.mergedOrientations);
    return int(imageInNetwork.size());
}

int FreeNetworkBuilder::BuildNetworkBlockMode(std::vector<Point3D> positions, int blockSize, ITrackCancel* tracker,
                                              RasterStatusHelper& status, bool showProgress) {
    const int size = std::min(numImages, blockSize);
    initialize();
    clearNetwork();
    resetSlots();
    std::vector<std::vector<int>> blocks;
    if (int(positions.size()) >= numImages)
        buildImageBlocks(8, size, numImages, numTiePoints, maxImageObsCount, imagePairs, tiePointPoint.data(), obsTiePoint, tiePointImages,
                         imageObs, blocks);
    int capacity = std::max(size, 1);
    for (const auto& block : blocks) capacity = std::max(capacity, int(block.size()));
    PositionedBuild build(*this, positions, capacity);
    for (const auto& block : blocks) {
        if (showProgress && mustStop(tracker)) return E_ABORT;
        // An image whose try fails stays unprocessed, so it can still join from another seed or be
        // a seed again in a later block.
        for (int image : block)
            if (!build.isProcessed[image] && orientFrom(build, image, &block, int(block.size()), capacity, numImages))
                build.merge(imageInNetwork, imageOrientations);
        if (showProgress) status.FirePosition(int32_t(build.mergedImages.size()));
    }
    return finishPositioned(build);
}

int FreeNetworkBuilder::BuildNetwork(std::vector<Point3D> positions, int largestSize, ITrackCancel* tracker, RasterStatusHelper& status,
                                     bool showProgress) {
    // A largestSize of 50 with 200 images gives a target of 50 and a capacity of 60, which leaves
    // room for a last round that adds several images.
    const int target = std::min(numImages, largestSize), capacity = std::max(target, 0) + 10;
    const std::vector<int> oldImages = std::move(imageInNetwork);
    const std::vector<ExteriorOrientation> oldOrientations = std::move(imageOrientations);
    initialize();
    clearNetwork();
    resetSlots();
    PositionedBuild build(*this, positions, capacity);
    const bool hasPositions = int(positions.size()) >= numImages;
    if (hasPositions && oldOrientations.size() >= oldImages.size()) build.merge(oldImages, oldOrientations);
    for (int seed = 0; hasPositions && seed < numImages; ++seed) {
        if (build.isProcessed[seed]) continue;
        if (showProgress) {
            if (mustStop(tracker)) {
                // On cancel, the sub-networks merged so far are the result; only if there are none
                // does the earlier network return.
                if (finishPositioned(build) == 0) {
                    imageInNetwork = oldImages;
                    imageOrientations = oldOrientations;
                }
                return E_ABORT;
            }
            status.FirePosition(seed);
        }
        if (!orientFrom(build, seed, nullptr, target, capacity, maxNetworkImages)) continue;
        recordBlock();
        build.merge(imageInNetwork, imageOrientations);
    }
    return finishPositioned(build);
}
}
