#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// Decides how pixels of two rasters are merged. No class here answers it: programs hand theirs to Mosaic (pixelops/mosaicking.h).
struct IMosaicOperator : IUnknown {
    static constexpr GUID iid = "{3F0FA22C-648A-4120-81F8-6B6ADEE7A03A}"_guid;
    virtual HRESULT put_Band(int32_t band) = 0;  // which band comes next, from 0
    // column and row count in the target block. S_OK takes merged; any other answer keeps the target's pixel.
    virtual HRESULT Merge(int32_t column, int32_t row, int32_t source, int32_t target, int32_t* merged) = 0;
};

// Does the work of an IMosaicOperator for unsigned 32-bit and floating-point pixels. An operator answers both.
struct IMosaicOperatorDouble : IUnknown {
    static constexpr GUID iid = "{18520656-E527-44B3-ABC5-87F0E6F54413}"_guid;
    virtual HRESULT Merge(int32_t column, int32_t row, double source, double target, double* merged) = 0;
};

// A raster of several datasets. No class here answers it.
struct IMosaicRaster : IUnknown {
    static constexpr GUID iid = "{7BE2B2E2-88C2-40A1-82B0-313267C69C73}"_guid;
    virtual HRESULT get_MosaicOperator(rstMosaicOperatorType* type) = 0;  // which dataset shows where they overlap
    virtual HRESULT put_MosaicOperator(rstMosaicOperatorType type) = 0;
};

}
