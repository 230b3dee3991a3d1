// Small function trees in a line.
#pragma once
#include "Modules/testing/testing.h"
#include "functions/functions.h"

inline ComPtr<IUnknown> makeHolder(const Variant& value) {
    const auto holder = testing_support::create<IValueHolder>(CLSID_ValueHolder);
    testing_support::check(holder->put_Value(value));
    return query<IUnknown>(holder);
}

inline ComPtr<IRasterFunctionVariable> makeVariable(const wchar_t* name, const Variant& value = {}) {
    const auto variable = testing_support::create<IRasterFunctionVariable>(CLSID_RasterFunctionVariable);
    testing_support::check(variable->put_Name(BString(name)));
    testing_support::check(variable->put_Value(value));
    return variable;
}

inline ComPtr<IArray> makeArray(std::initializer_list<ComPtr<IUnknown>> elements) {
    const auto array = testing_support::create<IArray>(CLSID_ObjectArray);
    for (const auto& element : elements) testing_support::check(array->Add(element.get()));
    return array;
}

inline ComPtr<IRasterFunctionArguments> makeArguments(std::initializer_list<std::pair<const wchar_t*, Variant>> values) {
    ComPtr<IRasterFunctionArguments> arguments;
    testing_support::check(CreateFunctionArguments(values, &arguments));
    return arguments;
}

inline ComPtr<IFunctionTemplate> makeTemplate(IUnknown* arguments) {
    const auto made = testing_support::create<IFunctionTemplate>(CLSID_RasterFunctionTemplate);
    testing_support::check(made->put_Function(testing_support::create<IRasterFunction>(CLSID_IdentityFunction).get()));
    testing_support::check(made->put_Arguments(arguments));
    return made;
}

inline ComPtr<IFunctionRasterDataset> makeFunctionDataset(IRasterFunction* function, IUnknown* arguments) {  // not bound: setters only store
    const auto dataset = testing_support::create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset);
    testing_support::check(dataset->put_Function(function));
    testing_support::check(dataset->put_Arguments(arguments));
    return dataset;
}
