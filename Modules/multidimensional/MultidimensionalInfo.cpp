/*
 * Keeps a catalogue of variables, with a description for each and properties and value lists for
 * its dimensions, and converts it to and from streams and JSON. The dimension methods go through
 * eachVariable, which applies a step to one named variable or, if the name means all, to the whole
 * table. Methods that set values create a missing dimension on demand. The lists need ascending
 * lower bounds, since AddDimensionValue finds its place by binary search. A null maximum list
 * means that upper bounds equal lower ones.
 */
#include "Modules/multidimensional/MultidimensionalInfo.h"
#include <cmath>

inline namespace tessarin {

namespace {

HRESULT newSet(ComPtr<IPropertySet>& set) { return HxCreateInstance(CLSID_PropertySet, set); }

const RegisterClass<MultidimensionalInfo> registration{CLSID_MultidimensionalInfo, L"MultidimensionalInfo"};

}

MultidimensionalInfo::MultidimensionalInfo(const MultidimensionalInfo& other)
    : PersistentObject(), variables(other.variables), globals(cloneOf(other.globals)), layout(other.layout), isChanged(other.isChanged) {
    // Copying the table copies the pointers in it, so they are replaced by clones.
    // AddDimensionValue changes lists in place, and with shared lists a value added to the copy
    // would turn up in the source too.
    for (auto& variable : variables) {
        variable.value.description = cloneOf(variable.value.description);
        for (auto& dimension : variable.value.dimensions)
            dimension.value = {cloneOf(dimension.value.properties), cloneOf(dimension.value.minimum), cloneOf(dimension.value.maximum)};
    }
}

// Variables and dimensions are compared position by position, so the same entries in another order
// count as different. The changed flag is left out.
bool MultidimensionalInfo::equals(const MultidimensionalInfo& other) const {
    if (layout != other.layout || variables.size() != other.variables.size() || !sameField(globals, other.globals)) return false;
    for (size_t i = 0; i < variables.size(); ++i) {
        const auto &a = variables[i], &b = other.variables[i];
        if (a.name != b.name || !sameField(a.value.description, b.value.description)
            || a.value.dimensions.size() != b.value.dimensions.size())
            return false;
        for (size_t j = 0; j < a.value.dimensions.size(); ++j) {
            const auto &x = a.value.dimensions[j], &y = b.value.dimensions[j];
            if (x.name != y.name || !sameField(x.value.properties, y.value.properties) || !sameField(x.value.minimum, y.value.minimum)
                || !sameField(x.value.maximum, y.value.maximum))
                return false;
        }
    }
    return true;
}

// A count precedes each table so that load knows how many entries to read. The changed flag isn't
// saved.
HRESULT MultidimensionalInfo::save(IStream* stream) const {
    RETURN_IF_FAILED(HxStreamWrite(stream, int16_t(1)));
    RETURN_IF_FAILED(HxStreamWrite(stream, layout));
    RETURN_IF_FAILED(writeField(stream, globals));
    RETURN_IF_FAILED(HxStreamWrite(stream, uint32_t(variables.size())));
    for (const auto& variable : variables) {
        RETURN_IF_FAILED(HxStreamWrite(stream, String(variable.name)));
        RETURN_IF_FAILED(writeField(stream, variable.value.description));
        RETURN_IF_FAILED(HxStreamWrite(stream, uint32_t(variable.value.dimensions.size())));
        for (const auto& dimension : variable.value.dimensions) {
            RETURN_IF_FAILED(HxStreamWrite(stream, String(dimension.name)));
            RETURN_IF_FAILED(writeField(stream, dimension.value.properties));
            RETURN_IF_FAILED(writeList(stream, dimension.value.minimum.get()));
            RETURN_IF_FAILED(writeList(stream, dimension.value.maximum.get()));
        }
    }
    return S_OK;
}
HRESULT MultidimensionalInfo::load(IStream* stream) {
    int16_t version = 0;
    uint32_t count = 0;
    RETURN_IF_FAILED(HxStreamRead(stream, version));
    if (version != 1) return E_FAIL;
    RETURN_IF_FAILED(HxStreamRead(stream, layout));
    RETURN_IF_FAILED(readField(stream, globals));
    // An absent set is replaced by an empty one, here and for variables and dimensions below, so
    // the getters have an object to hand out.
    if (!globals) RETURN_IF_FAILED(newSet(globals));
    RETURN_IF_FAILED(HxStreamRead(stream, count));
    for (uint32_t i = 0; i < count; ++i) {
        String name;
        Variable variable;
        uint32_t dimensions = 0;
        RETURN_IF_FAILED(HxStreamRead(stream, name));
        RETURN_IF_FAILED(readField(stream, variable.description));
        if (!variable.description) RETURN_IF_FAILED(newSet(variable.description));
        RETURN_IF_FAILED(HxStreamRead(stream, dimensions));
        for (uint32_t j = 0; j < dimensions; ++j) {
            String dimensionName;
            Dimension dimension;
            std::vector<Range> ranges;
            RETURN_IF_FAILED(HxStreamRead(stream, dimensionName));
            RETURN_IF_FAILED(readField(stream, dimension.properties));
            if (!dimension.properties) RETURN_IF_FAILED(newSet(dimension.properties));
            RETURN_IF_FAILED(readList(stream, dimension.minimum));
            RETURN_IF_FAILED(readList(stream, dimension.maximum));
            // The ranges are built just to check that the two lists fit together, then dropped. A
            // bad pair fails the load here instead of a later call.
            if (dimension.ranges(ranges) < 0) return E_FAIL;
            variable.dimensions.set(dimensionName, std::move(dimension));
        }
        variables.set(name, std::move(variable));
    }
    return S_OK;
}

// Tries the table's own lookup first and then a scan that ignores case, so a name the table finds
// directly wins over one that differs in case. The scan takes the first match; null means that
// both ways failed.
MultidimensionalInfo::Variables::Entry* MultidimensionalInfo::find(const wchar_t* variable) {
    const int32_t index = variables.indexOf(variable);
    if (index >= 0) return &variables[index];
    for (auto& item : variables) if (CompareNoCase(item.name, variable) == 0) return &item;
    return nullptr;
}
// A name that means all visits the variables in table order and stops at the first failure;
// changes already made to earlier variables stay. An empty table then succeeds without a visit,
// whereas an unknown single name gives E_INVALIDARG.
template <class Visitor> HRESULT MultidimensionalInfo::eachVariable(const wchar_t* variable, Visitor&& visit) {
    if (!meansAll(variable)) {
        auto* found = find(variable);
        return found ? visit(found->value) : E_INVALIDARG;
    }
    for (auto& item : variables) RETURN_IF_FAILED(visit(item.value));
    return S_OK;
}
const MultidimensionalInfo::Dimension* MultidimensionalInfo::findDimension(const wchar_t* dimension, const wchar_t* variable) {
    const Dimension* found = nullptr;
    // The first variable with the dimension wins; later ones are visited but ignored. The result
    // of the walk is dropped, since an unknown variable leaves found null just like a missing
    // dimension.
    eachVariable(variable, [&](Variable& item) { if (!found) found = item.dimensions.find(dimension); return S_OK; });
    return found;
}

HRESULT MultidimensionalInfo::AddVariable(BSTR variable, IUnknown* description) {
    // Such a name can't belong to one variable, since eachVariable would take it for the whole
    // table.
    if (meansAll(variable)) return E_INVALIDARG;
    auto properties = query<IPropertySet>(description);
    if (description && !properties) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        // Adding a known variable keeps its dimensions and replaces the description if one is
        // given. This is the table's lookup, without the second try in find that ignores case.
        if (Variable* match = variables.find(variable)) {
            if (properties) match->description = properties;
            return S_OK;
        }
        if (!properties) RETURN_IF_FAILED(newSet(properties));
        variables.set(variable, {properties, {}});
        return S_OK;
    });
}
HRESULT MultidimensionalInfo::GetVariableInfo(BSTR variable, IPropertySet** description) {
    RETURN_IF_FAILED(answer(nullptr, description));
    // A name that means all is answered by the first variable, and an empty table gives
    // E_INVALIDARG.
    const auto* found = !meansAll(variable) ? find(variable) : variables.size() > 0 ? &variables[0] : nullptr;
    return found ? found->value.description.copyTo(description) : E_INVALIDARG;
}
HRESULT MultidimensionalInfo::GetVariableNames(IStringArray** names) {
    RETURN_IF_FAILED(answer(nullptr, names));
    ComPtr<IStringArray> list;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_StringArray, list));
    for (const auto& variable : variables) RETURN_IF_FAILED(list->Add(variable.name));
    *names = list.detach();
    return S_OK;
}
HRESULT MultidimensionalInfo::GetDimensionNames(BSTR variable, IStringArray** names) {
    RETURN_IF_FAILED(answer(nullptr, names));
    return guarded([&]() -> HRESULT {
        // Used as a set, with values of no meaning: two variables with StdTime yield that name
        // once.
        NameTable<bool, true> unionNames;
        RETURN_IF_FAILED(eachVariable(variable, [&](Variable& item) {
            for (const auto& dimension : item.dimensions) unionNames.set(dimension.name, true);
            return S_OK;
        }));
        ComPtr<IStringArray> list;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_StringArray, list));
        for (const auto& dimension : unionNames) RETURN_IF_FAILED(list->Add(dimension.name));
        *names = list.detach();
        return S_OK;
    });
}
HRESULT MultidimensionalInfo::GetDimensionInfo(BSTR dimension, BSTR variable, IPropertySet** properties) {
    RETURN_IF_FAILED(answer(nullptr, properties));
    const Dimension* found = findDimension(dimension, variable);
    // A missing dimension gives S_FALSE with a null set, and so does an unknown variable name.
    return found ? found->properties.copyTo(properties) : S_FALSE;
}
HRESULT MultidimensionalInfo::AddVariableDimension(BSTR dimension, BSTR variable, IPropertySet* properties) {
    if (!dimension || !*dimension) return E_INVALIDARG;
    return guarded([&] {
        return eachVariable(variable, [&](Variable& item) -> HRESULT {
            Dimension* match = item.dimensions.find(dimension);
            if (!match) {
                Dimension newDimension;
                if (!properties) RETURN_IF_FAILED(newSet(newDimension.properties));
                // The minimum list exists from the start, since AddDimensionValue calls it without
                // a null check. The maximum stays null until upper bounds are set.
                RETURN_IF_FAILED(HxCreateInstance(CLSID_DoubleArray, newDimension.minimum));
                item.dimensions.set(dimension, std::move(newDimension));
                // Looked up again because the local dimension has been moved from, and the
                // properties must reach the stored one.
                match = item.dimensions.find(dimension);
            }
            if (properties) match->properties = properties;
            return S_OK;
        });
    });
}

