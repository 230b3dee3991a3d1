// Statistics and histograms of bands: found, trusted or computed.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API int32_t HasStatistics(IRasterBand* band);  // 1 or 0; estimates count
TESSARIN_API int32_t HasHistogram(IRasterBand* band);
TESSARIN_API HRESULT GetStatistics(IRasterBand* band, IRasterStatistics** statistics);  // the band's estimate before its own
TESSARIN_API HRESULT GetHistogram(IRasterBand* band, IRasterHistogram** histogram);

TESSARIN_API HRESULT EstimateHistogram(IRasterBand* band, IRasterHistogram** histogram);  // computed when the band has none; not kept

// Makes the raster, created over the band or its dataset, show every stored pixel once. On the map a turned image repeats some and loses
// others, and square cells count oblong ones more than once.
TESSARIN_API HRESULT ShowStoredPixels(IRasterBand* band, IRaster* raster);

// On the thread that measures a dataset, from before it reads the pixels until it has put the results on the bands. End stores them.
class TESSARIN_API Measuring {
public:
    explicit Measuring(IUnknown* dataset);
    ~Measuring() { End(); }
    Measuring(const Measuring&) = delete;
    Measuring& operator=(const Measuring&) = delete;
    HRESULT End();
    HRESULT result = S_OK;  // of the beginning

private:
    ComPtr<IDatasetMeasuring> dataset;
};

// With the skip factors and ignored values that statistics holds; the results go there and to the band.
TESSARIN_API HRESULT ComputeStatistics(IRasterBand* band, IRasterStatistics* statistics);

// Estimates for every band that lacks statistics worth trusting, from some million pixels at most.
TESSARIN_API HRESULT ComputeStatsHistogram(IRasterBandCollection* bands);

// One IRasterStatistics and one IRasterHistogram a band of a raster or dataset; either output may be null.
TESSARIN_API HRESULT ComputeStatsHistogram(IUnknown* source, IArray** statistics, IArray** histograms);

}
