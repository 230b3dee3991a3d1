/*
 * Copies value attribute tables from one workspace to another and attaches them to raster
 * datasets. A copy first derives the fields that the destination supports, creates the table,
 * matches source fields to its columns by name, and then moves the rows through one reused buffer.
 * The position array from ValidateFields connects these steps, with -1 for fields to leave out. If
 * a step fails after the table was created, the new table is deleted.
 */
#include "pixelops/attributeTables.h"
#include "objects/workspace/RasterSaving.h"
#include "paths/FileAdapter.h"
#include "pixelops/TableWriting.h"
#include "util/Helpers.h"

inline namespace tessarin {

namespace {

// Text is the answer for a null field.
norvFieldType typeOf(IField* field) {
    norvFieldType type = norvFieldText;
    if (field) field->get_Type(&type);
    return type;
}

// The position of each source field in the new table, and its type and length there.
struct Target { int32_t index = -1; norvFieldType type = norvFieldText; int32_t length = 0; };

// Truncates a string to whole characters that fit into so many UTF-8 bytes.
Variant cutText(const Variant& value, int32_t bytes) {
    std::string text = String(value.Text()).ToUtf8();
    // A cut may not fall before a continuation byte (10xxxxxx), so the end moves back to the start
    // of that character. "aé" has three bytes; with a limit of 2, the byte at the cut belongs to
    // "é", and "a" remains. A negative limit counts as 0.
    size_t end = std::min(text.size(), size_t(std::max(bytes, 0)));
    while (end > 0 && end < text.size() && (text[end] & 0xC0) == 0x80) --end;
    return Variant(static_cast<const wchar_t*>(String816(text.substr(0, end))));
}

// Maps in two steps: from the source field to its position in validFields, then by name to the
// column, because the table may order or rename its fields differently. Fields that cannot be
// mapped keep the index -1, which copyRows skips.
std::vector<Target> findTargets(IFields* validFields, ITable* table, const std::vector<int32_t>& positions) {
    std::vector<Target> targets(positions.size());
    BString idName;
    table->get_OIDFieldName(&idName);
    const int32_t id = idName.IsEmpty() ? -1 : findField(table, idName);
    ComPtr<IFields> fields;
    table->get_Fields(&fields);
    for (size_t i = 0; i < positions.size(); ++i) {
        if (positions[i] < 0) continue;
        ComPtr<IField> field, tableField;
        BString name;
        if (validFields->get_Field(positions[i], &field) < 0 || field->get_Name(&name) < 0) continue;
        int32_t index = findField(table, name);
        // A table renames a field that has the same name as its object identifier.
        if (index == id && typeOf(field.get()) != norvFieldObjectId) index = findField(table, String(name) + L"_1");
        // The column of object identifiers is never a target, so copyRows does not write to it.
        if (index < 0 || index == id) continue;
        if (fields) fields->get_Field(index, &tableField);
        int32_t length = 0;
        if (tableField) tableField->get_Length(&length);
        targets[i] = {index, typeOf(tableField.get()), length};
    }
    return targets;
}

HRESULT copyRows(RasterStatusHelper& status, ICursor* rows, ITable* table, norvWorkspaceType workspaceType,
                 const std::vector<Target>& targets, bool clampCounts) {
    const CountWidthScope narrowCounts(table);
    // Stays -1 when the table stores wide counts. As negative indices are skipped below, no value
    // is then compared with the limit.
    const int32_t countField = narrowCounts ? findField(table, L"Count") : -1;
    ComPtr<ICursor> inserts;
    ComPtr<IRowBuffer> buffer;
    RETURN_IF_FAILED(table->Insert(VARIANT_FALSE, &inserts));
    RETURN_IF_FAILED(table->CreateRowBuffer(&buffer));

    int64_t rowCount = 0;
    for (ComPtr<IRow> row;; ++rowCount) {
        const HRESULT next = rows->NextRow(&row);
        if (next < 0) return next;
        // A success code other than S_OK marks the end of the rows.
        if (next != S_OK || !row) return S_OK;
        for (size_t i = 0; i < targets.size(); ++i) {
            const auto [index, type, length] = targets[i];
            if (index < 0) continue;
            Variant value;
            RETURN_IF_FAILED(row->get_Value(int32_t(i), value.Out()));
            // 2,147,483,647 still passes; 3,000,000,000 becomes 0 or ends the copy, depending on
            // clampCounts.
            if (index == countField && value.IsNumeric() && double(value) > largestCount) {
                if (!clampCounts) return TABLE_E_COUNT;
                value = Variant(int32_t(0));
            }
            // The missing value must be written explicitly: the buffer is reused, and would
            // otherwise repeat the value of the row before.
            if (value.vt == VT_EMPTY || value.vt == VT_NULL) value = missingValue(workspaceType, type);
            // A refused value does not end the copy. Text is cut to the length of the column and
            // put again; anything else is replaced by the missing value. Other errors are
            // returned.
            const HRESULT putStatus = buffer->put_Value(index, value);
            if (putStatus == TABLE_E_VALUE_REFUSED)
                buffer->put_Value(index, type == norvFieldText && value.vt == VT_BSTR ? cutText(value, length)
                                                                                      : missingValue(workspaceType, type));
            else if (putStatus < 0) return putStatus;
        }
        RETURN_IF_FAILED(inserts->InsertRow(buffer.get(), nullptr));
        // Reports at rows 0, 65536, 131072 and so on. The position is capped because it is passed
        // as a 32-bit integer.
        if (rowCount % rowsPerReport == 0 && status.FirePosition(int32_t(std::min<int64_t>(rowCount + 1, INT32_MAX))) != S_OK)
            return RASTER_E_CANCELLED;
    }
}

// For datasets that build no table themselves: the rows whose values occur in their cells, with new counts.
HRESULT storeMatchingRows(ITable* table, IRasterDataset2* target, IRasterDatasetEdit* edit) {
    // The values and counts come from the cells of the saved dataset. The source table is first
    // copied to memory, where the overload for unique values corrects it: rows without a cell are
    // removed, counts replaced and missing values added. Only this corrected copy is handed to the
    // dataset.
    ComPtr<IRaster> raster;
    ComPtr<IUniqueValuesBuilder> builder;
    ComPtr<IUniqueValues> values;
    rstPixelType type = rstPixelUnknown;
    RETURN_IF_FAILED(target->CreateFullRaster(&raster));
    if (const auto properties = query<IRasterProps>(raster)) properties->get_PixelType(&type);
    if (type < rstPixelU1 || type > rstPixelS32) return E_INVALIDARG;  // cells of other types may all differ
    RETURN_IF_FAILED(HxCreateInstance(CLSID_UniqueValuesBuilder, builder));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_UniqueValues, values));
    RETURN_IF_FAILED(builder->FromRaster(raster.get(), 0, values.get()));

    ComPtr<IWorkspaceFactory> factory;
    ComPtr<IWorkspace> memory;
    ComPtr<IDataset> matchingTable;
    const String name = GetUniqueName();
    RETURN_IF_FAILED(HxCreateInstance(CLSID_InMemoryWorkspaceFactory, factory));
    RETURN_IF_FAILED(factory->OpenFromFile(L"GPInMemoryWorkspace"_bstr, 0, &memory));
    // Counts too large for the table may be clamped here, since the next call replaces them.
    RETURN_IF_FAILED(CopyVAT(table, name, L"", memory.get(), &matchingTable, true));
    // The same name is essential: this call opens the table that was just created and updates it,
    // which keeps its further fields.
    HRESULT hr = CopyVAT(values.get(), name, L"", memory.get(), nullptr);
    if (hr >= 0) hr = edit->AlterAttributeTable(query<ITable>(matchingTable).get());
    // The dataset has been given the table by now, so the temporary one goes, whether or not that
    // succeeded.
    matchingTable->Delete();
    return hr;
}

}

