#include "analysis/change/HarmonicModels.h"
#include <algorithm>
#include <cmath>
#include <numbers>
#include <opencv2/core.hpp>

inline namespace tessarin {

namespace RasterUtil {

namespace {

constexpr size_t minObservations = 12;  // the smallest number of observations for a model
constexpr double year = 365.25;

int32_t coefficientsFor(size_t observations) { return observations < 18 ? 4 : observations < 24 ? 6 : 8; }

void designRow(double date, int32_t count, double* row) {
    *row++ = date;
    *row++ = 1;
    for (int32_t harmonic = 1; harmonic <= (count - 2) / 2; ++harmonic) {
        const double angle = harmonic * (2 * std::numbers::pi / year) * date;
        *row++ = std::sin(angle);
        *row++ = std::cos(angle);
    }
}

double predict(const double* row, const std::vector<double>& coefficients, int32_t count) {
    double sum = 0;
    for (int32_t i = 0; i < count; ++i) sum += row[i] * coefficients[size_t(i)];
    return sum;
}

bool isValidWindow(const std::vector<double>& dates, const BandSeries& bands, const Window& window) {
    const auto shortest = std::min_element(bands.begin(), bands.end(), [](const auto& a, const auto& b) { return a.size() < b.size(); });
    const size_t length = shortest == bands.end() ? dates.size() : std::min(dates.size(), shortest->size());
    return std::all_of(window.begin(), window.end(), [&](int32_t position) { return position >= 0 && size_t(position) < length; });
}

HRESULT fit(const std::vector<double>& dates, const BandSeries& bands, const Window& window, Coefficients& coefficients,
            std::vector<double>& rmse) {
    const int32_t observations = int32_t(window.size()), count = coefficientsFor(window.size());
    if (coefficients.size() < bands.size() || rmse.size() < bands.size() || !isValidWindow(dates, bands, window)) return E_INVALIDARG;
    cv::Mat1d design(observations, count), values(observations, 1);
    for (int32_t i = 0; i < observations; ++i) designRow(dates[size_t(window[size_t(i)])], count, design[i]);
    const cv::Mat1d transposed = design.t(), normal = transposed * design;
    const cv::Mat1d solver = normal.inv(cv::DECOMP_CHOLESKY) * transposed;
    for (size_t band = 0; band < bands.size(); ++band) {
        double largest = 0;
        for (int32_t i = 0; i < observations; ++i) {
            values(i) = bands[band][size_t(window[size_t(i)])];
            largest = std::max(largest, std::abs(values(i)));
        }
        const cv::Mat1d solution = solver * values, residuals = design * solution - values;
        std::vector<double>& target = coefficients[band];
        target.resize(std::max(target.size(), size_t(count)));
        std::fill(std::copy(solution.begin(), solution.end(), target.begin()), target.end(), 0.0);
        const double error = cv::norm(residuals, cv::NORM_L2) / std::sqrt(double(observations));
        rmse[band] = error <= 1e-9 * largest ? 0 : error;  // only rounding errors
    }
    return S_OK;
}
}

HRESULT LeastSquareRegression(const std::vector<double>& dates, const BandSeries& bands, const Window& window, Coefficients& coefficients,
                              std::vector<double>& rmse) {
    return window.size() < minObservations ? E_FAIL : fit(dates, bands, window, coefficients, rmse);
}

HRESULT LeastSquareRegressionNoLimitation(const std::vector<double>& dates, const BandSeries& bands, const Window& window,
                                          Coefficients& coefficients, std::vector<double>& rmse) {
    return window.size() < 5 ? E_FAIL : fit(dates, bands, window, coefficients, rmse);
}

HRESULT TestSamplePredictValue(const std::vector<double>& dates, const Coefficients& coefficients, int32_t position,
                               std::vector<double>& predicted) {
    if (coefficients.empty() || predicted.size() != coefficients.size()) return E_FAIL;
    const size_t count = coefficients[0].size();
    if (count != 4 && count != 6 && count != 8) return E_FAIL;
    if (position < 0 || size_t(position) >= dates.size()) return E_INVALIDARG;
    double row[8];
    designRow(dates[size_t(position)], int32_t(count), row);
    for (size_t band = 0; band < coefficients.size(); ++band) {
        if (coefficients[band].size() < count) return E_INVALIDARG;
        predicted[band] = predict(row, coefficients[band], int32_t(count));
    }
    return S_OK;
}

HRESULT TmaskDetection(const std::vector<double>& dates, const BandSeries& bands, Window& window) {
    Coefficients coefficients(bands.size());
    std::vector<double> rmse(bands.size());
    for (;; window.push_back(window.back() + 1)) {
        if (window.size() < minObservations || size_t(window.back()) + 1 >= dates.size()) return E_FAIL;
        const int32_t count = coefficientsFor(window.size());
        for (auto& bandCoefficients : coefficients) bandCoefficients.assign(size_t(count), 0);
        RETURN_IF_FAILED(fit(dates, bands, window, coefficients, rmse));
        Window inliers;
        for (const int32_t position : window) {
            double row[8];
            designRow(dates[size_t(position)], count, row);
            bool isOutlier = false;
            for (size_t band = 0; band < bands.size() && !isOutlier; ++band)
                isOutlier = std::abs(bands[band][size_t(position)] - predict(row, coefficients[band], count)) > 4.42 * rmse[band];
            if (!isOutlier) inliers.push_back(position);
        }
        if (inliers.size() < minObservations || dates[size_t(inliers.back())] - dates[size_t(inliers.front())] < year) continue;
        window = std::move(inliers);
        return S_OK;
    }
}

HRESULT ModelInitialization(const std::vector<double>& dates, const BandSeries& bands, const BandSeries& tmaskBands, double threshold,
                            Window& window, Coefficients& coefficients, std::vector<double>& rmse) {
    const auto screenAndFit = [&] {
        if (!tmaskBands.empty()) RETURN_IF_FAILED(TmaskDetection(dates, tmaskBands, window));
        return window.empty() ? E_FAIL : LeastSquareRegression(dates, bands, window, coefficients, rmse);
    };
    RETURN_IF_FAILED(screenAndFit());
    std::vector<double> atFirst(bands.size()), atLast(bands.size());
    const int32_t end = int32_t(dates.size()) - 1;
    for (int32_t first = window.front(), last = window.back(); last < end;) {
        RETURN_IF_FAILED(TestSamplePredictValue(dates, coefficients, first, atFirst));
        RETURN_IF_FAILED(TestSamplePredictValue(dates, coefficients, last, atLast));
        double score = 0;
        for (size_t band = 0; band < bands.size(); ++band) {
            if (rmse[band] <= 0) return E_FAIL;
            score += std::max(std::abs(bands[band][size_t(first)] - atFirst[band]), std::abs(bands[band][size_t(last)] - atLast[band])) /
                     rmse[band];
        }
        if (!(score > threshold)) return S_OK;
        ++first, ++last;
        window.erase(window.begin());
        // The screening may have added this observation already: then it has double weight.
        window.insert(std::upper_bound(window.begin(), window.end(), last), last);
        RETURN_IF_FAILED(screenAndFit());
    }
    return S_OK;
}
}

}
