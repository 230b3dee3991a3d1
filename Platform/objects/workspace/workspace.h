#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

struct IWorkspaceFactory; struct ITable; struct IFields; struct ICursor; struct IRasterDef; struct IGeometryDef; struct IQueryDefinition;

struct IWorkspace : IUnknown {
    static constexpr GUID iid = "{D4803EE1-79F4-11D0-97FC-0080C7F79481}"_guid;
    virtual HRESULT get_PathName(BSTR* path) = 0;  // as it was opened, without a separator at its end; memory: its name
    virtual HRESULT get_Type(norvWorkspaceType* type) = 0;
    virtual HRESULT get_WorkspaceFactory(IWorkspaceFactory** factory) = 0;
    // rasters (12) of a folder in order of names, told by the extensions of the format catalogue
    // and never opened: folders hold 100,000 files; E_NOTIMPL for types that the workspace does not list
    virtual HRESULT get_DatasetNames(norvDatasetType type, IEnumDatasetName** names) = 0;
    virtual HRESULT ExecuteSQL(BSTR statement) = 0;  // folders: E_NOTIMPL
};

struct IRasterWorkspace : IUnknown {  // opens rasters by name
    static constexpr GUID iid = "{AAE25031-35FB-11D2-B1F2-00C04F8EDEFF}"_guid;
    virtual HRESULT OpenRasterDataset(BSTR name, IRasterDataset** dataset) = 0;  // a missing dataset is a failure
};

// Origin: the lower-left corner, in map units. Cell sizes above 0.
// format "TIFF", "IMAGINE Image", "GRID", "CACHE", "MEM", ...: a name of the raster format catalogue; memory workspaces ignore it.
// name: a file name or a full path; an existing dataset is replaced.
struct IFileRasterWorkspace : IRasterWorkspace {
    static constexpr GUID iid = "{9FD9A370-1D1B-11D4-ABDA-0008C73FCA1C}"_guid;
    using Extends = IRasterWorkspace;
    virtual HRESULT CreateRasterDataset(BSTR name, BSTR format, IPoint* origin, int32_t columns, int32_t rows, double cellWidth,
                                        double cellHeight, int32_t bands, rstPixelType pixelType, ISpatialReference* reference,
                                        VARIANT_BOOL permanent, IRasterDataset** dataset) = 0;
};

// asked first by every writer. keyword: "Defaults" or "".
struct IExtendedRasterWorkspace : IUnknown {
    static constexpr GUID iid = "{2EEB0761-2D5A-459B-8B71-C19A810FB896}"_guid;
    virtual HRESULT CreateRasterDataset(BSTR name, BSTR format, IPoint* origin, int32_t columns, int32_t rows, double cellWidth,
                                        double cellHeight, int32_t bands, rstPixelType pixelType, ISpatialReference* reference,
                                        VARIANT_BOOL permanent, IRasterStorageDef* storage, BSTR keyword, IRasterDataset** dataset) = 0;
};

// Callers refuse pixel types above 10 here.
// keyword: "DEFAULTS" or a configuration keyword; definition carries the spatial reference; geometry is always null.
struct IGeodatabaseRasterWorkspace : IUnknown {
    static constexpr GUID iid = "{C8778A65-0E27-4CB5-9A50-A7471B398EA7}"_guid;
    virtual HRESULT CreateRasterDataset(BSTR name, int32_t bands, rstPixelType pixelType, IRasterStorageDef* storage, BSTR keyword,
                                        IRasterDef* definition, IGeometryDef* geometry, IRasterDataset** dataset) = 0;
    virtual HRESULT SaveRasterDataset(BSTR name, IRaster* raster, IRasterStorageDef* storage, BSTR keyword,
                                      IRasterDef* definition, IGeometryDef* geometry, IRasterDataset** dataset) = 0;
    virtual HRESULT OpenRasterDataset(BSTR name, IRasterDataset** dataset) = 0;
};

// the format to write instead. Its presence selects the generic save road
struct IFormatMappingWorkspace : IUnknown {
    static constexpr GUID iid = "{7DDFF8AD-C8E7-4564-9047-014542CAAE59}"_guid;
    virtual HRESULT MapFormat(BSTR format, IRasterStorageDef* storage, BSTR* mapped) = 0;
};

struct IDatasetDeletion : IUnknown {  // deletes datasets with all their files
    static constexpr GUID iid = "{C8404257-0CBD-11D4-9FAC-00C04F6BDF0C}"_guid;
    virtual HRESULT CanDelete(IDataset* dataset, VARIANT_BOOL* can) = 0;
    virtual HRESULT DeleteByName(IDatasetName* name) = 0;
    // rasters in files: IRasterDatasetImpl::DeleteSelf removes these, then IRasterDatasetPrivate::Close
    virtual HRESULT Delete(IDataset* dataset) = 0;
};                                                  // Never through IDataset::Delete, which comes here

struct INameExistence : IUnknown {  // name-exists test; asked with types 12 and 16
    static constexpr GUID iid = "{1409899B-E516-463A-B103-0B32F0EE0051}"_guid;
    virtual HRESULT get_NameExists(norvDatasetType type, BSTR name, VARIANT_BOOL* exists) = 0;
};

