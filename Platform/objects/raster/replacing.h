#pragma once
#include "com/unknown.h"

inline namespace tessarin {

// Replaces an older dataset in the same folder, and takes its name. Other processes find either the old or the new dataset at any time.
// Implemented by datasets on files.
struct IDatasetReplacement : IUnknown {
    static constexpr GUID iid = "{5D0B7A0E-3C1C-4E0B-9F57-2C9A6E1D7B34}"_guid;
    // name: of the older dataset. DATASET_E_EXISTS if it is open in this process, or if a file to be replaced belongs to another dataset.
    virtual HRESULT Replace(BSTR name) = 0;
};

}
