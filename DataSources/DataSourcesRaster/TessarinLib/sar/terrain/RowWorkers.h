#pragma once
#include <algorithm>
#include "platform.h"

inline namespace tessarin {

namespace TerrainFlattening {

// Calls work(row) for all rows, in parallel. False if a call throws or the operation is cancelled.
template<typename Work> bool forRows(int64_t rows, Work&& work) {
    const int64_t rowsAtOnce = std::clamp<int64_t>(rows / 64, 1, 16);
    return runWorkers((rows + rowsAtOnce - 1) / rowsAtOnce, usefulWorkers(), [&](int64_t item, int32_t) {
        for (int64_t row = item * rowsAtOnce, end = std::min(row + rowsAtOnce, rows); row < end; ++row) work(row);
        return S_OK;
    }) >= 0;
}

}

}
