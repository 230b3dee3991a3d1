#pragma once
#include "platform.h"

inline namespace tessarin {

// Functions that compute each pixel from those at its own place answer it: they make none beside their input.
struct IPointFunction : IUnknown {
    static constexpr GUID iid = "{9A1E5B0C-6D6F-4E0B-8C53-2F7C1D0A4B96}"_guid;
};

}
