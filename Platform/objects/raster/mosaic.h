#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// Determines how pixels of two rasters are merged. Not implemented in this library: programs pass their own to Mosaic
// (pixelops/mosaicking.h).
struct IMosaicOperator : IUnknown {
    static constexpr GUID iid = "{3F0FA22C-648A-4120-81F8-6B6ADEE7A03A}"_guid;
    virtual HRESULT put_Band(int32_t band) = 0;  // called before each band is merged; zero-based
    // column, row: position in the target block. S_OK: the target's pixel becomes `merged`; any other result keeps it.
    virtual HRESULT Merge(int32_t column, int32_t row, int32_t source, int32_t target, int32_t* merged) = 0;
};

// Replaces Merge of an IMosaicOperator for unsigned 32-bit and floating-point pixels. An operator implements both interfaces.
struct IMosaicOperatorDouble : IUnknown {
    static constexpr GUID iid = "{18520656-E527-44B3-ABC5-87F0E6F54413}"_guid;
    virtual HRESULT Merge(int32_t column, int32_t row, double source, double target, double* merged) = 0;
};

// A raster composed of several datasets. Not implemented in this library.
struct IMosaicRaster : IUnknown {
    static constexpr GUID iid = "{7BE2B2E2-88C2-40A1-82B0-313267C69C73}"_guid;
    virtual HRESULT get_MosaicOperator(rstMosaicOperatorType* type) = 0;  // how overlapping datasets are merged
    virtual HRESULT put_MosaicOperator(rstMosaicOperatorType type) = 0;
};

}
