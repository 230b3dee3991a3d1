/*
 * Creates the four tables that hold the rasters of a column, and groups changes to them so that
 * they are committed or rolled back together. Each entry point first casts the workspace to the
 * class that carries a database, and reports E_INVALIDARG or holds no database if that fails. A
 * RasterChange goes from begin or beginSoon to commit, and its destructor rolls back what is left.
 * The functions at the end hand locks, counts and documents on to GeodatabaseTables.
 */
#include "objects/table/rasterTables.h"
#include "com/answer.h"
#include "objects/table/FieldInfo.h"
#include "objects/table/GeodatabaseTables.h"
#include "objects/workspace/Workspaces.h"
#include "yorb/workers.h"

inline namespace tessarin {

namespace {

using tables::FieldInfo, tables::FieldInfos;

// The length is given for text and stays 0 for the other types.
struct Column { const wchar_t* name; norvFieldType type; int32_t length = 0; };

// Rows are read and written by position: the order of the columns is part of the format.
const std::vector<Column> bandColumns{{L"sequence", norvFieldInteger},  {L"raster_id", norvFieldInteger},
                                      {L"name", norvFieldText, 255},    {L"flags", norvFieldInteger},
                                      {L"columns", norvFieldInteger},   {L"rows", norvFieldInteger},
                                      {L"types", norvFieldInteger},     {L"tile_columns", norvFieldInteger},
                                      {L"tile_rows", norvFieldInteger}, {L"origin_x", norvFieldDouble},
                                      {L"origin_y", norvFieldDouble},   {L"xmin", norvFieldDouble},
                                      {L"ymin", norvFieldDouble},       {L"xmax", norvFieldDouble},
                                      {L"ymax", norvFieldDouble},       {L"created", norvFieldInteger},
                                      {L"modified", norvFieldInteger},  {L"srid", norvFieldInteger}};
const std::vector<Column> partColumns{{L"rasterband_id", norvFieldInteger}, {L"type", norvFieldInteger}, {L"content", norvFieldBlob}};
const std::vector<Column> tileColumns{{L"rasterband_id", norvFieldInteger}, {L"level", norvFieldInteger},
                                      {L"tile_row", norvFieldInteger},      {L"tile_column", norvFieldInteger},
                                      {L"content", norvFieldBlob},          {L"block_key", norvFieldText, 20}};

// Puts OBJECTID in front, so a column at index i of its list becomes field i + 1: "sequence" is
// field 1 of the bands. An empty list gives a table with the ID alone.
FieldInfos fieldsOf(const std::vector<Column>& columns) {
    FieldInfos fields(1);
    fields[0].name = L"OBJECTID";
    fields[0].type = norvFieldObjectId;
    for (const Column& column : columns) {
        FieldInfo field;
        field.name = column.name;
        field.type = column.type;
        field.length = column.length;
        fields.push_back(std::move(field));
    }
    return fields;
}

// Gives null for a null workspace as well as for one of another class, so callers need a single
// test.
std::shared_ptr<tables::Database> databaseOf(IWorkspace* workspace) {
    auto* workspaceImpl = dynamic_cast<workspaces::TransactionalWorkspace*>(workspace);
    return workspaceImpl ? workspaceImpl->database : nullptr;
}
// Stricter than databaseOf: it also gives null if the database is not a GeodatabaseTables.
std::shared_ptr<tables::GeodatabaseTables> tablesOf(IWorkspace* workspace) {
    return std::dynamic_pointer_cast<tables::GeodatabaseTables>(databaseOf(workspace));
}

}

// All four tables appear or none does: a failure returns before commit, and the destructor of the
// change rolls back those already made. For the column "dem" the names are fras_ras_dem,
// fras_bnd_dem, fras_aux_dem and fras_blk_dem.
HRESULT CreateRasterTables(IWorkspace* workspace, const wchar_t* columnName) {
    if (!databaseOf(workspace) || !columnName || !*columnName) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        RasterChange change(workspace);
        RETURN_IF_FAILED(change.begin());
        const std::pair<const wchar_t*, FieldInfos> newTables[] = {{L"fras_ras_", fieldsOf({})},
                                                                   {L"fras_bnd_", fieldsOf(bandColumns)},
                                                                   {L"fras_aux_", fieldsOf(partColumns)},
                                                                   {L"fras_blk_", fieldsOf(tileColumns)}};
        for (const auto& [start, fields] : newTables) {
            tables::SchemaPtr schema;
            RETURN_IF_FAILED(databaseOf(workspace)->createTable(start + String(columnName), fields, schema));
        }
        return change.commit();
    });
}

