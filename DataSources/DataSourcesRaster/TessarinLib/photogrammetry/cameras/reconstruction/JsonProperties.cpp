#include "photogrammetry/cameras/reconstruction/JsonProperties.h"
#include "com/nesting.h"

inline namespace tessarin {

namespace {

HRESULT convert(IJSONObject* object, ComPtr<IPropertySet>& made, int depth);
HRESULT convert(IJSONArray* array, ComPtr<IVariantArray>& made, int depth);
HRESULT convert(IPropertySet* properties, ComPtr<IJSONObject>& made, int depth);
HRESULT convert(IVariantArray* values, ComPtr<IJSONArray>& made, int depth);

// Passes on one value: a converted set, a converted array, or the value itself.
template <class Set, class Array, class NewSet, class NewArray, class Take>
HRESULT convertValue(const Variant& value, int depth, const Take& take) {
    if (value.vt != VT_UNKNOWN) {
        take(value);
        return S_OK;
    }
    if (const auto set = query<Set>(value.Object())) {
        ComPtr<NewSet> made;
        RETURN_IF_FAILED(convert(set.get(), made, depth + 1));
        take(made);
    } else if (const auto array = query<Array>(value.Object())) {
        ComPtr<NewArray> made;
        RETURN_IF_FAILED(convert(array.get(), made, depth + 1));
        take(made);
    }
    return S_OK;
}
template <class Take> HRESULT convertFromJson(const Variant& value, int depth, const Take& take) {
    return convertValue<IJSONObject, IJSONArray, IPropertySet, IVariantArray>(value, depth,
                                                                              [&](const auto& converted) { take(Variant(converted)); });
}
template <class Take> HRESULT convertToJson(const Variant& value, int depth, const Take& take) {
    return convertValue<IPropertySet, IVariantArray, IJSONObject, IJSONArray>(value, depth, take);
}

HRESULT convert(IJSONObject* object, ComPtr<IPropertySet>& made, int depth) {
    if (depth > NestingLimit) return E_FAIL;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_PropertySet, made));
    for (int32_t i = 0, count = 0; object->get_Count(&count) >= 0 && i < count; ++i) {
        BString name;
        Variant value;
        object->GetMember(i, &name, &value);
        RETURN_IF_FAILED(convertFromJson(value, depth, [&](const Variant& converted) { made->SetProperty(name, converted); }));
    }
    return S_OK;
}

HRESULT convert(IJSONArray* array, ComPtr<IVariantArray>& made, int depth) {
    if (depth > NestingLimit) return E_FAIL;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_VariantArray, made));
    for (int32_t i = 0, count = 0; array->get_Count(&count) >= 0 && i < count; ++i) {
        Variant value;
        VARIANT_BOOL found = VARIANT_FALSE;
        array->GetValue(i, &value, &found);
        RETURN_IF_FAILED(convertFromJson(value, depth, [&](const Variant& converted) { made->Add(converted); }));
    }
    return S_OK;
}

HRESULT convert(IPropertySet* properties, ComPtr<IJSONObject>& made, int depth) {
    if (depth > NestingLimit) return E_FAIL;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_JSONObject, made));
    Variant names, values;
    properties->GetAllProperties(&names, &values);
    if (!names.Array() || !values.Array()) return S_OK;
    int32_t last = -1;
    SafeArrayGetUBound(names.Array(), 1, &last);
    for (int32_t i = 0; i <= last; ++i) {
        BString name;
        Variant value;
        SafeArrayGetElement(names.Array(), &i, &name);
        SafeArrayGetElement(values.Array(), &i, &value);
        RETURN_IF_FAILED(convertToJson(value, depth, [&](const auto& converted) {
            if constexpr (requires { made->PutObject(name, converted.get()); }) made->PutObject(name, converted.get());
            else if constexpr (requires { made->PutArray(name, converted.get()); }) made->PutArray(name, converted.get());
            else made->PutValue(name, converted);
        }));
    }
    return S_OK;
}

HRESULT convert(IVariantArray* values, ComPtr<IJSONArray>& made, int depth) {
    if (depth > NestingLimit) return E_FAIL;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_JSONArray, made));
    for (int32_t i = 0, count = 0; values->get_Count(&count) >= 0 && i < count; ++i) {
        Variant value;
        values->get_Element(i, &value);
        RETURN_IF_FAILED(convertToJson(value, depth, [&](const auto& converted) {
            if constexpr (requires { made->AddObject(converted.get()); }) made->AddObject(converted.get());
            else if constexpr (requires { made->AddArray(converted.get()); }) made->AddArray(converted.get());
            else made->AddValue(converted);
        }));
    }
    return S_OK;
}

template <class From, class To> HRESULT converted(From* source, To** result) {
    if (!source) return E_INVALIDARG;
    if (!result) return E_POINTER;
    return guarded([&]() -> HRESULT {
        ComPtr<To> made;
        RETURN_IF_FAILED(convert(source, made, 1));
        return made.copyTo(result);
    });
}

}

namespace CameraUtil {

HRESULT JO2PS(IJSONObject* object, IPropertySet** properties) { return converted(object, properties); }
HRESULT JA2VA(IJSONArray* array, IVariantArray** values) { return converted(array, values); }
HRESULT PS2JO(IPropertySet* properties, IJSONObject** object) { return converted(properties, object); }
HRESULT VA2JA(IVariantArray* values, IJSONArray** array) { return converted(values, array); }

}

}