// Returns null if the field object cannot be created; callers have to check.
ComPtr<IField> makeField(const wchar_t* name, norvFieldType type) {
    ComPtr<IFieldEdit> field;
    if (HxCreateInstance(CLSID_Field, field) < 0) return nullptr;
    field->put_Name(const_cast<BSTR>(name));
    field->put_Type(type);
    field->put_Precision(0);
    field->put_Scale(0);
    return field;
}

Variant missingValue(norvWorkspaceType workspace, norvFieldType type) {
    // Relies on the order of the enumeration: types up to norvFieldDouble get the number 0.
    if (workspace == norvWorkspaceFolder && type <= norvFieldDouble) return Variant(int32_t(0));
    if (workspace == norvWorkspaceFolder && type == norvFieldText) return Variant(L"");
    Variant null;
    null.vt = VT_NULL;
    return null;
}

void deleteTable(ComPtr<ITable>& table) {
    const auto dataset = query<IDataset>(table);
    // The caller's reference is released before the deletion and is null afterwards. The dataset
    // interface is fetched first, as it could not be obtained later.
    table.reset();
    if (dataset) dataset->Delete();
}

// The status of each call only selects the next step and is not returned, so that a raster counts
// as saved even without its table. A missing table or target is no error either.
HRESULT CopyVAT(ITable* table, IRaster* raster, IRasterDataset* target) {
    if (!table || !target) return S_OK;
    const auto edit = query<IRasterDatasetEdit>(target);
    const auto dataset = query<IRasterDatasetImpl>(target);
    const auto storeTable = [&] { if (edit) edit->AlterAttributeTable(table); };
    // Such a dataset offers neither building nor merging, so it can only be given the table as it
    // is.
    if (!dataset) { storeTable(); return S_OK; }

    BString format;
    target->get_Format(&format);
    HRESULT status = S_OK;
    // A GRID skips the rebuild; for it, only further fields are merged below.
    if (format != L"GRID") {
        if (showsWholeBands(raster)) { storeTable(); return S_OK; }
        status = dataset->BuildAttributeTable(VARIANT_TRUE);  // the saved pixels differ from those of the source, and so do their counts
    }
    ComPtr<IFields> fields;
    int32_t fieldCount = 0;
    if (table->get_Fields(&fields) >= 0 && fields) fields->get_FieldCount(&fieldCount);
    // The result of merging replaces that of building, so the test below looks at the last call
    // made.
    if (fieldCount > 3) status = dataset->MergeAttributeTable(table);  // more than id, value and count
    // E_NOTIMPL means that the dataset does not do this work itself; the matching rows are then
    // computed here.
    if (const auto target2 = query<IRasterDataset2>(target); status == E_NOTIMPL && target2 && edit)
        storeMatchingRows(table, target2.get(), edit.get());
    return S_OK;
}

