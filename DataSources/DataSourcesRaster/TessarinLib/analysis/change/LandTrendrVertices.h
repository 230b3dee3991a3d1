// First stage of LandTrendr: spikes go, then the years at which the series turns are looked for.
#pragma once
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

// Times x are days, ascending; y has a value for each. Vertices are positions in them, ascending, the first and the last included.
// `recovery` is 1 when recovering raises the values, else -1. What does not fit together: E_FAIL or E_INVALIDARG.
TESSARIN_API HRESULT Desawtooth(std::vector<double>& y, double spikeThreshold);  // from 1 up: nothing happens
// How sharp a spike each inner value is, up to 1, and what flattens it. Both lists must be as long as y.
TESSARIN_API HRESULT FindCorrection(const std::vector<double>& y, std::vector<double>& proportions, std::vector<double>& corrections,
                                    double unused);
// Up to maxVertices + vertexCountOvershoot, of which VetVerts3 keeps maxVertices: those where the series turns most.
TESSARIN_API HRESULT FindVertices(const std::vector<double>& x, const std::vector<double>& y, std::vector<int32_t>& vertices,
                                  int32_t maxVertices, int32_t vertexCountOvershoot, double recovery, int16_t preventOneYearRecovery);
// How far the values of each segment lie from its own line: the mean square. The list must have room for all.
TESSARIN_API HRESULT ScoreSegments(const std::vector<double>& x, const std::vector<double>& y, std::vector<double>& scores,
                                   const std::vector<int32_t>& vertices, int32_t vertexCount);
// Where the series lies farthest from its line.
TESSARIN_API HRESULT SplitSeries(const std::vector<double>& x, const std::vector<double>& y, bool isFirst, bool isLast, int32_t& split,
                                 bool& found, double recovery, int16_t preventOneYearRecovery);
TESSARIN_API HRESULT VetVerts3(const std::vector<double>& x, const std::vector<double>& y, std::vector<int32_t>& vertices,
                               int32_t maxVertices, double recovery);
// How much the series turns at a vertex; a negative one: at all inner ones. range: of the values.
TESSARIN_API HRESULT AngleDiff(const std::vector<double>& x, const std::vector<double>& y, const std::vector<int32_t>& vertices,
                               std::vector<double>& scores, double range, int32_t vertex, double recovery);
}

}
