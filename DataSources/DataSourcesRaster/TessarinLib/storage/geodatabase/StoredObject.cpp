/*
 * Turns COM objects into self-describing blobs and back, and holds two helpers for specific kinds
 * of raster objects. serialize writes the class identifier in front of the data that the object
 * saves; deserialize reads that identifier, creates the object, checks its interface and lets it
 * load the rest. Both must agree on the layout: a 4-byte count, 16-bit characters with a
 * terminator, then the object's data.
 */
#include "storage/geodatabase/StoredObject.h"
#include "storage/geodatabase/PloxRasterKeyProperties.h"
#include "storage/geodatabase/PloxRasterXform.h"

inline namespace tessarin {

HRESULT StoredObject::serialize(IMemoryBlobStream* out, void** data, int32_t* length) const {
    return guarded([&]() -> HRESULT {
        const auto persistent = query<IPersistStream>(object);
        if (!out || !persistent) return E_FAIL;
        // The object saves into a separate buffer first, so nothing is appended to out if saving
        // fails.
        ComPtr<IMemoryBlobStream> buffer;
        ComPtr<IObjectStream> stream;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_MemoryBlobStream, buffer));
        RETURN_IF_FAILED(HxCreateInstance(CLSID_ObjectStream, stream));
        RETURN_IF_FAILED(stream->putref_Stream(buffer.get()));
        RETURN_IF_FAILED(persistent->Save(stream.get(), false));
        GUID id;
        RETURN_IF_FAILED(persistent->GetClassID(&id));
        const String text = NORV_StringFromCLSID(id);
        const int32_t units = text.Length();
        void* objectData = nullptr;
        int32_t objectBytes = 0;
        RETURN_IF_FAILED(buffer->GetMemory(&objectData, &objectBytes));
        RETURN_IF_FAILED(HxStreamWrite(out, units));
        // Runs one step past the last character to write the terminator, which the count does not
        // include.
        for (int32_t i = 0; i <= units; ++i) RETURN_IF_FAILED(HxStreamWrite(out, uint16_t(i < units ? text[i] : 0)));
        if (objectBytes > 0) RETURN_IF_FAILED(HxStreamWrite(out, objectData, uint32_t(objectBytes)));
        void* blobData = nullptr;
        int32_t blobBytes = 0;
        RETURN_IF_FAILED(out->GetMemory(&blobData, &blobBytes));
        if (data) *data = blobData;
        if (length) *length = blobBytes;
        return S_OK;
    });
}

HRESULT StoredObject::deserialize(IPersistStream** out, const uint8_t* data, uint32_t length) const {
    if (!out) return E_FAIL;
    *out = nullptr;
    return guarded([&]() -> HRESULT {
        // The shortest header takes 8 bytes: 4 for the count, 2 for one character and 2 for the
        // terminator.
        if (!data || length < 8) return E_FAIL;
        // Built from single bytes, low one first, so the blob needs no alignment.
        const auto unit = [&](uint32_t at) { return wchar_t(data[at] | data[at + 1] << 8); };
        const uint32_t units = uint32_t(unit(0)) | uint32_t(unit(2)) << 16, start = 6 + 2 * units;
        // Makes sure that name and terminator lie within the blob before start is used. Dividing
        // the length avoids the overflow that doubling a huge count would cause. With 38
        // characters, start is 82 and the blob must have at least 82 bytes.
        if (units < 1 || units > (length - 6) / 2) return E_FAIL;
        std::wstring name;
        for (uint32_t i = 0; i < units; ++i) name += unit(4 + 2 * i);
        GUID id;
        // A leading brace marks a class identifier; other names are looked up as a ProgID.
        RETURN_IF_FAILED(name[0] == L'{' ? CLSIDFromString(name.c_str(), &id) : CLSIDFromProgID(name.c_str(), &id));
        ComPtr<IPersistStream> newObject;
        RETURN_IF_FAILED(HxCreateInstance(id, newObject));
        ComPtr<IUnknown> requiredInterface;
        // Must come before Load, so that an object of the wrong kind does not get to read the
        // data.
        if (FAILED(newObject->QueryInterface(interfaceId(), reinterpret_cast<void**>(&requiredInterface)))) return E_FAIL;
        ComPtr<IMemoryBlobStream> buffer;
        ComPtr<IObjectStream> stream;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_MemoryBlobStream, buffer));
        RETURN_IF_FAILED(buffer->ImportMemory(data + start, int32_t(length - start)));
        RETURN_IF_FAILED(HxCreateInstance(CLSID_ObjectStream, stream));
        RETURN_IF_FAILED(stream->putref_Stream(buffer.get()));
        RETURN_IF_FAILED(newObject->Load(stream.get()));
        *out = newObject.detach();
        return S_OK;
    });
}

bool PloxRasterXform::serializable() const {
    // A missing object gives false, and one that is not an identity transformation gives true. An
    // identity transformation counts as serializable only if it has a spatial reference.
    if (!object || !query<IIdentityXform>(object)) return bool(object);
    ComPtr<ISpatialReference> reference;
    query<IGeodataXform>(object)->get_SpatialReference(&reference);
    return bool(reference);
}

// Adds one empty property set per band, in band order. The list is attached last, so a failure
// while building it leaves the given properties unchanged.
HRESULT PloxRasterKeyProperties::initBandProps(int32_t bands, IPropertySet* properties) {
    if (!properties || bands < 1) return E_FAIL;
    return guarded([&]() -> HRESULT {
        ComPtr<IArray> list;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_PersistableArray, list));
        for (int32_t band = 0; band < bands; ++band) {
            ComPtr<IPropertySet> bandProperties;
            RETURN_IF_FAILED(HxCreateInstance(CLSID_PropertySet, bandProperties));
            RETURN_IF_FAILED(list->Add(bandProperties.get()));
        }
        return properties->SetProperty(L"BandProperties"_bstr, Variant(list));
    });
}

}