struct ITableWorkspace : IUnknown {
    static constexpr GUID iid = "{209ED0A1-7315-4DDE-9434-12EE91AB68CF}"_guid;
    // dBase and text folders: the file name, with or without ".dbf", ".shp", ".csv", ".txt" ("image.tif.vat" is image.tif.vat.dbf).
    // Grid folders: the grid's name; the table is <name>/vat.ywk. Each call gives an object of its own over the same rows.
    virtual HRESULT OpenTable(BSTR name, ITable** table) = 0;
    // rowClass: null or CLSID_Row; extensionClass: null; keyword: "DEFAULTS" or "". The new table takes copies of the fields;
    // one without an object identifier field gets "OBJECTID" at its end. dBase tables always list the record number as field 0, "OID",
    // which also works in clauses; grids have none. An existing table: DATASET_E_EXISTS.
    virtual HRESULT CreateTable(BSTR name, IFields* fields, IUID* rowClass, IUID* extensionClass, BSTR keyword, ITable** table) = 0;
    virtual HRESULT CreateQueryDefinition(IQueryDefinition** query) = 0;
};
inline constexpr GUID CLSID_Row = "{A4327EA5-344F-48DA-BB1A-96168B5B0B83}"_guid;  // only ever named, never created by callers

struct IQueryDefinition : IUnknown {  // a query over one or several tables
    static constexpr GUID iid = "{767F0BD1-A160-44A8-95B4-90D8EC03F068}"_guid;
    virtual HRESULT put_Tables(BSTR names) = 0;
    virtual HRESULT put_SubFields(BSTR names) = 0;  // here positions follow this list: position 0 is its first name
    virtual HRESULT put_WhereClause(BSTR clause) = 0;
    virtual HRESULT Evaluate(ICursor** rows) = 0;
};

// Of the workspace object itself: a query on it gives the workspace back.
struct ISQLSyntax : IUnknown {
    static constexpr GUID iid = "{80747345-5D71-4279-9BF9-E712700465C9}"_guid;
    // Databases split at "."; folders answer the whole text as table or column (file names hold dots). Missing parts are null.
    virtual HRESULT ParseTableName(BSTR full, BSTR* database, BSTR* owner, BSTR* table) = 0;
    // last part column; the one before it table
    virtual HRESULT ParseColumnName(BSTR full, BSTR* database, BSTR* owner, BSTR* table, BSTR* column) = 0;
    virtual HRESULT QualifyTableName(BSTR database, BSTR owner, BSTR table, BSTR* full) = 0;  // empty parts are left out
    virtual HRESULT QualifyColumnName(BSTR table, BSTR column, BSTR* full) = 0;  // "table.column"
    virtual HRESULT get_FunctionName(norvSQLFunctionName function, BSTR* name) = 0;  // "MIN", "MAX", ...
    // kind 3, VT_DATE: a literal that compares rightly with date fields of this workspace, to the millisecond. Others: E_NOTIMPL
    virtual HRESULT get_Literal(VARIANT value, int32_t kind, BSTR* text) = 0;
};

// Marks a workspace whose tables carry no object identifier field and have 32-bit integer "Value" and "Count"
struct ITableRules : IUnknown { static constexpr GUID iid = "{871DBD19-EBAA-47BD-878F-DA49E8F3D823}"_guid; };

struct ITransactions : IUnknown {  // changes that happen whole or not at all
    static constexpr GUID iid = "{92618594-241B-4968-B17D-7A992D20F840}"_guid;
    virtual HRESULT get_InTransaction(VARIANT_BOOL* open) = 0;
    // E_FAIL while one is open. Takes the right to write at once: TABLE_E_LOCKED when another process keeps it for 5 s. What open cursors
    // wrote before is committed first; from then on they work inside this transaction.
    virtual HRESULT StartTransaction() = 0;
    virtual HRESULT CommitTransaction() = 0;
    virtual HRESULT AbortTransaction() = 0;  // rolls back what all cursors wrote since the start
};
struct ITransactionOptions : IUnknown {  // a number of 0 or more; kept, without effect
    static constexpr GUID iid = "{C2D7DC66-9752-4B31-98FE-F6772AD22E2E}"_guid;
    virtual HRESULT put_AutoCommitInterval(int32_t edits) = 0;
};

struct ISpatialReferenceStore : IUnknown {  // the spatial references of a geodatabase, by number
    static constexpr GUID iid = "{9210BCE8-A286-4058-B2DD-6C7B6BBE901D}"_guid;
    virtual HRESULT Register(ISpatialReference* reference, int32_t* srid) = 0;  // never 0; an equal reference gets the same id
    virtual HRESULT Get(int32_t srid, ISpatialReference** reference) = 0;  // unknown id: DATASET_E_MISSING
};

struct IDbmsKind : IUnknown {  // 3 SQL Server, 5 PostgreSQL
    static constexpr GUID iid = "{9A514EE2-1B41-4CBA-B7F6-6E00F511303A}"_guid;
    virtual HRESULT get_DbmsKind(int32_t* kind) = 0;  // 1, 3, 5 keep rasters as "rasterblob" by default. Not the ids of the DBMS name table
};
namespace quv { struct Connection; struct ClientRecord; }
struct IEngineConnection : IUnknown {  // enterprise workspaces only
    static constexpr GUID iid = "{C0DCFC6E-3D4B-4971-BA69-09F587A5AA27}"_guid;
    virtual HRESULT get_Connection(quv::Connection** connection) = 0;
    virtual HRESULT get_Client(quv::ClientRecord** client) = 0;
};

}
