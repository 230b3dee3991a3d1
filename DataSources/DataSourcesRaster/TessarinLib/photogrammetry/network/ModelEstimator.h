#pragma once
#include <random>
#include <vector>
#include "photogrammetry/network/NetworkRecords.h"

inline namespace tessarin {

// Finds the model that fits most pairs of an image observation and a T (RANSAC). The random engine is borrowed and advances with every
// draw. Masks contain 1 for an inlier and 0 for an outlier; models have modelSize doubles. Functions that return an integer return the
// number of inliers, except fitModel and computeModel: 1, or 0 if there is no model. The network builders do not use fitModel and
// optimizeLocally.
template <class T> class ModelEstimator {
public:
    ModelEstimator(std::mt19937_64* randomEngine, int sampleSize, int modelSize, bool checkEachDraw)
        : randomEngine(randomEngine), sampleSize(sampleSize), modelSize(modelSize), checkEachDraw(checkEachDraw) {}

    virtual int fitModel(std::vector<Obs> first, std::vector<T> second, double* model);
    virtual bool robustFit(std::vector<Obs> first, std::vector<T> second, double* model, int* mask, double threshold, double confidence,
                           int maxIterations);
    virtual void computeResiduals(const std::vector<Obs>& first, const std::vector<T>& second, const double* model, double* residuals) = 0;
    virtual int countInliers(const std::vector<Obs>& first, const std::vector<T>& second, const double* model, double* residuals, int* mask,
                             double threshold);
    virtual int refineOnInliers(const std::vector<Obs>& first, const std::vector<T>& second, int* mask, double* model, int maxPasses,
                                int minInliers, double threshold);
    virtual int optimizeLocally(const std::vector<Obs>& first, const std::vector<T>& second, int* mask, double* model, int iterations,
                                int refinePasses, int minInliers, double threshold);
    virtual bool drawSample(const std::vector<Obs>& first, const std::vector<T>& second, std::vector<Obs>& sampleFirst,
                            std::vector<T>& sampleSecond, int count, int maxAttempts);
    virtual int computeModel(const std::vector<Obs>& first, const std::vector<T>& second, double* model) = 0;

    std::mt19937_64* randomEngine;
    int sampleSize, modelSize;
    bool checkEachDraw;  // tests for collinear points after every drawn pair, not once per sample

protected:
    ~ModelEstimator() = default;
};
extern template class ModelEstimator<Obs>;
extern template class ModelEstimator<Point3D>;

class FundamentalMatrixEstimator final : public ModelEstimator<Obs> {  // 8 pairs, 9 doubles: F row by row, the last is 1
public:
    using ModelEstimator::ModelEstimator;
    void computeResiduals(const std::vector<Obs>& first, const std::vector<Obs>& second, const double* model, double* residuals) override;
    int computeModel(const std::vector<Obs>& first, const std::vector<Obs>& second, double* model) override;
};

class PnPEstimator final : public ModelEstimator<Point3D> {  // 6 pairs, 13 doubles: focal length, translation, rotation
public:
    using ModelEstimator::ModelEstimator;
    void computeResiduals(const std::vector<Obs>& first, const std::vector<Point3D>& second, const double* model,
                          double* residuals) override;
    int computeModel(const std::vector<Obs>& first, const std::vector<Point3D>& second, double* model) override;
};

class P3PEstimator final : public ModelEstimator<Point3D> {  // 4 pairs, 12 doubles: [R t] row by row
public:
    using ModelEstimator::ModelEstimator;
    void computeResiduals(const std::vector<Obs>& first, const std::vector<Point3D>& second, const double* model,
                          double* residuals) override;
    int computeModel(const std::vector<Obs>& first, const std::vector<Point3D>& second, double* model) override;
    double focalLength = 0;
};

class DLTEstimator final : public ModelEstimator<Point3D> {  // 6 pairs, 12 doubles: the projection row by row, the last is 1
public:
    using ModelEstimator::ModelEstimator;
    void computeResiduals(const std::vector<Obs>& first, const std::vector<Point3D>& second, const double* model,
                          double* residuals) override;
    int computeModel(const std::vector<Obs>& first, const std::vector<Point3D>& second, double* model) override;
};

bool solveFundamentalLinear(const std::vector<Obs>& first, const std::vector<Obs>& second, double fundamental[9]);
void solveProjectionDLT(const std::vector<Obs>& image, const std::vector<Point3D>& points, double projection[12]);
// +1 or -1: the third coordinate of a projected point, times this sign, is positive in front of the camera.
double depthSign(const double projection[12]);
void poseFromProjection(double projection[12], double calibration[9], double rotation[9], double translation[3]);

}
