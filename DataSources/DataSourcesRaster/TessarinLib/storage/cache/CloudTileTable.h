#pragma once
#include "storage/cache/TileTable.h"

inline namespace tessarin {

namespace CacheUtil {

// Reads a bundle in cloud storage and keeps each tile in a local copy, so that it is fetched once. Never changes the bundle in the cloud.
class TESSARIN_API CloudTileTable : public TileTable {
public:
    using TileTable::TileTable;
    ~CloudTileTable() override { CloudTileTable::Close(); }

    HRESULT Create(const String&, const String&) override { return E_NOTIMPL; }
    HRESULT Close() override;
    HRESULT InsertTile(int32_t, int32_t, IStream*) override { return E_NOTIMPL; }
    HRESULT QueryTile(int32_t row, int32_t column, IMemoryBlobStream* tile) override;
    HRESULT UpdateTile(int32_t, int32_t, IStream*) override { return E_NOTIMPL; }
    HRESULT Delete(int32_t, int32_t) override { return E_NOTIMPL; }
    void DeleteOnDisk() override {}
    HRESULT Flush() override;  // compacts the local copy; returns E_FAIL nevertheless, since the bundle in the cloud is read-only

    // Opens or creates the local copy in the folder; a damaged copy is recreated. E_PENDING if the bundle is not open.
    HRESULT CacheOpen(const FileSystemPath& folder);

private:
    struct LocalCopy;
    std::unique_ptr<TileTable> localCopy;
};

}

}
