#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// Selects the rows of a table that are read, and their fields.
struct IQueryFilter : IUnknown {
    static constexpr GUID iid = "{FDFEBD93-ED75-11D0-9A95-080009EC734B}"_guid;
    virtual HRESULT get_SubFields(BSTR* names) = 0;  // "*", the default: all fields; otherwise a comma-separated list
    // Fields that are left out are read as VT_EMPTY, and the others keep their indexes. An empty string means "*"; names of fields that the
    // table does not have are ignored.
    virtual HRESULT put_SubFields(BSTR names) = 0;
    virtual HRESULT AddField(BSTR name) = 0;  // unless it is in the list already; "*" stays unchanged
    virtual HRESULT get_WhereClause(BSTR* clause) = 0;
    virtual HRESULT put_WhereClause(BSTR clause) = 0;
};
// Further settings of a query filter.
struct IQueryFilterExtras : IUnknown {
    static constexpr GUID iid = "{A78C27B8-5FBC-429D-91F1-8FA811BE3F68}"_guid;
    virtual HRESULT get_PostfixClause(BSTR* clause) = 0;
    virtual HRESULT put_PostfixClause(BSTR clause) = 0;  // "ORDER BY ..."
    // Created at the first call. "_raster_query": a string for IRasterQueryParser.
    virtual HRESULT get_Properties(IPropertySet** properties) = 0;
    virtual HRESULT putref_Properties(IPropertySet* properties) = 0;
};
// Selects only rows whose ids are in the set, and which match the clause.
struct IQueryFilterIds : IUnknown {
    static constexpr GUID iid = "{73233585-0BD2-4B61-A3CF-B2541A4EF27A}"_guid;
    virtual HRESULT get_FIDSet(IFIDSet** ids) = 0;  // null when there is none
    virtual HRESULT putref_FIDSet(IFIDSet* ids) = 0;
};
// Implements IQueryFilter, IQueryFilterExtras, IQueryFilterIds, IClone and IPersistStream.
inline constexpr GUID CLSID_QueryFilter = "{FDFEBD95-ED75-11D0-9A95-080009EC734B}"_guid;

// A query filter that also selects rows by the location of their shapes.
struct ISpatialFilter : IQueryFilter {
    static constexpr GUID iid = "{BCB6CEB7-EF57-4457-9A8B-863165FC992F}"_guid;
    using Extends = IQueryFilter;
    virtual HRESULT get_Geometry(IGeometry** geometry) = 0;  // the object itself
    virtual HRESULT putref_Geometry(IGeometry* geometry) = 0;
    virtual HRESULT get_SpatialRelationship(int32_t* code) = 0;  // 1 (default): the shapes intersect; 2: their envelopes intersect
    virtual HRESULT put_SpatialRelationship(int32_t code) = 0;
};
// Implements ISpatialFilter and the interfaces of CLSID_QueryFilter.
inline constexpr GUID CLSID_SpatialFilter = "{FD8B6F51-B7C4-4A8D-9C9B-1BAF293DE465}"_guid;

// A set of object ids, in ascending order.
struct IFIDSet : IUnknown {
    static constexpr GUID iid = "{0AC34DFD-1B24-4EC5-9B38-0E09444B33C4}"_guid;
    virtual HRESULT Add(int64_t id) = 0;
    virtual HRESULT Reset() = 0;
    virtual HRESULT Next(int64_t* id) = 0;  // S_FALSE at the end; all users of the set share one position
    virtual HRESULT get_Count(int64_t* count) = 0;
};
using IObjectIdSet = IFIDSet;
// Intersects sets of object ids.
struct IFIDSetOperations : IUnknown {
    static constexpr GUID iid = "{4C266530-8FAD-4DF7-AD17-18C406AA39EC}"_guid;
    virtual HRESULT Intersect(IFIDSet* other, IFIDSet** common) = 0;  // a new set
};
// Initially empty. Implements IFIDSet, IFIDSetOperations, IClone and IPersistStream.
inline constexpr GUID CLSID_FIDSet = "{18A3AE3A-11A8-4C27-BAC9-7411312AD6E0}"_guid;

// Iterates over object ids. Not implemented in this library: programs provide their selections.
struct IEnumObjectId : IUnknown {
    static constexpr GUID iid = "{7753F077-D762-4E9C-A04C-5A1FBCD2AD9F}"_guid;
    virtual HRESULT Next(int64_t* id) = 0;  // S_FALSE at the end
};
// The rows that a program has selected. Not implemented in this library.
struct ISelectionSet : IUnknown {
    static constexpr GUID iid = "{1F5957AA-E171-4FDA-A330-1CD57D107A69}"_guid;
    virtual HRESULT get_IDs(IEnumObjectId** ids) = 0;
};

// A row without a table, as read from JSON.
struct IRecord : IUnknown {
    static constexpr GUID iid = "{2765C610-9B52-4888-8312-4DDD0B488A94}"_guid;
    virtual HRESULT get_Value(int32_t index, VARIANT* value) = 0;
    virtual HRESULT AppendValue(VARIANT value) = 0;
};
// Rows without a table, and their fields.
struct IRecordSet : IUnknown {
    static constexpr GUID iid = "{101F112E-8485-48CC-8D25-AE6495B744EF}"_guid;
    virtual HRESULT get_Fields(IFields** fields) = 0;
    virtual HRESULT get_RecordCount(int32_t* count) = 0;
    virtual HRESULT get_Record(int32_t index, IRecord** record) = 0;
};
// Reads an IRecordSet from JSON: "fields" with name, type, alias and length, "features" with attributes and geometry.
struct IRecordSetConverter : IUnknown {
    static constexpr GUID iid = "{AAB2BB1A-090E-4524-8FAD-28AFB032186C}"_guid;
    virtual HRESULT ReadRecordSet(IJSONObject* json, IRecordSet** records) = 0;  // null and S_FALSE if "fields" or "features" is missing
};
inline constexpr GUID CLSID_Record             = "{FA0720F6-29C7-4BF1-980C-419A87BEA789}"_guid;  // IRecord, empty
inline constexpr GUID CLSID_RecordSetConverter = "{AC7161B3-3A10-478F-B0E2-B882A6CF577A}"_guid;

}
