#pragma once
#include "com/stream.h"
#include "com/unknown.h"
#include "com/variant.h"
#include "objects/forward.h"

inline namespace tessarin {

// For storing an object without IPersistStream: its class, and its state as properties. Not implemented in this library, but supported by
// SaveObject and LoadObject.
struct IPersistClass : IUnknown {
    static constexpr GUID iid = "{67A4D651-69E0-11D2-8500-0000F875B9C6}"_guid;
    virtual HRESULT get_ClassIdentifier(IUnknown** identifier) = 0;  // an IUID
    virtual HRESULT get_State(IPropertySet** state) = 0;
    virtual HRESULT put_State(IPropertySet* state) = 0;
};

// A stream of objects over another stream. During one outermost call of SaveObject, each object is written only once, and then as a
// reference, so that it is read back as one object.
struct IObjectStream : IStream {
    static constexpr GUID iid = "{18A45BA7-1266-11D1-86AD-0000F8751720}"_guid;
    using Extends = IStream;
    virtual HRESULT putref_Stream(IStream* stream) = 0;  // starts at its current position
    virtual HRESULT SaveObject(IUnknown* object) = 0;
    virtual HRESULT LoadObject(const GUID& iid, void** object) = 0;
    virtual HRESULT get_DocumentVersion(norvVeltisVersion* version) = 0;  // the newest by default
    virtual HRESULT put_DocumentVersion(norvVeltisVersion version) = 0;
};
// Implements IObjectStream. Without an underlying stream all calls return E_UNEXPECTED.
inline constexpr GUID CLSID_ObjectStream = "{043731D0-A7CF-11D1-8BD1-080009EE4E41}"_guid;

// Bytes in memory, up to 2^31 - 1; beyond that, STG_E_MEDIUMFULL. Reading and writing share the position, which is initially 0.
struct IMemoryBlobStream : IStream {
    static constexpr GUID iid = "{6C000001-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    using Extends = IStream;
    // All bytes, wherever the position is; valid until the next change. Null and 0 if the stream is empty.
    virtual HRESULT GetMemory(void** data, int32_t* size) = 0;
    virtual HRESULT ImportMemory(const void* data, int32_t size) = 0;  // replaces the content by a copy; sets the position to 0
    virtual HRESULT TakeMemory(void* data, int32_t size) = 0;  // like ImportMemory, but takes ownership of data, a block from malloc
};
// The bytes as an array. Implemented by memory blobs and the data of attachments.
struct IBlobExport : IUnknown {
    static constexpr GUID iid = "{68F0AB65-E2B7-40D8-AA3B-3B7764607DD3}"_guid;
    virtual HRESULT Export(VARIANT* bytes) = 0;  // VT_ARRAY | VT_UI1
};
// Bytes that can also be set from an array. Implemented by memory blobs.
struct IBlobBytes : IBlobExport {
    static constexpr GUID iid = "{6C000002-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    using Extends = IBlobExport;
    virtual HRESULT Import(const VARIANT* bytes) = 0;  // E_INVALIDARG if it is not VT_ARRAY | VT_UI1; sets the position to 0
};
// Implements IMemoryBlobStream, IBlobBytes, IPersistStream and IClone.
inline constexpr GUID CLSID_MemoryBlobStream = "{6C000003-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;

// The file of a stream. Implemented by file streams, and by object streams over one.
struct IFileOfStream : IUnknown {
    static constexpr GUID iid = "{6C00002C-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    virtual HRESULT get_File(BSTR* path) = 0;
};
// Opens a file as a stream.
struct IFileStream : IUnknown {
    static constexpr GUID iid = "{381D1AA2-C06F-11D2-9F82-00C04F8ED211}"_guid;
    // mode: 1 reads; 2 writes, and replaces the file. STG_E_FILENOTFOUND if the file or its folder does not exist, STG_E_ACCESSDENIED if
    // it cannot be opened.
    virtual HRESULT Open(BSTR path, int32_t mode) = 0;
};
// Implements IFileStream, IStream and IFileOfStream. The file closes with the last reference. Disk space is reserved before anything is
// written, so that Write reports a full disk.
inline constexpr GUID CLSID_FileStream = "{381D1AA1-C06F-11D2-9F82-00C04F8ED211}"_guid;

// An empty object stream in memory, which also implements IMemoryBlobStream. memory must be null; growing is ignored.
HRESULT CreateMemoryStream(void* memory, IObjectStream** stream, int32_t growing);

// Write an object, or null, to any kind of stream, and read it back. The record is a byte: 0 for null; 1 for an object, followed by the
// class identifier and the object's own record; 2 for an earlier object, followed by its number. E_NOINTERFACE: the object cannot be
// stored. REGDB_E_CLASSNOTREG: unknown class. E_FAIL: more than 200 nested objects. outer must be null.
HRESULT SaveObject(IUnknown* object, IStream* stream, BOOL clearDirty);
HRESULT LoadObject(IStream* stream, const GUID& iid, IUnknown* outer, void** object);
template <class T> HRESULT LoadObject(IStream* stream, ComPtr<T>& object) {
    return LoadObject(stream, T::iid, nullptr, reinterpret_cast<void**>(&object));
}

HRESULT HxStreamWrite(IStream* stream, const void* data, uint32_t count);
// read (may be null): receives the number of bytes read, 0 at the end. If it is null: E_FAIL unless count bytes were read.
HRESULT HxStreamRead(IStream* stream, void* data, uint32_t count, uint32_t* read);
// The number of bytes left. Check stored counts against it before you allocate memory for them.
uint64_t HxStreamLeft(IStream* stream);

// Write and read one item in binary form, little-endian: numbers of 8 to 64 bits, enumerations, GUID, String, Variant. E_FAIL if the stream
// ends too early.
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
// White space is ignored. If the text is not Base64, nothing is written: E_INVALIDARG.
struct StrmUtil { static HRESULT DecodeStreamFromBase64(const wchar_t* text, IStream* stream); };

// Compresses and decompresses bytes with zlib. E_FAIL if they are damaged or the target is too small.
struct IZlibCompression : IUnknown {
    static constexpr GUID iid = "{6C000004-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    // the maximum size of the compressed bytes
    virtual HRESULT GetBound(int32_t size, int32_t* bound) = 0;
    // targetSize: in, the size of the target; out, the number of bytes in it
    virtual HRESULT Compress(const uint8_t* source, int32_t size, uint8_t* target, int32_t* targetSize) = 0;
    virtual HRESULT Uncompress(const uint8_t* source, int32_t size, uint8_t* target, int32_t* targetSize) = 0;
};
inline constexpr GUID CLSID_ZlibCompression = "{6C000005-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;

}
