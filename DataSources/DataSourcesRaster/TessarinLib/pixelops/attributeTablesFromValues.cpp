// Value attribute tables from the values of a raster, or from its colormap.
#include <unordered_map>
#include <unordered_set>
#include "frame/ErrorChain.h"
#include "pixelops/ArrayElements.h"
#include "pixelops/TableWriting.h"
#include "pixelops/attributeTables.h"
#include "util/TableNames.h"

inline namespace tessarin {

namespace {

constexpr HRESULT TABLE_E_VALUE_RANGE = HRESULT(0x80048075), TABLE_E_SIZE = HRESULT(0x8004805C), TABLE_E_OBJECT_ID = HRESULT(0x80040959);

struct ValueCount { double value, count; };

// With narrow set, the count must not exceed largestCount, since the conversion of a larger double
// is undefined. writeValues checks this before it writes rows.
Variant countVariant(double count, bool narrow) { return narrow ? Variant(int32_t(count)) : Variant(count); }

// Runs before anything is written, so a count that is too large leaves an existing table
// unchanged. Counts that cannot be read are passed over.
bool anyCountTooLarge(IUniqueValues* values, int32_t valueCount) {
    for (int32_t i = 0; i < valueCount; ++i)
        if (double count = 0; values->GetValueCount(i, &count) >= 0 && count > largestCount) return true;
    return false;
}

// Updates the rows of an existing table and marks the values that have one.
HRESULT updateRows(ITable* table, IUniqueValues* values, int32_t valueField, int32_t countField, bool narrow, std::vector<bool>& hasRow) {
    RasterStatusHelper status;
    status.FireStart(table, nullptr);
    ComPtr<ICursor> rows;
    RETURN_IF_FAILED(table->Update(nullptr, VARIANT_FALSE, &rows));
    for (ComPtr<IRow> row;;) {
        const HRESULT next = rows->NextRow(&row);
        if (next < 0) return next;
        if (next != S_OK || !row) return S_OK;
        Variant value;
        int32_t index = -1;
        RETURN_IF_FAILED(row->get_Value(valueField, value.Out()));
        // A row is removed if its value is not a number or no longer occurs among the values.
        if (!value.IsNumeric() || values->GetIndex(value, &index) != S_OK) RETURN_IF_FAILED(rows->DeleteRow());
        else {
            double count = 0;
            RETURN_IF_FAILED(values->GetValueCount(index, &count));
            // Only the count is written, so fields that users added keep their contents.
            RETURN_IF_FAILED(row->put_Value(countField, countVariant(count, narrow)));
            RETURN_IF_FAILED(rows->UpdateRow(row.get()));
            // Requires one entry in hasRow for each value. Entries that stay false become new rows
            // in writeValues.
            hasRow[index] = true;
        }
        if (status.FireSteps(1) != S_OK) return RASTER_E_CANCELLED;
    }
}

HRESULT insertRows(ITable* table, norvWorkspaceType workspaceType, const std::vector<ValueCount>& pairs, int32_t valueField,
                   int32_t countField, bool narrow) {
    // Nothing to add is a success, and no cursor is opened.
    if (pairs.empty()) return S_OK;
    ComPtr<ICursor> inserts;
    ComPtr<IRowBuffer> buffer;
    ComPtr<IFields> fields;
    int32_t fieldCount = 0;
    RETURN_IF_FAILED(table->Insert(VARIANT_FALSE, &inserts));
    RETURN_IF_FAILED(table->CreateRowBuffer(&buffer));
    RETURN_IF_FAILED(table->get_Fields(&fields));
    fields->get_FieldCount(&fieldCount);
    for (int32_t i = 0; i < fieldCount; ++i) {  // set once: the buffer keeps them from row to row
        ComPtr<IField> field;
        norvFieldType type = norvFieldText;
        fields->get_Field(i, &field);
        if (field) field->get_Type(&type);
        // Null is used only in remote databases, where CreateVATTable allows it for further
        // fields; elsewhere the buffer gets 0 or "". Types that come after norvFieldText in the
        // enumeration are left alone.
        if (i != valueField && i != countField && type <= norvFieldText)
            buffer->put_Value(i, missingValue(workspaceType == norvWorkspaceRemoteDatabase ? workspaceType : norvWorkspaceFolder, type));
    }
    RasterStatusHelper status;
    status.FireStart(0, int32_t(pairs.size()));
    for (size_t i = 0; i < pairs.size(); ++i) {
        RETURN_IF_FAILED(buffer->put_Value(valueField, Variant(pairs[i].value)));
        RETURN_IF_FAILED(buffer->put_Value(countField, countVariant(pairs[i].count, narrow)));
        RETURN_IF_FAILED(inserts->InsertRow(buffer.get(), nullptr));
        // The first report gives position 1, the next 65537.
        if (i % rowsPerReport == 0 && status.FirePosition(int32_t(i + 1)) != S_OK) return RASTER_E_CANCELLED;
    }
    return S_OK;
}

// The order of the list becomes the order of the columns. A null entry comes from a failed
// makeField and is reported as lack of memory.
HRESULT createFields(std::initializer_list<ComPtr<IField>> list, ComPtr<IFieldsEdit>& fields) {
    RETURN_IF_FAILED(HxCreateInstance(CLSID_Fields, fields));
    for (const auto& field : list) {
        if (!field) return E_OUTOFMEMORY;
        RETURN_IF_FAILED(fields->AddField(field.get()));
    }
    return S_OK;
}

int64_t recordLength(ITable* table) {  // in a dBase file: one byte marks deleted records, and the object ID is the record's position
    ComPtr<IFields> fields;
    int32_t count = 0;
    int64_t bytes = 1;
    if (table->get_Fields(&fields) >= 0) fields->get_FieldCount(&count);
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IField> field;
        // A field that cannot be read keeps this type and therefore adds no bytes.
        norvFieldType type = norvFieldObjectId;
        int32_t width = 0;
        fields->get_Field(i, &field);
        if (field && field->get_Type(&type) >= 0 && type != norvFieldObjectId && field->get_Length(&width) >= 0) bytes += width;
    }
    return bytes;
}

// Creates a table for the values. dBase files are limited to 2 GB, which a table of very many values would exceed.
HRESULT createValueTable(IUniqueValues* values, int32_t valueCount, const wchar_t* name, const wchar_t* keyword, IWorkspace* workspace,
                         ITableWorkspace* tables, ComPtr<ITable>& table) {
    ComPtr<IFieldsEdit> fields;
    // Workspaces with table rules get two integer fields and no object identifier, which
    // ValidateFields also leaves out for them.
    if (query<ITableRules>(workspace))
        RETURN_IF_FAILED(createFields({makeField(L"Value", norvFieldInteger), makeField(L"Count", norvFieldInteger)}, fields));
    else {
        norvWorkspaceType type = norvWorkspaceFolder;
        int32_t smallest = 0;
        double low = 0, high = 0;
        workspace->get_Type(&type);
        // -1000000000 already needs eleven characters, so a file with such a value gets a double
        // field. Otherwise a range beyond 32-bit integers ends the creation with an error before a
        // table exists.
        norvFieldType valueType = norvFieldInteger;
        // Ten digits and a sign do not fit into an integer field of dBase files.
        if (type == norvWorkspaceFolder && valueCount > 0 && values->get_SmallestValue(&smallest) >= 0 && smallest <= -1000000000)
            valueType = norvFieldDouble;
        else if (values->GetRange(&low, &high) == S_OK && (low < -2147483648.0 || high > 2147483647.0))
            return RasterUtil::ChainError(TABLE_E_VALUE_RANGE, ITable::iid, L"");
        RETURN_IF_FAILED(
            createFields({makeField(L"OBJECTID", norvFieldObjectId), makeField(L"Value", valueType), makeField(L"Count", norvFieldDouble)},
                         fields));
    }
    const HRESULT hr = CreateVATTable(name, keyword, tables, fields.get(), &table);
    // The size can be estimated only now, because the widths of the columns are known once the
    // table exists. With records of 40 bytes, 60 million values would need 2,400,000,000 bytes, so
    // the empty table is deleted and TABLE_E_SIZE returned. recordLength returns 64 bits, which
    // keeps the product from overflowing.
    if (hr >= 0 && !(IsDBaseTable(table.get()) && valueCount * recordLength(table.get()) >= 2147483647)) return hr;
    deleteTable(table);
    return hr < 0 ? hr : TABLE_E_SIZE;
}

HRESULT writeValues(ITable* table, norvWorkspaceType workspaceType, IUniqueValues* values, int32_t valueCount, bool exists) {
    // Has to last until the end of the function: updating and inserting both rely on the disabled
    // check.
    const CountWidthScope narrow(table);
    if (narrow && anyCountTooLarge(values, valueCount)) return TABLE_E_COUNT;
    // An existing table may lack counts, for example one that createColorTable made.
    if (exists && findCountField(table) < 0)
        if (const auto field = makeField(L"Count", narrow ? norvFieldInteger : norvFieldDouble))
            RETURN_IF_FAILED(table->AddField(field.get()));
    // Looked up after AddField, as the count column may have just been added. Both lookups also
    // accept the names with "_".
    const int32_t valueField = findValueField(table), countField = findCountField(table);
    if (valueField < 0 || countField < 0) return E_FAIL;

    // For a new table all entries stay false, so every value is inserted.
    std::vector<bool> hasRow(valueCount);
    if (exists) RETURN_IF_FAILED(updateRows(table, values, valueField, countField, bool(narrow), hasRow));
    std::vector<ValueCount> pairs;
    for (int32_t i = 0; i < valueCount; ++i) {
        if (hasRow[i]) continue;
        Variant value;
        double count = 0;
        RETURN_IF_FAILED(values->get_Value(i, value.Out()));
        RETURN_IF_FAILED(values->GetValueCount(i, &count));
        pairs.push_back({double(value), count});
    }
    // New rows are added in ascending order of value. In an existing table they follow the order
    // in which they are inserted, not that of the old rows.
    std::sort(pairs.begin(), pairs.end(), [](const ValueCount& a, const ValueCount& b) { return a.value < b.value; });
    return loadRows(table, [&] { return insertRows(table, workspaceType, pairs, valueField, countField, bool(narrow)); });
}

// A colormap as two lists: entry i is the colour of values[i].
struct Colors {
    std::vector<int32_t> values, colors;
    // Fills both lists or fails; a colormap without colours is an error.
    HRESULT read(IRasterColormap* colormap) {
        Variant colorArray, valueArray;
        RETURN_IF_FAILED(colormap->get_Colors(colorArray.Out()));
        const std::span<const int32_t> allColors = elementsOf<int32_t>(colorArray);
        if (allColors.empty()) return E_FAIL;
        colors.assign(allColors.begin(), allColors.end());
        const bool hasValues = colormap->get_Values(valueArray.Out()) == S_OK && !valueArray.IsEmpty();
        const std::span<const int32_t> allValues = elementsOf<int32_t>(valueArray);
        values.assign(allValues.begin(), allValues.end());
        // Without a list of values, the colours belong to 0, 1, 2 and so on.
        for (size_t i = 0; !hasValues && i < colors.size(); ++i) values.push_back(int32_t(i));
        // The longer list is cut: 256 colours with 200 values give 200 entries, so that both lists
        // can share one index.
        const size_t count = std::min(colors.size(), values.size());
        colors.resize(count);
        values.resize(count);
        return S_OK;
    }
};

// The order matches the bytes of a colour, from the lowest one up, as component extracts them.
constexpr const wchar_t* componentNames[] = {L"Red", L"Green", L"Blue", L"Opacity"};

Variant component(int32_t color, int index) {
    Variant value;
    value.vt = VT_UI1;
    // For the colour 0x00FF8040, the indices 0 to 3 give 64, 128, 255 and 0. The unsigned
    // conversion keeps the sign bit from spreading into the shifted value.
    value.bVal = uint8_t(uint32_t(color) >> 8 * index);
    return value;
}

// An index of -1 stands for a column that the table does not have. `added` marks the columns that
// completeColors has just created, whose contents are no colours yet.
struct ColorFields { int32_t value = -1, components[4] = {-1, -1, -1, -1}; bool added[4] = {}; };

// Entries are indices into the colour lists, so the same function can fill a new table or add only
// the missing values to an existing one.
HRESULT insertColors(ITable* table, const Colors& colors, const std::vector<size_t>& entries, const ColorFields& fields) {
    if (entries.empty()) return S_OK;
    ComPtr<ICursor> inserts;
    ComPtr<IRowBuffer> buffer;
    RETURN_IF_FAILED(table->Insert(VARIANT_FALSE, &inserts));
    RETURN_IF_FAILED(table->CreateRowBuffer(&buffer));
    for (const size_t entry : entries) {
        RETURN_IF_FAILED(buffer->put_Value(fields.value, Variant(colors.values[entry])));
        // A column may be absent, as createColorTable accepts a table without opacity.
        for (int i = 0; i < 4; ++i)
            if (fields.components[i] >= 0) RETURN_IF_FAILED(buffer->put_Value(fields.components[i], component(colors.colors[entry], i)));
        RETURN_IF_FAILED(inserts->InsertRow(buffer.get(), nullptr));
    }
    return S_OK;
}

// Collects the values that already have a row; completeColors uses the set to separate updates
// from inserts.
HRESULT listValues(ITable* table, int32_t valueField, std::unordered_set<int32_t>& tableValues) {
    ComPtr<ICursor> rows;
    RETURN_IF_FAILED(table->Search(nullptr, VARIANT_FALSE, &rows));
    for (ComPtr<IRow> row;;) {
        const HRESULT next = rows->NextRow(&row);
        if (next < 0) return next;
        if (next != S_OK || !row) return S_OK;
        int64_t id = 0;
        // A table with object identifiers beyond 32 bits is rejected while it is only being read,
        // before any colour is written.
        if (row->get_OID(&id) >= 0 && id > INT32_MAX) {
            LogOIDConversionError(id);
            return TABLE_E_OBJECT_ID;
        }
        Variant value, number;
        RETURN_IF_FAILED(row->get_Value(valueField, value.Out()));
        // Value columns of type double are converted, so that they can be compared with the
        // integers of the colormap. Values that are not numbers or do not fit are left out of the
        // set.
        if (value.IsNumeric() && VariantChangeTypeEx(&number, &value, LOCALE_USER_DEFAULT, 0, VT_I4) >= 0) tableValues.insert(number.lVal);
    }
}

// Existing colours of a row are kept. A clause contains a few hundred values at most.
HRESULT updateColors(ITable* table, const Colors& colors, const std::vector<size_t>& entries, const ColorFields& fields) {
    // If a value occurs twice in the colormap, emplace keeps its first colour.
    std::unordered_map<int32_t, int32_t> colorOf;
    for (const size_t entry : entries) colorOf.emplace(colors.values[entry], colors.colors[entry]);
    ComPtr<IFields> tableFields;
    ComPtr<IField> field;
    BString valueName;
    RETURN_IF_FAILED(table->get_Fields(&tableFields));
    RETURN_IF_FAILED(tableFields->get_Field(fields.value, &field));
    // The real name of the column is needed for the clause, because it may be "Value_".
    RETURN_IF_FAILED(field->get_Name(&valueName));

    constexpr size_t valuesPerClause = 400;
    // 1000 entries lead to three queries, with 400, 400 and 200 values.
    for (size_t start = 0; start < entries.size(); start += valuesPerClause) {
        String clause = String(valueName) + L" IN ( ";
        for (size_t i = start; i < std::min(start + valuesPerClause, entries.size()); ++i) {
            if (i > start) clause += L", ";
            clause += String().Format(L"%d", colors.values[entries[i]]);
        }
        clause += L" )";
        ComPtr<IQueryFilter> filter;
        ComPtr<ICursor> rows;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_QueryFilter, filter));
        RETURN_IF_FAILED(filter->put_WhereClause(BString(clause)));
        RETURN_IF_FAILED(table->Update(filter.get(), VARIANT_FALSE, &rows));
        for (ComPtr<IRow> row;;) {
            const HRESULT next = rows->NextRow(&row);
            if (next < 0) return next;
            if (next != S_OK || !row) break;
            Variant value;
            RETURN_IF_FAILED(row->get_Value(fields.value, value.Out()));
            const auto color = value.IsNumeric() ? colorOf.find(int32_t(value)) : colorOf.end();
            // Rows without a matching colour are left as they are.
            if (color == colorOf.end()) continue;
            for (int i = 0; i < 4; ++i) {
                Variant oldValue;
                row->get_Value(fields.components[i], oldValue.Out());
                // A column that was just added may contain 0 instead of null in files. Without
                // `added`, this 0 would pass for an existing colour and be kept.
                if (fields.added[i] || oldValue.vt == VT_EMPTY || oldValue.vt == VT_NULL)
                    RETURN_IF_FAILED(row->put_Value(fields.components[i], component(color->second, i)));
            }
            RETURN_IF_FAILED(rows->UpdateRow(row.get()));
        }
    }
    return S_OK;
}

