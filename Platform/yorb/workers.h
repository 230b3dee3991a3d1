#pragma once
#include <cstdint>
#include <functional>
#include "com/types.h"

inline namespace tessarin {

// Hands the items 0, 1, 2 … out to at most `workers` threads, the caller's among them, until all are done, one fails (its code, with its
// message in the caller's error information) or the operation is cancelled (E_ABORT). `work` is called by several threads at once, each
// with its own worker number below `workers`; the operation's tracker answers on all of them, and what it throws becomes a code. A thread
// that cannot be started is done without.
HRESULT runWorkers(int64_t items, int32_t workers, const std::function<HRESULT(int64_t item, int32_t worker)>& work);
int32_t usefulWorkers();  // on this machine

// For whom a thread works: the one that handed the work out, or itself. What is held for as long as a task takes belongs to that one and
// not to a thread. runWorkers passes it on; threads started in another way open a scope of their own.
class ScopedPrincipal {
public:
    explicit ScopedPrincipal(uintptr_t principal);
    ~ScopedPrincipal();
    ScopedPrincipal(const ScopedPrincipal&) = delete;
    static uintptr_t Current();  // never 0
private:
    const uintptr_t outer;
};

}
