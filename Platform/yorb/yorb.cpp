/*
 * Tracks which operation each thread is running, and records events in a log file and counters in
 * memory. ScopedOperation objects form a linked stack per thread: the constructor pushes, the
 * destructor pops, and IsCanceled asks the tracker on top. The counters are shared by all threads
 * behind one mutex, while each event opens and closes the log file anew.
 */
#include "yorb/yorb.h"
#include <cstdlib>
#include <fcntl.h>
#include <map>
#include <mutex>
#include <string>
#include <unistd.h>
#include "halvex/text.h"
#include "os/dates.h"

inline namespace tessarin {

namespace {

// A new thread starts with null, so it has no operation until it creates its own ScopedOperation.
constinit thread_local ScopedOperation* innermost = nullptr;

struct Counters {
    std::mutex mutex;
    std::map<std::wstring, int64_t> values;
};
Counters& counters() {
    static Counters& forever = *new Counters;  // events are still counted while the process ends
    return forever;
}

}

ScopedOperation::ScopedOperation(ITrackCancel* tracker) : tracker(tracker), outer(innermost) { innermost = this; }
// Objects must end in reverse order on the thread that made them: otherwise innermost would point
// to a destroyed one.
ScopedOperation::~ScopedOperation() { innermost = outer; }
// A null tracker on top hides the outer operations, so the result is empty there too.
ComPtr<ITrackCancel> ScopedOperation::Current() { return innermost ? innermost->tracker : nullptr; }

bool YorbThreading::IsCanceled() { return isCancelled(ScopedOperation::Current().get()); }

void EventLog::Write(int32_t type, const wchar_t* message, const wchar_t* category, const wchar_t* event, int32_t code, bool flag) {
    const char* path = std::getenv("NORV_EVENT_LOG");
    if (!path || !*path) return;
    SYSTEMTIME now;
    GetSystemTime(&now);
    String text = message;
    // Removing these first turns a Windows line end into one space.
    text.Replace(L"\r", L"");
    text.Replace(L"\n", L" ");  // one line per event
    // The time is UTC. The message comes last, so tabs in it don't shift the other fields.
    const std::string line = String()
                                 .Format(L"%04u-%02u-%02uT%02u:%02u:%02uZ\t%d\t%s\t%s\t%d\t%d\t%s\n", now.wYear, now.wMonth, now.wDay,
                                         now.wHour, now.wMinute, now.wSecond, type, category, event, code, flag, text)
                                 .ToUtf8();
    // With O_APPEND each write goes to the current end, even if other processes log to the same
    // file.
    const int file = open(path, O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0644);
    if (file < 0) return;
    if (write(file, line.data(), line.size()) < 0) {}  // a full log must not stop the work
    close(file);
}

void EventLog::IncrementCounter(const wchar_t* name) {
    const std::lock_guard lock(counters().mutex);
    // A new name starts at 0; null counts under the empty name.
    ++counters().values[name ? name : L""];
}

int64_t EventLog::Counter(const wchar_t* name) {
    const std::lock_guard lock(counters().mutex);
    // Unlike the [] operator, find adds no entry for an unknown name.
    const auto found = counters().values.find(name ? name : L"");
    return found == counters().values.end() ? 0 : found->second;
}

void LogCountConversionError(int64_t count) {
    EventLog::Write(1, String().Format(L"The row count %lld does not fit 32 bits.", count), L"Geodatabase.ErrorReport", L"CountConversion",
                    0, false);
}

void LogOIDConversionError(int64_t objectId) {
    EventLog::Write(1, String().Format(L"The object identifier %lld does not fit 32 bits.", objectId), L"Geodatabase.ErrorReport",
                    L"ObjectIdConversion", 0, false);
}

}