// Brings a table up to date in a fixed order: add missing columns, look up all positions, list the
// values present, then write. Existing rows are only supplemented, never deleted.
HRESULT completeColors(ITable* table, const Colors& colors) {
    // Disables the check of counts, because the new rows are written without a count.
    const CountWidthScope counts(table);
    ColorFields fields;
    for (int i = 0; i < 4; ++i) {
        if (findField(table, componentNames[i]) >= 0) continue;
        const auto field = makeField(componentNames[i], norvFieldInteger);
        if (!field) return E_OUTOFMEMORY;
        RETURN_IF_FAILED(table->AddField(field.get()));
        fields.added[i] = true;
    }
    // Positions are looked up only after all columns have been added; they must not be taken from
    // the loop above.
    fields.value = findValueField(table);
    for (int i = 0; i < 4; ++i) fields.components[i] = findField(table, componentNames[i]);
    // All four components are required here, because updateColors reads and writes each of them
    // without testing its index.
    if (std::min(fields.value, *std::min_element(fields.components, fields.components + 4)) < 0) return E_FAIL;

    std::unordered_set<int32_t> tableValues;
    RETURN_IF_FAILED(listValues(table, fields.value, tableValues));
    std::vector<size_t> updates, inserts;
    // The entries are divided before anything is inserted, so the new rows, which already have
    // their colours, are not updated again.
    for (size_t i = 0; i < colors.values.size(); ++i) (tableValues.count(colors.values[i]) ? updates : inserts).push_back(i);
    RETURN_IF_FAILED(insertColors(table, colors, inserts, fields));
    return updateColors(table, colors, updates, fields);
}

