#pragma once
#include <functional>
#include <span>
#include "platform.h"

inline namespace tessarin {

// Functions whose pixels any number of threads may read at once answer it. They compute each pixel from those at its own place.
struct IConcurrentFunction : IUnknown {
    static constexpr GUID iid = "{2607C0E4-3F3D-47B1-AA5C-999C7541A729}"_guid;
    using Reader = std::function<HRESULT(IPnt* topLeft, IRaster* grid, std::span<const int32_t> bands, IPixelBlock* block)>;
    // Fills a plane for each band, in the type of the output. It goes on with what the function shows now when that is bound anew.
    virtual Reader GetReader() = 0;
};

}
