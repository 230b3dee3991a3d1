/*
 * Lets SQL read and change dBase files through SQLite's interface for virtual tables. A table
 * holds a copy of its source from FolderTables; its cursors walk a range of record numbers and
 * keep the bytes of the current record for column. bestIndex plans the range and passes it to
 * filter as flags plus arguments in a fixed order. A change runs from beginWriting through update
 * to sync or rollBack, on a DbaseFile that all its users in the process share.
 */
#include <algorithm>
#include <climits>
#include <gdal.h>
#include <ogr_api.h>
#include <sqlite3.h>
#include "objects/table/DbaseFile.h"
#include "objects/table/FolderTables.h"
#include "objects/table/ShapeBytes.h"
#include "objects/table/SqlText.h"

inline namespace tessarin {

// The dBase file as a virtual table of SQLite: "OID" (the record number, also the rowid), "Shape" if there are shapes, then the file's
// columns.
namespace tables {
namespace {

struct DbaseTable : sqlite3_vtab {
    FolderTables::Source source;
    int addedColumns = 0;  // columns before the file's own
    int64_t count = 0;  // of records when the shapes were opened
};
struct DbaseCursor : sqlite3_vtab_cursor {
    int64_t record = 0, first = 0, last = -1;
    bool backwards = false;
    std::string bytes;
    DbaseTable& table() const { return *static_cast<DbaseTable*>(pVtab); }
    bool isOver() const { return record < first || record > last; }
    // Moves in the cursor's direction until a record can be read or the range ends. The read also
    // fills bytes, from which column takes its values. If the range ends on deleted records, the
    // last status is S_FALSE, which is no error.
    int skipDeletedRecords() {
        HRESULT status = S_OK;
        while (!isOver() && (status = table().source.file->read(record, bytes)) == S_FALSE) record += backwards ? -1 : 1;
        return FAILED(status) ? SQLITE_IOERR_READ : SQLITE_OK;
    }
};

enum Bound { Equal = 1, Above = 2, AtLeast = 4, Below = 8, AtMost = 16, Backwards = 32 };

int connect(sqlite3* database, void* tables, int, const char* const* arguments, sqlite3_vtab** result, char**) {
    const FolderTables::Source* source = static_cast<FolderTables*>(tables)->source(arguments[2]);
    if (!source) return SQLITE_ERROR;
    const size_t addedColumns = size_t(source->hasObjectId) + size_t(bool(source->shapes));
    std::string sql = "CREATE TABLE x";
    for (size_t i = 0; i < source->columns.size(); ++i) {
        // The added columns come first and have no counterpart in the file, hence the shifted
        // index: with both of them, column 2 of the table is column 0 of the file.
        const char type = i < addedColumns ? ' ' : source->file->columns()[i - addedColumns].type;
        sql += (i ? ", " : "(") + source->columns[i] + (type == 'N' || type == 'F' ? " NUMERIC" : i < addedColumns ? "" : " TEXT");
    }
    sql += ")";
    if (const int code = sqlite3_declare_vtab(database, sql.c_str()); code != SQLITE_OK) return code;
    // Nothing is allocated before the declaration has succeeded, so the returns above have nothing
    // to free. The braces also zero the base, whose zErrMsg must start as null.
    auto* table = new DbaseTable{};
    table->source = *source;
    table->addedColumns = int(addedColumns);
    table->count = source->file->count();
    *result = table;
    return SQLITE_OK;
}
int disconnect(sqlite3_vtab* table) { delete static_cast<DbaseTable*>(table); return SQLITE_OK; }

int bestIndex(sqlite3_vtab* table, sqlite3_index_info* info) {
    const bool hasObjectId = static_cast<DbaseTable*>(table)->source.hasObjectId;
    const auto isRecord = [&](int column) { return column == -1 || (column == 0 && hasObjectId); };
    static constexpr std::pair<unsigned char, int> bounds[] = {{SQLITE_INDEX_CONSTRAINT_EQ, Equal},
                                                               {SQLITE_INDEX_CONSTRAINT_GT, Above},
                                                               {SQLITE_INDEX_CONSTRAINT_GE, AtLeast},
                                                               {SQLITE_INDEX_CONSTRAINT_LT, Below},
                                                               {SQLITE_INDEX_CONSTRAINT_LE, AtMost}};
    int argument = 0;
    // The outer loop runs over the kinds of bounds so that the arguments get the order in which
    // filter takes them. For OID <= 7 AND OID > 3, Above gets argument 1, AtMost argument 2, and
    // idxNum is 2 | 16 = 18. Only one constraint of each kind is used; SQLite checks the others
    // itself, as omit is not set.
    for (const auto& [operation, flag] : bounds)
        for (int i = 0; i < info->nConstraint; ++i)
            if (info->aConstraint[i].usable && info->aConstraint[i].op == operation && isRecord(info->aConstraint[i].iColumn)) {
                info->aConstraintUsage[i].argvIndex = ++argument;
                info->idxNum |= flag;
                break;
            }
    if (info->nOrderBy == 1 && isRecord(info->aOrderBy[0].iColumn)) {
        info->orderByConsumed = 1;
        if (info->aOrderBy[0].desc) info->idxNum |= Backwards;
    }
    info->estimatedCost = info->idxNum & Equal ? 1 : info->idxNum & ~Backwards ? 1e4 : 1e6;
    info->estimatedRows = info->idxNum & Equal ? 1 : 1000000;
    if (info->idxNum & Equal) info->idxFlags = SQLITE_INDEX_SCAN_UNIQUE;
    return SQLITE_OK;
}

int openCursor(sqlite3_vtab*, sqlite3_vtab_cursor** cursor) { *cursor = new DbaseCursor{}; return SQLITE_OK; }
int closeCursor(sqlite3_vtab_cursor* cursor) { delete static_cast<DbaseCursor*>(cursor); return SQLITE_OK; }

int columnsChanged(sqlite3_vtab* table) {
    table->zErrMsg = sqlite3_mprintf("The table's columns have changed.");
    return SQLITE_ABORT;
}

// Runs at the start of each scan and sets the range anew from the current number of records. With
// 10 records, OID > 3 AND OID <= 7 gives first = 4 and last = 7. An empty file gives last = -1,
// which is over in both directions.
int filter(sqlite3_vtab_cursor* base, int bounds, const char*, int, sqlite3_value** values) {
    auto& cursor = *static_cast<DbaseCursor*>(base);
    if (!cursor.table().source.file->hasSameColumns()) return columnsChanged(base->pVtab);  // a replaced file can still be read
    if (!cursor.table().source.file->refresh()) return SQLITE_IOERR_READ;
    cursor.first = 0;
    cursor.last = cursor.table().source.file->count() - 1;
    auto& shapes = cursor.table().source.shapes;  // GDAL only finds shapes that others added or removed when it opens the file again
    // exchange stores the new count even if there are no shapes. If the dataset cannot be opened
    // again, the old one stays in use.
    if (std::exchange(cursor.table().count, cursor.last + 1) != cursor.last + 1 && shapes)
        if (auto newDataset = openVector(GDALGetDescription(shapes.get()), "ESRI Shapefile", nullptr)) shapes = std::move(newDataset);
    int argument = 0;
    for (const int bound : {Equal, Above, AtLeast, Below, AtMost}) {
        if (!(bounds & bound)) continue;
        // The argument is taken before its type is checked, because a skipped value must still use
        // up its place.
        sqlite3_value* value = values[argument++];
        if (sqlite3_value_type(value) != SQLITE_INTEGER) continue;  // SQLite tests every row again
        const int64_t number = sqlite3_value_int64(value);
        if (bound == Equal || bound == AtLeast) cursor.first = std::max(cursor.first, number);
        if (bound == Equal || bound == AtMost) cursor.last = std::min(cursor.last, number);
        // Bounds only narrow the range. The largest integer has no successor, but first =
        // LLONG_MAX leaves the range empty anyway, as last is far below it.
        if (bound == Above && number >= cursor.first) cursor.first = number == LLONG_MAX ? number : number + 1;
        if (bound == Below && number <= cursor.last) cursor.last = number == LLONG_MIN ? number : number - 1;
    }
    cursor.backwards = bounds & Backwards;
    cursor.record = cursor.backwards ? cursor.last : cursor.first;
    return cursor.skipDeletedRecords();
}
int next(sqlite3_vtab_cursor* base) {
    auto& cursor = *static_cast<DbaseCursor*>(base);
    cursor.record += cursor.backwards ? -1 : 1;
    return cursor.skipDeletedRecords();
}
int atEnd(sqlite3_vtab_cursor* cursor) { return static_cast<DbaseCursor*>(cursor)->isOver(); }
int rowId(sqlite3_vtab_cursor* cursor, sqlite3_int64* id) { *id = static_cast<DbaseCursor*>(cursor)->record; return SQLITE_OK; }

void returnShape(void* dataset, int64_t record, sqlite3_context* context) {
    const OGRLayerH layer = GDALDatasetGetLayer(dataset, 0);
    const OGRFeatureH feature = OGR_L_GetFeature(layer, record);
    if (!feature) return;
    if (const OGRGeometryH shape = OGR_F_GetGeometryRef(feature)) {
        OGREnvelope box;
        OGR_G_GetEnvelope(shape, &box);
        WKSEnvelope sides;
        if (!OGR_G_IsEmpty(shape)) sides.Put(box.MinX, box.MinY, box.MaxX, box.MaxY);
        std::string bytes = makeShapeHeader(sides, 0);
        const size_t header = bytes.size();
        bytes.resize(header + size_t(OGR_G_WkbSize(shape)));
        OGR_G_ExportToIsoWkb(shape, wkbNDR, reinterpret_cast<unsigned char*>(&bytes[header]));
        // SQLite has to copy the bytes, because the string ends with this block.
        sqlite3_result_blob(context, bytes.data(), int(bytes.size()), SQLITE_TRANSIENT);
    }
    OGR_F_Destroy(feature);
}

int column(sqlite3_vtab_cursor* base, sqlite3_context* context, int index) {
    // In an UPDATE, SQLite asks this way for columns that the statement does not set. With no
    // result given, sqlite3_value_nochange is true in update, which then keeps the stored bytes.
    if (sqlite3_vtab_nochange(context)) return SQLITE_OK;
    const auto& cursor = *static_cast<DbaseCursor*>(base);
    const DbaseTable& table = cursor.table();
    if (index >= table.addedColumns) table.source.file->returnValue(cursor.bytes, size_t(index - table.addedColumns), context);
    else if (index == 0 && table.source.hasObjectId) sqlite3_result_int64(context, cursor.record);
    else returnShape(table.source.shapes.get(), cursor.record, context);
    return SQLITE_OK;
}

// Call this directly after the failed file operation, before anything else can change errno. EBADF
// is what writing to a descriptor opened only for reading gives.
int failure() {
    return errno == ENOSPC || errno == EDQUOT ? SQLITE_FULL : errno == EACCES || errno == EBADF ? SQLITE_READONLY : SQLITE_IOERR_WRITE;
}

// One value means DELETE, NULL in values[0] INSERT, and otherwise the record values[0] is updated.
// values[1] is the new rowid, and the columns start at values[2].
int update(sqlite3_vtab* base, int count, sqlite3_value** values, sqlite3_int64* id) {
    const auto& table = *static_cast<DbaseTable*>(base);
    DbaseFile& file = *table.source.file;
    const bool isInsert = count > 1 && sqlite3_value_type(values[0]) == SQLITE_NULL;
    if (table.source.shapes && (isInsert || count == 1)) return SQLITE_READONLY;  // records and shapes belong together
    if (count == 1) return file.erase(sqlite3_value_int64(values[0])) ? SQLITE_OK : failure();
    const int64_t record = isInsert ? file.count() : sqlite3_value_int64(values[0]);
    // the record's position determines its id
    if (sqlite3_value_type(values[1]) != SQLITE_NULL && sqlite3_value_int64(values[1]) != record) return SQLITE_MISMATCH;
    std::string bytes = file.emptyRecord();
    // An update starts from the stored bytes, so that columns left alone keep their exact text. If
    // the record has been deleted meanwhile, the update succeeds without effect.
    if (const HRESULT status = isInsert ? S_OK : file.read(record, bytes); status != S_OK)
        return FAILED(status) ? SQLITE_IOERR_READ : SQLITE_OK;
    for (size_t i = 0; i < file.columns().size(); ++i) {
        sqlite3_value* value = values[2 + size_t(table.addedColumns) + i];
        if (isInsert || !sqlite3_value_nochange(value)) file.storeValue(bytes, i, value);
    }
    *id = record;
    return (isInsert ? file.append(bytes) : file.write(record, bytes)) ? SQLITE_OK : failure();
}

// Stricter than filter: a replaced file can still be read, but records written to it would not
// reach the file now at this path.
int beginWriting(sqlite3_vtab* table) {
    DbaseFile& file = *static_cast<DbaseTable*>(table)->source.file;
    if (!file.refresh()) return SQLITE_IOERR_READ;
    return file.isOutdated() ? columnsChanged(table) : SQLITE_OK;
}
// The file is flushed here and not in finish, because SQLite can still roll back when xSync fails.
int sync(sqlite3_vtab* table) { return static_cast<DbaseTable*>(table)->source.file->flush() ? SQLITE_OK : failure(); }
int rollBack(sqlite3_vtab* table) { static_cast<DbaseTable*>(table)->source.file->rollBack(); return SQLITE_OK; }
int finish(sqlite3_vtab*) { return SQLITE_OK; }

}

// SQLite keeps the addresses of the module and of tables, so the module is static and tables must
// outlive its use by the connection.
void registerDbaseModule(Database& database, FolderTables& tables) {
    static const sqlite3_module module = [] {
        sqlite3_module m{};
        m.iVersion = 1;
        m.xCreate = m.xConnect = connect;
        m.xDisconnect = m.xDestroy = disconnect;
        m.xBestIndex = bestIndex;
        m.xOpen = openCursor;
        m.xClose = closeCursor;
        m.xFilter = filter;
        m.xNext = next;
        m.xEof = atEnd;
        m.xColumn = column;
        m.xRowid = rowId;
        m.xUpdate = update;
        m.xBegin = beginWriting;
        m.xSync = sync;
        m.xCommit = finish;
        m.xRollback = rollBack;
        return m;
    }();
    sqlite3_create_module(database.connection(), "dbase", &module, &tables);
}

}

}