HRESULT createColorTable(const Colors& colors, const wchar_t* name, const wchar_t* keyword, ITableWorkspace* tables,
                         ComPtr<ITable>& table) {
    ComPtr<IFieldsEdit> tableFields;
    RETURN_IF_FAILED(
        createFields({makeField(L"Value", norvFieldInteger), makeField(L"Red", norvFieldInteger), makeField(L"Green", norvFieldInteger),
                      makeField(L"Blue", norvFieldInteger), makeField(L"Opacity", norvFieldInteger)},
                     tableFields));
    // A failure from here on can leave a created table behind. The calling CopyVAT deletes it.
    RETURN_IF_FAILED(CreateVATTable(name, keyword, tables, tableFields.get(), &table));
    const CountWidthScope counts(table.get());
    ColorFields fields;
    fields.value = findValueField(table.get());
    for (int i = 0; i < 4; ++i) fields.components[i] = findField(table.get(), componentNames[i]);
    // Opacity may be missing; insertColors then leaves it out.
    if (std::min({fields.value, fields.components[0], fields.components[1], fields.components[2]}) < 0) return E_FAIL;
    // A new table has no rows yet, so the list names every entry, in the order of the colormap.
    std::vector<size_t> entries(colors.values.size());
    for (size_t i = 0; i < entries.size(); ++i) entries[i] = i;
    return loadRows(table.get(), [&] { return insertColors(table.get(), colors, entries, fields); });
}
}

