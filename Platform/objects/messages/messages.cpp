/*
 * Keeps log entries, codes, errors and tool messages in memory, in the order in which the calls
 * get the lock. The vectors are public but the mutex is private, so read them only after the
 * writing threads have finished.
 */
#include "objects/messages/messages.h"
#include "com/answer.h"

inline namespace tessarin {

HRESULT Log::Write(int32_t level, int32_t code, BSTR text) {
    const std::lock_guard lock(mutex);
    entries.push_back({level, code, text});
    return S_OK;
}
// Write does not apply this threshold itself; the caller asks first.
HRESULT Log::WillLog(int32_t level, VARIANT_BOOL* willLog) { return answer(level >= lowestLevel, willLog); }
HRESULT Log::PutCode(int32_t code) {
    const std::lock_guard lock(mutex);
    codes.push_back(code);
    return S_OK;
}
HRESULT Log::PutError(HRESULT code, int32_t) {
    const std::lock_guard lock(mutex);
    errors.push_back(code);
    return S_OK;
}

HRESULT GPMessages::Add(int32_t severity, BSTR text) {
    const std::lock_guard lock(mutex);
    entries.push_back({severity, text});
    return S_OK;
}
HRESULT GPMessages::AddWarning(BSTR text) { return Add(2, text); }
HRESULT GPMessages::AddError(int32_t, BSTR text) { return Add(1, text); }
HRESULT GPMessages::AddMessage(BSTR text) { return Add(0, text); }

}
