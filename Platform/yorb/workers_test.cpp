/*
 * Calls runWorkers with small lambdas and checks the code that comes back: plain success, a
 * failing item, thrown values and a cancelled operation. The lambdas may run on several threads at
 * once, so whatever they share is atomic or guarded by a mutex. Tracker stands in for the user who
 * cancels.
 */
#include <atomic>
#include <gmock/gmock.h>
#include <set>
#include <mutex>
#include <thread>
#include "platform.h"
#include "yorb/workers.h"

inline namespace tessarin {

namespace {

class Tracker final : public ComObject<Tracker, ITrackCancel> {
public:
    HRESULT Continue(VARIANT_BOOL* goOn) override { return answer(bool(goesOn), goOn); }
    HRESULT get_Progressor(IUnknown** progressor) override { return answer(ComPtr<IUnknown>(), progressor); }
    HRESULT put_Progressor(IUnknown*) override { return S_OK; }
    // Atomic because a worker thread clears it while others may be asking.
    std::atomic<bool> goesOn = true;
};

TEST(Workers, DoEveryItemOnceOnTheirOwnNumbers) {
    std::mutex mutex;
    // A multiset keeps repeats: if one item ran twice and another never, its size would still be
    // 1000, but the set made from it would have 999.
    std::multiset<int64_t> done;
    std::set<int32_t> numbers;
    EXPECT_EQ(runWorkers(1000, 4, [&](int64_t item, int32_t worker) {
        const std::lock_guard lock(mutex);
        done.insert(item);
        numbers.insert(worker);
        return S_OK;
    }), S_OK);
    EXPECT_EQ(done.size(), 1000u);
    EXPECT_EQ(std::set(done.begin(), done.end()).size(), 1000u);
    EXPECT_THAT(numbers, testing::Each(testing::AllOf(testing::Ge(0), testing::Lt(4))));
}

TEST(Workers, TheFirstFailureEndsAllAndBringsItsMessage) {
    std::atomic<int64_t> done = 0;
    // Clears this thread's error object, so that the one read below must come from this run.
    SetErrorInfo(0, nullptr);
    EXPECT_EQ(runWorkers(1 << 20, 4, [&](int64_t item, int32_t) -> HRESULT {
        if (item == 7) {
            ComPtr<IErrorChain> chain;
            RETURN_IF_FAILED(HxCreateInstance(CLSID_ErrorChain, chain));
            return chain->Add(E_INVALIDARG, 0, L"test"_bstr, GUID_NULL, L"the seventh"_bstr);
        }
        ++done;
        // Slows the other items: four threads need at least 2.6 s for half of them, which leaves
        // ample time to notice the failure.
        std::this_thread::sleep_for(std::chrono::microseconds(20));
        return S_OK;
    }), E_INVALIDARG);
    EXPECT_LT(done, 1 << 19);
    ComPtr<IErrorInfo> reason;
    BString text;
    ASSERT_EQ(GetErrorInfo(0, &reason), S_OK);
    EXPECT_EQ(reason->GetDescription(&text), S_OK);
    EXPECT_EQ(String(text), L"the seventh");
}

TEST(Workers, WhatIsThrownBecomesACode) {
    EXPECT_EQ(runWorkers(8, 4, [](int64_t, int32_t) -> HRESULT { throw std::bad_alloc(); }), E_OUTOFMEMORY);
    // An int is no std::exception, so this needs a catch for everything else.
    EXPECT_EQ(runWorkers(8, 1, [](int64_t, int32_t) -> HRESULT { throw 3; }), E_FAIL);
}

TEST(Workers, ACancelledOperationEndsOnAllThreads) {
    const auto tracker = makeObject<Tracker>();
    const ScopedOperation operation(tracker.get());
    // The lambda itself always succeeds, so E_ABORT can come only from the tracker.
    EXPECT_EQ(runWorkers(1 << 30, 4, [&](int64_t item, int32_t) {
        if (item == 100) tracker->goesOn = false;
        return S_OK;
    }), E_ABORT);
}

}

}
