#pragma once
#include <cstdint>
#include "platform.h"

inline namespace tessarin {

// How many whole cells a length holds, to the nearest; E_INVALIDARG when that is none, or more than a raster may have.
inline HRESULT countCells(double length, double cell, int32_t& count) {
    const double cells = length / cell + 0.5;
    if (!(cell > 0 && cells >= 1 && cells <= INT32_MAX)) return E_INVALIDARG;
    count = int32_t(cells);
    return S_OK;
}

}
