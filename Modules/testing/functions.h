// Creates arguments, variables, arrays and templates of raster functions in one line.
#pragma once
#include "Modules/testing/objects.h"

inline namespace tessarin {

namespace testing_support {

using NamedValues = std::initializer_list<std::pair<const wchar_t*, Variant>>;

// The pairs are passed on in the order written, and a failure throws instead of returning a null
// pointer.
inline ComPtr<IRasterFunctionArguments> makeArguments(NamedValues values) {
    ComPtr<IRasterFunctionArguments> arguments;
    check(CreateFunctionArguments(values, &arguments));
    return arguments;
}

// The flag is translated because VARIANT_TRUE is -1, not the 1 that a converted bool would give.
inline ComPtr<IRasterFunctionVariable> makeVariable(const wchar_t* name, const Variant& value = {}, bool isDataset = false) {
    const auto variable = create<IRasterFunctionVariable>(CLSID_RasterFunctionVariable);
    check(variable->put_Name(BString(name)));
    check(variable->put_Value(value));
    check(variable->put_IsDataset(isDataset ? VARIANT_TRUE : VARIANT_FALSE));
    return variable;
}

// The function is created from its class ID and not bound here; the template only receives it
// together with the arguments.
inline ComPtr<IFunctionTemplate> makeTemplate(const GUID& functionClass, IUnknown* arguments) {
    const auto functionTemplate = create<IFunctionTemplate>(CLSID_RasterFunctionTemplate);
    check(functionTemplate->put_Function(create<IRasterFunction>(functionClass).get()));
    check(functionTemplate->put_Arguments(arguments));
    return functionTemplate;
}

// Elements keep their order, and an empty list gives an array to which nothing was added.
inline ComPtr<IArray> makeArray(std::initializer_list<ComPtr<IUnknown>> elements) {
    const auto array = create<IArray>(CLSID_ObjectArray);
    for (const auto& element : elements) check(array->Add(element.get()));
    return array;
}

// The result fits directly into a NamedValues list, as in makeArguments({{L"x", doubles({1,
// 2})}}).
inline Variant doubles(std::initializer_list<double> values) {
    const auto list = create<IDoubleArray>(CLSID_DoubleArray);
    for (const double value : values) check(list->Add(value));
    return Variant(list);
}

// The braces reject narrowing, so longs({1.5}) does not compile.
inline Variant longs(std::initializer_list<int32_t> values) {
    const auto list = create<ILongArray>(CLSID_LongArray);
    for (const int32_t value : values) check(list->Add(value));
    return Variant(list);
}

}

}
