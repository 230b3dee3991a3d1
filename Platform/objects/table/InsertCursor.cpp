/*
 * Inserts rows into one table through a cursor that holds a lock on the table and takes part in
 * the database's open change. InsertRow and InsertRowWithId both go through write, which takes the
 * buffer's cells directly or converts them, and then inserts the row at once or leaves it in a
 * batch that one statement inserts later. The database knows which cursor has buffered rows and
 * makes it insert them through flush, so the batch must be emptied before another row is inserted
 * directly. openInsertCursor creates the cursor and calls open, which must succeed before a row is
 * written.
 */
#include <sqlite3.h>
#include "com/answer.h"
#include "objects/table/RowBatch.h"
#include "objects/table/TableObject.h"

inline namespace tessarin {

namespace tables {
namespace {

class InsertCursor final : public ComObject<InsertCursor, ICursor, IPresetIdCursor>, Database::Pending {
public:
    // Paired with closeEditor in the destructor, so the count of editors is also right when open
    // fails.
    InsertCursor(Table* table, SchemaPtr schema) : table(table), schema(std::move(schema)) { table->database->openEditor(); }
    // The buffered rows must go in while the statements and the table's lock still exist. Swapping
    // with an empty Statement finalizes each one here, under the mutex; left to the members' own
    // destructors, that would happen after the mutex was given back.
    ~InsertCursor() override {
        {
            const std::lock_guard guard(table->database->mutex);
            table->database->flush();  // a failure breaks the transaction, whose commit then returns it
            Statement().swap(insert);
            Statement().swap(insertBatch);
        }
        table->database->closeEditor();
        if (isLocked) table->unlock(*schema, true);
    }

    HRESULT open() {
        RETURN_IF_FAILED(table->database->lateFailure());
        // Must be read before beginChange, after which a change is open in any case. If the lock
        // is then refused, a change begun here is abandoned, but one that was already open stays.
        const bool isFirst = !table->database->hasOpenChange();
        RETURN_IF_FAILED(table->database->beginChange());  // before the table is locked: other processes lock in the same order
        isLocked = table->lock(*schema, true);
        if (!isLocked && isFirst) table->database->abandonChange();  // other cursors may stay open
        if (!isLocked) return TABLE_E_SCHEMA_LOCKED;
        // Parameter 1 is the row id and the other columns count from 2, without the object id.
        // With columns OBJECTID, A, B and objectId 0, the statements become "INSERT INTO
        // t(_rowid_, A, B) VALUES (?1, ?2, ?3)" and "INSERT INTO t(A, B) SELECT c1, c2 FROM
        // norv_batch(?1)".
        std::string names = "_rowid_", values = "?1", plainNames, batchNames;
        int parameter = 1;
        for (size_t i = 0; i < schema->columns.size(); ++i) {
            if (int32_t(i) == schema->objectId) continue;
            names += ", " + schema->columns[i];
            values += ", ?" + std::to_string(++parameter);
            plainNames += (batchNames.empty() ? "" : ", ") + schema->columns[i];
            batchNames.append(batchNames.empty() ? "c" : ", c").append(std::to_string(i));
        }
        const std::string start = "INSERT INTO " + schema->source + "(";
        // The batch statement names no id, so SQLite assigns the ids itself. That is why write
        // adds a row to the batch only when nextObjectId has set isNext.
        usesBatches = schema->isOurs && schema->objectId >= 0 && !batchNames.empty() && schema->columns.size() <= RowBatch::maxColumns;
        if (usesBatches)
            RETURN_IF_FAILED(table->database->prepare(start + plainNames + ") SELECT " + batchNames + " FROM norv_batch(?1)", insertBatch));
        return table->database->prepare(start + names + ") VALUES (" + values + ")", insert);
    }

    HRESULT get_Fields(IFields** fields) override {
        return fields ? guarded([&] { return makeFields({schema, &schema->fields}).copyTo(fields); }) : E_POINTER;
    }
    HRESULT FindField(BSTR name, int32_t* index) override { return answer(findField(schema->fields, name), index); }
    HRESULT NextRow(IRow** row) override { return row ? (*row = nullptr, S_FALSE) : E_POINTER; }
    HRESULT UpdateRow(IRow*) override { return E_NOTIMPL; }
    HRESULT DeleteRow() override { return E_NOTIMPL; }

    HRESULT InsertRow(IRowBuffer* buffer, VARIANT* id) override {
        return guarded([&]() -> HRESULT {
            int64_t newId = 0;
            RETURN_IF_FAILED(write(buffer, false, newId));
            if (!id) return S_OK;
            VariantInit(id);
            // An id that survives the cast to 32 bits is returned as VT_I4, a larger one as VT_I8:
            // 2147483647 still fits, 2147483648 does not.
            const bool isShort = newId == int32_t(newId);
            id->vt = isShort ? VT_I4 : VT_I8;
            if (isShort) id->lVal = int32_t(newId); else id->llVal = newId;
            return S_OK;
        });
    }
    HRESULT InsertRowWithId(IRowBuffer* buffer) override {
        int64_t newId;
        return guarded([&] { return write(buffer, true, newId); });
    }

private:
    HRESULT write(IRowBuffer* buffer, bool withId, int64_t& id) {
        if (!buffer) return E_INVALIDARG;
        // lastBuffer holds a reference, so the object cannot be freed and its address reused: an
        // equal pointer means the same buffer, and the cast and the schema comparison can be
        // skipped.
        if (buffer != lastBuffer.get()) {  // callers fill the same buffer repeatedly
            lastBuffer = buffer;
            lastValues = dynamic_cast<RowValues*>(buffer);
            if (lastValues && lastValues->schema != schema && !hasSameCells(*lastValues->schema)) lastValues = nullptr;
        }
        // Repeated for every row, even if the buffer is the same, because the caller may have put
        // new values into it.
        if (!lastValues) RETURN_IF_FAILED(convert(buffer));
        const RowData& row = lastValues ? lastValues->data : convertedBuffer->data;

        Database& database = *table->database;
        const WriteAccess access(database);
        RETURN_IF_FAILED(access.result);
        RETURN_IF_FAILED(database.beginChange());
        // Rows in the batch have already been promised ids, which SQLite assigns only at the
        // flush. If they were promised 11 and 12 and a row with id 50 went in first, they would
        // get 51 and 52. After the insertion the next id may be a different one, hence
        // objectIdsChanged.
        if (withId) {
            id = row.id;
            RETURN_IF_FAILED(database.flush());
            database.objectIdsChanged();
            return insertNow(row, id);
        }
        bool isNext = false;
        RETURN_IF_FAILED(database.nextObjectId(*schema, id, isNext));
        // The caller gets the id before the row is in the table. An error in the insertion shows
        // up only in a later flush.
        if (usesBatches && isNext && isLight(row)) return addToBatch(row);
        RETURN_IF_FAILED(database.flush());
        const HRESULT result = insertNow(row, id);
        if (FAILED(result)) database.objectIdsChanged();
        // An id of 0 means that none was determined in advance: insertNow binds null, SQLite
        // chooses the id, and it is read back here.
        if (id == 0) id = sqlite3_last_insert_rowid(database.connection());
        return result;
    }

    // Lets rows of another schema object be bound without conversion if their columns and fields
    // agree. A schema with fixedWidth always takes the way through convert.
    bool hasSameCells(const TableSchema& other) const {
        return !schema->fixedWidth && other.columns == schema->columns
               && std::equal(other.fields.begin(), other.fields.end(), schema->fields.begin(), haveSameCells);
    }

    HRESULT insertNow(const RowData& row, int64_t id) {
        Database& database = *table->database;
        if (id != 0) sqlite3_bind_int64(insert, 1, id);
        else sqlite3_bind_null(insert, 1);
        // Must skip the object id and count exactly as open does when it builds the statement, or
        // values end up in the wrong columns.
        int parameter = 1;
        size_t bytes = 0;
        for (size_t i = 0; i < row.cells.size(); ++i) {
            if (int32_t(i) == schema->objectId) continue;
            if (const int code = bindCell(insert, ++parameter, row.cells[i]); code != SQLITE_OK) return database.failure(code);
            bytes += bytesOf(row.cells[i]);
        }
        database.countInsertedBytes(bytes);
        const int code = sqlite3_step(insert);
        const HRESULT result = code == SQLITE_DONE ? S_OK : database.failure(code);
        // Needed after a failure too, since a statement that has been stepped accepts no new
        // bindings until it is reset. The result is taken before that.
        sqlite3_reset(insert);
        return result;
    }

    // A statement costs as much as the row that it inserts, so rows are inserted together. Large ones are not worth a copy, and one with a
    // forbidden null must fail by itself.
    bool isLight(const RowData& row) const {
        constexpr size_t maxBytes = 1000;
        for (size_t i = 0; i < row.cells.size(); ++i) {
            const Cell& cell = row.cells[i];
            // Kinds below Integer count as null and are refused only where the field forbids it;
            // the object id is exempt because it is not inserted from the cell. From Text upwards,
            // a stream or more than maxBytes is refused: 1000 bytes still go into the batch, 1001
            // do not.
            if (cell.kind < Cell::Integer ? !schema->fields[i].nullable && int32_t(i) != schema->objectId
                                          : cell.kind >= Cell::Text && (cell.stream || cell.bytes.size() > maxBytes))
                return false;
        }
        return true;
    }
    HRESULT addToBatch(const RowData& row) {
        Database& database = *table->database;
        if (batch.count == 0) {  // another cursor may have buffered rows
            RETURN_IF_FAILED(database.flush());
            database.setPendingRows(this);
        }
        batch.add(row);
        // A full batch is inserted at once. As flush sets the count to 0, the next row registers
        // this cursor with the database again.
        return batch.count < RowBatch::maxRows ? S_OK : database.flush();
    }
    // The batch is passed as a pointer without a destructor, because it remains a member of the
    // cursor. SQLite hands the pointer over only to a reader that asks for the same pointerType.
    // The count is cleared even after a failure, so the same rows are not inserted again by the
    // next flush.
    HRESULT flush() override {
        sqlite3_bind_pointer(insertBatch, 1, &batch, RowBatch::pointerType, nullptr);
        const HRESULT result = table->database->run(insertBatch);
        batch.count = 0;
        return result;
    }

    HRESULT convert(IRowBuffer* buffer) {  // a row of another table, or a buffer of another class: by position
        // A new buffer for each row, so that no value of the previous row remains. If the source
        // has fewer fields, the loop ends and the others keep what a new RowBuffer contains.
        convertedBuffer = makeObject<RowBuffer>(schema);
        for (size_t i = 0; i < schema->fields.size(); ++i) {
            Variant value;
            if (buffer->get_Value(int32_t(i), value.Out()) != S_OK) break;
            RETURN_IF_FAILED(convertedBuffer->putValue(int32_t(i), value));
        }
        return S_OK;
    }

    const ComPtr<Table> table;
    const SchemaPtr schema;
    bool isLocked = false;
    Statement insert, insertBatch;
    RowBatch batch;
    bool usesBatches = false;
    ComPtr<IRowBuffer> lastBuffer;
    RowValues* lastValues = nullptr;  // those of lastBuffer; null if they must be converted
    ComPtr<RowBuffer> convertedBuffer;
};

}

HRESULT openInsertCursor(Table* table, ICursor** result) {
    RETURN_IF_FAILED(answer(nullptr, result));
    table->database->awaitOtherWriters();
    const WriteAccess access(*table->database);
    RETURN_IF_FAILED(access.result);
    const SchemaPtr schema = table->schema();
    if (schema->readOnly) return STG_E_ACCESSDENIED;
    // If open fails, the only reference is dropped on return, and the destructor closes the editor
    // and gives back the lock if there was one.
    auto cursor = makeObject<InsertCursor>(table, schema);
    RETURN_IF_FAILED(cursor->open());
    *result = cursor.detach();
    return S_OK;
}

}

}
