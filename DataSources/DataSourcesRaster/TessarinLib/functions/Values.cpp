#include "functions/Values.h"
#include "frame/Conversions.h"

inline namespace tessarin {

namespace {

constexpr LCID usersLocale = 1024;

bool find(IPropertySet* properties, const wchar_t* name, Variant& value) {
    return properties && properties->GetProperty(BString(name), &value) == S_OK && !value.IsEmpty();
}

}

HRESULT CloneObject(IUnknown* source, IUnknown** copy) {
    if (!query<IPersistStream>(source) && !query<IPersistClass>(source)) return E_INVALIDARG;
    if (!copy) return E_POINTER;
    *copy = nullptr;
    ComPtr<IObjectStream> stream;
    RETURN_IF_FAILED(CreateMemoryStream(nullptr, &stream, 1));
    RETURN_IF_FAILED(SaveObject(source, stream.get(), 1));
    RETURN_IF_FAILED(stream->Seek(0, 0, nullptr));
    return LoadObject(stream.get(), IUnknown::iid, nullptr, reinterpret_cast<void**>(copy));
}

HRESULT ChangeVariantType(VARIANT* target, const VARIANT* source, uint16_t, VARTYPE type) {
    if (!target || !source) return E_INVALIDARG;
    if (source->vt == VT_DATE && type == VT_BSTR) return VariantToText(target, source);
    return VariantChangeTypeEx(target, source, usersLocale, 0, type);
}

HRESULT GetPropertyAsDouble(IPropertySet* properties, const wchar_t* name, double* value) {
    Variant found;
    if (!value || !find(properties, name, found)) return E_FAIL;
    if (found.IsText()) *value = ToDouble(found.Text());
    else {
        if (FAILED(ChangeVariantType(&found, &found, 0, VT_R8))) return E_FAIL;
        *value = found.dblVal;
    }
    return S_OK;
}

HRESULT GetPropertyAsBool(IPropertySet* properties, const wchar_t* name, bool* value) {
    Variant found;
    if (!value || !find(properties, name, found) || FAILED(ChangeVariantType(&found, &found, 0, VT_BOOL))) return E_FAIL;
    *value = found.boolVal != VARIANT_FALSE;
    return S_OK;
}

String RemoveSpaces(String text) {
    text.Replace(L" ", L"");
    return text;
}

}
