#pragma once
#include <cxxabi.h>
#include "frame/ErrorChain.h"

inline namespace tessarin {

// Returns the result of `make`. If `make` throws, returns null or false, and the thread's error information contains the reason: that of
// the failed call, otherwise the exception's message with the code E_INVALIDARG.
template <class Make> auto orNull(Make&& make) -> decltype(make()) {
    try {
        return make();
    } catch (const abi::__forced_unwind&) {
        throw;  // ends a cancelled thread
    } catch (const ComError&) {  // the failed call has set the error information
    } catch (const std::exception& error) {
        guarded([&] { return RasterUtil::ChainError(E_INVALIDARG, IRaster::iid, L"Radar", String(error.what()), nullptr); });
    } catch (...) {
    }
    return {};
}

}
