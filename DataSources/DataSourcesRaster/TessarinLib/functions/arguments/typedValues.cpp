/*
 * Implements the typed getters of an argument list. Each getter, directly or through another one,
 * fetches the value by GetDereferencedValue and then converts it to the type asked for. Numbers
 * share GetNumber, arrays share GetArray with a struct describing the kind of array, and objects
 * that may be given as JSON share GetObject. A missing value mostly gives S_FALSE with a null
 * result or the fallback, but the getter for tables reports an error.
 */
#include "functions/Values.h"
#include "functions/arguments/BasicFunctionArguments.h"
#include "functions/arguments/jsonPoint.h"
#include "functions/templates/RasterValues.h"
#include "raster/BasicRasterHelpers.h"
#include "util/ArrayConversions.h"
#include "util/EnumerationNames.h"

inline namespace tessarin {

namespace {

// Differences between the kinds of arrays.
struct LongKind {
    using Array = ILongArray;
    using Element = int32_t;
    using Other = IDoubleArray;
    static constexpr GUID arrayClass = CLSID_LongArray;
    static constexpr VARTYPE type = VT_I4;
    static constexpr auto readJson = &IJSONArray::GetLong;
    static constexpr auto convert = DoubleArrayToLongArray;
    // Reads the member directly, so the value must have been converted to `type` before.
    static Element elementOf(const Variant& value) { return value.lVal; }
};
struct DoubleKind {
    using Array = IDoubleArray;
    using Element = double;
    using Other = ILongArray;
    static constexpr GUID arrayClass = CLSID_DoubleArray;
    static constexpr VARTYPE type = VT_R8;
    static constexpr auto readJson = &IJSONArray::GetDouble;
    static constexpr auto convert = LongArrayToDoubleArray;
    static Element elementOf(const Variant& value) { return value.dblVal; }
};
// Has no Other, and so no convert: GetArray detects this at compile time and leaves out the step
// that turns one numeric array into the other.
struct TextKind {
    using Array = IStringArray;
    using Element = BString;
    static constexpr GUID arrayClass = CLSID_StringArray;
    static constexpr VARTYPE type = VT_BSTR;
    static constexpr auto readJson = &IJSONArray::GetString;
    static Element elementOf(const Variant& value) { return BString(value.bstrVal); }
};

// Reads bstrVal unchecked, so callers must have made sure that the variant is text.
template <class Json> ComPtr<Json> parse(const GUID& clsid, const Variant& text) {
    const auto json = createObject<Json>(clsid);
    return json && SUCCEEDED(json->Parse(text.bstrVal)) ? json : nullptr;
}

ComPtr<IJSONArray> jsonArrayOf(const Variant& value) {
    return value.IsText() ? parse<IJSONArray>(CLSID_JSONArray, value) : query<IJSONArray>(value.Object());
}

// Empty is refused first because the conversion of an empty variant succeeds with 0, which would
// hide a missing argument behind a number instead of the fallback.
bool convertTo(VARTYPE type, Variant& value) { return !value.IsEmpty() && SUCCEEDED(ChangeVariantType(&value, &value, 0, type)); }

HRESULT newPnt(double x, double y, IPnt** out) {
    ComPtr<IPnt> point;
    RETURN_IF_FAILED(rasterobject::makePnt(x, y, point));
    return point.copyTo(out);
}

}

HRESULT BasicFunctionArguments::GetDereferencedValue(const wchar_t* name, VARIANT* value) {
    // The leading :: selects the free function; without it the name would refer to this member.
    return ::GetDereferencedValue(name, this, value);
}

// `type` and `member` must belong together, such as VT_R8 with dblVal, because the member is read
// right after the conversion. The result of the lookup can be ignored: a missing name leaves
// `found` empty, which does not convert. 1e300 does not fit VT_I4, so it gives the fallback and
// S_FALSE.
template <class T> HRESULT BasicFunctionArguments::GetNumber(const wchar_t* name, VARTYPE type, T VARIANT::*member, T* value, T fallback) {
    if (!value) return E_POINTER;
    Variant found;
    GetDereferencedValue(name, &found);
    const bool fits = convertTo(type, found);
    *value = fits ? found.*member : fallback;
    return fits ? S_OK : S_FALSE;
}

// An array object of either kind, JSON, or a single value. The base is subtracted only from numbers in JSON and single values.
template <class Kind> HRESULT BasicFunctionArguments::GetArray(const wchar_t* name, typename Kind::Array** array, int32_t base) {
    RETURN_IF_FAILED(answer(nullptr, array));
    Variant found;
    GetDereferencedValue(name, &found);
    // An array of the right kind is handed out itself, not as a copy, so changes the caller makes
    // to it reach the stored value.
    if (const auto object = query<typename Kind::Array>(found.Object())) return object.copyTo(array);
    if constexpr (requires { typename Kind::Other; })
        if (const auto other = query<typename Kind::Other>(found.Object())) return Kind::convert(other.get(), array);

    const auto json = jsonArrayOf(found);
    // Stays 1 for a single value, which then passes through the same loop as the elements of a
    // JSON array.
    int32_t count = 1;
    if (json) json->get_Count(&count);
    else if (!convertTo(Kind::type, found)) return S_FALSE;
    // An empty JSON array counts as a missing value.
    if (count == 0) return S_FALSE;
    const auto list = createObject<typename Kind::Array>(Kind::arrayClass);
    if (!list) return E_FAIL;
    for (int32_t i = 0; i < count; ++i) {
        typename Kind::Element element{};
        VARIANT_BOOL isFound = json ? VARIANT_FALSE : VARIANT_TRUE;
        if (json) (json.get()->*Kind::readJson)(i, &element, &isFound);
        else element = Kind::elementOf(found);
        // Elements that cannot be read as this kind are skipped, so the result may be shorter than
        // the JSON: ["a", "", "b"] read as numbers gives an empty array with S_OK.
        if (!isFound) continue;
        // Subtracting in double and then saturating avoids integer overflow: INT32_MIN with base 1
        // stays INT32_MIN.
        if constexpr (std::same_as<typename Kind::Element, int32_t>) element = saturated<int32_t>(double(element) - base);
        RETURN_IF_FAILED(list->Add(element));
    }
    return list.copyTo(array);
}

template <class T> HRESULT BasicFunctionArguments::GetObject(const wchar_t* name, BSTR jsonType, T** out) {
    RETURN_IF_FAILED(answer(nullptr, out));
    ComPtr<IUnknown> object;
    GetValue(name, &object);
    // `json` holds its own reference, so `object` can be overwritten while the JSON is being read.
    if (const auto json = query<IJSONObject>(object); json && Converter()) Converter()->ToObject(json.get(), jsonType, &object);
    // An object of another class gives E_NOINTERFACE, a missing one S_FALSE. Callers can tell the
    // two apart.
    return object ? object->QueryInterface(T::iid, reinterpret_cast<void**>(out)) : S_FALSE;
}

HRESULT BasicFunctionArguments::GetValue(const wchar_t* name, double* value, double fallback) {
    return GetNumber(name, VT_R8, &VARIANT::dblVal, value, fallback);
}
HRESULT BasicFunctionArguments::GetValue(const wchar_t* name, int32_t* value, int32_t fallback) {
    return GetNumber(name, VT_I4, &VARIANT::lVal, value, fallback);
}
// The overload for int16_t reads a flag, not a small number: 30 becomes -1, which is VARIANT_TRUE.
HRESULT BasicFunctionArguments::GetValue(const wchar_t* name, int16_t* value, int16_t fallback) {
    return GetNumber(name, VT_BOOL, &VARIANT::boolVal, value, fallback);
}
HRESULT BasicFunctionArguments::GetValue(const wchar_t* name, IStringArray** array) { return GetArray<TextKind>(name, array); }
HRESULT BasicFunctionArguments::GetValue(const wchar_t* name, IDoubleArray** array) { return GetArray<DoubleKind>(name, array); }
HRESULT BasicFunctionArguments::GetValue(const wchar_t* name, IRasterInfo** info) { return GetObject(name, L"RasterInfo"_bstr, info); }
HRESULT BasicFunctionArguments::GetValue(const wchar_t* name, IMultidimensionalInfo** info) {
    return GetObject(name, L"MultidimensionalInfo"_bstr, info);
}

// `baseName` names another argument that holds the number from which the values count. With a base
// of 1, "[10, 20]" gives 9 and 19; if that argument is missing, the base is 0.
HRESULT BasicFunctionArguments::GetValue(const wchar_t* name, ILongArray** array, const wchar_t* baseName) {
    int32_t base = 0;
    if (array && baseName) GetValue(baseName, &base, 0);
    return GetArray<LongKind>(name, array, base);
}

HRESULT BasicFunctionArguments::GetValue(const wchar_t* name, IEnvelope** envelope) {
    const HRESULT result = GetObject(name, L"Envelope"_bstr, envelope);
    // An object that is no envelope is treated like a missing one, unlike in the getters for the
    // other information objects.
    return result == E_NOINTERFACE ? S_FALSE : result;
}

// Only real text counts: the number 30 gives the fallback and S_FALSE. A null fallback gives a
// null string, and the caller frees the result.
HRESULT BasicFunctionArguments::GetValue(const wchar_t* name, BSTR* text, const wchar_t* fallback) {
    if (!text) return E_POINTER;
    Variant found;
    GetDereferencedValue(name, &found);
    *text = SysAllocString(found.IsText() ? found.bstrVal : fallback);
    return found.IsText() ? S_OK : S_FALSE;
}

HRESULT BasicFunctionArguments::GetValue(const wchar_t* name, IUnknown** object) {
    RETURN_IF_FAILED(answer(nullptr, object));
    Variant found;
    GetDereferencedValue(name, &found);
    ComPtr<IUnknown> result;
    // Both kinds keep their pointer in the same place of the variant, and IDispatch derives from
    // IUnknown, so punkVal serves for both.
    if (found.vt == VT_UNKNOWN || found.vt == VT_DISPATCH) result = found.punkVal;
    else if (found.IsText()) {
        // Only a bracket in first position leads to the array parser. A text such as " [10, 20]",
        // with a blank in front, is offered to the object parser alone.
        if (found.bstrVal && *found.bstrVal == L'[') result = query<IUnknown>(parse<IJSONArray>(CLSID_JSONArray, found));
        if (!result) result = query<IUnknown>(parse<IJSONObject>(CLSID_JSONObject, found));
    }
    return result ? result.copyTo(object) : S_FALSE;
}

HRESULT BasicFunctionArguments::GetValue(const wchar_t* name, IPnt** out) {
    RETURN_IF_FAILED(answer(nullptr, out));
    ComPtr<IUnknown> object;
    ComPtr<IDoubleArray> numbers;
    double x = 0, y = 0;
    int32_t count = 0;
    GetValue(name, &object);
    // The forms are tried from the most specific to the most general. A ready IPnt is passed on
    // unchanged, even with a coordinate of 0.
    if (const auto pnt = query<IPnt>(object)) return pnt.copyTo(out);
    if (const auto point = query<IPoint>(object)) {
        RETURN_IF_FAILED(point->QueryCoords(&x, &y));
        return newPnt(x, y, out);
    }
    // Coordinates from JSON must both be positive. {"x": 10, "y": 0} falls through to the numbers
    // below, where it does not convert either, and ends as S_FALSE.
    if (const auto json = query<IJSONObject>(object); json && readPoint(json.get(), x, y) && x > 0 && y > 0) return newPnt(x, y, out);
    if (GetValue(name, &numbers) != S_OK || FAILED(numbers->get_Count(&count)) || count < 1) return S_FALSE;
    numbers->get_Element(0, &x);
    // A single number serves for both directions: 7 gives 7 7, while "[10, 20]" gives 10 20.
    numbers->get_Element(count > 1 ? 1 : 0, &y);
    return newPnt(x, y, out);
}

HRESULT BasicFunctionArguments::GetValue(const wchar_t* name, IGeometryArray** out) {
    RETURN_IF_FAILED(answer(nullptr, out));
    Variant found;
    GetDereferencedValue(name, &found);
    if (const auto array = query<IGeometryArray>(found.Object())) return array.copyTo(out);
    const auto json = jsonArrayOf(found);
    int32_t count = 0;
    if (!json || FAILED(json->get_Count(&count)) || count == 0) return S_FALSE;
    const auto converter = createObject<IJSONConverterGeometry>(CLSID_JSONConverterGeometry);
    const auto geometries = createObject<IGeometryArray>(CLSID_GeometryArray);
    if (!converter || !geometries) return S_FALSE;
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IJSONObject> element;
        ComPtr<IGeometry> polygon;
        VARIANT_BOOL isFound = VARIANT_FALSE;
        json->GetObject(i, &element, &isFound);
        // Elements that do not become polygons are skipped, so S_OK may come with fewer geometries
        // than the JSON has elements, or with none.
        if (!element || converter->ToGeometry(element.get(), norvGeometryPolygon, 0, 0, &polygon) != S_OK) continue;
        RETURN_IF_FAILED(geometries->Add(polygon.get()));
    }
    return geometries.copyTo(out);
}

