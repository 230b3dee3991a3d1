#pragma once
#include "platform.h"

inline namespace tessarin {

// The uncommitted edits of a band. Its dataset commits those of all bands together, each in these two steps.
struct IPendingEdits : IUnknown {
    static constexpr GUID iid = "{2D8D2689-4E8A-4331-9703-9558EBB44452}"_guid;
    virtual HRESULT Store() = 0;  // writes them through the band; FinishCommit must follow, even after a failure
    virtual HRESULT FinishCommit(bool areStored) = 0;  // discards them if they are stored, otherwise keeps them pending
};

}
