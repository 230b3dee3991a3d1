/*
 * Moves the members of a JSON object into the properties of a function argument set. Nested
 * objects are first offered to the converter, and what it does not recognise is kept as JSON or
 * text, depending on the method. FromJSON takes a whole object: the raster member first, through
 * UpdateRasterValue, then the others one by one. The remaining methods each handle one named
 * member and store it with PutValue. The helpers at the top turn JSON arrays and objects into
 * typed arrays, statistics, colormaps or shapes, chiefly for the values of variables.
 */
#include "functions/Values.h"
#include "functions/arguments/BasicFunctionArguments.h"
#include "functions/arguments/jsonPoint.h"
#include "functions/templates/RasterValues.h"
#include "raster/BasicRasterHelpers.h"
#include "util/ArrayConversions.h"
#include "util/JsonObjects.h"

inline namespace tessarin {

namespace {

// False for a null `json` as well, so callers can pass the result of a query without checking it.
bool read(IJSONObject* json, const wchar_t* name, Variant& value) {
    VARIANT_BOOL found = VARIANT_FALSE;
    return json && SUCCEEDED(json->GetValue(BString(name), value.Out(), &found)) && found;
}

// Only S_OK counts as recognised; another success code such as S_FALSE also gives null.
ComPtr<IUnknown> objectOf(IJSONObject* json, IRasterJSONConverter* converter) {  // null if no class recognises it
    ComPtr<IUnknown> object;
    return json && converter && converter->ToObject(json, nullptr, &object) == S_OK ? object : nullptr;
}

// Leaves `value` as it is if there is no JSON or no text, which lets FromJSON call this for plain
// numbers and strings too.
template <class Json> void toText(Json* json, Variant& value) {
    BString text;
    if (!json || FAILED(json->ToText(0, &text)) || text.IsEmpty()) return;
    value.Clear();
    value.vt = VT_BSTR;
    // Detach passes ownership of the string to the variant; otherwise `text` would free it at the
    // end of this function.
    value.bstrVal = text.Detach();
}

// Null for other types, which sends typedValue on to objectFrom and makes UpdateArray store
// nothing.
ComPtr<IUnknown> arrayOf(IJSONArray* json, VARTYPE type) {
    switch (type) {
        case VT_I4: return query<IUnknown>(ToLongArray(json));
        case VT_R8: return query<IUnknown>(ToDoubleArray(json));
        case VT_BSTR: return query<IUnknown>(ToStringArray(json));
        default: return {};
    }
}

// The object that a JSON array describes. The most specific types are tried first.
ComPtr<IUnknown> objectFrom(IJSONArray* json, bool asStatisticsArray) {
    ComPtr<IGeodataXform> xform;
    ComPtr<IRasterColormap> colormap;
    ComPtr<IArray> statistics;
    ComPtr<IRasterStatisticsArray> statisticsArray;
    ComPtr<IRasterHistogramArray> histograms;
    if (ToGeodataXForm(json, &xform) == S_OK && xform) return query<IUnknown>(xform);
    if (ToRasterColormap(json, &colormap) == S_OK && colormap) return query<IUnknown>(colormap);
    ToRasterStatistics(json, &statistics, &statisticsArray);
    // `statistics` decides whether the array was recognised; the flag only selects which of the
    // two forms is returned.
    if (statistics) return asStatisticsArray ? query<IUnknown>(statisticsArray) : query<IUnknown>(statistics);
    ToRasterHistogram(json, &histograms);
    return query<IUnknown>(histograms);
}

ComPtr<IUnknown> shapeFrom(IJSONObject* json) {  // a pixel point, a polygon or an envelope
    double x = 0, y = 0;
    ComPtr<IPnt> point;
    // Tried before the geometries, so {"x": 3, "y": 4} becomes a pixel point.
    if (readPoint(json, x, y) && SUCCEEDED(rasterobject::makePnt(x, y, point))) return query<IUnknown>(point);
    const auto converter = createObject<IJSONConverterGeometry>(CLSID_JSONConverterGeometry);
    ComPtr<IGeometry> geometry;
    for (const norvGeometryType type : {norvGeometryPolygon, norvGeometryEnvelope})
        if (converter && SUCCEEDED(converter->ToGeometry(json, type, 0, 0, &geometry)) && geometry) return query<IUnknown>(geometry);
    return {};
}

// Converts the value of a variable from JSON to the type that functions expect.
Variant typedValue(const Variant& value, VARTYPE type, bool asStatisticsArray) {
    const auto object = value.Object();
    if (const auto json = query<IJSONArray>(object)) {
        // The requested element type has priority over what the array might describe; objectFrom
        // is asked only if no typed array results.
        auto result = arrayOf(json.get(), type);
        if (!result) result = objectFrom(json.get(), asStatisticsArray);
        // An array that nothing recognises is dropped and gives an empty value, whereas an
        // unrecognised object below is kept as JSON.
        return result ? Variant(result) : Variant();
    }
    if (const auto json = query<IJSONObject>(object)) {
        const auto shape = shapeFrom(json.get());
        return shape ? Variant(shape) : value;
    }
    // From here on only a request for VT_R8 changes anything: 3 becomes 3.0 for VT_R8, but stays a
    // long for VT_UNKNOWN.
    if (type != VT_R8 || value.IsEmpty()) return value;
    ComPtr<IDoubleArray> doubles;
    if (const auto longs = query<ILongArray>(object))
        return SUCCEEDED(LongArrayToDoubleArray(longs.get(), &doubles)) ? Variant(doubles) : value;
    Variant number;
    // Text that is not a number fails to convert and is returned unchanged.
    return !object && SUCCEEDED(ChangeVariantType(&number, &value, 0, VT_R8)) ? number : value;
}

// The content of the list is not examined, so an empty list counts as well.
bool isRasterList(const Variant& value) {  // {"rasters": [...]}
    const auto json = query<IJSONObject>(value.Object());
    ComPtr<IJSONArray> rasters;
    VARIANT_BOOL found = VARIANT_FALSE;
    return json && SUCCEEDED(json->GetArray(L"rasters"_bstr, &rasters, &found)) && found;
}

}

HRESULT BasicFunctionArguments::FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) {
    return FromJSON(json, L"Raster", mapper, 0, 0);
}

