#pragma once
#include <span>
#include "platform.h"

inline namespace tessarin {

// Reads single bands of a function. Implemented by functions that read their bands separately, so that reading a few of many is cheap.
struct IBandwiseFunction : IUnknown {
    static constexpr GUID iid = "{F1EFC5BE-0F98-4D31-B329-B1CF925D0E8D}"_guid;
    virtual HRESULT ReadBands(IPnt* topLeft, IRaster* grid, std::span<const int32_t> bands, IPixelBlock* block) = 0;  // one plane per band
};

}
