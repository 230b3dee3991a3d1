/*
 * Answers Continue from an atomic countdown, which threads can share, to test how operations react
 * to cancellation.
 */
#pragma once
#include <atomic>
#include "platform.h"

inline namespace tessarin {

namespace testing_support {

// Cancels an operation after `patience` calls of Continue.
class PatientTracker final : public ComObject<PatientTracker, ITrackCancel> {
public:
    explicit PatientTracker(int32_t patience) : patience(patience) {}
    // Patience 2 gives true, true, then false; 0 cancels at once.
    HRESULT Continue(VARIANT_BOOL* goOn) override { return answer(patience-- > 0, goOn); }
    HRESULT get_Progressor(IUnknown** progressor) override { return answer(ComPtr<IUnknown>(), progressor); }
    HRESULT put_Progressor(IUnknown*) override { return S_OK; }
private:
    std::atomic<int32_t> patience;
};

}

}
