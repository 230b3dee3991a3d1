#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

struct IField; struct IRow; struct IRowBuffer; struct IQueryFilter;

struct ITable : IUnknown {
    static constexpr GUID iid = "{FCB01CB5-9F0B-11D0-BEC7-00805F7C4268}"_guid;
    virtual HRESULT FindField(BSTR name, int32_t* index) = 0;  // S_OK and -1 when absent; any letter case
    virtual HRESULT get_Fields(IFields** fields) = 0;  // a copy, in order
    virtual HRESULT AddField(IField* field) = 0;  // at the end
    virtual HRESULT get_HasOID(VARIANT_BOOL* has) = 0;  // false for text tables and grids
    virtual HRESULT get_OIDFieldName(BSTR* name) = 0;  // S_OK and an empty text when there is none
    virtual HRESULT CreateRowBuffer(IRowBuffer** buffer) = 0;
    virtual HRESULT GetRow(int64_t id, IRow** row) = 0;  // DATASET_E_MISSING when there is none
    virtual HRESULT RowCount(IQueryFilter* filter, int64_t* rows) = 0;
    // A null filter means all rows. With recycling the cursor hands out one row object again and again.
    virtual HRESULT Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** rows) = 0;
    virtual HRESULT Update(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** rows) = 0;
    virtual HRESULT Insert(VARIANT_BOOL buffering, ICursor** rows) = 0;
    virtual HRESULT DeleteSearchedRows(IQueryFilter* filter) = 0;  // no match is not a failure
};
// A table object answers ITable, IObjectClass, IDataset (full name: a TableName; CanCopy false, so that callers create a table and load the
// rows), ITableLoadMode, ISchemaLock, ITableObjectId; with a geometry field also IFeatureClass and IGeoDataset. Grid tables answer
// ITableCountWidth and ITableFile too; no other table does.

struct ICursor : IUnknown {
    static constexpr GUID iid = "{E6D922A2-DF18-468F-BDA3-FCB653970978}"_guid;
    virtual HRESULT get_Fields(IFields** fields) = 0;
    virtual HRESULT FindField(BSTR name, int32_t* index) = 0;
    virtual HRESULT NextRow(IRow** row) = 0;  // S_OK with a row; S_FALSE and null at the end, again and again
    // id: VT_I4, VT_I8 above 32 bits; may be null. The buffer keeps its values
    virtual HRESULT InsertRow(IRowBuffer* buffer, VARIANT* id) = 0;
    virtual HRESULT UpdateRow(IRow* row) = 0;
    virtual HRESULT DeleteRow() = 0;  // the row handed out last
};
struct IPresetIdCursor : IUnknown {  // second insert interface of every insert cursor
    static constexpr GUID iid = "{D242F51C-8B57-426B-A6A4-58BF8FE616EB}"_guid;
    virtual HRESULT InsertRowWithId(IRowBuffer* buffer) = 0;  // under the id that the buffer was given
};

// Values by field type: VT_I2, VT_I4, VT_R4, VT_R8, VT_BSTR, VT_DATE; object id VT_I4 (VT_I8 above 32 bits); geometry VT_UNKNOWN with
// IGeometry; blob VT_UNKNOWN with IMemoryBlobStream, new and at position 0 on each read; raster VT_UNKNOWN with IRasterFieldValue; no value
// VT_NULL.
struct IRowBuffer : IUnknown {
    static constexpr GUID iid = "{A10DFFAF-F354-4335-BB17-D8E316F76EB2}"_guid;
    virtual HRESULT get_Value(int32_t index, VARIANT* value) = 0;
    // Numbers convert to the field's type (callers write VT_I4 and VT_UI1 into any number field, VT_R8 into integer ones). VT_NULL and
    // VT_EMPTY store "no value". The object id field accepts every value and ignores it. Blobs are taken whole, whatever their position, on
    // insert.
    virtual HRESULT put_Value(int32_t index, VARIANT value) = 0;  // TABLE_E_VALUE_REFUSED when nothing converts
    virtual HRESULT get_Fields(IFields** fields) = 0;
};
struct IRow : IRowBuffer {
    static constexpr GUID iid = "{3D061460-9CF1-476F-B94D-DFC211BCCD59}"_guid;
    using Extends = IRowBuffer;
    virtual HRESULT get_HasOID(VARIANT_BOOL* has) = 0;
    virtual HRESULT get_OID(int64_t* id) = 0;
    virtual HRESULT get_Table(ITable** table) = 0;
    virtual HRESULT Store() = 0;  // writes the changed values
    virtual HRESULT Delete() = 0;
};
struct IRowObjectId : IUnknown {  // object-id interface of row buffers
    static constexpr GUID iid = "{BD005D42-2AEA-4525-AB24-3F3F7C1BF62B}"_guid;
    virtual HRESULT put_OID(int64_t id) = 0;
};

struct IFeature : IRow {  // rows of tables with a geometry field
    static constexpr GUID iid = "{B759A934-FAC1-456F-B38A-D07491C8EA98}"_guid;
    using Extends = IRow;
    virtual HRESULT get_Shape(IGeometry** shape) = 0;  // a copy; null when the row has none
};
struct IRasterCatalogItem : IUnknown {  // second interface of features with a raster field
    static constexpr GUID iid = "{16778C24-B8D5-4392-86BA-68CA3E7B4799}"_guid;
    virtual HRESULT get_RasterDataset(IRasterDataset** dataset) = 0;
};

