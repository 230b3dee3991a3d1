#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

struct IWorkspaceFactory; struct ITable; struct IFields; struct ICursor; struct IRasterDef; struct IGeometryDef; struct IQueryDefinition;

// A container of datasets: a folder, a geodatabase, or memory.
struct IWorkspace : IUnknown {
    static constexpr GUID iid = "{D4803EE1-79F4-11D0-97FC-0080C7F79481}"_guid;
    virtual HRESULT get_PathName(BSTR* path) = 0;  // as it was opened, without a separator at its end; memory: its name
    virtual HRESULT get_Type(norvWorkspaceType* type) = 0;
    virtual HRESULT get_WorkspaceFactory(IWorkspaceFactory** factory) = 0;
    // The names of the rasters in a folder or geodatabase; E_NOTIMPL for other dataset types and workspaces. Folders identify rasters by
    // the file extensions of the format catalogue, without opening them.
    virtual HRESULT get_DatasetNames(norvDatasetType type, IEnumDatasetName** names) = 0;
    virtual HRESULT ExecuteSQL(BSTR statement) = 0;  // databases; folders: E_NOTIMPL
};

// Opens rasters by their names. Implemented by folders and memory; geodatabases implement IGeodatabaseRasterWorkspace instead.
struct IRasterWorkspace : IUnknown {
    static constexpr GUID iid = "{AAE25031-35FB-11D2-B1F2-00C04F8EDEFF}"_guid;
    virtual HRESULT OpenRasterDataset(BSTR name, IRasterDataset** dataset) = 0;  // fails if there is no such raster
};

// Creates raster datasets. An existing dataset of that name is replaced; DATASET_E_EXISTS if this process has its file open. name: a file
// name or a full path. format: from the raster format catalogue; "MEM" and memory workspaces create datasets without a file. origin: the
// lower left corner.
struct IFileRasterWorkspace : IRasterWorkspace {
    static constexpr GUID iid = "{9FD9A370-1D1B-11D4-ABDA-0008C73FCA1C}"_guid;
    using Extends = IRasterWorkspace;
    virtual HRESULT CreateRasterDataset(BSTR name, BSTR format, IPoint* origin, int32_t columns, int32_t rows, double cellWidth,
                                        double cellHeight, int32_t bands, rstPixelType pixelType, ISpatialReference* reference,
                                        VARIANT_BOOL permanent, IRasterDataset** dataset) = 0;
};

// Creates raster datasets with a storage definition, which may be null; keyword is ignored. In geodatabases, DATASET_E_EXISTS if the name
// is in use.
struct IExtendedRasterWorkspace : IUnknown {
    static constexpr GUID iid = "{2EEB0761-2D5A-459B-8B71-C19A810FB896}"_guid;
    virtual HRESULT CreateRasterDataset(BSTR name, BSTR format, IPoint* origin, int32_t columns, int32_t rows, double cellWidth,
                                        double cellHeight, int32_t bands, rstPixelType pixelType, ISpatialReference* reference,
                                        VARIANT_BOOL permanent, IRasterStorageDef* storage, BSTR keyword, IRasterDataset** dataset) = 0;
};

// Opens and creates rasters in a geodatabase. They cannot have complex or raw pixels: RASTER_E_PIXELTYPE. The definition, which may be
// null, specifies the spatial reference; keyword and geometry are ignored.
struct IGeodatabaseRasterWorkspace : IUnknown {
    static constexpr GUID iid = "{C8778A65-0E27-4CB5-9A50-A7471B398EA7}"_guid;
    // Creates an empty dataset, which takes its size and cells from the first raster that is written into it.
    virtual HRESULT CreateRasterDataset(BSTR name, int32_t bands, rstPixelType pixelType, IRasterStorageDef* storage, BSTR keyword,
                                        IRasterDef* definition, IGeometryDef* geometry, IRasterDataset** dataset) = 0;
    virtual HRESULT SaveRasterDataset(BSTR name, IRaster* raster, IRasterStorageDef* storage, BSTR keyword,
                                      IRasterDef* definition, IGeometryDef* geometry, IRasterDataset** dataset) = 0;
    virtual HRESULT OpenRasterDataset(BSTR name, IRasterDataset** dataset) = 0;
};

// Returns the format to write instead of the given one. Rasters are then saved through IRasterFormatWriter. Not implemented in this
// library.
struct IFormatMappingWorkspace : IUnknown {
    static constexpr GUID iid = "{7DDFF8AD-C8E7-4564-9047-014542CAAE59}"_guid;
    virtual HRESULT MapFormat(BSTR format, IRasterStorageDef* storage, BSTR* mapped) = 0;
};

// Deletes datasets with all their files.
struct IDatasetDeletion : IUnknown {
    static constexpr GUID iid = "{C8404257-0CBD-11D4-9FAC-00C04F6BDF0C}"_guid;
    virtual HRESULT CanDelete(IDataset* dataset, VARIANT_BOOL* can) = 0;
    virtual HRESULT DeleteByName(IDatasetName* name) = 0;
    virtual HRESULT Delete(IDataset* dataset) = 0;
};

// Whether a raster dataset of a given name exists. Implemented by geodatabases.
struct INameExistence : IUnknown {
    static constexpr GUID iid = "{1409899B-E516-463A-B103-0B32F0EE0051}"_guid;
    // false for all types except norvDatasetTypeRaster
    virtual HRESULT get_NameExists(norvDatasetType type, BSTR name, VARIANT_BOOL* exists) = 0;
};

