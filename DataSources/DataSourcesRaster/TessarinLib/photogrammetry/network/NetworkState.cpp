/*
 * Sets up and resets the records of a network: which images and tie points belong to it and which
 * observations it uses. The constructor first builds the index of the observations, then brings
 * everything else into the empty state. One reset covers all images and tie points; another visits
 * only the members of the present network, so it has to run before the lists of these members are
 * cleared.
 */
#include "photogrammetry/network/FreeNetworkBuilder.h"
#include "photogrammetry/network/TiePointIndex.h"

inline namespace tessarin {

FreeNetworkBuilder::FreeNetworkBuilder(int numImages, int numTiePoints, int numObs, const Obs* obs, const int* obsImage,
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
      imageCameraIndex(imageCameraIndex),
      cameras(cameras) {
    TiePointIndex(numImages, numTiePoints, numObs, obsImage, obsTiePoint).moveTo(*this);
    initializeNetwork();
}

void FreeNetworkBuilder::initializeNetwork() {
    initialize();
    resetSlots();
    clearNetwork();
    blockAdjustCamera.clear();
    blockAdjustIndex.clear();
    blockAdjustImage.clear();
}

void FreeNetworkBuilder::initialize() {
    imageRejected.assign(numImages, 0);
    tiePointAdjusted.assign(numTiePoints, 0);
    obsUsed.assign(numObs, 0);
    imageMatchCount.assign(numImages, 0);
    // Here and in the two maps below, -1 means none. The maps are inverses: if pointTiePoint[k] is
    // t, tiePointPoint[t] is k.
    imageNetworkPosition.assign(numImages, -1);
    tiePointPoint.assign(numTiePoints, -1);
    pointTiePoint.assign(numTiePoints, -1);
}

void FreeNetworkBuilder::resetSlots() {  // a finished block build leaves one orientation per merged image
    imageCameras.assign(numImages, {});
    imageOrientations.assign(numImages, {});
}

void FreeNetworkBuilder::clearNetwork() {
    imageInNetwork.clear();
    points.clear();
    adjustObs.clear();
    adjustObsImage.clear();
    adjustObsPoint.clear();
    residuals.clear();
    // Emptying the lists one by one, instead of replacing them, keeps their memory for the next
    // network.
    pointImages.resize(numTiePoints);
    pointAdjustObs.resize(numTiePoints);
    for (auto& list : pointImages) list.clear();
    for (auto& list : pointAdjustObs) list.clear();
}

void FreeNetworkBuilder::initializeImageInNetwork() {
    for (int image : imageInNetwork) {
        // Images outside the network keep their rejection marks.
        imageRejected[image] = 0;
        imageMatchCount[image] = 0;
        imageNetworkPosition[image] = -1;
        for (int o : imageObs[image]) obsUsed[o] = 0;
    }
    for (size_t k = 0; k < points.size(); ++k) {
        const int t = std::exchange(pointTiePoint[k], -1);
        // An entry of -1 has no tie point to reset and would be an invalid index below.
        if (t < 0) continue;
        tiePointPoint[t] = -1;
        tiePointAdjusted[t] = 0;
    }
}

bool FreeNetworkBuilder::mustStop(ITrackCancel* tracker) {
    VARIANT_BOOL goOn = VARIANT_TRUE;
    if (tracker) tracker->Continue(&goOn);
    return !goOn;
}

}
