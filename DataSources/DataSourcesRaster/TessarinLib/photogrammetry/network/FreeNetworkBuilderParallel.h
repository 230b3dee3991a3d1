#pragma once
#include "photogrammetry/network/FreeNetworkBuilder.h"

inline namespace tessarin {

// Orients large image sets block by block on all cores and merges the blocks: BuildNetworkParallel one after the other,
// BuildNetworkParallelByOrder the best ones first. Both return the number of oriented images, or E_ABORT. With mode 0, the result is in the
// coordinate system of `positions`, which must have an element for each image. All other modes ignore `positions`, and
// BuildNetworkParallelByOrder then orients no image. leftOut: receives the indexes of the images that are not oriented.
class TESSARIN_API FreeNetworkBuilderParallel {
public:
    FreeNetworkBuilderParallel() = default;
    FreeNetworkBuilderParallel(int numImages, int numTiePoints, int numObs, const Obs* obs, const int* obsImage, const int* obsTiePoint,
                               const std::vector<int>& imageCameraIndex, bool useCameraList,
                               const std::vector<InteriorOrientation>& cameras, int maxNetworkImages,
                               const ConfigIncrementalBuilder& config);
    FreeNetworkBuilderParallel(const FreeNetworkBuilderParallel& other) = default;
    FreeNetworkBuilderParallel& operator=(const FreeNetworkBuilderParallel& other) = default;
    virtual ~FreeNetworkBuilderParallel();

    void releaseNetwork();
    int BuildNetworkParallel(std::vector<Point3D>& positions, int mode, int blockSize, std::vector<int>& leftOut, ITrackCancel* tracker,
                             RasterStatusHelper& status, bool showProgress);
    int BuildNetworkParallelByOrder(std::vector<Point3D>& positions, int mode, int blockSize, std::vector<int>& leftOut,
                                    ITrackCancel* tracker, RasterStatusHelper& status, bool showProgress);
    std::vector<int> returnImageInNetwork() { return imageInNetwork; }
    std::vector<ExteriorOrientation> returnImages() { return imageOrientations; }

private:
    friend struct FreeNetworkBuilderTest;
    friend struct TiePointIndex;

    void initializeNetwork();
    void GenerateNetworkAdjustmentData(const std::vector<int>& block, const std::vector<Point3D>& positions, int& tiePoints,
                                       std::vector<Obs>& blockObs, std::vector<int>& blockObsTiePoint, std::vector<int>& blockObsImage,
                                       std::vector<int>& blockImageCamera, std::vector<InteriorOrientation>& blockCameras,
                                       std::vector<Point3D>& blockPositions);
    void SetNetworkResultsBySequence(const std::vector<FreeNetworkBuilder::BlockStatistics>& statistics,
                                     const std::vector<std::vector<InteriorOrientation>>& cameras,
                                     const std::vector<std::vector<int>>& images,
                                     const std::vector<std::vector<ExteriorOrientation>>& orientations, int blockSize,
                                     std::vector<int>& isMerged);

    struct BlockResult;
    BlockResult buildBlock(const std::vector<int>& block, const std::vector<Point3D>& positions, int mode, ITrackCancel* tracker,
                           RasterStatusHelper& status);
    bool buildBlocks(const std::vector<Point3D>& positions, int mode, int blockSize, ITrackCancel* tracker, RasterStatusHelper& status,
                     bool showProgress,
                     std::vector<BlockResult>& results);  // false if cancelled
    void mergeImages(const std::vector<int>& images, const std::vector<ExteriorOrientation>& orientations, std::vector<int>& isMerged);
    int finish(const std::vector<int>& isMerged, std::vector<int>& leftOut);

    bool useCameraList = false;
    ConfigIncrementalBuilder config;
    int maxNetworkImages = 4000;
    int numImages = 0, numTiePoints = 0, numObs = 0;
    const Obs* obs = nullptr;
    const int* obsTiePoint = nullptr;
    const int* obsImage = nullptr;
    std::vector<int> imageCameraIndex;
    std::vector<InteriorOrientation> cameras;
    std::vector<std::vector<std::pair<int, int>>> imagePairs;
    std::vector<std::vector<int>> imageObs;
    int maxImageObsCount = 0;
    std::vector<std::vector<int>> tiePointImages, tiePointObs;
    std::vector<int> imageInNetwork;
    std::vector<ExteriorOrientation> imageOrientations;
};

}
