#include "Modules/geodatabase/DecodedTileCache.h"
#include <set>

inline namespace tessarin {

namespace {

constexpr int64_t most = 32 << 20, maxTotal = 256 << 20;

int64_t sizeOf(const DecodedTileCache::Tile& tile) { return int64_t(tile.bytes.size()) + 100; }

}

struct DecodedTileCache::All {
    std::mutex mutex;  // locked before that of a raster
    std::set<DecodedTileCache*> rasters;
    std::atomic<int64_t> bytes = 0;
};

DecodedTileCache::All& DecodedTileCache::all() {
    static auto* const rasters = new All;
    return *rasters;
}

DecodedTileCache::DecodedTileCache() {
    const std::lock_guard guard(all().mutex);
    all().rasters.insert(this);
}

DecodedTileCache::~DecodedTileCache() {
    const std::lock_guard guard(all().mutex);
    all().rasters.erase(this);
    all().bytes -= bytes;
}

std::shared_ptr<DecodedTileCache::Tile> DecodedTileCache::Find(const Key& key) {
    const std::lock_guard guard(mutex);
    lastUse = std::chrono::steady_clock::now();
    const auto found = tiles.find(key);
    if (found == tiles.end()) return nullptr;
    used.splice(used.begin(), used, found->second.use);
    return found->second.tile;
}

void DecodedTileCache::Keep(const Key& key, const std::shared_ptr<Tile>& tile) {
    {
        const std::lock_guard guard(mutex);
        if (tiles.contains(key)) return;
        std::list<Key> use{key};
        tiles[key] = {tile, use.begin()};
        used.splice(used.begin(), use);
        count(sizeOf(*tile));
        while (bytes > most && used.size() > 1) dropOldest();
    }
    if (all().bytes > maxTotal) evictTiles();
}

void DecodedTileCache::count(int64_t more) {
    bytes += more;
    all().bytes += more;
}

void DecodedTileCache::dropOldest() {
    const auto oldest = tiles.find(used.back());
    count(-sizeOf(*oldest->second.tile));
    tiles.erase(oldest);
    used.pop_back();
}

void DecodedTileCache::evictTiles() {
    const std::lock_guard guard(all().mutex);
    while (all().bytes > maxTotal) {
        DecodedTileCache* oldest = nullptr;
        for (DecodedTileCache* raster : all().rasters)
            if (raster != this && raster->bytes > 0 && (!oldest || raster->lastUse.load() < oldest->lastUse.load())) oldest = raster;
        if (!oldest) return;
        const std::lock_guard own(oldest->mutex);
        while (!oldest->used.empty()) oldest->dropOldest();
    }
}

}
