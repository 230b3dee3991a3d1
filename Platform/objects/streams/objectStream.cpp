/*
 * Stores graphs of COM objects in a byte stream and rebuilds them. A record starts with a mark; a
 * new object follows with its class identifier and its content, and one that has already occurred
 * with just its number. Objects are handed this same stream for their content, so the objects
 * inside them come back to save or LoadObject and share the tables of numbers. Both directions
 * count objects in the order in which they first occur, so writing and reading must visit them
 * alike. The free functions put a temporary object stream over any other kind of stream.
 */
#include <unordered_map>
#include <vector>
#include "com/factory.h"
#include "objects/base/base.h"
#include "objects/property/propertySet.h"
#include "objects/streams/streams.h"

inline namespace tessarin {

namespace {

// These values are part of the stored format, so changing one would make existing records
// unreadable.
enum Mark : uint8_t { NullObject = 0, NewObject = 1, KnownObject = 2 };

constexpr int DeepestNesting = 200;
thread_local int nesting = 0;  // for all streams: an object's record may contain another object stream

// Counts one level for this stream and one for the thread, and takes both back on every way out of
// the scope, exceptions included.
struct Nested {
    explicit Nested(int& level) : level(level) { ++level; ++nesting; }
    ~Nested() { --level; --nesting; }
    int& level;
};

// Works on an underlying stream, and supports the interfaces of memory blobs and files only if that does.
class ObjectStream final : public ComObject<ObjectStream, IObjectStream, IMemoryBlobStream, IFileOfStream> {
public:
    // Refuses the two optional interfaces when the underlying stream lacks them and accepts any
    // other.
    bool answers(const GUID& iid) const { return iid == IMemoryBlobStream::iid ? bool(memory) : iid != IFileOfStream::iid || file; }

    HRESULT Read(void* buffer, uint32_t count, uint32_t* read) override {
        return stream ? stream->Read(buffer, count, read) : E_UNEXPECTED;
    }
    HRESULT Write(const void* buffer, uint32_t count, uint32_t* written) override {
        return stream ? stream->Write(buffer, count, written) : E_UNEXPECTED;
    }
    HRESULT Seek(int64_t move, uint32_t origin, uint64_t* position) override {
        return stream ? stream->Seek(move, origin, position) : E_UNEXPECTED;
    }

    HRESULT GetMemory(void** data, int32_t* size) override { return memory ? memory->GetMemory(data, size) : E_UNEXPECTED; }
    HRESULT ImportMemory(const void* data, int32_t size) override { return memory ? memory->ImportMemory(data, size) : E_UNEXPECTED; }
    HRESULT TakeMemory(void* data, int32_t size) override { return memory ? memory->TakeMemory(data, size) : E_UNEXPECTED; }

    HRESULT get_File(BSTR* path) override { return file ? file->get_File(path) : E_UNEXPECTED; }

    HRESULT putref_Stream(IStream* underlyingStream) override {
        // The three pointers must refer to the same underlying stream, so they are replaced
        // together.
        stream = underlyingStream;
        memory = query<IMemoryBlobStream>(underlyingStream);
        file = query<IFileOfStream>(underlyingStream);
        return S_OK;
    }
    HRESULT get_DocumentVersion(norvVeltisVersion* result) override {
        if (!result) return E_POINTER;
        *result = version;
        return stream ? S_OK : E_UNEXPECTED;
    }
    HRESULT put_DocumentVersion(norvVeltisVersion value) override {
        if (!stream) return E_UNEXPECTED;
        version = value;
        return S_OK;
    }
    HRESULT SaveObject(IUnknown* object) override { return save(object, 0); }
    HRESULT LoadObject(const GUID& iid, void** object) override;

    HRESULT save(IUnknown* object, BOOL clearDirty);

private:
    // Records are written and read through the object stream, not the underlying one, so that
    // nested objects find the same tables.
    IStream* self() { return static_cast<IObjectStream*>(this); }
    HRESULT saveNew(IUnknown* object, BOOL clearDirty);
    HRESULT loadNew(ComPtr<IUnknown>& object);

    ComPtr<IStream> stream;
    ComPtr<IMemoryBlobStream> memory;
    ComPtr<IFileOfStream> file;
    norvVeltisVersion version = norvVeltisVersionNewest;

    // Objects of the current outermost call. Holding references ensures that no other object is created at the same address meanwhile.
    std::unordered_map<IUnknown*, uint32_t> numbers;
    std::vector<ComPtr<IUnknown>> savedObjects, loadedObjects;
    int saveDepth = 0, loadDepth = 0;
};

HRESULT ObjectStream::save(IUnknown* object, BOOL clearDirty) {
    if (!stream) return E_UNEXPECTED;
    if (!object) return HxStreamWrite(self(), NullObject);
    try {
        // Different interface pointers can belong to one object. Its IUnknown pointer is the same
        // each time, so it serves as the key.
        const ComPtr<IUnknown> identity = query<IUnknown>(object);
        // The number is the index that the object is about to get in savedObjects. If A contains B
        // twice, A gets 0 and B gets 1, and the second B is stored as KnownObject and 1.
        const auto [entry, isNew] = numbers.try_emplace(identity.get(), uint32_t(savedObjects.size()));
        if (!isNew) {
            RETURN_IF_FAILED(HxStreamWrite(self(), KnownObject));
            return HxStreamWrite(self(), entry->second);
        }
        // Entered before the content is saved, so that an object that refers back to itself,
        // directly or through others, is stored as a number instead of recursing forever.
        savedObjects.push_back(identity);
        HRESULT hr = E_FAIL;
        {
            const Nested level(saveDepth);
            // Level 200 is still saved; level 201 keeps E_FAIL, and nothing is written for it.
            if (nesting <= DeepestNesting) hr = saveNew(identity.get(), clearDirty);
        }
        // Numbers are valid within one outermost call only, so the next one starts again from 0.
        if (saveDepth == 0) { numbers.clear(); savedObjects.clear(); }
        return hr;
    } catch (const std::bad_alloc&) { return E_OUTOFMEMORY; }
}

HRESULT ObjectStream::saveNew(IUnknown* object, BOOL clearDirty) {
    GUID clsid{};
    if (const auto persistent = query<IPersistStream>(object)) {
        // The identifier is fetched before the mark is written, so an object that cannot name its
        // class leaves no partial record.
        RETURN_IF_FAILED(persistent->GetClassID(&clsid));
        RETURN_IF_FAILED(HxStreamWrite(self(), NewObject));
        RETURN_IF_FAILED(HxStreamWrite(self(), clsid));
        return persistent->Save(self(), clearDirty);
    }
    const auto persistClass = query<IPersistClass>(object);
    if (!persistClass) return E_NOINTERFACE;
    ComPtr<IUnknown> identifier;
    RETURN_IF_FAILED(persistClass->get_ClassIdentifier(&identifier));
    const auto uid = query<IUID>(identifier);
    if (!uid) return E_NOINTERFACE;
    RETURN_IF_FAILED(uid->GetGuid(&clsid, 0));
    ComPtr<IPropertySet> state;
    RETURN_IF_FAILED(persistClass->get_State(&state));
    RETURN_IF_FAILED(HxStreamWrite(self(), NewObject));
    RETURN_IF_FAILED(HxStreamWrite(self(), clsid));
    // The state is a property set and is stored as an object with its own mark and number. Such an
    // object therefore takes up two numbers and two levels of nesting.
    return save(state.get(), clearDirty);
}

HRESULT ObjectStream::LoadObject(const GUID& iid, void** object) {
    RETURN_IF_FAILED(answer(nullptr, object));
    if (!stream) return E_UNEXPECTED;
    uint8_t mark = 0;
    RETURN_IF_FAILED(HxStreamRead(self(), mark));
    if (mark == NullObject) return S_OK;

    ComPtr<IUnknown> result;
    if (mark == KnownObject) {
        uint32_t number = 0;
        RETURN_IF_FAILED(HxStreamRead(self(), number));
        // The number comes from the stream and may be damaged. Outside a nested call the table is
        // empty, so a record that starts with KnownObject fails here.
        if (number >= loadedObjects.size()) return E_FAIL;
        result = loadedObjects[number];
    }
    else if (mark != NewObject) return E_FAIL;
    else {
        HRESULT hr = E_FAIL;
        {
            const Nested level(loadDepth);
            // Caught here and not further out, so that the table is still cleared below when
            // memory runs out.
            try {
                if (nesting <= DeepestNesting) hr = loadNew(result);
            } catch (const std::bad_alloc&) { hr = E_OUTOFMEMORY; }
        }
        if (loadDepth == 0) loadedObjects.clear();
        RETURN_IF_FAILED(hr);
    }
    // result keeps its own reference, so the object survives the clearing of the table. If it
    // lacks the interface, the call fails although its record has been read.
    return result->QueryInterface(iid, object);
}

HRESULT ObjectStream::loadNew(ComPtr<IUnknown>& object) {
    GUID clsid{};
    RETURN_IF_FAILED(HxStreamRead(self(), clsid));
    RETURN_IF_FAILED(HxCreateInstance(clsid, object));
    loadedObjects.push_back(object);  // before its record, which may refer back to it
    if (const auto persistent = query<IPersistStream>(object)) return persistent->Load(self());
    const auto persistClass = query<IPersistClass>(object);
    if (!persistClass) return E_NOINTERFACE;
    ComPtr<IPropertySet> state;
    // Mirrors saveNew, which stores the state as a nested object. As this is already an object
    // stream, no second one is put over it, and the numbers go on.
    RETURN_IF_FAILED(::LoadObject(self(), state));
    return persistClass->put_State(state.get());
}

const RegisterClass<ObjectStream> registration{CLSID_ObjectStream, L"ObjectStream"};

// The stream itself if it is an object stream, otherwise a temporary one over it.
ComPtr<IObjectStream> asObjectStream(IStream* stream) {
    // Using the given stream keeps the numbers of an outer call that is still running; a new one
    // would start again from 0.
    if (auto objectStream = query<IObjectStream>(stream)) return objectStream;
    const ComPtr<ObjectStream> wrapper = makeObject<ObjectStream>();
    wrapper->putref_Stream(stream);
    return wrapper;
}

}

HRESULT SaveObject(IUnknown* object, IStream* stream, BOOL clearDirty) {
    if (!stream) return E_INVALIDARG;
    const ComPtr<IObjectStream> target = asObjectStream(stream);
    // IObjectStream::SaveObject has no parameter for clearDirty, so the flag is passed on only if
    // the stream is of this class.
    if (auto* streamImpl = dynamic_cast<ObjectStream*>(target.get())) return streamImpl->save(object, clearDirty);
    return target->SaveObject(object);
}

HRESULT LoadObject(IStream* stream, const GUID& iid, IUnknown* outer, void** object) {
    RETURN_IF_FAILED(answer(nullptr, object));
    if (!stream) return E_INVALIDARG;
    if (outer) return CLASS_E_NOAGGREGATION;
    return asObjectStream(stream)->LoadObject(iid, object);
}

HRESULT CreateMemoryStream(void* memory, IObjectStream** stream, int32_t) {
    RETURN_IF_FAILED(answer(nullptr, stream));
    // Existing memory cannot be adopted: the stream starts empty, and a non-null pointer is
    // refused.
    if (memory) return E_INVALIDARG;
    ComPtr<IMemoryBlobStream> blob;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_MemoryBlobStream, blob));
    ComPtr<ObjectStream> result = makeObject<ObjectStream>();
    result->putref_Stream(blob.get());
    *stream = result.detach();
    return S_OK;
}

}
