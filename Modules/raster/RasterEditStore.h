#pragma once
#include <functional>
#include "platform.h"

inline namespace tessarin {

// Pending edits, for a dataset that stores those of all its bands together.
struct IPendingEdits : IUnknown {
    static constexpr GUID iid = "{2D8D2689-4E8A-4331-9703-9558EBB44452}"_guid;
    // Writes them through the band, then finishes. They are forgotten when all of that went well, else they stay pending.
    virtual HRESULT CommitWith(const std::function<HRESULT()>& finish) = 0;
};

}
