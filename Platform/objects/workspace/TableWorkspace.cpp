/*
 * Implements the table operations that workspaces have in common: opening, creating and deleting
 * tables, and handling qualified names and SQL literals. Tables are opened or created in the
 * shared database object, and each result is wrapped in a Table that receives the database, the
 * schema and this workspace. Splitting a name and qualifying one are inverse operations, except in
 * folders, where a name is not split.
 */
#include "com/answer.h"
#include "com/factory.h"
#include "halvex/text.h"
#include "objects/property/propertySet.h"
#include "objects/table/SqlText.h"
#include "objects/table/TableObject.h"
#include "objects/table/TableLocks.h"
#include "objects/workspace/Workspaces.h"

inline namespace tessarin {

namespace workspaces {

HRESULT TableWorkspace::OpenTable(BSTR name, ITable** table) {
    RETURN_IF_FAILED(answer(nullptr, table));
    if (!name || !*name) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        tables::SchemaPtr schema;
        RETURN_IF_FAILED(database->openTable(name, schema));
        *table = makeObject<tables::Table>(database, schema, this).detach();
        return S_OK;
    });
}

// The two IUID parameters and the BSTR are ignored; the fields alone describe the table. The new
// table is returned already open.
HRESULT TableWorkspace::CreateTable(BSTR name, IFields* fields, IUID*, IUID*, BSTR, ITable** table) {
    RETURN_IF_FAILED(answer(nullptr, table));
    if (!name || !*name || !fields) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        tables::SchemaPtr schema;
        RETURN_IF_FAILED(database->createTable(name, tables::describe(fields), schema));
        *table = makeObject<tables::Table>(database, schema, this).detach();
        return S_OK;
    });
}

HRESULT TableWorkspace::CreateQueryDefinition(IQueryDefinition** query) {
    return query ? guarded([&] { return makeQueryDefinition(this).copyTo(query); }) : E_POINTER;
}

// S_FALSE means that nothing was deleted, because the dataset is null, no Table, or belongs to
// another database object. It is a success code, so callers must test for it explicitly.
HRESULT TableWorkspace::deleteTable(IDataset* dataset) {
    auto* table = dynamic_cast<tables::Table*>(dataset);
    return table && table->database == database ? table->Delete() : S_FALSE;
}

namespace {

// Splits "a.b.c" from its end: the last part is for the last target. Names in folders have no such parts, but may contain dots.
HRESULT split(const TableWorkspace& workspace, const wchar_t* fullName, std::initializer_list<BSTR*> targets) {
    // All targets are cleared first, so that those without a part of the name stay null.
    for (BSTR* target : targets) {
        if (!target) return E_POINTER;
        *target = nullptr;
    }
    if (!fullName) return E_INVALIDARG;
    norvWorkspaceType type = norvWorkspaceFolder;
    const_cast<TableWorkspace&>(workspace).get_Type(&type);
    String rest = fullName;
    for (auto target = std::rbegin(targets); target != std::rend(targets) && !rest.IsEmpty(); ++target) {
        // With three targets, "db.me.roads" gives "roads", "me" and "db" in this order, and
        // "me.roads" leaves the first target null. Parts beyond the number of targets are dropped.
        // In a folder the dot is -1, so Mid(0) puts the whole name into the last target.
        const int32_t dot = type == norvWorkspaceFolder ? -1 : rest.ReverseFind(L'.');
        RETURN_IF_FAILED(answer(rest.Mid(dot + 1), *target));
        rest = dot < 0 ? String() : rest.Left(dot);
    }
    return S_OK;
}

}

HRESULT TableWorkspace::ParseTableName(BSTR fullName, BSTR* databaseName, BSTR* owner, BSTR* table) {
    return guarded([&] { return split(*this, fullName, {databaseName, owner, table}); });
}
HRESULT TableWorkspace::ParseColumnName(BSTR fullName, BSTR* databaseName, BSTR* owner, BSTR* table, BSTR* column) {
    return guarded([&] { return split(*this, fullName, {databaseName, owner, table, column}); });
}

HRESULT TableWorkspace::QualifyTableName(BSTR databaseName, BSTR owner, BSTR table, BSTR* text) {
    return guarded([&] {
        String name;
        for (const wchar_t* part : {databaseName, owner, table}) {
            // Missing parts leave no dot behind: null, "me" and "roads" give "me.roads".
            if (!part || !*part) continue;
            if (!name.IsEmpty()) name += L'.';
            name += part;
        }
        return answer(name, text);
    });
}
// The table takes the place of the owner, so "roads" and "id" give "roads.id".
HRESULT TableWorkspace::QualifyColumnName(BSTR table, BSTR column, BSTR* text) { return QualifyTableName(nullptr, table, column, text); }

HRESULT TableWorkspace::get_FunctionName(norvSQLFunctionName function, BSTR* name) {
    // The enumeration value is the index, so the order here must be that of norvSQLFunctionName.
    static constexpr const wchar_t* names[] = {L"MIN", L"MAX", L"COUNT", L"SUM", L"AVG"};
    if (function < norvSQLMinimum || function > norvSQLAverage) return E_INVALIDARG;
    return answer(names[function], name);
}

HRESULT TableWorkspace::get_Literal(VARIANT value, int32_t kind, BSTR* text) {
    if (!text) return E_POINTER;
    *text = nullptr;
    // Dates of this one kind are the only literals supported.
    if (kind != 3 || value.vt != VT_DATE) return E_NOTIMPL;
    return guarded([&] {
        const std::string timestamp = tables::timestampText(value.date);
        // An empty text means that the date could not be written as a timestamp.
        return timestamp.empty() ? E_INVALIDARG : answer(String816(tables::quotedText(timestamp)), text);
    });
}

HRESULT TransactionalWorkspace::get_InTransaction(VARIANT_BOOL* open) { return answer(database->inTransaction(), open); }

}

}