HRESULT MultidimensionalInfo::GetDimensionValues(BSTR dimension, BSTR variable, IDoubleArray** minimum, IDoubleArray** maximum) {
    if (minimum) *minimum = nullptr;
    if (maximum) *maximum = nullptr;
    if (!minimum) return E_POINTER;
    return guarded([&]() -> HRESULT {
        std::vector<const Dimension*> dimensions;
        eachVariable(variable, [&](Variable& item) {
            if (const Dimension* match = item.dimensions.find(dimension)) dimensions.push_back(match);
            return S_OK;
        });
        if (dimensions.empty()) return S_FALSE;
        // With a single match the stored lists themselves are returned, not copies, and a null
        // maximum is passed on as it is.
        ComPtr<IDoubleArray> lower = dimensions[0]->minimum, upper = dimensions[0]->maximum;
        if (dimensions.size() > 1) {   // the values of several variables are merged into new lists
            // Equal ranges are taken once: the values 1, 2 of one variable and 2, 3 of another
            // become 1, 2, 3.
            std::vector<Range> merged, ranges;
            for (const Dimension* item : dimensions) {
                RETURN_IF_FAILED(item->ranges(ranges));
                for (const Range& range : ranges)
                    if (std::none_of(merged.begin(), merged.end(), [&](const Range& x) { return x == range; })) merged.push_back(range);
            }
            // The ranges were gathered variable by variable, so they need sorting. Those with the
            // same lower bound stay in the order found: 0 to 5 from the first variable precedes 0
            // to 3 from the second.
            std::stable_sort(merged.begin(), merged.end(), [](const Range& a, const Range& b) { return a.lower < b.lower; });
            RETURN_IF_FAILED(makeLists(merged, lower, upper));
        }
        *minimum = lower.detach();
        if (maximum) *maximum = upper.detach();
        return S_OK;
    });
}
HRESULT MultidimensionalInfo::SetDimensionValues(BSTR dimension, BSTR variable, IDoubleArray* minimum, IDoubleArray* maximum) {
    std::vector<Range> ranges;
    if (!minimum) return E_INVALIDARG;
    // Checks the lists as a pair before a variable is touched; the ranges aren't used further.
    RETURN_IF_FAILED(readRanges(minimum, maximum, ranges));
    return guarded([&]() -> HRESULT {
        // The dimension is added if none of the chosen variables has it. If at least one does, the
        // others stay without: with StdZ in the first of two variables, the first gets the values
        // and the second is unchanged.
        if (!findDimension(dimension, variable)) RETURN_IF_FAILED(AddVariableDimension(dimension, variable, nullptr));
        return eachVariable(variable, [&](Variable& item) {
            if (Dimension* match = item.dimensions.find(dimension)) {  // with its own lists, since AddDimensionValue changes them
                match->minimum = cloneOf(ComPtr(minimum));
                match->maximum = cloneOf(ComPtr(maximum));
            }
            return S_OK;
        });
    });
}

