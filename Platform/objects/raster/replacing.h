#pragma once
#include "com/unknown.h"

inline namespace tessarin {

// Answered by datasets on files. The new one takes the place and name of an older one beside it: meanwhile others find one of the two.
struct IDatasetReplacement : IUnknown {
    static constexpr GUID iid = "{5D0B7A0E-3C1C-4E0B-9F57-2C9A6E1D7B34}"_guid;
    // name: of the older dataset. DATASET_E_EXISTS if it is open in this process, or if a file to be replaced belongs to another dataset.
    virtual HRESULT Replace(BSTR name) = 0;
};

}
