// LandTrendr: finds the years in which the trend of a pixel changes, and the trends between them.
#pragma once
#include "analysis/change/LandTrendrTraces.h"
#include "analysis/change/LandTrendrVertices.h"
#include "analysis/change/LandTrendrYears.h"

inline namespace tessarin {

namespace RasterUtil {

// Processes one pixel. Thread-safe. Each segment has the values of the segmentation band (TrendSegment), fitted to the series without
// spikes; with fitAllBands, those of the other bands follow in ascending order, fitted to the observations. If outputBand is not the
// segmentation band, segments contain only the values of outputBand. Observations that are NaN or infinite in one of these two bands are
// ignored. E_FAIL if there are too few years, or if no model meets the criteria of `arguments`. recoveryThreshold: a share of the value
// range per day, not per year: 0.25 has no effect. The end of a segment that recovers faster is the first vertex that simplification
// removes.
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
