#pragma once
#include <atomic>
#include <chrono>
#include <functional>
#include <iosfwd>
#include <string>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Whether profiling is on. "RasterProfile.Enable" in RasterProfile.cfg, in the user's application data folder, enables it.
class TESSARIN_API RasterProfileManager {
public:
    // Whether the calling thread is profiled. If profiling is off, the call only tests a flag.
    static bool isProfiling() { return mayProfile() && isProfilingThread(); }
    static bool isChild();  // whether the calling thread is inside a scope that is being timed

private:
    friend class RasterProfile;
    static bool mayProfile() { return state.load(std::memory_order_relaxed) != Off; }
    static bool isProfilingThread();
    enum State : int8_t { Unknown, Off, On };
    static std::atomic<State> state;  // of the process; read from the configuration on first use
};

// Measures the time of a scope. At the end of the outermost scope, the thread's report is written to a file in the folder
// RasterPerformance, next to RasterProfile.cfg. The describer returns the scope's title in the report.
class TESSARIN_API RasterProfile {
public:
    // Node: times the scope; without this flag, no scope inside is timed either. OnlyAsChild: times the scope only inside a timed one.
    enum : int { Node = 1, OnlyAsChild = 2 };
    RasterProfile(int flags, const wchar_t* /*name*/, int /*line*/, std::function<std::wstring()>&& describer) {
        if (RasterProfileManager::mayProfile()) begin(flags, std::move(describer));
    }
    ~RasterProfile() {
        if (isActive) finish();
    }
    RasterProfile(const RasterProfile&) = delete;
    RasterProfile& operator=(const RasterProfile&) = delete;

    std::chrono::nanoseconds end();  // ends the measurement before the end of the scope; returns the time, or 0 if the scope was not timed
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
