/*
 * Builds and edits selections of slices, held as lists of items that each name a variable and a
 * dimension and carry lists of minimum and maximum values. Most operations walk the items with one
 * shared visitor and collect results in new definitions, while updating changes the given
 * definition in place. Outputs are handed over at the end, once the new definitions are filled.
 * Separate functions parse a dimension value and test a slice against a range, with special rules
 * for recurring times. The last functions make text for the debugger.
 */
#include "paths/MultidimensionalDefinitions.h"
#include <cfloat>
#include <cmath>
#include "frame/Conversions.h"
#include "functions/Values.h"
#include "util/ArrayConversions.h"
#include "util/RasterDB.h"
#include "util/TimeValues.h"

inline namespace tessarin {

namespace {


bool isTime(const wchar_t* dimension) { return dimension && CompareNoCase(dimension, RasterDB::c_name_StdTime) == 0; }

ComPtr<IMultidimensionalDefinition> newDefinition() { return createObject<IMultidimensionalDefinition>(CLSID_MultidimensionalDefinition); }

ComPtr<IDoubleArray> listOf(double value) {
    ComPtr<IDoubleArray> list;
    DoubleToArray(&value, 1, &list);
    return list;
}

// The lower and upper values get separate lists, so a later change to one leaves the other alone.
// Null if the object cannot be created.
ComPtr<IDimensionalDefinition> rangeOf(const wchar_t* variable, const wchar_t* dimension, double lower, double upper) {
    auto range = createObject<IDimensionalDefinition>(CLSID_DimensionalDefinition);
    if (!range) return nullptr;
    range->put_VariableName(BString(variable));
    range->put_DimensionName(BString(dimension));
    range->put_MinimumValues(listOf(lower).get());
    range->put_MaximumValues(listOf(upper).get());
    return range;
}

// The count is read once, before the first visit, so items that a visitor adds to the same
// definition are not visited. Items that cannot be read are skipped.
template <class Visit> void eachItem(IMultidimensionalDefinition* definition, Visit&& visit) {  // until the visitor returns true
    int32_t count = 0;
    definition->get_Count(&count);
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IDimensionalDefinition> item;
        if (SUCCEEDED(definition->get_Item(i, &item)) && item && visit(item.get())) return;
    }
}

// Tries a typed clone first, then a general clone that is queried for the interface. The result
// can be null, so callers need a fallback.
ComPtr<IDimensionalDefinition> copyOf(IDimensionalDefinition* item) {
    ComPtr<IDimensionalDefinition> copy;
    ComPtr<IUnknown> clone;
    if (SUCCEEDED(CloneAs(item, &copy)) && copy) return copy;
    CloneObject(item, &clone);
    return query<IDimensionalDefinition>(clone);
}

// Without a list of upper values the slice is a single value, upper equal to lower. False means
// that the dimension has no values, and the caller then leaves it out.
bool firstSlice(IMultidimensionalInfo* info, BSTR dimension, double& lower, double& upper) {
    ComPtr<IDoubleArray> values, uppers;
    int32_t count = 0;
    info->GetDimensionValues(dimension, L""_bstr, &values, &uppers);
    if (!values || FAILED(values->get_Count(&count)) || count == 0) return false;
    const auto read = [&](int32_t index) {
        values->get_Element(index, &lower);
        upper = lower;
        if (uppers) uppers->get_Element(index, &upper);
    };
    read(0);
    // With the values -100, -50 and 0, the first read gives -100, which is negative, so the last
    // value, 0, is taken. With 5, 10 and 20 the first read stands.
    if (lower < 0) read(count - 1);  // negative depths begin with the deepest: the last is nearest to the surface
    return true;
}

// The accessors are passed as member pointers, so the same code serves minimum and maximum. An
// existing list is emptied and refilled in place, which anyone else holding that list will see.
void setValue(IDimensionalDefinition* item, double value, HRESULT (IDimensionalDefinition::*get)(IDoubleArray**),
              HRESULT (IDimensionalDefinition::*set)(IDoubleArray*)) {
    ComPtr<IDoubleArray> list;
    (item->*get)(&list);
    if (!list) list = createObject<IDoubleArray>(CLSID_DoubleArray);
    if (!list) return;
    list->RemoveAll();
    list->Add(value);
    (item->*set)(list.get());
}
}

HRESULT StringToDimensionValue(const wchar_t* dimension, const wchar_t* text, double& value) {
    // Text that is no valid time is still read as a number, so a time can also be given in its
    // numeric form.
    if (!isTime(dimension) || FAILED(StringToTime(text, &value))) value = ToDouble(String(text));
    return S_OK;
}

