/*
 * Joins the conditions of two query filters into one filter, and makes filters from selections or
 * from other filters. CombineQueryFilters reads both inputs into FilterParts, lets a helper join
 * each kind of condition (fields, IDs, geometry), and writes the parts that are present into a new
 * filter. With a single input it returns a clone instead. A null ID set, a null geometry or an
 * empty clause means that this condition does not restrict the rows. ConstructMaskFRD stands
 * apart: it wraps a raster in a mask function.
 */
#include "util/QueryFilters.h"
#include <algorithm>
#include "functions/Values.h"

inline namespace tessarin {

namespace {

// The parentheses keep an OR inside one condition from mixing with the AND: "A = 1 OR B = 2" and
// "C = 3" give "( A = 1 OR B = 2 ) AND ( C = 3 )".
String joinWithAnd(const wchar_t* first, const wchar_t* second) { return String().Format(L"( %s ) AND ( %s )", first, second); }

// A snapshot of what a filter asks for. The status of the getters is ignored, so a part that
// cannot be read counts as absent. The filter itself must not be null.
struct FilterParts {
    BString fields, clause;
    ComPtr<IFIDSet> ids;
    ComPtr<IGeometry> geometry;
    // A filter without a spatial part keeps this 1, so it passes canCombine and does not override
    // the relationship of the other filter.
    int32_t relationship = 1;
    bool isFlagged = false;  // IFilterFlag of the geometry

    explicit FilterParts(IQueryFilter* filter) {
        filter->get_SubFields(&fields);
        filter->get_WhereClause(&clause);
        if (const auto set = query<IQueryFilterIds>(filter)) set->get_FIDSet(&ids);
        const auto spatialFilter = query<ISpatialFilter>(filter);
        if (!spatialFilter) return;
        spatialFilter->get_Geometry(&geometry);
        spatialFilter->get_SpatialRelationship(&relationship);
        VARIANT_BOOL flag = VARIANT_FALSE;
        if (const auto filterFlag = query<IFilterFlag>(geometry)) filterFlag->get_FilterFlag(&flag);
        isFlagged = flag != VARIANT_FALSE;
    }
    bool wantsAllFields() const { return fields.IsEmpty() || fields == L"*"_bstr; }
    bool canCombine() const { return relationship == 1 || relationship == 2; }
};

void setFilterFlag(IGeometry* geometry) {
    if (const auto flag = query<IFilterFlag>(geometry)) flag->put_FilterFlag(VARIANT_TRUE);
}

BString combineFields(const FilterParts& a, const FilterParts& b) {
    if (a.wantsAllFields()) return b.fields;
    if (b.wantsAllFields()) return a.fields;
    // The sorting and the union below must use this same comparison, because std::set_union needs
    // both ranges sorted by the order it is given.
    const auto isLess = [](const String& x, const String& y) { return x.CompareNoCase(y) < 0; };
    const auto sortedNames = [&](const BString& text) {
        const DelimitedList names(text, L",", true);
        StringArray list(names.begin(), names.end());
        std::stable_sort(list.begin(), list.end(), isLess);
        return list;
    };
    const StringArray first = sortedNames(a.fields), second = sortedNames(b.fields);
    StringArray fieldNames;
    // A name in both lists is taken once, in the spelling of the first list: "Name,ID" and
    // "id,Shape" become "ID,Name,Shape". The result is in alphabetical order, not in that of the
    // inputs.
    std::set_union(first.begin(), first.end(), second.begin(), second.end(), std::back_inserter(fieldNames), isLess);
    String text;
    for (const String& name : fieldNames) {
        if (!text.IsEmpty()) text += L',';
        text += name;
    }
    return BString(text);
}

// With two sets, a row must be in both. With one, the result is that same object and not a copy.
HRESULT combineIds(const FilterParts& a, const FilterParts& b, ComPtr<IFIDSet>& ids) {
    ids = a.ids ? a.ids : b.ids;
    if (!a.ids || !b.ids) return S_OK;
    const auto set = query<IFIDSetOperations>(a.ids);
    return set ? set->Intersect(b.ids.get(), &ids) : E_NOINTERFACE;
}

// If the first geometry cannot be intersected, `geometry` still holds it on return, so callers
// must check the status before they use it.
HRESULT combineGeometries(const FilterParts& a, const FilterParts& b, ComPtr<IGeometry>& geometry) {
    geometry = a.geometry ? a.geometry : b.geometry;
    if (!a.geometry || !b.geometry) return S_OK;
    const auto shape = query<IGeometryTopology>(a.geometry);
    return shape ? shape->Intersect(b.geometry.get(), 4, &geometry) : E_NOINTERFACE;
}

// Clones the single filter. The flag is read from the original and set again on the geometry of
// the clone, so it does not depend on cloning to carry it over.
HRESULT copyOf(IQueryFilter* filter, IQueryFilter** result) {
    const FilterParts parts(filter);
    ComPtr<IUnknown> copy;
    RETURN_IF_FAILED(CloneObject(filter, &copy));  // without a filter, every row would be selected
    if (parts.isFlagged)
        if (const auto spatialFilter = query<ISpatialFilter>(copy)) {
            ComPtr<IGeometry> geometry;
            spatialFilter->get_Geometry(&geometry);
            setFilterFlag(geometry.get());
        }
    return query<IQueryFilter>(copy).copyTo(result);
}

}

// If both expressions are equal apart from case, the second is returned alone instead of being
// joined with itself.
BString CombineQueryExpression(BString first, BString second) {
    if (first.IsEmpty() || (!second.IsEmpty() && CompareNoCase(first, second) == 0)) return second;
    if (second.IsEmpty()) return first;
    return BString(joinWithAnd(first, second));
}

HRESULT CombineQueryFilters(IQueryFilter* first, IQueryFilter* second, IQueryFilter** result) {
    if (!first && !second) return E_INVALIDARG;
    RETURN_IF_FAILED(answer(nullptr, result));
    if (!first || !second) return copyOf(first ? first : second, result);

    const FilterParts a(first), b(second);
    // One spatial input is enough to need a spatial filter, as a plain one has no place for a
    // geometry and a relationship.
    const bool isSpatial = query<ISpatialFilter>(first) || query<ISpatialFilter>(second);
    const auto filter = createObject<IQueryFilter>(isSpatial ? CLSID_SpatialFilter : CLSID_QueryFilter);
    if (!filter) return E_FAIL;
    // The caller gets an error and also a filter here. The clause is no valid expression, so the
    // filter cannot pass for one without conditions.
    if (!a.canCombine() || !b.canCombine()) {
        filter->put_WhereClause(L"-INVALID_SPATIAL_QUERY-"_bstr);
        filter.copyTo(result);
        return E_INVALIDARG;
    }
    ComPtr<IFIDSet> ids;
    ComPtr<IGeometry> geometry;
    RETURN_IF_FAILED(combineIds(a, b, ids));
    RETURN_IF_FAILED(combineGeometries(a, b, geometry));
    const BString fields = combineFields(a, b), clause = a.clause.IsEmpty()   ? b.clause
                                                         : b.clause.IsEmpty() ? a.clause
                                                                              : BString(joinWithAnd(a.clause, b.clause));
    // Empty parts are not written, so the new filter keeps its own defaults for them.
    if (!fields.IsEmpty()) RETURN_IF_FAILED(filter->put_SubFields(fields));
    if (!clause.IsEmpty()) RETURN_IF_FAILED(filter->put_WhereClause(clause));
    if (ids) RETURN_IF_FAILED(query<IQueryFilterIds>(filter)->putref_FIDSet(ids.get()));
    if (const auto spatialFilter = query<ISpatialFilter>(filter)) {
        // Both values are 1 or 2 at this point: 1 with 2 gives 2, and equal values stay as they
        // are.
        RETURN_IF_FAILED(spatialFilter->put_SpatialRelationship(std::max(a.relationship, b.relationship)));
        // This matters for an intersection, which is a new geometry. A geometry from just one
        // filter is the object from which the flag was read.
        if (a.isFlagged || b.isFlagged) setFilterFlag(geometry.get());
        if (geometry) RETURN_IF_FAILED(spatialFilter->putref_Geometry(geometry.get()));
    }
    return filter.copyTo(result);
}

// S_FALSE and null if there is no selection or it gives no IDs. A selection without rows gives
// S_OK and a filter with an empty ID set, so callers can tell the two apart.
HRESULT GetSelectionSetQueryFilter(ISelectionSet* selection, IQueryFilter** filter) {
    RETURN_IF_FAILED(answer(nullptr, filter));
    ComPtr<IEnumObjectId> selectedIds;
    if (!selection || FAILED(selection->get_IDs(&selectedIds)) || !selectedIds) return S_FALSE;
    const auto ids = createObject<IFIDSet>(CLSID_FIDSet);
    const auto result = createObject<IQueryFilterIds>(CLSID_QueryFilter);
    if (!ids || !result) return E_FAIL;
    for (int64_t id = 0; selectedIds->Next(&id) == S_OK;) RETURN_IF_FAILED(ids->Add(id));
    RETURN_IF_FAILED(result->putref_FIDSet(ids.get()));
    return query<IQueryFilter>(result).copyTo(filter);
}

// A filter that is already spatial is cloned with its geometry. From a plain one, the IDs, fields
// and clause are carried over; a null filter gives a new spatial filter without conditions.
HRESULT CreateSpatialFilter(IQueryFilter* filter, ISpatialFilter** result) {
    RETURN_IF_FAILED(answer(nullptr, result));
    if (query<ISpatialFilter>(filter)) {
        CloneAs(filter, result);
        return S_OK;
    }
    const auto spatialFilter = createObject<ISpatialFilter>(CLSID_SpatialFilter);
    if (!spatialFilter) return E_FAIL;
    if (filter) {
        const FilterParts parts(filter);
        if (parts.ids) RETURN_IF_FAILED(query<IQueryFilterIds>(spatialFilter)->putref_FIDSet(parts.ids.get()));
        RETURN_IF_FAILED(spatialFilter->put_SubFields(parts.fields));
        RETURN_IF_FAILED(spatialFilter->put_WhereClause(parts.clause));
    }
    return spatialFilter.copyTo(result);
}

// The limits are read as lVal without a check of their type, so a Variant of another type must be
// converted before the call. They are stored as doubles with the minimum first: 0 and 10 give the
// range 0, 10.
HRESULT ConstructMaskFRD(IFunctionRasterDataset* dataset, Variant minimum, Variant maximum, IFunctionRasterDataset** result) {
    RETURN_IF_FAILED(answer(nullptr, result));
    if (!dataset) return E_INVALIDARG;
    const auto range = createObject<IDoubleArray>(CLSID_DoubleArray);
    if (!range) return E_FAIL;
    range->Add(minimum.lVal);
    range->Add(maximum.lVal);
    ComPtr<IRasterFunctionArguments> arguments;
    RETURN_IF_FAILED(CreateFunctionArguments({{L"NoDataRange", Variant(range)}, {L"Raster", Variant(dataset)}}, &arguments));
    return CreateFunctionDataset(CLSID_MaskFunction, arguments.get(), nullptr, result);
}

}
