// Gamma values for display, and histograms as plain numbers.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API HRESULT ComputeGamma(IRasterBandCollection* bands, IDoubleArray** gammas);  // one per band, from its statistics
TESSARIN_API HRESULT ComputeGamma(IArray* statsHistograms, rstPixelType type, IDoubleArray** gammas);

// One gamma value for the brightness of one or three bands. existing: 0 may compute statistics of the stretched image, any other value
// only uses those that the bands have. Returns 1 if it cannot be determined.
TESSARIN_API double ComputeGamma(IRasterBandCollection* bands, ILongArray* indexes, int32_t existing);

// Fills `histogram` with a Gaussian curve of `count` bins and sum 1; cumulative: with its running sums. centre, lowSpread (below the
// centre) and highSpread (above it) are fractions of the whole width. Returns 1, or 0 if there are no bins.
TESSARIN_API int32_t GetGaussianHistogram(int32_t count, double centre, double lowSpread, double highSpread, int32_t cumulative,
                                          double* histogram);

// counts: receives the number of pixels per integer value; values past its end are added to the last entry. first, last: values of the
// first and last bin; first is at least 0.
TESSARIN_API HRESULT GetHistDataFromHistogramObj(IRasterHistogram* histogram, int32_t size, double* counts, double* total, int32_t* first,
                                                 int32_t* last);
}
