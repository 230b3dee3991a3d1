#include "os/process.h"
#include <algorithm>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <string>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <vector>
#include "halvex/text.h"
#include "os/files.h"

inline namespace tessarin {

void InitializeCriticalSectionAndSpinCount(CRITICAL_SECTION*, uint32_t) {}
void EnterCriticalSection(CRITICAL_SECTION* section) { section->lock(); }
void LeaveCriticalSection(CRITICAL_SECTION* section) { section->unlock(); }
void DeleteCriticalSection(CRITICAL_SECTION*) {}

Event::Event(bool manualReset, bool set) : manualReset(manualReset), set(set) {}

void Event::Set() {
    const std::lock_guard lock(mutex);
    set = true;
    manualReset ? changed.notify_all() : changed.notify_one();
}

void Event::Reset() {
    const std::lock_guard lock(mutex);
    set = false;
}

bool Event::Wait(uint32_t milliseconds) {
    std::unique_lock lock(mutex);
    const auto isSet = [this] { return set; };
    if (milliseconds == 0xFFFFFFFF) changed.wait(lock, isSet);
    else if (!changed.wait_for(lock, std::chrono::milliseconds(milliseconds), isSet)) return false;
    if (!manualReset) set = false;
    return true;
}

void Sleep(uint32_t milliseconds) { std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds)); }
uint32_t GetCurrentProcessId() { return uint32_t(getpid()); }
uint32_t GetCurrentThreadId() { return uint32_t(gettid()); }

namespace {

constexpr int AnswerDescriptor = 3;  // in the child: the first after the standard streams

std::vector<std::string> splitCommandLine(const wchar_t* text) {
    std::vector<std::string> parts;
    std::string part;
    bool quoted = false, open = false;
    for (const char byte : String816Helper::convert(text)) {
        if (byte == '"') { quoted = !quoted; open = true; }
        else if (quoted || (byte != ' ' && byte != '\t')) { part += byte; open = true; }
        else if (std::exchange(open, false)) parts.push_back(std::exchange(part, {}));
    }
    if (open) parts.push_back(part);
    return parts;
}

bool hasEnded(pid_t child) {  // if SIGCHLD is ignored, the system discards a child as soon as it ends
    siginfo_t state{};
    return waitid(P_PID, id_t(child), &state, WEXITED | WNOHANG | WNOWAIT) != 0 || state.si_pid != 0;
}

}

Process::~Process() {
    if (child && !ended) waitpid(child, nullptr, WNOHANG);
    if (descriptor >= 0) close(descriptor);
    if (answer >= 0) close(answer);
}

bool Process::Start(const wchar_t* commandLine) {
    if (child) return false;
    std::vector<std::string> parts = splitCommandLine(commandLine);
    if (parts.empty()) return false;
    if (parts[0].find_first_of("/\\") != std::string::npos) parts[0] = HostPath(String816(parts[0]));
    std::vector<char*> arguments;
    for (std::string& part : parts) arguments.push_back(part.data());
    arguments.push_back(nullptr);

    std::string exitCodeVariable = "NORV_EXIT_CODE=" + std::to_string(AnswerDescriptor);
    std::vector<char*> variables;
    for (char** variable = environ; *variable; ++variable) {
        if (std::strncmp(*variable, exitCodeVariable.data(), exitCodeVariable.find('=') + 1) != 0) variables.push_back(*variable);
    }
    variables.push_back(exitCodeVariable.data());
    variables.push_back(nullptr);

    int pipeEnds[2];
    if (pipe2(pipeEnds, O_CLOEXEC) != 0) return false;
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_adddup2(&actions, pipeEnds[1], AnswerDescriptor);
    posix_spawn_file_actions_addclosefrom_np(&actions, AnswerDescriptor + 1);
    const int failure = posix_spawnp(&child, arguments[0], &actions, nullptr, arguments.data(), variables.data());
    posix_spawn_file_actions_destroy(&actions);
    close(pipeEnds[1]);
    if (failure) {
        close(pipeEnds[0]);
        child = 0;
        return false;
    }
    answer = pipeEnds[0];
    fcntl(answer, F_SETFL, O_NONBLOCK);  // a grandchild may hold the other end open
    descriptor = int(syscall(SYS_pidfd_open, child, 0));
    return true;
}

bool Process::Wait(uint32_t milliseconds) {
    if (!child || ended) return ended;
    using Clock = std::chrono::steady_clock;
    const auto end = milliseconds == 0xFFFFFFFF ? Clock::time_point::max() : Clock::now() + std::chrono::milliseconds(milliseconds);
    const int64_t pause = descriptor < 0 ? 5 : INT32_MAX;  // no descriptor: it ended at once, or the system gives none
    pollfd state{descriptor, POLLIN, 0};
    while (descriptor >= 0 || !hasEnded(child)) {
        const int64_t remaining = std::chrono::ceil<std::chrono::milliseconds>(end - Clock::now()).count();
        const int pollResult = poll(&state, 1, int(std::clamp<int64_t>(remaining, 0, pause)));
        if (pollResult > 0) break;
        if (pollResult < 0 ? errno != EINTR : remaining <= 0) return false;
    }
    Collect();
    return true;
}

void Process::Collect() {
    int status = 0;
    while (waitpid(child, &status, 0) < 0 && errno == EINTR) {}
    ended = true;
    if (terminated) return;
    exitCode = WIFEXITED(status) ? WEXITSTATUS(status) : E_FAIL;
    char text[32]{};
    answered = WIFEXITED(status) && read(answer, text, sizeof text - 1) > 0;
    if (answered) exitCode = int32_t(std::strtoll(text, nullptr, 10));
}

void Process::Terminate(int32_t code) {
    if (!child || ended) return;
    terminated = true;
    exitCode = code;
    kill(child, SIGKILL);
    Collect();
}

int32_t Process::ExitCode() const { return exitCode; }

int32_t WSAGetLastError() {
    static constexpr struct { int system, socket;
    } numbers[]{{EWOULDBLOCK, 35},  {EINPROGRESS, 36}, {EALREADY, 37},        {ENOTSOCK, 38},        {EDESTADDRREQ, 39}, {EMSGSIZE, 40},
                {EPROTOTYPE, 41},   {ENOPROTOOPT, 42}, {EPROTONOSUPPORT, 43}, {ESOCKTNOSUPPORT, 44}, {EOPNOTSUPP, 45},   {EPFNOSUPPORT, 46},
                {EAFNOSUPPORT, 47}, {EADDRINUSE, 48},  {EADDRNOTAVAIL, 49},   {ENETDOWN, 50},        {ENETUNREACH, 51},  {ENETRESET, 52},
                {ECONNABORTED, 53}, {ECONNRESET, 54},  {EPIPE, 54},           {ENOBUFS, 55},         {EISCONN, 56},      {ENOTCONN, 57},
                {ESHUTDOWN, 58},    {ETIMEDOUT, 60},   {ECONNREFUSED, 61},    {ELOOP, 62},           {ENAMETOOLONG, 63}, {EHOSTDOWN, 64},
                {EHOSTUNREACH, 65}, {ENOTEMPTY, 66}};
    const int error = errno;
    for (const auto& number : numbers) {
        if (number.system == error) return 10000 + number.socket;
    }
    return error ? 10000 + error : 0;
}

void closesocket(SOCKET socket) { close(socket); }

}
