#include "objects/table/rasterTables.h"
#include "objects/table/FieldInfo.h"
#include "objects/table/ValueObject.h"
#include "objects/workspace/Workspaces.h"

inline namespace tessarin {

namespace {

using tables::FieldInfo, tables::FieldInfos;

struct Column { const wchar_t* name; norvFieldType type; int32_t length = 0; };

// Rows are read and written by position: the order is the format.
const std::vector<Column> bandColumns{
    {L"sequence", norvFieldInteger}, {L"raster_id", norvFieldInteger}, {L"name", norvFieldText, 255}, {L"flags", norvFieldInteger}, {L"columns", norvFieldInteger}, {L"rows", norvFieldInteger},
    {L"types", norvFieldInteger}, {L"tile_columns", norvFieldInteger}, {L"tile_rows", norvFieldInteger}, {L"origin_x", norvFieldDouble}, {L"origin_y", norvFieldDouble},
    {L"xmin", norvFieldDouble}, {L"ymin", norvFieldDouble}, {L"xmax", norvFieldDouble}, {L"ymax", norvFieldDouble}, {L"created", norvFieldInteger}, {L"modified", norvFieldInteger}, {L"srid", norvFieldInteger}};
const std::vector<Column> partColumns{{L"rasterband_id", norvFieldInteger}, {L"type", norvFieldInteger}, {L"content", norvFieldBlob}};
const std::vector<Column> tileColumns{{L"rasterband_id", norvFieldInteger}, {L"level", norvFieldInteger}, {L"tile_row", norvFieldInteger}, {L"tile_column", norvFieldInteger},
                                      {L"content", norvFieldBlob}, {L"block_key", norvFieldText, 20}};

FieldInfos fieldsOf(const std::vector<Column>& columns) {
    FieldInfos fields(1);
    fields[0].name = L"OBJECTID";
    fields[0].type = norvFieldObjectId;
    for (const Column& column : columns) {
        FieldInfo field;
        field.name = column.name;
        field.type = column.type;
        field.length = column.length;
        fields.push_back(std::move(field));
    }
    return fields;
}

}

HRESULT CreateRasterTables(IWorkspace* workspace, const wchar_t* columnName) {
    auto* place = dynamic_cast<workspaces::TransactionalWorkspace*>(workspace);
    if (!place || !columnName || !*columnName) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        tables::Database& database = *place->database;
        const std::lock_guard guard(database.mutex);
        tables::Change change(database);
        RETURN_IF_FAILED(change.begin());
        const std::pair<const wchar_t*, FieldInfos> made[] = {{L"fras_ras_", fieldsOf({})}, {L"fras_bnd_", fieldsOf(bandColumns)}, {L"fras_aux_", fieldsOf(partColumns)}, {L"fras_blk_", fieldsOf(tileColumns)}};
        for (const auto& [start, fields] : made) {
            tables::SchemaPtr schema;
            RETURN_IF_FAILED(database.createTable(start + String(columnName), fields, schema));
        }
        return change.commit();
    });
}

}
