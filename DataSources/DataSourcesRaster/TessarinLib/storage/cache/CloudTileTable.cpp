/*
 * Answers queries from a local copy of a bundle and otherwise from the bundle itself, adding what
 * it fetched to the copy. CacheOpen needs an open bundle; without a copy, queries go straight to
 * the bundle.
 */
#include "storage/cache/CloudTileTable.h"

inline namespace tessarin {

namespace CacheUtil {

struct CloudTileTable::LocalCopy : TileTable {
    using TileTable::open, TileTable::TileTable;
};

HRESULT CloudTileTable::Close() {
    localCopy.reset();
    return TileTable::Close();
}

HRESULT CloudTileTable::CacheOpen(const FileSystemPath& folder) {
    if (!IsOpen()) return E_PENDING;
    return guarded([&] {
        localCopy.reset();
        FileSystemPath path(folder);
        path.AppendFile(GetBlockFileName(rowOrigin, colOrigin));
        auto copy = std::make_unique<LocalCopy>(rowOrigin, colOrigin, tilesPerSide);
        int32_t error = 0;
        if (!path.IsFile() || FAILED(copy->open(path.Text(), false, error))) {
            // The error stays 0 if there was no file. A file that is kept makes Create fail.
            if (error == -1) DeleteFileW(path.Text());  // only damaged files: others are in use, or belong to somebody else
            RETURN_IF_FAILED(copy->Create(path.Text(), L""));
        }
        localCopy = std::move(copy);
        return S_OK;
    });
}

HRESULT CloudTileTable::QueryTile(int32_t row, int32_t column, IMemoryBlobStream* tile) {
    if (localCopy && SUCCEEDED(localCopy->QueryTile(row, column, tile))) return S_OK;
    RETURN_IF_FAILED(TileTable::QueryTile(row, column, tile));
    // The result is ignored because the caller already has the tile.
    if (localCopy) localCopy->InsertTile(row, column, tile);
    return S_OK;
}

HRESULT CloudTileTable::Flush() {
    if (localCopy) localCopy->Flush();
    return TileTable::Flush();
}

}

}
