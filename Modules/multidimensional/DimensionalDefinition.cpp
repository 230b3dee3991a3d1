/*
 * Stores a selection along one dimension of a variable, saves and restores it, and works out what
 * two such selections have in common. The setters keep lists and property sets by reference rather
 * than copying them. Intersect reads both sides into Selection values, compares their ranges pair
 * by pair and puts the result into a new object, so neither operand changes. The stream methods
 * share one fixed field order, while the XML methods go by field name.
 */
#include "Modules/multidimensional/DimensionalDefinition.h"
#include "Modules/multidimensional/selections.h"
#include "paths/MultidimensionalDefinitions.h"

inline namespace tessarin {

namespace {

constexpr double earliestDate = -657434.0;   // a time below it stands for a recurring period

const RegisterClass<DimensionalDefinition> registration{CLSID_DimensionalDefinition, L"DimensionalDefinition"};

}

// Lists and properties are cloned because setters and getters share those objects with callers,
// and a copy must not change along with its source.
DimensionalDefinition::DimensionalDefinition(const DimensionalDefinition& other)
    : PersistentObject(),
      variable(other.variable),
      dimension(other.dimension),
      minimum(cloneOf(other.minimum)),
      maximum(cloneOf(other.maximum)),
      properties(cloneOf(other.properties)) {}

bool DimensionalDefinition::equals(const DimensionalDefinition& other) const {
    return sameFields(const_cast<DimensionalDefinition*>(this)->state(), const_cast<DimensionalDefinition&>(other).state());
}

HRESULT DimensionalDefinition::save(IStream* stream) const {
    RETURN_IF_FAILED(HxStreamWrite(stream, int16_t(1)));
    RETURN_IF_FAILED(HxStreamWrite(stream, variable));
    RETURN_IF_FAILED(HxStreamWrite(stream, dimension));
    RETURN_IF_FAILED(writeList(stream, minimum.get()));
    RETURN_IF_FAILED(writeList(stream, maximum.get()));
    const auto content = query<IPersistStream>(properties);
    RETURN_IF_FAILED(HxStreamWrite(stream, uint8_t(bool(content))));
    return content ? content->Save(stream, 0) : S_OK;
}
// Reads in the order save writes, straight into the fields, so a failure part way leaves those
// already read in place.
HRESULT DimensionalDefinition::load(IStream* stream) {
    int16_t version = 0;
    uint8_t hasProperties = 0;
    RETURN_IF_FAILED(HxStreamRead(stream, version));
    if (version != 1) return E_FAIL;
    RETURN_IF_FAILED(HxStreamRead(stream, variable));
    RETURN_IF_FAILED(HxStreamRead(stream, dimension));
    RETURN_IF_FAILED(readList(stream, minimum));
    RETURN_IF_FAILED(readList(stream, maximum));
    RETURN_IF_FAILED(HxStreamRead(stream, hasProperties));
    if (hasProperties == 0) return S_OK;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_PropertySet, properties));
    return query<IPersistStream>(properties)->Load(stream);
}

HRESULT DimensionalDefinition::put_VariableName(BSTR name) { return guarded([&] { variable = name ? name : L""; }); }
HRESULT DimensionalDefinition::get_VariableName(BSTR* name) { return answer(variable, name); }
HRESULT DimensionalDefinition::get_DimensionName(BSTR* name) { return answer(dimension, name); }
HRESULT DimensionalDefinition::put_DimensionName(BSTR name) { return guarded([&] { dimension = name ? name : L""; }); }
HRESULT DimensionalDefinition::get_MinimumValues(IDoubleArray** values) { return minimum.copyTo(values); }
// Keeps the caller's list itself, so a later change to that list also changes this selection.
HRESULT DimensionalDefinition::put_MinimumValues(IDoubleArray* values) { minimum = values; return S_OK; }
HRESULT DimensionalDefinition::get_MaximumValues(IDoubleArray** values) { return maximum.copyTo(values); }
HRESULT DimensionalDefinition::put_MaximumValues(IDoubleArray* values) { maximum = values; return S_OK; }
HRESULT DimensionalDefinition::get_Properties(IPropertySet** set) { return properties.copyTo(set); }
HRESULT DimensionalDefinition::put_Properties(IPropertySet* set) { properties = set; return S_OK; }