bool InDimensionRange(const wchar_t* dimension, double lower, double upper, double rangeLower, double rangeUpper, bool overlap) {
    // Scales with the size of the bounds, to absorb rounding: for a range from 100 to 200 it is
    // 300 times DBL_EPSILON, about 6.7e-14.
    double tolerance = std::abs(rangeLower + rangeUpper) * DBL_EPSILON;
    if (isTime(dimension)) {
        const bool isRecurring = RECURRING(lower), isRangeRecurring = RECURRING(rangeLower);
        // Two recurring times are compared for equality of both bounds; neither containment nor
        // tolerance applies.
        if (isRecurring && isRangeRecurring) return lower == rangeLower && upper == rangeUpper;
        if (isRangeRecurring) {
            if (RECURRING(lower, upper)) return lower <= rangeUpper && rangeUpper <= upper;  // days of any year
            // A slice that does not recur is represented by its midpoint, which is tested against
            // the recurring unit taken from the lower bound and the number in the upper bound.
            return InTimeRange(norvTimeUnits(DecodeRecurringTime(rangeLower)), (lower + upper) / 2, saturated<int32_t>(rangeUpper));
        }
        // The mirror case: here the slice recurs and the range supplies the midpoint.
        if (isRecurring) {
            if (RECURRING(rangeLower, rangeUpper)) return rangeLower <= upper && upper <= rangeUpper;
            return InTimeRange(norvTimeUnits(DecodeRecurringTime(lower)), (rangeLower + rangeUpper) / 2, saturated<int32_t>(upper));
        }
        tolerance = 1e-08;
    }
    // Containment is asked for only if both have an extent. For the range 1 to 5, the slice 2 to 4
    // passes and 4 to 7 fails, though 4 to 7 passes with overlap. The first two comparisons have
    // no tolerance, which keeps out a tiny slice lying wholly just beyond an edge.
    if (upper > lower && rangeUpper > rangeLower && !overlap)
        return lower <= rangeUpper && upper >= rangeLower && upper <= rangeUpper + tolerance && lower >= rangeLower - tolerance;
    return lower <= rangeUpper + tolerance && upper >= rangeLower - tolerance;
}

