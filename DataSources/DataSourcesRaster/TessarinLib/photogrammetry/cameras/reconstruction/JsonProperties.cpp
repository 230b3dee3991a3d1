/*
 * Rebuilds a tree of nested objects and arrays from one family of interfaces in the other. Each
 * public function enters through convertObject, which starts one of four convert overloads at
 * depth 1. An overload creates an empty container, walks the members of its source, and gives each
 * value to convertValue, which either calls the fitting overload again for a nested container or
 * passes the value on. The lambda given as take then stores the outcome in the new container. A
 * failure at any depth is returned through all levels, and the caller gets no partial tree.
 */
#include "photogrammetry/cameras/reconstruction/JsonProperties.h"
#include "com/nesting.h"

inline namespace tessarin {

namespace {

// Declared ahead because convertValue calls these overloads and they call it back through its two
// wrappers.
HRESULT convert(IJSONObject* object, ComPtr<IPropertySet>& result, int depth);
HRESULT convert(IJSONArray* array, ComPtr<IVariantArray>& result, int depth);
HRESULT convert(IPropertySet* properties, ComPtr<IJSONObject>& result, int depth);
HRESULT convert(IVariantArray* values, ComPtr<IJSONArray>& result, int depth);

// Passes on one value: a converted set, a converted array, or the value itself.
template <class Set, class Array, class NewSet, class NewArray, class Take>
HRESULT convertValue(const Variant& value, int depth, const Take& take) {
    // Only VT_UNKNOWN is examined for nested containers. Other types, including empty and null
    // ones, go to take as they are.
    if (value.vt != VT_UNKNOWN) {
        take(value);
        return S_OK;
    }
    // The set is tried first, so an object that offers both interfaces is converted as a set.
    if (const auto set = query<Set>(value.Object())) {
        ComPtr<NewSet> newSet;
        RETURN_IF_FAILED(convert(set.get(), newSet, depth + 1));
        take(newSet);
    } else if (const auto array = query<Array>(value.Object())) {
        ComPtr<NewArray> newArray;
        RETURN_IF_FAILED(convert(array.get(), newArray, depth + 1));
        take(newArray);
    }
    // An object that is neither set nor array arrives here without a call of take. This is not an
    // error: its name is missing from the new set, or the later elements of an array move up, so
    // that [1, point, 2] becomes [1, 2].
    return S_OK;
}
// Wraps converted containers in a Variant, since property sets and variant arrays take every kind
// of value through one method.
template <class Take> HRESULT convertFromJson(const Variant& value, int depth, const Take& take) {
    return convertValue<IJSONObject, IJSONArray, IPropertySet, IVariantArray>(value, depth,
                                                                              [&](const auto& newValue) { take(Variant(newValue)); });
}
// Leaves converted containers as typed pointers, because JSON has separate methods for objects,
// arrays and plain values, and the callers choose by type.
template <class Take> HRESULT convertToJson(const Variant& value, int depth, const Take& take) {
    return convertValue<IPropertySet, IVariantArray, IJSONObject, IJSONArray>(value, depth, take);
}

HRESULT convert(IJSONObject* object, ComPtr<IPropertySet>& result, int depth) {
    // The outermost container has depth 1, so NestingLimit levels pass and the next one fails.
    if (depth > NestingLimit) return E_FAIL;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_PropertySet, result));
    for (int32_t i = 0, count = 0; object->get_Count(&count) >= 0 && i < count; ++i) {
        BString name;
        Variant value;
        object->GetMember(i, &name, &value);
        // The lambda holds name and result by reference. That works because take is called before
        // convertFromJson returns.
        RETURN_IF_FAILED(convertFromJson(value, depth, [&](const Variant& newValue) { result->SetProperty(name, newValue); }));
    }
    return S_OK;
}

HRESULT convert(IJSONArray* array, ComPtr<IVariantArray>& result, int depth) {
    if (depth > NestingLimit) return E_FAIL;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_VariantArray, result));
    for (int32_t i = 0, count = 0; array->get_Count(&count) >= 0 && i < count; ++i) {
        Variant value;
        VARIANT_BOOL found = VARIANT_FALSE;
        array->GetValue(i, &value, &found);
        RETURN_IF_FAILED(convertFromJson(value, depth, [&](const Variant& newValue) { result->Add(newValue); }));
    }
    return S_OK;
}

HRESULT convert(IPropertySet* properties, ComPtr<IJSONObject>& result, int depth) {
    // A set can contain itself, directly or through others. This limit is what ends the recursion
    // then.
    if (depth > NestingLimit) return E_FAIL;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_JSONObject, result));
    Variant names, values;
    properties->GetAllProperties(&names, &values);
    // Without both arrays there is nothing to copy, and the result is an empty JSON object.
    if (!names.Array() || !values.Array()) return S_OK;
    // Stays -1 if the bound cannot be read, so that the loop does not run. Names and values are
    // parallel arrays, and one index serves both.
    int32_t last = -1;
    SafeArrayGetUBound(names.Array(), 1, &last);
    for (int32_t i = 0; i <= last; ++i) {
        BString name;
        Variant value;
        SafeArrayGetElement(names.Array(), &i, &name);
        SafeArrayGetElement(values.Array(), &i, &value);
        RETURN_IF_FAILED(convertToJson(value, depth, [&](const auto& newValue) {
            // Chosen at compile time by what compiles for the type: an object pointer fits
            // PutObject, an array pointer fits PutArray, and a Variant is left for PutValue.
            if constexpr (requires { result->PutObject(name, newValue.get()); }) result->PutObject(name, newValue.get());
            else if constexpr (requires { result->PutArray(name, newValue.get()); }) result->PutArray(name, newValue.get());
            else result->PutValue(name, newValue);
        }));
    }
    return S_OK;
}

HRESULT convert(IVariantArray* values, ComPtr<IJSONArray>& result, int depth) {
    if (depth > NestingLimit) return E_FAIL;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_JSONArray, result));
    for (int32_t i = 0, count = 0; values->get_Count(&count) >= 0 && i < count; ++i) {
        Variant value;
        values->get_Element(i, &value);
        RETURN_IF_FAILED(convertToJson(value, depth, [&](const auto& newValue) {
            if constexpr (requires { result->AddObject(newValue.get()); }) result->AddObject(newValue.get());
            else if constexpr (requires { result->AddArray(newValue.get()); }) result->AddArray(newValue.get());
            else result->AddValue(newValue);
        }));
    }
    return S_OK;
}

template <class From, class To> HRESULT convertObject(From* source, To** result) {
    if (!source) return E_INVALIDARG;
    if (!result) return E_POINTER;
    return guarded([&]() -> HRESULT {
        // The tree is built in a local pointer and handed out last, so *result is not touched if
        // the conversion fails.
        ComPtr<To> newObject;
        RETURN_IF_FAILED(convert(source, newObject, 1));
        return newObject.copyTo(result);
    });
}

}

namespace CameraUtil {

HRESULT JO2PS(IJSONObject* object, IPropertySet** properties) { return convertObject(object, properties); }
HRESULT JA2VA(IJSONArray* array, IVariantArray** values) { return convertObject(array, values); }
HRESULT PS2JO(IPropertySet* properties, IJSONObject** object) { return convertObject(properties, object); }
HRESULT VA2JA(IVariantArray* values, IJSONArray** array) { return convertObject(values, array); }

}

}
