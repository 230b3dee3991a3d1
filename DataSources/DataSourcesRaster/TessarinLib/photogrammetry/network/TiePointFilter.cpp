#include <algorithm>
#include "photogrammetry/network/FreeNetworkBuilder.h"
#include "photogrammetry/network/ModelEstimator.h"

inline namespace tessarin {

int32_t FreeNetworkBuilder::RANSACFilter(double threshold, std::vector<int>& rejectedTiePoints, ITrackCancel* tracker, RasterStatusHelper& status) {
    constexpr size_t tooFew = 20;  // to tell good from bad
    FundamentalMatrixEstimator estimator(&randomEngine, 8, 9, false);
    for (int i = 0; i < numImages; ++i) {
        status.FirePosition(i);
        for (const auto& [j, count] : imagePairs[i]) {
            if (j <= i) continue;
            if (mustStop(tracker)) return E_ABORT;
            std::vector<Obs> first, second;
            std::vector<int> common;
            findTiePointsInCommon(i, j, first, second, common);
            if (first.size() != common.size() || second.size() != common.size()) continue;  // one seen twice in an image
            std::vector<int> mask(common.size());
            double model[9];
            if (common.size() > tooFew) estimator.robustFit(first, second, model, mask.data(), threshold, 0.99, 2000);
            for (size_t k = 0; k < common.size(); ++k) if (!mask[k]) rejectedTiePoints.push_back(common[k]);
        }
    }
    return S_OK;
}

void FreeNetworkBuilder::FundementalRansac(std::vector<Obs> first, std::vector<Obs> second, bool* inlierFlags, double threshold) {
    std::mt19937_64 engine;
    FundamentalMatrixEstimator estimator(&engine, 8, 9, false);
    std::vector<int> mask(second.size());
    double model[9];
    estimator.robustFit(first, second, model, mask.data(), threshold, 0.99, 2000);
    std::copy(mask.begin(), mask.end(), inlierFlags);
}

}
