// Creates small function trees in one line.
#pragma once
#include "Modules/testing/testing.h"
#include "functions/functions.h"

inline namespace tessarin {

inline ComPtr<IUnknown> makeHolder(const Variant& value) {
    const auto holder = testing_support::create<IValueHolder>(CLSID_ValueHolder);
    testing_support::check(holder->put_Value(value));
    return query<IUnknown>(holder);
}

// The dataset is not bound: the setters only store function and arguments.
inline ComPtr<IFunctionRasterDataset> makeFunctionDataset(IRasterFunction* function, IUnknown* arguments) {
    const auto dataset = testing_support::create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset);
    testing_support::check(dataset->put_Function(function));
    testing_support::check(dataset->put_Arguments(arguments));
    return dataset;
}

}
