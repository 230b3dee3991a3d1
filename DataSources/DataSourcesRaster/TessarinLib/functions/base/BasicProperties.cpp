/*
 * Keeps named values in one property set, reads them back in the type the caller asks for, and
 * stores them in streams or XML. Copies of an object point to the same set, so a value that is
 * put, removed or deserialized through one shows in all. RemoveAll and a successful Load give the
 * object a set of its own instead. The typed readers share one pattern: S_OK with the converted
 * value, or S_FALSE with the fallback.
 */
#include "functions/base/BasicProperties.h"
#include "functions/Values.h"
#include "functions/base/NamedValues.h"
#include "paths/FunctionTemplates.h"

inline namespace tessarin {

namespace {

// False if the value is missing, empty or cannot be converted: "12" read as VT_I4 gives 12, "abc"
// fails. After a failure `value` may hold the unconverted original, so callers use it only on
// true.
bool readAs(IPropertySet* properties, BSTR name, VARTYPE type, Variant& value) {
    if (!properties || properties->GetProperty(name, value.Out()) != S_OK || value.IsEmpty()) return false;
    return SUCCEEDED(ChangeVariantType(&value, &value, 0, type));
}

}

BasicProperties::BasicProperties(norvVeltisVersion minVersion, const wchar_t* minNamespace)
    : Implements(minVersion), m_properties(createObject<IPropertySet>(CLSID_PropertySet)), m_minNamespace(minNamespace) {}

HRESULT BasicProperties::GetValue(BSTR name, VARIANT* value) { return m_properties ? m_properties->GetProperty(name, value) : E_FAIL; }
HRESULT BasicProperties::PutValue(BSTR name, VARIANT value) { return m_properties ? m_properties->SetProperty(name, value) : E_FAIL; }
HRESULT BasicProperties::Remove(BSTR name) { return m_properties ? m_properties->RemoveProperty(name) : E_FAIL; }
// A new set, not an emptied one, because copies may still use the old one.
HRESULT BasicProperties::RemoveAll() { m_properties = createObject<IPropertySet>(CLSID_PropertySet); return S_OK; }

HRESULT BasicProperties::GetValue(BSTR name, IUnknown** object) {
    if (!object) return E_POINTER;
    Variant value;
    if (m_properties) m_properties->GetProperty(name, &value);
    // A value that is no object, such as a text, gives null here and so S_FALSE.
    value.Object().copyTo(object);
    return *object ? S_OK : S_FALSE;
}

HRESULT BasicProperties::GetValue(BSTR name, double* value, double fallback) {
    if (!value) return E_POINTER;
    if (SUCCEEDED(GetPropertyAsDouble(m_properties.get(), name, value))) return S_OK;
    *value = fallback;
    return S_FALSE;
}

HRESULT BasicProperties::GetValue(BSTR name, int32_t* value, int32_t fallback) {
    if (!value) return E_POINTER;
    Variant found;
    const bool isFound = readAs(m_properties.get(), name, VT_I4, found);
    *value = isFound ? found.lVal : fallback;
    return isFound ? S_OK : S_FALSE;
}

HRESULT BasicProperties::GetValue(BSTR name, int16_t* value, int16_t fallback) {
    if (!value) return E_POINTER;
    Variant found;
    // As VT_BOOL, any number but 0 becomes VARIANT_TRUE, so "12" gives -1 and not 12. The fallback
    // is passed on unconverted.
    const bool isFound = readAs(m_properties.get(), name, VT_BOOL, found);
    *value = isFound ? found.boolVal : fallback;
    return isFound ? S_OK : S_FALSE;
}

HRESULT BasicProperties::GetValue(BSTR name, BSTR* value, const wchar_t* fallback) {
    if (!value) return E_POINTER;
    Variant found;
    // The caller owns the string and has to free it. Detach takes it out of `found`, whose
    // destructor would free it otherwise.
    const bool isFound = readAs(m_properties.get(), name, VT_BSTR, found);
    *value = isFound ? found.Detach().bstrVal : SysAllocString(fallback);
    return isFound ? S_OK : S_FALSE;
}

// S_OK means changed since the last save, so a container that asks will store the object each
// time.
HRESULT BasicProperties::IsDirty() { return S_OK; }
HRESULT BasicProperties::GetSizeMax(ULARGE_INTEGER*) { return S_OK; }

HRESULT BasicProperties::Save(IStream* stream, BOOL clearDirty) {
    if (!stream) return E_POINTER;
    ComPtr<IUnknown> storable;
    RETURN_IF_FAILED(ConvertFunctionArgument(m_properties.get(), 0, &storable));
    return SaveNamedValues(storable.get(), stream, clearDirty);
}

HRESULT BasicProperties::Save(IUnknown* object, IStream* stream, BOOL clearDirty) { return SaveObjectOrName(object, stream, clearDirty); }
HRESULT BasicProperties::Load(IStream* stream) { return LoadNamedValues(stream, m_properties); }

HRESULT BasicProperties::get_MinNamespaceSupported(BSTR* text) {
    return answer(m_minNamespace.IsEmpty() ? c_xml_ns_norv_10 : static_cast<const wchar_t*>(m_minNamespace), text);
}

HRESULT BasicProperties::Serialize(IXMLSerializeData*) { return E_NOTIMPL; }

HRESULT BasicProperties::Serialize(IXMLSerializeData* data, BSTR typeName) { return WriteNamedValues(data, typeName, m_properties.get()); }
// Adds to the present set: values under other names stay.
HRESULT BasicProperties::Deserialize(IXMLSerializeData* data) { return data ? ReadNamedValues(data, m_properties.get()) : E_POINTER; }

}
