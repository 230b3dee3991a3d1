#pragma once
#include "platform.h"

inline namespace tessarin {

// Pending edits, for a dataset that stores those of all its bands together.
struct IPendingEdits : IUnknown {
    static constexpr GUID iid = "{2D8D2689-4E8A-4331-9703-9558EBB44452}"_guid;
    virtual HRESULT Store() = 0;  // writes them through the band; whatever comes of it, Settle must follow
    virtual HRESULT Settle(bool areStored) = 0;  // they are forgotten, or stay pending
};

}
