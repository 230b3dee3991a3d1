// Slices of multidimensional infos, and infos derived from others.
#include <chrono>
#include <cmath>
#include "Modules/multidimensional/MultidimensionalInfo.h"
#include "paths/MultidimensionalDefinitions.h"
#include "util/TimeValues.h"

inline namespace tessarin {

namespace {

constexpr int64_t maxValues = 10000000;   // a list longer than that comes from a wrong step

// The same time of day a number of months later; in a shorter month its last day.
double addMonths(double date, int64_t months) {
    using namespace std::chrono;
    // In these dates the sign belongs to the day count alone, while the time of day counts
    // forward: -1.25 is 6 o'clock on 29 December 1899. So the time is split off as an absolute
    // value here, and joined again below with the sign of the new day.
    const double day = std::trunc(date), time = std::fabs(date - day);
    constexpr sys_days start{year(1899) / December / 30};
    const year_month_day from = start + days(int64_t(day));
    const year_month target = year_month(from.year(), from.month()) + std::chrono::months(months);
    // Adding one month to 31 January 2021 gives 31 February, which is not ok(), so 28 February is
    // taken.
    const year_month_day sameDay = target / from.day(), lastDay = sys_days(target / std::chrono::last);
    const double result = double((sys_days(sameDay.ok() ? sameDay : lastDay) - start).count());
    return result < 0 ? result - time : result + time;
}

// Returns 0 for units that are no whole number of months; the caller then uses a fixed number of
// days.
int32_t monthsOf(norvTimeUnits units) {
    switch (units) {
        case norvTimeUnitsMonths: return 1;
        case norvTimeUnitsQuarters: return 3;
        case norvTimeUnitsYears: return 12;
        case norvTimeUnitsDecades: return 120;
        case norvTimeUnitsCenturies: return 1200;
        default: return 0;
    }
}

}

int64_t MultidimensionalInfo::sliceCount(const Variable& variable) const {
    // Starting from 1 makes a variable without dimensions count as one slice. A dimension without
    // values turns the product into 0.
    int64_t slices = 1;
    for (const auto& dimension : variable.dimensions) {
        int32_t count = 0;
        if (dimension.value.minimum) dimension.value.minimum->get_Count(&count);
        // The limit applies after each factor, so the product of at most 2^31 and an int32_t count
        // cannot overflow. Eight dimensions of 250 values would otherwise give about 1.5e19,
        // beyond int64_t. The limit is one above INT32_MAX so that addSlices can tell it from a
        // count that fits.
        slices = std::min(slices * count, int64_t(INT32_MAX) + 1);  // more cannot be listed
    }
    return slices;
}

HRESULT MultidimensionalInfo::addSlices(const Variables::Entry& variable, int64_t firstIndex, IArray* slices) const {
    const auto& dimensions = variable.value.dimensions;
    std::vector<std::vector<Range>> ranges(dimensions.size());
    for (size_t i = 0; i < dimensions.size(); ++i) RETURN_IF_FAILED(dimensions[i].value.ranges(ranges[i]));
    const int64_t count = sliceCount(variable.value);
    // Checked before the first slice is created, since every index has to fit the int32_t of
    // put_SliceIndex.
    if (firstIndex + count > INT32_MAX) return E_OUTOFMEMORY;

    const auto addItem = [&](IMultidimensionalDefinition* slice, const wchar_t* dimension, const Range* range) -> HRESULT {
        ComPtr<IDimensionalDefinition> item;
        ComPtr<IPropertySet> properties;
        ComPtr<IDoubleArray> minimum, maximum;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_DimensionalDefinition, item));
        RETURN_IF_FAILED(HxCreateInstance(CLSID_PropertySet, properties));
        RETURN_IF_FAILED(properties->SetProperty(L"IsSlice"_bstr, Variant(true)));
        // Without a range both lists stay null, and the item carries only names.
        if (range) RETURN_IF_FAILED(makeLists({*range}, minimum, maximum));
        RETURN_IF_FAILED(item->put_VariableName(variable.name));
        RETURN_IF_FAILED(item->put_DimensionName(const_cast<BSTR>(dimension)));
        RETURN_IF_FAILED(item->put_MinimumValues(minimum.get()));
        RETURN_IF_FAILED(item->put_MaximumValues(maximum.get()));
        RETURN_IF_FAILED(item->put_Properties(properties.get()));
        return slice->Add(item.get());
    };
    for (int64_t index = 0; index < count; ++index) {
        ComPtr<IMultidimensionalDefinition> slice;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_MultidimensionalDefinition, slice));
        RETURN_IF_FAILED(query<IMultidimensionalSlice>(slice)->put_SliceIndex(int32_t(firstIndex + index)));
        // Splits the index like a number with mixed digits. With 3 times and 2 depths, count is 6.
        // For index 3 the block becomes 2, so 3 / 2 picks time 1 and leaves 1; then the block
        // becomes 1 and picks depth 1. If a dimension has no values, count is 0 and the loop never
        // gets to divide by its size.
        int64_t block = count, rest = index;   // the last dimension varies fastest
        for (size_t i = 0; i < dimensions.size(); ++i) {
            block /= int64_t(ranges[i].size());
            RETURN_IF_FAILED(addItem(slice.get(), dimensions[i].name, &ranges[i][rest / block]));
            rest %= block;
        }
        // The variable name is stored in the items, so a slice without dimensions needs one as
        // well to tell whose it is.
        if (dimensions.size() == 0) RETURN_IF_FAILED(addItem(slice.get(), L"", nullptr));
        RETURN_IF_FAILED(slices->Add(slice.get()));
    }
    return S_OK;
}

