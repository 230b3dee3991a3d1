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

// Stores statistics with a band, unless its pixels have changed since they were measured. Answered by the bands of stored datasets.
struct IRasterBandMeasuring : IUnknown {
    static constexpr GUID iid = "{7D0C5E1B-93A4-4F62-8E37-1B6A2F90C4D8}"_guid;
    virtual HRESULT get_PixelState(int64_t* state) = 0;  // another number after every change; asked before the pixels are read
    // Leaves the results out when the pixels are no longer those of that state. Either may be null. While another process writes for long,
    // they are not stored, and the band has them until the dataset is refreshed.
    virtual HRESULT PutMeasured(int64_t state, IRasterStatistics* statistics, IRasterHistogram* histogram) = 0;
};

// With the skip factors and ignored values that statistics holds; the results go there and to the band.
TESSARIN_API HRESULT ComputeStatistics(IRasterBand* band, IRasterStatistics* statistics);

// Estimates the statistics of all bands, from about ten million pixels at most, unless all bands already have reliable statistics.
TESSARIN_API HRESULT ComputeStatsHistogram(IRasterBandCollection* bands);

// One IRasterStatistics and one IRasterHistogram a band of a raster or dataset; either output may be null.
TESSARIN_API HRESULT ComputeStatsHistogram(IUnknown* source, IArray** statistics, IArray** histograms);

}
