/*
 * Spreads numbered items over several threads and returns the first recorded failure to the
 * caller. runWorkers takes the caller's tracker and principal, opens scopes for them in its
 * threads, and serves items itself as worker 0. The threads share one Run, whose atomic counter
 * hands out the items; finish may be called once they have ended. ScopedPrincipal keeps its value
 * per thread and restores the outer one when it closes.
 */
#include "yorb/workers.h"
#include <algorithm>
#include <atomic>
#include <sched.h>
#include <system_error>
#include <thread>
#include <utility>
#include <vector>
#include "com/answer.h"
#include "com/errorInfo.h"
#include "yorb/yorb.h"

inline namespace tessarin {

namespace {

class Run {
public:
    Run(int64_t items, const std::function<HRESULT(int64_t, int32_t)>& work) : items(items), work(work) {}

    void serve(int32_t worker) {
        // The atomic increment gives an item to one thread. Items already begun when another fails
        // still run to their end.
        for (int64_t item; (item = next++) < items;) {
            const HRESULT result = YorbThreading::IsCanceled() ? E_ABORT : guarded([&] { return work(item, worker); });
            if (result >= 0) continue;
            next = items;  // the others end, too
            HRESULT expected = S_OK;
            // The exchange succeeds for the first failure alone, so a single thread writes reason
            // and it matches the code returned.
            if (failure.compare_exchange_strong(expected, result)) GetErrorInfo(0, &reason);  // error information belongs to a thread
        }
    }
    HRESULT finish() {
        // Runs on the calling thread, where the error information is put back for the caller to
        // find.
        if (failure < 0 && reason) SetErrorInfo(0, reason.get());
        return failure;
    }

private:
    const int64_t items;
    const std::function<HRESULT(int64_t, int32_t)>& work;
    std::atomic<int64_t> next = 0;
    std::atomic<HRESULT> failure = S_OK;
    ComPtr<IErrorInfo> reason;
};

}

HRESULT runWorkers(int64_t items, int32_t workers, const std::function<HRESULT(int64_t item, int32_t worker)>& work) {
    // Declared outside the lambda, because the threads refer to it and must have ended before it
    // is destroyed.
    Run run(items, work);
    const ComPtr<ITrackCancel> tracker = ScopedOperation::Current();
    const uintptr_t principal = ScopedPrincipal::Current();
    return guarded([&] {
        std::vector<std::jthread> threads;
        try {
            // Counting starts at 1 because the caller is worker 0: 3 items and 8 workers start 2
            // threads.
            for (int32_t worker = 1; worker < std::min<int64_t>(workers, items); ++worker)
                threads.emplace_back([&, worker] {
                    const ScopedOperation operation(tracker.get());
                    const ScopedPrincipal scope(principal);
                    run.serve(worker);
                });
        }
        catch (const std::system_error&) {}
        catch (const std::bad_alloc&) {}
        run.serve(0);
        // finish reads reason without a lock, which requires that no thread can still write it.
        threads.clear();  // waits for them
        return run.finish();
    });
}

namespace {
thread_local uintptr_t currentPrincipal = 0;
}

ScopedPrincipal::ScopedPrincipal(uintptr_t principal) : outer(std::exchange(currentPrincipal, principal)) {}
ScopedPrincipal::~ScopedPrincipal() { currentPrincipal = outer; }
// Without a scope, the address of the thread's own variable serves as its number: it is not 0 and
// differs between threads that run at the same time.
uintptr_t ScopedPrincipal::Current() { return currentPrincipal ? currentPrincipal : reinterpret_cast<uintptr_t>(&currentPrincipal); }

int32_t usefulWorkers() {
    cpu_set_t allowed;  // a process may be restricted to some of the processors
    // If the set cannot be read, one worker is assumed.
    const int count = sched_getaffinity(0, sizeof allowed, &allowed) == 0 ? CPU_COUNT(&allowed) : 1;
    return std::clamp(count, 1, 8);
}

}
