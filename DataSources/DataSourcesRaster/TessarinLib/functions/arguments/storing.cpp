/*
 * Writes argument lists to streams, XML and JSON and reads them back. Lists for which HoldsRaster
 * is true are refused by the stream and XML forms with E_NOINTERFACE. The stream form works on a
 * separate set, in which the extra properties of a value stand beside it under a derived name, and
 * Load hands them back to the value. JSON goes through a converter that is created once and shared
 * by writing and reading.
 */
#include "functions/arguments/BasicFunctionArguments.h"
#include "functions/Values.h"
#include "functions/base/NamedValues.h"
#include "paths/FunctionTemplates.h"

inline namespace tessarin {

namespace {

// Calls `visit` for each value of a set that has extra properties, with the name under which these are stored.
template <class Visit> HRESULT eachWithProperties(IPropertySet* set, Visit&& visit) {
    return EachNamedValue(set, [&](BSTR name, const Variant& value) {
        // Plain numbers and texts have no object to query, so they are passed over with S_OK and
        // the enumeration goes on. The extras of "value" get the name "__value".
        const auto extras = query<IValueProperties>(value.Object());
        return extras ? visit(extras.get(), BString(L"__" + String(name))) : S_OK;
    });
}

// The set to write: a new one, so that the extra properties stay out of the live one.
HRESULT storedForm(IPropertySet* properties, ComPtr<IPropertySet>& storedSet) {
    ComPtr<IUnknown> object;
    RETURN_IF_FAILED(ConvertFunctionArgument(properties, 0, &object));
    storedSet = query<IPropertySet>(object);
    // If the conversion returned another set, that one can be changed freely. If it returned the
    // live set itself, the names and values are copied into a new set below.
    if (!sameObject(storedSet.get(), properties)) return S_OK;
    Variant names, values;
    storedSet = createObject<IPropertySet>(CLSID_PropertySet);
    if (!storedSet) return E_FAIL;
    RETURN_IF_FAILED(properties->GetAllProperties(&names, &values));
    return names.IsEmpty() ? S_OK : storedSet->SetProperties(names, values);
}

template <class Json> ComPtr<Json> parseWith(wchar_t bracket, const GUID& clsid, BSTR text) {  // only what may be JSON is parsed
    // The bracket may stand anywhere, so this is only a cheap filter before a parser is created.
    // "{m} [not JSON" passes it for both brackets and is turned down by Parse.
    const auto json = text && wcschr(text, bracket) ? createObject<Json>(clsid) : nullptr;
    return json && SUCCEEDED(json->Parse(text)) ? json : nullptr;
}

HRESULT putText(IJSONObject* json, BSTR key, BSTR text) {  // a string that contains JSON becomes part of the document
    // A text such as [{"a":1}] contains both brackets. It is offered to the object parser first
    // and reaches the array parser when that one refuses it.
    if (const auto object = parseWith<IJSONObject>(L'{', CLSID_JSONObject, text)) return json->PutObject(key, object.get());
    if (const auto array = parseWith<IJSONArray>(L'[', CLSID_JSONArray, text)) return json->PutArray(key, array.get());
    return json->PutString(key, text);
}

// A name without an entry in the map keeps its own name. An entry that is not text, or is empty
// text, gives the null key: "Bands" mapped to "bandIds" is renamed, "Hidden" mapped to "" is
// dropped.
BString mappedKey(IPropertySet* nameMap, const BString& name) {  // null: the value is left out
    Variant key;
    if (!nameMap || nameMap->GetProperty(name, &key) != S_OK) return name;
    return key.IsText() && SysStringLen(key.bstrVal) > 0 ? BString(key.bstrVal) : BString();
}

}

// By the convention of IPersistStream, S_OK means changed, so callers that ask first will save the
// list each time.
HRESULT BasicFunctionArguments::IsDirty() { return S_OK; }
HRESULT BasicFunctionArguments::GetSizeMax(ULARGE_INTEGER*) { return S_OK; }

HRESULT BasicFunctionArguments::Save(IStream* stream, BOOL clearDirty) {
    if (!stream) return E_POINTER;
    if (HoldsRaster(m_properties.get())) return E_NOINTERFACE;
    ComPtr<IPropertySet> storedSet;
    RETURN_IF_FAILED(storedForm(m_properties.get(), storedSet));
    // Only the separate set is changed here, so saving does not alter the number of values in the
    // live list.
    RETURN_IF_FAILED(eachWithProperties(storedSet.get(), [&](IValueProperties* value, BSTR name) -> HRESULT {
        const auto extras = createObject<IPropertySet>(CLSID_PropertySet);
        int32_t count = 0;
        if (!extras) return E_FAIL;
        RETURN_IF_FAILED(value->FillProperties(extras.get()));
        RETURN_IF_FAILED(extras->get_Count(&count));
        // none: removes the properties of an earlier value
        return count > 0 ? storedSet->SetProperty(name, Variant(extras)) : storedSet->RemoveProperty(name);
    }));
    return SaveNamedValues(storedSet.get(), stream, clearDirty);
}

HRESULT BasicFunctionArguments::Save(IUnknown* object, IStream* stream, BOOL clearDirty) {
    return SaveObjectOrName(object, stream, clearDirty);
}

HRESULT BasicFunctionArguments::Load(IStream* stream) {
    RETURN_IF_FAILED(LoadNamedValues(stream, m_properties));
    // The values must be loaded before their extras can be handed over. The "__" entries stay in
    // the list after loading; the next Save replaces or removes them.
    return eachWithProperties(m_properties.get(), [&](IValueProperties* value, BSTR name) -> HRESULT {
        Variant extras;
        m_properties->GetProperty(name, &extras);
        // A stored object that is not a property set arrives as null, so TakeProperties has to
        // accept null.
        if (extras.Object()) value->TakeProperties(query<IPropertySet>(extras.Object()).get());
        return S_OK;
    });
}

HRESULT BasicFunctionArguments::Serialize(IXMLSerializeData*) { return E_NOTIMPL; }
HRESULT BasicFunctionArguments::Serialize(IXMLSerializeData* data, BSTR typeName) {
    return HoldsRaster(m_properties.get()) ? E_NOINTERFACE : WriteNamedValues(data, typeName, m_properties.get());
}
HRESULT BasicFunctionArguments::Deserialize(IXMLSerializeData* data) {
    return data ? ReadNamedValues(data, m_properties.get()) : E_POINTER;
}
HRESULT BasicFunctionArguments::get_MinNamespaceSupported(BSTR* text) { return answer(c_xml_ns_norv_10, text); }

// Created on first use. If that fails the result is null and the next call tries again, so callers
// test it before use.
IRasterJSONConverter* BasicFunctionArguments::Converter() {
    if (!m_converter) m_converter = createObject<IRasterJSONConverter>(CLSID_RasterJSONConverter);
    return m_converter.get();
}

HRESULT BasicFunctionArguments::ToJSON(IJSONObject** out) {
    RETURN_IF_FAILED(answer(nullptr, out));
    const auto json = createObject<IJSONObjectEx>(CLSID_JSONObject);
    const auto options = createObject<IPropertySet>(CLSID_PropertySet);
    // Results other than S_OK, failures included, reach the caller as E_NOTIMPL.
    if (!json || SerializeJSONObject(options.get(), json.get()) != S_OK) return E_NOTIMPL;
    return query<IJSONObject>(json).copyTo(out);
}

HRESULT BasicFunctionArguments::SerializeJSONObject(IPropertySet*, IJSONObjectEx* json) { return SerializeJSONObject(json, nullptr); }

HRESULT BasicFunctionArguments::SerializeJSONObject(IJSONObjectEx* json, IPropertySet* nameMap) {
    if (!json) return E_INVALIDARG;
    return EachNamedValue(m_properties.get(), [&](const BString& name, const Variant& value) -> HRESULT {
        const BString key = mappedKey(nameMap, name);
        // Empty values leave no trace in the document, so they are missing after reading it back.
        if (value.IsEmpty() || key.IsNull()) return S_OK;
        if (value.vt == VT_UNKNOWN) return Converter() ? Converter()->WriteObject(json, key, value.punkVal) : E_FAIL;
        return value.IsText() ? putText(json, key, value.bstrVal) : json->PutValue(key, value);
    });
}

HRESULT BasicFunctionArguments::DeserializeJSONObject(IPropertySet*, IJSONObjectEx* json) {
    if (!json) return E_INVALIDARG;
    for (const wchar_t* name : {L"MatchVariable", L"UnionDimension"})  // read even when the raster is not
        TryUpdateValueFromJSON(name, json, VT_UNKNOWN, false);
    ComPtr<IUnknown> mapper;
    if (Converter()) Converter()->get_FunctionTemplateMapper(&mapper);
    return FromJSON(json, query<IRasterFunctionTemplateMapper>(mapper).get());
}

}