HRESULT CopyVAT(ICursor* rows, IRasterDataset* target) {
    const auto dataset = query<IRasterDatasetImpl>(target);
    if (!dataset) return E_FAIL;
    BString completeName;
    RETURN_IF_FAILED(target->get_CompleteName(&completeName));

    // The file of the table "a.tif.vat" is "a.tif.vat.dbf"; for a dataset in a cloud store, a local copy of it is written.
    RasterUtil::FileAdapter file(String(completeName) + L".vat.dbf");
    // With a local copy, the table is written next to that file: removing the extension turns
    // "a.tif.vat.dbf" into "a.tif.vat", the same form as the name built from the complete name
    // when there is no local path.
    const String localPath = file.Sync(0);
    FileSystemPath path(localPath);
    path.SetExtension(L"");
    BString name(localPath.IsEmpty() ? String(completeName) + L".vat" : path.Text());
    ComPtr<IWorkspace> workspace;
    RETURN_IF_FAILED(dataset->CreateAttributeTableName(&name, &workspace));
    RasterStatusHelper status;
    // Counts are not clamped, so a count that the table cannot hold makes the copy fail and leaves
    // the stored file alone.
    const HRESULT hr = CopyVAT(status, rows, name, L"DEFAULTS", workspace.get(), nullptr, false);
    if (hr < 0) file.Discard();  // the file in the store is unchanged
    // The file is closed only after a successful copy. A failure to close it counts as a write
    // error, even though all rows were copied.
    if (hr < 0 || !file.Close()) return hr < 0 ? hr : STG_E_WRITEFAULT;
    const auto target3 = query<IRasterDataset3>(target);  // checks again which files are next to the dataset
    return target3 ? target3->RefreshRasterBlocks() : hr;
}

// Looks for values that need more than ten characters: -1000000000 takes eleven, -999999999 ten,
// and 2147483647 also ten. Any failure gives false, and the copy goes on with the field type that
// it has.
static bool hasWideValues(ITable* table) {
    ComPtr<IQueryFilter> filter;
    ComPtr<IFields> fields;
    ComPtr<IField> field;
    BString name;
    int64_t rowCount = 0;
    const int32_t column = findValueField(table);
    if (column < 0 || FAILED(table->get_Fields(&fields)) || FAILED(fields->get_Field(column, &field)) || FAILED(field->get_Name(&name))
        || FAILED(HxCreateInstance(CLSID_QueryFilter, filter)))
        return false;
    filter->put_WhereClause(BString(String(name) + L" <= -1000000000"));
    return SUCCEEDED(table->RowCount(filter.get(), &rowCount)) && rowCount > 0;
}

