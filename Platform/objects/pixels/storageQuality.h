#pragma once
#include "com/unknown.h"

inline namespace tessarin {

// Whether the compression quality of a storage definition was set. Formats that can be lossless are lossy only if the quality was set.
struct IRasterStorageQuality : IUnknown {
    static constexpr GUID iid = "{0B0C8E55-6E0B-4B5C-8F0A-6B8F4D0A5F21}"_guid;
    virtual HRESULT get_IsQualityPut(VARIANT_BOOL* isSet) = 0;
};

}
