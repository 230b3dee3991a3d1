/*
 * Reads raster tiles in key order: selectTiles prepares the SQL text once for a table, and Read
 * runs it for a key range, handing each row to the visitor without copying its content.
 */
#include <sqlite3.h>
#include "objects/table/TableObject.h"

inline namespace tessarin {

namespace tables {

std::string Table::selectTiles(const TableSchema& schema) {
    constexpr size_t parts = 5;  // band, level, row, column and content follow the object id
    // Needs the object id at 0, a blob at 5 and the block key at 6. The key is tested first: if it
    // is at 6, fields[5] exists.
    if (schema.blockKey != parts + 1 || schema.objectId != 0 || schema.fields[parts].type != norvFieldBlob) return {};
    std::string sql = "SELECT ";
    for (size_t i = 1; i <= parts; ++i) sql += (i > 1 ? ", " : "") + schema.columns[i];
    const std::string& key = schema.columns[parts + 1];
    return sql + " FROM " + schema.source + " WHERE " + key + " BETWEEN ?1 AND ?2 ORDER BY " + key;
}

HRESULT Table::Read(const wchar_t* firstKey, const wchar_t* lastKey, const TileVisitor& visitor) {
    if (!firstKey || !lastKey || !visitor) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        const std::string first = String(firstKey).ToUtf8(), last = String(lastKey).ToUtf8();
        const ReadAccess reader(*database, true);
        Statement statement;
        RETURN_IF_FAILED(reader->prepare(tileQuery, statement));
        // SQLITE_STATIC means that SQLite does not copy the text, so both strings must outlive the
        // statement's use.
        sqlite3_bind_text(statement, 1, first.data(), int(first.size()), SQLITE_STATIC);
        sqlite3_bind_text(statement, 2, last.data(), int(last.size()), SQLITE_STATIC);
        int code;
        while ((code = sqlite3_step(statement)) == SQLITE_ROW) {
            TileRow tile{sqlite3_column_int(statement, 0),
                         sqlite3_column_int(statement, 1),
                         sqlite3_column_int(statement, 2),
                         sqlite3_column_int(statement, 3),
                         nullptr,
                         0};
            // The pointer is valid only until the next step; an empty blob gives null and length
            // 0.
            tile.data = static_cast<const uint8_t*>(sqlite3_column_blob(statement, 4));
            tile.length = sqlite3_column_bytes(statement, 4);
            // Any success code but S_OK stops early and is reported as S_OK.
            if (const HRESULT result = visitor(tile); result != S_OK) return FAILED(result) ? result : S_OK;
        }
        return code == SQLITE_DONE ? S_OK : reader->failure(code);
    });
}

}

}