HRESULT MultidimensionalInfo::GetVariableSlices(BSTR variable, int32_t, IArray** slices) {
    RETURN_IF_FAILED(answer(nullptr, slices));
    // A null name, as GetAllSlices passes it, means all variables. An unknown name is an error and
    // not an empty list.
    const auto* match = meansAll(variable) ? nullptr : find(variable);
    if (!match && !meansAll(variable)) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        ComPtr<IArray> list;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_ObjectArray, list));
        int64_t index = 0;   // numbered through all variables, whichever are listed
        for (const auto& item : variables) {
            if (!match || match == &item) RETURN_IF_FAILED(addSlices(item, index, list.get()));
            // Also advances past variables that are not listed. If the first variable has 6
            // slices, the only slice of the second gets index 6 even when it is asked for alone.
            index += sliceCount(item.value);
        }
        *slices = list.detach();
        return S_OK;
    });
}
HRESULT MultidimensionalInfo::GetAllSlices(IArray** slices) { return GetVariableSlices(nullptr, 0, slices); }

HRESULT MultidimensionalInfo::get_RasterCount(int32_t* count) {
    if (!count) return E_POINTER;
    int64_t slices = 0;
    // Stops at INT32_MAX and still succeeds, whereas listing that many slices or more can fail
    // with E_OUTOFMEMORY.
    for (const auto& variable : variables) slices = std::min<int64_t>(slices + sliceCount(variable.value), INT32_MAX);
    *count = int32_t(slices);
    return S_OK;
}

HRESULT MultidimensionalInfo::Narrow(IMultidimensionalDefinition* definition, IMultidimensionalInfo** narrowed) {
    RETURN_IF_FAILED(answer(nullptr, narrowed));
    return guarded([&]() -> HRESULT {
        std::vector<Selection> selections;
        RETURN_IF_FAILED(readSelections(definition, selections));
        const auto result = makeObject<MultidimensionalInfo>(*this);
        // As soon as one selection names a variable, the variables that no selection names are
        // dropped, even if another selection applies to all of them.
        const bool namesVariables = std::any_of(selections.begin(), selections.end(),
                                                [](const Selection& selection) { return !meansAll(selection.variable); });
        const bool isMisnamed = areMisnamed(selections, [&](const Selection& item) { return findDimension(item.dimension, nullptr); });
        Variables newVariables;
        for (auto& variable : result->variables) {
            // Compares addresses within the copy, so the lookup has to go through result and not
            // through this object. With both "T" and "t" present, selecting "t" finds its own
            // entry and drops "T".
            if (namesVariables && std::none_of(selections.begin(), selections.end(), [&](const Selection& selection) {
                    return !meansAll(selection.variable) && result->find(selection.variable) == &variable;
                }))
                continue;
            bool hasValues = true, hasFreeDimension = false;
            for (auto& dimension : variable.value.dimensions) {
                std::vector<const Selection*> matches;   // several for one dimension select the union of their values
                for (const Selection& selection : selections)
                    if (selection.hasVariable(variable.name) && selection.hasDimension(dimension.name) && !selection.ranges.empty())
                        matches.push_back(&selection);
                // A dimension that no selection gives values for keeps all of its values.
                if (matches.empty()) {
                    hasFreeDimension = true;
                    continue;
                }
                std::vector<Range> ranges, selectedRanges;
                RETURN_IF_FAILED(dimension.value.ranges(ranges));
                for (const Range& range : ranges)
                    if (std::any_of(matches.begin(), matches.end(), [&](const Selection* item) { return item->score(range) > 0; }))
                        selectedRanges.push_back(range);
                const bool hadRanges = bool(dimension.value.maximum);
                RETURN_IF_FAILED(makeLists(selectedRanges, dimension.value.minimum, dimension.value.maximum));
                // makeLists can leave the maximum null, which stands for single values. A
                // dimension that had ranges before keeps a maximum list, with its own copy of the
                // minima.
                if (hadRanges && !dimension.value.maximum) dimension.value.maximum = cloneOf(dimension.value.minimum);
                // One dimension without remaining values is enough to drop the variable. A
                // variable without dimensions never gets here and keeps hasValues true.
                hasValues &= !selectedRanges.empty();
            }
            // This ends the whole loop, so later variables are not kept either, while those
            // already in newVariables stay. An example is selecting "time" when the first variable
            // has a free "StdTime": nothing is left of it or of those after it.
            if (hasValues && hasFreeDimension && isMisnamed) break;
            // Only the value is moved out. The entry and its name stay in the old table, which the
            // loop and find still need.
            if (hasValues) newVariables.set(variable.name, std::move(variable.value));
        }
        result->variables = std::move(newVariables);
        *narrowed = ComPtr<IMultidimensionalInfo>(result).detach();
        return S_OK;
    });
}

