#include <sqlite3.h>
#include "com/answer.h"
#include "com/factory.h"
#include "halvex/text.h"
#include "objects/table/SqlText.h"
#include "objects/table/TableObject.h"
#include "objects/table/filters.h"
#include "objects/workspace/Workspaces.h"

inline namespace tessarin {

namespace workspaces {
namespace {

// A row of a query, with its values in the order of the query's fields.
class QueryRow final : public ComObject<QueryRow, IRow> {
public:
    QueryRow(ComPtr<IRow> row, const std::vector<int32_t>& positions) : row(std::move(row)), positions(positions) {}
    HRESULT get_Value(int32_t index, VARIANT* value) override {
        if (!value) return E_POINTER;
        VariantInit(value);
        return index < 0 || size_t(index) >= positions.size() ? E_INVALIDARG : row->get_Value(positions[index], value);
    }
    HRESULT put_Value(int32_t index, VARIANT value) override {
        return index < 0 || size_t(index) >= positions.size() ? E_INVALIDARG : row->put_Value(positions[index], value);
    }
    HRESULT get_Fields(IFields** fields) override;
    HRESULT get_HasOID(VARIANT_BOOL* has) override { return row->get_HasOID(has); }
    HRESULT get_OID(int64_t* id) override { return row->get_OID(id); }
    HRESULT get_Table(ITable** table) override { return row->get_Table(table); }
    HRESULT Store() override { return row->Store(); }
    HRESULT Delete() override { return row->Delete(); }
private:
    const ComPtr<IRow> row;
    const std::vector<int32_t> positions;
};

HRESULT pickFields(IFields* tableFields, const std::vector<int32_t>& positions, IFields** queryFields) {
    RETURN_IF_FAILED(answer(nullptr, queryFields));
    return guarded([&] {
        const tables::FieldInfos infos = tables::describe(tableFields);
        tables::FieldInfos queryInfos;
        for (const int32_t position : positions) queryInfos.push_back(infos[position]);
        return tables::makeFields(queryInfos).copyTo(queryFields);
    });
}
HRESULT QueryRow::get_Fields(IFields** fields) {
    ComPtr<IFields> tableFields;
    RETURN_IF_FAILED(row->get_Fields(&tableFields));
    return pickFields(tableFields.get(), positions, fields);
}

class QueryCursor final : public ComObject<QueryCursor, ICursor> {
public:
    QueryCursor(ComPtr<ICursor> rows, std::vector<int32_t> positions) : rows(std::move(rows)), positions(std::move(positions)) {}
    HRESULT get_Fields(IFields** fields) override {
        ComPtr<IFields> tableFields;
        RETURN_IF_FAILED(rows->get_Fields(&tableFields));
        return pickFields(tableFields.get(), positions, fields);
    }
    HRESULT FindField(BSTR name, int32_t* index) override {
        ComPtr<IFields> fields;
        RETURN_IF_FAILED(get_Fields(&fields));
        return fields->FindField(name, index);
    }
    HRESULT NextRow(IRow** row) override {
        RETURN_IF_FAILED(answer(nullptr, row));
        ComPtr<IRow> next;
        if (const HRESULT code = rows->NextRow(&next); code != S_OK) return code;
        return guarded([&] { *row = makeObject<QueryRow>(next, positions).detach(); return S_OK; });
    }
    HRESULT InsertRow(IRowBuffer*, VARIANT*) override { return E_NOTIMPL; }
    HRESULT UpdateRow(IRow*) override { return E_NOTIMPL; }
    HRESULT DeleteRow() override { return E_NOTIMPL; }
private:
    const ComPtr<ICursor> rows;
    const std::vector<int32_t> positions;
};

class QueryDefinition final : public ComObject<QueryDefinition, IQueryDefinition> {
public:
    explicit QueryDefinition(ITableWorkspace* workspace) : workspace(workspace) {}
    HRESULT put_Tables(BSTR names) override { tableNames = names; return S_OK; }
    HRESULT put_SubFields(BSTR names) override { subFields = names; return S_OK; }
    HRESULT put_WhereClause(BSTR clause) override { where = clause; return S_OK; }

    HRESULT Evaluate(ICursor** result) override {
        RETURN_IF_FAILED(answer(nullptr, result));
        return guarded([&]() -> HRESULT {
            String name = tableNames;
            if (name.Trim().IsEmpty()) return E_INVALIDARG;
            ComPtr<ITable> table;
            RETURN_IF_FAILED(workspace->OpenTable(BString(name), &table));
            ComPtr<IFields> fields;
            RETURN_IF_FAILED(table->get_Fields(&fields));
            std::vector<int32_t> positions;
            int32_t count = 0;
            fields->get_FieldCount(&count);
            const bool selectsAll = subFields.IsEmpty() || subFields == L"*";
            for (int32_t i = 0; selectsAll && i < count; ++i) positions.push_back(i);
            if (!selectsAll) for (const String& field : DelimitedList(subFields, L',')) {
                const int32_t dot = field.ReverseFind(L'.');  // "table.column"
                int32_t index = -1;
                table->FindField(BString(field), &index);
                if (index < 0 && dot >= 0) table->FindField(BString(field.Mid(dot + 1)), &index);
                if (index < 0) return E_INVALIDARG;
                positions.push_back(index);
            }
            ComPtr<IQueryFilter> filter;
            ComPtr<ICursor> rows;
            RETURN_IF_FAILED(HxCreateInstance(CLSID_QueryFilter, filter));
            String fieldNames;
            for (const int32_t position : positions) {
                ComPtr<IField> field;
                BString fieldName;
                fields->get_Field(position, &field);
                field->get_Name(&fieldName);
                fieldNames += fieldNames.IsEmpty() ? L"" : L",";
                fieldNames += fieldName;
            }
            filter->put_SubFields(BString(fieldNames));
            filter->put_WhereClause(BString(where));
            RETURN_IF_FAILED(table->Search(filter.get(), VARIANT_FALSE, &rows));
            *result = makeObject<QueryCursor>(rows, std::move(positions)).detach();
            return S_OK;
        });
    }
private:
    const ComPtr<ITableWorkspace> workspace;
    String tableNames, subFields, where;
};

}

ComPtr<IQueryDefinition> makeQueryDefinition(ITableWorkspace* workspace) { return makeObject<QueryDefinition>(workspace); }

}

}