HRESULT CopyVAT(IUniqueValues* values, const wchar_t* name, const wchar_t* keyword, IWorkspace* workspace, IDataset** result) {
    if (result) *result = nullptr;
    const auto tables = query<ITableWorkspace>(workspace);
    if (!tables) return E_INVALIDARG;
    if (!values) return E_POINTER;
    int32_t valueCount = 0;
    norvWorkspaceType type = norvWorkspaceFolder;
    RETURN_IF_FAILED(values->get_Count(&valueCount));
    workspace->get_Type(&type);

    ComPtr<ITable> table;
    // A table that cannot be opened is treated as absent, and a new one is created under this
    // name.
    const bool exists = tables->OpenTable(const_cast<BSTR>(name), &table) >= 0 && table;
    if (!exists) RETURN_IF_FAILED(createValueTable(values, valueCount, name, keyword, workspace, tables.get(), table));
    if (const HRESULT hr = writeValues(table.get(), type, values, valueCount, exists); hr < 0) {
        // Only a table created by this call is deleted. An existing one stays, with the rows that
        // were changed before the failure.
        if (!exists) deleteTable(table);
        return hr;
    }
    return result ? query<IDataset>(table).copyTo(result) : S_OK;
}

HRESULT CopyVAT(IRasterColormap* colormap, const wchar_t* name, const wchar_t* keyword, IWorkspace* workspace, IDataset** result) {
    if (result) *result = nullptr;
    const auto tables = query<ITableWorkspace>(workspace);
    if (!colormap || !tables) return E_INVALIDARG;
    Colors colors;
    RETURN_IF_FAILED(colors.read(colormap));
    ComPtr<ITable> table;
    // A failure in completeColors returns at once, so the table that was there before is not
    // deleted.
    if (tables->OpenTable(const_cast<BSTR>(name), &table) >= 0 && table) RETURN_IF_FAILED(completeColors(table.get(), colors));
    else if (const HRESULT hr = createColorTable(colors, name, keyword, tables.get(), table); hr < 0) {
        deleteTable(table);
        return hr;
    }
    return result ? query<IDataset>(table).copyTo(result) : S_OK;
}

