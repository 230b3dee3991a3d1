#pragma once
#include <stdexcept>

inline namespace tessarin {

// For constructors to check their arguments.
inline void require(bool condition, const char* reason = "Invalid input argument(s).") {
    if (!condition) throw std::invalid_argument(reason);
}

}
