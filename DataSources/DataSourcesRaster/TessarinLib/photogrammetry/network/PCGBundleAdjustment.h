#pragma once
#include <cstdlib>
#include <cstring>
#include <memory>
#include <utility>
#include <vector>
#include "photogrammetry/network/NetworkRecords.h"

inline namespace tessarin {

// Adjusts cameras, poses and points together: Levenberg-Marquardt, each step solved by preconditioned conjugate gradients. The pointer
// members refer to borrowed arrays; `interior`, `exterior` and `objectPoints` are adjusted in place. During `run`, `observations` and
// `priorInterior` are scaled, too.
class TESSARIN_API PCGBundleAdjustment {
public:
    // Initially zeros, aligned to 64 bytes, with padding at the end: points are read four lanes at a time.
    template <class T> class Storage {
    public:
        bool obtain(size_t count) {
            const size_t bytes = (count * sizeof(T) + 127) / 64 * 64;
            data.reset(static_cast<T*>(std::aligned_alloc(64, bytes)));
            length = data ? count : 0;
            if (data) std::memset(static_cast<void*>(data.get()), 0, bytes);
            return bool(data);
        }
        void release() { data.reset(); length = 0; }
        T& operator[](size_t index) { return data.get()[index]; }
        const T& operator[](size_t index) const { return data.get()[index]; }
        T* get() { return data.get(); }
        const T* get() const { return data.get(); }
        size_t size() const { return length; }
    private:
        struct Free { void operator()(void* memory) const { std::free(memory); } };
        std::unique_ptr<T, Free> data;
        size_t length = 0;
    };

    PCGBundleAdjustment() = default;
    PCGBundleAdjustment(const PCGBundleAdjustment&) = delete;
    PCGBundleAdjustment& operator=(const PCGBundleAdjustment&) = delete;
    virtual ~PCGBundleAdjustment() = default;

    bool reserve(int maxObservations, int maxImages, int maxCameras, int maxPoints);
    int run();  // the whole adjustment; reserved storage grows if necessary. Returns 0, or 2 if nothing improved
    int allocate();  // index and storage for the present counts; returns 1, or 0 if out of memory
    void computeSceneScale();
    void scaleScene();
    void computeFocalScale();
    void scaleInterior();
    void restoreScale();
    bool optimize();
    void releaseStorage();

    // The observation model.
    double computeResiduals();
    void distort(float x, float y, float z, double k1, double k2, double k3, double p1, double p2, float& xd, float& yd) const;
    double priorCost();
    double trialResiduals();
    double trialPriorCost();
    void computeJacobians();
    void applyStep();

    // The normal equations.
    void buildNormalEquations();
    void buildGroupBlocks();
    void buildPointBlocks();
    void solveStep();
    void buildPreconditioner();
    void applyPreconditioner();
    void multiplyJacobian();
    void multiplyNormalMatrix();
    double focalPriorCurvature();
    double distortionPriorCurvature();
    void subtractScaled(double alpha);
    void updateDirection(double beta);

    bool focalPriorOn = false, distortionPriorOn = false;
    double focalScale = 1.0, sceneScale = 1.0;
    double focalPriorWeight = 0.0, distortionPriorWeight = 0.0;
    int nImages = 0;
    ExteriorOrientation* exterior = nullptr;
    int nCameras = 0;
    InteriorOrientation* interior = nullptr;
    InteriorOrientation* priorInterior = nullptr;  // one per camera, or null
    int* imageCamera = nullptr;
    int nPoints = 0;
    Point3D* objectPoints = nullptr;
    int nObservations = 0;
    Obs* observations = nullptr;
    int* observationImage = nullptr;
    int* observationPoint = nullptr;
    std::vector<std::pair<int, int>> observationPairs;  // image and point of each observation
    Storage<Obs> obsResiduals, trialObsResiduals;
    int nParameters = 0, cameraParameterCount = 0, imageParameterCount = 0;
    int maxFailures = 15;
    double tolerance = 0.001;
    int iterationLimit = 50;
    int imageLanes = 0, cameraLanes = 0, pointLanes = 0;
    Storage<double> imageBlockInverses, schurInverses, crossInverses, groupWork, cameraWork;
    Storage<float> laneProducts;
    Storage<int> rankInImage, rankInPoint, imageObsStart, pointObsStart, cameraImageCount, imageRankInCamera;
    Storage<int> groupBlockStart, groupBlockSize, groupParameterStart;
    Storage<float> imageJacobian, cameraJacobian, pointJacobian;
    Storage<double> step, blockDiagonal, diagonal;
    Storage<float> gradient, cgResidual, cgPreconditioned, cgDirection, scaledDirection, normalDirection;
    double damping = 0.0;
    Storage<int> pointCounter, imageCounter, cameraCounter;

private:
    struct Counts { int observations = 0, images = 0, cameras = 0, points = 0; };
    bool obtainStorage(const Counts& counts);
    void begin();
    void buildIndex();
    int imageStart(int image) const { return groupParameterStart[imageCamera[image]] + 6 * imageRankInCamera[image]; }
    int cameraStart(int camera) const { return groupParameterStart[camera] + 6 * cameraImageCount[camera]; }
    int pointStart(int point) const { return 6 * nImages + 8 * nCameras + 3 * point; }
    int imagePosition(int observation) const { return imageObsStart[observationPairs[observation].first] + rankInImage[observation]; }
    int pointPosition(int observation) const { return pointObsStart[observationPairs[observation].second] + rankInPoint[observation]; }
    // The change of the residuals along the search direction, (x, y) per observation. It shares the storage of the trial residuals, which
    // are computed after its last use.
    Obs* jacobianDirection() { return trialObsResiduals.get(); }
    struct Rows { int image, point; size_t position; const float *ofImage, *ofCamera, *ofPoint; };  // of the Jacobian, for one observation
    Rows rowsOf(int observation) const;
    Obs timesDirection(const Rows& rows) const;
    template <class PairOf> void addTransposed(float* sums, PairOf pairOf);  // the transposed rows times pairOf(observation, rows)
    template <class Change> void eachPrior(Change change) const;  // (camera, parameter of the camera, weight)

    Counts reserved;
};

}