// A null `rasterKey` skips the raster step and treats all members alike. A member that fails ends
// the loop, and those stored before it remain.
HRESULT BasicFunctionArguments::FromJSON(IJSONObject* json, const wchar_t* rasterKey, IRasterFunctionTemplateMapper* mapper,
                                         int32_t listsBecomeArrays, int32_t takesScalars) {
    if (!json) return E_INVALIDARG;
    if (rasterKey) RETURN_IF_FAILED(UpdateRasterValue(rasterKey, json, mapper, 0, listsBecomeArrays, takesScalars));
    int32_t count = 0;
    RETURN_IF_FAILED(json->get_Count(&count));
    for (int32_t i = 0; i < count; ++i) {
        BString name;
        Variant value;
        RETURN_IF_FAILED(json->GetMember(i, &name, value.Out()));
        // Skipped in any letter case, or this loop would overwrite the raster value stored above.
        if (rasterKey && CompareNoCase(name, rasterKey) == 0) continue;
        const auto member = query<IJSONObject>(value.Object());
        // Recognised objects are stored as such, other objects and arrays as text: [1, 2, 3]
        // becomes "[1,2,3]". For a number or string both queries give null, and the value passes
        // through unchanged.
        if (const auto object = objectOf(member.get(), Converter())) value = Variant(object);
        else if (member) toText(member.get(), value);
        else toText(query<IJSONArray>(value.Object()).get(), value);
        RETURN_IF_FAILED(SetProperty(name, value));
    }
    return S_OK;
}

