/*
 * Opens workspaces through their factories, fills small tables in them and turns query results
 * into one line of text for comparison. The open functions share openWorkspace and differ in the
 * factory and path they pass. A test typically passes a workspace to makeTable and the resulting
 * table to rows. The wrapper check receives the result of each COM call except NextRow, whose
 * result ends the reading loop.
 */
#include "Modules/testing/tables.h"
#include <stdexcept>
#include "Modules/testing/objects.h"
#include "Modules/testing/rasters.h"

inline namespace tessarin {

namespace testing_support {

ComPtr<IWorkspace> openWorkspace(const GUID& factory, const std::filesystem::path& path) {
    ComPtr<IWorkspace> workspace;
    check(create<IWorkspaceFactory>(factory)->OpenFromFile(BString(String(path.c_str())), 0, &workspace));
    return workspace;
}

ComPtr<IWorkspace> openFolder(const std::filesystem::path& path) { return openWorkspace(CLSID_RasterWorkspaceFactory, path); }
ComPtr<IWorkspace> openTableFolder(const std::filesystem::path& path) { return openWorkspace(CLSID_ShapefileWorkspaceFactory, path); }
ComPtr<IWorkspace> memoryWorkspace() { return openWorkspace(CLSID_InMemoryWorkspaceFactory, "GPInMemoryWorkspace"); }

// Create yields a name object, not a workspace, so the name is opened in a second step and the
// result queried for IWorkspace.
ComPtr<IWorkspace> makeGeodatabase(const std::filesystem::path& folder, const char* name) {
    ComPtr<IWorkspaceName> workspaceName;
    check(create<IWorkspaceFactory>(CLSID_FileJOVWorkspaceFactory)
              ->Create(BString(String(folder.c_str())), BString(String(name)), nullptr, 0, &workspaceName));
    ComPtr<IUnknown> workspace;
    check(need<IName>(workspaceName)->Open(&workspace));
    return need<IWorkspace>(workspace);
}

ComPtr<ITable> makeTable(IWorkspace* workspace, const wchar_t* name, const std::vector<std::pair<const wchar_t*, norvFieldType>>& fields,
                         const std::vector<std::vector<Variant>>& rows, int32_t wkid) {
    const auto list = create<IFieldsEdit>(CLSID_Fields);
    // One geometry definition serves every geometry field of the table. With wkid 0 it gets no
    // spatial reference.
    const auto shapes = create<IGeometryDef>(CLSID_GeometryDef);
    if (wkid) check(shapes->putref_SpatialReference(spatialReference(wkid).get()));
    for (const auto& [fieldName, type] : fields) {
        const auto field = create<IFieldEdit>(CLSID_Field);
        check(field->put_Name(BString(fieldName)));
        check(field->put_Type(type));
        if (type == norvFieldText) check(field->put_Length(50));
        if (type == norvFieldGeometry) check(field->putref_GeometryDef(shapes.get()));
        check(list->AddField(field.get()));
    }
    ComPtr<ITable> table;
    check(need<ITableWorkspace>(workspace)->CreateTable(BString(name), list.get(), nullptr, nullptr, L""_bstr, &table));
    // Without rows no insert cursor is opened.
    if (rows.empty()) return table;
    ComPtr<ICursor> cursor;
    ComPtr<IRowBuffer> buffer;
    check(table->Insert(VARIANT_TRUE, &cursor));
    check(table->CreateRowBuffer(&buffer));
    for (const std::vector<Variant>& row : rows) {
        for (size_t i = 0; i < row.size(); ++i) {
            // Values pair with `fields` by position, but the column is looked up by name, because
            // the table may order its columns differently. A row longer than `fields` makes at()
            // throw.
            int32_t index = -1;
            check(table->FindField(BString(fields.at(i).first), &index));
            check(buffer->put_Value(index, row[i]));
        }
        check(cursor->InsertRow(buffer.get(), nullptr));
    }
    return table;
}

std::string rows(ITable* table, const std::vector<const wchar_t*>& fields, const wchar_t* where) {
    ComPtr<IQueryFilter> filter;
    // The comma keeps both calls under the condition. Without a where clause the filter stays null
    // and the search is unrestricted.
    if (where) filter = create<IQueryFilter>(CLSID_QueryFilter), check(filter->put_WhereClause(BString(where)));
    ComPtr<ICursor> cursor;
    check(table->Search(filter.get(), VARIANT_TRUE, &cursor));
    std::string text;
    // The end of the cursor gives S_FALSE, which is a success code, so the loop must compare with
    // S_OK.
    for (ComPtr<IRow> row; cursor->NextRow(&row) == S_OK;) {
        if (!text.empty()) text += " / ";
        for (size_t i = 0; i < fields.size(); ++i) {
            int32_t index = -1;
            check(table->FindField(BString(fields[i]), &index));
            // This runs per row, so a query that finds nothing returns an empty string even for an
            // unknown field name.
            if (index < 0) throw std::invalid_argument("no such field");
            Variant value;
            check(row->get_Value(index, value.Out()));
            if (i) text += ' ';
            text += value.vt == VT_NULL ? "null" : value.Text().ToUtf8();
        }
    }
    return text;
}

}

}
