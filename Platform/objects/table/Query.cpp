/*
 * Translates a query filter into SQL and additional tests, and finds the ids of the rows it
 * selects. compile comes first and fills the members that findRows reads: condition, postfix, ids,
 * shape test and order. SQLite evaluates the condition and the postfix, while the id set and the
 * shape are tested here for each row that it returns. The result is a list of ids in reading
 * order; the rows themselves are read elsewhere.
 */
#include <algorithm>
#include <sqlite3.h>
#include "halvex/text.h"
#include "objects/table/ObjectIds.h"
#include "objects/table/ShapeBytes.h"
#include "objects/table/SqlText.h"
#include "objects/table/TableObject.h"
#include "objects/table/filters.h"
#include "yorb/yorb.h"

inline namespace tessarin {

namespace tables {

namespace {

// Makes a search cancellable before it finds the next row, which may never come.
class CancelledSteps {
public:
    // SQLite calls the handler about every 100000 steps of its virtual machine. A result of 1
    // makes sqlite3_step return SQLITE_INTERRUPT, which findRows turns into RASTER_E_CANCELLED.
    explicit CancelledSteps(sqlite3_stmt* statement) : database(sqlite3_db_handle(statement)) {
        sqlite3_progress_handler(database, 100000, [](void*) { return YorbThreading::IsCanceled() ? 1 : 0; }, nullptr);
    }
    // The handler belongs to the connection, not to the statement; if it stayed, it could
    // interrupt later statements of the same connection.
    ~CancelledSteps() { sqlite3_progress_handler(database, 0, nullptr, nullptr); }
    CancelledSteps(const CancelledSteps&) = delete;
private:
    sqlite3* const database;
};

}

Query::Query() = default;
Query::~Query() = default;

HRESULT Query::compile(IQueryFilter* filter, const TableSchema& schema) {
    loaded.assign(schema.fields.size(), true);
    if (!filter) return S_OK;

    BString subFields, where;
    filter->get_SubFields(&subFields);
    filter->get_WhereClause(&where);
    // Names that are not fields of the table are ignored, and a "*" anywhere in the list selects
    // all fields. For fields A, B, C, the list "C,X" loads only C.
    if (!subFields.IsEmpty() && subFields != L"*") {
        loaded.assign(schema.fields.size(), false);
        for (const String& name : DelimitedList(subFields, L',')) {
            if (name == L"*") loaded.assign(schema.fields.size(), true);
            else if (const int32_t index = findField(schema.fields, name); index >= 0) loaded[index] = true;
        }
    }

    SqlNames names;
    // An empty result says that the word is no field. Dates in tables that are not ours get a
    // collation, so that comparisons in the condition use it instead of the plain order of the
    // text.
    names.column = [&](const std::string& word) {
        const int32_t index = findField(schema.fields, String816(word));
        if (index < 0) return std::string();
        const bool hasOtherForms = schema.fields[index].type == norvFieldDate && !schema.isOurs;
        return hasOtherForms ? schema.columns[index] + " COLLATE " + timestampCollation : schema.columns[index];
    };
    names.table = [&](const std::string& name) {
        return schema.name.CompareNoCase(String816(name)) == 0 ? schema.source : quotedName(name);
    };
    if (!where.IsEmpty()) RETURN_IF_FAILED(translateCondition(where, names, condition));
    // A condition of nothing but spaces would give "WHERE ( )", which is a syntax error; findRows
    // leaves out the clause if the text is empty.
    if (condition.find_first_not_of(' ') == condition.npos) condition.clear();

    if (auto filterExtras = query<IQueryFilterExtras>(filter)) {
        BString clause;
        filterExtras->get_PostfixClause(&clause);
        if (!clause.IsEmpty()) RETURN_IF_FAILED(translateCondition(clause, {}, postfix));
    }
    if (auto idFilter = query<IQueryFilterIds>(filter)) {
        ComPtr<IFIDSet> set;
        idFilter->get_FIDSet(&set);
        // Distinguishes a filter without a set, which does not restrict the ids, from one with an
        // empty set, which selects no row.
        hasIds = bool(set);
        ids = objectIds(set.get());
    }
    if (auto spatialFilter = query<ISpatialFilter>(filter); spatialFilter && schema.shape >= 0) {
        ComPtr<IGeometry> geometry;
        int32_t relationship = 1;
        ComPtr<ISpatialReference> reference;
        spatialFilter->get_Geometry(&geometry);
        spatialFilter->get_SpatialRelationship(&relationship);
        if (const auto& definition = schema.fields[schema.shape].geometry) definition->get_SpatialReference(&reference);
        // Other relationships are refused rather than ignored, but only if there is a geometry to
        // compare with; without one the filter does not restrict the shapes.
        if (geometry && relationship != 1 && relationship != 2) return E_INVALIDARG;
        if (geometry) shape = std::make_unique<ShapeTest>(geometry.get(), relationship, reference.get());
    }
    // If true, the order in which SQLite returns the rows is kept: that of the postfix, or by
    // block key if the condition mentions it. Otherwise findRows sorts by id.
    ordered = !postfix.empty() || (schema.blockKey >= 0 && condition.find(schema.columns[schema.blockKey]) != condition.npos);
    return S_OK;
}

// Finds the ids of the selected rows, in the order in which the rows are to be read.
HRESULT Query::findRows(Database& database, const TableSchema& schema, std::vector<int64_t>& foundIds) const {
    foundIds.clear();
    // The shape is selected only if it is to be tested, and is then column 1 of the result:
    // "SELECT _rowid_, Shape FROM t WHERE (A = 1)".
    std::string sql = "SELECT _rowid_" + (shape ? ", " + schema.columns[schema.shape] : std::string()) + " FROM " + schema.source;
    if (!condition.empty()) sql += " WHERE (" + condition + ")";
    if (!postfix.empty()) sql += " " + postfix;
    else if (ordered) sql += " ORDER BY " + schema.columns[schema.blockKey] + ", _rowid_";
    // ids without a row are skipped when the rows are read, but must not be counted
    if (hasIds && !shape && condition.empty() && postfix.empty()) {
        // With ids as the only criterion, each one is looked up by its row id instead of scanning
        // the whole table. The read transaction lasts for all lookups, so they see the same state
        // of the table. The ids are ascending already and need no sort.
        Statement readTransaction, probe;
        RETURN_IF_FAILED(database.holdReadTransaction(readTransaction));
        RETURN_IF_FAILED(database.prepare("SELECT 1 FROM " + schema.source + " WHERE _rowid_ = ?1", probe));
        for (const int64_t id : ids) {
            sqlite3_bind_int64(probe, 1, id);
            if (database.nextRow(probe)) foundIds.push_back(id);
            sqlite3_reset(probe);
        }
        return S_OK;
    }
    Statement statement;
    RETURN_IF_FAILED(database.prepare(sql, statement));
    int code;
    const CancelledSteps steps(statement);
    while ((code = sqlite3_step(statement)) == SQLITE_ROW) {
        const int64_t id = sqlite3_column_int64(statement, 0);
        // Relies on the ascending order that objectIds provides. It comes before the shape test,
        // which has to look at the geometry's bytes.
        if (hasIds && !std::binary_search(ids.begin(), ids.end(), id)) continue;
        if (shape && !shape->accepts(sqlite3_column_blob(statement, 1), size_t(sqlite3_column_bytes(statement, 1)))) continue;
        foundIds.push_back(id);
    }
    if (code == SQLITE_INTERRUPT) return RASTER_E_CANCELLED;
    if (code != SQLITE_DONE) return database.failure(code);
    if (!ordered) std::sort(foundIds.begin(), foundIds.end());
    return S_OK;
}

}

}
