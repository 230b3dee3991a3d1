#pragma once
#include <cstdint>
#include <functional>
#include "com/types.h"

inline namespace tessarin {

// Distributes the items 0, 1, 2 … over at most `workers` threads, including the calling one. If an item fails, the remaining ones are
// skipped, and its code is returned, with its message in the caller's error information; E_ABORT if the operation is cancelled. `work` is
// called by several threads at once, each with its own worker number below `workers`; the operation's tracker applies to all of them, and
// exceptions are converted to codes. If a thread cannot be started, the others do its work.
HRESULT runWorkers(int64_t items, int32_t workers, const std::function<HRESULT(int64_t item, int32_t worker)>& work);
int32_t usefulWorkers();  // the number of processors that this process may use, at most 8

// Identifies the thread that this one works for: the one that called runWorkers, or itself. Resources held for the duration of a task, such
// as write access to a database, belong to that thread and not to the worker. runWorkers sets this for its threads; threads started in
// another way must open a scope of their own.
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
