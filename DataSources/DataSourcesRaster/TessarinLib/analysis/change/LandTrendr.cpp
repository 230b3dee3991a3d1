#include "analysis/change/LandTrendr.h"
#include <algorithm>
#include <cmath>

inline namespace tessarin {

namespace RasterUtil {

namespace {

struct YearlySeries {
    std::vector<std::vector<double>> values;  // per year: a value per band
    std::vector<double> x, y;  // of the segmentation band, without spikes
    std::vector<int32_t> slices;
};

struct Simplification {
    double recovery, recoveryThreshold;
};

// Models from all vertices down to the two ends.
HRESULT modelSequence(const YearlySeries& years, const std::vector<int32_t>& vertices, const Simplification& rules,
                      std::vector<RegressionInfo>& models) {
    models.reserve(vertices.size() - 1);
    std::vector<int32_t> current = vertices;
    for (;;) {
        BestFitModel trace;
        const int32_t count = int32_t(current.size());
        RETURN_IF_FAILED(FindBestTrace(years.x, years.y, current, count - 1, trace));
        RegressionInfo& model = models.emplace_back();
        RETURN_IF_FAILED(CalcFittingStats3(years.y, trace.fittedValues, 2 * count - 3, model));
        model.vertices = current;
        model.vertexValues = std::move(trace.vertexValues);
        model.segmentSlopes = std::move(trace.segmentSlopes);
        if (count == 2) return S_OK;
        TakeOutWeakest2Info simpler;
        RETURN_IF_FAILED(TakeOutWeakest2(model, years.x, years.y, current, model.vertexValues, count, int32_t(years.x.size()), simpler,
                                         rules.recovery, rules.recoveryThreshold));
        current = std::move(simpler.vertices);
    }
}

std::vector<double> describe(const YearlySeries& years, const std::vector<double>& fittedValues, size_t first, size_t last) {
    const double rise = fittedValues[last] - fittedValues[first], slope = rise / (years.x[last] - years.x[first]);
    double error = 0;
    for (size_t i = first; i <= last; ++i) error += (years.y[i] - fittedValues[i]) * (years.y[i] - fittedValues[i]);
    return {slope, fittedValues[first] - slope * years.x[first], std::sqrt(error / double(last - first + 1)), rise};
}

}

HRESULT LandTrendrRegression(const Observations& observations, const wchar_t* compositeDate, double bestModelProportion,
                             int32_t maxSegments, int32_t minObservations, double spikeThreshold, int32_t vertexCountOvershoot,
                             double recoveryThreshold, double pValueThreshold, int16_t preventOneYearRecovery, int16_t recoveryIncreasing,
                             int32_t startYear, int32_t endYear, const std::vector<double>& sliceTimes, int32_t segmentationBand,
                             int32_t outputBand, std::vector<TrendSegment>& segments, int16_t fitAllBands) {
    if (!compositeDate || !*compositeDate) return E_POINTER;
    return guarded([&] {
        segments.clear();
        const int32_t sliceCount = int32_t(sliceTimes.size());
        const int32_t maxVertices = int32_t(std::min<int64_t>(int64_t(maxSegments) + 1, INT32_MAX));
        const double recovery = recoveryIncreasing ? 1 : -1;
        const auto isMissing = [](const std::vector<double>& values, int32_t band) {
            return band >= 0 && size_t(band) < values.size() && !std::isfinite(values[size_t(band)]);
        };
        Observations seen;
        seen.reserve(observations.size());
        for (const auto& observation : observations)
            if (!isMissing(observation.second, segmentationBand) && !isMissing(observation.second, outputBand)) seen.push_back(observation);
        YearlySeries years;
        RETURN_IF_FAILED(PopulateYearlyData(seen, startYear, endYear, sliceTimes, compositeDate, years.values, years.x, years.slices));
        const int32_t count = int32_t(years.x.size());
        if (count == 0 || count < minObservations) return E_FAIL;
        for (const auto& values : years.values) {
            if (segmentationBand < 0 || size_t(segmentationBand) >= values.size()) return E_INVALIDARG;
            years.y.push_back(values[size_t(segmentationBand)]);
        }

        std::vector<int32_t> vertices;
        RETURN_IF_FAILED(Desawtooth(years.y, spikeThreshold));
        RETURN_IF_FAILED(FindVertices(years.x, years.y, vertices, maxVertices, vertexCountOvershoot, recovery, preventOneYearRecovery));
        RETURN_IF_FAILED(VetVerts3(years.x, years.y, vertices, maxVertices, recovery));
        if (vertices.size() < 2) return E_FAIL;

        const bool isSameBand = outputBand == segmentationBand;
        if (vertices.size() == 2) {
            const double rise = years.y.back() - years.y.front(), slope = rise / (years.x.back() - years.x.front());
            TrendSegment& segment = segments.emplace_back(std::pair(0, sliceCount - 1), std::vector<std::vector<double>>());
            if (isSameBand) segment.second.push_back({slope, years.y.front() - slope * years.x.front(), 0, rise});
        } else {
            std::vector<RegressionInfo> models;
            RETURN_IF_FAILED(modelSequence(years, vertices, {recovery, recoveryThreshold}, models));
            int32_t modelIndex = -1;
            RETURN_IF_FAILED(PickBestModel6(models, modelIndex, bestModelProportion, pValueThreshold));
            if (modelIndex < 0) return E_FAIL;
            const RegressionInfo& model = models[size_t(modelIndex)];
            vertices = model.vertices;
            if (int64_t(vertices.size()) > maxVertices) return E_FAIL;
            for (int32_t k = 0; size_t(k) + 1 < vertices.size(); ++k) {
                std::pair<int32_t, int32_t> range;
                RETURN_IF_FAILED(CalculateFittingRange(years.slices, vertices, k, k + 1, sliceCount, range.first, range.second));
                TrendSegment& segment = segments.emplace_back(range, std::vector<std::vector<double>>());
                if (isSameBand)
                    segment.second.push_back(
                        describe(years, model.fittedValues, size_t(vertices[size_t(k)]), size_t(vertices[size_t(k) + 1])));
            }
        }
        if (!isSameBand) return FittingOneBand(outputBand, years.x, years.values, vertices, segments);
        if (!fitAllBands) return S_OK;
        for (int32_t band = 0; size_t(band) < years.values[0].size(); ++band)
            if (band != segmentationBand) RETURN_IF_FAILED(FittingOneBand(band, years.x, years.values, vertices, segments));
        return S_OK;
    });
}

HRESULT LandTrendrRegression(const Observations& observations, ILandTrendrFunctionArguments* arguments, int32_t startYear, int32_t endYear,
                             const std::vector<double>& sliceTimes, int32_t segmentationBand, int32_t outputBand,
                             std::vector<TrendSegment>& segments, int16_t fitAllBands) {
    if (!arguments) return E_POINTER;
    BString compositeDate;
    int32_t maxSegments = 0, minObservations = 0, overshoot = 0;
    double spikeThreshold = 0, recoveryThreshold = 0, pValueThreshold = 0, proportion = 0;
    VARIANT_BOOL preventOneYearRecovery = 0, recoveryIncreasing = 0;
    if (FAILED(arguments->get_CompositeDate(&compositeDate)) || FAILED(arguments->get_MaxSegments(&maxSegments)) ||
        FAILED(arguments->get_SpikeThreshold(&spikeThreshold)) || FAILED(arguments->get_MinObservations(&minObservations)) ||
        FAILED(arguments->get_VertexCountOvershoot(&overshoot)) || FAILED(arguments->get_PreventOneYearRecovery(&preventOneYearRecovery)) ||
        FAILED(arguments->get_RecoveryThreshold(&recoveryThreshold)) || FAILED(arguments->get_PValueThreshold(&pValueThreshold)) ||
        FAILED(arguments->get_BestModelProportion(&proportion)) || FAILED(arguments->get_RecoveryIncreasing(&recoveryIncreasing)))
        return E_INVALIDARG;
    const HRESULT hr = LandTrendrRegression(observations, compositeDate, proportion, maxSegments, minObservations, spikeThreshold,
                                            overshoot, recoveryThreshold, pValueThreshold, preventOneYearRecovery, recoveryIncreasing,
                                            startYear, endYear, sliceTimes, segmentationBand, outputBand, segments, fitAllBands);
    return FAILED(hr) ? hr : S_OK;
}
}

}
