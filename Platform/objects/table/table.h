#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

struct IField; struct IRow; struct IRowBuffer; struct IQueryFilter;

// A table in a folder, a geodatabase or memory. Also implements IObjectClass, IDataset, ITableLoadMode, ISchemaLock and ITableObjectId;
// with a geometry field, IFeatureClass and IGeoDataset; if it belongs to a grid, ITableCountWidth and ITableFile. Its full name is a
// TableName. Tables cannot be copied: create one and load the rows (IRowLoader).
struct ITable : IUnknown {
    static constexpr GUID iid = "{FCB01CB5-9F0B-11D0-BEC7-00805F7C4268}"_guid;
    virtual HRESULT FindField(BSTR name, int32_t* index) = 0;  // case-insensitive; -1 and S_OK if there is none
    virtual HRESULT get_Fields(IFields** fields) = 0;  // a copy, in order
    virtual HRESULT AddField(IField* field) = 0;  // at the end
    virtual HRESULT get_HasOID(VARIANT_BOOL* has) = 0;  // false for text tables and grids
    virtual HRESULT get_OIDFieldName(BSTR* name) = 0;  // an empty string if there is none
    virtual HRESULT CreateRowBuffer(IRowBuffer** buffer) = 0;
    virtual HRESULT GetRow(int64_t id, IRow** row) = 0;  // DATASET_E_MISSING when there is none
    virtual HRESULT RowCount(IQueryFilter* filter, int64_t* rows) = 0;
    // A null filter selects all rows. With recycling, the cursor returns the same row object every time. The cursor of Update can also
    // change and delete rows. Search, Update, Insert: TABLE_E_LOCKED if another process holds a conflicting lock for 5 seconds, or for
    // about half a second while this process has a transaction or a cursor of the table open.
    virtual HRESULT Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** rows) = 0;
    virtual HRESULT Update(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** rows) = 0;
    virtual HRESULT Insert(VARIANT_BOOL buffering, ICursor** rows) = 0;  // buffering is ignored
    virtual HRESULT DeleteSearchedRows(IQueryFilter* filter) = 0;  // S_OK also when no row matches
};

// Iterates over rows, or changes them. E_NOTIMPL: the cursor was not opened for this kind of change. Changes are committed when the
// workspace's last cursor of Update and Insert is released, or with the caller's transaction (ITransactions). If the commit on release
// fails, the error is returned once, by the next call of put_LoadOnlyMode(VARIANT_FALSE), Search, Update, Insert or a similar function.
struct ICursor : IUnknown {
    static constexpr GUID iid = "{E6D922A2-DF18-468F-BDA3-FCB653970978}"_guid;
    virtual HRESULT get_Fields(IFields** fields) = 0;
    virtual HRESULT FindField(BSTR name, int32_t* index) = 0;
    virtual HRESULT NextRow(IRow** row) = 0;  // null and S_FALSE at the end, also if called again
    // id (may be null): receives the id of the new row, VT_I4, or VT_I8 above 32 bits. The buffer keeps its values.
    virtual HRESULT InsertRow(IRowBuffer* buffer, VARIANT* id) = 0;
    virtual HRESULT UpdateRow(IRow* row) = 0;
    virtual HRESULT DeleteRow() = 0;  // the row that NextRow returned last
};
// Inserts rows with ids chosen by the caller. Implemented by all insert cursors.
struct IPresetIdCursor : IUnknown {
    static constexpr GUID iid = "{D242F51C-8B57-426B-A6A4-58BF8FE616EB}"_guid;
    virtual HRESULT InsertRowWithId(IRowBuffer* buffer) = 0;  // with the id set on the buffer (IRowObjectId)
};

