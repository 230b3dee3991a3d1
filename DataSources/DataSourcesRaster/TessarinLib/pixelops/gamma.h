// Gamma values for display, and histograms as plain numbers.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API HRESULT ComputeGamma(IRasterBandCollection* bands, IDoubleArray** gammas);  // one a band, from its statistics
TESSARIN_API HRESULT ComputeGamma(IArray* statsHistograms, rstPixelType type, IDoubleArray** gammas);

// One for the brightness of one band or three. existing: 0 measures the stretched image, else the bands' statistics count. 1 when it cannot
// be told.
TESSARIN_API double ComputeGamma(IRasterBandCollection* bands, ILongArray* indexes, int32_t existing);

// A bell of count bins that sums up to 1; cumulative: its running sums. Centre and spreads are shares of the whole width. Answers 1, or 0
// without bins.
TESSARIN_API int32_t GetGaussianHistogram(int32_t count, double centre, double lowSpread, double highSpread, int32_t cumulative,
                                          double* histogram);

// Counts by whole value, from first to last. Values past the end of counts go into its last entry.
TESSARIN_API HRESULT GetHistDataFromHistogramObj(IRasterHistogram* histogram, int32_t size, double* counts, double* total, int32_t* first,
                                                 int32_t* last);
}
