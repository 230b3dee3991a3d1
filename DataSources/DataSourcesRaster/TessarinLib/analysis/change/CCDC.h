// Continuous change detection and classification: cuts a pixel's time series where it leaves its model for good.
#pragma once
#include <string>
#include <utility>
#include <vector>
#include "analysis/change/HarmonicModels.h"

inline namespace tessarin {

namespace RasterUtil {

// Of each model band "Slope" (a day), "Intercept", "Harmonic_sin_1", "Harmonic_cos_1" to 3, "RMSE".
using BandModel = std::vector<std::pair<std::string, double>>;
using ModelSegment = std::pair<std::pair<int32_t, int32_t>, std::vector<BandModel>>;  // first and last observation, both included

// A pixel at a time. Dates are days, ascending; every band has a value for each. A NaN or infinite model or Tmask value hides its date;
// the others are 12 at least, over a year or more. A segment reaches up to the start of the next one.
//
// With several bands, a change probability of 0.99 finds breaks in unchanged series, too: take 0.999 to 0.9999. With Tmask bands, a break
// in about the last year can end in E_FAIL; `segments` then holds all but the last one.
// Several threads may each work on a pixel of their own.
TESSARIN_API HRESULT CCDCRegression(const std::vector<double>& dates, const BandSeries& bands, ICCDCFunctionArguments* arguments,
                                    std::vector<ModelSegment>& segments);
// updateInterval: in days, while the arguments object has years. Half a year finds far fewer false breaks than a whole one.
TESSARIN_API HRESULT CCDCRegression(const std::vector<double>& dates, const BandSeries& bands, const std::vector<int32_t>& modelBands,
                                    const std::vector<int32_t>& tmaskBands, double changeProbability, double updateInterval,
                                    int32_t consecutiveAnomalies, std::vector<ModelSegment>& segments);

// Sets `changed` to 0 when the position is no break; else it stays. The observation at `position` joins the window when it fits.
TESSARIN_API HRESULT CheckChangePoints(const std::vector<double>& dates, const BandSeries& bands, int32_t consecutiveAnomalies,
                                       double threshold, Window& window, const Coefficients& coefficients, int32_t position,
                                       std::vector<double> rmse, int16_t& changed);
// The same into the past, without a window.
TESSARIN_API HRESULT CheckChangePointsLookBack(const std::vector<double>& dates, const BandSeries& bands, int32_t consecutiveAnomalies,
                                               double threshold, const Coefficients& coefficients, int32_t position,
                                               std::vector<double> rmse, int16_t& changed);
// Appends a segment. Each band needs all 8 coefficients.
TESSARIN_API HRESULT PopulateOutput(const Coefficients& coefficients, std::vector<double> rmse, int32_t first, int32_t last,
                                    std::vector<ModelSegment>& segments);
}

}
