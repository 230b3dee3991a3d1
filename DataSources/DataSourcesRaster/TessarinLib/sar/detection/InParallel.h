#pragma once
#include "platform.h"

inline namespace tessarin {

namespace ShipDetectionUtil {

constexpr int32_t rowsAtOnce = 64;  // of a scene that one thread goes through in a piece

// Calls work(0), work(1), … on all processors. Throws when one of them fails or the caller's operation is cancelled.
template <class Work> void inParallel(int64_t items, Work&& work) {
    const HRESULT result = runWorkers(items, usefulWorkers(), [&](int64_t item, int32_t) {
        work(item);
        return S_OK;
    });
    if (result < 0) throw std::runtime_error("The search of the scene was ended.");
}

}

}
