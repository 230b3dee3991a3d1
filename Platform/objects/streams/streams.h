#pragma once
#include "com/stream.h"
#include "com/unknown.h"
#include "com/variant.h"
#include "objects/forward.h"

inline namespace tessarin {

// Stores an object without IPersistStream: its class, and its state as properties. No class here answers it; SaveObject and LoadObject
// serve it.
struct IPersistClass : IUnknown {
    static constexpr GUID iid = "{67A4D651-69E0-11D2-8500-0000F875B9C6}"_guid;
    virtual HRESULT get_ClassIdentifier(IUnknown** identifier) = 0;  // an IUID
    virtual HRESULT get_State(IPropertySet** state) = 0;
    virtual HRESULT put_State(IPropertySet* state) = 0;
};

// A stream of objects over another stream. Within one outermost SaveObject an object is written once, and then as a reference: it comes
// back as one object, too.
struct IObjectStream : IStream {
    static constexpr GUID iid = "{18A45BA7-1266-11D1-86AD-0000F8751720}"_guid;
    using Extends = IStream;
    virtual HRESULT putref_Stream(IStream* stream) = 0;  // works from its current position on
    virtual HRESULT SaveObject(IUnknown* object) = 0;
    virtual HRESULT LoadObject(const GUID& iid, void** object) = 0;
    virtual HRESULT get_DocumentVersion(norvVeltisVersion* version) = 0;  // the newest at birth
    virtual HRESULT put_DocumentVersion(norvVeltisVersion version) = 0;
};
// Answers IObjectStream. Without a stream below every call is E_UNEXPECTED.
inline constexpr GUID CLSID_ObjectStream = "{043731D0-A7CF-11D1-8BD1-080009EE4E41}"_guid;

// Bytes in memory, up to 2^31 - 1: STG_E_MEDIUMFULL. Reading and writing share the position, which is 0 at birth.
struct IMemoryBlobStream : IStream {
    static constexpr GUID iid = "{6C000001-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    using Extends = IStream;
    // All bytes, wherever the position is; valid until the next change. Null and 0 when there are none.
    virtual HRESULT GetMemory(void** data, int32_t* size) = 0;
    virtual HRESULT ImportMemory(const void* data, int32_t size) = 0;  // copies these in place of all others; position 0
    virtual HRESULT TakeMemory(void* data, int32_t size) = 0;  // takes over a block from malloc in place of all others; position 0
};
// The bytes as an array. Memory blobs and the data of attachments answer it.
struct IBlobExport : IUnknown {
    static constexpr GUID iid = "{68F0AB65-E2B7-40D8-AA3B-3B7764607DD3}"_guid;
    virtual HRESULT Export(VARIANT* bytes) = 0;  // VT_ARRAY | VT_UI1
};
// Bytes that can also be taken from an array. Memory blobs answer it.
struct IBlobBytes : IBlobExport {
    static constexpr GUID iid = "{6C000002-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    using Extends = IBlobExport;
    virtual HRESULT Import(const VARIANT* bytes) = 0;  // E_INVALIDARG when it is none; position 0
};
// Answers IMemoryBlobStream, IBlobBytes, IPersistStream and IClone.
inline constexpr GUID CLSID_MemoryBlobStream = "{6C000003-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;

// Which file a stream belongs to: file streams, and object streams over one.
struct IFileOfStream : IUnknown {
    static constexpr GUID iid = "{6C00002C-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    virtual HRESULT get_File(BSTR* path) = 0;
};
// Opens a file as a stream.
struct IFileStream : IUnknown {
    static constexpr GUID iid = "{381D1AA2-C06F-11D2-9F82-00C04F8ED211}"_guid;
    // mode: 1 reads; 2 writes, and replaces the file. STG_E_FILENOTFOUND, STG_E_ACCESSDENIED.
    virtual HRESULT Open(BSTR path, int32_t mode) = 0;
};
// Answers IFileStream, IStream and IFileOfStream. The file closes with the last reference. Room on the disk is reserved before anything is
// written, so that a full disk is told by Write.
inline constexpr GUID CLSID_FileStream = "{381D1AA1-C06F-11D2-9F82-00C04F8ED211}"_guid;

// An empty object stream in memory, which also answers IMemoryBlobStream. memory must be null; growing is ignored.
HRESULT CreateMemoryStream(void* memory, IObjectStream** stream, int32_t growing);

// Write and read an object, or null, on any kind of stream: what one writes the other reads. The record is a byte (0 null, 1 object, 2 one
// met before), then the class identifier and the object's own record, or its number. An object that cannot be stored: E_NOINTERFACE.
// Unknown class: REGDB_E_CLASSNOTREG. More than 200 inside each other: E_FAIL.
HRESULT SaveObject(IUnknown* object, IStream* stream, BOOL clearDirty);
HRESULT LoadObject(IStream* stream, const GUID& iid, IUnknown* outer, void** object);
template <class T> HRESULT LoadObject(IStream* stream, ComPtr<T>& object) {
    return LoadObject(stream, T::iid, nullptr, reinterpret_cast<void**>(&object));
}

HRESULT HxStreamWrite(IStream* stream, const void* data, uint32_t count);
// Without read, fewer bytes are E_FAIL; with it they are S_OK, and 0 at the end.
HRESULT HxStreamRead(IStream* stream, void* data, uint32_t count, uint32_t* read);
// How many bytes are left. Check stored counts against it before you make room for them.
uint64_t HxStreamLeft(IStream* stream);

// An item in its own size, little-endian: numbers of 8 to 64 bits, enumerations, GUID, String, Variant. Fewer bytes: E_FAIL.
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
// White space is passed over. Nothing is written for what is no Base64: E_INVALIDARG.
struct StrmUtil { static HRESULT DecodeStreamFromBase64(const wchar_t* text, IStream* stream); };

// Packs and unpacks bytes as zlib does. E_FAIL when they are damaged or the target is too small.
struct IZlibCompression : IUnknown {
    static constexpr GUID iid = "{6C000004-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    // the room that packed bytes need at most
    virtual HRESULT GetBound(int32_t size, int32_t* bound) = 0;
    // targetSize: the room, and then the bytes in it
    virtual HRESULT Compress(const uint8_t* source, int32_t size, uint8_t* target, int32_t* targetSize) = 0;
    virtual HRESULT Uncompress(const uint8_t* source, int32_t size, uint8_t* target, int32_t* targetSize) = 0;
};
inline constexpr GUID CLSID_ZlibCompression = "{6C000005-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;

}
