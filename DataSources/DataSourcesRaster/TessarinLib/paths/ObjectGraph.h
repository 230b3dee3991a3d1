#pragma once
#include <map>
#include "platform.h"

inline namespace tessarin {

// What the two walks over objects that refer to datasets have in common.

// The objects that a walk has met. One that contains itself answers S_FALSE inside; one that comes again answers as it did before.
class OpenObjects {
public:
    template <class Walk> HRESULT enter(IUnknown* object, Walk&& walk) {
        const ComPtr<IUnknown> identity = query<IUnknown>(object);
        const auto [entry, isNew] = met.try_emplace(identity.get(), identity, S_FALSE);
        return isNew ? entry->second.second = walk() : entry->second.second;
    }

private:
    std::map<IUnknown*, std::pair<ComPtr<IUnknown>, HRESULT>> met;
};

template <class Visit> void eachElement(IArray* array, Visit&& visit) {
    int32_t count = 0;
    array->get_Count(&count);
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IUnknown> element;
        if (SUCCEEDED(array->get_Element(i, &element)) && element) visit(i, element.get());
    }
}

template <class Visit> void eachObjectArgument(IRasterFunctionArguments* arguments, Visit&& visit) {  // name and object
    ComPtr<IStringArray> names;
    ComPtr<IVariantArray> values;
    int32_t count = 0;
    if (FAILED(arguments->get_Names(&names)) || !names || FAILED(arguments->get_Values(&values)) || !values) return;
    values->get_Count(&count);
    for (int32_t i = 0; i < count; ++i) {
        BString name;
        Variant value;
        if (FAILED(names->get_Element(i, &name)) || FAILED(values->get_Element(i, &value))) continue;
        if (const auto object = value.Object()) visit(name, object.get());
    }
}

template <class Visit> HRESULT eachObjectProperty(IPropertySet* properties, Visit&& visit) {
    Variant names, values;
    int32_t last = -1;
    if (FAILED(properties->GetAllProperties(&names, &values))) return E_FAIL;
    if (names.Array() && values.Array()) SafeArrayGetUBound(names.Array(), 1, &last);
    for (int32_t i = 0; i <= last; ++i) {
        BString name;
        Variant value;
        if (FAILED(SafeArrayGetElement(names.Array(), &i, &name)) || FAILED(SafeArrayGetElement(values.Array(), &i, static_cast<VARIANT*>(&value)))) continue;
        if (const auto object = value.Object()) visit(name, object.get());
    }
    return S_OK;
}

inline ComPtr<IUnknown> valueOf(IRasterFunctionVariable* variable) {  // when it is an object
    Variant value;
    return variable && SUCCEEDED(variable->get_Value(&value)) ? value.Object() : nullptr;
}

inline ComPtr<IArray> membersOf(IUnknown* raster) {
    ComPtr<IArray> members;
    if (const auto sources = query<IRaster>(raster) ? query<IRasterSources>(raster) : nullptr) sources->get_Sources(&members);
    return members;
}

}
