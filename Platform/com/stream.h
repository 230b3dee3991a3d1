#pragma once
#include "com/unknown.h"

inline namespace tessarin {

struct IStream : IUnknown {
    static constexpr GUID iid = "{0000000C-0000-0000-C000-000000000046}"_guid;
    virtual HRESULT Read(void* buffer, uint32_t count, uint32_t* read) = 0;  // at the end: S_OK with fewer bytes, or 0; read may be null
    virtual HRESULT Write(const void* buffer, uint32_t count, uint32_t* written) = 0;
    // 0 start, 1 current, 2 end; Seek(0, 1, &p) tells the position
    virtual HRESULT Seek(int64_t move, uint32_t origin, uint64_t* position) = 0;
};

struct IPersist : IUnknown {
    static constexpr GUID iid = "{0000010C-0000-0000-C000-000000000046}"_guid;
    virtual HRESULT GetClassID(GUID* clsid) = 0;  // the identifier that makes the object again; left to the derived class in every base
};
struct IPersistStream : IPersist {
    static constexpr GUID iid = "{00000109-0000-0000-C000-000000000046}"_guid;
    using Extends = IPersist;
    virtual HRESULT IsDirty() = 0;  // most bases answer S_OK, commands and block-wise operations -1
    virtual HRESULT Load(IStream* stream) = 0;
    virtual HRESULT Save(IStream* stream, BOOL clearDirty) = 0;
    virtual HRESULT GetSizeMax(ULARGE_INTEGER* size) = 0;  // optional: S_OK without a size, or E_NOTIMPL
};

}
