#pragma once
#include <span>
#include "platform.h"

inline namespace tessarin {

// Reads single bands of a function. Answered by those whose bands come from different places, so that a few of many cost little.
struct IBandwiseFunction : IUnknown {
    static constexpr GUID iid = "{F1EFC5BE-0F98-4D31-B329-B1CF925D0E8D}"_guid;
    virtual HRESULT ReadBands(IPnt* topLeft, IRaster* grid, std::span<const int32_t> bands, IPixelBlock* block) = 0;  // a plane for each
};

}