// `wideValues`: the values do not fit into the ten characters that a dBase file has for integers.
static HRESULT copyTable(RasterStatusHelper& status, ICursor* rows, const wchar_t* name, const wchar_t* keyword, IWorkspace* workspace,
                         IDataset** created, bool clampCounts, bool wideValues) {
    // Cleared first, so that the caller finds null after every failure.
    if (created) *created = nullptr;
    const auto tables = query<ITableWorkspace>(workspace);
    if (!tables || !rows) return E_INVALIDARG;
    ComPtr<IFields> sourceFields, validFields;
    int32_t fieldCount = 0;
    RETURN_IF_FAILED(rows->get_Fields(&sourceFields));
    RETURN_IF_FAILED(sourceFields->get_FieldCount(&fieldCount));
    std::vector<int32_t> positions(fieldCount, -1);
    RETURN_IF_FAILED(ValidateFields(query<ISQLSyntax>(workspace).get(), sourceFields.get(), &validFields, positions.data()));

    // The type has to change before the table is created from these fields.
    if (const int32_t valueField = findValueField(validFields.get()); wideValues && valueField >= 0) {
        ComPtr<IField> field;
        validFields->get_Field(valueField, &field);
        if (const auto edit = query<IFieldEdit>(field)) edit->put_Type(norvFieldDouble);
    }

    ComPtr<ITable> table;
    HRESULT hr = CreateVATTable(name, keyword, tables.get(), validFields.get(), &table);
    // Creation can fail after the table already exists, for instance when its path cannot be set.
    // Hence the table and the status are checked separately, and such a table is deleted below.
    if (!table) return hr < 0 ? hr : E_FAIL;
    if (hr >= 0) {
        norvWorkspaceType type = norvWorkspaceFolder;
        workspace->get_Type(&type);
        const std::vector<Target> targets = findTargets(validFields.get(), table.get(), positions);
        // The result includes the storing of buffered rows, so a table whose rows could not be
        // written is deleted as well.
        hr = loadRows(table.get(), [&] { return copyRows(status, rows, table.get(), type, targets, clampCounts); });
    }
    if (hr < 0) deleteTable(table);
    else if (created) query<IDataset>(table).copyTo(created);
    return hr;
}

HRESULT CopyVAT(RasterStatusHelper& status, ICursor* rows, const wchar_t* name, const wchar_t* keyword, IWorkspace* workspace,
                IDataset** created, bool clampCounts) {
    // A cursor cannot be searched for wide values without consuming its rows, so the value field
    // keeps its type.
    return copyTable(status, rows, name, keyword, workspace, created, clampCounts, false);
}

HRESULT CopyVAT(ITable* table, const wchar_t* name, const wchar_t* keyword, IWorkspace* workspace, IDataset** created, bool clampCounts) {
    if (!table) return E_INVALIDARG;
    RasterStatusHelper status;
    // Rows are counted only for a status that can be cancelled; the count serves only as the end
    // of the progress range.
    if (status.AllowCancel()) {
        int64_t count = 0;
        table->RowCount(nullptr, &count);
        status.FireStart(0, int32_t(std::min<int64_t>(count, INT32_MAX)));
    }
    ComPtr<ICursor> rows;
    RETURN_IF_FAILED(table->Search(nullptr, VARIANT_TRUE, &rows));
    return copyTable(status, rows.get(), name, keyword, workspace, created, clampCounts, hasWideValues(table));
}

HRESULT CreateVATTable(const wchar_t* name, const wchar_t* keyword, ITableWorkspace* workspace, IFields* fields, ITable** table) {
    RETURN_IF_FAILED(answer(nullptr, table));
    if (!workspace || !fields) return E_INVALIDARG;
    const auto baseWorkspace = query<IWorkspace>(workspace);
    norvWorkspaceType type = norvWorkspaceFolder;
    int32_t fieldCount = 0;
    if (baseWorkspace) baseWorkspace->get_Type(&type);
    fields->get_FieldCount(&fieldCount);
    // More than three fields means that there are others besides id, value and count. Rows that
    // are added later for new values have null in them, so they must allow it. The caller's field
    // objects are changed.
    if (type == norvWorkspaceRemoteDatabase && fieldCount > 3) {
        const int32_t value = findValueField(fields), count = findCountField(fields);
        for (int32_t i = 0; i < fieldCount; ++i) {
            ComPtr<IField> field;
            fields->get_Field(i, &field);
            if (const auto edit = query<IFieldEdit>(field); edit && i != value && i != count && typeOf(field.get()) != norvFieldObjectId)
                edit->put_IsNullable(VARIANT_TRUE);
        }
    }
    RETURN_IF_FAILED(workspace->CreateTable(const_cast<BSTR>(name), fields, nullptr, nullptr, const_cast<BSTR>(keyword), table));
    const auto file = query<ITableFile>(*table);
    if (!file || !baseWorkspace) return S_OK;
    // The path is derived from the table's name: folder "grids" and name "dem.vat" give "grids",
    // "dem" and "vat.ywk" as its parts.
    BString folderPath;
    baseWorkspace->get_PathName(&folderPath);
    FileSystemPath path(folderPath);
    path.AppendFile(name);
    path.SetExtension(L"");
    path.AppendFile(L"vat.ywk");
    // If this fails, the created table is still returned, and the caller has to delete it.
    return file->put_Path(BString(path.Text()));
}

