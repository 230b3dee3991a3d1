#pragma once
#include "platform.h"

inline namespace tessarin {

namespace ShipDetectionUtil {

constexpr int32_t rowsAtOnce = 64;  // rows of a scene that a thread processes at a time

// Calls work(0), work(1), … on all processors. Throws std::runtime_error if a call fails or the caller's operation is cancelled.
template <class Work> void inParallel(int64_t items, Work&& work) {
    const HRESULT status = runWorkers(items, usefulWorkers(), [&](int64_t item, int32_t) {
        work(item);
        return S_OK;
    });
    if (status < 0) throw std::runtime_error("Processing of the scene failed or was cancelled.");
}

}

}