HRESULT DimensionalDefinition::Intersect(IDimensionalDefinition* other, IDimensionalDefinition** intersection) {
    RETURN_IF_FAILED(answer(nullptr, intersection));
    if (!other) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        Selection a, b;
        RETURN_IF_FAILED(readSelection(this, a));
        RETURN_IF_FAILED(readSelection(other, b));
        const bool hasAllDimensions = b.dimension.IsEmpty();  // a variable with all of its dimensions
        // The test is one-sided: the other selection may leave out its dimension, but a named one
        // has to match, and the result takes its dimension from this object.
        if (!(hasAllDimensions || a.hasDimension(b.dimension)) || !a.hasVariable(b.variable)) return RASTER_E_DIMENSIONS;

        std::vector<Range> commonRanges;
        // without values the whole dimension is meant
        if (a.ranges.empty() || b.ranges.empty()) commonRanges = a.ranges.empty() ? b.ranges : a.ranges;
        else for (const Range& first : a.ranges)
            for (const Range& second : b.ranges) {
                if (!InDimensionRange(dimension, first.lower, first.upper, second.lower, second.upper, true)) continue;
                // A date and a recurring period that contains it have the date in common.
                const bool firstRecurs = a.hasDimension(L"StdTime") && first.lower < earliestDate,
                           secondRecurs = a.hasDimension(L"StdTime") && second.lower < earliestDate;
                // Ranges 1 to 5 and 3 to 8 give 3 to 5. With a recurring period this fails:
                // -700000 and the date 45000 would give a lower bound of 45000 and an upper one of
                // -700000, so the other range is taken as it stands.
                Range overlap{std::max(first.lower, second.lower), std::min(first.upper, second.upper)};
                if (firstRecurs || secondRecurs) overlap = firstRecurs ? second : first;
                // Ranges 0 to 10 and 10 to 20 share just the value 10. That is dropped if either
                // side is a slice and kept otherwise. A range without width, such as 10 to 10,
                // doesn't count as touching, so a single value on a border is still found.
                const bool haveWidth = first.upper > first.lower && second.upper > second.lower,
                           areTouching = haveWidth && isSameRange(dimension, overlap, {overlap.lower, overlap.lower});
                if (areTouching && (a.isSlice || b.isSlice)) continue;  // they are neighbours
                if (overlap.upper < overlap.lower) overlap.upper = overlap.lower;   // they touched within the tolerance
                // 0 to 10 and 0 to 20 both meet 5 to 8 in 5 to 8, which goes into the result once.
                if (std::find(commonRanges.begin(), commonRanges.end(), overlap) == commonRanges.end()) commonRanges.push_back(overlap);
            }
        // Having no ranges is a valid result if neither side had values, and the new lists then
        // stay null. Otherwise nothing is shared.
        if (commonRanges.empty() && !(a.ranges.empty() && b.ranges.empty())) return E_FAIL;

        const auto result = makeObject<DimensionalDefinition>();
        result->variable = meansAll(a.variable) ? b.variable : a.variable;
        result->dimension = dimension;
        if (!commonRanges.empty()) RETURN_IF_FAILED(makeLists(commonRanges, result->minimum, result->maximum));
        ComPtr<IPropertySet> otherProperties;
        RETURN_IF_FAILED(other->get_Properties(&otherProperties));
        // This object's properties win, with the other's as a fallback for null. If only the other
        // side is a slice, its properties are taken instead. Cloning keeps the result independent
        // of both operands.
        result->properties = cloneOf(b.isSlice && !a.isSlice ? otherProperties : properties ? properties : otherProperties);
        *intersection = ComPtr<IDimensionalDefinition>(result).detach();
        return S_OK;
    });
}

HRESULT DimensionalDefinition::Serialize(IXMLSerializeData* data) {
    if (!data) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        RETURN_IF_FAILED(writeField(data, L"VariableName", variable));
        RETURN_IF_FAILED(writeField(data, L"DimensionName", dimension));
        RETURN_IF_FAILED(writeField(data, L"MinimumValues", minimum));
        RETURN_IF_FAILED(writeField(data, L"MaximumValues", maximum));
        return writeField(data, L"Properties", properties);
    });
}
HRESULT DimensionalDefinition::Deserialize(IXMLSerializeData* data) {
    if (!data) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        // Filled aside and moved in at the end, so a failed read leaves this object as it was.
        DimensionalDefinition newDefinition;
        RETURN_IF_FAILED(readField(data, L"VariableName", newDefinition.variable));
        RETURN_IF_FAILED(readField(data, L"DimensionName", newDefinition.dimension));
        RETURN_IF_FAILED(readField(data, L"MinimumValues", newDefinition.minimum));
        RETURN_IF_FAILED(readField(data, L"MaximumValues", newDefinition.maximum));
        RETURN_IF_FAILED(readField(data, L"Properties", newDefinition.properties));
        *this = std::move(newDefinition);
        return S_OK;
    });
}

}