struct IObjectClass : IUnknown {  // a table whose rows have ids
    static constexpr GUID iid = "{051B25C5-5B8B-42D3-BC40-9A1EC12FBDA5}"_guid;
    virtual HRESULT FindField(BSTR name, int32_t* index) = 0;  // as in ITable, one function serves both
    virtual HRESULT get_Fields(IFields** fields) = 0;
    virtual HRESULT get_OIDFieldName(BSTR* name) = 0;
};
struct IFeatureClass : IObjectClass {
    static constexpr GUID iid = "{D4803EE6-79F4-11D0-97FC-0080C7F79481}"_guid;
    using Extends = IObjectClass;
    virtual HRESULT get_ShapeType(norvGeometryType* type) = 0;
    virtual HRESULT GetFeature(int64_t id, IFeature** feature) = 0;
    virtual HRESULT FeatureCount(IQueryFilter* filter, int64_t* count) = 0;
    virtual HRESULT Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** features) = 0;
};

struct ITableLoadMode : IUnknown {  // true before many inserts, false after
    static constexpr GUID iid = "{C3BFF943-E069-11D1-AA82-00C04FA37585}"_guid;
    virtual HRESULT put_LoadOnlyMode(VARIANT_BOOL on) = 0;
};
struct ISchemaLock : IUnknown {  // shared at the start
    static constexpr GUID iid = "{DCA648E5-0FBB-11D3-80A5-00C04F686238}"_guid;
    virtual HRESULT ChangeSchemaLock(int32_t kind) = 0;  // 1 shared, 2 exclusive; TABLE_E_SCHEMA_LOCKED while another process holds it
};
struct ITableObjectId : IUnknown {  // who gives new rows their ids
    static constexpr GUID iid = "{69E69771-25FD-47D5-984E-F2C035AC1A3E}"_guid;
    virtual HRESULT get_AssignsObjectIds(VARIANT_BOOL* assigns) = 0;  // true in geodatabases and memory: ids from 1 up, never used twice
};
struct ITableCountWidth : IUnknown {  // counts are 32-bit integers, at most 2147483647. Writers clear the flag while they write
    static constexpr GUID iid = "{79E9621C-422A-49FF-8C75-E64047098613}"_guid;
    virtual HRESULT get_CheckCounts(VARIANT_BOOL* on) = 0;
    virtual HRESULT put_CheckCounts(VARIANT_BOOL on) = 0;
};
struct ITableFile : IUnknown {  // table-file interface: <workspace>/<table>/vat.ywk, given right after CreateTable
    static constexpr GUID iid = "{E0F66EE0-4FF1-45A1-9007-B7239AE08C7E}"_guid;
    virtual HRESULT put_Path(BSTR path) = 0;
};

// which table belongs to which band. Made by every dataset; keep it cheap.
struct IAttributeTableRegistry : IUnknown {
    static constexpr GUID iid = "{9878AB06-1535-4064-8C18-B247A476A3EA}"_guid;
    virtual HRESULT Register(ITable* table, IGeoDataset* band) = 0;  // holds neither
    virtual HRESULT Unregister(ITable* table) = 0;
};
inline constexpr GUID CLSID_AttributeTableRegistry = "{FE143BF3-8D4E-415A-A7E9-A3AC29AB65A7}"_guid;
// marks the table of a raster whose dataset must be taken as it is. No
// table answers it at first.
struct IAttributeTableKind : IUnknown { static constexpr GUID iid = "{E9075692-7072-11D3-A11E-0000F8775BF9}"_guid; };

struct IAttachment : IUnknown {
    static constexpr GUID iid = "{C9B297BB-8774-492D-B2C9-E372F235E9A7}"_guid;
    virtual HRESULT get_Data(IUnknown** data) = 0;  // may be null; answers IBlobExport
};
struct IEnumAttachment : IUnknown {
    static constexpr GUID iid = "{5F86AB7F-852C-49FD-9F61-D77F382D9599}"_guid;
    virtual HRESULT Next(IAttachment** attachment) = 0;  // S_FALSE at the end
};
struct IFIDSet;
struct IAttachmentManager : IUnknown {
    static constexpr GUID iid = "{41A72BA8-DF5C-4C48-B604-EDCC36515FA6}"_guid;
    virtual HRESULT Query(IFIDSet* ids, IEnumAttachment** attachments) = 0;
};
struct IAttachmentAccess : IUnknown {  // attachments of a table
    static constexpr GUID iid = "{8FA8C2B0-5EA0-47C3-BBD2-509487498154}"_guid;
    virtual HRESULT get_AttachmentManager(IAttachmentManager** manager) = 0;  // S_OK only when the table has one
};

struct ITableCrawler : IUnknown {  // supplied by callers
    static constexpr GUID iid = "{25C00B19-4DF2-4DBA-9AAE-A7653C8319AF}"_guid;
    virtual HRESULT get_Table(ITable** table) = 0;
    virtual HRESULT putref_Table(ITable* table) = 0;
};
struct IRowLoader : IUnknown {  // copies the rows of one table into another
    static constexpr GUID iid = "{EB9B9E68-A5AC-422B-A46A-2919E1A280F2}"_guid;
    virtual HRESULT put_SkipFailedRows(VARIANT_BOOL skip) = 0;  // callers turn it off: the first failure ends the load
    // all rows, fields matched by name; a whole-number field that meets the target's object id gives the rows their ids
    virtual HRESULT Load(ITable* source, ITable* target) = 0;
};
inline constexpr GUID CLSID_RowLoader = "{61E8B392-EEA9-45E3-BED0-ECF427CB6D57}"_guid;

}
