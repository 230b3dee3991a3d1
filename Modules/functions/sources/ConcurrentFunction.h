#pragma once
#include <functional>
#include <span>
#include "platform.h"

inline namespace tessarin {

// Lets any number of threads read a function's pixels at once. Each pixel must be computed only from the input pixels at its position.
struct IConcurrentFunction : IUnknown {
    static constexpr GUID iid = "{2607C0E4-3F3D-47B1-AA5C-999C7541A729}"_guid;
    using Reader = std::function<HRESULT(IPnt* topLeft, IRaster* grid, std::span<const int32_t> bands, IPixelBlock* block)>;
    // The reader fills a plane for each band, in the pixel type of the output. If the function is bound again, earlier readers still return
    // the previous output.
    virtual Reader GetReader() = 0;
};

}
