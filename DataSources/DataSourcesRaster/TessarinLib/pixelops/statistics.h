// Statistics and histograms of bands: stored, estimated or computed.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API int32_t HasStatistics(IRasterBand* band);  // 1 or 0; estimates are included
TESSARIN_API int32_t HasHistogram(IRasterBand* band);
TESSARIN_API HRESULT GetStatistics(IRasterBand* band, IRasterStatistics** statistics);  // the band's estimate, otherwise its statistics
TESSARIN_API HRESULT GetHistogram(IRasterBand* band, IRasterHistogram** histogram);

TESSARIN_API HRESULT EstimateHistogram(IRasterBand* band, IRasterHistogram** histogram);  // computed if the band has none; not stored

// Stores statistics with a band, unless its pixels have changed since they were computed. Implemented by the bands of stored datasets.
struct IRasterBandStatisticsStore : IUnknown {
    static constexpr GUID iid = "{7D0C5E1B-93A4-4F62-8E37-1B6A2F90C4D8}"_guid;
    virtual HRESULT get_PixelState(int64_t* state) = 0;  // changes whenever pixels change; call it before reading the pixels
    // Discards the results if the pixels have changed since `state`. statistics or histogram may be null. If another process writes for a
    // long time, the results are not stored, and the band keeps them until the dataset is refreshed.
    virtual HRESULT PutStatistics(int64_t state, IRasterStatistics* statistics, IRasterHistogram* histogram) = 0;
};

// Uses the skip factors and ignored values of `statistics`. The results are written to `statistics` and to the band.
TESSARIN_API HRESULT ComputeStatistics(IRasterBand* band, IRasterStatistics* statistics);

// Estimates the statistics of all bands, from about ten million pixels at most, unless all bands already have reliable statistics.
TESSARIN_API HRESULT ComputeStatsHistogram(IRasterBandCollection* bands);

// One IRasterStatistics and one IRasterHistogram per band of a raster or dataset; either output may be null.
TESSARIN_API HRESULT ComputeStatsHistogram(IUnknown* source, IArray** statistics, IArray** histograms);

}
