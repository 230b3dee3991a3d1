// What definitions and informations share: names, ranges, and lists of values.
#pragma once
#include <algorithm>
#include <vector>
#include "platform.h"

inline namespace tessarin {

struct Range {
    double lower = 0, upper = 0;
    friend bool operator==(const Range&, const Range&) = default;
};

// What one dimensional definition asks for, read once for many comparisons.
struct Selection {
    String variable, dimension;
    bool isSlice = false;   // the values name slices exactly
    std::vector<Range> ranges;

    bool hasVariable(const wchar_t* name) const;   // named, or all are meant
    bool hasDimension(const wchar_t* name) const;
    // 0 when the range is not asked for, 1 when it is met exactly, in between when it lies within.
    float score(const Range& range) const;
    double least() const;   // no single value below it has a score
};
// Whether values are asked for in a dimension that no variable has. They may be meant for another, as those of "time" for "StdTime": the
// selection ends at the first variable that has one left open.
template <class HasDimension> bool areMisnamed(const std::vector<Selection>& selections, HasDimension&& hasDimension) {
    return std::ranges::any_of(selections, [&](const Selection& each) {
        return !each.ranges.empty() && !each.dimension.IsEmpty() && !hasDimension(each);
    });
}
HRESULT readSelection(IDimensionalDefinition* definition, Selection& selection);
HRESULT readSelections(IMultidimensionalDefinition* definition, std::vector<Selection>& selections);   // null: none

inline bool meansAll(const wchar_t* variable) { return !variable || !*variable || (variable[0] == L'*' && !variable[1]); }
bool isSameRange(const wchar_t* dimension, const Range& a, const Range& b);

// maximum null: single values; E_INVALIDARG when their lengths differ
HRESULT readRanges(IDoubleArray* minimum, IDoubleArray* maximum, std::vector<Range>& ranges);
// maximum stays null when no range has a width.
HRESULT makeLists(const std::vector<Range>& ranges, ComPtr<IDoubleArray>& minimum, ComPtr<IDoubleArray>& maximum);
HRESULT makeList(const std::vector<double>& values, ComPtr<IDoubleArray>& list);

// Lists are stored by their content: equal definitions save equal bytes, whether or not they share lists.
HRESULT writeList(IStream* stream, IDoubleArray* list);
HRESULT readList(IStream* stream, ComPtr<IDoubleArray>& list);

}
