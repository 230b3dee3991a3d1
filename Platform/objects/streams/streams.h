#pragma once
#include "com/stream.h"
#include "com/unknown.h"
#include "com/variant.h"
#include "objects/forward.h"

inline namespace tessarin {

// for objects without
// IPersistStream. None of our classes needs it; SaveObject and LoadObject serve it all the same.
struct IPersistClass : IUnknown {
    static constexpr GUID iid = "{67A4D651-69E0-11D2-8500-0000F875B9C6}"_guid;
    virtual HRESULT get_ClassIdentifier(IUnknown** identifier) = 0;  // answers IUID
    virtual HRESULT get_State(IPropertySet** state) = 0;
    virtual HRESULT put_State(IPropertySet* state) = 0;
};

// An IStream over another one, which also records objects: one met again inside the same outermost SaveObject is written as a
// reference, and comes back as the same object.
struct IObjectStream : IStream {
    static constexpr GUID iid = "{18A45BA7-1266-11D1-86AD-0000F8751720}"_guid;
    using Extends = IStream;
    virtual HRESULT putref_Stream(IStream* stream) = 0;  // works from its current position
    virtual HRESULT SaveObject(IUnknown* object) = 0;
    virtual HRESULT LoadObject(const GUID& iid, void** object) = 0;
    virtual HRESULT get_DocumentVersion(norvVeltisVersion* version) = 0;  // newest at birth
    virtual HRESULT put_DocumentVersion(norvVeltisVersion version) = 0;
};
// IObjectStream; without a stream every call is E_UNEXPECTED
inline constexpr GUID CLSID_ObjectStream = "{043731D0-A7CF-11D1-8BD1-080009EE4E41}"_guid;

// Bytes in memory. An IStream at position 0 at birth; reading and writing share the position. Largest content 2^31 - 1 bytes
// (STG_E_MEDIUMFULL).
struct IMemoryBlobStream : IStream {
    static constexpr GUID iid = "{6C000001-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    using Extends = IStream;
    // the whole content, wherever the position; valid until the next change; null and 0 when empty
    virtual HRESULT GetMemory(void** data, int32_t* size) = 0;
    virtual HRESULT ImportMemory(const void* data, int32_t size) = 0;  // copies, replaces everything, position 0
    virtual HRESULT TakeMemory(void* data, int32_t size) = 0;  // takes over a block from malloc, position 0
};
struct IBlobExport : IUnknown {  // of memory blobs and of the data of attachments
    static constexpr GUID iid = "{68F0AB65-E2B7-40D8-AA3B-3B7764607DD3}"_guid;
    virtual HRESULT Export(VARIANT* bytes) = 0;  // VT_ARRAY|VT_UI1
};
struct IBlobBytes : IBlobExport {  // the bytes of a blob in memory
    static constexpr GUID iid = "{6C000002-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    using Extends = IBlobExport;
    virtual HRESULT Import(const VARIANT* bytes) = 0;  // VT_ARRAY|VT_UI1, else E_INVALIDARG; position 0
};
// IMemoryBlobStream, IBlobBytes, IPersistStream, IClone
inline constexpr GUID CLSID_MemoryBlobStream = "{6C000003-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;

struct IFileOfStream : IUnknown {  // file streams, and object streams over one
    static constexpr GUID iid = "{6C00002C-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    virtual HRESULT get_File(BSTR* path) = 0;
};
struct IFileStream : IUnknown {
    static constexpr GUID iid = "{381D1AA2-C06F-11D2-9F82-00C04F8ED211}"_guid;
    virtual HRESULT Open(BSTR path, int32_t mode) = 0;  // 1 read, 2 write: replaces the file. STG_E_FILENOTFOUND, STG_E_ACCESSDENIED
};
// IFileStream, IStream, IFileOfStream; closed with the last reference. Buffered, but it reserves the room on disk first: nobody would see a
// flush fail at the end
inline constexpr GUID CLSID_FileStream = "{381D1AA1-C06F-11D2-9F82-00C04F8ED211}"_guid;

// An empty, growing object stream in memory, rewound with Seek; also answers IMemoryBlobStream. memory is null and growing 1 in every call.
HRESULT CreateMemoryStream(void* memory, IObjectStream** stream, int32_t growing);

// A null object is legal and comes back as S_OK and null. On a plain IStream both lay an object stream over it for the call,
// so records written through either kind of stream read back through both.
// Record: a byte (0 null, 1 object, 2 one met before), then 16 bytes of class identifier and the object's own record, or its number.
// Object without either persistence interface: E_NOINTERFACE. Unknown class: REGDB_E_CLASSNOTREG. Nested deeper than 200: E_FAIL.
HRESULT SaveObject(IUnknown* object, IStream* stream, BOOL clearDirty);
HRESULT LoadObject(IStream* stream, const GUID& iid, IUnknown* outer, void** object);
template <class T> HRESULT LoadObject(IStream* stream, ComPtr<T>& object) {
    return LoadObject(stream, T::iid, nullptr, reinterpret_cast<void**>(&object));
}

HRESULT HxStreamWrite(IStream* stream, const void* data, uint32_t count);
// with a count wanted: a short read is S_OK, at the end 0 bytes
HRESULT HxStreamRead(IStream* stream, void* data, uint32_t count, uint32_t* read);
// bytes from the position to the end: what a stored count is checked against before room is made for it
uint64_t HxStreamLeft(IStream* stream);

// Exactly the item's size, little-endian, no padding: integers of 8 to 64 bits, enumerations, float, double, GUID, String, Variant. A short
// read is E_FAIL.
template <class T>
concept StreamedNumber = std::same_as<T, GUID> ||(sizeof(T) <= 8
                                                  && !std::same_as<T, wchar_t> && (std::is_arithmetic_v<T> || std::is_enum_v<T>));
template <class T>
requires(StreamedNumber<T> || std::same_as<T, String> || std::same_as<T, Variant>) HRESULT HxStreamWrite(IStream* stream, const T& item) {
    if constexpr (std::same_as<T, String>) return item.Write(stream);
    else if constexpr (std::same_as<T, Variant>) return item.Write(stream, false);
    else return HxStreamWrite(stream, &item, sizeof(T));
}
template <class T>
requires(StreamedNumber<T> || std::same_as<T, String> || std::same_as<T, Variant>) HRESULT HxStreamRead(IStream* stream, T& item) {
    if constexpr (std::same_as<T, String>) return item.Read(stream);
    else if constexpr (std::same_as<T, Variant>) return item.Read(stream, false);
    else if constexpr (std::same_as<T, bool>) {
        uint8_t byte = 0;
        RETURN_IF_FAILED(HxStreamRead(stream, byte));
        item = byte != 0;
        return S_OK;
    }
    else return HxStreamRead(stream, &item, sizeof(T), nullptr);
}
// white space skipped; bad text E_INVALIDARG, nothing written
struct StrmUtil { static HRESULT DecodeStreamFromBase64(const wchar_t* text, IStream* stream); };

struct IZlibCompression : IUnknown {  // zlib format; E_FAIL for damaged data or too small a buffer
    static constexpr GUID iid = "{6C000004-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    virtual HRESULT GetBound(int32_t size, int32_t* bound) = 0;
    // targetSize: room in, bytes out
    virtual HRESULT Compress(const uint8_t* source, int32_t size, uint8_t* target, int32_t* targetSize) = 0;
    virtual HRESULT Uncompress(const uint8_t* source, int32_t size, uint8_t* target, int32_t* targetSize) = 0;
};
inline constexpr GUID CLSID_ZlibCompression = "{6C000005-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;

}