HRESULT MultidimensionalInfo::AddDimensionValue(BSTR dimension, BSTR variable, double lower, double upper) {
    // NaN has no place in an ascending order, so storing it would break the binary search below.
    if (std::isnan(lower) || std::isnan(upper)) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        if (!findDimension(dimension, variable)) RETURN_IF_FAILED(AddVariableDimension(dimension, variable, nullptr));
        return eachVariable(variable, [&](Variable& item) -> HRESULT {
            Dimension* match = item.dimensions.find(dimension);
            if (!match) return S_OK;
            const double *lowers = nullptr, *uppers = nullptr;
            int32_t count = 0;
            // The first range with a width makes the upper bounds explicit. Values 1 and 2
            // followed by 3 to 4 end as minimum 1, 2, 3 and maximum 1, 2, 4. The clone is made
            // before GetData, so both lists have the same count below.
            if (lower != upper && !match->maximum) match->maximum = cloneOf(match->minimum);
            RETURN_IF_FAILED(match->minimum->GetData(&lowers, &count));
            if (match->maximum) RETURN_IF_FAILED(match->maximum->GetData(&uppers, &count));
            // Rows are ordered by lower and then by upper bound. With 1 to 2 and 1 to 5 stored,
            // adding 1 to 3 starts at index 0, passes the upper bound 2 and stops at 5, so the
            // index is 1.
            int32_t index = int32_t(std::lower_bound(lowers, lowers + count, lower) - lowers);
            if (uppers) while (index < count && lowers[index] == lower && uppers[index] < upper) ++index;
            // The row exists already, so nothing is added. Without a maximum list the new bounds
            // are equal at this point, and comparing the lower one is enough.
            if (index < count && lowers[index] == lower && (!uppers || uppers[index] == upper)) return S_OK;

            const auto insert = [&](const ComPtr<IDoubleArray>& list, double value) -> HRESULT {
                RETURN_IF_FAILED(list->Add(value));   // at the end, which is the right place if rows arrive in order
                const double* data = nullptr;
                int32_t size = 0;
                // Fetched again because adding may have moved the storage.
                RETURN_IF_FAILED(list->GetData(&data, &size));
                // Turns the last value into place: adding 2 at index 1 to 1, 3, 5 gives 1, 3, 5, 2
                // and then 1, 2, 3, 5. This writes through the pointer from GetData, which
                // therefore has to be the list's own storage and not a copy.
                std::rotate(const_cast<double*>(data) + index, const_cast<double*>(data) + size - 1, const_cast<double*>(data) + size);
                return S_OK;
            };
            // Both lists take their value at the same index, found before either changed, which
            // keeps the bounds paired.
            RETURN_IF_FAILED(insert(match->minimum, lower));
            return match->maximum ? insert(match->maximum, upper) : S_OK;
        });
    });
}

