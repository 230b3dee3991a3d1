// Bundles of raster tile caches: one file holds the tiles of a square block of one level.
#pragma once
#include <memory>
#include "frame/api.h"
#include "os/fileLocks.h"
#include "platform.h"

inline namespace tessarin {

namespace CacheUtil {

TESSARIN_API void GenerateLevelDirName(int32_t level, String& name);  // "L07"
TESSARIN_API String GetBlockFileName(int32_t row, int32_t column);  // of the block's first tile: "R0080C0280.bundle"
TESSARIN_API String GetTileMetaTableName(int32_t row, int32_t column);  // "R0080C0280.meta"
TESSARIN_API String GetLockFile(const String& folder, int32_t row, int32_t column);  // the path for AcquireUpdateLock

// A handle to one bundle. Rows and columns are those of the level; a tile outside the block is treated as empty and cannot be stored.
// Readers that have the bundle open see the tiles that a writer stores. Not thread-safe.
class TESSARIN_API TileTable {
public:
    TileTable(int32_t rowOrigin, int32_t colOrigin, uint32_t tilesPerSide)
        : colOrigin(colOrigin), rowOrigin(rowOrigin), tilesPerSide(tilesPerSide) {}
    virtual ~TileTable();
    TileTable(const TileTable&) = delete;  // two owners of one lock and one file
    TileTable& operator=(const TileTable&) = delete;

    virtual HRESULT Create(const String& path, const String& unused);  // without tiles; E_FAIL if the file exists
    virtual HRESULT Close();
    virtual HRESULT InsertTile(int32_t row, int32_t column, IStream* tile);  // an IMemoryBlobStream; replaces an existing tile
    virtual HRESULT QueryTile(int32_t row, int32_t column, IMemoryBlobStream* tile);  // E_FAIL for an empty tile
    virtual HRESULT UpdateTile(int32_t row, int32_t column, IStream* tile);  // like InsertTile
    virtual HRESULT Delete(int32_t row, int32_t column);
    virtual void DeleteOnDisk();
    virtual HRESULT Flush();  // rewrites the bundle without dead space

    HRESULT Open(const String& path, bool readOnly);  // also a path in cloud storage, for reading
    bool IsOpen() const { return bool(recordFile); }
    bool IsOpenForWrite() const;
    HRESULT QueryTileSize(int32_t row, int32_t column, int32_t* size);  // in bytes; 0 for an empty tile
    bool TileExists(int32_t row, int32_t column);
    uint32_t GetValidTileCount(uint32_t& totalBytes);  // the total stops at 4294967295
    int32_t HasTiles();  // 1 or 0
    int32_t GetMetaOffset(int32_t row, int32_t column) const;  // the tile's record number, from 1
    String GetLastErrorMessage() const;  // empty after a failed Open, which closes the bundle

    // A lock for one writer per bundle, across processes. The lock ends with its process; lock files of terminated writers are deleted.
    bool LockExists(const String& path);
    HRESULT AcquireUpdateLock(const String& path);  // E_FAIL if the lock is held, or this object holds any lock
    HRESULT ReleaseUpdateLock();

protected:
    HRESULT open(const String& path, bool readOnly, int32_t& error);  // error: the reason, a code of VFileNGInline::lastError

private:
    int32_t recordOf(int32_t row, int32_t column) const;  // 0 outside the block
    int32_t lengthOf(int32_t row, int32_t column) const;

    FileLock lock;
    String lockPath;
    std::unique_ptr<VFileNGInline> recordFile;

protected:
    const int32_t colOrigin, rowOrigin;
    const uint32_t tilesPerSide;
};

}

}
