/*
 * Runs the bundle adjustment on the current network. Images that share a camera index are given
 * one common set of interior parameters, which is adjusted once and then copied back to each of
 * them. The inner overload configures a given adjustment object and lets it work directly on the
 * caller's arrays; the outer one passes it copies and takes them over on success. The adjustment
 * receives plain pointers, so the vectors behind them must stay alive and keep their size until it
 * has run.
 */
#include <algorithm>
#include "photogrammetry/network/FreeNetworkBuilder.h"
#include "photogrammetry/network/PCGBundleAdjustment.h"

inline namespace tessarin {

// The adjustment changes working, while prior keeps the start values that it is held to. ofImage
// gives the position in both for each image of the network.
struct FreeNetworkBuilder::AdjustedCameras {  // one for each camera that the network uses
    std::vector<InteriorOrientation> working, prior;
    std::vector<int> ofImage;
};

bool FreeNetworkBuilder::prepareAdjustment(PCGBundleAdjustment& adjustment, AdjustedCameras& adjusted) {
    std::vector<int> cameraIndexes;
    for (int image : imageInNetwork) {
        // The cast also turns a negative image number into a large one, which is rejected.
        if (size_t(image) >= imageCameraIndex.size()) return false;
        const int index = imageCameraIndex[image];
        const auto found = std::find(cameraIndexes.begin(), cameraIndexes.end(), index);
        // For a new camera, found is the end, so the difference is the position it is about to
        // get. Camera indexes 7, 3, 7 give 0, 1, 0 and two cameras.
        adjusted.ofImage.push_back(int(found - cameraIndexes.begin()));
        if (found != cameraIndexes.end()) continue;
        cameraIndexes.push_back(index);
        const InteriorOrientation* const entry = listedCamera(image);
        adjusted.working.push_back(entry ? *entry : pairCamera(image));
    }
    adjustment.tolerance = 0.0001;
    adjustment.maxFailures = 15;
    adjustment.iterationLimit = 50;
    useDistortionPrior = config.distortionPrior != 0;
    adjustment.focalPriorOn = useCameraList;
    adjustment.focalPriorWeight = focalWeight();
    adjustment.distortionPriorOn = useDistortionPrior;
    adjustment.distortionPriorWeight = std::max(config.distortionWeight, 0.0);
    // Must be copied before the run, which overwrites working. Without a prior it stays empty and
    // the pointer below is null.
    if (useCameraList || useDistortionPrior) adjusted.prior = adjusted.working;
    adjustment.nImages = int(imageInNetwork.size());
    adjustment.nCameras = int(adjusted.working.size());
    // The pointers are taken after the loop because push_back may move the elements.
    adjustment.interior = adjusted.working.data();
    adjustment.priorInterior = adjusted.prior.empty() ? nullptr : adjusted.prior.data();
    adjustment.imageCamera = adjusted.ofImage.data();
    return true;
}

// The start values of the cameras come from prepareAdjustment, not from outCameras, which is
// written just on success and needs an element for each image of the network. Images and points
// are handed over for writing, so they may be changed even if the result is false.
bool FreeNetworkBuilder::runBundleAdjustment(PCGBundleAdjustment& adjustment, std::vector<InteriorOrientation>& outCameras,
                                             std::vector<ExteriorOrientation>& images, std::vector<Point3D>& objectPoints,
                                             std::vector<Obs>& observations, std::vector<int>& observationImages,
                                             std::vector<int>& observationPoints, std::vector<Obs>& residualList) {
    AdjustedCameras adjusted;
    if (imageInNetwork.empty() || observations.empty() || objectPoints.empty() || !prepareAdjustment(adjustment, adjusted)) return false;
    adjustment.exterior = images.data();
    adjustment.objectPoints = objectPoints.data();
    adjustment.nPoints = int(objectPoints.size());
    adjustment.observations = observations.data();
    adjustment.nObservations = int(observations.size());
    adjustment.observationImage = observationImages.data();
    adjustment.observationPoint = observationPoints.data();
    const bool improved = adjustment.run() == 0;
    // Copied even after a failed run, in the order of the observations.
    residualList.assign(adjustment.obsResiduals.get(), adjustment.obsResiduals.get() + observations.size());
    if (improved) for (size_t k = 0; k < imageInNetwork.size(); ++k) outCameras[k] = adjusted.working[adjusted.ofImage[k]];
    return improved;
}

bool FreeNetworkBuilder::runBundleAdjustment(std::vector<InteriorOrientation>& outCameras, std::vector<ExteriorOrientation>& images,
                                             std::vector<Point3D>& objectPoints, std::vector<Obs>& observations,
                                             std::vector<int>& observationImages, std::vector<int>& observationPoints,
                                             std::vector<Obs>& residualList) {
    if (imageInNetwork.empty() || observations.empty() || objectPoints.empty()) return false;
    const long n = long(imageInNetwork.size());
    // The vector may be longer than the network: the first n elements take part and the rest stay
    // untouched.
    std::vector<ExteriorOrientation> adjustedImages(images.begin(), images.begin() + n);  // on failure the caller's are unchanged
    std::vector<Point3D> adjustedPoints = objectPoints;
    // The adjustment gets a writable pointer to the observations, so it works on a copy here as
    // well.
    std::vector<Obs> scaledObservations = observations;
    PCGBundleAdjustment adjustment;
    // outCameras needs no copy, since the inner overload leaves it alone on failure. The residuals
    // may be replaced even then.
    if (!runBundleAdjustment(adjustment, outCameras, adjustedImages, adjustedPoints, scaledObservations, observationImages,
                             observationPoints, residualList))
        return false;
    std::copy(adjustedImages.begin(), adjustedImages.end(), images.begin());
    objectPoints = std::move(adjustedPoints);
    return true;
}
}