// A workspace without a database is accepted here and reported by begin, since a constructor has
// no result.
RasterChange::RasterChange(IWorkspace* workspace) : database(databaseOf(workspace)) {}

HRESULT RasterChange::begin() { return enter(true); }
HRESULT RasterChange::beginSoon() { return enter(false); }

// An object holds one change at a time, and a second call before it ends gives E_UNEXPECTED. The
// member is set only after everything has succeeded, so after a failure commit refuses and the
// destructor has nothing to undo.
HRESULT RasterChange::enter(bool isPatient) {
    if (!database) return E_INVALIDARG;
    if (change) return E_UNEXPECTED;
    return guarded([&]() -> HRESULT {
        auto newChange = std::make_unique<tables::Change>(*database);
        const tables::WriteAccess access(*database, isPatient);
        RETURN_IF_FAILED(access.result);
        // Asked before enterChange, so that it describes the database as this thread found it:
        // somebody is writing already, and it is not this thread.
        const bool joins = database->currentWriter() && !database->isChangeThread();
        RETURN_IF_FAILED(database->enterChange());
        if (const HRESULT result = guarded([&] { return newChange->begin(isPatient); }); FAILED(result)) {
            // Balances enterChange above, because end() will not run for a change that was not
            // kept.
            database->leaveChange();
            return result;
        }
        change = std::move(newChange);
        if (joins) alone = std::unique_lock(database->mutex);  // savepoints of several threads must not overlap
        return S_OK;
    });
}

// If the commit fails, the change stays open: the caller can try again, or let the destructor roll
// it back.
HRESULT RasterChange::commit() {
    if (!change) return E_UNEXPECTED;
    return guarded([&] {
        // A joined change already holds this mutex through alone, so the mutex has to be
        // recursive, and the change must end on the thread that began it.
        const std::lock_guard guard(database->mutex);
        const HRESULT result = change->commit();
        if (SUCCEEDED(result)) end();
        return result;
    });
}

// Callers hold the mutex. The order matters: the rollback comes first, while the database still
// counts the change as entered, and the lock that keeps other threads' savepoints out is released
// last.
void RasterChange::end() {
    change.reset();  // rolls back what was not committed
    database->leaveChange();
    if (alone) alone.unlock();
}

RasterChange::~RasterChange() {
    if (!change) return;
    const std::lock_guard guard(database->mutex);
    end();
}

// For its lifetime the current writer is the principal, so that a helping thread acts in the
// writer's name. Without a writer or a database the thread keeps its own.
RasterChangeHelper::RasterChangeHelper(IWorkspace* workspace)
    : principal([&] {
          const auto database = databaseOf(workspace);
          const uintptr_t writer = database ? database->currentWriter() : 0;
          return std::make_unique<ScopedPrincipal>(writer ? writer : ScopedPrincipal::Current());
      }()) {}
RasterChangeHelper::~RasterChangeHelper() = default;

RasterSnapshot::RasterSnapshot(IWorkspace* workspace) : snapshot(std::make_unique<tables::Snapshot>(databaseOf(workspace))) {}
RasterSnapshot::~RasterSnapshot() = default;
int64_t RasterSnapshot::version() const { return snapshot->version(); }

// The lock is handed to the caller through useLock and lasts as long as somebody shares it. Here
// and in the functions below, E_INVALIDARG for a missing name or an unsuitable workspace leaves
// the output untouched.
HRESULT UseRaster(IWorkspace* workspace, const wchar_t* name, std::shared_ptr<tables::TableLock>& useLock) {
    const auto geodatabase = tablesOf(workspace);
    return geodatabase && name && *name ? guarded([&] { return geodatabase->lockRaster(name, false, useLock); }) : E_INVALIDARG;
}
HRESULT CountTileChanges(IWorkspace* workspace, const wchar_t* name, int64_t& count) {
    const auto geodatabase = tablesOf(workspace);
    return geodatabase && name && *name ? guarded([&] { return geodatabase->countTileChanges(name, count); }) : E_INVALIDARG;
}
HRESULT ReadRasterDocument(IWorkspace* workspace, const wchar_t* name, String& document) {
    const auto geodatabase = tablesOf(workspace);
    return geodatabase && name && *name ? guarded([&] { return geodatabase->readDocument(name, document); }) : E_INVALIDARG;
}
HRESULT WriteRasterDocument(IWorkspace* workspace, const wchar_t* name, const String& document) {
    const auto geodatabase = tablesOf(workspace);
    return geodatabase && name && *name ? guarded([&] { return geodatabase->writeDocument(name, document); }) : E_INVALIDARG;
}

}
