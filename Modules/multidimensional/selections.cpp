/*
 * Turns dimensional definitions into plain Selection values, compares these with ranges, and
 * converts ranges to and from the arrays that definitions hold. readSelections goes through
 * readSelection and readRanges once; hasVariable, hasDimension, score and lowerBound then work on
 * the copied names and numbers alone. makeLists is the way back to arrays. writeList and readList
 * share one stream layout, so a change to one must be matched in the other.
 */
#include "Modules/multidimensional/selections.h"
#include <cmath>
#include "objects/property/fields.h"
#include "paths/MultidimensionalDefinitions.h"

inline namespace tessarin {

bool Selection::hasVariable(const wchar_t* name) const {
    return meansAll(variable) || meansAll(name) || CompareNoCase(variable, name) == 0;
}
bool Selection::hasDimension(const wchar_t* name) const { return CompareNoCase(dimension, name) == 0; }

float Selection::score(const Range& range) const {
    float best = 0;
    for (const Range& target : ranges) {
        // An equal range ends the search, but a partial match does not, because a later range may
        // still be equal. With the ranges 0 to 10 and 5 to 5, the value 5 first gets 0.5 and then
        // returns 1.
        if (isSameRange(dimension, range, target)) return 1;
        if (!isSlice && best == 0 && InDimensionRange(dimension, range.lower, range.upper, target.lower, target.upper, false)) best = 0.5f;
    }
    return best;
}

double Selection::lowerBound() const {
    // Without ranges the result stays infinite, so that each finite value counts as below it. For
    // the single value 40000 the margin is 2e-8 + 8e-11, against a tolerance of 1e-8 in
    // isSameRange.
    double lowerBound = INFINITY;
    for (const Range& range : ranges)  // the margin exceeds the tolerance of any score
        lowerBound = std::min(lowerBound, range.lower - 2e-8 - (std::fabs(range.lower) + std::fabs(range.upper)) * 1e-15);
    return lowerBound;
}

HRESULT readSelection(IDimensionalDefinition* definition, Selection& selection) {
    BString variable, dimension;
    ComPtr<IDoubleArray> minimum, maximum;
    ComPtr<IPropertySet> properties;
    RETURN_IF_FAILED(definition->get_VariableName(&variable));
    RETURN_IF_FAILED(definition->get_DimensionName(&dimension));
    RETURN_IF_FAILED(definition->get_MinimumValues(&minimum));
    RETURN_IF_FAILED(definition->get_MaximumValues(&maximum));
    RETURN_IF_FAILED(definition->get_Properties(&properties));
    selection.variable = variable;
    selection.dimension = dimension;
    Variant isSlice;
    // The property is optional: unless it is found, isSlice keeps its value. A VARIANT_BOOL shares
    // its place with iVal and is -1 when true, hence one test against zero for both types.
    if (properties && properties->GetProperty(L"IsSlice"_bstr, isSlice.Out()) == S_OK)
        selection.isSlice = (isSlice.vt == VT_I2 || isSlice.vt == VT_BOOL) && isSlice.iVal != 0;
    return readRanges(minimum.get(), maximum.get(), selection.ranges);
}

HRESULT readSelections(IMultidimensionalDefinition* definition, std::vector<Selection>& selections) {
    selections.clear();
    int32_t count = 0;
    if (definition) RETURN_IF_FAILED(definition->get_Count(&count));
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IDimensionalDefinition> item;
        RETURN_IF_FAILED(definition->get_Item(i, &item));
        // An item that is null adds no selection. After a failure the vector still holds what was
        // read before it, so callers must look at the result first.
        if (item) RETURN_IF_FAILED(readSelection(item.get(), selections.emplace_back()));
    }
    return S_OK;
}

bool isSameRange(const wchar_t* dimension, const Range& a, const Range& b) {
    // Times result from sums of days. Other values are read from strings and single-precision files as exactly as they were written.
    const double tolerance = CompareNoCase(dimension, L"StdTime") == 0 ? 1e-8 : 0;
    const auto same = [&](double x, double y) {
        // The first test also accepts equal infinities, whose difference is NaN. The relative part
        // absorbs rounding: 0.1 + 0.2 and 0.3 differ by 5.6e-17, and 1.3e-16 is allowed.
        return x == y || std::fabs(x - y) <= std::max(tolerance, std::fabs(x + y) * 2.220446049250313e-16);
    };
    return same(a.lower, b.lower) && same(a.upper, b.upper);
}

HRESULT readRanges(IDoubleArray* minimum, IDoubleArray* maximum, std::vector<Range>& ranges) {
    ranges.clear();
    const double *lower = nullptr, *upper = nullptr;
    int32_t count = 0, upperCount = 0;
    if (!minimum) return S_OK;
    RETURN_IF_FAILED(minimum->GetData(&lower, &count));
    if (maximum) RETURN_IF_FAILED(maximum->GetData(&upper, &upperCount));
    if (maximum && upperCount != count) return E_INVALIDARG;
    ranges.reserve(count);
    for (int32_t i = 0; i < count; ++i) ranges.push_back({lower[i], upper ? upper[i] : lower[i]});
    return S_OK;
}

HRESULT makeList(const std::vector<double>& values, ComPtr<IDoubleArray>& list) {
    RETURN_IF_FAILED(HxCreateInstance(CLSID_DoubleArray, list));
    for (const double value : values) RETURN_IF_FAILED(list->Add(value));
    return S_OK;
}
HRESULT makeLists(const std::vector<Range>& ranges, ComPtr<IDoubleArray>& minimum, ComPtr<IDoubleArray>& maximum) {
    bool hasWidth = false;
    std::vector<double> lower, upper;
    for (const Range& range : ranges) {
        lower.push_back(range.lower);
        upper.push_back(range.upper);
        hasWidth |= range.lower != range.upper;
    }
    // A list left from an earlier call would otherwise turn single values into ranges.
    maximum.reset();
    RETURN_IF_FAILED(makeList(lower, minimum));
    // One range with a width is enough to store all upper values, since readRanges wants lists of
    // equal length: 1 to 1 and 2 to 5 give the maxima 1 and 5.
    return hasWidth ? makeList(upper, maximum) : S_OK;
}

HRESULT writeList(IStream* stream, IDoubleArray* list) {
    // This byte keeps a null list apart from an empty one.
    RETURN_IF_FAILED(HxStreamWrite(stream, uint8_t(list != nullptr)));
    if (!list) return S_OK;
    const double* values = nullptr;
    int32_t count = 0;
    RETURN_IF_FAILED(list->GetData(&values, &count));
    return writeField(stream, std::vector<double>(values, values + count));
}
HRESULT readList(IStream* stream, ComPtr<IDoubleArray>& list) {
    list.reset();
    uint8_t isPresent = 0;
    RETURN_IF_FAILED(HxStreamRead(stream, isPresent));
    if (isPresent == 0) return S_OK;
    std::vector<double> values;
    RETURN_IF_FAILED(readField(stream, values));
    return makeList(values, list);
}

}
