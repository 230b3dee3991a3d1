/*
 * Stores property sets in streams and XML and reads them back. A stream record is a version
 * followed by one object; in XML the names and the values are two parallel lists. Loading from a
 * stream replaces the caller's set, but only once the record has proved usable, whereas reading
 * XML adds to the set it is given.
 */
#include "functions/base/NamedValues.h"
#include "frame/xmlNames.h"
#include "paths/FunctionTemplates.h"

inline namespace tessarin {

namespace {

constexpr int16_t newestRecord = 1;

template <class T> HRESULT readList(IXMLSerializeData* data, BSTR element, BSTR type, ComPtr<T>& list) {
    int32_t index = -1;
    ComPtr<IUnknown> object;
    RETURN_IF_FAILED(data->Find(element, &index));
    // An absent element leaves the index at -1, which gives a null list and S_OK.
    if (index >= 0) RETURN_IF_FAILED(data->GetObject(index, type, c_bstr_xml_ns_norv, &object));
    list = query<T>(object);
    return S_OK;
}

}

HRESULT SaveNamedValues(IUnknown* storable, IStream* stream, BOOL clearDirty) {
    constexpr int16_t versions[]{-1, -1, -1, -1, newestRecord, newestRecord, newestRecord};
    const int16_t version = HxStreamGetSaveVersion(HxStreamGetDocumentVersion(stream), int32_t(std::size(versions)), versions);
    // Stops before anything is written if the stream's document version has no record, as the -1
    // entries mark.
    if (version < 1) return E_FAIL;
    RETURN_IF_FAILED(HxStreamWrite(stream, version));
    return SaveObject(storable, stream, clearDirty);
}

HRESULT LoadNamedValues(IStream* stream, ComPtr<IPropertySet>& set) {
    if (!stream) return E_POINTER;
    int16_t version = 0;
    ComPtr<IPropertySet> newSet;
    RETURN_IF_FAILED(HxStreamRead(stream, version));
    if (version > newestRecord) return E_FAIL;
    RETURN_IF_FAILED(LoadObject(stream, newSet));
    if (query<IRasterFunctionArguments>(newSet)) return E_FAIL;  // a property set, too, but perhaps the one that is being loaded
    // A record without an object gives an empty set, so the caller does not end up with null.
    set = newSet ? newSet : createObject<IPropertySet>(CLSID_PropertySet);
    return S_OK;
}

HRESULT SaveObjectOrName(IUnknown* object, IStream* stream, BOOL clearDirty) {
    auto storable = query<IPersistStream>(object);
    ComPtr<IName> name;
    // A dataset that cannot be stored itself is represented by its name, provided that the name
    // can be stored.
    if (const auto dataset = storable ? nullptr : query<IDataset>(object)) dataset->get_FullName(&name);
    if (name) storable = query<IPersistStream>(name);
    return SaveObject(storable.get(), stream, clearDirty);
}

HRESULT WriteNamedValues(IXMLSerializeData* data, BSTR typeName, IPropertySet* set) {
    if (!data || !typeName || !set) return E_INVALIDARG;
    ComPtr<IStringArray> names;
    ComPtr<IVariantArray> values;
    int32_t count = 0;
    RETURN_IF_FAILED(RasterKeyPropertiesHelper::GetAllProperties(set, &names, &values));
    RETURN_IF_FAILED(values->get_Count(&count));
    for (int32_t i = 0; i < count; ++i) {
        Variant value;
        ComPtr<IUnknown> storable;
        RETURN_IF_FAILED(values->get_Element(i, &value));
        // Numbers and texts are written as they are; objects are first exchanged for a form that
        // can be stored.
        if (value.vt != VT_UNKNOWN) continue;
        ConvertFunctionArgument(value.punkVal, -1, &storable);
        RETURN_IF_FAILED(values->put_Element(i, Variant(storable)));
    }
    RETURN_IF_FAILED(data->put_TypeName(typeName));
    RETURN_IF_FAILED(data->put_TypeNamespace(XmlNamespaceUtil::GetDocumentNamespace(data)));
    RETURN_IF_FAILED(data->AddObject(c_bstr_xml_element_Names, names.get()));
    return data->AddObject(c_bstr_xml_element_Values, values.get());
}

HRESULT ReadNamedValues(IXMLSerializeData* data, IPropertySet* set) {
    if (!data || !set) return E_INVALIDARG;
    ComPtr<IStringArray> names;
    ComPtr<IVariantArray> values;
    RETURN_IF_FAILED(readList(data, c_bstr_xml_element_Names, c_bstr_xml_type_ArrayOfString, names));
    RETURN_IF_FAILED(readList(data, c_bstr_xml_element_Values, c_bstr_xml_type_ArrayOfVariant, values));
    // With either list absent there are no pairs to form, so the set stays as it is and the call
    // succeeds.
    if (!names || !values) return S_OK;
    return EachNamedValue(names.get(), values.get(), [&](BSTR name, const Variant& value) { return set->SetProperty(name, value); });
}

}
