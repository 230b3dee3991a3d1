#pragma once
#include "com/unknown.h"

inline namespace tessarin {

struct IStream : IUnknown {  // reads and writes bytes at its current position
    static constexpr GUID iid = "{0000000C-0000-0000-C000-000000000046}"_guid;
    virtual HRESULT Read(void* buffer, uint32_t count, uint32_t* read) = 0;  // at the end: S_OK with fewer bytes, or 0; read may be null
    virtual HRESULT Write(const void* buffer, uint32_t count, uint32_t* written) = 0;
    // origin: 0 start, 1 current, 2 end; Seek(0, 1, &p) returns the position
    virtual HRESULT Seek(int64_t move, uint32_t origin, uint64_t* position) = 0;
};

struct IPersist : IUnknown {  // identifies the class that recreates an object when it is loaded
    static constexpr GUID iid = "{0000010C-0000-0000-C000-000000000046}"_guid;
    virtual HRESULT GetClassID(GUID* clsid) = 0;
};
// Saves and loads an object's content. SaveObject and LoadObject (objects/streams/streams.h) store its class, too.
struct IPersistStream : IPersist {
    static constexpr GUID iid = "{00000109-0000-0000-C000-000000000046}"_guid;
    using Extends = IPersist;
    virtual HRESULT IsDirty() = 0;  // S_OK: may have changed; -1: not known
    virtual HRESULT Load(IStream* stream) = 0;
    virtual HRESULT Save(IStream* stream, BOOL clearDirty) = 0;
    virtual HRESULT GetSizeMax(ULARGE_INTEGER* size) = 0;  // in this library always S_OK or E_NOTIMPL, without setting size
};

}