HRESULT BasicFunctionArguments::GetValue(const wchar_t* name, ITable** table) {
    RETURN_IF_FAILED(answer(nullptr, table));
    Variant found;
    GetDereferencedValue(name, &found);
    ComPtr<IDataset> dataset;
    // Text is taken as the location of a dataset, and a failure to open it goes straight to the
    // caller.
    if (found.IsText()) RETURN_IF_FAILED(OpenDatasetFromLocation(found.bstrVal, &dataset));
    if (dataset) return dataset->QueryInterface(ITable::iid, reinterpret_cast<void**>(table));
    ComPtr<IUnknown> object = found.Object();
    if (!object) return E_FAIL;
    Variant value;
    // Unwraps one more variable if the resolved value still is one, so that a name inside it can
    // be opened below.
    if (const auto variable = query<IRasterFunctionVariable>(object)) variable->get_Value(&value);
    if (value.Object()) object = value.Object();
    if (const auto source = query<IName>(object)) RETURN_IF_FAILED(source->Open(&object));
    return query<ITable>(object).copyTo(table);
}

HRESULT BasicFunctionArguments::GetValue(const wchar_t* name, rstMosaicOperatorType* type) {
    if (!type) return E_POINTER;
    *type = rstMosaicOperatorType(1);
    Variant found;
    GetDereferencedValue(name, &found);
    if (found.IsEmpty()) return S_FALSE;
    // An unknown word is not an error here: "nonsense" gives 1 with S_OK.
    if (found.IsText()) { *type = StringToMosaicOperatorType(found.Text()); return S_OK; }
    if (!convertTo(VT_I4, found)) return E_INVALIDARG;
    *type = rstMosaicOperatorType(found.lVal);
    return S_OK;
}

}
