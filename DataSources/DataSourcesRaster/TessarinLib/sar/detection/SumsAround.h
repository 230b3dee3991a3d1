#pragma once
#include "platform.h"

inline namespace tessarin {

namespace ShipDetectionUtil {

// For each pixel of row j, the sum of value(position) over the 5 x 5 pixels around it, which reduces speckle.
template <class Value> std::vector<double> sumsAround(int32_t ni, int32_t nj, int32_t j, Value&& value) {
    constexpr int32_t reach = 2;
    std::vector<double> sums(ni), columns(ni + 2 * reach);
    for (int32_t row = std::max(j - reach, 0); row <= std::min(j + reach, nj - 1); ++row)
        for (int32_t i = 0; i < ni; ++i) columns[i + reach] += value(i + row * ni);
    for (int32_t k = 0; k <= 2 * reach; ++k)
        for (int32_t i = 0; i < ni; ++i) sums[i] += columns[i + k];
    return sums;
}

}

}
