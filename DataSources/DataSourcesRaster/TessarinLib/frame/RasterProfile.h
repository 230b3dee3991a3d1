#pragma once
#include <atomic>
#include <chrono>
#include <functional>
#include <iosfwd>
#include <string>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Tells whether work is timed. "RasterProfile.Enable" in RasterProfile.cfg, among the user's application data, switches it on.
class TESSARIN_API RasterProfileManager {
public:
    // Whether the calling thread is timed. Switched off, the question costs one test of a flag.
    static bool isProfiling() { return mayProfile() && isProfilingThread(); }
    static bool isChild();  // the thread has an open node

private:
    friend class RasterProfile;
    static bool mayProfile() { return state.load(std::memory_order_relaxed) != Off; }
    static bool isProfilingThread();
    enum State : int8_t { Unknown, Off, On };
    static std::atomic<State> state;  // of the process; read from the configuration on first use
};

// Times the scope and, at the end of the outermost one, writes the thread's report: a file in RasterPerformance, a folder beside
// RasterProfile.cfg. The describer gives the scope's title there.
class TESSARIN_API RasterProfile {
public:
    // Without Node nothing inside the scope is timed.
    enum : int { Node = 1, OnlyAsChild = 2 };
    RasterProfile(int flags, const wchar_t* /*name*/, int /*line*/, std::function<std::wstring()>&& describer) {
        if (RasterProfileManager::mayProfile()) begin(flags, std::move(describer));
    }
    ~RasterProfile() {
        if (isActive) finish();
    }
    RasterProfile(const RasterProfile&) = delete;
    RasterProfile& operator=(const RasterProfile&) = delete;

    std::chrono::nanoseconds end();  // ahead of the scope; answers its time, 0 when none is taken
    static std::chrono::steady_clock::time_point now();
    static double ms(const std::chrono::nanoseconds& time);

private:
    void begin(int flags, std::function<std::wstring()>&& describer);
    void finish();

    bool isActive = false, savedProfiling = false;
    struct ProfileNode* node = nullptr;
};

TESSARIN_API std::wostream& operator<<(std::wostream& stream, const ComPtr<IEnvelope>& envelope);

}
