/*
 * Maps document versions to record versions and provides an object that wraps one GUID. One
 * function finds the version of a stream, the other looks such a version up in a table. The
 * object's text, copy, comparison and stream methods work on the same single value, and it takes
 * other objects' values through IUID, not by casting to its own class.
 */
#include "objects/base/base.h"
#include "com/factory.h"
#include "objects/streams/streams.h"

inline namespace tessarin {

norvVeltisVersion HxStreamGetDocumentVersion(IStream* stream) {
    norvVeltisVersion version = norvVeltisVersionNewest;
    if (const auto objects = query<IObjectStream>(stream)) objects->get_DocumentVersion(&version);
    return version;
}

// With a table of 3 entries, version 1 gives table[1], while version 9 gives the last entry,
// table[2]. A negative version, a null table or a length below 1 gives -1.
int16_t HxStreamGetSaveVersion(norvVeltisVersion version, int32_t length, const int16_t* table) {
    if (length < 1 || !table || version < 0) return -1;
    return table[version < length ? version : length - 1];
}

namespace {

class UID final : public ComObject<UID, IUID, IClone, IPersistStream> {
public:
    HRESULT get_Value(VARIANT* text) override {
        if (!text) return E_POINTER;
        *text = Variant(StringFromGUID(value)).Detach();
        return S_OK;
    }
    HRESULT put_Value(VARIANT text) override {
        if (text.vt != VT_BSTR) return CO_E_CLASSSTRING;
        // Parsing goes into a separate variable, so text that is not accepted leaves the old value
        // unchanged.
        GUID newValue;
        RETURN_IF_FAILED(CLSIDFromString(text.bstrVal, &newValue));
        value = newValue;
        return S_OK;
    }
    HRESULT PutGuid(const GUID& guid) override { value = guid; return S_OK; }
    HRESULT GetGuid(GUID* guid, int32_t) override { return answer(value, guid); }
    // A null object or one whose GetGuid fails counts as unequal and is not reported as an error.
    // IsEqual relies on this for objects without IUID.
    HRESULT Compare(IUID* other, VARIANT_BOOL* equal) override {
        GUID guid{};
        return answer(other && SUCCEEDED(other->GetGuid(&guid, 0)) && guid == value, equal);
    }

    HRESULT Clone(IClone** copy) override {
        if (!copy) return E_POINTER;
        ComPtr<UID> clone = makeObject<UID>();
        clone->value = value;
        *copy = clone.detach();
        return S_OK;
    }
    HRESULT Assign(IClone* source) override {
        const auto uid = query<IUID>(source);
        return uid ? uid->GetGuid(&value, 0) : E_INVALIDARG;
    }
    HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override { return Compare(query<IUID>(other).get(), equal); }
    HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) override { return answer(sameObject(other, this), identical); }

    HRESULT GetClassID(GUID* clsid) override { return answer(CLSID_UID, clsid); }
    // In COM, S_OK here means "changed". The object does not track changes, so it asks to be saved
    // every time.
    HRESULT IsDirty() override { return S_OK; }
    HRESULT Load(IStream* stream) override { return HxStreamRead(stream, value); }
    HRESULT Save(IStream* stream, BOOL) override { return HxStreamWrite(stream, value); }
    HRESULT GetSizeMax(ULARGE_INTEGER*) override { return E_NOTIMPL; }

private:
    GUID value{};
};

const RegisterClass<UID> registration{CLSID_UID, L"UID"};

}

}
