/*
 * Declares the table, its compiled query and its rows, which carry values between COM callers and
 * a SQLite database. A Table holds a schema that is replaced as a whole, not edited, so threads
 * can go on with the one they took. Query keeps what a filter asks for as SQL, ids and a shape
 * test. RowBuffer and Row both store their cells in RowValues, next to a schema pointer of their
 * own; only a Row is tied to a table and can be stored or deleted.
 */
#pragma once
#include "objects/raster/geodataset.h"
#include "objects/table/Cell.h"
#include "objects/table/Database.h"
#include "objects/table/TileRows.h"
#include "objects/table/storedValues.h"
#include "objects/table/table.h"
#include "objects/workspace/dataset.h"
#include "objects/workspace/workspace.h"

inline namespace tessarin {

namespace tables {

class Table final : public ComObject<Table, ITable, IFeatureClass, IDataset, IGeoDataset, ITableLoadMode, ISchemaLock, ITableObjectId,
                                     ITableCountWidth, ITableFile, ITileRows> {
public:
    // `schema` has been moved from when tileQuery is set, so selectTiles reads knownSchema. This
    // works because knownSchema is declared before tileQuery: members are initialized in the order
    // of their declaration, not of this list. `schema` must not be null.
    Table(std::shared_ptr<Database> database, SchemaPtr schema, IWorkspace* workspace)
        : database(std::move(database)), workspace(workspace), knownSchema(std::move(schema)), tileQuery(selectTiles(*knownSchema)) {}
    ~Table() override;
    bool answers(const GUID& iid) const;

    const std::shared_ptr<Database> database;
    const ComPtr<IWorkspace> workspace;
    SchemaPtr schema();  // the current one
    // The caller passes the schema because the lock file is named in it, and the current schema
    // may be another one by the time of unlock. Give unlock the same arguments as lock.
    bool lock(const TableSchema& schema, bool exclusive);  // against other processes; for cursors
    void unlock(const TableSchema& schema, bool exclusive);
    // Repeats `work` while it returns TABLE_E_SCHEMA_LOCKED because another process has locked the table. Returns TABLE_E_LOCKED after 5 s,
    // or earlier if the other process may be waiting for this one. Between two attempts, it holds no lock.
    HRESULT patiently(const std::function<HRESULT()>& work);

    HRESULT FindField(BSTR name, int32_t* index) override;
    HRESULT get_Fields(IFields** fields) override;
    HRESULT AddField(IField* field) override;
    HRESULT get_HasOID(VARIANT_BOOL* has) override;
    HRESULT get_OIDFieldName(BSTR* name) override;
    HRESULT CreateRowBuffer(IRowBuffer** buffer) override;
    HRESULT GetRow(int64_t id, IRow** row) override;
    HRESULT RowCount(IQueryFilter* filter, int64_t* rows) override;
    HRESULT Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** rows) override;
    HRESULT Update(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** rows) override;
    HRESULT Insert(VARIANT_BOOL buffering, ICursor** rows) override;
    HRESULT DeleteSearchedRows(IQueryFilter* filter) override;

    HRESULT get_ShapeType(norvGeometryType* type) override;
    HRESULT GetFeature(int64_t id, IFeature** feature) override;
    HRESULT FeatureCount(IQueryFilter* filter, int64_t* count) override { return RowCount(filter, count); }
    HRESULT get_SpatialReference(ISpatialReference** reference) override;
    HRESULT get_Extent(IEnvelope** extent) override;

    HRESULT get_Name(BSTR* name) override;
    HRESULT get_FullName(IName** name) override;
    HRESULT get_BrowseName(BSTR* name) override;
    HRESULT put_BrowseName(BSTR name) override { browseName = name; return S_OK; }
    HRESULT get_Type(norvDatasetType* type) override;
    HRESULT get_Category(BSTR* category) override;
    HRESULT get_Subsets(IEnumDataset** subsets) override;
    HRESULT get_Workspace(IWorkspace** result) override { return workspace.copyTo(result); }
    HRESULT get_PropertySet(IPropertySet** properties) override;
    HRESULT CanCopy(VARIANT_BOOL* can) override;
    HRESULT Copy(BSTR name, IWorkspace* workspace, IDataset** copy) override;
    HRESULT CanDelete(VARIANT_BOOL* can) override;
    HRESULT Delete() override;
    HRESULT CanRename(VARIANT_BOOL* can) override;
    HRESULT Rename(BSTR name) override;

    // does not make inserts faster; switching it off fails unless all rows were stored
    HRESULT put_LoadOnlyMode(VARIANT_BOOL on) override;
    HRESULT ChangeSchemaLock(int32_t kind) override;
    HRESULT get_AssignsObjectIds(VARIANT_BOOL* assigns) override;
    HRESULT get_CheckCounts(VARIANT_BOOL* on) override;
    HRESULT put_CheckCounts(VARIANT_BOOL on) override { checkCounts = on; return S_OK; }
    HRESULT put_Path(BSTR path) override;
    HRESULT Read(const wchar_t* firstKey, const wchar_t* lastKey, const TileVisitor& visitor) override;

private:
    static std::string selectTiles(const TableSchema& schema);  // empty if the table has no tiles
    // Copies the shared pointer under the mutex, so the caller's schema stays alive and unchanged
    // even if setSchema replaces it a moment later.
    SchemaPtr lastSchema() const { const std::lock_guard guard(schemaMutex); return knownSchema; }
    void setSchema(const SchemaPtr& schema) { const std::lock_guard guard(schemaMutex); knownSchema = schema; }
    // Guards knownSchema alone; mutable because lastSchema is const.
    mutable std::mutex schemaMutex;
    SchemaPtr knownSchema;  // replaced by any thread
    // Built once by the constructor. Read uses it without taking schemaMutex, possibly on several
    // threads, so it must not change afterwards.
    std::string tileQuery;
    String browseName;
    bool schemaLocked = false, checkCounts = true;
};

// A query filter compiled for one table.
struct Query {
    std::string condition, postfix;  // SQL; empty: none
    std::vector<bool> loaded;  // for each field, whether it is read
    // hasIds is kept apart from `ids` because an empty list differs from no list: with hasIds true
    // and no ids, isPlain and isEverything are both false, so the query is not mistaken for one
    // that selects all rows.
    bool hasIds = false, ordered = false;
    std::vector<int64_t> ids;
    std::unique_ptr<class ShapeTest> shape;

    // ShapeTest is only declared here, and unique_ptr needs the full class to delete it, so both
    // must be defined where that class is known. The destructor and the unique_ptr also rule out
    // copying and moving a Query.
    Query();
    ~Query();
    HRESULT compile(IQueryFilter* filter, const TableSchema& schema);
    // With the condition "A > 1" and nothing else, isPlain is true and isEverything false; a
    // postfix makes both false. `ordered` and `loaded` are not considered.
    bool isPlain() const { return !hasIds && !shape && postfix.empty(); }  // only `condition` selects rows
    bool isEverything() const { return isPlain() && condition.empty(); }
    HRESULT findRows(Database& database, const TableSchema& schema, std::vector<int64_t>& foundIds) const;
};

struct RowData {
    int64_t id = 0;
    Cells cells;
};
std::string selectRows(const TableSchema& schema, const std::vector<bool>& loaded);  // "SELECT _rowid_, ... FROM ..."
void readRow(sqlite3_stmt* statement, const TableSchema& schema, const std::vector<bool>& loaded, RowData& row);

// The common base of row buffers and rows.
class RowValues {
public:
    SchemaPtr schema;
    RowData data;
    virtual ~RowValues() = default;
    HRESULT getValue(int32_t index, VARIANT* value) const;
    HRESULT putValue(int32_t index, const VARIANT& value);
};

class RowBuffer final : public ComObject<RowBuffer, IRowBuffer, IRowObjectId, IStoredValues>, public RowValues {
public:
    explicit RowBuffer(SchemaPtr schema);
    // RowValues and IRowBuffer are separate bases, so the methods of one do not override those of
    // the other; these two pass the calls on.
    HRESULT get_Value(int32_t index, VARIANT* value) override { return getValue(index, value); }
    HRESULT put_Value(int32_t index, VARIANT value) override { return putValue(index, value); }
    HRESULT get_Fields(IFields** fields) override;
    HRESULT put_OID(int64_t id) override { data.id = id; return S_OK; }
    HRESULT TakeValue(int32_t index, IRowBuffer* row, int32_t from) override;
private:
    ComPtr<IRowBuffer> source;  // the row last passed to TakeValue; sourceValues: the same object, or null for a third-party row
    // Does not own the row: the pointer is valid only while `source` holds that object, so both
    // must change together.
    const RowValues* sourceValues = nullptr;
};

class Row final : public ComObject<Row, IFeature, IRasterCatalogItem>, public RowValues {
public:
    // `schema` is a member of the base class and cannot stand in the initializer list; `this->`
    // tells it from the parameter.
    Row(Table* table, SchemaPtr schema) : table(table) { this->schema = std::move(schema); }
    bool answers(const GUID& iid) const;
    HRESULT get_Value(int32_t index, VARIANT* value) override { return getValue(index, value); }
    HRESULT put_Value(int32_t index, VARIANT value) override { return putValue(index, value); }
    HRESULT get_Fields(IFields** fields) override;
    HRESULT get_HasOID(VARIANT_BOOL* has) override;
    HRESULT get_OID(int64_t* id) override;
    HRESULT get_Table(ITable** result) override;
    HRESULT Store() override;
    HRESULT Delete() override;
    HRESULT get_Shape(IGeometry** shape) override;
    HRESULT get_RasterDataset(IRasterDataset** dataset) override;

    HRESULT write();  // writes the changed values in the open transaction
    void clearChanges() { for (Cell& cell : data.cells) cell.changed = false; }  // once they are stored: until then, write can be repeated
    HRESULT erase();
private:
    // Keeps the table, and through it the database and workspace, alive as long as the row exists.
    const ComPtr<Table> table;
};

HRESULT openRowCursor(Table* table, IQueryFilter* filter, bool recycling, bool forUpdate, ICursor** cursor);
HRESULT openInsertCursor(Table* table, ICursor** cursor);

}

}
