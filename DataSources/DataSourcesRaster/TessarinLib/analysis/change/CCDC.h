// Continuous change detection and classification: splits a pixel's time series where it permanently departs from its model.
#pragma once
#include <string>
#include <utility>
#include <vector>
#include "analysis/change/HarmonicModels.h"

inline namespace tessarin {

namespace RasterUtil {

// Names and values of one band's model: "Slope" (per day), "Intercept", "Harmonic_sin_N" and "Harmonic_cos_N" (N: 1 to 3), "RMSE".
using BandModel = std::vector<std::pair<std::string, double>>;
using ModelSegment = std::pair<std::pair<int32_t, int32_t>, std::vector<BandModel>>;  // indexes of the first and last date, both included

// Processes one pixel. Thread-safe. Dates are in days, ascending; every band has a value for each. Dates at which a model or Tmask band is
// NaN or infinite are ignored; at least 12 dates must remain, over a year or more. A segment extends to the start of the next one.
//
// With several bands, a change probability of 0.99 finds many breaks in unchanged series, too: use 0.999 to 0.9999. The latter leaves about
// one in eight of them. With Tmask bands, a break in about the last year can cause E_FAIL; `segments` then contains all but the last one.
TESSARIN_API HRESULT CCDCRegression(const std::vector<double>& dates, const BandSeries& bands, ICCDCFunctionArguments* arguments,
                                    std::vector<ModelSegment>& segments);
// updateInterval: in days, but in years in the arguments object. Half a year gives far fewer false breaks than a whole one.
TESSARIN_API HRESULT CCDCRegression(const std::vector<double>& dates, const BandSeries& bands, const std::vector<int32_t>& modelBands,
                                    const std::vector<int32_t>& tmaskBands, double changeProbability, double updateInterval,
                                    int32_t consecutiveAnomalies, std::vector<ModelSegment>& segments);

// Sets `changed` to 0 if there is no break at the date with the index `position`, otherwise leaves it unchanged. Adds `position` to the
// window if its values fit the model.
TESSARIN_API HRESULT CheckChangePoints(const std::vector<double>& dates, const BandSeries& bands, int32_t consecutiveAnomalies,
                                       double threshold, Window& window, const Coefficients& coefficients, int32_t position,
                                       std::vector<double> rmse, int16_t& changed);
// Does the same backwards in time, from `position` to earlier dates, and without a window.
TESSARIN_API HRESULT CheckChangePointsLookBack(const std::vector<double>& dates, const BandSeries& bands, int32_t consecutiveAnomalies,
                                               double threshold, const Coefficients& coefficients, int32_t position,
                                               std::vector<double> rmse, int16_t& changed);
// Appends a segment. Each band needs all 8 coefficients.
TESSARIN_API HRESULT PopulateOutput(const Coefficients& coefficients, std::vector<double> rmse, int32_t first, int32_t last,
                                    std::vector<ModelSegment>& segments);
}

}