// Opens and creates tables. Those in text files are read-only.
struct ITableWorkspace : IUnknown {
    static constexpr GUID iid = "{209ED0A1-7315-4DDE-9434-12EE91AB68CF}"_guid;
    // name: in folders of dBase and text tables, the file name, with or without ".dbf", ".shp", ".csv" or ".txt" ("image.tif.vat" is
    // image.tif.vat.dbf); in folders of grids, the grid's name. Each call returns a separate object for the same rows.
    virtual HRESULT OpenTable(BSTR name, ITable** table) = 0;
    // Copies the fields; rowClass, extensionClass and keyword are ignored. If there is no object id field, "OBJECTID" is appended, except
    // in grids, which have none, and in dBase tables, where field 0 "OID" is the record number. DATASET_E_EXISTS if the table exists.
    virtual HRESULT CreateTable(BSTR name, IFields* fields, IUID* rowClass, IUID* extensionClass, BSTR keyword, ITable** table) = 0;
    virtual HRESULT CreateQueryDefinition(IQueryDefinition** query) = 0;
};
inline constexpr GUID CLSID_Row = "{A4327EA5-344F-48DA-BB1A-96168B5B0B83}"_guid;  // for CreateTable's rowClass; there is no such class

// A query whose rows have selected fields, in the order of their selection.
struct IQueryDefinition : IUnknown {
    static constexpr GUID iid = "{767F0BD1-A160-44A8-95B4-90D8EC03F068}"_guid;
    virtual HRESULT put_Tables(BSTR names) = 0;  // the name of one table: joins are not supported
    virtual HRESULT put_SubFields(BSTR names) = 0;  // comma-separated, in the order that they will have in each row; empty or "*": all
    virtual HRESULT put_WhereClause(BSTR clause) = 0;
    virtual HRESULT Evaluate(ICursor** rows) = 0;  // change rows by their own Store and Delete, not through the cursor
};

// The syntax of names and values in SQL. Implemented by all workspaces with tables.
struct ISQLSyntax : IUnknown {
    static constexpr GUID iid = "{80747345-5D71-4279-9BF9-E712700465C9}"_guid;
    // Databases split `fullName` at "."; folders take it as the last part, since file names contain dots. Missing parts are null.
    virtual HRESULT ParseTableName(BSTR fullName, BSTR* database, BSTR* owner, BSTR* table) = 0;
    // the last part is the column, the one before it the table
    virtual HRESULT ParseColumnName(BSTR fullName, BSTR* database, BSTR* owner, BSTR* table, BSTR* column) = 0;
    virtual HRESULT QualifyTableName(BSTR database, BSTR owner, BSTR table, BSTR* text) = 0;  // empty parts are left out
    virtual HRESULT QualifyColumnName(BSTR table, BSTR column, BSTR* text) = 0;  // "table.column"
    virtual HRESULT get_FunctionName(norvSQLFunctionName function, BSTR* name) = 0;  // "MIN", "MAX", …
    // For a date (kind 3, VT_DATE): a literal for comparison with date fields of this workspace, exact to the millisecond. E_NOTIMPL for
    // other values.
    virtual HRESULT get_Literal(VARIANT value, int32_t kind, BSTR* text) = 0;
};

// A marker interface of workspaces whose tables have no object id, and 32-bit numbers in "Value" and "Count": folders of grids.
struct ITableRules : IUnknown { static constexpr GUID iid = "{871DBD19-EBAA-47BD-878F-DA49E8F3D823}"_guid; };

// Transactions: changes that are committed atomically.
struct ITransactions : IUnknown {
    static constexpr GUID iid = "{92618594-241B-4968-B17D-7A992D20F840}"_guid;
    virtual HRESULT get_InTransaction(VARIANT_BOOL* open) = 0;
    // E_FAIL while a transaction is open. Acquires the write lock at once: TABLE_E_LOCKED if another process holds it for 5 seconds.
    // Commits what open cursors wrote before; their later changes belong to this transaction.
    virtual HRESULT StartTransaction() = 0;
    virtual HRESULT CommitTransaction() = 0;
    virtual HRESULT AbortTransaction() = 0;  // rolls back what all cursors wrote since the start
};
// A number of edits after which to commit: 0 or more. It has no effect.
struct ITransactionOptions : IUnknown {
    static constexpr GUID iid = "{C2D7DC66-9752-4B31-98FE-F6772AD22E2E}"_guid;
    virtual HRESULT put_AutoCommitInterval(int32_t edits) = 0;
};

// The spatial references of a geodatabase, by number.
struct ISpatialReferenceStore : IUnknown {
    static constexpr GUID iid = "{9210BCE8-A286-4058-B2DD-6C7B6BBE901D}"_guid;
    virtual HRESULT Register(ISpatialReference* reference, int32_t* srid) = 0;  // never 0; equal references have the same number
    virtual HRESULT Get(int32_t srid, ISpatialReference** reference) = 0;  // DATASET_E_MISSING when there is none
};

// The database system of a workspace. Not implemented in this library.
struct IDbmsKind : IUnknown {
    static constexpr GUID iid = "{9A514EE2-1B41-4CBA-B7F6-6E00F511303A}"_guid;
    // kind: 3 SQL Server, 5 PostgreSQL; by default, the kinds 1, 3 and 5 store rasters as "rasterblob"
    virtual HRESULT get_DbmsKind(int32_t* kind) = 0;
};
namespace quv { struct Connection; struct ClientRecord; }
// A workspace in an enterprise database, with the connection to its engine. Not implemented in this library.
struct IEngineConnection : IUnknown {
    static constexpr GUID iid = "{C0DCFC6E-3D4B-4971-BA69-09F587A5AA27}"_guid;
    virtual HRESULT get_Connection(quv::Connection** connection) = 0;
    virtual HRESULT get_Client(quv::ClientRecord** client) = 0;
};

}
