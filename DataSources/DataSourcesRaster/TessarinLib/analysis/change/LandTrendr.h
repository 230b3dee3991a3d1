// LandTrendr: the years in which a pixel changed its course, and how it went between them.
#pragma once
#include "analysis/change/LandTrendrTraces.h"
#include "analysis/change/LandTrendrVertices.h"
#include "analysis/change/LandTrendrYears.h"

inline namespace tessarin {

namespace RasterUtil {

// A pixel at a time; several threads may each work on a pixel of their own. The segmentation band's values come first and describe the
// trace without spikes; those of the other bands, ascending, are fitted to what was observed. Another output band stands alone.
// Observations that are NaN or infinite in one of these two bands don't count. E_FAIL: too few years, or no model that keeps to the limits.
// Where a segment recovers more than the recovery threshold of the whole range in a day, a simpler model loses its end first: 0.25 changes
// nothing.
TESSARIN_API HRESULT LandTrendrRegression(const Observations& observations, ILandTrendrFunctionArguments* arguments, int32_t startYear,
                                          int32_t endYear, const std::vector<double>& sliceTimes, int32_t segmentationBand,
                                          int32_t outputBand, std::vector<TrendSegment>& segments, int16_t fitAllBands);
TESSARIN_API HRESULT LandTrendrRegression(const Observations& observations, const wchar_t* compositeDate, double bestModelProportion,
                                          int32_t maxSegments, int32_t minObservations, double spikeThreshold, int32_t vertexCountOvershoot,
                                          double recoveryThreshold, double pValueThreshold, int16_t preventOneYearRecovery,
                                          int16_t recoveryIncreasing, int32_t startYear, int32_t endYear,
                                          const std::vector<double>& sliceTimes, int32_t segmentationBand, int32_t outputBand,
                                          std::vector<TrendSegment>& segments, int16_t fitAllBands);
}

}
