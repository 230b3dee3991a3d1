// Makes allocations fail. It replaces the program's operator new: include it in one source of a test program.
#pragma once
#include <algorithm>
#include <atomic>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <new>
#include <thread>
#include <dlfcn.h>
#include <execinfo.h>
#include "com/types.h"

inline namespace tessarin {

namespace testing_support {

inline std::atomic<int64_t> allocationsOfNewThreads = std::numeric_limits<int64_t>::max();  // number that each may make before one fails
inline thread_local int64_t allocationsLeft = allocationsOfNewThreads;  // of this thread, until one fails

// PROJ ends the process if it cannot copy a string in guessDialect.
inline bool isFatal() {
    void* callers[5];  // this function, operator new, the copying function and its callers
    return std::any_of(callers, callers + backtrace(callers, 5), [](void* caller) {
        Dl_info symbol{};
        return dladdr(caller, &symbol) && symbol.dli_sname && std::strstr(symbol.dli_sname, "guessDialect");
    });
}

struct AllocationCheck {
    int64_t allocations = 0;  // of the call if none fails
    int64_t thrown = 0;       // number of runs with a failed allocation that threw an exception
    int64_t wrong = 0;        // number of runs that returned success without the result
};

// Runs the call once for each of its allocations and lets that one fail. `isRight` checks the result after each success. Each run has its
// own thread: GDAL stores for each thread which file it was opening when memory ran out, and refuses to open it from then on.
template <class Call, class Check> AllocationCheck failEachAllocation(Call&& call, Check&& isRight) {
    constexpr int64_t unlimited = std::numeric_limits<int64_t>::max();
    AllocationCheck check;
    call();  // creates what is created only once
    allocationsLeft = unlimited;
    call();
    check.allocations = unlimited - allocationsLeft;
    for (int64_t successes = 0; successes < check.allocations; ++successes) {
        HRESULT result = S_OK;
        std::jthread([&] {
            allocationsLeft = successes;
            try { result = call(); }
            catch (...) { ++check.thrown; result = E_FAIL; }
            allocationsLeft = unlimited;
        }).join();
        if (result >= 0 && !isRight()) ++check.wrong;
    }
    return check;
}

}

}

[[gnu::noinline]] void* operator new(size_t size) {
    if (tessarin::testing_support::allocationsLeft-- > 0 || tessarin::testing_support::isFatal())
        if (void* memory = std::malloc(size ? size : 1)) return memory;
    tessarin::testing_support::allocationsLeft = std::numeric_limits<int64_t>::max();
    throw std::bad_alloc();
}
// Also replaced, since the operators below would free the memory of the sanitizers' version. Never fails: GDAL does not survive that.
[[gnu::noinline]] void* operator new(size_t size, const std::nothrow_t&) noexcept { return std::malloc(size ? size : 1); }
[[gnu::noinline]] void operator delete(void* memory) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void* memory, size_t) noexcept { std::free(memory); }
