/*
 * Fits a model to pairs of which many may be wrong: small random samples give trial models, and
 * the one that agrees with the most pairs wins. robustFit draws a sample, has the subclass compute
 * a model from it, counts the inliers among all pairs and shortens the search as the best count
 * rises. refineOnInliers fits again to the inliers of a given mask, and optimizeLocally joins both
 * ideas by sampling among the inliers. Calls share checkEachDraw and the random engine, so one
 * estimator cannot serve two threads at once.
 */
#include "photogrammetry/network/ModelEstimator.h"
#include <algorithm>
#include <cmath>
#include "photogrammetry/network/RandomIndex.h"

inline namespace tessarin {

namespace {

// The expression is twice the signed area of the triangle, so the limit is in squared image units.
// (0, 0), (1, 0) and (2, 0.005) give 0.005 and count as a line.
bool areCollinear(const Obs& i, const Obs& j, const Obs& k) {
    const float area = i.y * (k.x - j.x) + i.x * (j.y - k.y) + (j.x * k.y - j.y * k.x);
    return std::abs(double(area)) < 0.01;
}

bool isOnEarlierLine(const std::vector<Obs>& points, size_t i) {
    for (size_t j = 0; j < i; ++j)
        for (size_t k = 0; k < j; ++k)
            if (areCollinear(points[i], points[j], points[k])) return true;
    return false;
}

// Relies on masks of 0 and 1: equal entries add b[i], so a shared outlier adds 0.
int countCommonInliers(const int* a, const int* b, int n) {
    int count = 0;
    for (int i = 0; i < n; ++i) if (a[i] == b[i]) count += b[i];
    return count;
}

// The number of iterations that finds a sample without outliers with the given probability; at most `currentLimit`.
int iterationsNeeded(double confidence, double outlierShare, int sampleSize, int currentLimit) {
    constexpr double minProbability = 0x1p-1024;
    const double missProbability = std::max(1 - std::clamp(confidence, 0.0, 1.0), minProbability);
    const double outlierProbability = 1 - std::pow(1 - std::clamp(outlierShare, 0.0, 1.0), sampleSize);
    // Without outliers one sample is enough, and 0 ends the caller's loop.
    if (outlierProbability < minProbability) return 0;
    const double a = std::log(missProbability), b = std::log(outlierProbability);
    // The ratio is compared before it is converted, as it may not fit in an int; b is 0 when
    // almost no sample is free of outliers. Confidence 0.99, half outliers and samples of 4 give
    // log(0.01) / log(0.9375) = 71.4, so 72 iterations.
    return b >= 0 || -a >= currentLimit * -b ? currentLimit : int(a / b + 1);
}

template <class T> void selectInliers(const std::vector<Obs>& first, const std::vector<T>& second, const int* mask,
                                      std::vector<Obs>& firstInliers, std::vector<T>& secondInliers) {
    firstInliers.clear();
    secondInliers.clear();
    for (size_t i = 0; i < first.size(); ++i)
        if (mask[i] == 1) { firstInliers.push_back(first[i]); secondInliers.push_back(second[i]); }
}
}

template <class T> int ModelEstimator<T>::fitModel(std::vector<Obs> first, std::vector<T> second, double* model) {
    return computeModel(first, second, model);
}

// On false, model and mask are unchanged. On true, model comes from the best sample alone and has
// not been fitted again to all its inliers.
template <class T> bool ModelEstimator<T>::robustFit(std::vector<Obs> first, std::vector<T> second, double* model, int* mask,
                                                     double threshold, double confidence, int maxIterations) {
    const int n = int(first.size());
    if (first.size() != second.size() || n < sampleSize) return false;
    std::vector<int> bestMask(mask, mask + n), trialMask(n);
    std::vector<double> trialModel(modelSize), residuals(n);
    std::vector<Obs> sampleFirst;
    std::vector<T> sampleSecond;
    int bestCount = 0, limit = maxIterations;
    if (n == sampleSize) limit = std::min(limit, 1);  // every sample is the whole list
    for (int iteration = 0; iteration < limit; ++iteration) {
        if (n > sampleSize) {
            checkEachDraw = sampleSize <= 20;
            sampleFirst.clear();
            sampleSecond.clear();
            if (!drawSample(first, second, sampleFirst, sampleSecond, sampleSize, 300)) {
                if (iteration == 0) return false;
                break;
            }
        }
        if (!computeModel(n > sampleSize ? sampleFirst : first, n > sampleSize ? sampleSecond : second, trialModel.data())) continue;
        const int count = countInliers(first, second, trialModel.data(), residuals.data(), trialMask.data(), threshold);
        // A model must beat the best so far and explain at least as many pairs as a sample has:
        // with samples of 8, the first one accepted needs 8 inliers.
        if (count <= std::max(bestCount, sampleSize - 1)) continue;
        bestCount = count;
        bestMask = trialMask;
        std::copy(trialModel.begin(), trialModel.end(), model);
        limit = iterationsNeeded(confidence, double(n - count) / n, sampleSize, limit);
    }
    if (bestCount == 0) return false;
    std::copy(bestMask.begin(), bestMask.end(), mask);
    return true;
}

template <class T> int ModelEstimator<T>::countInliers(const std::vector<Obs>& first, const std::vector<T>& second, const double* model,
                                                       double* residuals, int* mask, double threshold) {
    computeResiduals(first, second, model, residuals);
    int count = 0;
    for (size_t i = 0; i < first.size(); ++i) count += mask[i] = residuals[i] <= threshold;
    return count;
}

// Alternates between fitting to the inliers and finding the inliers again until the set no longer
// changes. The mask and the count come from the last model tested, while model is replaced only by
// one that changed the set and kept more than minInliers, so the caller must check the count.
template <class T> int ModelEstimator<T>::refineOnInliers(const std::vector<Obs>& first, const std::vector<T>& second, int* mask,
                                                          double* model, int maxPasses, int minInliers, double threshold) {
    const int n = int(first.size());
    int count = int(std::count(mask, mask + n, 1));
    std::vector<int> oldMask(mask, mask + n);
    std::vector<double> trialModel(modelSize), residuals(n);
    std::vector<Obs> firstInliers;
    std::vector<T> secondInliers;
    for (int pass = 0; pass < maxPasses; ++pass) {
        selectInliers(first, second, mask, firstInliers, secondInliers);
        if (!computeModel(firstInliers, secondInliers, trialModel.data())) break;
        const int newCount = countInliers(first, second, trialModel.data(), residuals.data(), mask, threshold);
        // The count alone misses an exchange: inliers 1, 2, 3 and then 1, 2, 4 are 3 both times,
        // but only 2 are common.
        const bool changed = newCount != count || countCommonInliers(oldMask.data(), mask, n) != newCount;
        count = newCount;
        if (newCount <= minInliers || !changed) break;
        oldMask.assign(mask, mask + n);
        std::copy(trialModel.begin(), trialModel.end(), model);
    }
    return count;
}

template <class T> int ModelEstimator<T>::optimizeLocally(const std::vector<Obs>& first, const std::vector<T>& second, int* mask,
                                                          double* model, int iterations, int refinePasses, int minInliers,
                                                          double threshold) {
    const int n = int(first.size());
    int inlierCount = int(std::count(mask, mask + n, 1));
    if (inlierCount < sampleSize) return inlierCount;
    std::vector<double> trialModel(modelSize), residuals(n);
    std::vector<int> trialMask(n);
    std::vector<Obs> firstInliers, sampleFirst;
    std::vector<T> secondInliers, sampleSecond;
    selectInliers(first, second, mask, firstInliers, secondInliers);
    for (int iteration = 0; iteration < iterations; ++iteration) {
        // 100 inliers give samples of 25, which are tested once as a whole; 20 inliers with a
        // sampleSize of 8 give samples of 8, tested after each draw.
        const int size = std::max(sampleSize, inlierCount / 4);
        checkEachDraw = size <= 20;
        sampleFirst.clear();
        sampleSecond.clear();
        if (!drawSample(firstInliers, secondInliers, sampleFirst, sampleSecond, size, 1000)) break;
        if (!computeModel(sampleFirst, sampleSecond, trialModel.data())) continue;
        if (countInliers(first, second, trialModel.data(), residuals.data(), trialMask.data(), threshold) <= minInliers) continue;
        const int count = refineOnInliers(first, second, trialMask.data(), trialModel.data(), refinePasses, minInliers, threshold);
        // The loop ends in spite of the restarts below, because each one needs more inliers than
        // before and there are at most n.
        if (count <= inlierCount) continue;
        selectInliers(first, second, trialMask.data(), firstInliers, secondInliers);
        std::copy(trialMask.begin(), trialMask.end(), mask);
        std::copy(trialModel.begin(), trialModel.end(), model);
        inlierCount = count;
        iteration = 0;  // an improvement restarts the count
    }
    return inlierCount;
}

// Appends `count` different pairs, no three of them collinear in the image, to lists that must be
// empty. `first` must have at least `count` pairs, since a repeated index is drawn again without
// using up an attempt.
template <class T> bool ModelEstimator<T>::drawSample(const std::vector<Obs>& first, const std::vector<T>& second,
                                                      std::vector<Obs>& sampleFirst, std::vector<T>& sampleSecond, int count,
                                                      int maxAttempts) {
    std::vector<int> indexes;
    indexes.reserve(count);
    int attempts = 0;
    while (attempts < maxAttempts) {
        while (int(indexes.size()) < count && attempts < maxAttempts) {
            const int index = randomIndex(*randomEngine, int(first.size()));
            if (std::find(indexes.begin(), indexes.end(), index) != indexes.end()) continue;
            sampleFirst.push_back(first[index]);
            sampleSecond.push_back(second[index]);
            if (checkEachDraw && isOnEarlierLine(sampleFirst, sampleFirst.size() - 1)) {
                sampleFirst.pop_back();
                sampleSecond.pop_back();
                ++attempts;
            } else indexes.push_back(index);
        }
        if (int(indexes.size()) < count) return false;
        bool isCollinear = false;
        if (!checkEachDraw) for (size_t i = 2; i < sampleFirst.size() && !isCollinear; ++i) isCollinear = isOnEarlierLine(sampleFirst, i);
        if (!isCollinear) return true;
        if (++attempts >= maxAttempts) return false;
        sampleFirst.clear();
        sampleSecond.clear();
        indexes.clear();
    }
    return false;
}

// The member templates are defined here and not in the header, so another T needs its own line
// here.
template class ModelEstimator<Obs>;
template class ModelEstimator<Point3D>;

}
