#include "analysis/change/LandTrendrTraces.h"
#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include "analysis/change/lines.h"
#include "util/Distributions.h"

inline namespace tessarin {

namespace RasterUtil {

using change::Line;

namespace {

bool isRange(int32_t first, int32_t last, const std::vector<double>& x, const std::vector<double>& y) {
    return first >= 0 && last >= first && size_t(last) < std::min(x.size(), y.size());
}

bool connect(double x1, double y1, double x2, double y2, Line& line) {
    if (x1 == x2) return false;
    line = {x1, y1, (y2 - y1) / (x2 - x1)};
    return true;
}

void evaluateLine(const Line& line, const std::vector<double>& x, size_t first, size_t last, std::vector<double>& values) {
    for (size_t i = first; i <= last; ++i) values[i] = line.at(x[i]);
}

HRESULT fillFromVertices(const std::vector<double>& x, const std::vector<int32_t>& vertices, const std::vector<double>& vertexValues,
                         std::vector<double>& fitted, std::vector<double>& slopes) {
    for (size_t k = 0; k + 1 < vertices.size(); ++k) {
        const size_t first = size_t(vertices[k]), last = size_t(vertices[k + 1]);
        Line line;
        if (!connect(x[first], vertexValues[k], x[last], vertexValues[k + 1], line)) return E_FAIL;
        evaluateLine(line, x, first, last, fitted);
        slopes[k] = line.slope;
    }
    return S_OK;
}
}

HRESULT LinearRegression(const std::vector<double>& x, const std::vector<double>& y, int32_t first, int32_t last, double& slope,
                         double& intercept, double& rmse) {
    if (int64_t(last) - first < 1) return E_FAIL;
    if (!isRange(first, last, x, y)) return E_INVALIDARG;
    const size_t count = size_t(last - first) + 1;
    const Line line = change::leastSquares(&x[size_t(first)], &y[size_t(first)], count);
    slope = line.slope;
    intercept = line.intercept();
    rmse = std::sqrt(squaredError(line, &x[size_t(first)], &y[size_t(first)], count) / double(count));
    return S_OK;
}

HRESULT AnchoredRegression(const std::vector<double>& x, const std::vector<double>& y, int32_t first, int32_t last, double anchor,
                           double& slope, double& intercept, double& rmse) {
    if (int64_t(last) - first < 1) return E_FAIL;
    if (!isRange(first, last, x, y)) return E_INVALIDARG;
    const size_t count = size_t(last - first) + 1;
    Line line;
    if (!change::fitAnchored(&x[size_t(first)], &y[size_t(first)], count, anchor, line)) return E_FAIL;
    slope = line.slope;
    intercept = line.intercept();
    rmse = std::sqrt(squaredError(line, &x[size_t(first)], &y[size_t(first)], count) / double(count));
    return S_OK;
}

HRESULT AnchoredRegression(const std::vector<double>& x, const std::vector<double>& y, double anchor, double& slope,
                           std::vector<double>& fitted) {
    Line line;
    if (x.empty() || x.size() != y.size() || !change::fitAnchored(x.data(), y.data(), x.size(), anchor, line)) return E_FAIL;
    slope = line.slope;
    fitted.resize(x.size());
    evaluateLine(line, x, 0, x.size() - 1, fitted);
    return S_OK;
}

HRESULT FillLine(const std::vector<double>& x, const std::vector<double>& endTimes, const std::vector<double>& endValues,
                 std::vector<double>& line, double& slope) {
    Line chord;
    if (endTimes.size() != 2 || endValues.size() != 2 || !connect(endTimes[0], endValues[0], endTimes[1], endValues[1], chord))
        return E_FAIL;
    const auto positionOf = [&](double time) {
        const auto found = std::find(x.begin(), x.end(), time);
        return found == x.end() ? size_t(0) : size_t(found - x.begin());
    };
    const size_t first = positionOf(endTimes[0]), last = positionOf(endTimes[1]);
    slope = chord.slope;
    line.clear();
    for (size_t i = first; i <= last && i < x.size(); ++i) line.push_back(endValues[0] + (x[i] - x[first]) * slope);
    return S_OK;
}

HRESULT PickBetterFit(const std::vector<double>& y, const std::vector<double>& a, const std::vector<double>& b, int32_t& choice,
                      std::vector<double>& better) {
    if (a.size() != y.size() || b.size() != y.size()) return E_FAIL;
    double errorA = 0, errorB = 0;
    for (size_t i = 0; i < y.size(); ++i) errorA += (y[i] - a[i]) * (y[i] - a[i]), errorB += (y[i] - b[i]) * (y[i] - b[i]);
    choice = errorB > errorA ? 0 : 1;
    better = choice == 0 ? a : b;
    return S_OK;
}

HRESULT FindBestTrace(const std::vector<double>& x, const std::vector<double>& y, const std::vector<int32_t>& vertices,
                      int32_t segmentCount, BestFitModel& trace) {
    if (vertices.size() < 2) return E_FAIL;
    if (segmentCount < 1 || size_t(segmentCount) != vertices.size() - 1 || x.size() != y.size() || !change::areVertices(vertices, x.size()))
        return E_INVALIDARG;
    BestFitModel result{y, std::vector<double>(size_t(segmentCount)), {}};
    for (const int32_t vertex : vertices) result.vertexValues.push_back(y[size_t(vertex)]);
    for (size_t k = 0; k + 1 < vertices.size(); ++k) {
        const size_t first = size_t(vertices[k]), last = size_t(vertices[k + 1]), count = last - first + 1;
        double &start = result.vertexValues[k], &end = result.vertexValues[k + 1];
        Line line = change::leastSquares(&x[first], &y[first], count);
        if (k > 0) {  // later segments start where the previous one ended
            Line chord;
            if (!connect(x[first], start, x[last], end, chord) || !change::fitAnchored(&x[first], &y[first], count, start, line))
                return E_FAIL;
            if (squaredError(line, &x[first], &y[first], count) > squaredError(chord, &x[first], &y[first], count)) line = chord;
        }
        evaluateLine(line, x, first, last, result.fittedValues);
        start = result.fittedValues[first];
        end = result.fittedValues[last];
        result.segmentSlopes[k] = line.slope;
    }
    trace = std::move(result);
    return S_OK;
}

HRESULT CalcFittingStats3(const std::vector<double>& y, const std::vector<double>& fitted, int32_t parameterCount, RegressionInfo& info) {
    if (y.size() != fitted.size()) return E_FAIL;
    const double mean = std::accumulate(y.begin(), y.end(), 0.0) / double(y.size());
    double total = 0, residual = 0;
    for (size_t i = 0; i < y.size(); ++i) total += (y[i] - mean) * (y[i] - mean), residual += (y[i] - fitted[i]) * (y[i] - fitted[i]);
    residual = std::min(total, residual);
    const double degreesOfFreedom = double(y.size()) - parameterCount - 1;
    info.fStatistic = 0;
    info.pValue = 1;
    if (degreesOfFreedom > 0) {
        const double unexplained = residual / degreesOfFreedom, explained = (total - residual) / parameterCount;
        info.fStatistic = unexplained == 0 ? 1e8 : explained < 1e-7 ? 1e-7 : explained / unexplained;
        info.pValue = unexplained == 0 ? 0 : PValueFTest(info.fStatistic, parameterCount, degreesOfFreedom);
    }
    info.fittedValues = fitted;
    return S_OK;
}

HRESULT FillFromVertices(const std::vector<double>& x, const std::vector<int32_t>& vertices, const std::vector<double>& vertexValues,
                         int32_t segmentCount, int32_t yearCount, FillVerticesInfo& trace) {
    if (segmentCount < 0 || vertices.size() != size_t(segmentCount) + 1 || yearCount < 0 || x.size() != size_t(yearCount)) return E_FAIL;
    if (vertexValues.size() < vertices.size() || !change::areVertices(vertices, x.size())) return E_INVALIDARG;
    trace.fittedValues.resize(x.size());
    trace.segmentSlopes.resize(size_t(segmentCount));
    return fillFromVertices(x, vertices, vertexValues, trace.fittedValues, trace.segmentSlopes);
}

HRESULT TakeOutWeakest2(const RegressionInfo& model, const std::vector<double>& x, std::vector<double> y,
                        const std::vector<int32_t>& vertices, std::vector<double> vertexValues, int32_t vertexCount, int32_t yearCount,
                        TakeOutWeakest2Info& simpler, double recovery, double recoveryThreshold) {
    if (vertexCount < 3) return S_OK;
    if (size_t(vertexCount) != vertices.size()) return E_FAIL;
    if (vertexValues.size() != vertices.size() || model.segmentSlopes.size() != vertices.size() - 1 || model.fittedValues.empty() ||
        yearCount < 0 || size_t(yearCount) != x.size() || x.size() != y.size() || !change::areVertices(vertices, x.size()))
        return E_INVALIDARG;

    // A segment that recovers too fast loses its end vertex. If that is the last vertex, the last year gets the value of the year before
    // instead.
    const auto [lowest, highest] = std::minmax_element(model.fittedValues.begin(), model.fittedValues.end());
    size_t fastest = 0, weakest = 0;
    double fastestRate = 0;
    for (size_t j = 0; j < model.segmentSlopes.size(); ++j)
        if (const double slope = model.segmentSlopes[j] * recovery; slope > 0)
            if (const double rate = slope / (*highest - *lowest); rate > fastestRate) fastestRate = rate, fastest = j;
    if (fastestRate > 0 && fastestRate > recoveryThreshold) {
        if (fastest + 2 < vertices.size()) weakest = fastest + 1;
        else vertexValues.back() = y.back() = y[y.size() - 2];
    }
    if (weakest == 0) {
        double lowestCost = std::numeric_limits<double>::infinity();
        for (size_t k = 1; k + 1 < vertices.size(); ++k) {
            const size_t first = size_t(vertices[k - 1]), last = size_t(vertices[k + 1]);
            const double span = x[last] - x[first];
            Line line;
            if (!(span > 0) || !connect(x[first], vertexValues[k - 1], x[last], vertexValues[k + 1], line)) return E_FAIL;
            const double cost = squaredError(line, &x[first], &y[first], last - first + 1) / span;
            if (weakest == 0 || cost < lowestCost) lowestCost = cost, weakest = k;
        }
    }
    TakeOutWeakest2Info result{vertices, std::move(vertexValues), std::vector<double>(x.size()), std::vector<double>(vertices.size() - 2)};
    result.vertices.erase(result.vertices.begin() + ptrdiff_t(weakest));
    result.vertexValues.erase(result.vertexValues.begin() + ptrdiff_t(weakest));
    RETURN_IF_FAILED(fillFromVertices(x, result.vertices, result.vertexValues, result.fittedValues, result.segmentSlopes));
    simpler = std::move(result);
    return S_OK;
}

HRESULT PickBestModel6(const std::vector<RegressionInfo>& models, int32_t& choice, double bestModelProportion, double pValueThreshold) {
    if (models.empty()) return E_FAIL;
    double smallest = std::numeric_limits<double>::max();
    for (const RegressionInfo& model : models) smallest = std::min(smallest, model.pValue);
    const auto best = std::find_if(models.begin(), models.end(), [&](const RegressionInfo& model) {
        return model.pValue <= smallest * bestModelProportion || model.pValue <= pValueThreshold;
    });
    if (best != models.end()) choice = int32_t(best - models.begin());
    return S_OK;
}

HRESULT FittingOneBand(int32_t band, const std::vector<double>& x, const std::vector<std::vector<double>>& yearlyValues,
                       const std::vector<int32_t>& vertices, std::vector<TrendSegment>& segments) {
    if (yearlyValues.empty()) return E_UNEXPECTED;
    if (band < 0 || size_t(band) >= yearlyValues[0].size()) return E_INVALIDARG;
    if (segments.size() + 1 != vertices.size()) return E_UNEXPECTED;
    if (vertices.size() < 2) return E_FAIL;
    if (x.size() != yearlyValues.size() || !change::areVertices(vertices, x.size())) return E_INVALIDARG;
    std::vector<double> y;
    for (const auto& values : yearlyValues) {
        if (size_t(band) >= values.size()) return E_INVALIDARG;
        y.push_back(values[size_t(band)]);
    }
    double anchor = 0;
    for (size_t k = 0; k + 1 < vertices.size(); ++k) {
        const size_t first = size_t(vertices[k]), last = size_t(vertices[k + 1]), count = last - first + 1;
        Line line = change::leastSquares(&x[first], &y[first], count);
        double error = squaredError(line, &x[first], &y[first], count);
        if (k > 0) {
            Line chord;
            if (!change::fitAnchored(&x[first], &y[first], count, anchor, line) || !connect(x[first], y[first], x[last], y[last], chord))
                return E_FAIL;
            error = squaredError(line, &x[first], &y[first], count);
            if (const double directError = squaredError(chord, &x[first], &y[first], count); error > directError)
                line = chord, error = directError;
        }
        segments[k].second.push_back({line.slope, line.intercept(), std::sqrt(error / double(count)), line.slope * (x[last] - x[first])});
        anchor = line.at(x[last]);
    }
    return S_OK;
}
}

}
