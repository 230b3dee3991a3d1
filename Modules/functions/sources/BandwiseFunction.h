#pragma once
#include <span>
#include "platform.h"

inline namespace tessarin {

// Functions whose bands come from different places answer it: who wants a few of many bands need not pay for all.
struct IBandwiseFunction : IUnknown {
    static constexpr GUID iid = "{F1EFC5BE-0F98-4D31-B329-B1CF925D0E8D}"_guid;
    virtual HRESULT ReadBands(IPnt* topLeft, IRaster* grid, std::span<const int32_t> bands, IPixelBlock* block) = 0;  // a plane for each
};

}