// Keeps the values that both variables have in their shared dimensions, or with `unite` all values, and adds the other dimensions. S_FALSE:
// a shared dimension has no values left, or no dimension is shared.
HRESULT MultidimensionalInfo::mergeVariable(Variable& variable, IMultidimensionalInfo* other, const wchar_t* otherName, bool unite) {
    const BSTR name = const_cast<BSTR>(otherName);
    ComPtr<IStringArray> names;
    int32_t count = 0;
    bool isShared = false, hasValues = true;
    RETURN_IF_FAILED(other->GetDimensionNames(name, &names));
    RETURN_IF_FAILED(names->get_Count(&count));
    for (int32_t i = 0; i < count; ++i) {
        BString dimension;
        ComPtr<IDoubleArray> minimum, maximum;
        RETURN_IF_FAILED(names->get_Element(i, &dimension));
        RETURN_IF_FAILED(other->GetDimensionValues(dimension, name, &minimum, &maximum));
        Dimension* match = variable.dimensions.find(dimension);
        if (!match) {
            // The lists and properties are cloned so that the two infos do not share objects that
            // either could change later.
            Dimension newDimension{nullptr, cloneOf(minimum), cloneOf(maximum)};
            RETURN_IF_FAILED(other->GetDimensionInfo(dimension, name, &newDimension.properties));
            newDimension.properties = cloneOf(newDimension.properties);
            variable.dimensions.set(dimension, std::move(newDimension));
            continue;
        }
        isShared = true;
        std::vector<Range> ours, theirs, merged;
        RETURN_IF_FAILED(match->ranges(ours));
        RETURN_IF_FAILED(readRanges(minimum.get(), maximum.get(), theirs));
        const auto isIn = [&](const std::vector<Range>& list, const Range& range) {
            return std::any_of(list.begin(), list.end(), [&](const Range& item) { return isSameRange(dimension, item, range); });
        };
        const auto rises = [](const Range& a, const Range& b) { return a.lower < b.lower || (a.lower == b.lower && a.upper < b.upper); };
        const auto falls = [&](const Range& a, const Range& b) { return rises(b, a); };
        // The intersection keeps our values in our order.
        for (const Range& range : ours) if (unite || isIn(theirs, range)) merged.push_back(range);
        if (unite) {
            for (const Range& range : theirs) if (!isIn(ours, range)) merged.push_back(range);
            // A union is sorted only if our values were in order before, and then in the same
            // direction. 40000 40031 40059 with 40031 40090 becomes 40000 40031 40059 40090.
            // Values in no order stay as they are, with the new ones behind them. A single value
            // counts as rising, because that is tested first.
            if (std::is_sorted(ours.begin(), ours.end(), rises)) std::sort(merged.begin(), merged.end(), rises);
            else if (std::is_sorted(ours.begin(), ours.end(), falls)) std::sort(merged.begin(), merged.end(), falls);
        }
        // Later dimensions are still merged after one has become empty; the result is decided at
        // the end.
        hasValues &= !merged.empty();
        RETURN_IF_FAILED(makeLists(merged, match->minimum, match->maximum));
    }
    return isShared && hasValues ? S_OK : S_FALSE;
}

