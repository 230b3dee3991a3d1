// Second stage of LandTrendr: a trace of straight segments through the vertices, rated by an F test and made simpler vertex by vertex.
// Times x are days, ascending and distinct. What does not fit together: E_FAIL or E_INVALIDARG.
#pragma once
#include <utility>
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

struct BestFitModel {  // a trace that FindBestTrace has fitted
    std::vector<double> fittedValues, segmentSlopes, vertexValues;  // a year, a segment, a vertex
};

struct RegressionInfo {  // a trace, and how well it fits
    double fStatistic = 0, pValue = 1;
    std::vector<int32_t> vertices;
    std::vector<double> vertexValues, fittedValues, segmentSlopes;
};

struct TakeOutWeakest2Info {  // a trace with a vertex less than before
    std::vector<int32_t> vertices;
    std::vector<double> vertexValues, fittedValues, segmentSlopes;
};

struct FillVerticesInfo {  // a trace through known vertices
    std::vector<double> fittedValues, segmentSlopes;
};

// First and last slice, both included: years without an observation that follow its end belong to a segment, too. Then for each band slope
// (a day), intercept (at day 0), RMSE and magnitude.
using TrendSegment = std::pair<std::pair<int32_t, int32_t>, std::vector<std::vector<double>>>;

// Lines through the points from `first` to `last`, both included, or through all. Slopes are by day, intercepts at day 0.
TESSARIN_API HRESULT LinearRegression(const std::vector<double>& x, const std::vector<double>& y, int32_t first, int32_t last,
                                      double& slope, double& intercept, double& rmse);
TESSARIN_API HRESULT AnchoredRegression(const std::vector<double>& x, const std::vector<double>& y, int32_t first, int32_t last,
                                        double anchor, double& slope, double& intercept, double& rmse);  // through (x[first], anchor)
TESSARIN_API HRESULT AnchoredRegression(const std::vector<double>& x, const std::vector<double>& y, double anchor, double& slope,
                                        std::vector<double>& fitted);
// The line between two points, at the times from the one to the other. Both are among x.
TESSARIN_API HRESULT FillLine(const std::vector<double>& x, const std::vector<double>& endTimes, const std::vector<double>& endValues,
                              std::vector<double>& line, double& slope);
// Which series lies nearer to y: 0 for a, 1 for b.
TESSARIN_API HRESULT PickBetterFit(const std::vector<double>& y, const std::vector<double>& a, const std::vector<double>& b,
                                   int32_t& choice, std::vector<double>& better);
// Each segment goes on where the one before ended.
TESSARIN_API HRESULT FindBestTrace(const std::vector<double>& x, const std::vector<double>& y, const std::vector<int32_t>& vertices,
                                   int32_t segmentCount, BestFitModel& trace);
// Fills in the F test of a trace, and the trace itself.
TESSARIN_API HRESULT CalcFittingStats3(const std::vector<double>& y, const std::vector<double>& fitted, int32_t parameterCount,
                                       RegressionInfo& info);
// Leaves out the vertex that is needed least, or that ends too fast a recovery. Does nothing with fewer than three.
TESSARIN_API HRESULT TakeOutWeakest2(const RegressionInfo& model, const std::vector<double>& x, std::vector<double> y,
                                     const std::vector<int32_t>& vertices, std::vector<double> vertexValues, int32_t vertexCount,
                                     int32_t yearCount, TakeOutWeakest2Info& simpler, double recovery, double recoveryThreshold);
TESSARIN_API HRESULT FillFromVertices(const std::vector<double>& x, const std::vector<int32_t>& vertices,
                                      const std::vector<double>& vertexValues, int32_t segmentCount, int32_t yearCount,
                                      FillVerticesInfo& trace);
// The first model whose p-value keeps to the threshold, or to this multiple of the smallest one. Without any, `chosen` stays as it was.
TESSARIN_API HRESULT PickBestModel6(const std::vector<RegressionInfo>& models, int32_t& chosen, double bestModelProportion,
                                    double pValueThreshold);
// Adds the band to each of the segments.
TESSARIN_API HRESULT FittingOneBand(int32_t band, const std::vector<double>& x, const std::vector<std::vector<double>>& yearlyValues,
                                    const std::vector<int32_t>& vertices, std::vector<TrendSegment>& segments);
}

}
