/*
 * Holds the criteria of a query: field names, clauses, a set of ids, properties, and a geometry
 * with its relationship. One template does the storing, copying, comparing and streaming for two
 * registered classes, which differ in their class id and in whether they offer ISpatialFilter. The
 * criteria are only kept here and not checked against a table; Query::compile interprets them. A
 * new member has to be added to copy, equals, Save and Load alike.
 */
#include "com/factory.h"
#include "com/stream.h"
#include "halvex/text.h"
#include "objects/geometry/geometry.h"
#include "objects/property/propertySet.h"
#include "objects/streams/streams.h"
#include "objects/table/copies.h"
#include "objects/table/filters.h"

inline namespace tessarin {

namespace tables {
namespace {

// Both kinds of filters; the plain one hides its spatial part.
template <class Self> class Filter : public ValueObject<Self, ISpatialFilter, IQueryFilterExtras, IQueryFilterIds, IPersistStream> {
public:
    // The three objects go through copyOf, whereas the putref methods keep the caller's own
    // object, whose later changes therefore show in the filter.
    void copy(const Filter& other) {
        subFields = other.subFields;
        where = other.where;
        postfix = other.postfix;
        properties = copyOf(other.properties);
        ids = copyOf(other.ids);
        geometry = copyOf(other.geometry);
        relationship = other.relationship;
    }
    bool equals(const Filter& other) const {
        return subFields == other.subFields && where == other.where && postfix == other.postfix && relationship == other.relationship
               && sameValue(properties, other.properties) && sameValue(ids, other.ids) && sameValue(geometry, other.geometry);
    }

    HRESULT get_SubFields(BSTR* names) override { return answer(subFields, names); }
    // Null and empty text both become "*", so AddField can put a comma after the existing text
    // without checking for an empty list.
    HRESULT put_SubFields(BSTR names) override { subFields = names && *names ? names : L"*"; return S_OK; }
    HRESULT AddField(BSTR name) override {
        if (!name || !*name) return E_INVALIDARG;
        // All fields are selected already. As a new filter starts with "*", names can be added
        // only after put_SubFields has set a first one. From "A,B", adding "b" changes nothing and
        // adding "C" gives "A,B,C".
        if (subFields == L"*") return S_OK;
        for (const String& listedName : DelimitedList(subFields, L','))
            if (CompareNoCase(listedName, name) == 0) return S_OK;
        subFields += L",";
        subFields += name;
        return S_OK;
    }
    HRESULT get_WhereClause(BSTR* clause) override { return answer(where, clause); }
    HRESULT put_WhereClause(BSTR clause) override { where = clause; return S_OK; }

    HRESULT get_PostfixClause(BSTR* clause) override { return answer(postfix, clause); }
    HRESULT put_PostfixClause(BSTR clause) override { postfix = clause; return S_OK; }
    HRESULT get_Properties(IPropertySet** set) override {
        // Created on the first request and then kept, so that values which the caller puts into
        // the set stay with the filter.
        if (!properties) RETURN_IF_FAILED(HxCreateInstance(CLSID_PropertySet, properties));
        return properties.copyTo(set);
    }
    HRESULT putref_Properties(IPropertySet* set) override { properties = set; return S_OK; }

    HRESULT get_FIDSet(IFIDSet** set) override { return ids.copyTo(set); }
    // Null removes the restriction to ids, while an empty set makes Query::compile select no rows.
    HRESULT putref_FIDSet(IFIDSet* set) override { ids = set; return S_OK; }

    HRESULT get_Geometry(IGeometry** shape) override { return geometry.copyTo(shape); }
    HRESULT putref_Geometry(IGeometry* shape) override { geometry = shape; return S_OK; }
    HRESULT get_SpatialRelationship(int32_t* code) override { return answer(relationship, code); }
    // Stored without a check. Query::compile accepts only 1 and 2 when there is also a geometry,
    // and returns E_INVALIDARG for other codes.
    HRESULT put_SpatialRelationship(int32_t code) override { relationship = code; return S_OK; }

    HRESULT IsDirty() override { return S_OK; }
    HRESULT GetSizeMax(ULARGE_INTEGER*) override { return E_NOTIMPL; }
    // The order is the format: version, three texts, relationship, three objects. Load has to read
    // in exactly this order, because the record contains no names of members.
    HRESULT Save(IStream* stream, BOOL clearDirty) override {
        if (!stream) return E_INVALIDARG;
        RETURN_IF_FAILED(HxStreamWrite(stream, recordVersion));
        RETURN_IF_FAILED(subFields.Write(stream));
        RETURN_IF_FAILED(where.Write(stream));
        RETURN_IF_FAILED(postfix.Write(stream));
        RETURN_IF_FAILED(HxStreamWrite(stream, relationship));
        RETURN_IF_FAILED(SaveObject(properties.get(), stream, clearDirty));
        RETURN_IF_FAILED(SaveObject(ids.get(), stream, clearDirty));
        return SaveObject(geometry.get(), stream, clearDirty);
    }
    HRESULT Load(IStream* stream) override {
        if (!stream) return E_INVALIDARG;
        int16_t version = 0;
        RETURN_IF_FAILED(HxStreamRead(stream, version));
        // Checked before any member is changed, so a record of another version leaves the filter
        // as it was.
        if (version != recordVersion) return E_FAIL;
        RETURN_IF_FAILED(subFields.Read(stream));
        RETURN_IF_FAILED(where.Read(stream));
        RETURN_IF_FAILED(postfix.Read(stream));
        RETURN_IF_FAILED(HxStreamRead(stream, relationship));
        RETURN_IF_FAILED(LoadObject(stream, properties));
        RETURN_IF_FAILED(LoadObject(stream, ids));
        return LoadObject(stream, geometry);
    }

private:
    // Must change whenever Save writes other members or another order; Load has nothing else by
    // which to recognize a different layout.
    static constexpr int16_t recordVersion = 1;
    String subFields = L"*", where, postfix;
    ComPtr<IPropertySet> properties;
    ComPtr<IFIDSet> ids;
    ComPtr<IGeometry> geometry;
    int32_t relationship = 1;
};

class QueryFilter final : public Filter<QueryFilter> {
public:
    // Denies only ISpatialFilter, the interface by which Query::compile finds the geometry, so a
    // plain filter causes no shape test. The spatial members still exist and are saved, which
    // gives both classes the same record layout.
    bool answers(const GUID& iid) const { return iid != ISpatialFilter::iid; }
    HRESULT GetClassID(GUID* clsid) override { return answer(CLSID_QueryFilter, clsid); }
};
const RegisterClass<QueryFilter> registerQueryFilter{CLSID_QueryFilter, L"QueryFilter"};

class SpatialFilter final : public Filter<SpatialFilter> {
public:
    HRESULT GetClassID(GUID* clsid) override { return answer(CLSID_SpatialFilter, clsid); }
};
const RegisterClass<SpatialFilter> registerSpatialFilter{CLSID_SpatialFilter, L"SpatialFilter"};

}
}

}
