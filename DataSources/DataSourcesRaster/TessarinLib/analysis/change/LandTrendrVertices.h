// First stage of LandTrendr: removes spikes, then finds the years in which the trend of the series changes.
#pragma once
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

// Times x are in days, ascending; y has a value for each. Vertices are indexes in x and y, ascending, including the first and the last.
// `recovery` is 1 if recovery increases the values, otherwise -1. Inconsistent arguments: E_FAIL or E_INVALIDARG.
TESSARIN_API HRESULT Desawtooth(std::vector<double>& y, double spikeThreshold);  // removes spikes; no effect for thresholds from 1 on
// Computes how sharp a spike each inner value is (`proportions`, up to 1) and the correction that flattens it. Both lists must be as long
// as y.
TESSARIN_API HRESULT FindCorrection(const std::vector<double>& y, std::vector<double>& proportions, std::vector<double>& corrections,
                                    double unused);
// Finds up to maxVertices + vertexCountOvershoot vertices. VetVerts3 keeps maxVertices of them: those with the sharpest turns.
TESSARIN_API HRESULT FindVertices(const std::vector<double>& x, const std::vector<double>& y, std::vector<int32_t>& vertices,
                                  int32_t maxVertices, int32_t vertexCountOvershoot, double recovery, int16_t preventOneYearRecovery);
// The mean squared error of each segment against its own fitted line. `scores` must have an entry for each segment.
TESSARIN_API HRESULT ScoreSegments(const std::vector<double>& x, const std::vector<double>& y, std::vector<double>& scores,
                                   const std::vector<int32_t>& vertices, int32_t vertexCount);
// Finds the point of a segment that is farthest from its fitted line. A split must not leave one year of recovery at an end of the series
// or, with preventOneYearRecovery, anywhere. isFirst, isLast: whether the segment is the first or the last of the series.
TESSARIN_API HRESULT SplitSeries(const std::vector<double>& x, const std::vector<double>& y, bool isFirst, bool isLast, int32_t& split,
                                 bool& found, double recovery, int16_t preventOneYearRecovery);
TESSARIN_API HRESULT VetVerts3(const std::vector<double>& x, const std::vector<double>& y, std::vector<int32_t>& vertices,
                               int32_t maxVertices, double recovery);
// Computes the change of direction at a vertex, or at all inner vertices if `vertex` is negative. range: of the values.
TESSARIN_API HRESULT AngleDiff(const std::vector<double>& x, const std::vector<double>& y, const std::vector<int32_t>& vertices,
                               std::vector<double>& scores, double range, int32_t vertex, double recovery);
}

}
