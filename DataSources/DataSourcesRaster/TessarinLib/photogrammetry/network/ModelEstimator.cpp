#include "photogrammetry/network/ModelEstimator.h"
#include <algorithm>
#include <cmath>
#include "photogrammetry/network/RandomIndex.h"

inline namespace tessarin {

namespace {

bool collinear(const Obs& i, const Obs& j, const Obs& k) {
    const float area = i.y * (k.x - j.x) + i.x * (j.y - k.y) + (j.x * k.y - j.y * k.x);
    return std::abs(double(area)) < 0.01;
}

bool lastOnALine(const std::vector<Obs>& points, size_t i) {
    for (size_t j = 0; j < i; ++j)
        for (size_t k = 0; k < j; ++k)
            if (collinear(points[i], points[j], points[k])) return true;
    return false;
}

int countCommonInliers(const int* a, const int* b, int n) {
    int count = 0;
    for (int i = 0; i < n; ++i) if (a[i] == b[i]) count += b[i];
    return count;
}

// The number of iterations that finds a sample without outliers with the given probability; at most `now`.
int iterationsNeeded(double confidence, double outliers, int sampleSize, int now) {
    constexpr double least = 0x1p-1024;
    const double miss = std::max(1 - std::clamp(confidence, 0.0, 1.0), least);
    const double spoilt = 1 - std::pow(1 - std::clamp(outliers, 0.0, 1.0), sampleSize);
    if (spoilt < least) return 0;
    const double a = std::log(miss), b = std::log(spoilt);
    return b >= 0 || -a >= now * -b ? now : int(a / b + 1);
}

template <class T> void selectInliers(const std::vector<Obs>& first, const std::vector<T>& second, const int* mask,
                                      std::vector<Obs>& inFirst, std::vector<T>& inSecond) {
    inFirst.clear();
    inSecond.clear();
    for (size_t i = 0; i < first.size(); ++i)
        if (mask[i] == 1) { inFirst.push_back(first[i]); inSecond.push_back(second[i]); }
}
}

template <class T> int ModelEstimator<T>::fitModel(std::vector<Obs> first, std::vector<T> second, double* model) {
    return computeModel(first, second, model);
}

template <class T> bool ModelEstimator<T>::robustFit(std::vector<Obs> first, std::vector<T> second, double* model, int* mask,
                                                     double threshold, double confidence, int maxIterations) {
    const int n = int(first.size());
    if (first.size() != second.size() || n < sampleSize) return false;
    std::vector<int> bestMask(mask, mask + n), trialMask(n);
    std::vector<double> trial(modelSize), residuals(n);
    std::vector<Obs> sampleFirst;
    std::vector<T> sampleSecond;
    int best = 0, limit = maxIterations;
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
        if (!computeModel(n > sampleSize ? sampleFirst : first, n > sampleSize ? sampleSecond : second, trial.data())) continue;
        const int count = countInliers(first, second, trial.data(), residuals.data(), trialMask.data(), threshold);
        if (count <= std::max(best, sampleSize - 1)) continue;
        best = count;
        bestMask = trialMask;
        std::copy(trial.begin(), trial.end(), model);
        limit = iterationsNeeded(confidence, double(n - count) / n, sampleSize, limit);
    }
    if (best == 0) return false;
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

template <class T> int ModelEstimator<T>::refineOnInliers(const std::vector<Obs>& first, const std::vector<T>& second, int* mask,
                                                          double* model, int maxPasses, int minInliers, double threshold) {
    const int n = int(first.size());
    int count = int(std::count(mask, mask + n, 1));
    std::vector<int> saved(mask, mask + n);
    std::vector<double> trial(modelSize), residuals(n);
    std::vector<Obs> inFirst;
    std::vector<T> inSecond;
    for (int pass = 0; pass < maxPasses; ++pass) {
        selectInliers(first, second, mask, inFirst, inSecond);
        if (!computeModel(inFirst, inSecond, trial.data())) break;
        const int found = countInliers(first, second, trial.data(), residuals.data(), mask, threshold);
        const bool changed = found != count || countCommonInliers(saved.data(), mask, n) != found;
        count = found;
        if (found <= minInliers || !changed) break;
        saved.assign(mask, mask + n);
        std::copy(trial.begin(), trial.end(), model);
    }
    return count;
}

template <class T> int ModelEstimator<T>::optimizeLocally(const std::vector<Obs>& first, const std::vector<T>& second, int* mask,
                                                          double* model, int iterations, int refinePasses, int minInliers,
                                                          double threshold) {
    const int n = int(first.size());
    int inliers = int(std::count(mask, mask + n, 1));
    if (inliers < sampleSize) return inliers;
    std::vector<double> trial(modelSize), residuals(n);
    std::vector<int> trialMask(n);
    std::vector<Obs> inFirst, sampleFirst;
    std::vector<T> inSecond, sampleSecond;
    selectInliers(first, second, mask, inFirst, inSecond);
    for (int iteration = 0; iteration < iterations; ++iteration) {
        const int size = std::max(sampleSize, inliers / 4);
        checkEachDraw = size <= 20;
        sampleFirst.clear();
        sampleSecond.clear();
        if (!drawSample(inFirst, inSecond, sampleFirst, sampleSecond, size, 1000)) break;
        if (!computeModel(sampleFirst, sampleSecond, trial.data())) continue;
        if (countInliers(first, second, trial.data(), residuals.data(), trialMask.data(), threshold) <= minInliers) continue;
        const int refined = refineOnInliers(first, second, trialMask.data(), trial.data(), refinePasses, minInliers, threshold);
        if (refined <= inliers) continue;
        selectInliers(first, second, trialMask.data(), inFirst, inSecond);
        std::copy(trialMask.begin(), trialMask.end(), mask);
        std::copy(trial.begin(), trial.end(), model);
        inliers = refined;
        iteration = 0;  // an improvement restarts the count
    }
    return inliers;
}

template <class T> bool ModelEstimator<T>::drawSample(const std::vector<Obs>& first, const std::vector<T>& second,
                                                      std::vector<Obs>& sampleFirst, std::vector<T>& sampleSecond, int count,
                                                      int maxAttempts) {
    std::vector<int> drawn;
    drawn.reserve(count);
    int attempts = 0;
    while (attempts < maxAttempts) {
        while (int(drawn.size()) < count && attempts < maxAttempts) {
            const int index = randomIndex(*randomEngine, int(first.size()));
            if (std::find(drawn.begin(), drawn.end(), index) != drawn.end()) continue;
            sampleFirst.push_back(first[index]);
            sampleSecond.push_back(second[index]);
            if (checkEachDraw && lastOnALine(sampleFirst, sampleFirst.size() - 1)) {
                sampleFirst.pop_back();
                sampleSecond.pop_back();
                ++attempts;
            } else drawn.push_back(index);
        }
        if (int(drawn.size()) < count) return false;
        bool spoilt = false;
        if (!checkEachDraw) for (size_t i = 2; i < sampleFirst.size() && !spoilt; ++i) spoilt = lastOnALine(sampleFirst, i);
        if (!spoilt) return true;
        if (++attempts >= maxAttempts) return false;
        sampleFirst.clear();
        sampleSecond.clear();
        drawn.clear();
    }
    return false;
}

template class ModelEstimator<Obs>;
template class ModelEstimator<Point3D>;

}