namespace RasterUtil {

HRESULT ConstructDefaultDefinition(IMultidimensionalInfo* info, IMultidimensionalDefinition** result) {
    if (!result) return E_INVALIDARG;
    *result = nullptr;
    const auto definition = newDefinition();
    if (!definition) return E_FAIL;
    ComPtr<IStringArray> names;
    int32_t count = 0;
    if (info && SUCCEEDED(info->GetDimensionNames(L""_bstr, &names)) && names) names->get_Count(&count);
    for (int32_t i = 0; i < count; ++i) {
        BString name;
        double lower = 0, upper = 0;
        if (SUCCEEDED(names->get_Element(i, &name)) && firstSlice(info, name, lower, upper))
            definition->Add(rangeOf(L"*", name, lower, upper).get());
    }
    // Counted again from the definition, because dimensions without values were skipped. The
    // result is handed over even when it is empty and S_FALSE is returned.
    definition->get_Count(&count);
    definition.copyTo(result);
    return count > 0 ? S_OK : S_FALSE;
}

HRESULT SplitByDimensionDefinition(IMultidimensionalDefinition* definition, const wchar_t* dimension,
                                   IMultidimensionalDefinition** selected, IMultidimensionalDefinition** remaining) {
    if (!definition || !dimension || !*dimension) return E_INVALIDARG;
    if (!selected || !remaining) return E_POINTER;
    const auto selection = newDefinition(), rest = newDefinition();
    if (!selection || !rest) return E_FAIL;
    // An item for variable "T" and dimension "Z" is divided: the rest receives an item with only
    // "T", the selection one with only "Z". Items without a dimension name go to the rest.
    eachItem(definition, [&](IDimensionalDefinition* item) {
        BString name, variable;
        item->get_DimensionName(&name);
        item->get_VariableName(&variable);
        if (name.IsEmpty() || CompareNoCase(name, dimension) != 0) rest->Add(item);
        else if (variable.IsEmpty() || variable == L"*"_bstr) selection->Add(item);
        else {  // the selection of the variable belongs to the rest
            if (const auto onlyVariable = createObject<IDimensionalDefinition>(CLSID_DimensionalDefinition)) {
                onlyVariable->put_VariableName(variable);
                rest->Add(onlyVariable.get());
            }
            // The variable is cleared on a copy, because the item still belongs to the input
            // definition. If no copy can be made, the item itself is selected with its variable.
            const auto copy = copyOf(item);
            if (copy) copy->put_VariableName(L""_bstr);
            selection->Add(copy ? copy.get() : item);
        }
        return false;
    });
    selection.copyTo(selected);
    return rest.copyTo(remaining);
}

HRESULT UpdateDefinition(IMultidimensionalDefinition* definition, const wchar_t* dimension, const wchar_t* variable, double lower,
                         double upper) {
    if (!definition || !dimension || !*dimension) return E_INVALIDARG;
    bool found = false;
    eachItem(definition, [&](IDimensionalDefinition* item) {
        BString name;
        item->get_DimensionName(&name);
        if (CompareNoCase(name, dimension) != 0) return false;
        ComPtr<IDoubleArray> values, uppers;
        item->get_MinimumValues(&values);
        item->get_MaximumValues(&uppers);
        // Without this, setValue would refill the same list twice: for 5 to 10 both bounds would
        // end as 10. Once detached, the maximum gets a list of its own.
        if (values.get() == uppers.get()) item->put_MaximumValues(nullptr);  // one list served as both
        setValue(item, lower, &IDimensionalDefinition::get_MinimumValues, &IDimensionalDefinition::put_MinimumValues);
        setValue(item, upper, &IDimensionalDefinition::get_MaximumValues, &IDimensionalDefinition::put_MaximumValues);
        ComPtr<IPropertySet> sharedProperties, properties;
        item->get_Properties(&sharedProperties);
        // Changed on a clone, so that other holders of the same property set keep their "IsSlice"
        // entry.
        CloneAs(sharedProperties.get(), &properties);
        if (properties) {
            properties->RemoveProperty(L"IsSlice"_bstr);
            item->put_Properties(properties.get());
        }
        // Ends the walk at the first item with this dimension, whatever its variable; the variable
        // passed in matters only when an item is added.
        return found = true;
    });
    if (!found) definition->Add(rangeOf(variable, dimension, lower, upper).get());
    if (const auto slice = query<IMultidimensionalSlice>(definition)) slice->put_SliceIndex(-1);  // it is no longer the same slice
    return S_OK;
}

HRESULT IntersectDefinition(IMultidimensionalDefinition* first, IMultidimensionalDefinition* second, IMultidimensionalDefinition** result) {
    if (!result) return E_POINTER;
    // A missing selection sets no limit, so the other one becomes the result.
    if (!first || !second) return ComPtr<IMultidimensionalDefinition>(first ? first : second).copyTo(result);
    const auto commonItems = newDefinition();
    if (!commonItems) return E_FAIL;
    eachItem(first, [&](IDimensionalDefinition* a) {
        const auto range = query<IDimensionalIntersection>(a);
        eachItem(second, [&](IDimensionalDefinition* b) {
            ComPtr<IDimensionalDefinition> intersection;
            const HRESULT status = range ? range->Intersect(b, &intersection) : E_FAIL;
            // With this status the first selection's item is kept whole; after other failures the
            // pair adds nothing. Items enter the result only through a pair, so an empty second
            // selection leaves it empty.
            if (status == RASTER_E_DIMENSIONS) commonItems->Add(a);
            else if (SUCCEEDED(status) && intersection) commonItems->Add(intersection.get());
            return false;
        });
        return false;
    });
    return commonItems.copyTo(result);
}

HRESULT GetDefinitionVariable(IMultidimensionalDefinition* definition, BSTR* variable) {
    if (!definition) return E_INVALIDARG;
    int32_t count = 0;
    ComPtr<IDimensionalDefinition> item;
    if (FAILED(definition->get_Count(&count)) || count == 0) return S_FALSE;
    RETURN_IF_FAILED(definition->get_Item(0, &item));
    return item->get_VariableName(variable);
}

// Items are compared by position, so the same items in another order count as different. So do
// items that cannot be cloned, because the comparison needs IClone.
HRESULT CompareMdimDefns(IMultidimensionalDefinition* first, IMultidimensionalDefinition* second) {
    if (first == second) return S_OK;
    int32_t count = 0, otherCount = 0;
    if (!first || !second || FAILED(first->get_Count(&count)) || FAILED(second->get_Count(&otherCount)) || count != otherCount)
        return S_FALSE;
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IDimensionalDefinition> a, b;
        VARIANT_BOOL equal = VARIANT_FALSE;
        first->get_Item(i, &a);
        second->get_Item(i, &b);
        const auto cloneA = query<IClone>(a), cloneB = query<IClone>(b);
        if (!cloneA || !cloneB || FAILED(cloneA->IsEqual(cloneB.get(), &equal)) || !equal) return S_FALSE;
    }
    return S_OK;
}

// Set a breakpoint after the string has been created.
void MDDef2Str(IMultidimensionalDefinition* definition) {
    ComPtr<IJSONObject> json;
    BString text;
    const auto converter = definition ? createObject<IRasterJSONConverter>(CLSID_RasterJSONConverter) : nullptr;
    if (converter && SUCCEEDED(converter->ToJSON(definition, &json)) && json) json->ToText(2, &text);
}

// The information writes itself into the JSON object, whereas MDDef2Str needs a converter.
void MDInfo2Str(IMultidimensionalInfo* info) {
    const auto json = createObject<IJSONObjectEx>(CLSID_JSONObject);
    BString text;
    if (const auto writer = query<IJSONObjectSerialize>(info);
        writer && json && SUCCEEDED(writer->SerializeJSONObject(nullptr, json.get())))
        json->ToText(2, &text);
}

void Slices2Str(IArray* slices) {
    int32_t count = 0;
    if (slices) slices->get_Count(&count);
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IUnknown> slice;
        slices->get_Element(i, &slice);
        // An element that is no definition arrives as null, which MDDef2Str ignores.
        MDDef2Str(query<IMultidimensionalDefinition>(slice).get());
    }
}

}

}
