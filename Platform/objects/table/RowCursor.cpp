/*
 * Reads the rows of a table that match a filter and, if opened for update, changes or deletes
 * them. openRowCursor takes database access and calls open, which locks the table and settles what
 * will be read: a range of ids up to the current highest, or a list of matching ids. NextRow hands
 * out rows from a portion in memory and calls readPortion when it is used up. UpdateRow and
 * DeleteRow pass through change, which gets write access first. The table lock is held until the
 * cursor is destroyed.
 */
#include <climits>
#include <sqlite3.h>
#include "com/answer.h"
#include "objects/table/TableObject.h"

inline namespace tessarin {

namespace tables {
namespace {

// Reads rows ahead in portions, so that no statement stays open between two calls. Reads up to the highest id at its opening, so that
// copying rows into the table that is being read comes to an end.
class RowCursor final : public ComObject<RowCursor, ICursor> {
public:
    RowCursor(Table* table, SchemaPtr schema, bool recycling, bool forUpdate)
        : table(table), schema(std::move(schema)), recycling(recycling), forUpdate(forUpdate) {}
    ~RowCursor() override {
        if (!isOpen) return;
        if (forUpdate) table->database->closeEditor();
        table->unlock(*schema, forUpdate);
    }

    HRESULT open(IQueryFilter* filter, Database& database) {
        RETURN_IF_FAILED(database.lateFailure());
        RETURN_IF_FAILED(query.compile(filter, *schema));
        if (!table->lock(*schema, forUpdate)) return TABLE_E_SCHEMA_LOCKED;
        // Set as soon as the lock is held, so that the destructor gives it back even if a later
        // step fails, but releases nothing if the lock was refused.
        isOpen = true;
        if (forUpdate) table->database->openEditor();
        // Without a condition, two numbers describe what is left to read. Otherwise the ids of the
        // matching rows are collected now, so rows that begin to match later are not visited.
        byRange = query.isEverything();
        if (!byRange) return query.findRows(database, *schema, ids);
        return database.queryNumber("SELECT max(_rowid_) FROM " + schema->source, lastId);
    }

    HRESULT get_Fields(IFields** fields) override {
        return fields ? guarded([&] { return makeFields({schema, &schema->fields}).copyTo(fields); }) : E_POINTER;
    }
    HRESULT FindField(BSTR name, int32_t* index) override { return answer(findField(schema->fields, name), index); }

    HRESULT NextRow(IRow** row) override {
        RETURN_IF_FAILED(answer(nullptr, row));
        return guarded([&]() -> HRESULT {
            if (next == rowsRead && !atEnd) RETURN_IF_FAILED(readPortion());
            // Nothing came in even after the refill, so this is the end. Forgetting the current
            // row makes a following DeleteRow fail instead of erasing the last row again.
            if (next == rowsRead) { currentRow.reset(); return S_FALSE; }
            // With recycling, the same row object is filled again, so a row the caller still holds
            // changes its contents with the next call.
            if (!recycling || !currentRow) currentRow = makeObject<Row>(table.get(), schema);
            // The swap puts the row's old cells back into the portion, where a later read can
            // reuse their memory.
            std::swap(currentRow->data, portion[next++]);
            return ComPtr<IRow>(currentRow.get()).copyTo(row);
        });
    }

    HRESULT InsertRow(IRowBuffer*, VARIANT*) override { return E_NOTIMPL; }
    HRESULT UpdateRow(IRow* row) override {
        auto* rowImpl = dynamic_cast<Row*>(row);
        if (!rowImpl) return E_INVALIDARG;
        RETURN_IF_FAILED(change([&] { return rowImpl->write(); }));
        // The marks are cleared only after success, so that a failed update can be repeated with
        // the same changes.
        rowImpl->clearChanges();
        return S_OK;
    }
    HRESULT DeleteRow() override {
        if (!currentRow) return E_UNEXPECTED;
        return change([&] { return currentRow->erase(); });
    }

private:
    // The steps build on each other: write access, then the database's change, then the work. A
    // cursor not opened for update refuses before it touches the database.
    template <class Work> HRESULT change(Work&& work) {
        if (!forUpdate) return E_NOTIMPL;
        return guarded([&]() -> HRESULT {
            const WriteAccess access(*table->database);
            RETURN_IF_FAILED(access.result);
            RETURN_IF_FAILED(table->database->beginChange());
            return work();
        });
    }

    HRESULT readPortion() {
        // The byte limit is tested before a row is read, so the last row may exceed it. Only the
        // contents of cells from Text on are counted.
        constexpr size_t maxRows = 1024, maxBytes = 4 << 20;
        const ReadAccess reader(*table->database);
        Database& database = *reader;
        // Locals are destroyed in reverse order, so the statement is finalized before the read
        // transaction ends.
        Statement readTransaction, statement;
        // Looking up ids takes one execution per row, and the transaction lets them all see the
        // same state. The range query is a single execution, which has that by itself.
        if (!byRange) RETURN_IF_FAILED(database.holdReadTransaction(readTransaction));
        if (sql.empty())
            sql = selectRows(*schema, query.loaded)
                  + (byRange ? " WHERE _rowid_ > ?1 AND _rowid_ <= ?2 ORDER BY _rowid_" : " WHERE _rowid_ = ?1");
        RETURN_IF_FAILED(database.prepare(sql, statement));
        next = rowsRead = 0;
        size_t bytes = 0;
        // Starting from 4, the portions have up to 16, 64, 256 and then 1024 rows.
        portionRows = std::min(portionRows * 4, maxRows);  // a caller that needs one row does not pay for a thousand
        if (byRange) {
            sqlite3_bind_int64(statement, 1, position);
            sqlite3_bind_int64(statement, 2, lastId);
        }
        while (rowsRead < portionRows && bytes < maxBytes) {
            if (!byRange) {
                if (nextId == ids.size()) { atEnd = true; break; }
                // SQLite accepts new bindings only after a reset.
                sqlite3_reset(statement);
                sqlite3_bind_int64(statement, 1, ids[nextId++]);
            }
            const int code = sqlite3_step(statement);
            if (code == SQLITE_DONE) {
                if (!byRange) continue;  // deleted since then
                atEnd = true;
                break;
            }
            if (code != SQLITE_ROW) return database.failure(code);
            if (rowsRead == portion.size()) portion.emplace_back();
            RowData& row = portion[rowsRead++];
            readRow(statement, *schema, query.loaded, row);
            // The next portion of a range continues after this id, because its statement is
            // prepared anew and remembers nothing.
            position = row.id;
            for (const Cell& cell : row.cells) if (cell.kind >= Cell::Text) bytes += cell.bytes.size();
        }
        return S_OK;
    }

    const ComPtr<Table> table;
    const SchemaPtr schema;
    const bool recycling, forUpdate;
    bool isOpen = false, byRange = false, atEnd = false;
    Query query;
    std::string sql;
    std::vector<int64_t> ids;
    size_t nextId = 0;
    // The lowest 64-bit number as the start lets the first portion include negative ids.
    int64_t position = LLONG_MIN, lastId = 0;
    // Only the first rowsRead entries are valid; later ones keep their memory for the next
    // portion.
    std::vector<RowData> portion;
    size_t next = 0, rowsRead = 0, portionRows = 4;
    ComPtr<Row> currentRow;
};

}

HRESULT openRowCursor(Table* table, IQueryFilter* filter, bool recycling, bool forUpdate, ICursor** result) {
    RETURN_IF_FAILED(answer(nullptr, result));
    const auto open = [&](Database& database) -> HRESULT {
        const SchemaPtr schema = table->schema();
        if (forUpdate && schema->readOnly) return STG_E_ACCESSDENIED;
        auto cursor = makeObject<RowCursor>(table, schema, recycling, forUpdate);
        // If this fails, the cursor is destroyed here and gives back its lock while the database
        // access is still held.
        RETURN_IF_FAILED(cursor->open(filter, database));
        *result = cursor.detach();
        return S_OK;
    };
    // The temporary access lasts until the end of the whole expression, and so covers the call of
    // open.
    if (!forUpdate) return open(*ReadAccess(*table->database));
    table->database->awaitOtherWriters();
    const WriteAccess access(*table->database);
    RETURN_IF_FAILED(access.result);
    return open(*table->database);
}

}

}
