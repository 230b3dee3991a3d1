/*
 * Splits a set of images into blocks, orients the blocks in parallel with a separate
 * FreeNetworkBuilder for each, and combines the results in imageInNetwork and imageOrientations.
 * The constructor builds the tie-point index that the splitting and the extraction of block data
 * read, and the borrowed observation arrays must stay alive until the last build has ended. Mode 0
 * works with known positions, so its networks share a coordinate system and can be merged image by
 * image; in other modes BuildNetworkParallel lets joinFrames bring the blocks together. An image
 * found in several networks keeps the orientation that was merged first.
 */
#include "photogrammetry/network/FreeNetworkBuilderParallel.h"
#include <omp.h>
#include <algorithm>
#include <cfloat>
#include <exception>
#include "photogrammetry/network/ImageBlocks.h"
#include "photogrammetry/network/TiePointIndex.h"

inline namespace tessarin {

// cameraIndexOfAll completes the camera list, so that imageCameraIndex can later be read for any
// image without a check of its size.
FreeNetworkBuilderParallel::FreeNetworkBuilderParallel(int numImages, int numTiePoints, int numObs, const Obs* obs, const int* obsImage,
                                                       const int* obsTiePoint, const std::vector<int>& imageCameraIndex, bool useCameraList,
                                                       const std::vector<InteriorOrientation>& cameras, int maxNetworkImages,
                                                       const ConfigIncrementalBuilder& config)
    : useCameraList(useCameraList),
      config(config),
      maxNetworkImages(maxNetworkImages),
      numImages(numImages),
      numTiePoints(numTiePoints),
      numObs(numObs),
      obs(obs),
      obsTiePoint(obsTiePoint),
      obsImage(obsImage),
      imageCameraIndex(FreeNetworkBuilder::cameraIndexOfAll(imageCameraIndex, numImages, cameras)),
      cameras(cameras) {
    initializeNetwork();
}

FreeNetworkBuilderParallel::~FreeNetworkBuilderParallel() = default;

// Assigning a default-constructed object drops the index and the results in one step. The two
// settings are saved first because the assignment overwrites them. The observation arrays belong
// to the caller and are not freed.
void FreeNetworkBuilderParallel::releaseNetwork() {
    const bool oldUseCameraList = useCameraList;
    const ConfigIncrementalBuilder oldConfig = config;
    *this = FreeNetworkBuilderParallel();
    useCameraList = oldUseCameraList;
    config = oldConfig;
    maxNetworkImages = 0;
}

void FreeNetworkBuilderParallel::initializeNetwork() {
    TiePointIndex(numImages, numTiePoints, numObs, obsImage, obsTiePoint).moveTo(*this);
}

// Turns one block into a problem of its own with dense indexes: an image becomes its position in
// the block, tie points are numbered in ascending order of their old index, and cameras in the
// order of first use. In the block {7, 3, 9}, image 3 becomes 1. buildBlock relies on this order
// to translate the images back.
void FreeNetworkBuilderParallel::GenerateNetworkAdjustmentData(const std::vector<int>& block, const std::vector<Point3D>& positions,
                                                               int& tiePoints, std::vector<Obs>& blockObs,
                                                               std::vector<int>& blockObsTiePoint, std::vector<int>& blockObsImage,
                                                               std::vector<int>& blockImageCamera,
                                                               std::vector<InteriorOrientation>& blockCameras,
                                                               std::vector<Point3D>& blockPositions) {
    // Inverse of the block list; -1 marks an image outside the block.
    std::vector<int> index(numImages, -1), tiePointList;
    for (size_t i = 0; i < block.size(); ++i) index[block[i]] = int(i);
    for (int image : block)
        for (int o : imageObs[image]) tiePointList.push_back(obsTiePoint[o]);
    // A tie point was added once for each observation in the block. Without removing the repeats,
    // its observations would be written several times under different numbers.
    std::sort(tiePointList.begin(), tiePointList.end());
    tiePointList.erase(std::unique(tiePointList.begin(), tiePointList.end()), tiePointList.end());

    blockObs.clear();
    blockObsTiePoint.clear();
    blockObsImage.clear();
    tiePoints = 0;
    for (int t : tiePointList) {
        // A point needs rays from two images. With the block {7, 3, 9}, a tie point seen in 3, 9
        // and 12 is kept without its observation in 12, while one seen in 3 and 12 is dropped.
        if (std::count_if(tiePointImages[t].begin(), tiePointImages[t].end(), [&](int image) { return index[image] >= 0; }) < 2) continue;
        for (int o : tiePointObs[t]) {
            if (index[obsImage[o]] < 0) continue;
            blockObs.push_back(obs[o]);
            blockObsTiePoint.push_back(tiePoints);
            blockObsImage.push_back(index[obsImage[o]]);
        }
        // Advances only for tie points that were kept, so the numbers have no gaps and the final
        // value is the count.
        ++tiePoints;
    }
    blockImageCamera.clear();
    blockCameras.clear();
    blockPositions.clear();
    std::vector<int> cameraIndexes;
    for (int image : block) {
        const int camera = imageCameraIndex[image];
        const auto found = std::find(cameraIndexes.begin(), cameraIndexes.end(), camera);
        // For a camera not met before, this is the current size of the list, which is the place it
        // gets a few lines below. Cameras 4, 4, 2 give 0, 0, 1.
        blockImageCamera.push_back(int(found - cameraIndexes.begin()));
        if (found == cameraIndexes.end()) {
            cameraIndexes.push_back(camera);
            InteriorOrientation fallback;
            fallback.focalLength = float(config.defaultFocalLength);
            // The cast turns the index -1 into a huge number, so the default camera is chosen. As
            // -1 is looked up like other indexes, the images without a camera share a single
            // entry.
            blockCameras.push_back(size_t(camera) < cameras.size() ? cameras[camera] : fallback);
        }
        // Keeps one element per image. In mode 0 the default is not reached, because buildBlocks
        // makes no blocks if positions are missing.
        blockPositions.push_back(size_t(image) < positions.size() ? positions[image] : Point3D{});
    }
}

// Merges the networks from best to worst, because mergeImages gives an image to the first network
// that contains it.
void FreeNetworkBuilderParallel::SetNetworkResultsBySequence(const std::vector<FreeNetworkBuilder::BlockStatistics>& statistics,
                                                             const std::vector<std::vector<InteriorOrientation>>&,
                                                             const std::vector<std::vector<int>>& images,
                                                             const std::vector<std::vector<ExteriorOrientation>>& orientations,
                                                             int blockSize, std::vector<int>& isMerged) {
    struct Rank { int index, images; double pointRatio, residual; bool isChosen = false; };
    std::vector<Rank> ranks;
    std::vector<double> residuals;
    for (size_t k = 0; k < statistics.size(); ++k) {
        const auto& s = statistics[k];
        ranks.push_back(
            {int(k), int(images[k].size()), s.tiePointCount > 0 ? double(s.pointCount) / s.tiePointCount : 0.0, s.screenedMeanResidual});
        // Small networks are left out of the median below, as their residuals say little about the
        // whole set.
        if (ranks.back().images >= blockSize / 2) residuals.push_back(s.screenedMeanResidual);
    }
    // Must come before pointers to the elements are taken. Being stable, it leaves equal networks
    // in block order, which keeps the result repeatable.
    std::stable_sort(ranks.begin(), ranks.end(),
                     [](const Rank& a, const Rank& b) { return std::pair(a.images, a.pointRatio) > std::pair(b.images, b.pointRatio); });
    std::sort(residuals.begin(), residuals.end());
    // The median, but at least 2 pixels, so that in a good set the worse half is not held back.
    // Residuals 0.4, 0.5, 0.9 give 2; 1, 3, 5 give 3.
    const double limit = residuals.empty() ? DBL_MAX : std::max(2.0, residuals[residuals.size() / 2]);

    std::vector<int> order;
    // The flag keeps a network from being listed again by a later, looser pass.
    const auto choose = [&](std::vector<Rank*> from, auto&& fits) {
        for (Rank* rank : from)
            if (!rank->isChosen && fits(*rank)) { rank->isChosen = true; order.push_back(rank->index); }
    };
    std::vector<Rank*> bySize;
    for (Rank& rank : ranks) bySize.push_back(&rank);
    std::vector<Rank*> byRatio = bySize;
    std::stable_sort(byRatio.begin(), byRatio.end(), [](const Rank* a, const Rank* b) { return a->pointRatio > b->pointRatio; });
    choose(bySize, [&](const Rank& r) { return r.images >= blockSize && r.pointRatio >= 0.6 && r.residual <= limit; });
    choose(bySize, [&](const Rank& r) { return r.images >= blockSize / 2 && r.pointRatio >= 0.6 && r.residual <= limit; });
    // Large networks with an acceptable residual that are still left have a ratio below 0.6, so
    // here the ratio decides before the size. With blockSize 100, a network of 120 images and
    // ratio 0.5 comes after one of 60 images and ratio 0.7.
    choose(byRatio, [&](const Rank& r) { return r.images >= blockSize / 2 && r.residual <= limit; });
    // Takes the rest, whatever its quality: a weak orientation is used only for images that no
    // better network has.
    choose(bySize, [](const Rank&) { return true; });

    imageInNetwork.clear();
    imageOrientations.clear();
    for (int k : order) mergeImages(images[k], orientations[k], isMerged);
}

void FreeNetworkBuilderParallel::mergeImages(const std::vector<int>& images, const std::vector<ExteriorOrientation>& orientations,
                                             std::vector<int>& isMerged) {
    // Runs over the images, since the list of orientations may be longer.
    for (size_t i = 0; i < images.size(); ++i) {
        if (std::exchange(isMerged[images[i]], 1)) continue;
        imageInNetwork.push_back(images[i]);
        imageOrientations.push_back(orientations[i]);
    }
}

// The first two lists describe the block as a whole; the other four have one element for each
// network that a build with known positions made in it.
struct FreeNetworkBuilderParallel::BlockResult {  // with image indexes of the whole set, not of the block
    std::vector<int> images;
    std::vector<ExteriorOrientation> orientations;
    std::vector<FreeNetworkBuilder::BlockStatistics> statistics;
    std::vector<std::vector<InteriorOrientation>> cameras;
    std::vector<std::vector<int>> networks;
    std::vector<std::vector<ExteriorOrientation>> networkOrientations;
};

// The builder borrows the local arrays, so everything needed is copied out of it before the
// return. It runs without progress, and therefore a cancellation takes effect between blocks, not
// within one.
FreeNetworkBuilderParallel::BlockResult FreeNetworkBuilderParallel::buildBlock(const std::vector<int>& block,
                                                                               const std::vector<Point3D>& positions, int mode,
                                                                               ITrackCancel* tracker, RasterStatusHelper& status) {
    int tiePoints;
    std::vector<Obs> blockObs;
    std::vector<int> obsTiePoints, obsImages, imageCameras;
    std::vector<InteriorOrientation> blockCameras;
    std::vector<Point3D> blockPositions;
    GenerateNetworkAdjustmentData(block, positions, tiePoints, blockObs, obsTiePoints, obsImages, imageCameras, blockCameras,
                                  blockPositions);
    FreeNetworkBuilder builder(int(block.size()), tiePoints, int(blockObs.size()), blockObs.data(), obsImages.data(), obsTiePoints.data(),
                               imageCameras, useCameraList, blockCameras, maxNetworkImages, config);
    if (mode == 0) builder.BuildNetwork(blockPositions, int(block.size()), tracker, status, false);
    else builder.BuildNetwork(int(block.size()), tracker, status, false);
    // Undoes the numbering of GenerateNetworkAdjustmentData: in the block {7, 3, 9}, 1 becomes 3
    // again.
    const auto toGlobal = [&](std::vector<int> images) {
        for (int& image : images) image = block[image];
        return images;
    };
    BlockResult result{toGlobal(builder.returnImageInNetwork()),
                       builder.returnImages(),
                       builder.returnBlockStatistics(),
                       builder.returnBlockAdjustCamera(),
                       {},
                       builder.returnblockAdjustImage()};
    for (const auto& network : builder.returnblockAdjustIndex()) result.networks.push_back(toGlobal(network));
    return result;
}

// Each block has a builder of its own; results are in block order.
bool FreeNetworkBuilderParallel::buildBlocks(const std::vector<Point3D>& positions, int mode, int blockSize, ITrackCancel* tracker,
                                             RasterStatusHelper& status, bool showProgress, std::vector<BlockResult>& results) {
    std::vector<int> state(numTiePoints);
    std::vector<std::vector<int>> blocks;
    // In mode 0, a missing position means no blocks at all, and the callers then report every
    // image as left out.
    if (mode != 0 || int(positions.size()) >= numImages)
        buildImageBlocks(8, blockSize, numImages, numTiePoints, maxImageObsCount, imagePairs, state.data(), obsTiePoint, tiePointImages,
                         imageObs, blocks);
    results.clear();
    // Sized before the loop, so that a thread writes to the element of its block and the order
    // does not depend on which thread finishes first.
    results.resize(blocks.size());
    std::vector<uint8_t> isOriented(numImages);
    int stoppedBlocks = 0, count = 0;
    // An exception must not leave an OpenMP region, so lack of memory is kept here and thrown
    // again after the loop.
    std::exception_ptr failure;
    #pragma omp parallel for num_threads(omp_get_max_threads()) schedule(dynamic, 1) reduction(+ : stoppedBlocks)
    for (size_t b = 0; b < blocks.size(); ++b) {
        try {
            if (showProgress && tracker) {
                VARIANT_BOOL goOn = VARIANT_TRUE;
                tracker->Continue(&goOn);
                // An OpenMP loop cannot be left early. The remaining blocks are passed over one by
                // one, while those already running finish.
                if (!goOn) { ++stoppedBlocks; continue; }
            }
            BlockResult result = buildBlock(blocks[b], positions, mode, tracker, status);
            #pragma omp critical
            {
                results[b] = std::move(result);
                // Blocks can share images, so an image counts only the first time. If 40 images
                // are oriented and a block adds 30, of which 10 are known, the progress is 60.
                for (int image : results[b].images) count += !std::exchange(isOriented[image], 1);
                if (showProgress) status.FirePosition(count);
            }
        } catch (const std::bad_alloc&) {
            #pragma omp critical
            failure = std::current_exception();
        } catch (const std::exception&) {}  // the block contributes nothing
    }
    if (failure) std::rethrow_exception(failure);
    return !(stoppedBlocks && tracker);
}

// Lists the images without an orientation in ascending order and returns the number of oriented
// ones.
int FreeNetworkBuilderParallel::finish(const std::vector<int>& isMerged, std::vector<int>& leftOut) {
    leftOut.clear();
    for (int image = 0; image < numImages; ++image) if (!isMerged[image]) leftOut.push_back(image);
    return int(imageInNetwork.size());
}

int FreeNetworkBuilderParallel::BuildNetworkParallel(std::vector<Point3D>& positions, int mode, int blockSize, std::vector<int>& leftOut,
                                                     ITrackCancel* tracker, RasterStatusHelper& status, bool showProgress) {
    std::vector<BlockResult> results;
    if (!buildBlocks(positions, mode, blockSize, tracker, status, showProgress, results)) return E_ABORT;
    // Earlier results are cleared only after the blocks have succeeded, so a cancelled build
    // leaves them as they were.
    std::vector<int> isMerged(numImages);
    imageInNetwork.clear();
    imageOrientations.clear();
    if (mode == 0) for (const BlockResult& result : results) mergeImages(result.images, result.orientations, isMerged);
    else {  // each block has its own coordinate system and scale
        std::vector<std::vector<int>> images;
        std::vector<std::vector<ExteriorOrientation>> orientations;
        for (BlockResult& result : results) {
            images.push_back(std::move(result.images));
            orientations.push_back(std::move(result.orientations));
        }
        // Covers the whole set, because the block results already carry the image indexes of the
        // whole set.
        FreeNetworkBuilder builder(numImages, numTiePoints, numObs, obs, obsImage, obsTiePoint, imageCameraIndex, useCameraList, cameras,
                                   maxNetworkImages, config);
        builder.joinFrames(images, orientations);
        mergeImages(builder.returnImageInNetwork(), builder.returnImages(), isMerged);
    }
    return finish(isMerged, leftOut);
}

// Unlike BuildNetworkParallel, pools the single networks of all blocks and lets their quality, not
// the block order, decide which orientation an image gets.
int FreeNetworkBuilderParallel::BuildNetworkParallelByOrder(std::vector<Point3D>& positions, int mode, int blockSize,
                                                            std::vector<int>& leftOut, ITrackCancel* tracker, RasterStatusHelper& status,
                                                            bool showProgress) {
    std::vector<BlockResult> results;
    if (!buildBlocks(positions, mode, blockSize, tracker, status, showProgress, results)) return E_ABORT;
    BlockResult total;
    // The four lists are extended together, so that element k of each belongs to the same network.
    const auto append = [](auto& to, const auto& from) { to.insert(to.end(), from.begin(), from.end()); };
    for (const BlockResult& result : results) {
        append(total.statistics, result.statistics);
        append(total.cameras, result.cameras);
        append(total.networks, result.networks);
        append(total.networkOrientations, result.networkOrientations);
    }
    std::vector<int> isMerged(numImages);
    SetNetworkResultsBySequence(total.statistics, total.cameras, total.networks, total.networkOrientations, blockSize, isMerged);
    return finish(isMerged, leftOut);
}
}
