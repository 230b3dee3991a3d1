/*
 * Carries out the operations on one table: its fields, rows, extent, names and locks. Methods work
 * on a snapshot of the schema, either the last known one from lastSchema or the one that schema
 * fetches from the database, and setSchema stores the new one after a change. Rows are read and
 * deleted with SQLite statements built from that snapshot. Changes to rows or schema need the
 * table's exclusive lock against other processes; cursors and deletions wait for it in patiently,
 * while AddField, Rename and Delete fail at once if it is taken.
 */
#include "objects/table/TableObject.h"
#include <sqlite3.h>
#include "com/answer.h"
#include "com/factory.h"
#include "objects/property/propertySet.h"
#include "objects/spatialref/spatialref.h"
#include "objects/table/FolderTables.h"
#include "objects/table/ShapeBytes.h"
#include "objects/table/TableLocks.h"
#include "objects/workspace/names.h"
#include "objects/workspace/workspace.h"

inline namespace tessarin {

namespace tables {

// A caller may release the table without having returned to a shared schema lock; the lock would
// then outlive the object.
Table::~Table() { if (schemaLocked) unlock(*lastSchema(), true); }

// The interfaces offered depend on the schema. Those for features require a shape column, which
// get_ShapeType, get_SpatialReference and get_Extent take for granted when they use `shape` as an
// index.
bool Table::answers(const GUID& iid) const {
    if (iid == IFeatureClass::iid || iid == IGeoDataset::iid) return lastSchema()->shape >= 0;
    if (iid == ITileRows::iid) return !tileQuery.empty();
    if (iid == ITableCountWidth::iid || iid == ITableFile::iid) return lastSchema()->isGrid;
    return true;
}

// The known schema is replaced only if the database could be asked; a failure is not reported to
// the caller.
SchemaPtr Table::schema() {
    const ReadAccess reader(*database);
    SchemaPtr newSchema = lastSchema();
    if (SUCCEEDED(reader->newestSchema(newSchema))) setSchema(newSchema);
    return newSchema;
}

// A table without a lock file counts as locked. Other locks of this process never stand in the way
// here, because lockTable's default for maxOther is INT_MAX.
bool Table::lock(const TableSchema& schema, bool exclusive) {
    return schema.lockFile.empty() || lockTable(schema.lockFile, exclusive, database->isOurLockFile());
}
void Table::unlock(const TableSchema& schema, bool exclusive) { if (!schema.lockFile.empty()) unlockTable(schema.lockFile, exclusive); }

// Runs the work again from its start while it returns TABLE_E_SCHEMA_LOCKED, and passes on any
// other status. The work must therefore give back on return whatever it took, or its own locks
// would keep the other process waiting.
HRESULT Table::patiently(const std::function<HRESULT()>& work) {
    // With pauses of a millisecond, this ends a mutual wait after roughly half a second instead of
    // five.
    constexpr int maxMutualWaits = 400;
    return guarded([&]() -> HRESULT {
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(5);
        int mutualWaits = 0;  // attempts in a row at which the other process may have been waiting for this one
        for (;; std::this_thread::sleep_for(std::chrono::milliseconds(1))) {
            if (const HRESULT status = work(); status != TABLE_E_SCHEMA_LOCKED) return status;
            const SchemaPtr current = lastSchema();
            // If this process has a change open or holds the table's lock, the other one may be
            // waiting for exactly that, and neither would ever proceed. One attempt without such a
            // hold starts the count again.
            mutualWaits = database->hasOpenChange() || holdsLock(current->lockFile) ? mutualWaits + 1 : 0;
            // Callers see TABLE_E_LOCKED after the waiting, so TABLE_E_SCHEMA_LOCKED stays the
            // signal for another attempt.
            if (mutualWaits == maxMutualWaits || std::chrono::steady_clock::now() >= end)
                return reportFailure(TABLE_E_LOCKED, L"The table \"" + current->name + L"\" is locked by another process.");
        }
    });
}

HRESULT Table::FindField(BSTR name, int32_t* index) { return guarded([&] { return answer(findField(schema()->fields, name), index); }); }

HRESULT Table::get_Fields(IFields** fields) {
    if (!fields) return E_POINTER;
    return guarded([&] { return makeFields(schema()->fields).copyTo(fields); });
}

HRESULT Table::AddField(IField* field) {
    if (!field) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        const SchemaPtr current = schema();
        if (current->readOnly) return STG_E_ACCESSDENIED;
        // Held until the lambda returns, so the new schema is in place before another process can
        // lock the table.
        const TableLock guard(current->lockFile, true, database->isOurLockFile());
        if (!guard) return TABLE_E_SCHEMA_LOCKED;
        SchemaPtr newSchema;
        // A failure leaves here, before setSchema, and the object keeps the schema it had.
        RETURN_IF_FAILED(database->addField(*current, describe(field), newSchema));
        setSchema(newSchema);
        return S_OK;
    });
}

