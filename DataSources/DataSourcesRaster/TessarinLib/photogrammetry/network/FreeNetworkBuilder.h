#pragma once
#include <functional>
#include <random>
#include <set>
#include <utility>
#include <vector>
#include "frame/RasterStatusHelper.h"
#include "photogrammetry/network/NetworkRecords.h"

inline namespace tessarin {

class PCGBundleAdjustment;

// Orients a block of overlapping images from tie points alone. The observation arrays are borrowed and must outlive the builder; results
// are copies. The same input gives the same result, bit for bit.
//
// Kinds of indexes: images and tie points as they were passed, observations in the order of the arrays, network slots (positions in
// imageInNetwork, the order of joining), points (positions in `points`), and adjustment observations (positions in adjustObs).
class TESSARIN_API FreeNetworkBuilder {
public:
    // The quality of the orientation of a part of the images. Residuals are in pixels.
    struct TESSARIN_API BlockStatistics {
        double meanResidual = 0, screenedMeanResidual = 0;
        int pointCount = 0, observationCount = 0;
        int tiePointCount = 0;  // tie points in at least two images of the network
        int tiePointObservationCount = 0;
    };

    FreeNetworkBuilder() = default;
    // obsImage, obsTiePoint: the indexes of the image and the tie point of each observation. imageCameraIndex: the index in `cameras` for
    // each image. With useCameraList the focal lengths are held near those in `cameras`. A network with more than maxNetworkImages images
    // stops growing.
    FreeNetworkBuilder(int numImages, int numTiePoints, int numObs, const Obs* obs, const int* obsImage, const int* obsTiePoint,
                       const std::vector<int>& imageCameraIndex, bool useCameraList, const std::vector<InteriorOrientation>& cameras,
                       int maxNetworkImages, const ConfigIncrementalBuilder& config);
    FreeNetworkBuilder(const FreeNetworkBuilder& other) = default;
    FreeNetworkBuilder& operator=(const FreeNetworkBuilder& other) = default;
    virtual ~FreeNetworkBuilder() = default;

    // All return the number of oriented images, or E_ABORT if cancelled. Without showProgress they report nothing and cannot be cancelled.
    // Builds with known positions orient no image if a position is missing, or if useCameraList is on, there are several cameras, and an
    // image has no camera index.
    //
    // Grows one network from at least three images, each of which must share 8 tie points with the previous ones. Returns -1 if no initial
    // images are consistent, and always for two images.
    int BuildNetwork(ITrackCancel* tracker, RasterStatusHelper& status, bool showProgress);
    int BuildNetwork(int blockSize, ITrackCancel* tracker, RasterStatusHelper& status, bool showProgress);  // merges several networks
    // Images already in the network keep their orientations: call SetImageInNetwork({}) after a build without positions.
    int BuildNetwork(std::vector<Point3D> positions, int largestSize, ITrackCancel* tracker, RasterStatusHelper& status, bool showProgress);
    int BuildNetworkBlockMode(std::vector<Point3D> positions, int blockSize, ITrackCancel* tracker, RasterStatusHelper& status,
                              bool showProgress);

    // Find wrong matches: RANSACFilter and FundementalRansac before the images are oriented (TiePointFilter.cpp), DetectBlunder afterwards
    // (BlunderDetection.cpp). RANSACFilter and DetectBlunder append the wrong tie points to the list. RANSACFilter returns S_OK or E_ABORT;
    // if two images share 20 or fewer tie points, it rejects all of these. threshold: distance from the epipolar line in pixels.
    // DetectBlunder needs the centre and the row-major rotation matrix of every image; false if it fails.
    int32_t RANSACFilter(double threshold, std::vector<int>& rejectedTiePoints, ITrackCancel* tracker, RasterStatusHelper& status);
    static void FundementalRansac(std::vector<Obs> first, std::vector<Obs> second, bool* inlierFlags, double threshold);
    bool DetectBlunder(int images, double* centres, double* rotations, std::vector<int>& tiePoints);

    // The similarity transform from source to target: scale * rotation * source + translation. If false, the outputs are unchanged.
    bool absoluteOrientation(std::vector<Point3D> target, std::vector<Point3D> source, double& scale, double* rotation,
                             double* translation);
    bool StraightLine(std::vector<Point3D> points);  // whether the points are on a line, or nearly so

    void SetImageInNetwork(const std::vector<int>& images) { imageInNetwork = images; }
    void SetImages(const std::vector<ExteriorOrientation>& orientations) { imageOrientations = orientations; }
    // The oriented images, in the order of joining. Orientations and cameras are in the same order, and may be followed by meaningless
    // elements. Cameras and points are valid after growing one network; after other builds they are those of the last network tried.
    std::vector<int> returnImageInNetwork() { return imageInNetwork; }
    std::vector<ExteriorOrientation> returnImages() { return imageOrientations; }
    std::vector<InteriorOrientation> returnCameras() { return imageCameras; }
    std::vector<Point3D> returnPoints() { return points; }
    // Results of BuildNetwork with known positions, which orients one part of the images after another. Each list has one element per part:
    // its statistics, and the cameras, indexes and orientations of its images. Further such builds append to the lists.
    const std::vector<BlockStatistics>& returnBlockStatistics() const { return blockStatistics; }
    const std::vector<std::vector<InteriorOrientation>>& returnBlockAdjustCamera() const { return blockAdjustCamera; }
    const std::vector<std::vector<int>>& returnblockAdjustIndex() const { return blockAdjustIndex; }
    const std::vector<std::vector<ExteriorOrientation>>& returnblockAdjustImage() const { return blockAdjustImage; }

private:
    friend class FreeNetworkBuilderParallel;
    friend struct FreeNetworkBuilderTest;
    friend struct TiePointIndex;
    class JoiningImage;

    // The tie-point index and the flags of a build (TiePointIndex.cpp, NetworkState.cpp).
    void initializeNetwork();
    void initialize();
    void resetSlots();
    void clearNetwork();
    void initializeImageInNetwork();

    std::vector<uint8_t> imagesInside() const;
    static bool mustStop(ITrackCancel* tracker);

    // The first pair (FirstPair.cpp, RelativeOrientation.cpp).
    struct PairPose;
    // Adds missing camera indexes: 0 if the list has a single camera, otherwise -1 for the default camera.
    static std::vector<int> cameraIndexOfAll(std::vector<int> imageCameraIndex, int numImages,
                                             const std::vector<InteriorOrientation>& cameras);
    const InteriorOrientation* listedCamera(int image) const;  // null if the list has no camera for the image
    InteriorOrientation pairCamera(int image) const;
    bool orientPair(int a, int b, PairPose& pose);
    void choosePoseOverPlane(int a, int b, PairPose& pose);
    bool seedNetwork(int a, int b, int commonCount, PairPose& pose);  // undone unless half of the common tie points can be intersected
    int seedWithPartner(int first, int& second, const std::vector<int>* candidates);
    void FindFirstPair(int& first, int& second);  // not used by the builds
    int findFirstPair(int& first, int& second, const std::vector<std::pair<int, int>>& excluded);
    int initializeFirstPair(int first, int& second);
    int initializeFirstPair(int first, int& second, const std::vector<int>& candidates);
    int InitializeFirstPair(int first, int second);
    void findTiePointsInCommon(int a, int b, std::vector<Obs>& inA, std::vector<Obs>& inB, std::vector<int>& tiePoints);
    void ChoosePoints(int n, int k, int* out);
    bool computeEssential(int a, int b, double focalA, double focalB, double* rotation, double* translation, std::vector<Obs>& inA,
                          std::vector<Obs>& inB, std::vector<int>& tiePoints);

    // Points from rays (Intersection.cpp). The builds do not use intersectionRefinement.
    bool computeIntersection(Obs obsA, InteriorOrientation cameraA, ExteriorOrientation imageA, Obs obsB, InteriorOrientation cameraB,
                             ExteriorOrientation imageB, Point3D& point, double& unused);
    bool computeIntersection(int n, Obs* obs, InteriorOrientation* cameras, ExteriorOrientation* images, Point3D& point, Obs* residuals);
    bool intersectionRefinement(Obs obsA, InteriorOrientation cameraA, ExteriorOrientation imageA, Obs obsB, InteriorOrientation cameraB,
                                ExteriorOrientation imageB, Point3D& point);
    bool intersectionRefinement(int n, Obs* obs, InteriorOrientation* cameras, ExteriorOrientation* images, Point3D& point);

    static double widestAngle(int n, const ExteriorOrientation* images, const Point3D& point);  // between two rays; -1 for a single ray

    // Cameras from points (Resection.cpp). resectCamera returns the residual in pixels; 10000 for too few points, 99999 for a later
    // failure. The builds do not use computeInitialsP3P and computeInitialsPnP.
    double resectCamera(std::vector<Obs>& obs, std::vector<Point3D>& points, double* pose, InteriorOrientation interior);
    double resectCamera(std::vector<Obs>& obs, std::vector<Point3D>& points, double* pose, double focalLength);
    bool computeInitials(std::vector<Obs>& obs, std::vector<Point3D>& points, double& focalLength, double* centre, double* rotation,
                         int* inliers);
    bool computeInitialsP3P(std::vector<Obs> obs, std::vector<Point3D> points, double focalLength, double* centre, double* rotation,
                            int* inliers);
    bool computeInitialsPnP(std::vector<Obs> obs, std::vector<Point3D> points, double& focalLength, double* centre, double* rotation,
                            int* inliers);

    // Growth (NetworkGrowth.cpp, JoiningCamera.cpp).
    struct GrowthRules {
        bool sparse = false;  // uses runSparseBundleAdjustment, for the core
        bool knownCamera = false;  // every image has the camera of the first
        bool cautious = false;  // removes no points if a tenth of the residuals is large: the adjustment is wrong then
    };
    struct GrowthState { int tried = 0, rejected = 0, size = 2; };
    void adjustNetwork(bool sparse);
    // Adjusts and screens repeatedly: the largest errors hide smaller ones.
    void adjustIteratively(const std::function<void()>& adjust);
    // Marks the slots of images that joined and then lost nearly all observations to the screening. The network around them is distorted,
    // or their position is wrong.
    std::vector<uint8_t> rejectedImages() const;
    void removeRejectedImages();
    bool hasFocalLengthMoved() const;  // by more than 1 % from the value in `cameras`
    // Removes points that only two images see. A wrong match along their epipolar line causes no residual, but a wrong depth: over flat
    // ground, a few of them determine the focal length.
    bool screenPairs();  // false, with nothing removed, if an image would keep fewer than 20
    void adjustAndScreen(const GrowthRules& rules);
    bool growOnce(const GrowthRules& rules, GrowthState& state);  // false if nothing more can join
    bool joinCamera(int image, const InteriorOrientation* knownCamera);
    bool InitializeOneCamera(int image, InteriorOrientation camera);
    bool InitializeOneCamera(int image, double unused);  // focal length and radial terms are estimated
    void AddPoints(InteriorOrientation camera, ExteriorOrientation orientation, int image);
    void oppositeCamera(std::vector<Obs>& obs, std::vector<Point3D>& points, const std::set<int>& neighbours, double* pose);
    void oppositeCamera(std::vector<Obs>& obs, std::vector<Point3D>& points, const std::vector<int>& neighbours, double* pose);

    // Screening (Screening.cpp).
    void findLargeResiduals(std::vector<Obs>& residuals, std::vector<int>& outliers);
    void calcRootMeanSquareError(const std::vector<Obs>& residuals, double& mean, double& screenedMean);
    void removeBadPoints(std::vector<int>& outliers);
    void markAdjustedTiePoints();
    int findCameraWithMostMatches(int& count);
    int findCameraWithMostMatches(int& count, const std::vector<int>& candidates);
    void findCameraWithNMatches(int n, std::vector<int>& out);
    void findCameraWithNMatches(int n, std::vector<int>& out, const std::vector<int>& candidates);

    // Adjustment (BundleAdjustmentRuns.cpp, SparseBundleAdjustment.cpp). Observations come with the network slot of their image and the
    // index of their point.
    struct AdjustedCameras;
    bool prepareAdjustment(PCGBundleAdjustment& adjustment, AdjustedCameras& adjusted);
    bool runBundleAdjustment(PCGBundleAdjustment& adjustment, std::vector<InteriorOrientation>& outCameras,
                             std::vector<ExteriorOrientation>& images, std::vector<Point3D>& points, std::vector<Obs>& observations,
                             std::vector<int>& observationImages, std::vector<int>& observationPoints, std::vector<Obs>& residuals);
    bool runBundleAdjustment(std::vector<InteriorOrientation>& outCameras, std::vector<ExteriorOrientation>& images,
                             std::vector<Point3D>& points, std::vector<Obs>& observations, std::vector<int>& observationImages,
                             std::vector<int>& observationPoints, std::vector<Obs>& residuals);
    void runSparseBundleAdjustment(std::vector<InteriorOrientation>& cameras, std::vector<ExteriorOrientation>& images,
                                   std::vector<Point3D>& points, std::vector<Obs> observations, std::vector<int> observationImages,
                                   std::vector<int> observationPoints, std::vector<Obs>& residuals);

    // Seed networks, merged by their common points (SeedNetworks.cpp).
    struct OrientedImages;
    struct TiePointRays;
    std::vector<int> slotsOf(const std::vector<int>& images) const;
    std::vector<int> tiePointsSeenTwice(const std::vector<int>& images) const;
    bool intersectTiePoint(int tiePoint, const OrientedImages& from, const std::vector<int>& slotOf, TiePointRays& rays, Point3D& point);
    bool alignBlock(const OrientedImages& group, OrientedImages& block, const std::vector<int>& tiePoints);
    void adjustGroup(OrientedImages& group);
    std::vector<OrientedImages> mergeBlocks(std::vector<OrientedImages> blocks, bool adjust);
    int takeLargest(std::vector<OrientedImages> groups);
    // Joins blocks that were built separately.
    int joinFrames(const std::vector<std::vector<int>>& images, const std::vector<std::vector<ExteriorOrientation>>& orientations);

    // Sub-networks in the coordinate system of known positions (KnownPositions.cpp, AbsoluteOrientation.cpp).
    struct PositionedBuild;
    void adjustPositioned(PositionedBuild& build);
    void growPositioned(PositionedBuild& build, const std::vector<int>& candidates, int target, int capacity, int limit);
    bool orientFrom(PositionedBuild& build, int seed, const std::vector<int>* block, int target, int capacity, int limit);
    void recordBlock();
    int finishPositioned(PositionedBuild& build);
    bool SimilarityTransformation(std::vector<ExteriorOrientation>& orientations, std::vector<int> images, std::vector<Point3D> positions);

    // Over flat ground nothing else determines the focal length, so the weight is never 0.
    double focalWeight() const { return config.focalLengthWeight > 0 ? config.focalLengthWeight : 0.0001; }

    bool useCameraList = false, useDistortionPrior = false;
    ConfigIncrementalBuilder config;
    std::vector<std::vector<int>> imageObs;  // observations of each image, ascending
    int maxImageObsCount = 0;
    std::vector<BlockStatistics> blockStatistics;
    std::vector<std::vector<InteriorOrientation>> blockAdjustCamera;
    std::vector<std::vector<int>> blockAdjustIndex;
    std::vector<std::vector<ExteriorOrientation>> blockAdjustImage;
    int maxNetworkImages = 4000;
    int numImages = 0, numTiePoints = 0, numObs = 0;
    std::vector<std::vector<std::pair<int, int>>> imagePairs;  // for each image: another image and the number of shared observations
    std::vector<uint8_t> tiePointAdjusted;  // the tie point has been counted in imageMatchCount
    std::vector<uint8_t> imageRejected;
    std::vector<uint8_t> obsUsed;  // belongs to a point; still set after the point is removed
    const Obs* obs = nullptr;  // these three are borrowed
    const int* obsTiePoint = nullptr;
    const int* obsImage = nullptr;
    std::vector<int> imageCameraIndex;
    std::vector<InteriorOrientation> imageCameras;  // by network slot
    std::vector<ExteriorOrientation> imageOrientations;  // by network slot
    std::vector<Obs> adjustObs;
    std::vector<Point3D> points;
    std::vector<int> adjustObsPoint, adjustObsImage;  // point and network slot of each adjustment observation
    std::vector<std::vector<int>> tiePointImages, tiePointObs;  // of each tie point, in the same order
    std::vector<std::vector<int>> pointImages, pointAdjustObs;  // same order: network slots and adjustment observations of each point
    std::vector<int> imageInNetwork;
    std::vector<int> imageNetworkPosition;  // -1 outside the network
    std::vector<int> tiePointPoint, pointTiePoint;  // -1 for none
    std::vector<int> imageMatchCount;  // adjusted tie points that the image observes
    std::vector<Obs> residuals;
    std::vector<InteriorOrientation> cameras;
    std::mt19937_64 randomEngine;
};

}