// Goes through the colormap in its own order and keeps the entries that occur. With colours for 1,
// 2 and 3, a count of 5 for 1, a count of 0 for 2 and no entry for 3, only the colour of 1
// remains. The given colormap is not changed.
HRESULT ReduceColormapToMatchingValues(IRasterColormap* colormap, IUniqueValues* values, IRasterColormap** result) {
    if (!colormap || !values || !result) return E_INVALIDARG;
    *result = nullptr;
    Colors from, to;
    RETURN_IF_FAILED(from.read(colormap));
    for (size_t i = 0; i < from.values.size(); ++i) {
        int32_t index = -1;
        double count = 0;
        // The negated comparison also drops a count that is NaN.
        if (values->GetIndex(Variant(from.values[i]), &index) != S_OK || values->GetValueCount(index, &count) < 0 || !(count > 0)) continue;
        to.values.push_back(from.values[i]);
        to.colors.push_back(from.colors[i]);
    }
    ComPtr<IRasterColormap> newColormap;
    Variant colorArray, valueArray;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_RasterColormap, newColormap));
    RETURN_IF_FAILED(makeArray(to.colors, &colorArray));
    RETURN_IF_FAILED(makeArray(to.values, &valueArray));
    RETURN_IF_FAILED(newColormap->put_Colors(colorArray));
    // The values must be stored too: after the removal, the position of a colour no longer tells
    // its value.
    RETURN_IF_FAILED(newColormap->put_Values(valueArray));
    return newColormap.copyTo(result);
}

}