HRESULT Table::get_HasOID(VARIANT_BOOL* has) { return answer(lastSchema()->objectId >= 0, has); }
HRESULT Table::get_OIDFieldName(BSTR* name) {
    const SchemaPtr current = lastSchema();
    // objectId is an index into the fields and negative if there is none; the name is then empty.
    return answer(current->objectId >= 0 ? current->fields[current->objectId].name : String(), name);
}

HRESULT Table::CreateRowBuffer(IRowBuffer** buffer) {
    if (!buffer) return E_POINTER;
    return guarded([&] { *buffer = makeObject<RowBuffer>(schema()).detach(); return S_OK; });
}

HRESULT Table::GetRow(int64_t id, IRow** result) {
    // Clears the result first, so that the failures below leave a null pointer.
    RETURN_IF_FAILED(answer(nullptr, result));
    return guarded([&]() -> HRESULT {
        const ReadAccess reader(*database);
        auto row = makeObject<Row>(this, schema());
        // The same flags go to selectRows and readRow; they must match, or values would be read
        // from the wrong columns.
        const std::vector<bool> allFields(row->schema->fields.size(), true);
        Statement statement;
        RETURN_IF_FAILED(reader->prepare(selectRows(*row->schema, allFields) + " WHERE _rowid_ = ?1", statement));
        sqlite3_bind_int64(statement, 1, id);
        const int code = sqlite3_step(statement);
        // No row has this id, which is told apart from a failure of the database.
        if (code == SQLITE_DONE) return DATASET_E_MISSING;
        if (code != SQLITE_ROW) return reader->failure(code);
        readRow(statement, *row->schema, allFields, row->data);
        *result = row.detach();
        return S_OK;
    });
}

HRESULT Table::GetFeature(int64_t id, IFeature** feature) {
    RETURN_IF_FAILED(answer(nullptr, feature));
    ComPtr<IRow> row;
    RETURN_IF_FAILED(GetRow(id, &row));
    return query<IFeature>(row).copyTo(feature);
}

HRESULT Table::RowCount(IQueryFilter* filter, int64_t* rows) {
    RETURN_IF_FAILED(answer(0, rows));
    return guarded([&]() -> HRESULT {
        const ReadAccess reader(*database);
        RETURN_IF_FAILED(reader->lateFailure());
        const SchemaPtr current = schema();
        Query query;
        RETURN_IF_FAILED(query.compile(filter, *current));
        // A plain query can be counted by SQLite alone. For others the condition does not decide
        // everything, so findRows collects the matching ids and their number is the answer.
        if (query.isPlain())
            return reader->queryNumber("SELECT count(*) FROM " + current->source
                                          + (query.condition.empty() ? "" : " WHERE (" + query.condition + ")"),
                                       *rows);
        std::vector<int64_t> ids;
        RETURN_IF_FAILED(query.findRows(*reader, *current, ids));
        *rows = int64_t(ids.size());
        return S_OK;
    });
}

// Shares openRowCursor with Update; the fourth argument is true for updates.
HRESULT Table::Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** rows) {
    return patiently([&] { return openRowCursor(this, filter, recycling, false, rows); });
}
HRESULT Table::Update(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** rows) {
    return patiently([&] { return openRowCursor(this, filter, recycling, true, rows); });
}
HRESULT Table::Insert(VARIANT_BOOL, ICursor** rows) {
    return patiently([&] { return openInsertCursor(this, rows); });
}

