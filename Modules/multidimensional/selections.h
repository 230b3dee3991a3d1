// Names, ranges and lists of values in multidimensional definitions and infos.
#pragma once
#include <algorithm>
#include <vector>
#include "platform.h"

inline namespace tessarin {

struct Range {
    double lower = 0, upper = 0;
    friend bool operator==(const Range&, const Range&) = default;
};

// The content of a dimensional definition, read once for many comparisons.
struct Selection {
    String variable, dimension;
    bool isSlice = false;   // the values must match slices exactly
    std::vector<Range> ranges;

    bool hasVariable(const wchar_t* name) const;   // also true if `name` or `variable` stands for all variables
    bool hasDimension(const wchar_t* name) const;
    // 0: the range is not selected; 0.5: it lies within a selected range or contains a selected value; 1: it equals one of these.
    float score(const Range& range) const;
    double lowerBound() const;   // single values below it have a score of 0
};
// Whether values are selected in a dimension that no variable has, such as "time" instead of "StdTime". They may be meant for a dimension
// in which nothing is selected: callers then ignore the first matching variable that has such a dimension, and all variables after it.
template <class HasDimension> bool areMisnamed(const std::vector<Selection>& selections, HasDimension&& hasDimension) {
    return std::ranges::any_of(selections, [&](const Selection& selection) {
        return !selection.ranges.empty() && !selection.dimension.IsEmpty() && !hasDimension(selection);
    });
}
HRESULT readSelection(IDimensionalDefinition* definition, Selection& selection);
HRESULT readSelections(IMultidimensionalDefinition* definition, std::vector<Selection>& selections);   // null definition: none

inline bool meansAll(const wchar_t* variable) { return !variable || !*variable || (variable[0] == L'*' && !variable[1]); }
bool isSameRange(const wchar_t* dimension, const Range& a, const Range& b);

// maximum null: single values. E_INVALIDARG if the lists differ in length.
HRESULT readRanges(IDoubleArray* minimum, IDoubleArray* maximum, std::vector<Range>& ranges);
// maximum stays null when no range has a width.
HRESULT makeLists(const std::vector<Range>& ranges, ComPtr<IDoubleArray>& minimum, ComPtr<IDoubleArray>& maximum);
HRESULT makeList(const std::vector<double>& values, ComPtr<IDoubleArray>& list);

// Lists are stored by their content: equal definitions save equal bytes, whether or not they share lists.
HRESULT writeList(IStream* stream, IDoubleArray* list);
HRESULT readList(IStream* stream, ComPtr<IDoubleArray>& list);

}
