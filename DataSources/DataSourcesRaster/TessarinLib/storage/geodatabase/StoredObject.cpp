#include "storage/geodatabase/StoredObject.h"
#include "storage/geodatabase/PloxRasterKeyProperties.h"
#include "storage/geodatabase/PloxRasterXform.h"

inline namespace tessarin {

HRESULT StoredObject::serialize(IMemoryBlobStream* out, void** data, int32_t* length) const {
    return guarded([&]() -> HRESULT {
        const auto persistent = query<IPersistStream>(object);
        if (!out || !persistent) return E_FAIL;
        ComPtr<IMemoryBlobStream> own;
        ComPtr<IObjectStream> stream;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_MemoryBlobStream, own));
        RETURN_IF_FAILED(HxCreateInstance(CLSID_ObjectStream, stream));
        RETURN_IF_FAILED(stream->putref_Stream(own.get()));
        RETURN_IF_FAILED(persistent->Save(stream.get(), false));
        GUID id;
        RETURN_IF_FAILED(persistent->GetClassID(&id));
        const String text = NORV_StringFromCLSID(id);
        const int32_t units = text.Length();
        void* saved = nullptr;
        int32_t savedBytes = 0;
        RETURN_IF_FAILED(own->GetMemory(&saved, &savedBytes));
        RETURN_IF_FAILED(HxStreamWrite(out, units));
        for (int32_t i = 0; i <= units; ++i) RETURN_IF_FAILED(HxStreamWrite(out, uint16_t(i < units ? text[i] : 0)));
        if (savedBytes > 0) RETURN_IF_FAILED(HxStreamWrite(out, saved, uint32_t(savedBytes)));
        void* all = nullptr;
        int32_t allBytes = 0;
        RETURN_IF_FAILED(out->GetMemory(&all, &allBytes));
        if (data) *data = all;
        if (length) *length = allBytes;
        return S_OK;
    });
}

HRESULT StoredObject::deserialize(IPersistStream** out, const uint8_t* data, uint32_t length) const {
    if (!out) return E_FAIL;
    *out = nullptr;
    return guarded([&]() -> HRESULT {
        if (!data || length < 8) return E_FAIL;
        const auto unit = [&](uint32_t at) { return wchar_t(data[at] | data[at + 1] << 8); };
        const uint32_t units = uint32_t(unit(0)) | uint32_t(unit(2)) << 16, start = 6 + 2 * units;
        if (units < 1 || units > (length - 6) / 2) return E_FAIL;
        std::wstring name;
        for (uint32_t i = 0; i < units; ++i) name += unit(4 + 2 * i);
        GUID id;
        RETURN_IF_FAILED(name[0] == L'{' ? CLSIDFromString(name.c_str(), &id) : CLSIDFromProgID(name.c_str(), &id));
        ComPtr<IPersistStream> made;
        RETURN_IF_FAILED(HxCreateInstance(id, made));
        ComPtr<IUnknown> wanted;
        if (FAILED(made->QueryInterface(interfaceId(), reinterpret_cast<void**>(&wanted)))) return E_FAIL;
        ComPtr<IMemoryBlobStream> own;
        ComPtr<IObjectStream> stream;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_MemoryBlobStream, own));
        RETURN_IF_FAILED(own->ImportMemory(data + start, int32_t(length - start)));
        RETURN_IF_FAILED(HxCreateInstance(CLSID_ObjectStream, stream));
        RETURN_IF_FAILED(stream->putref_Stream(own.get()));
        RETURN_IF_FAILED(made->Load(stream.get()));
        *out = made.detach();
        return S_OK;
    });
}

bool PloxRasterXform::serializable() const {
    if (!object || !query<IIdentityXform>(object)) return bool(object);
    ComPtr<ISpatialReference> reference;
    query<IGeodataXform>(object)->get_SpatialReference(&reference);
    return bool(reference);
}

HRESULT PloxRasterKeyProperties::initBandProps(int32_t bands, IPropertySet* properties) {
    if (!properties || bands < 1) return E_FAIL;
    return guarded([&]() -> HRESULT {
        ComPtr<IArray> list;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_PersistableArray, list));
        for (int32_t band = 0; band < bands; ++band) {
            ComPtr<IPropertySet> empty;
            RETURN_IF_FAILED(HxCreateInstance(CLSID_PropertySet, empty));
            RETURN_IF_FAILED(list->Add(empty.get()));
        }
        return properties->SetProperty(L"BandProperties"_bstr, Variant(list));
    });
}

}