// Each attempt compiles the filter anew with the current schema, as the table may have changed
// while another process held the lock.
HRESULT Table::DeleteSearchedRows(IQueryFilter* filter) {
    return patiently([&]() -> HRESULT {
        const WriteAccess access(*database);
        RETURN_IF_FAILED(access.result);
        RETURN_IF_FAILED(database->lateFailure());
        const SchemaPtr current = schema();
        if (current->readOnly) return STG_E_ACCESSDENIED;
        Query query;
        RETURN_IF_FAILED(query.compile(filter, *current));
        // Takes effect with the commit at the end; each return before it leaves without
        // committing.
        Change change(*database);
        RETURN_IF_FAILED(change.begin());
        // Declared after the change and released when the lambda returns, so commit has run before
        // another process can lock the table.
        const TableLock lock(current->lockFile, true, database->isOurLockFile());
        if (!lock) return TABLE_E_SCHEMA_LOCKED;
        RETURN_IF_FAILED(database->beforeDeletion(*current));
        Statement remove;
        if (query.isPlain()) {
            RETURN_IF_FAILED(
                database->prepare("DELETE FROM " + current->source + (query.condition.empty() ? "" : " WHERE (" + query.condition + ")"),
                                  remove));
            RETURN_IF_FAILED(database->run(remove));
        } else {
            std::vector<int64_t> ids;
            // All ids are collected before the first deletion, so no row disappears while the
            // search is still reading the table.
            RETURN_IF_FAILED(query.findRows(*database, *current, ids));
            RETURN_IF_FAILED(database->prepare("DELETE FROM " + current->source + " WHERE _rowid_ = ?1", remove));
            for (const int64_t id : ids) {
                sqlite3_bind_int64(remove, 1, id);
                RETURN_IF_FAILED(database->run(remove));
            }
        }
        return change.commit();
    });
}

HRESULT Table::get_ShapeType(norvGeometryType* type) {
    if (!type) return E_POINTER;
    const SchemaPtr current = lastSchema();
    const auto& definition = current->fields[current->shape].geometry;
    // Without a geometry definition there is no type to report, so this fails, whereas
    // get_SpatialReference succeeds with null.
    return definition ? definition->get_GeometryType(type) : E_FAIL;
}
HRESULT Table::get_SpatialReference(ISpatialReference** reference) {
    RETURN_IF_FAILED(answer(nullptr, reference));
    const SchemaPtr current = lastSchema();
    const auto& definition = current->fields[current->shape].geometry;
    return definition ? definition->get_SpatialReference(reference) : S_OK;
}
HRESULT Table::get_Extent(IEnvelope** extent) {
    RETURN_IF_FAILED(answer(nullptr, extent));
    return guarded([&]() -> HRESULT {
        const ReadAccess reader(*database);
        const SchemaPtr current = lastSchema();
        // These parentheses become those of the function calls: "ST_MinX" + "(column)". The
        // functions come from registerShapeFunctions and are evaluated for every row.
        const std::string shape = "(" + current->columns[current->shape] + ")";
        Statement statement;
        RETURN_IF_FAILED(reader->prepare("SELECT min(ST_MinX" + shape + "), min(ST_MinY" + shape + "), max(ST_MaxX" + shape
                                            + "), max(ST_MaxY" + shape + ") FROM " + current->source,
                                         statement));
        const int code = sqlite3_step(statement);
        // An aggregate without GROUP BY returns one row even for an empty table, so any other code
        // is a failure.
        if (code != SQLITE_ROW) return reader->failure(code);
        ComPtr<ISpatialReference> reference;
        // The status is ignored: a table without a reference still has an extent, and the pointer
        // then stays null.
        get_SpatialReference(&reference);
        ComPtr<IEnvelope> box;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_Envelope, box));
        box->putref_SpatialReference(reference.get());
        // min is NULL if no row contributes a coordinate, for example in an empty table. The
        // envelope then stays as it was created.
        if (sqlite3_column_type(statement, 0) != SQLITE_NULL)
            box->PutCoords(sqlite3_column_double(statement, 0), sqlite3_column_double(statement, 1), sqlite3_column_double(statement, 2),
                           sqlite3_column_double(statement, 3));
        return box.copyTo(extent);
    });
}

HRESULT Table::get_Name(BSTR* name) { return answer(lastSchema()->name, name); }
HRESULT Table::get_BrowseName(BSTR* name) { return answer(browseName.IsEmpty() ? lastSchema()->name : browseName, name); }
HRESULT Table::get_Type(norvDatasetType* type) { return answer(norvDatasetTypeOther, type); }
HRESULT Table::get_Category(BSTR* category) { return answer(L"Table", category); }
// The result is set to null before the error is returned, so callers do not release a stray
// pointer.
HRESULT Table::get_Subsets(IEnumDataset** subsets) { return subsets ? (*subsets = nullptr, E_NOTIMPL) : E_POINTER; }
HRESULT Table::get_PropertySet(IPropertySet** properties) {
    if (!properties) return E_POINTER;
    return HxCreateInstance(CLSID_PropertySet, IPropertySet::iid, reinterpret_cast<void**>(properties));
}

