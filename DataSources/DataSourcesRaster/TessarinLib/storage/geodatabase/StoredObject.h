#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// An object as a blob: the length of its class identifier's text, the text with its end, then what the object saves itself.
class TESSARIN_API StoredObject {
public:
    StoredObject() = default;
    explicit StoredObject(IUnknown* object) : object(object) {}
    virtual ~StoredObject() = default;

    virtual bool serializable() const { return bool(object); }
    // Appends; data: the stream's bytes, with what it held before.
    HRESULT serialize(IMemoryBlobStream* out, void** data, int32_t* length) const;
    // Makes the object of a blob, with a reference. Only a class that answers the interface which this kind of object has is loaded: the
    // blob names the class, and may come from a stranger.
    HRESULT deserialize(IPersistStream** out, const uint8_t* data, uint32_t length) const;

protected:
    virtual const GUID& interfaceId() const = 0;
    ComPtr<IUnknown> object;
};

}
