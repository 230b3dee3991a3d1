// Models of a pixel's time series: a linear trend and up to three annual harmonics, fitted to each band.
#pragma once
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

using BandSeries = std::vector<std::vector<double>>;  // for each band: a value per date
using Coefficients = std::vector<std::vector<double>>;  // for each band: slope, intercept, sine and cosine of each harmonic; padded with 0
using Window = std::vector<int32_t>;  // indexes of dates, ascending

// Fits a model to each band at the dates in the window. Dates are in days, ascending. `coefficients` and `rmse` must already have an entry
// for each band, otherwise the call fails. A fit has 4 coefficients from 12 observations on, 6 from 18 and 8 from 24 on. E_FAIL for fewer
// than 12 observations.
TESSARIN_API HRESULT LeastSquareRegression(const std::vector<double>& dates, const BandSeries& bands, const Window& window,
                                           Coefficients& coefficients, std::vector<double>& rmse);
// Like LeastSquareRegression, but fits 4 coefficients from 5 observations on.
TESSARIN_API HRESULT LeastSquareRegressionNoLimitation(const std::vector<double>& dates, const BandSeries& bands, const Window& window,
                                                       Coefficients& coefficients, std::vector<double>& rmse);
// Predicts the values of all bands for the date with the index `position`. `predicted` must already have an entry for each band.
TESSARIN_API HRESULT TestSamplePredictValue(const std::vector<double>& dates, const Coefficients& coefficients, int32_t position,
                                            std::vector<double>& predicted);

// Removes outliers from the window, which is extended if too few observations would remain. E_FAIL if the window reaches the last date.
TESSARIN_API HRESULT TmaskDetection(const std::vector<double>& dates, const BandSeries& bands, Window& window);

// Moves the window along the series until its model is stable, or to the end. A model is stable if its errors at the ends of the window,
// divided by the RMSE and summed over the bands, do not exceed the threshold. E_FAIL if the RMSE of a band is 0.
TESSARIN_API HRESULT ModelInitialization(const std::vector<double>& dates, const BandSeries& bands, const BandSeries& tmaskBands,
                                         double threshold, Window& window, Coefficients& coefficients, std::vector<double>& rmse);
}

}
