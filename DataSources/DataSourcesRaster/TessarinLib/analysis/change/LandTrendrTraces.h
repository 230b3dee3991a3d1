// Second stage of LandTrendr: a trace of straight segments through the vertices, rated by an F test and simplified vertex by vertex. Times
// x are in days, ascending and distinct. Inconsistent arguments: E_FAIL or E_INVALIDARG.
#pragma once
#include <utility>
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

struct BestFitModel {  // a trace that FindBestTrace has fitted
    std::vector<double> fittedValues, segmentSlopes, vertexValues;  // per year, per segment, per vertex
};

struct RegressionInfo {  // a trace, and how well it fits
    double fStatistic = 0, pValue = 1;
    std::vector<int32_t> vertices;
    std::vector<double> vertexValues, fittedValues, segmentSlopes;
};

struct TakeOutWeakest2Info {  // a trace after the removal of a vertex
    std::vector<int32_t> vertices;
    std::vector<double> vertexValues, fittedValues, segmentSlopes;
};

struct FillVerticesInfo {  // a trace through given vertices
    std::vector<double> fittedValues, segmentSlopes;
};

// First and last slice, both inclusive. The last one precedes the next year with observations, so that a segment includes empty years after
// its end vertex. Then, for each band, slope (per day), intercept (at day 0), RMSE and magnitude.
using TrendSegment = std::pair<std::pair<int32_t, int32_t>, std::vector<std::vector<double>>>;

// Fit lines to the points from `first` to `last`, both inclusive, or to all. Slopes are per day, intercepts at day 0.
TESSARIN_API HRESULT LinearRegression(const std::vector<double>& x, const std::vector<double>& y, int32_t first, int32_t last,
                                      double& slope, double& intercept, double& rmse);
TESSARIN_API HRESULT AnchoredRegression(const std::vector<double>& x, const std::vector<double>& y, int32_t first, int32_t last,
                                        double anchor, double& slope, double& intercept, double& rmse);  // through (x[first], anchor)
TESSARIN_API HRESULT AnchoredRegression(const std::vector<double>& x, const std::vector<double>& y, double anchor, double& slope,
                                        std::vector<double>& fitted);
// Interpolates linearly between two points, at each time in x from endTimes[0] to endTimes[1]. x must contain endTimes.
TESSARIN_API HRESULT FillLine(const std::vector<double>& x, const std::vector<double>& endTimes, const std::vector<double>& endValues,
                              std::vector<double>& line, double& slope);
// Chooses the series that is closer to y: 0 for a, 1 for b.
TESSARIN_API HRESULT PickBetterFit(const std::vector<double>& y, const std::vector<double>& a, const std::vector<double>& b,
                                   int32_t& choice, std::vector<double>& better);
// Fits a trace in which each segment starts where the previous one ends.
TESSARIN_API HRESULT FindBestTrace(const std::vector<double>& x, const std::vector<double>& y, const std::vector<int32_t>& vertices,
                                   int32_t segmentCount, BestFitModel& trace);
// Stores the F test of a trace, and its fitted values, in `info`.
TESSARIN_API HRESULT CalcFittingStats3(const std::vector<double>& y, const std::vector<double>& fitted, int32_t parameterCount,
                                       RegressionInfo& info);
// Removes the least important vertex, or the vertex at the end of a segment that recovers too fast. Does nothing with fewer than three
// vertices.
TESSARIN_API HRESULT TakeOutWeakest2(const RegressionInfo& model, const std::vector<double>& x, std::vector<double> y,
                                     const std::vector<int32_t>& vertices, std::vector<double> vertexValues, int32_t vertexCount,
                                     int32_t yearCount, TakeOutWeakest2Info& simpler, double recovery, double recoveryThreshold);
TESSARIN_API HRESULT FillFromVertices(const std::vector<double>& x, const std::vector<int32_t>& vertices,
                                      const std::vector<double>& vertexValues, int32_t segmentCount, int32_t yearCount,
                                      FillVerticesInfo& trace);
// Chooses the first model whose p-value is at most the threshold, or at most bestModelProportion times the smallest p-value. If there is no
// such model, `choice` is unchanged.
TESSARIN_API HRESULT PickBestModel6(const std::vector<RegressionInfo>& models, int32_t& choice, double bestModelProportion,
                                    double pValueThreshold);
// Fits the segments to the yearly values of a band, and appends the result to each.
TESSARIN_API HRESULT FittingOneBand(int32_t band, const std::vector<double>& x, const std::vector<std::vector<double>>& yearlyValues,
                                    const std::vector<int32_t>& vertices, std::vector<TrendSegment>& segments);
}

}
