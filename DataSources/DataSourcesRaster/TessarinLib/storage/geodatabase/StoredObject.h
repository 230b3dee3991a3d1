#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// An object as a blob: the length of its class identifier as a string, the string with its terminator, then the data saved by the object.
class TESSARIN_API StoredObject {
public:
    StoredObject() = default;
    explicit StoredObject(IUnknown* object) : object(object) {}
    virtual ~StoredObject() = default;

    virtual bool serializable() const { return bool(object); }
    // Appends to the stream. data: all bytes of the stream, including earlier ones.
    HRESULT serialize(IMemoryBlobStream* out, void** data, int32_t* length) const;
    // Creates the object from a blob; the caller must release it. Only classes that implement the interface of this kind of object are
    // loaded: the blob names the class, and may be untrusted.
    HRESULT deserialize(IPersistStream** out, const uint8_t* data, uint32_t length) const;

protected:
    virtual const GUID& interfaceId() const = 0;
    ComPtr<IUnknown> object;
};

}
