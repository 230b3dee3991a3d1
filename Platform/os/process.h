#pragma once
#include <condition_variable>
#include <mutex>
#include "com/types.h"

inline namespace tessarin {

struct CRITICAL_SECTION : std::recursive_mutex {};  // works with std::lock_guard
void InitializeCriticalSectionAndSpinCount(CRITICAL_SECTION* section, uint32_t spins);  // nothing to do, nor in Delete
void EnterCriticalSection(CRITICAL_SECTION* section);
void LeaveCriticalSection(CRITICAL_SECTION* section);
void DeleteCriticalSection(CRITICAL_SECTION* section);
class HxCriticalSection {  // re-entrant; usable before any static initialiser ran
public:
    void Enter() { section.lock(); }
    void Leave() { section.unlock(); }
    void lock() { section.lock(); }
    void unlock() { section.unlock(); }
private:
    std::recursive_mutex section;
};

class Event {  // lets threads wait until another one sets it
public:
    Event(bool manualReset, bool set);
    void Set();  void Reset();
    bool Wait(uint32_t milliseconds = 0xFFFFFFFF);  // false on time-out; 0 only asks. Without manual reset a successful wait resets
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
    bool Wait(uint32_t milliseconds);  // true when it has ended
    void Terminate(int32_t exitCode);  // ends it; that is then its exit code
    // 32 bits. The system keeps only 8, so a program that answers an HRESULT (E_ABORT, E_OUTOFMEMORY, ...) writes it as decimal
    // text to the descriptor that NORV_EXIT_CODE names. Killed by a signal: E_FAIL.
    int32_t ExitCode() const;
    bool AnsweredWhole() const { return answered; }  // the program wrote that text: a code of 1 to 255 is one of its 32-bit codes

    Process() = default;  ~Process();  // a child that still runs goes on alone
    Process(const Process&) = delete;
    Process& operator=(const Process&) = delete;
private:
    void Collect();

    int32_t child = 0, descriptor = -1, answer = -1;  // process, its descriptor, the pipe for its 32-bit exit code
    int32_t exitCode = 0;
    bool ended = false, terminated = false, answered = false;
};

// Sockets are the system's own, but for these names.
using SOCKET = int32_t;  inline constexpr SOCKET INVALID_SOCKET = -1;
int32_t WSAGetLastError();  // errno as 10000 + BSD number: 10061 connection refused, 10048 address in use, 10060 timed out
void closesocket(SOCKET socket);

}
