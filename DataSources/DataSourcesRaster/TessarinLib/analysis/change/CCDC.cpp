/*
 * Splits the time series of a pixel into segments with one model of eight coefficients per band,
 * and ends a segment where several consecutive observations stop fitting. CCDCRegression drops the
 * dates without finite values, lets Run work on the rest and maps its positions back to the
 * original dates. Run repeats findModel, lookBack and monitor, in this order; they share the start
 * of the open segment, the window of observations behind the model, the coefficients and the
 * errors. Finished segments are appended by PopulateOutput.
 */
#include "analysis/change/CCDC.h"
#include <algorithm>
#include <cmath>
#include <numeric>
#include "util/Distributions.h"

inline namespace tessarin {

namespace RasterUtil {

namespace {

constexpr double year = 365.25;

// Detects anomalies under one model.
class AnomalyTest {
public:
    AnomalyTest(const std::vector<double>& dates, const BandSeries& bands, const Coefficients& coefficients, std::vector<double> rmse,
                double threshold)
        : dates(dates), bands(bands), coefficients(coefficients), rmse(std::move(rmse)), threshold(threshold), predicted(bands.size()) {
        // A perfect fit has the error 0, by which the residuals could not be divided. The
        // parameter of the same name has been moved from, hence this->.
        for (double& error : this->rmse) if (error <= 0) error = 1e-7;
    }
    HRESULT operator()(int32_t position, bool& anomaly) {
        RETURN_IF_FAILED(TestSamplePredictValue(dates, coefficients, position, predicted));
        double score = 0;
        for (size_t band = 0; band < bands.size(); ++band) {
            // Scaling by the error of the band makes bands comparable: differences of 30 and 20
            // with errors of 10 and 20 give a score of 9 + 1 = 10.
            const double residual = (predicted[band] - bands[band][size_t(position)]) / rmse[band];
            score += residual * residual;
        }
        anomaly = !(score < threshold);  // NaN is an anomaly, too
        return S_OK;
    }

private:
    // Only references are kept, so the series and the coefficients must outlive the test; the
    // errors are a copy because the constructor changes them.
    const std::vector<double>& dates;
    const BandSeries& bands;
    const Coefficients& coefficients;
    std::vector<double> rmse;
    double threshold;
    std::vector<double> predicted;
};

// Bands may be longer than the dates, but not shorter, since positions in dates are used as
// indexes into them.
bool areUsable(const std::vector<double>& dates, const BandSeries& bands, const std::vector<double>& rmse) {
    return rmse.size() == bands.size() &&
           std::all_of(bands.begin(), bands.end(), [&](const auto& band) { return band.size() >= dates.size(); });
}

HRESULT readBands(ILongArray* list, size_t bandCount, std::vector<int32_t>& bands) {
    const int32_t* values = nullptr;
    int32_t count = 0;
    if (!list || FAILED(list->GetData(&values, &count))) return E_INVALIDARG;
    bands.assign(values, values + count);
    // An empty list passes, so a caller that needs at least one band has to check that itself.
    return std::all_of(bands.begin(), bands.end(), [&](int32_t band) { return band >= 0 && size_t(band) < bandCount; }) ? S_OK : E_FAIL;
}

// One run over a series.
struct Run {
    const std::vector<double>& dates;
    const BandSeries &bands, &tmaskBands;
    const double threshold, updateInterval;
    const int32_t consecutive;
    std::vector<ModelSegment>& segments;

    // These initializers read dates and bands, which therefore have to be declared before them.
    int32_t count = int32_t(dates.size());
    Coefficients coefficients = Coefficients(bands.size(), std::vector<double>(8));
    std::vector<double> rmse = std::vector<double>(bands.size());
    Window window = {};
    int32_t start = 0;  // of the open segment

    HRESULT findModel() {
        // Starts with 12 observations and adds more until they span a year or the series ends.
        // start + 11 must be a valid position; CCDCRegression and the end of the loop in
        // operator() see to that.
        int32_t end = start + 11;
        while (end < count - 1 && dates[size_t(end)] - dates[size_t(start)] < year) ++end;
        window.resize(size_t(end - start + 1));
        std::iota(window.begin(), window.end(), start);
        return ModelInitialization(dates, bands, tmaskBands, threshold, window, coefficients, rmse);
    }

    // The window of the stable model may begin long after `start`. If there is a change in between, the observations up to it form a
    // segment of their own.
    HRESULT lookBack() {
        if (window.front() - start <= 6) return S_OK;
        // Leaves the earlier segment at least 7 observations and keeps the test from reading
        // before start. With start = 0 and 6 consecutive anomalies, earliest is 6, and a change
        // found at 10 gives the segment 0 to 10 and the new start 11.
        const int64_t earliest = start + std::max<int64_t>(int64_t(consecutive) - 1, 6);
        for (int32_t position = window.front() - 1; position >= earliest; --position) {
            int16_t changed = 1;
            RETURN_IF_FAILED(CheckChangePointsLookBack(dates, bands, consecutive, threshold, coefficients, position, rmse, changed));
            if (!changed) continue;
            Window earlierWindow(size_t(position - start + 1));
            std::iota(earlierWindow.begin(), earlierWindow.end(), start);
            Coefficients earlierModel(bands.size(), std::vector<double>(8));
            std::vector<double> errors(bands.size());
            // The earlier observations get a fit of their own, in separate variables, because the
            // model of the window is still needed by monitor.
            RETURN_IF_FAILED(LeastSquareRegressionNoLimitation(dates, bands, earlierWindow, earlierModel, errors));
            RETURN_IF_FAILED(PopulateOutput(earlierModel, errors, start, position, segments));
            start = position + 1;
            break;
        }
        return S_OK;
    }

    HRESULT monitor(bool& hasBreak) {
        hasBreak = false;
        const int32_t last = window.back();
        // Too few observations follow the window to confirm a change, so the segment stays open,
        // and operator() writes it.
        if (count - last - 1 <= consecutive) return S_OK;
        for (int32_t position = last + 1, lastRefit = last + 1; position <= count - consecutive; ++position) {
            int16_t changed = 1;
            // Besides testing, this call appends the position to the window if its observation
            // fits, so the next refit includes it.
            RETURN_IF_FAILED(CheckChangePoints(dates, bands, consecutive, threshold, window, coefficients, position, rmse, changed));
            if (changed) {
                // The segment ends just before the first of the anomalies, and that one opens the
                // next segment.
                RETURN_IF_FAILED(PopulateOutput(coefficients, rmse, start, position - 1, segments));
                start = position;
                hasBreak = true;
                return S_OK;
            }
            // Refits only after updateInterval, in the unit of the dates. lastRefit may be one
            // past the last position, hence the check against count.
            if (lastRefit < count && dates[size_t(position)] - dates[size_t(lastRefit)] >= updateInterval) {
                lastRefit = position + 1;
                RETURN_IF_FAILED(LeastSquareRegression(dates, bands, window, coefficients, rmse));
            }
        }
        return S_OK;
    }

    HRESULT operator()() {
        for (bool hasBreak = true; hasBreak;) {
            RETURN_IF_FAILED(findModel());
            RETURN_IF_FAILED(lookBack());
            RETURN_IF_FAILED(monitor(hasBreak));
            // With at most 13 observations left, no new model is sought. For 30 observations and a
            // break at 20, the positions 20 to 29 become the remainder; a single observation left
            // over gets no segment.
            if (count - start - 1 <= 12) break;
        }
        // A short remainder repeats the last model.
        return start < count - 1 ? PopulateOutput(coefficients, rmse, start, count - 1, segments) : S_OK;
    }
};

std::vector<double> valuesAt(const Window& positions, const std::vector<double>& values) {
    std::vector<double> result(positions.size());
    std::transform(positions.begin(), positions.end(), result.begin(), [&](int32_t position) { return values[size_t(position)]; });
    return result;
}

}

HRESULT CheckChangePoints(const std::vector<double>& dates, const BandSeries& bands, int32_t consecutiveAnomalies, double threshold,
                          Window& window, const Coefficients& coefficients, int32_t position, std::vector<double> rmse, int16_t& changed) {
    if (consecutiveAnomalies < 1 || position < 0 || int64_t(position) + consecutiveAnomalies > int64_t(dates.size()) ||
        !areUsable(dates, bands, rmse))
        return E_INVALIDARG;
    // changed is only ever set to 0 here, so the caller must pass in 1. It stays 1 if all the
    // observations from position on are anomalies.
    AnomalyTest isAnomaly(dates, bands, coefficients, std::move(rmse), threshold);
    for (int32_t i = 0; i < consecutiveAnomalies; ++i) {
        bool anomaly = false;
        RETURN_IF_FAILED(isAnomaly(position + i, anomaly));
        if (anomaly) continue;
        // Only the first observation is added, since the others get their own turn as position. An
        // isolated outlier at position thus stays out of the window although no change is
        // reported.
        if (i == 0) window.push_back(position);
        changed = 0;
        break;
    }
    return S_OK;
}

HRESULT CheckChangePointsLookBack(const std::vector<double>& dates, const BandSeries& bands, int32_t consecutiveAnomalies, double threshold,
                                  const Coefficients& coefficients, int32_t position, std::vector<double> rmse, int16_t& changed) {
    // The test runs backwards from position, so there must be enough observations before it.
    // Unlike CheckChangePoints it adds nothing to a window, but it also expects changed to be 1 on
    // entry.
    if (consecutiveAnomalies < 1 || position < consecutiveAnomalies - 1 || size_t(position) >= dates.size() ||
        !areUsable(dates, bands, rmse))
        return E_INVALIDARG;
    AnomalyTest isAnomaly(dates, bands, coefficients, std::move(rmse), threshold);
    for (int32_t i = 0; i < consecutiveAnomalies; ++i) {
        bool anomaly = false;
        RETURN_IF_FAILED(isAnomaly(position - i, anomaly));
        if (anomaly) continue;
        changed = 0;
        break;
    }
    return S_OK;
}

HRESULT PopulateOutput(const Coefficients& coefficients, std::vector<double> rmse, int32_t first, int32_t last,
                       std::vector<ModelSegment>& segments) {
    // The order of the names is the order of the coefficients; the error follows as the ninth
    // entry of each band.
    static constexpr const char* names[] = {"Slope",          "Intercept",      "Harmonic_sin_1", "Harmonic_cos_1",
                                            "Harmonic_sin_2", "Harmonic_cos_2", "Harmonic_sin_3", "Harmonic_cos_3"};
    if (coefficients.empty() || coefficients[0].size() != 8) return E_FAIL;
    if (rmse.size() < coefficients.size()) return E_INVALIDARG;
    std::vector<BandModel> models(coefficients.size());
    for (size_t band = 0; band < models.size(); ++band) {
        if (coefficients[band].size() < 8) return E_INVALIDARG;
        models[band].reserve(9);
        for (size_t i = 0; i < 8; ++i) models[band].emplace_back(names[i], coefficients[band][i]);
        models[band].emplace_back("RMSE", rmse[band]);
    }
    // Appended after all checks, so a failure leaves the segments as they were.
    segments.emplace_back(std::pair(first, last), std::move(models));
    return S_OK;
}

HRESULT CCDCRegression(const std::vector<double>& dates, const BandSeries& bands, const std::vector<int32_t>& modelBands,
                       const std::vector<int32_t>& tmaskBands, double changeProbability, double updateInterval,
                       int32_t consecutiveAnomalies, std::vector<ModelSegment>& segments) {
    return guarded([&] {
        segments.clear();
        if (consecutiveAnomalies < 1 || modelBands.empty()) return E_INVALIDARG;
        Window validIndexes(dates.size());  // without the dates at which a band has no value
        std::iota(validIndexes.begin(), validIndexes.end(), 0);
        for (const auto* bandList : {&modelBands, &tmaskBands})
            for (const int32_t band : *bandList) {
                if (band < 0 || size_t(band) >= bands.size() || bands[size_t(band)].size() < dates.size()) return E_INVALIDARG;
                // A date is dropped for all bands as soon as one model or tmask band has no finite
                // value there, which keeps the series aligned.
                std::erase_if(validIndexes, [&](int32_t date) { return !std::isfinite(bands[size_t(band)][size_t(date)]); });
            }
        const std::vector<double> validDates = valuesAt(validIndexes, dates);
        // findModel needs 12 observations to start with. The size is tested first, so back() and
        // front() are not called on an empty vector.
        if (validIndexes.size() < 12 || validDates.back() - validDates.front() < year) return E_FAIL;
        BandSeries modelSeries, tmaskSeries;
        for (const int32_t band : modelBands) modelSeries.push_back(valuesAt(validIndexes, bands[size_t(band)]));
        for (const int32_t band : tmaskBands) tmaskSeries.push_back(valuesAt(validIndexes, bands[size_t(band)]));
        // The score compared with this sums one squared residual per model band, so their number
        // gives the degrees of freedom.
        const double threshold = chisqrValue(1 - changeProbability, int(modelBands.size()));
        const HRESULT hr = Run{validDates, modelSeries, tmaskSeries, threshold, updateInterval, consecutiveAnomalies, segments}();
        for (auto& [range, models] : segments) {
            const size_t first = size_t(range.first), last = size_t(range.second);
            // A segment also covers the dropped dates up to the next valid one: with the valid
            // indexes 0, 1 and 4, the range 0 to 1 becomes 0 to 3. This is done even if the run
            // failed, for the segments written until then.
            range = {validIndexes[first], last + 1 < validIndexes.size() ? validIndexes[last + 1] - 1 : validIndexes[last]};
        }
        return hr;
    });
}

HRESULT CCDCRegression(const std::vector<double>& dates, const BandSeries& bands, ICCDCFunctionArguments* arguments,
                       std::vector<ModelSegment>& segments) {
    if (!arguments) return E_POINTER;
    double probability = 0, years = 0;
    int32_t consecutive = 0;
    ComPtr<ILongArray> modelList, tmaskList;
    if (FAILED(arguments->get_ChangeProbability(&probability)) || FAILED(arguments->get_ConsecutiveAnomalies(&consecutive)) ||
        FAILED(arguments->get_UpdateInterval(&years)) || FAILED(arguments->get_ModelBands(&modelList)) ||
        FAILED(arguments->get_TmaskBands(&tmaskList)))
        return E_INVALIDARG;
    return guarded([&] {
        std::vector<int32_t> modelBands, tmaskBands;
        RETURN_IF_FAILED(readBands(modelList.get(), bands.size(), modelBands));
        if (modelBands.empty()) return E_FAIL;
        RETURN_IF_FAILED(readBands(tmaskList.get(), bands.size(), tmaskBands));
        // The arguments give the interval in years, while the dates count days: 2 becomes 730.5.
        const HRESULT hr = CCDCRegression(dates, bands, modelBands, tmaskBands, probability, years * year, consecutive, segments);
        return FAILED(hr) ? hr : S_OK;
    });
}
}

}