HRESULT Table::get_FullName(IName** result) {
    RETURN_IF_FAILED(answer(nullptr, result));
    ComPtr<IName> name, workspaceName;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_TableName, name));
    auto datasetName = query<IDatasetName>(name);
    datasetName->put_Name(BString(lastSchema()->name));
    // If the workspace has no name, the table's name is returned without one instead of failing.
    if (auto owner = query<IDataset>(workspace); owner && owner->get_FullName(&workspaceName) == S_OK)
        datasetName->putref_WorkspaceName(query<IWorkspaceName>(workspaceName).get());
    return name.copyTo(result);
}

HRESULT Table::CanCopy(VARIANT_BOOL* can) { return answer(VARIANT_FALSE, can); }
HRESULT Table::Copy(BSTR, IWorkspace*, IDataset** copy) { return copy ? (*copy = nullptr, E_NOTIMPL) : E_POINTER; }
HRESULT Table::CanDelete(VARIANT_BOOL* can) { return answer(!lastSchema()->readOnly, can); }
HRESULT Table::CanRename(VARIANT_BOOL* can) {
    // A table stored in a file of its own, or locked through a file that is not ours, is reported
    // as fixed in name.
    return answer(!lastSchema()->readOnly && lastSchema()->file.empty() && database->isOurLockFile(), can);
}
HRESULT Table::Rename(BSTR name) {
    if (!name || !*name) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        if (lastSchema()->readOnly) return STG_E_ACCESSDENIED;
        const TableLock lock(lastSchema()->lockFile, true, database->isOurLockFile());
        if (!lock) return TABLE_E_LOCKED;
        // Gives back a schema lock while lastSchema still names the file it was taken on; after
        // setSchema, unlock would use the new schema's. The table stays locked meanwhile, since
        // `lock` is counted separately.
        ChangeSchemaLock(1);
        SchemaPtr newSchema;
        RETURN_IF_FAILED(database->renameTable(*schema(), name, newSchema));
        // This query is built from the schema, so it has to be replaced together with it.
        tileQuery = selectTiles(*newSchema);
        setSchema(newSchema);
        return S_OK;
    });
}

HRESULT Table::Delete() {
    return guarded([&]() -> HRESULT {
        if (lastSchema()->readOnly) return STG_E_ACCESSDENIED;
        const TableLock lock(lastSchema()->lockFile, true, database->isOurLockFile());
        if (!lock) return TABLE_E_LOCKED;
        return database->deleteTable(*lastSchema());
    });
}

// Kind 2 takes the exclusive lock and kind 1 gives it back; nothing is locked for kind 1.
HRESULT Table::ChangeSchemaLock(int32_t kind) {
    if (kind != 1 && kind != 2) return E_INVALIDARG;
    // Repeated calls change nothing. Locks are counted, so a second one would need a second
    // unlock, which the destructor does not do.
    if (schemaLocked == (kind == 2)) return S_OK;
    // On failure schemaLocked stays false, so the destructor does not release a lock that was
    // never obtained.
    if (kind == 2 && !lock(*lastSchema(), true)) return TABLE_E_SCHEMA_LOCKED;
    if (kind == 1) unlock(*lastSchema(), true);
    schemaLocked = kind == 2;
    return S_OK;
}

HRESULT Table::get_AssignsObjectIds(VARIANT_BOOL* assigns) {
    return answer(lastSchema()->objectId >= 0 && !lastSchema()->fixedWidth, assigns);
}
HRESULT Table::get_CheckCounts(VARIANT_BOOL* on) { return answer(checkCounts, on); }

// Only switching the mode off has an effect: it flushes the database and returns the status, so a
// failure reaches the caller here.
HRESULT Table::put_LoadOnlyMode(VARIANT_BOOL on) {
    if (on) return S_OK;
    return guarded([&]() -> HRESULT {
        const std::lock_guard guard(database->mutex);
        RETURN_IF_FAILED(database->lateFailure());
        return database->flush();
    });
}

HRESULT Table::put_Path(BSTR path) {
    return guarded([&]() -> HRESULT {
        // The cast yields null for other kinds of databases, whose tables cannot be moved; they
        // get the same error as a null path.
        auto* folder = dynamic_cast<FolderTables*>(database.get());
        return folder && path ? folder->moveTable(*lastSchema(), path, knownSchema) : E_INVALIDARG;
    });
}

}

}