HRESULT MultidimensionalInfo::get_GlobalProperties(IPropertySet** properties) {
    return globals.copyTo(properties);
}
HRESULT MultidimensionalInfo::get_Layout(int32_t* value) { return answer(layout, value); }
HRESULT MultidimensionalInfo::put_Layout(int32_t value) { layout = value; return S_OK; }
HRESULT MultidimensionalInfo::IsEmptyInfo(int16_t* empty) {
    if (!empty) return E_POINTER;
    // Variables alone don't count as content: a catalogue with one variable and no dimensions is
    // reported as empty.
    const bool hasDimension = std::any_of(variables.begin(), variables.end(),
                                          [](const auto& variable) { return variable.value.dimensions.size() > 0; });
    *empty = hasDimension ? VARIANT_FALSE : VARIANT_TRUE;
    return S_OK;
}
HRESULT MultidimensionalInfo::get_Changed(VARIANT_BOOL* changed) { return answer(isChanged ? VARIANT_TRUE : VARIANT_FALSE, changed); }
// A nonzero value counts as true and comes back as VARIANT_TRUE, so 1 is read back as -1. The
// methods that edit the catalogue don't set this flag.
HRESULT MultidimensionalInfo::put_Changed(VARIANT_BOOL changed) { isChanged = changed != 0; return S_OK; }

