/*
 * Moves rows between SQLite and the objects that callers hold. selectRows and readRow belong
 * together and must get the same list of loaded fields, because the columns are counted by it.
 * RowValues converts between cells and variants, and cells carry a mark when changed, from which
 * write builds its UPDATE. A cursor calls write and erase inside its own change, whereas Store and
 * Delete wrap them in changeAlone, which takes access, transaction and table lock for that one
 * row.
 */
#include <sqlite3.h>
#include "com/answer.h"
#include "objects/raster/rasterDataset.h"
#include "objects/table/TableObject.h"
#include "objects/table/TableLocks.h"

inline namespace tessarin {

namespace tables {

// The row id comes first in any case, so the object id is not selected again. With fields id, name
// and size, objectId 0 and only name not loaded, the result is "SELECT _rowid_, size FROM ...".
std::string selectRows(const TableSchema& schema, const std::vector<bool>& isLoaded) {
    std::string sql = "SELECT _rowid_";
    for (size_t i = 0; i < isLoaded.size(); ++i)
        if (isLoaded[i] && int32_t(i) != schema.objectId) sql += ", " + schema.columns[i];
    return sql + " FROM " + schema.source;
}

void readRow(sqlite3_stmt* statement, const TableSchema& schema, const std::vector<bool>& isLoaded, RowData& row) {
    row.id = sqlite3_column_int64(statement, 0);
    row.cells.resize(isLoaded.size());
    // Advances only for fields that selectRows has put into the statement. Counting a field that
    // was left out would read the following cells from the wrong columns.
    int column = 0;
    for (size_t i = 0; i < isLoaded.size(); ++i) {
        // Absent tells a field that was not read from one that is null. The mark is cleared
        // because the cells may have held another row before.
        if (!isLoaded[i]) { row.cells[i].kind = Cell::Absent; row.cells[i].changed = false; }
        else if (int32_t(i) == schema.objectId) row.cells[i].setInteger(row.id);
        else readCell(statement, ++column, row.cells[i]);
    }
}

HRESULT RowValues::getValue(int32_t index, VARIANT* value) const {
    if (!value) return E_POINTER;
    // This also catches the -1 that stands for a missing shape or raster field in the schema.
    if (index < 0 || size_t(index) >= data.cells.size()) { VariantInit(value); return E_INVALIDARG; }
    return guarded([&] { return toVariant(data.cells[index], schema->fields[index], value); });
}

HRESULT RowValues::putValue(int32_t index, const VARIANT& value) {
    if (index < 0 || size_t(index) >= data.cells.size()) return E_INVALIDARG;
    return guarded([&] { return toCell(value, schema->fields[index], *schema, data.cells[index]); });
}

RowBuffer::RowBuffer(SchemaPtr table) {
    schema = std::move(table);
    data.cells.resize(schema->fields.size());
    // Default values go through the same conversion as values set by a caller.
    for (size_t i = 0; i < data.cells.size(); ++i)
        if (const FieldInfo& field = schema->fields[i]; !field.defaultValue.IsEmpty())
            toCell(field.defaultValue, field, *schema, data.cells[i]);
}
HRESULT RowBuffer::get_Fields(IFields** fields) {
    return fields ? guarded([&] { return makeFields({schema, &schema->fields}).copyTo(fields); }) : E_POINTER;
}

// Copies a cell directly from another row, without a detour through a variant. S_FALSE means that
// nothing was copied, not that something failed.
HRESULT RowBuffer::TakeValue(int32_t index, IRowBuffer* row, int32_t from) {
    // The cast is done only when the row object changes. With a recycling cursor, which returns
    // the same object again and again, that is once per run.
    if (row != source.get()) {
        source = row;
        sourceValues = dynamic_cast<const RowValues*>(row);
    }
    // As size_t, a negative index becomes a huge number and is refused here too.
    if (!sourceValues || schema->fixedWidth || size_t(index) >= data.cells.size() || size_t(from) >= sourceValues->data.cells.size())
        return S_FALSE;
    const norvFieldType type = schema->fields[size_t(index)].type;
    const Cell& value = sourceValues->data.cells[size_t(from)];
    // The comparisons depend on the order of the field types: whole numbers up to Integer, then
    // floating point up to Double, then text. A null or unloaded cell has another kind and is
    // refused below.
    const Cell::Kind expectedKind = type <= norvFieldInteger ? Cell::Integer : type <= norvFieldDouble ? Cell::Real : Cell::Text;
    if (type > norvFieldText || type != sourceValues->schema->fields[size_t(from)].type || value.kind != expectedKind) return S_FALSE;
    data.cells[size_t(index)] = value;
    // The copy brings along the source cell's mark, which is usually unset for a row just read, so
    // it must be set here.
    data.cells[size_t(index)].changed = true;
    return S_OK;
}

// Only two interfaces depend on the table: IFeature needs a shape field and IRasterCatalogItem a
// raster field.
bool Row::answers(const GUID& iid) const {
    if (iid == IFeature::iid) return schema->shape >= 0;
    return iid != IRasterCatalogItem::iid || schema->raster >= 0;
}
HRESULT Row::get_Fields(IFields** fields) {
    return fields ? guarded([&] { return makeFields({schema, &schema->fields}).copyTo(fields); }) : E_POINTER;
}
HRESULT Row::get_HasOID(VARIANT_BOOL* has) { return answer(schema->objectId >= 0, has); }
HRESULT Row::get_OID(int64_t* id) { return schema->objectId >= 0 ? answer(data.id, id) : E_FAIL; }
HRESULT Row::get_Table(ITable** result) { return ComPtr<ITable>(table.get()).copyTo(result); }

HRESULT Row::get_Shape(IGeometry** shape) {
    RETURN_IF_FAILED(answer(nullptr, shape));
    Variant value;
    RETURN_IF_FAILED(getValue(schema->shape, value.Out()));
    return query<IGeometry>(value.Object()).copyTo(shape);
}

HRESULT Row::get_RasterDataset(IRasterDataset** dataset) {
    RETURN_IF_FAILED(answer(nullptr, dataset));
    Variant value;
    RETURN_IF_FAILED(getValue(schema->raster, value.Out()));
    auto field = query<IRasterFieldValue>(value.Object());
    // A row without a raster is no error; the caller gets S_OK and a null dataset.
    return field ? field->get_RasterDataset(dataset) : S_OK;
}

HRESULT Row::write() {
    std::string sql;
    std::vector<Cell*> changedCells;
    for (size_t i = 0; i < data.cells.size(); ++i) {
        Cell& cell = data.cells[i];
        if (!cell.changed || int32_t(i) == schema->objectId) continue;
        // Parameter 1 is the row id, so the values start at 2. If the second and fourth columns, b
        // and d, have changed, the text is " SET b = ?2, d = ?3", which matches the binding to i +
        // 2 below.
        sql += (changedCells.empty() ? " SET " : ", ") + schema->columns[i] + " = ?" + std::to_string(changedCells.size() + 2);
        changedCells.push_back(&cell);
    }
    // Without changes the database is not asked, so a row deleted in the meantime goes unnoticed
    // here.
    if (changedCells.empty()) return S_OK;
    Database& database = *table->database;
    Statement statement;
    RETURN_IF_FAILED(database.prepare("UPDATE " + schema->source + sql + " WHERE _rowid_ = ?1", statement));
    sqlite3_bind_int64(statement, 1, data.id);
    for (size_t i = 0; i < changedCells.size(); ++i)
        if (const int code = bindCell(statement, int(i + 2), *changedCells[i]); code != SQLITE_OK) return database.failure(code);
    RETURN_IF_FAILED(database.run(statement));
    // The statement also succeeds when no row has this id; only the count of changed rows shows
    // that the row is gone.
    return sqlite3_changes(database.connection()) ? S_OK : DATASET_E_MISSING;
}

HRESULT Row::erase() {
    Database& database = *table->database;
    Statement statement;
    // Must succeed before the row is deleted; otherwise the row stays.
    RETURN_IF_FAILED(database.beforeDeletion(*schema));
    RETURN_IF_FAILED(database.prepare("DELETE FROM " + schema->source + " WHERE _rowid_ = ?1", statement));
    sqlite3_bind_int64(statement, 1, data.id);
    RETURN_IF_FAILED(database.run(statement));
    return sqlite3_changes(database.connection()) ? S_OK : DATASET_E_MISSING;
}

namespace {

// A change that a row makes itself, without a cursor.
HRESULT changeAlone(Table& table, const TableSchema& schema, const std::function<HRESULT()>& work) {
    // The lock is taken inside the transaction and is still held during the commit. A failure at
    // any step returns before the commit is reached.
    return table.patiently([&]() -> HRESULT {
        if (schema.readOnly) return STG_E_ACCESSDENIED;
        const WriteAccess access(*table.database);
        RETURN_IF_FAILED(access.result);
        Change change(*table.database);
        RETURN_IF_FAILED(change.begin());
        const TableLock lock(schema.lockFile, true, table.database->isOurLockFile());
        if (!lock) return TABLE_E_SCHEMA_LOCKED;
        RETURN_IF_FAILED(work());
        return change.commit();
    });
}

}

HRESULT Row::Store() {
    RETURN_IF_FAILED(changeAlone(*table, *schema, [this] { return write(); }));
    // Reached only after the commit, so a failed Store keeps its marks and can be called again.
    clearChanges();
    return S_OK;
}
HRESULT Row::Delete() { return changeAlone(*table, *schema, [this] { return erase(); }); }

}

}
