/*
 * Presents a batch of rows in memory to SQLite as a table. registerRowBatches hands over the
 * callbacks; for a scan, SQLite calls bestIndex while planning, then open and filter, then atEnd,
 * column and next from row to row, and finally close. The cursor holds only a pointer to the batch
 * and a row number, so the batch must stay alive and unchanged while a statement reads it.
 */
#include "objects/table/RowBatch.h"
#include <sqlite3.h>

inline namespace tessarin {

namespace tables {
namespace {

struct BatchCursor : sqlite3_vtab_cursor {
    const RowBatch* batch = nullptr;
    size_t row = 0;
};
BatchCursor& of(sqlite3_vtab_cursor* cursor) { return *static_cast<BatchCursor*>(cursor); }

// No exception may pass through SQLite.
int connect(sqlite3* connection, void*, int, const char* const*, sqlite3_vtab** table, char**) {
    // Building the text can throw before the declaration runs; the code then still reports the
    // lack of memory.
    int code = SQLITE_NOMEM;
    guarded([&] {
        std::string sql = "CREATE TABLE x(batch HIDDEN";
        for (size_t i = 0; i < RowBatch::maxColumns; ++i) sql.append(", c").append(std::to_string(i));
        code = sqlite3_declare_vtab(connection, sql.append(")").c_str());
    });
    if (code != SQLITE_OK) return code;
    *table = new (std::nothrow) sqlite3_vtab{};
    return *table ? SQLITE_OK : SQLITE_NOMEM;
}
int disconnect(sqlite3_vtab* table) { delete table; return SQLITE_OK; }
int bestIndex(sqlite3_vtab*, sqlite3_index_info* info) {
    // SQLite passes the argument of a table-valued function as an equality on the hidden column,
    // which is column 0.
    for (int i = 0; i < info->nConstraint; ++i) {
        const auto& constraint = info->aConstraint[i];
        if (constraint.iColumn != 0 || constraint.op != SQLITE_INDEX_CONSTRAINT_EQ) continue;
        // The argument's value is not available in this plan. Refusing it makes SQLite try another
        // order of the tables.
        if (!constraint.usable) return SQLITE_CONSTRAINT;
        // The first 1 makes the argument arrive as values[0] in filter. The second tells SQLite
        // not to test the equality itself, which would fail because column returns null for column
        // 0.
        info->aConstraintUsage[i] = {1, 1};
        info->estimatedCost = 1;
        return SQLITE_OK;
    }
    return SQLITE_CONSTRAINT;
}
int open(sqlite3_vtab*, sqlite3_vtab_cursor** cursor) {
    *cursor = new (std::nothrow) BatchCursor{};
    return *cursor ? SQLITE_OK : SQLITE_NOMEM;
}
int close(sqlite3_vtab_cursor* cursor) { delete &of(cursor); return SQLITE_OK; }
int filter(sqlite3_vtab_cursor* cursor, int, const char*, int, sqlite3_value** values) {
    // null for all values that a statement could contain
    of(cursor).batch = static_cast<const RowBatch*>(sqlite3_value_pointer(values[0], RowBatch::pointerType));
    of(cursor).row = 0;
    return SQLITE_OK;
}
int next(sqlite3_vtab_cursor* cursor) { ++of(cursor).row; return SQLITE_OK; }
// A null batch counts as ended at once, so column is not called without one.
int atEnd(sqlite3_vtab_cursor* cursor) { return !of(cursor).batch || of(cursor).row >= of(cursor).batch->count; }
int rowId(sqlite3_vtab_cursor* cursor, sqlite3_int64* id) { *id = sqlite3_int64(of(cursor).row); return SQLITE_OK; }
int column(sqlite3_vtab_cursor* cursor, sqlite3_context* context, int index) {
    const Cells& row = of(cursor).batch->rows[of(cursor).row];
    // Column 0 is the hidden one, so "c0" has index 1. With three cells in a row, "c2" has index 3
    // and reads row[2], while "c3" has index 4 and is null, as is any column without a result.
    if (index == 0 || size_t(index) > row.size()) return SQLITE_OK;
    const Cell& cell = row[size_t(index) - 1];
    switch (cell.kind) {
        case Cell::Integer: sqlite3_result_int64(context, cell.integer); break;
        case Cell::Real: sqlite3_result_double(context, cell.real); break;
        // SQLITE_STATIC spares a copy and relies on the cell keeping its bytes in place while the
        // statement uses them.
        case Cell::Text: sqlite3_result_text(context, cell.bytes.data(), int(cell.bytes.size()), SQLITE_STATIC); break;
        case Cell::Blob: sqlite3_result_blob(context, cell.bytes.data(), int(cell.bytes.size()), SQLITE_STATIC); break;
        default: break;
    }
    return SQLITE_OK;
}

}

void registerRowBatches(sqlite3* connection) {
    // SQLite keeps the pointer to the module, so the module must outlive the connection.
    static const sqlite3_module module = [] {
        sqlite3_module m{};
        m.xConnect = connect;  // without xCreate, the table exists without being created
        m.xDisconnect = disconnect;
        m.xBestIndex = bestIndex;
        m.xOpen = open;
        m.xClose = close;
        m.xFilter = filter;
        m.xNext = next;
        m.xEof = atEnd;
        m.xColumn = column;
        m.xRowid = rowId;
        return m;
    }();
    sqlite3_create_module(connection, "norv_batch", &module, nullptr);
}

}

}