HRESULT OpenVATWorkspace(const FileSystemPath& folder, const wchar_t* format, IWorkspace** workspace) {
    RETURN_IF_FAILED(answer(nullptr, workspace));
    // A null format is treated like any format other than GRID.
    const bool isGrid = format && wcscmp(format, L"GRID") == 0;
    ComPtr<IWorkspaceFactory> factory;
    RETURN_IF_FAILED(
        HxCreateInstance(isGrid ? L"norvDataSourcesFile.DravelWorkspaceFactory.1" : L"norvDataSourcesFile.ShapefileWorkspaceFactory.1",
                         IWorkspaceFactory::iid, reinterpret_cast<void**>(&factory)));
    return factory->OpenFromFile(const_cast<BSTR>(static_cast<const wchar_t*>(folder)), 0, workspace);
}

// Works on clones, renames and adapts them, and lets the field checker have the last word for the
// workspace. With table rules, the fields OBJECTID, VALUE and COUNT give the positions -1, 0 and
// 1.
HRESULT ValidateFields(ISQLSyntax* syntax, IFields* source, IFields** valid, int32_t* positions) {
    RETURN_IF_FAILED(answer(nullptr, valid));
    if (!source || !positions) return E_INVALIDARG;
    ComPtr<IFieldsEdit> fields;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_Fields, fields));
    const bool hasRules = bool(query<ITableRules>(syntax));
    int32_t count = 0, validCount = 0;
    source->get_FieldCount(&count);
    for (int32_t i = 0; i < count; ++i) {
        positions[i] = -1;
        ComPtr<IField> original;
        ComPtr<IClone> copy;
        RETURN_IF_FAILED(source->get_Field(i, &original));
        const norvFieldType type = typeOf(original.get());
        if (hasRules && type == norvFieldObjectId) continue;
        // Without a clone, the changes below would alter the fields of the source table.
        if (const auto clone = query<IClone>(original)) RETURN_IF_FAILED(clone->Clone(&copy));
        const auto field = query<IFieldEdit>(copy);
        if (!field) return E_NOINTERFACE;

        BString text;
        field->get_Name(&text);
        String name(text);
        if (TruncateFieldName(syntax, name) == S_OK) field->put_Name(BString(name));
        if (hasRules) {
            const bool isFixed = name.CompareNoCase(L"VALUE") == 0 || name.CompareNoCase(L"COUNT") == 0;
            // These are the same types that createValueTable chooses for workspaces with such
            // rules.
            if (isFixed) field->put_Type(norvFieldInteger);
            // Precision and scale come from another workspace and are reset rather than carried
            // over.
            if (isFixed || type == norvFieldSingle || type == norvFieldDouble) {
                field->put_Precision(0);
                field->put_Scale(0);
            }
        }
        RETURN_IF_FAILED(fields->AddField(field.get()));
        // Counts only the fields that were added, so that omitted ones leave no gaps.
        positions[i] = validCount++;
    }
    ComPtr<IFieldChecker> checker;
    ComPtr<IUnknown> errors;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_FieldChecker, checker));
    checker->putref_Workspace(query<IWorkspace>(syntax).get());
    return checker->Validate(fields.get(), &errors, valid);
}

HRESULT TruncateFieldName(ISQLSyntax* syntax, String& name) {
    bool changed = false;
    if (syntax) {
        BString database, owner, table, column;
        // The parser splits a qualified name according to the workspace's own syntax. Without a
        // table part, the name is left to the search for separators below.
        if (syntax->ParseColumnName(BString(name), &database, &owner, &table, &column) >= 0 && !table.IsEmpty()) {
            name = String(column);
            changed = true;
        }
    }
    // Keeps what follows the last point: "vat.Count" becomes "Count". A colon is considered only
    // if there is no point.
    int32_t separator = name.ReverseFind(L'.');
    if (separator < 0) separator = name.ReverseFind(L':');
    if (separator >= 0) {
        name = name.Mid(separator + 1);
        changed = true;
    }
    // Checked last, so that a ROWID with a table name in front is replaced too.
    if (name.CompareNoCase(L"ROWID") == 0) {
        name = L"OID";
        changed = true;
    }
    return changed ? S_OK : S_FALSE;
}

}
