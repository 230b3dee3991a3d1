/*
 * Stores progress values and a cancel flag, and links an operation to its progress bar.
 * RasterStatus takes the current tracker when it is created, asks it for the progressor at each
 * call, and passes ranges, positions and messages on. It must therefore be created on the thread
 * of the operation, while that operation is current.
 */
#include "com/answer.h"
#include "objects/messages/progress.h"
#include "com/factory.h"
#include "yorb/yorb.h"

inline namespace tessarin {

HRESULT StepProgressor::put_Message(BSTR text) {
    const std::lock_guard lock(mutex);
    message = text;
    return S_OK;
}
HRESULT StepProgressor::put_MinRange(int32_t value) { minimum = value; return S_OK; }
HRESULT StepProgressor::put_MaxRange(int32_t value) { maximum = value; return S_OK; }
HRESULT StepProgressor::put_StepValue(int32_t value) { step = value; return S_OK; }
HRESULT StepProgressor::put_Position(int32_t value) {
    const std::lock_guard lock(mutex);
    position = value;
    // Keeps the whole sequence: Start(0, 10), Position(5) and Stop() through RasterStatus leave 0,
    // 5, 0 here.
    positions.push_back(value);
    return S_OK;
}
HRESULT StepProgressor::Show() { shown = true; return S_OK; }
HRESULT StepProgressor::Hide() { shown = false; return S_OK; }

void TrackCancel::Cancel() { cancelled = true; }
void TrackCancel::Reset() { cancelled = false; }
HRESULT TrackCancel::Continue(VARIANT_BOOL* goOn) { return answer(!cancelled, goOn); }
HRESULT TrackCancel::get_IsCancelled(VARIANT_BOOL* out) { return answer(cancelled.load(), out); }
HRESULT TrackCancel::get_Progressor(IUnknown** progressor) {
    const std::lock_guard lock(mutex);
    return currentProgressor.copyTo(progressor);
}
HRESULT TrackCancel::put_Progressor(IUnknown* progressor) {
    // Declared before the lock, so it is destroyed after it. Releasing the old progressor can run
    // foreign code, which would deadlock if it called back into this object while the mutex was
    // held.
    ComPtr<IUnknown> oldProgressor = progressor;
    const std::lock_guard lock(mutex);
    std::swap(currentProgressor, oldProgressor);  // released after the lock
    return S_OK;
}

namespace {

// Represents the operation of the thread that created it, for calls from any thread.
class RasterStatus final : public ComObject<RasterStatus, IRasterStatus, IRasterStatusCancel, IRasterStatusOptions> {
public:
    HRESULT Start(int32_t low, int32_t high) override {
        const auto progressBar = progressor();
        if (!progressBar) return S_FALSE;
        progressBar->put_MinRange(low);
        progressBar->put_MaxRange(high);
        progressBar->put_Position(low);
        progressBar->Show();
        return S_OK;
    }
    HRESULT Position(int32_t position) override {
        // Tested before the progressor is looked up, so cancelling also works without a progress
        // bar.
        if (isCancelled(tracker.get())) return S_FALSE;
        if (const auto progressBar = progressor()) progressBar->put_Position(position);
        return S_OK;
    }
    HRESULT Stop() override {
        if (const auto progressBar = progressor()) {
            progressBar->put_Position(0);
            progressBar->Hide();
        }
        return S_OK;
    }

    HRESULT Message(BSTR text) override {
        if (const auto progressBar = progressor()) progressBar->put_Message(text);
        return S_OK;
    }
    HRESULT Continue(VARIANT_BOOL* goOn) override {
        // This answer stands if there is no tracker. The tracker's own HRESULT is ignored.
        RETURN_IF_FAILED(answer(VARIANT_TRUE, goOn));
        if (tracker) tracker->Continue(goOn);
        return S_OK;
    }

    HRESULT get_CountRows(VARIANT_BOOL* count) override { return answer(bool(progressor()), count); }
    HRESULT get_AllowCancel(VARIANT_BOOL* allow) override { return answer(bool(tracker), allow); }

private:
    // Looked up anew each time, so a progressor that is replaced during the operation is used from
    // the next call on. Null if there is no tracker, or its progressor is missing or lacks
    // IStepProgressor.
    ComPtr<IStepProgressor> progressor() const {
        ComPtr<IUnknown> object;
        if (tracker) tracker->get_Progressor(&object);
        return query<IStepProgressor>(object);
    }

    // Holds a reference for the life of this object, so calls from other threads reach the same
    // operation.
    const ComPtr<ITrackCancel> tracker = ScopedOperation::Current();
};

const RegisterClass<RasterStatus> registration{CLSID_RasterStatus, L"RasterStatus"};

}

}
