#pragma once
#include "com/unknown.h"
#include "objects/messages/progress.h"

inline namespace tessarin {

// The operation that this thread runs, for as long as the object lives; nests. Status objects and IsCanceled answer for it.
// Work on further threads opens one there too.
class ScopedOperation {
public:
    explicit ScopedOperation(ITrackCancel* tracker);  // null: an inner operation that is never cancelled
    ~ScopedOperation();
    static ComPtr<ITrackCancel> Current();  // empty outside any operation

    ScopedOperation(const ScopedOperation&) = delete;
    ScopedOperation& operator=(const ScopedOperation&) = delete;
private:
    ComPtr<ITrackCancel> tracker;
    ScopedOperation* const outer;
};
struct YorbThreading { static bool IsCanceled(); };  // false outside any operation

// The application's event log: one line an event, appended to the file that NORV_EVENT_LOG names, else dropped. Any thread.
class EventLog {
public:
    // type: 1 error, 3 warning.
    static void Write(int32_t type, const wchar_t* message, const wchar_t* category, const wchar_t* event, int32_t code, bool flag);
    static void IncrementCounter(const wchar_t* name);
    static int64_t Counter(const wchar_t* name);
};
void LogCountConversionError(int64_t count);  // a row count, an object identifier that does not fit 32 bits
void LogOIDConversionError(int64_t objectId);

}