HRESULT MultidimensionalInfo::get_TypeName(BSTR* name) {
    if (!name) return E_POINTER;
    *name = SysAllocString(L"MultidimensionalInfo");
    return *name ? S_OK : E_OUTOFMEMORY;
}
HRESULT MultidimensionalInfo::SerializeJSONObject(IPropertySet*, IJSONObjectEx* json) {
    if (!json) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        ComPtr<IRasterJSONConverter> converter;
        ComPtr<IJSONArray> list;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_RasterJSONConverter, converter));
        RETURN_IF_FAILED(HxCreateInstance(CLSID_JSONArray, list));
        RETURN_IF_FAILED(json->PutValue(L"layout"_bstr, Variant(layout)));
        RETURN_IF_FAILED(converter->WriteObject(json, L"properties"_bstr, globals.get()));
        // Variables and dimensions go into arrays with the name inside the entry, rather than
        // becoming named members, which keeps the order that equals depends on.
        for (const auto& variable : variables) {
            ComPtr<IJSONObjectEx> entry;
            ComPtr<IJSONArray> dimensions;
            RETURN_IF_FAILED(HxCreateInstance(CLSID_JSONObject, entry));
            RETURN_IF_FAILED(HxCreateInstance(CLSID_JSONArray, dimensions));
            RETURN_IF_FAILED(entry->PutString(L"name"_bstr, variable.name));
            RETURN_IF_FAILED(converter->WriteObject(entry.get(), L"description"_bstr, variable.value.description.get()));
            for (const auto& dimension : variable.value.dimensions) {
                ComPtr<IJSONObjectEx> innerEntry;
                RETURN_IF_FAILED(HxCreateInstance(CLSID_JSONObject, innerEntry));
                RETURN_IF_FAILED(innerEntry->PutString(L"name"_bstr, dimension.name));
                RETURN_IF_FAILED(converter->WriteObject(innerEntry.get(), L"properties"_bstr, dimension.value.properties.get()));
                RETURN_IF_FAILED(converter->WriteObject(innerEntry.get(), L"minimum"_bstr, dimension.value.minimum.get()));
                RETURN_IF_FAILED(converter->WriteObject(innerEntry.get(), L"maximum"_bstr, dimension.value.maximum.get()));
                RETURN_IF_FAILED(dimensions->AddObject(innerEntry.get()));
            }
            RETURN_IF_FAILED(entry->PutArray(L"dimensions"_bstr, dimensions.get()));
            RETURN_IF_FAILED(list->AddObject(entry.get()));
        }
        return json->PutArray(L"variables"_bstr, list.get());
    });
}
HRESULT MultidimensionalInfo::DeserializeJSONObject(IPropertySet*, IJSONObjectEx* json) {
    if (!json) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        // Everything is read into a new object and moved over at the end, so bad JSON leaves this
        // one unchanged.
        MultidimensionalInfo newInfo;
        ComPtr<IRasterJSONConverter> converter;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_RasterJSONConverter, converter));
        const auto readSet = [&](IJSONObject* from, BSTR name, ComPtr<IPropertySet>& set) -> HRESULT {
            ComPtr<IJSONObject> member;
            ComPtr<IUnknown> object;
            // A set that can't be fetched becomes an empty one, but one that is there and can't be
            // converted is an error.
            if (from->GetObject(name, &member, nullptr) != S_OK) return newSet(set);
            RETURN_IF_FAILED(converter->ToObject(member.get(), L"PropertySet"_bstr, &object));
            set = query<IPropertySet>(object);
            return set ? S_OK : E_FAIL;
        };
        const auto readValues = [&](IJSONObject* from, BSTR name, ComPtr<IDoubleArray>& values) -> HRESULT {
            ComPtr<IJSONArray> member;
            int32_t count = 0;
            // The list stays null without an array, and the caller decides whether that is
            // allowed: the minimum is required, the maximum isn't.
            if (from->GetArray(name, &member, nullptr) != S_OK) return S_OK;
            RETURN_IF_FAILED(HxCreateInstance(CLSID_DoubleArray, values));
            RETURN_IF_FAILED(member->get_Count(&count));
            for (int32_t i = 0; i < count; ++i) {
                double value = 0;
                // A value that isn't a number fails the read, since skipping it would shift later
                // values against the other list.
                if (member->GetDouble(i, &value, nullptr) != S_OK) return E_FAIL;
                RETURN_IF_FAILED(values->Add(value));
            }
            return S_OK;
        };
        const auto eachObject = [&](IJSONObject* from, BSTR name, auto&& visit) -> HRESULT {
            ComPtr<IJSONArray> list;
            int32_t count = 0;
            // A missing array counts as an empty one, so a variable may come without dimensions.
            // Entries that are present must have a name, as the tables are keyed by it.
            if (from->GetArray(name, &list, nullptr) != S_OK) return S_OK;
            RETURN_IF_FAILED(list->get_Count(&count));
            for (int32_t i = 0; i < count; ++i) {
                ComPtr<IJSONObject> entry;
                BString entryName;
                if (list->GetObject(i, &entry, nullptr) != S_OK || entry->GetString(L"name"_bstr, &entryName, nullptr) != S_OK)
                    return E_FAIL;
                RETURN_IF_FAILED(visit(entry.get(), entryName));
            }
            return S_OK;
        };
        // The result is ignored because the layout is optional.
        json->GetLong(L"layout"_bstr, &newInfo.layout, nullptr);
        RETURN_IF_FAILED(readSet(json, L"properties"_bstr, newInfo.globals));
        RETURN_IF_FAILED(eachObject(json, L"variables"_bstr, [&](IJSONObject* entry, const BString& name) -> HRESULT {
            Variable variable;
            RETURN_IF_FAILED(readSet(entry, L"description"_bstr, variable.description));
            RETURN_IF_FAILED(eachObject(entry, L"dimensions"_bstr, [&](IJSONObject* innerEntry, const BString& dimensionName) -> HRESULT {
                Dimension dimension;
                std::vector<Range> ranges;
                RETURN_IF_FAILED(readSet(innerEntry, L"properties"_bstr, dimension.properties));
                RETURN_IF_FAILED(readValues(innerEntry, L"minimum"_bstr, dimension.minimum));
                RETURN_IF_FAILED(readValues(innerEntry, L"maximum"_bstr, dimension.maximum));
                // Here the minimum must be present, as AddDimensionValue calls it directly, and
                // both lists must fit together as in load.
                if (!dimension.minimum || dimension.ranges(ranges) < 0) return E_FAIL;
                variable.dimensions.set(dimensionName, std::move(dimension));
                return S_OK;
            }));
            newInfo.variables.set(name, std::move(variable));
            return S_OK;
        }));
        *this = std::move(newInfo);
        return S_OK;
    });
}

}
