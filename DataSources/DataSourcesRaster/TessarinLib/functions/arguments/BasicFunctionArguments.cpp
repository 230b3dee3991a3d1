/*
 * Keeps the arguments of a raster function in one property set, m_properties, and offers them
 * through two interfaces. The calls of the argument interface are passed on to those of the
 * property set, which forward to m_properties and return E_FAIL if there is none. The file list is
 * derived from the values on each call: each object is traced back to its dataset, and the files
 * of that dataset are collected.
 */
#include "functions/arguments/BasicFunctionArguments.h"
#include <tuple>
#include "util/ArrayConversions.h"
#include "util/RasterInputs.h"
#include "util/RasterKeyPropertiesHelper.h"

inline namespace tessarin {

namespace {

// Both lists are fetched, and the type of `out` selects one: IStringArray gives the names,
// IVariantArray the values.
template <class List> HRESULT listEntries(IPropertySet* set, List** out) {  // the names or the values; null and S_FALSE for an empty set
    RETURN_IF_FAILED(answer(nullptr, out));
    std::tuple<ComPtr<IStringArray>, ComPtr<IVariantArray>> lists;
    const HRESULT result = RasterKeyPropertiesHelper::GetAllProperties(set, &std::get<0>(lists), &std::get<1>(lists));
    return result == S_OK ? std::get<ComPtr<List>>(lists).copyTo(out) : result;
}

// The first interface that fits decides. A variable is followed to its input by recursion, and a
// name is opened, which can be slow. Null if no dataset is found.
ComPtr<IRasterDataset> sourceDatasetOf(IUnknown* value) {
    if (const auto dataset = query<IRasterDataset>(value)) return dataset;
    ComPtr<IRasterDataset> dataset;
    ComPtr<IUnknown> object;
    if (const auto raster = query<IRaster2>(value)) raster->get_RasterDataset(&dataset);
    else if (const auto input = InputOf(query<IRasterFunctionVariable>(value).get())) return sourceDatasetOf(input.get());
    else if (const auto name = query<IName>(value); name && name->Open(&object) == S_OK) dataset = query<IRasterDataset>(object);
    return dataset;
}

}

BasicFunctionArguments::BasicFunctionArguments(norvVeltisVersion oldest)
    : Implements(oldest), m_properties(createObject<IPropertySet>(CLSID_PropertySet)) {}

// These go through virtual methods, so a derived class that overrides GetProperty, SetProperty or
// RemoveProperty changes both interfaces.
HRESULT BasicFunctionArguments::GetValue(BSTR name, VARIANT* value) { return GetProperty(name, value); }
HRESULT BasicFunctionArguments::PutValue(BSTR name, VARIANT value) { return SetProperty(name, value); }
HRESULT BasicFunctionArguments::Remove(BSTR name) { return RemoveProperty(name); }

HRESULT BasicFunctionArguments::RemoveAll() {
    // A new set instead of emptying the old one, which copies may still use. SetProperty and
    // RemoveProperty, in contrast, change the shared set.
    m_properties = createObject<IPropertySet>(CLSID_PropertySet);
    return S_OK;
}

HRESULT BasicFunctionArguments::get_Names(IStringArray** names) { return listEntries(m_properties.get(), names); }
HRESULT BasicFunctionArguments::get_Values(IVariantArray** values) { return listEntries(m_properties.get(), values); }

HRESULT BasicFunctionArguments::get_FileList(IStringArray** files) {
    RETURN_IF_FAILED(answer(nullptr, files));
    const auto values = ValuesWithInputs(this);
    int32_t count = 0;
    // S_FALSE and null mean that there are no values. Values without files give S_OK and an empty
    // list.
    if (!values || FAILED(values->get_Count(&count)) || count == 0) return S_FALSE;
    const auto list = createObject<IStringArray>(CLSID_StringArray);
    if (!list) return E_FAIL;
    for (int32_t i = 0; i < count; ++i) {
        Variant value;
        // Only objects can lead to a dataset. Values that cannot be read are skipped, so one of
        // them does not spoil the whole list.
        if (SUCCEEDED(values->get_Element(i, &value)) && value.vt == VT_UNKNOWN) QueryFileList(value.punkVal, list.get());
    }
    return list.copyTo(files);
}

HRESULT BasicFunctionArguments::QueryFileList(IUnknown* value, IStringArray* files) {
    const auto source = query<IRasterDatasetFiles>(sourceDatasetOf(value));
    ComPtr<IStringArray> datasetFiles;
    if (source && SUCCEEDED(source->get_Files(&datasetFiles)) && datasetFiles) CopyStrings(datasetFiles.get(), files);
    return S_OK;
}

// Derived classes that support these calls have to override them.
HRESULT BasicFunctionArguments::Resolve(IRow*, IPropertySet*) { return E_NOTIMPL; }
HRESULT BasicFunctionArguments::Update(IRow*, IPropertySet*, IRasterFunctionArguments*) { return E_NOTIMPL; }
HRESULT BasicFunctionArguments::get_TypeName(BSTR*) { return E_NOTIMPL; }

HRESULT BasicFunctionArguments::get_Count(int32_t* count) { return m_properties ? m_properties->get_Count(count) : E_FAIL; }
HRESULT BasicFunctionArguments::GetProperty(BSTR name, VARIANT* value) {
    return m_properties ? m_properties->GetProperty(name, value) : E_FAIL;
}
HRESULT BasicFunctionArguments::GetProperties(VARIANT names, VARIANT* values) {
    return m_properties ? m_properties->GetProperties(names, values) : E_FAIL;
}
HRESULT BasicFunctionArguments::GetAllProperties(VARIANT* names, VARIANT* values) {
    return m_properties ? m_properties->GetAllProperties(names, values) : E_FAIL;
}
HRESULT BasicFunctionArguments::SetProperty(BSTR name, VARIANT value) {
    return m_properties ? m_properties->SetProperty(name, value) : E_FAIL;
}
HRESULT BasicFunctionArguments::SetProperties(VARIANT names, VARIANT values) {
    return m_properties ? m_properties->SetProperties(names, values) : E_FAIL;
}
HRESULT BasicFunctionArguments::IsEqual(IPropertySet* other, VARIANT_BOOL* equal) {
    return m_properties ? m_properties->IsEqual(other, equal) : E_FAIL;
}
HRESULT BasicFunctionArguments::RemoveProperty(BSTR name) { return m_properties ? m_properties->RemoveProperty(name) : E_FAIL; }

HRESULT BasicFunctionArguments::IsEqualNoCase(IPropertySet* other, VARIANT_BOOL* equal) {
    // The comparison belongs to IPropertySet2, but the member is held as IPropertySet, so the
    // interface has to be queried.
    const auto properties = query<IPropertySet2>(m_properties);
    return properties ? properties->IsEqualNoCase(other, equal) : E_FAIL;
}

}