// The values of a row. Their types: VT_I2, VT_I4, VT_R4, VT_R8, VT_BSTR, VT_DATE; object ids VT_I4, or VT_I8 above 32 bits; geometries,
// blobs and rasters VT_UNKNOWN with IGeometry, IMemoryBlobStream (a new one at position 0 each time) and IRasterFieldValue; nulls VT_NULL.
struct IRowBuffer : IUnknown {
    static constexpr GUID iid = "{A10DFFAF-F354-4335-BB17-D8E316F76EB2}"_guid;
    virtual HRESULT get_Value(int32_t index, VARIANT* value) = 0;
    // Numbers are converted to the type of the field. VT_NULL and VT_EMPTY set the field to null. Values for the object id field are
    // ignored. Blob streams are read as a whole, whatever their position, when the row is stored. Shapes in another spatial reference are
    // projected to the table's.
    virtual HRESULT put_Value(int32_t index, VARIANT value) = 0;  // TABLE_E_VALUE_REFUSED if it cannot be converted
    virtual HRESULT get_Fields(IFields** fields) = 0;
};
// A row of a table.
struct IRow : IRowBuffer {
    static constexpr GUID iid = "{3D061460-9CF1-476F-B94D-DFC211BCCD59}"_guid;
    using Extends = IRowBuffer;
    virtual HRESULT get_HasOID(VARIANT_BOOL* has) = 0;
    virtual HRESULT get_OID(int64_t* id) = 0;
    virtual HRESULT get_Table(ITable** table) = 0;
    virtual HRESULT Store() = 0;  // writes the values that were changed
    virtual HRESULT Delete() = 0;
};
// The id under which InsertRowWithId stores a row buffer.
struct IRowObjectId : IUnknown {
    static constexpr GUID iid = "{BD005D42-2AEA-4525-AB24-3F3F7C1BF62B}"_guid;
    virtual HRESULT put_OID(int64_t id) = 0;
};

// A row with a geometry.
struct IFeature : IRow {
    static constexpr GUID iid = "{B759A934-FAC1-456F-B38A-D07491C8EA98}"_guid;
    using Extends = IRow;
    virtual HRESULT get_Shape(IGeometry** shape) = 0;  // a copy; null when there is none
};
// A row with a raster.
struct IRasterCatalogItem : IUnknown {
    static constexpr GUID iid = "{16778C24-B8D5-4392-86BA-68CA3E7B4799}"_guid;
    virtual HRESULT get_RasterDataset(IRasterDataset** dataset) = 0;
};

// A table whose rows have ids.
struct IObjectClass : IUnknown {
    static constexpr GUID iid = "{051B25C5-5B8B-42D3-BC40-9A1EC12FBDA5}"_guid;
    virtual HRESULT FindField(BSTR name, int32_t* index) = 0;  // as in ITable
    virtual HRESULT get_Fields(IFields** fields) = 0;
    virtual HRESULT get_OIDFieldName(BSTR* name) = 0;
};
// A table whose rows have geometries.
struct IFeatureClass : IObjectClass {
    static constexpr GUID iid = "{D4803EE6-79F4-11D0-97FC-0080C7F79481}"_guid;
    using Extends = IObjectClass;
    virtual HRESULT get_ShapeType(norvGeometryType* type) = 0;
    virtual HRESULT GetFeature(int64_t id, IFeature** feature) = 0;
    virtual HRESULT FeatureCount(IQueryFilter* filter, int64_t* count) = 0;
    virtual HRESULT Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** features) = 0;
};

// Announces that many rows will be inserted. Inserts do not become faster, but put_LoadOnlyMode(VARIANT_FALSE) fails unless all rows were
// stored.
struct ITableLoadMode : IUnknown {
    static constexpr GUID iid = "{C3BFF943-E069-11D1-AA82-00C04FA37585}"_guid;
    virtual HRESULT put_LoadOnlyMode(VARIANT_BOOL on) = 0;
};
// Locks a table against searches and changes by other processes, including changes of its fields.
struct ISchemaLock : IUnknown {
    static constexpr GUID iid = "{DCA648E5-0FBB-11D3-80A5-00C04F686238}"_guid;
    // kind: 1 shared (default), which holds no lock; 2 exclusive. TABLE_E_SCHEMA_LOCKED while another process holds a lock on the table.
    virtual HRESULT ChangeSchemaLock(int32_t kind) = 0;
};
// Whether the table assigns the ids of new rows.
struct ITableObjectId : IUnknown {
    static constexpr GUID iid = "{69E69771-25FD-47D5-984E-F2C035AC1A3E}"_guid;
    virtual HRESULT get_AssignsObjectIds(VARIANT_BOOL* assigns) = 0;  // true in geodatabases and memory: ids from 1 on, never reused
};
// For the tables of grids, whose counts have 32 bits. The flag can be set, but has no effect.
struct ITableCountWidth : IUnknown {
    static constexpr GUID iid = "{79E9621C-422A-49FF-8C75-E64047098613}"_guid;
    virtual HRESULT get_CheckCounts(VARIANT_BOOL* on) = 0;
    virtual HRESULT put_CheckCounts(VARIANT_BOOL on) = 0;
};
// Sets the file of a grid's table, right after CreateTable. By default it is "<workspace>/<table>/vat.ywk".
struct ITableFile : IUnknown {
    static constexpr GUID iid = "{E0F66EE0-4FF1-45A1-9007-B7239AE08C7E}"_guid;
    virtual HRESULT put_Path(BSTR path) = 0;
};

