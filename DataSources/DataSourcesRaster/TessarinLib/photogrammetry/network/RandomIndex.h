#pragma once
#include <cstdint>
#include <random>

inline namespace tessarin {

// Returns a uniformly distributed index below n. The distributions of the standard library differ between implementations.
inline int randomIndex(std::mt19937_64& engine, int n) {
    if (n == 1) return 0;
    const uint64_t range = uint64_t(n), rangeCount = UINT64_MAX / range;
    const bool isExact = UINT64_MAX % range == range - 1;
    uint64_t value;
    do value = engine(); while (value / range >= rangeCount && !isExact);
    return int(value % range);
}

}
