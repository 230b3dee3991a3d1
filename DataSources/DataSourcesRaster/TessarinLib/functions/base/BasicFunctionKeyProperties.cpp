/*
 * Answers key property queries for a raster function by layering several sources. Names in
 * m_invalidKeyProperties are masked first, then the function's own m_keyProperties are consulted,
 * then the input raster or the arguments, as m_keyPropertySource selects. Band queries skip the
 * function's own set and can fall back to the name of the input's band. Lists travel as paired
 * arrays of names and values, and are masked in place once they are assembled. S_FALSE means "not
 * found" throughout and is kept apart from failures.
 */
#include "functions/base/BasicFunction.h"
#include "util/RasterDB.h"
#include "util/RasterKeyPropertiesHelper.h"

inline namespace tessarin {

namespace {

enum : int32_t { fromInput = 1, fromArguments = 2 };  // where inherited key properties come from

// A null result stands both for a missing helper and for a helper that delivers no input, so
// callers need to handle one case.
ComPtr<IUnknown> inputOf(IRasterFunctionHelper* helper) {
    ComPtr<IUnknown> input;
    if (helper) helper->get_InputRaster(&input);
    return input;
}

// A masked property stays visible: the data type reads as the generic value, other names read as
// an empty Variant.
Variant invalidatedValue(const wchar_t* name) {
    return CompareNoCase(name, RasterDB::c_name_DataType) == 0 ? Variant(RasterDB::c_value_Generic) : Variant();
}

HRESULT describe(IUnknown* input, Variant& description) {
    const auto raster = query<IRaster>(input);
    const auto info = createObject<IRasterInfoBands>(CLSID_RasterInfo);
    // A result other than S_OK from Initialize counts as "no description" too, and the output
    // stays untouched.
    if (!raster || !info || info->Initialize(raster.get()) != S_OK) return S_FALSE;
    description = Variant(info);
    return S_OK;
}

bool isBandName(const wchar_t* name) { return CompareNoCase(name, RasterDB::c_name_BandName) == 0; }

HRESULT nameOfBand(IUnknown* input, int32_t index, Variant& name) {  // S_FALSE: there is no such band
    ComPtr<IRasterBand> band;
    if (const auto bands = query<IRasterBandCollection>(input)) bands->Item(index, &band);
    if (!band) return S_FALSE;
    BString text;
    // A band that is no IDataset still counts as found; its name then comes from the unset string.
    if (const auto dataset = query<IDataset>(band)) dataset->get_Name(&text);
    name = Variant(static_cast<const wchar_t*>(text));
    return S_OK;
}

bool holdsBandName(IStringArray* names) {
    int32_t count = 0;
    names->get_Count(&count);
    for (int32_t i = 0; i < count; ++i) {
        BString name;
        if (SUCCEEDED(names->get_Element(i, &name)) && isBandName(name)) return true;
    }
    return false;
}

// Entry i of names belongs to entry i of values. A list with just one of the arrays is treated as
// absent.
struct KeyProperties {
    ComPtr<IStringArray> names;
    ComPtr<IVariantArray> values;
    bool isComplete() const { return names && values; }
};

// Every band has a name, even if the key properties of its raster lack it.
HRESULT listOfBand(IUnknown* input, int32_t band, KeyProperties& list) {
    // The result code is ignored on purpose of the next check: whether both arrays arrived
    // decides.
    if (const auto holder = query<IRasterKeyProperties>(input)) holder->GetAllBandProperties(band, &list.names, &list.values);
    // Both arrays are replaced together, so that a lone leftover array cannot shift names against
    // values.
    if (!list.isComplete()) list = {createObject<IStringArray>(CLSID_StringArray), createObject<IVariantArray>(CLSID_VariantArray)};
    if (!list.isComplete()) return E_FAIL;
    Variant name;
    // A missing band is no error here: the list is returned as it stands. The check for an
    // existing entry prevents a duplicate name.
    if (holdsBandName(list.names.get()) || nameOfBand(input, band, name) != S_OK) return S_OK;
    RETURN_IF_FAILED(list.names->Add(BString(RasterDB::c_name_BandName)));
    return list.values->Add(name);
}

}

// S_FALSE tells the caller that the name is not masked and that the search goes on; GetProperty
// and GetBandProperty depend on this.
HRESULT BasicFunction::InvalidateRasterKeyProperty(BSTR name, const std::set<String, StringLess>& invalid, VARIANT* value) {
    if (!name) return E_INVALIDARG;
    if (!value) return E_POINTER;
    if (!invalid.contains(String(name))) return S_FALSE;
    // The old content is released here, so the caller must pass an initialised VARIANT.
    VariantClear(value);
    *value = invalidatedValue(name).Detach();
    return S_OK;
}

// Replaces values in place and leaves names alone, so both arrays keep their length and pairing.
HRESULT BasicFunction::InvalidateRasterKeyProperties(const std::set<String, StringLess>& invalid, IStringArray* names,
                                                     IVariantArray* values) {
    if (!names || !values) return E_POINTER;
    int32_t count = 0, valueCount = 0;
    names->get_Count(&count);
    values->get_Count(&valueCount);
    // With 5 names and 3 values, entries 0 to 2 are processed; the surplus names have no value to
    // mask.
    for (int32_t i = 0; i < std::min(count, valueCount); ++i) {
        BString name;
        Variant value;
        RETURN_IF_FAILED(names->get_Element(i, &name));
        RETURN_IF_FAILED(values->get_Element(i, &value));
        // An empty value stays empty, so an empty data type does not turn into the generic one.
        if (!value.IsEmpty() && invalid.contains(String(name))) RETURN_IF_FAILED(values->put_Element(i, invalidatedValue(name)));
    }
    return S_OK;
}

HRESULT BasicFunction::GetProperty(BSTR name, VARIANT* value) {
    if (!name || !value) return E_POINTER;
    Variant found;  // `value` changes only if the property is found
    // The order of these tests is the precedence: the first source that answers S_OK wins.
    const auto look = [&]() -> HRESULT {
        // This entry is computed from the input and tested ahead of the masked names, so masking
        // does not affect it.
        if (CompareNoCase(name, L"InputRasterInfo") == 0) return describe(inputOf(m_helper.get()).get(), found);
        if (InvalidateRasterKeyProperty(name, m_invalidKeyProperties, &found) == S_OK) return S_OK;
        if (m_keyProperties && m_keyProperties->GetProperty(name, found.Out()) == S_OK) return S_OK;
        if (CompareNoCase(name, L"FunctionName") == 0) return S_FALSE;  // an input would return the name of its own function
        if (m_keyPropertySource == fromArguments)
            return RasterKeyPropertiesHelper::GetProperty(nullptr, m_arguments.get(), name, found.Out());
        // A source other than the two enumerators inherits nothing, and the property is reported
        // as not found.
        const auto input = m_keyPropertySource == fromInput ? query<IRasterKeyProperties>(inputOf(m_helper.get())) : nullptr;
        return input ? input->GetProperty(name, found.Out()) : S_FALSE;
    };
    const HRESULT hr = look();
    // Ownership moves to the caller. The previous content of the output is overwritten without
    // being released, unlike in InvalidateRasterKeyProperty.
    if (hr == S_OK) *value = found.Detach();
    return hr;
}

HRESULT BasicFunction::SetProperty(BSTR, VARIANT) { return S_FALSE; }

// Removes the name from the function's own set and from the arguments. The result is that of the
// arguments; the input raster keeps its property, so a later GetProperty may still find it there.
HRESULT BasicFunction::RemoveProperty(BSTR name) {
    if (m_keyProperties) m_keyProperties->RemoveProperty(name);
    return RasterKeyPropertiesHelper::RemoveProperty(nullptr, m_arguments.get(), name);
}

HRESULT BasicFunction::GetAllProperties(IStringArray** names, IVariantArray** values) {
    if (!names || !values) return E_POINTER;
    *names = nullptr;
    *values = nullptr;
    KeyProperties source, result;
    if (m_keyPropertySource == fromArguments)
        RasterKeyPropertiesHelper::GetAllProperties(nullptr, m_arguments.get(), &source.names, &source.values);
    else if (const auto input = m_keyPropertySource == fromInput ? query<IRasterKeyProperties>(inputOf(m_helper.get())) : nullptr)
        input->GetAllProperties(&source.names, &source.values);
    // The function's own properties go into a separate list first, and the inherited ones are
    // merged into that list.
    if (m_keyProperties) RasterKeyPropertiesHelper::GetAllProperties(m_keyProperties.get(), &result.names, &result.values);

    if (!result.isComplete()) result = source;
    else RasterKeyPropertiesHelper::MergeProperties(source.names.get(), source.values.get(), result.names.get(), result.values.get());
    if (!result.isComplete()) return S_FALSE;
    // Masking has to follow the merge to cover own and inherited values alike, matching the
    // precedence in GetProperty.
    RETURN_IF_FAILED(InvalidateRasterKeyProperties(m_invalidKeyProperties, result.names.get(), result.values.get()));
    result.names.copyTo(names);
    return result.values.copyTo(values);
}

HRESULT BasicFunction::GetBandProperty(BSTR name, int32_t band, VARIANT* value) {
    if (!value) return E_POINTER;
    Variant found;
    const auto look = [&]() -> HRESULT {
        // A null name comes back as E_INVALIDARG and ends the search here, which is why it is not
        // tested above.
        if (const HRESULT hr = InvalidateRasterKeyProperty(name, m_invalidKeyProperties, &found); hr != S_FALSE) return hr;
        if (m_keyPropertySource == fromArguments)
            return RasterKeyPropertiesHelper::GetBandProperty(nullptr, m_arguments.get(), name, band, found.Out());
        if (m_keyPropertySource != fromInput) return S_FALSE;
        const auto input = inputOf(m_helper.get());
        const auto holder = query<IRasterKeyProperties>(input);
        const HRESULT hr = holder ? holder->GetBandProperty(name, band, found.Out()) : S_FALSE;
        // S_OK with an empty value counts as missing too, so the band's own name can step in. For
        // other property names the input's result is returned unchanged.
        const bool isFound = SUCCEEDED(hr) && !found.IsEmpty();
        return !isFound && isBandName(name) && nameOfBand(input.get(), band, found) == S_OK ? S_OK : hr;
    };
    const HRESULT hr = look();
    if (hr == S_OK) *value = found.Detach();
    return hr;
}

HRESULT BasicFunction::SetBandProperty(BSTR, int32_t, VARIANT) { return S_FALSE; }
// Affects the arguments alone; band properties of the input raster remain.
HRESULT BasicFunction::RemoveBandProperty(BSTR name, int32_t band) {
    return RasterKeyPropertiesHelper::RemoveBandProperty(nullptr, m_arguments.get(), name, band);
}

HRESULT BasicFunction::GetAllBandProperties(int32_t band, IStringArray** names, IVariantArray** values) {
    if (!names || !values) return E_POINTER;
    *names = nullptr;
    *values = nullptr;
    KeyProperties result;
    if (m_keyPropertySource == fromArguments)
        RETURN_IF_FAILED(RasterKeyPropertiesHelper::GetAllBandProperties(nullptr, m_arguments.get(), band, &result.names, &result.values));
    else if (m_keyPropertySource == fromInput && m_helper) RETURN_IF_FAILED(listOfBand(inputOf(m_helper.get()).get(), band, result));
    // Both outputs are already null at this point, so S_FALSE leaves the caller nothing to
    // release.
    if (!result.isComplete()) return S_FALSE;
    RETURN_IF_FAILED(InvalidateRasterKeyProperties(m_invalidKeyProperties, result.names.get(), result.values.get()));
    result.names.copyTo(names);
    return result.values.copyTo(values);
}

}
