// Models of a pixel's time series: a straight trend and up to three harmonics of the year, fitted to each band.
#pragma once
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

using BandSeries = std::vector<std::vector<double>>;  // a band: a value for each date
using Coefficients = std::vector<std::vector<double>>;  // a band: slope, intercept, then sine and cosine of each harmonic; zeros fill up
using Window = std::vector<int32_t>;  // positions of observations, ascending

// Dates are days, ascending. Lists that are filled must have an entry for each band already, or the call fails. A fit of 12 observations
// has 4 coefficients, of 18 has 6, of 24 has 8. Fewer than 12 observations: E_FAIL.
TESSARIN_API HRESULT LeastSquareRegression(const std::vector<double>& dates, const BandSeries& bands, const Window& window,
                                           Coefficients& coefficients, std::vector<double>& rmse);
// The same from 5 observations up.
TESSARIN_API HRESULT LeastSquareRegressionNoLimitation(const std::vector<double>& dates, const BandSeries& bands, const Window& window,
                                                       Coefficients& coefficients, std::vector<double>& rmse);
// What the models say of the date at a position.
TESSARIN_API HRESULT TestSamplePredictValue(const std::vector<double>& dates, const Coefficients& coefficients, int32_t position,
                                            std::vector<double>& predicted);

// Takes outliers out of the window; it grows when too little would be left. E_FAIL when it reaches the last observation.
TESSARIN_API HRESULT TmaskDetection(const std::vector<double>& dates, const BandSeries& bands, Window& window);

// Moves the window along the series until its model is stable, or to the end. Stable is a model whose errors at the ends of the window, in
// RMSE and added up over the bands, keep to the threshold. Bands without any noise have none: E_FAIL.
TESSARIN_API HRESULT ModelInitialization(const std::vector<double>& dates, const BandSeries& bands, const BandSeries& tmaskBands,
                                         double threshold, Window& window, Coefficients& coefficients, std::vector<double>& rmse);
}

}
