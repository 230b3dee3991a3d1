#pragma once
#include <condition_variable>
#include <mutex>
#include "com/types.h"

inline namespace tessarin {

struct CRITICAL_SECTION : std::recursive_mutex {};  // works with std::lock_guard
void InitializeCriticalSectionAndSpinCount(CRITICAL_SECTION* section, uint32_t spins);  // does nothing, nor does DeleteCriticalSection
void EnterCriticalSection(CRITICAL_SECTION* section);
void LeaveCriticalSection(CRITICAL_SECTION* section);
void DeleteCriticalSection(CRITICAL_SECTION* section);
class HxCriticalSection {  // recursive; usable before any static initialiser ran
public:
    void Enter() { section.lock(); }
    void Leave() { section.unlock(); }
    void lock() { section.lock(); }
    void unlock() { section.unlock(); }
private:
    std::recursive_mutex section;
};

class Event {  // lets threads wait until another thread sets the event
public:
    Event(bool manualReset, bool set);
    void Set();  void Reset();
    bool Wait(uint32_t milliseconds = 0xFFFFFFFF);  // false on time-out; 0: does not wait. Success resets the event unless manualReset
private:
    std::mutex mutex;
    std::condition_variable changed;
    const bool manualReset;
    bool set;
};
void Sleep(uint32_t milliseconds);
uint32_t GetCurrentProcessId();  uint32_t GetCurrentThreadId();

// A child process, started without a shell: the command line is split at white space, except within double quotes. Of the open files, only
// the three standard streams are inherited.
class Process {
public:
    bool Start(const wchar_t* commandLine);  // "\"program\" arguments"; false when it cannot start
    bool Wait(uint32_t milliseconds);  // true if the process has ended
    void Terminate(int32_t exitCode);  // kills the process; ExitCode then returns exitCode
    // 32 bits. The system keeps only 8, so a program that returns an HRESULT (E_ABORT, E_OUTOFMEMORY, ...) writes it as decimal text to the
    // file descriptor given in NORV_EXIT_CODE. E_FAIL if a signal killed the process.
    int32_t ExitCode() const;
    bool HasFullExitCode() const { return answered; }  // the program wrote its exit code as text, so ExitCode has all 32 bits

    Process() = default;  ~Process();  // a child that is still running continues
    Process(const Process&) = delete;
    Process& operator=(const Process&) = delete;
private:
    void Collect();

    int32_t child = 0, descriptor = -1, answer = -1;  // process, its descriptor, the pipe for its 32-bit exit code
    int32_t exitCode = 0;
    bool ended = false, terminated = false, answered = false;
};

// Sockets are those of the system, except for these names.
using SOCKET = int32_t;  inline constexpr SOCKET INVALID_SOCKET = -1;
int32_t WSAGetLastError();  // errno as 10000 + BSD number: 10061 connection refused, 10048 address in use, 10060 timed out
void closesocket(SOCKET socket);

}
