/*
 * Reads, lists, removes, copies and converts key properties of rasters, both for the dataset and
 * for single bands. For a raster function, PropertySources decides who answers: the function, its
 * arguments, or otherwise its inputs, and lookUp, removeFrom and listAll apply one operation to
 * that choice. ToRasterKeyProperty finds the object with the properties behind a variable or a
 * name. The copying methods work on a Level, so that the same code serves the dataset and a band.
 * Names and values travel as two lists with a common index, which pairs checks before they are
 * used.
 */
#include "util/RasterKeyPropertiesHelper.h"
#include <set>
#include "frame/Conversions.h"
#include "util/RasterDB.h"
#include "util/RasterInputs.h"
#include "util/RecursionGuard.h"

inline namespace tessarin {

namespace {

// Two lists that must grow together. Either can be null if its creation failed, so callers check
// both before they use them or call returnLists.
struct NamesAndValues {
    ComPtr<IStringArray> names = createObject<IStringArray>(CLSID_StringArray);
    ComPtr<IVariantArray> values = createObject<IVariantArray>(CLSID_VariantArray);

    // Without entries the caller still receives both lists, empty and not null, together with
    // S_FALSE.
    HRESULT returnLists(IStringArray** namesOut, IVariantArray** valuesOut) const {
        int32_t count = 0;
        names->get_Count(&count);
        names.copyTo(namesOut);
        values.copyTo(valuesOut);
        return count > 0 ? S_OK : S_FALSE;
    }
};

// Null lists and failed counts also give 0, so a loop up to the result does nothing in these
// cases.
int32_t pairs(IStringArray* names, IVariantArray* values) {  // 0 if their counts differ
    int32_t count = 0, valueCount = 0;
    if (!names || !values || FAILED(names->get_Count(&count)) || FAILED(values->get_Count(&valueCount))) return 0;
    return count == valueCount ? count : 0;
}

// S_FALSE means that a property was not found, so SUCCEEDED would not be enough here.
bool has(HRESULT status, const Variant& value) { return status == S_OK && !value.IsEmpty(); }

// Sources of a function's key properties: the function itself, its arguments, or otherwise its inputs in order.
class PropertySources {
public:
    // The first holder found wins, and the inputs are gathered just when neither the function nor
    // its arguments hold properties. A plain array of arguments is used as it is; from named
    // arguments, ValuesWithInputs also turns a raster path into a name that can be opened.
    PropertySources(IRasterFunction* function, IUnknown* arguments) : guard({function, arguments}) {
        if (guard.isRecursive()) return;  // functions may be among their own inputs: the repeated call finds nothing
        functionProperties = query<IRasterKeyProperties>(function);
        if (!functionProperties) functionProperties = query<IRasterKeyProperties>(arguments);
        if (functionProperties) return;
        inputs = query<IVariantArray>(arguments);
        if (const auto set = query<IRasterFunctionArguments>(arguments); set && !inputs) inputs = ValuesWithInputs(set.get());
    }

    // Inputs that cannot be read or have no key properties are skipped. With firstOfList, a list
    // of rasters is replaced by its first element; an empty list stays as it is. The result tells
    // whether a visitor ended the loop.
    template <class Visit> bool eachInput(bool firstOfList, Visit&& visit) const {  // until the visitor returns true
        int32_t count = 0;
        if (inputs) inputs->get_Count(&count);
        for (int32_t i = 0; i < count; ++i) {
            Variant value;
            if (FAILED(inputs->get_Element(i, &value))) continue;
            ComPtr<IUnknown> input = value.Object();
            if (const auto rasters = firstOfList ? query<IArray>(input) : nullptr) {
                int32_t length = 0;
                ComPtr<IUnknown> first;
                if (SUCCEEDED(rasters->get_Count(&length)) && length > 0 && SUCCEEDED(rasters->get_Element(0, &first))) input = first;
            }
            ComPtr<IRasterKeyProperties> properties;
            if (input && RasterKeyPropertiesHelper::ToRasterKeyProperty(input.get(), &properties) == S_OK && visit(properties.get()))
                return true;
        }
        return false;
    }

    ComPtr<IRasterKeyProperties> functionProperties;

private:
    // Must live as long as the sources: an input that leads back to the same function and
    // arguments does so during eachInput, while this guard is still held.
    const RecursionGuard<std::pair<IRasterFunction*, IUnknown*>> guard;
    ComPtr<IVariantArray> inputs;
};

// If the function or its arguments hold properties, their status is final and the inputs are not
// asked, even if the name was not found. Otherwise the first input that answers S_OK decides: if
// the second of three has the property, the third is not asked. Errors of inputs count as not
// found and end in S_FALSE.
template <class Get>
HRESULT lookUp(IRasterFunction* function, IUnknown* arguments, const wchar_t* name, VARIANT* value, bool firstOfList, Get&& get) {
    if (!value) return E_POINTER;
    if (!name || !*name) return E_INVALIDARG;
    const PropertySources sources(function, arguments);
    if (sources.functionProperties) return get(sources.functionProperties.get());
    return sources.eachInput(firstOfList, [&](IRasterKeyProperties* input) { return get(input) == S_OK; }) ? S_OK : S_FALSE;
}

// Unlike lookUp, this does not stop at the first input: the visitor returns false, so the property
// is removed wherever it occurs. The status of the inputs is ignored, and S_OK is returned even if
// none had it.
template <class Remove> HRESULT removeFrom(IRasterFunction* function, IUnknown* arguments, const wchar_t* name, Remove&& remove) {
    if (!name || !*name) return E_INVALIDARG;
    const PropertySources sources(function, arguments);
    if (sources.functionProperties) return remove(sources.functionProperties.get());
    sources.eachInput(false, [&](IRasterKeyProperties* input) { remove(input); return false; });
    return S_OK;
}

// Merges the lists of the inputs, where the earlier input wins. If the first has CloudCover 5 and
// the second CloudCover 20 and a SensorName, the result is CloudCover 5 and that SensorName.
template <class List>
HRESULT listAll(IRasterFunction* function, IUnknown* arguments, IStringArray** names, IVariantArray** values, List&& list) {
    if (!names || !values) return E_POINTER;
    const PropertySources sources(function, arguments);
    if (sources.functionProperties) return list(sources.functionProperties.get(), names, values);
    const NamesAndValues result;
    if (!result.names || !result.values) return E_FAIL;
    sources.eachInput(false, [&](IRasterKeyProperties* input) {
        ComPtr<IStringArray> inputNames;
        ComPtr<IVariantArray> inputValues;
        // The status of the merge is ignored, because it is E_INVALIDARG for an input without any
        // properties, which simply adds nothing.
        if (SUCCEEDED(list(input, &inputNames, &inputValues)))
            RasterKeyPropertiesHelper::MergeProperties(inputNames.get(), inputValues.get(), result.names.get(), result.values.get());
        return false;
    });
    return result.returnLists(names, values);
}

// One level of key properties, of the dataset (band -1) or of a band.
struct Level {
    // Not owned: a Level is meant for the duration of a call, while the caller keeps the object
    // alive.
    IRasterKeyProperties* holder;
    int32_t band;

    HRESULT get(BSTR name, VARIANT* value) const {
        return band < 0 ? holder->GetProperty(name, value) : holder->GetBandProperty(name, band, value);
    }
    void set(BSTR name, const VARIANT& value, bool keepExisting) const {
        Variant existing;
        // An existing property with an empty value does not count as existing and is overwritten.
        if (keepExisting && has(get(name, &existing), existing)) return;
        if (band < 0) holder->SetProperty(name, value);
        else holder->SetBandProperty(name, band, value);
    }
    HRESULT list(IStringArray** names, IVariantArray** values) const {
        return band < 0 ? holder->GetAllProperties(names, values) : holder->GetAllBandProperties(band, names, values);
    }
};

// Fails if the source cannot list its properties. A single pair that cannot be read is left out,
// and the others are still copied.
HRESULT copyAll(const Level& source, const Level& target, bool keepExisting) {
    ComPtr<IStringArray> names;
    ComPtr<IVariantArray> values;
    RETURN_IF_FAILED(source.list(&names, &values));
    for (int32_t i = 0, count = pairs(names.get(), values.get()); i < count; ++i) {
        BString name;
        Variant value;
        if (SUCCEEDED(names->get_Element(i, &name)) && SUCCEEDED(values->get_Element(i, &value))) target.set(name, value, keepExisting);
    }
    return S_OK;
}

// Reads up to the null at the end of the names, as there is no count. Names that the source does
// not have leave the target unchanged.
void copyNamed(const wchar_t* const* names, const Level& source, const Level& target, bool keepExisting) {
    for (; *names; ++names) {
        Variant value;
        if (source.get(BString(*names), &value) == S_OK) target.set(BString(*names), value, keepExisting);
    }
}

// A property set goes through the converter; other objects must be a JSON object or array
// themselves. The text is empty if the object is none of these.
String jsonOf(IUnknown* object) {
    ComPtr<IJSONObject> json;
    if (query<IPropertySet>(object)) {
        if (const auto converter = createObject<IRasterJSONConverter>(CLSID_RasterJSONConverter)) converter->ToJSON(object, &json);
    } else json = query<IJSONObject>(object);
    BString text;
    if (json) json->ToText(0, &text);
    else if (const auto array = query<IJSONArray>(object)) array->ToText(0, &text);
    return String(text);
}

}

HRESULT RasterKeyPropertiesHelper::GetProperty(IRasterFunction* function, IUnknown* arguments, const wchar_t* name, VARIANT* value) {
    const bool firstOfList = CompareNoCase(name, RasterDB::c_name_RealPyramidLevel) == 0;  // for a list of rasters: that of the first one
    return lookUp(function, arguments, name, value, firstOfList,
                  [&](IRasterKeyProperties* holder) { return holder->GetProperty(BString(name), value); });
}

// For a function without properties of its own, this changes the inputs themselves, and with them
// what other users of these inputs see.
HRESULT RasterKeyPropertiesHelper::RemoveProperty(IRasterFunction* function, IUnknown* arguments, const wchar_t* name) {
    return removeFrom(function, arguments, name, [&](IRasterKeyProperties* holder) { return holder->RemoveProperty(BString(name)); });
}

HRESULT RasterKeyPropertiesHelper::GetAllProperties(IRasterFunction* function, IUnknown* arguments, IStringArray** names,
                                                    IVariantArray** values) {
    return listAll(function, arguments, names, values,
                   [](IRasterKeyProperties* holder, IStringArray** n, IVariantArray** v) { return holder->GetAllProperties(n, v); });
}

HRESULT RasterKeyPropertiesHelper::GetBandProperty(IRasterFunction* function, IUnknown* arguments, const wchar_t* name, int32_t band,
                                                   VARIANT* value) {
    // Lists of rasters are not opened for band properties; just the dataset property
    // RealPyramidLevel has this special case.
    return lookUp(function, arguments, name, value, false,
                  [&](IRasterKeyProperties* holder) { return holder->GetBandProperty(BString(name), band, value); });
}

HRESULT RasterKeyPropertiesHelper::RemoveBandProperty(IRasterFunction* function, IUnknown* arguments, const wchar_t* name, int32_t band) {
    return removeFrom(function, arguments, name,
                      [&](IRasterKeyProperties* holder) { return holder->RemoveBandProperty(BString(name), band); });
}

HRESULT RasterKeyPropertiesHelper::GetAllBandProperties(IRasterFunction* function, IUnknown* arguments, int32_t band, IStringArray** names,
                                                        IVariantArray** values) {
    return listAll(function, arguments, names, values, [band](IRasterKeyProperties* holder, IStringArray** n, IVariantArray** v) {
        return holder->GetAllBandProperties(band, n, v);
    });
}

// Turns the two arrays of a property set into lists. An element that cannot be read ends the call
// with its error, before the outputs are set.
HRESULT RasterKeyPropertiesHelper::GetAllProperties(IPropertySet* properties, IStringArray** names, IVariantArray** values) {
    if (!properties) return E_INVALIDARG;
    if (!names || !values) return E_POINTER;
    const NamesAndValues result;
    if (!result.names || !result.values) return E_FAIL;
    Variant nameArray, valueArray;
    RETURN_IF_FAILED(properties->GetAllProperties(&nameArray, &valueArray));
    // The upper bound is the last index and not the count: 2 stands for the elements 0, 1 and 2.
    // With -1 the loop does not run if there are no arrays.
    int32_t last = -1;
    if (nameArray.Array() && valueArray.Array()) SafeArrayGetUBound(nameArray.Array(), 1, &last);
    for (int32_t i = 0; i <= last; ++i) {
        BString name;
        Variant value;
        // SafeArrayGetElement makes copies of strings and variants, which `name` and `value` then
        // own and release.
        RETURN_IF_FAILED(SafeArrayGetElement(nameArray.Array(), &i, &name));
        RETURN_IF_FAILED(SafeArrayGetElement(valueArray.Array(), &i, static_cast<VARIANT*>(&value)));
        RETURN_IF_FAILED(result.names->Add(name));
        RETURN_IF_FAILED(result.values->Add(value));
    }
    return result.returnLists(names, values);
}

// S_FALSE and null if there is no array of bands or the band is outside it: with three bands, 0 to
// 2 are valid and 3 gives S_FALSE. An element that is no property set gives the error of
// QueryInterface.
HRESULT RasterKeyPropertiesHelper::GetBandProperties(IPropertySet* properties, int32_t band, IPropertySet** result) {
    if (!properties) return E_INVALIDARG;
    RETURN_IF_FAILED(answer(nullptr, result));
    Variant value;
    int32_t count = 0;
    ComPtr<IUnknown> element;
    if (properties->GetProperty(BString(RasterDB::c_name_BandProperties), &value) != S_OK) return S_FALSE;
    const auto bands = query<IArray>(value.Object());
    if (!bands || FAILED(bands->get_Count(&count)) || band < 0 || band >= count || FAILED(bands->get_Element(band, &element)) || !element)
        return S_FALSE;
    return element->QueryInterface(IPropertySet::iid, reinterpret_cast<void**>(result));
}

// Appends the source properties whose names the target does not have yet; existing values stay.
// With A in the target and A and B in the source, just B is added and the result is S_OK. S_FALSE
// means that nothing was new, while an empty source or lists of different lengths give
// E_INVALIDARG. Properties added before an error remain in the target.
HRESULT RasterKeyPropertiesHelper::MergeProperties(IStringArray* sourceNames, IVariantArray* sourceValues, IStringArray* targetNames,
                                                   IVariantArray* targetValues) {
    const int32_t count = pairs(sourceNames, sourceValues);
    if (!targetNames || !targetValues || count == 0) return E_INVALIDARG;
    std::set<String, StringLess> nameSet;
    int32_t targetCount = 0;
    RETURN_IF_FAILED(targetNames->get_Count(&targetCount));
    for (int32_t i = 0; i < targetCount; ++i) {
        BString name;
        RETURN_IF_FAILED(targetNames->get_Element(i, &name));
        nameSet.insert(String(name));
    }
    // Taken from the set and not from targetCount, which would be larger if the target already
    // contained a name twice.
    const size_t oldSize = nameSet.size();
    for (int32_t i = 0; i < count; ++i) {
        BString name;
        Variant value;
        RETURN_IF_FAILED(sourceNames->get_Element(i, &name));
        // Because each new name enters the set, a name that occurs twice in the source is also
        // added once, with its first value.
        if (!nameSet.insert(String(name)).second) continue;
        RETURN_IF_FAILED(sourceValues->get_Element(i, &value));
        RETURN_IF_FAILED(targetNames->Add(name));
        RETURN_IF_FAILED(targetValues->Add(value));
    }
    return nameSet.size() > oldSize ? S_OK : S_FALSE;
}

// Copies whatever the source lists, including properties unknown to RasterDB. An error at dataset
// level ends the call before the bands; errors of single bands are ignored, so `bands` may exceed
// what the source has properties for.
HRESULT RasterKeyPropertiesHelper::CopyProperties(IRasterKeyProperties* source, IRasterKeyProperties* target, int32_t bands,
                                                  int16_t keepExisting) {
    if (!source || !target) return E_INVALIDARG;
    RETURN_IF_FAILED(copyAll({source, -1}, {target, -1}, keepExisting != 0));
    for (int32_t band = 0; band < bands; ++band) copyAll({source, band}, {target, band}, keepExisting != 0);
    return S_OK;
}

// Tries the object itself, then the content of a variable, then the object that a name opens,
// calling itself for what it finds. A variable with a path thus takes three steps: InputOf makes a
// name of it, the name is opened, and the dataset answers. Opening comes last, so that an object
// with properties is not opened needlessly. S_FALSE and null if nothing is found.
HRESULT RasterKeyPropertiesHelper::ToRasterKeyProperty(IUnknown* object, IRasterKeyProperties** properties) {
    if (!object) return E_INVALIDARG;
    RETURN_IF_FAILED(answer(nullptr, properties));
    if (const auto holder = query<IRasterKeyProperties>(object)) return holder.copyTo(properties);
    if (const auto inner = InputOf(query<IRasterFunctionVariable>(object).get())) return ToRasterKeyProperty(inner.get(), properties);
    if (const auto name = query<IName>(object)) {
        ComPtr<IUnknown> namedObject;
        if (SUCCEEDED(name->Open(&namedObject)) && namedObject) return ToRasterKeyProperty(namedObject.get(), properties);
    }
    return S_FALSE;
}

// Copies just the names listed in RasterDB, in contrast to CopyProperties. Missing properties are
// normal here, so the result is S_OK once both objects are given.
HRESULT RasterKeyPropertiesHelper::CopyKeyProperties(IRasterKeyProperties* source, IRasterKeyProperties* target, int32_t bands,
                                                     int16_t keepExisting) {
    if (!source || !target) return E_INVALIDARG;
    copyNamed(RasterDB::c_names_DatasetKeyProperties, {source, -1}, {target, -1}, keepExisting != 0);
    for (int32_t band = 0; band < bands; ++band)
        copyNamed(RasterDB::c_names_BandKeyProperties, {source, band}, {target, band}, keepExisting != 0);
    return S_OK;
}

// The name is not used; the type of the value alone decides. Empty and null values are errors, but
// a null string is a valid empty text. Numbers have a fixed count of decimals, so 0.5 becomes
// "0.500000000000000000", with 18 of them, and a date is written as its number of days with 12.
HRESULT RasterKeyPropertiesHelper::ConvertKeyProperty(const wchar_t*, const VARIANT& value, String& text) {
    switch (value.vt) {
        case VT_EMPTY: case VT_NULL: return E_INVALIDARG;
        case VT_BSTR: text = String(value.bstrVal ? value.bstrVal : L""); return S_OK;
        case VT_R8: text = ToString(L"%.18lf", value.dblVal); return S_OK;
        case VT_DATE: text = ToString(L"%.12lf", value.date); return S_OK;
        case VT_UNKNOWN: {
            const String json = jsonOf(value.punkVal);
            // An object without a JSON form has no text, which is reported instead of storing an
            // empty value.
            if (json.IsEmpty()) return E_INVALIDARG;
            text.Format(L"![CDATA[%s]]", json);
            return S_OK;
        }
        default: {
            Variant textValue;
            if (FAILED(VariantToText(&textValue, &value))) return E_INVALIDARG;
            text = textValue.Text();
            return S_OK;
        }
    }
}

// Returns S_FALSE without touching the target if the set is empty. Otherwise it sets each pair
// that can be read; the status of SetProperty is ignored, so S_OK does not prove that the target
// accepted them all.
HRESULT RasterKeyPropertiesHelper::SetProperties(IRasterKeyProperties* target, IPropertySet* properties) {
    if (!target || !properties) return E_INVALIDARG;
    ComPtr<IStringArray> names;
    ComPtr<IVariantArray> values;
    if (const HRESULT status = GetAllProperties(properties, &names, &values); status != S_OK) return status;
    for (int32_t i = 0, count = pairs(names.get(), values.get()); i < count; ++i) {
        BString name;
        Variant value;
        if (SUCCEEDED(names->get_Element(i, &name)) && SUCCEEDED(values->get_Element(i, &value))) target->SetProperty(name, value);
    }
    return S_OK;
}

// The reverse of SetProperties. Entries of the set under other names are not removed, so pass an
// empty set to receive just the properties of the source. A source without properties gives S_OK
// here.
HRESULT RasterKeyPropertiesHelper::GetProperties(IRasterKeyProperties* source, IPropertySet* properties) {
    if (!source || !properties) return E_INVALIDARG;
    ComPtr<IStringArray> names;
    ComPtr<IVariantArray> values;
    RETURN_IF_FAILED(source->GetAllProperties(&names, &values));
    for (int32_t i = 0, count = pairs(names.get(), values.get()); i < count; ++i) {
        BString name;
        Variant value;
        if (SUCCEEDED(names->get_Element(i, &name)) && SUCCEEDED(values->get_Element(i, &value))) properties->SetProperty(name, value);
    }
    return S_OK;
}

}
