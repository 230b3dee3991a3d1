#pragma once
#include <chrono>
#include <functional>
#include <iosfwd>
#include <string>
#include "frame/api.h"
#include "platform.h"

class TESSARIN_API RasterProfileManager {
public:
    static bool isProfiling();  // of the calling thread; the whole cost of a profiler that is off
    static bool isChild();
};

// Times the scope and, at the end of the outermost one, writes the thread's report.
class TESSARIN_API RasterProfile {
public:
    enum : int { Node = 1, OnlyAsChild = 2 };
    RasterProfile(int flags, const wchar_t* name, int line, std::function<std::wstring()>&& describer);
    ~RasterProfile();
    RasterProfile(const RasterProfile&) = delete;
    RasterProfile& operator=(const RasterProfile&) = delete;

    std::chrono::nanoseconds end();
    static std::chrono::steady_clock::time_point now();
    static double ms(const std::chrono::nanoseconds& time);

private:
    bool savedProfiling;
    struct ProfileNode* node = nullptr;
};

TESSARIN_API std::wostream& operator<<(std::wostream& stream, const ComPtr<IEnvelope>& envelope);
