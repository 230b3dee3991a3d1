/*
 * Looks after what belongs to a raster beyond its single tables: its lock, its document and a
 * number that shows changes of its tiles. A raster goes by the part of its table name that follows
 * the prefix. moveRaster is called by deleteTable and renameTable within their change; it locks
 * the raster through lockRaster and takes the document along. The table of documents is created by
 * the first writeDocument, so the other methods must cope without it.
 */
#include <sqlite3.h>
#include "halvex/text.h"
#include "objects/table/GeodatabaseTables.h"
#include "objects/table/SqlText.h"
#include "yorb/workers.h"

inline namespace tessarin {

namespace tables {
namespace {

// Nine characters long, which is the length that isRaster compares and that substr(9) cuts off.
constexpr const char* rasterStart = "fras_ras_";
constexpr const char* documents = "norv_documents";  // created with the first one

bool isRaster(const std::string& table) { return sqlite3_strnicmp(table.c_str(), rasterStart, 9) == 0; }

}

HRESULT GeodatabaseTables::lockRaster(const String& name, bool exclusive, std::shared_ptr<TableLock>& lock, int ownUses) {
    // Threads that take part in the change that deletes a raster see the next one of that name; all others still see the old one.
    const uintptr_t writer = currentWriter();
    const bool takesPart = writer ? writer == ScopedPrincipal::Current() : hasOpenChange();
    // An exclusive request passes ownUses as the limit, a shared one that takes part in the change
    // passes INT_MAX, and any other shared one 0.
    const int maxOther = exclusive ? ownUses : takesPart ? INT_MAX : 0;
    auto newLock = std::make_shared<TableLock>(lockFile(rasterStart + name.ToUtf8()), exclusive, true, maxOther);
    if (!*newLock) return reportFailure(TABLE_E_LOCKED, L"The raster \"" + name + L"\" is in use.");
    if (!exclusive && takesPart) recordTableUse(rasterStart + name.ToUtf8(), newLock);
    lock = std::move(newLock);
    return S_OK;
}

// A null newTable means that the table is being deleted. The caller must have begun a change,
// since the lock is handed to holdUntilEnd.
HRESULT GeodatabaseTables::moveRaster(const std::string& table, const std::string* newTable) {
    if (!isRasterTable(table)) return S_OK;
    // Without the prefix the renamed table would no longer be a raster, and its document could not
    // be found.
    if (newTable && isRaster(table) && !isRaster(*newTable)) return E_INVALIDARG;
    std::shared_ptr<TableLock> lock;
    // The four kinds of raster tables have prefixes of the same length, so "fras_blk_dem" and
    // "fras_ras_dem" lock the same raster "dem".
    RETURN_IF_FAILED(lockRaster(String816(table.substr(9)), true, lock));
    holdUntilEnd(std::move(lock));
    if (!isRaster(table) || !hasTable(String816(documents))) return S_OK;
    Statement change;
    // The raster name is the primary key, so a document left under the new name has to give way.
    RETURN_IF_FAILED(prepare(newTable ? "UPDATE OR REPLACE norv_documents SET raster_name = ?2 WHERE raster_name = ?1"
                                      : "DELETE FROM norv_documents WHERE raster_name = ?1",
                             change));
    bindText(change, 1, table.substr(9));
    if (newTable) bindText(change, 2, newTable->substr(9));
    return run(change);
}

// A tile that is stored again gets the next id, and ids are never reused; a deleted tile reduces the number of rows.
HRESULT GeodatabaseTables::countTileChanges(const String& name, int64_t& count) {
    // Three tiles with the ids 1 to 3 give 2 * 3 - 3 = 3. Storing one again makes the highest id 4
    // and gives 8 - 3 = 5; deleting one then gives 8 - 2 = 6. norv_ids remembers the 4 even if
    // that tile was the deleted one.
    SchemaPtr tiles;
    RETURN_IF_FAILED(openTable(L"fras_blk_" + name, tiles));
    const ReadAccess reader(*this);
    return reader->queryNumber("SELECT 2 * max(ifnull(max(_rowid_), 0), ifnull((SELECT last_id FROM norv_ids WHERE table_name = "
                                  + quotedText(tiles->name.ToUtf8()) + "), 0)) - (SELECT count(*) FROM " + tiles->source + ") FROM "
                                  + tiles->source,
                               count);
}

HRESULT GeodatabaseTables::readDocument(const String& name, String& document) {
    document = String();
    const ReadAccess reader(*this);
    int64_t count = 0;
    // A missing table has no columns here, while a query on it would fail. No table means no
    // document, which is a success with empty text.
    RETURN_IF_FAILED(reader->queryNumber("SELECT count(*) FROM pragma_table_info('norv_documents')", count));
    if (count == 0) return S_OK;
    Statement find;
    RETURN_IF_FAILED(reader->prepare("SELECT document FROM norv_documents WHERE raster_name = ?1", find));
    bindText(find, 1, name.ToUtf8());
    const int code = sqlite3_step(find);
    // The text is fetched before its size, since fetching may convert the value and change the
    // number of bytes.
    if (code == SQLITE_ROW)
        document = String816(
            std::string(reinterpret_cast<const char*>(sqlite3_column_text(find, 0)), size_t(sqlite3_column_bytes(find, 0))));
    return code == SQLITE_ROW || code == SQLITE_DONE ? S_OK : reader->failure(code);
}

HRESULT GeodatabaseTables::writeDocument(const String& name, const String& document) {
    const WriteAccess access(*this);
    RETURN_IF_FAILED(access.result);
    if (!hasTable(String816(rasterStart) + name)) return DATASET_E_MISSING;
    Change change(*this);
    RETURN_IF_FAILED(change.begin());
    RETURN_IF_FAILED(
        run("CREATE TABLE IF NOT EXISTS norv_documents (raster_name TEXT NOT NULL PRIMARY KEY COLLATE NOCASE, document TEXT NOT NULL)"));
    Statement write;
    // An empty document is stored as no row at all, which readDocument returns as empty text
    // again.
    RETURN_IF_FAILED(prepare(document.IsEmpty() ? "DELETE FROM norv_documents WHERE raster_name = ?1"
                                                : "INSERT OR REPLACE INTO norv_documents VALUES (?1, ?2)",
                             write));
    bindText(write, 1, name.ToUtf8());
    if (!document.IsEmpty()) bindText(write, 2, document.ToUtf8());
    RETURN_IF_FAILED(run(write));
    return change.commit();
}

}

}
