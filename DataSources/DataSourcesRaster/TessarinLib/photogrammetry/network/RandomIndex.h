#pragma once
#include <cstdint>
#include <random>

inline namespace tessarin {

// Every index below n is equally likely. The standard library's own distribution differs between its makers.
inline int randomIndex(std::mt19937_64& engine, int n) {
    if (n == 1) return 0;
    const uint64_t range = uint64_t(n), whole = UINT64_MAX / range;
    const bool exact = UINT64_MAX % range == range - 1;
    uint64_t value;
    do value = engine(); while (value / range >= whole && !exact);
    return int(value % range);
}

}