HRESULT MultidimensionalInfo::MergeInfo(IMultidimensionalInfo* other, int16_t matchVariable, int16_t unionDimension) {
    if (!other) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        const auto mergedInfo = makeObject<MultidimensionalInfo>(*this);   // a failure leaves this one unchanged
        ComPtr<IStringArray> names;
        int32_t count = 0;
        RETURN_IF_FAILED(other->GetVariableNames(&names));
        RETURN_IF_FAILED(names->get_Count(&count));
        Variables newVariables;
        for (auto& variable : mergedInfo->variables) {
            BString firstName, match;
            // Takes the first name that is equal without regard to case, and also remembers the
            // first name of all as a substitute.
            for (int32_t i = 0; i < count && match.IsNull(); ++i) {
                BString name;
                RETURN_IF_FAILED(names->get_Element(i, &name));
                if (i == 0) firstName = name;
                if (CompareNoCase(name, variable.name) == 0) match = name;
            }
            if (match.IsNull() && matchVariable) continue;
            if (match.IsNull()) match = firstName;
            // The other info has no variables at all, so none of ours is kept.
            if (match.IsNull()) continue;
            const HRESULT result = mergeVariable(variable.value, other, match, unionDimension != 0);
            if (result < 0) return result;
            // A variable whose merge gave S_FALSE is left out without an error, so the result may
            // be empty.
            if (result == S_OK) newVariables.set(variable.name, std::move(variable.value));
        }
        // Only the variables are replaced; the global properties and the layout stay.
        variables = std::move(newVariables);
        return S_OK;
    });
}

HRESULT MultidimensionalInfo::ParseDimensionValue(BSTR dimension, BSTR, BSTR text, double* value) {
    if (!value) return E_POINTER;
    // A text without any digit is refused before conversion.
    if (!text || !std::wcspbrk(text, L"0123456789")) return E_INVALIDARG;
    return guarded([&] { return StringToDimensionValue(dimension, text, *value); });
}

HRESULT MultidimensionalInfo::GenerateDimensionValues(BSTR dimension, double start, double end, double length, double step,
                                                      norvTimeUnits units, int16_t, IDoubleArray** minimum, IDoubleArray** maximum) {
    if (!minimum || !maximum) return E_POINTER;
    *minimum = *maximum = nullptr;
    // Written as !(step > 0) so that NaN is refused too. The end may be NaN, which has a meaning
    // below, but not infinite.
    if (!(step > 0) || !std::isfinite(start) || !std::isfinite(step) || std::isinf(end) || !std::isfinite(length)) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        // A length of -1 means no length, so each maximum equals its minimum.
        const double width = length == -1.0 ? 0 : length;
        if (std::isnan(end)) {   // up to the last value that the dimension has
            end = start;
            ComPtr<IDoubleArray> lower, upper;
            std::vector<Range> ranges;
            RETURN_IF_FAILED(GetDimensionValues(dimension, nullptr, &lower, &upper));
            RETURN_IF_FAILED(readRanges(lower.get(), upper.get(), ranges));
            // Begins at the start, so a dimension without later values yields the start alone.
            for (const Range& range : ranges) end = std::max({end, range.lower, range.upper});
        }
        const int32_t months = monthsOf(units);
        double days = step;
        // For unknown units the step is used as it is.
        if (months == 0 && units != norvTimeUnitsUnknown) RETURN_IF_FAILED(ConvertTimeInterval(units, step, days));
        if (months > 0 && !(start > -657435 && start < 2958466 && end < 2958466)) return E_INVALIDARG;
        // Estimates the number of values before any is made. A month has at least 28 days, so the
        // quotient for months is not too low for whole steps. From 0 to 1 in steps of 1e-12 would
        // be 1e12 values and is refused.
        if (!(days > 0) || (end - start) / (months > 0 ? std::max(1.0, step * months) * 28 : days) > double(maxValues))
            return E_INVALIDARG;

        // Each value is computed from the start, so that small errors do not add up.
        std::vector<double> lower, upper;
        for (int64_t i = 0; i < maxValues; ++i) {
            // For months this also keeps the day: from 31 January, two months lead to 31 March,
            // while going on from 28 February would give 28 March.
            const double value = months > 0 ? addMonths(start, std::llround(double(i) * step * months)) : start + double(i) * days;
            // The tolerance keeps a last value that rounding has pushed past the end: 3 * 0.1 is
            // slightly more than 0.3, but still counts with an end of 0.3.
            if (value > end + (months > 0 ? 1e-8 : days * 1e-9)) break;
            lower.push_back(value);
            upper.push_back(value + width);
        }
        // Both lists are finished before either is handed out, so after a failure the caller has
        // two null pointers.
        ComPtr<IDoubleArray> minimumList, maximumList;
        RETURN_IF_FAILED(makeList(lower, minimumList));
        RETURN_IF_FAILED(makeList(upper, maximumList));
        *minimum = minimumList.detach();
        *maximum = maximumList.detach();
        return S_OK;
    });
}
}
