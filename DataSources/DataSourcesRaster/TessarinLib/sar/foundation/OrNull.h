#pragma once
#include <cxxabi.h>

inline namespace tessarin {

// What `make` answers, or null when it throws: for factories whose constructors refuse what is not right.
template <class Make> auto orNull(Make&& make) -> decltype(make()) {
    try {
        return make();
    } catch (const abi::__forced_unwind&) {
        throw;  // ends a cancelled thread
    } catch (...) {
        return nullptr;
    }
}

}
