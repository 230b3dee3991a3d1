#pragma once
#include "com/unknown.h"
#include "objects/messages/progress.h"

inline namespace tessarin {

// Sets the operation that this thread runs, while the object exists; can be nested. Status objects and IsCanceled refer to the innermost
// operation. Further threads that work for an operation must also set it.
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

// The application's event log: one line per event, appended to the file named in NORV_EVENT_LOG, or dropped without one. Thread-safe.
class EventLog {
public:
    // type: 1 error, 3 warning.
    static void Write(int32_t type, const wchar_t* message, const wchar_t* category, const wchar_t* event, int32_t code, bool flag);
    static void IncrementCounter(const wchar_t* name);
    static int64_t Counter(const wchar_t* name);
};
void LogCountConversionError(int64_t count);  // logs a row count that needs more than 32 bits
void LogOIDConversionError(int64_t objectId);

}