// Maps attribute tables to their bands. Each dataset has a registry of its own.
struct IAttributeTableRegistry : IUnknown {
    static constexpr GUID iid = "{9878AB06-1535-4064-8C18-B247A476A3EA}"_guid;
    virtual HRESULT Register(ITable* table, IGeoDataset* band) = 0;  // holds no references to the two objects
    virtual HRESULT Unregister(ITable* table) = 0;
};
inline constexpr GUID CLSID_AttributeTableRegistry = "{FE143BF3-8D4E-415A-A7E9-A3AC29AB65A7}"_guid;
// A marker interface of attribute tables: BasicOperation::OpenDataset returns the dataset of a raster with such a table unchanged. Not
// implemented in this library.
struct IAttributeTableKind : IUnknown { static constexpr GUID iid = "{E9075692-7072-11D3-A11E-0000F8775BF9}"_guid; };

// A file that is attached to a row. Not implemented in this library.
struct IAttachment : IUnknown {
    static constexpr GUID iid = "{C9B297BB-8774-492D-B2C9-E372F235E9A7}"_guid;
    virtual HRESULT get_Data(IUnknown** data) = 0;  // implements IBlobExport; may be null
};
// Iterates over attachments. Not implemented in this library.
struct IEnumAttachment : IUnknown {
    static constexpr GUID iid = "{5F86AB7F-852C-49FD-9F61-D77F382D9599}"_guid;
    virtual HRESULT Next(IAttachment** attachment) = 0;  // S_FALSE at the end
};
struct IFIDSet;
// Finds the attachments of rows. Not implemented in this library.
struct IAttachmentManager : IUnknown {
    static constexpr GUID iid = "{41A72BA8-DF5C-4C48-B604-EDCC36515FA6}"_guid;
    virtual HRESULT Query(IFIDSet* ids, IEnumAttachment** attachments) = 0;
};
// For tables with attachments. Not implemented in this library.
struct IAttachmentAccess : IUnknown {
    static constexpr GUID iid = "{8FA8C2B0-5EA0-47C3-BBD2-509487498154}"_guid;
    virtual HRESULT get_AttachmentManager(IAttachmentManager** manager) = 0;  // S_OK only when there is one
};

// Iterates over tables. Not implemented in this library: programs provide their own.
struct ITableCrawler : IUnknown {
    static constexpr GUID iid = "{25C00B19-4DF2-4DBA-9AAE-A7653C8319AF}"_guid;
    virtual HRESULT get_Table(ITable** table) = 0;
    virtual HRESULT putref_Table(ITable* table) = 0;
};
// Copies the rows of one table into another.
struct IRowLoader : IUnknown {
    static constexpr GUID iid = "{EB9B9E68-A5AC-422B-A46A-2919E1A280F2}"_guid;
    virtual HRESULT put_SkipFailedRows(VARIANT_BOOL skip) = 0;  // true by default; false: the first failure ends the load
    // Copies all rows, with fields matched by their names. If an integer field matches the target's object id, its values become the ids.
    virtual HRESULT Load(ITable* source, ITable* target) = 0;
};
inline constexpr GUID CLSID_RowLoader = "{61E8B392-EEA9-45E3-BED0-ECF427CB6D57}"_guid;

}