HRESULT BasicFunctionArguments::UpdateRasterValue(const wchar_t* key, IJSONObject* json, IRasterFunctionTemplateMapper* mapper,
                                                  int32_t useRasterMember, int32_t listsBecomeArrays, int32_t takesScalars) {
    if (!json) return E_INVALIDARG;
    Variant value, raster;
    bool found = read(json, key, value);
    if (!found && useRasterMember) {
        found = read(json, L"Raster", value);
        // A raster taken from the general member is used up, so the next call with the same JSON
        // cannot assign it to a second argument.
        if (found) json->Remove(L"Raster"_bstr);
    }
    HRESULT result = S_OK;
    // Without a member, CreateRasterValue supplies a value for the key. A list of rasters is
    // stored as JSON, without involving the mapper.
    if (!found) result = CreateRasterValue(key, &raster);
    else if (isRasterList(value)) raster = value;
    else result = GetRasterValue(value, mapper, listsBecomeArrays, takesScalars, &raster);
    // Any code other than S_OK, even a successful one, is returned without touching the property.
    return result == S_OK ? PutValue(BString(key), raster) : result;
}

HRESULT BasicFunctionArguments::TryGetValue(const wchar_t* key, IJSONObject* json, Variant& value) {
    if (!read(json, key, value)) return S_FALSE;
    if (const auto object = objectOf(query<IJSONObject>(value.Object()).get(), Converter())) value = Variant(object);
    return S_OK;
}

HRESULT BasicFunctionArguments::UpdateValue(const wchar_t* name, IJSONObject* json, VARTYPE type) {
    Variant value;
    if (TryGetValue(name, json, value) != S_OK) return S_FALSE;
    // Objects are stored whatever type was requested. Other values must convert: for VT_I4, "12"
    // becomes 12, while "twelve" gives S_FALSE and stores nothing.
    if (value.vt != type && value.vt != VT_UNKNOWN && FAILED(ChangeVariantType(&value, &value, 0, type))) return S_FALSE;
    return PutValue(BString(name), value);
}

// Unlike UpdateValue, returns S_OK when the member is missing or is no array; the property then
// keeps its previous value.
HRESULT BasicFunctionArguments::UpdateArray(const wchar_t* name, IJSONObject* json, VARTYPE type) {
    Variant value;
    TryGetValue(name, json, value);
    const auto array = arrayOf(query<IJSONArray>(value.Object()).get(), type);
    return array ? PutValue(BString(name), Variant(array)) : S_OK;
}

HRESULT BasicFunctionArguments::UpdateTableValue(const wchar_t* name, IJSONObject* json) {
    Variant value;
    const BString key(name);
    if (!read(json, name, value) || value.IsEmpty()) return S_FALSE;
    const auto member = query<IJSONObject>(value.Object());
    if (!member) return PutValue(key, value);  // a location is opened when it is needed
    if (const auto variable = query<IRasterFunctionVariable>(objectOf(member.get(), Converter()))) {
        RETURN_IF_FAILED(variable->get_Value(value.Out()));
        // A variable without a value is stored itself, since there is no location to open yet.
        if (value.IsEmpty()) return PutValue(key, Variant(variable));
    }
    Variant location;
    const auto source = query<IJSONObject>(value.Object());
    // If the value is already text, `source` is null, both reads fail and the text serves as the
    // location.
    if (read(source.get(), L"url", location) || read(source.get(), L"uri", location)) value = location;
    const auto opener = createObject<IDatasetOpener>(CLSID_DatasetOpener);
    ComPtr<IUnknown> table;
    // A failure to open is not reported: `table` stays null and the location is stored instead.
    if (opener && value.IsText()) opener->OpenTable(value.bstrVal, &table);
    return PutValue(key, table ? Variant(table) : value);
}

HRESULT BasicFunctionArguments::TryUpdateValueFromJSON(const wchar_t* name, const wchar_t* key, IJSONObject* json, VARTYPE type,
                                                       bool asStatisticsArray) {
    Variant value;
    ComPtr<IJSONObject> member;
    // The first of the two names that holds an object wins; a plain value under `name` does not
    // stop the search under `key`.
    for (const wchar_t* candidate : {name, key})
        if (!member && read(json, candidate, value)) member = query<IJSONObject>(value.Object());
    if (!member) return S_OK;
    ComPtr<IUnknown> object = objectOf(member.get(), Converter());
    if (const auto variable = query<IRasterFunctionVariable>(object)) {
        variable->get_Value(value.Out());
        // Changes the variable in place; `object` refers to the same variable, so the typed value
        // is what gets stored below.
        variable->put_Value(typedValue(value, type, asStatisticsArray));
    }
    return PutValue(BString(name), object ? Variant(object) : Variant(member));
}

}
