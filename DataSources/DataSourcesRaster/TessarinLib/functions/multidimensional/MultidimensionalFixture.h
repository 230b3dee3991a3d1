// Creates variables and dimensions in one line.
#pragma once
#include "Modules/testing/testing.h"
#include "functions/functions.h"

// Builds multidimensional information in memory from nested lists and prints lists of numbers for
// comparison. makeInfo goes through the variables and their dimensions and uses numbersOf for the
// values; textOf is the way back to text.
inline namespace tessarin {

using Numbers = std::vector<double>;
// `upper` holds the maximums that belong to `values`, index by index. Left empty, the dimension
// has single values instead of ranges.
struct DimensionSpec { const wchar_t* name; Numbers values; std::vector<std::pair<const wchar_t*,
                      bool>> properties = {}; Numbers upper = {}; };

inline ComPtr<IDoubleArray> numbersOf(const Numbers& values) {
    const auto list = testing_support::create<IDoubleArray>(CLSID_DoubleArray);
    for (const double value : values) testing_support::check(list->Add(value));
    return list;
}

inline ComPtr<IMultidimensionalInfo3> makeInfo(const std::vector<std::pair<const wchar_t*, std::vector<DimensionSpec>>>& variables) {
    using namespace testing_support;
    const auto info = create<IMultidimensionalInfo3>(CLSID_MultidimensionalInfo);
    for (const auto& [variable, dimensions] : variables) {
        // The variable is added before its dimensions, and a dimension before its values, since
        // each later call refers to the earlier names.
        check(info->AddVariable(BString(variable), nullptr));
        for (const auto& [name, values, flags, upper] : dimensions) {
            const auto properties = create<IPropertySet>(CLSID_PropertySet);
            for (const auto& [flag, value] : flags) properties->SetProperty(BString(flag), Variant(value));
            check(info->AddVariableDimension(BString(name), BString(variable), properties.get()));
            check(info->SetDimensionValues(BString(name), BString(variable), numbersOf(values).get(), upper.empty() ? nullptr
                                           : numbersOf(upper).get()));
        }
    }
    return info;
}

inline std::string textOf(IDoubleArray* values) {
    std::string text;
    int32_t count = 0;
    double value = 0;
    // Tells a null list, "-", from an empty one, which gives an empty text.
    if (!values) return "-";
    values->get_Count(&count);
    for (int32_t i = 0; i < count; ++i) values->get_Element(i, &value), text += (i ? "," : "") + String().Format(L"%lg", value).ToUtf8();
    return text;
}

}
