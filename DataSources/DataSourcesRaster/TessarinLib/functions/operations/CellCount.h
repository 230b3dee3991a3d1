#pragma once
#include <cstdint>
#include "platform.h"

inline namespace tessarin {

// The number of cells in a length, rounded to an integer; E_INVALIDARG if that is 0, or more than a raster can have.
inline HRESULT countCells(double length, double cell, int32_t& count) {
    const double cells = length / cell + 0.5;
    if (!(cell > 0 && cells >= 1 && cells <= INT32_MAX)) return E_INVALIDARG;
    count = int32_t(cells);
    return S_OK;
}

}
