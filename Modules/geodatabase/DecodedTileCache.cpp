/*
 * Keeps decoded raster tiles in memory under two byte limits. Each cache pairs a map with a list
 * of keys ordered by use: Find moves a hit to the front, Keep inserts there and drops from the
 * back. A registry shared by all caches sums their bytes, and when that sum is too high, Keep has
 * evictTiles empty other caches.
 */
#include "Modules/geodatabase/DecodedTileCache.h"
#include <set>

inline namespace tessarin {

namespace {

constexpr int64_t maxPerRaster = 32 << 20, maxTotal = 256 << 20;

// The extra 100 bytes give a tile without pixels a cost too, so that many empty tiles still reach
// the limits.
int64_t sizeOf(const DecodedTileCache::Tile& tile) { return int64_t(tile.bytes.size()) + 100; }

}

struct DecodedTileCache::Registry {
    std::mutex mutex;  // locked before that of a raster
    std::set<DecodedTileCache*> rasters;
    std::atomic<int64_t> bytes = 0;
};

DecodedTileCache::Registry& DecodedTileCache::registry() {
    static auto* const rasters = new Registry;
    return *rasters;
}

DecodedTileCache::DecodedTileCache() {
    const std::lock_guard guard(registry().mutex);
    registry().rasters.insert(this);
}

DecodedTileCache::~DecodedTileCache() {
    const std::lock_guard guard(registry().mutex);
    registry().rasters.erase(this);
    registry().bytes -= bytes;
}

std::shared_ptr<DecodedTileCache::Tile> DecodedTileCache::Find(const Key& key) {
    const std::lock_guard guard(mutex);
    lastUse = std::chrono::steady_clock::now();
    const auto found = tiles.find(key);
    if (found == tiles.end()) return nullptr;
    recentKeys.splice(recentKeys.begin(), recentKeys, found->second.position);
    return found->second.tile;
}

void DecodedTileCache::Keep(const Key& key, const std::shared_ptr<Tile>& tile) {
    {
        const std::lock_guard guard(mutex);
        if (tiles.contains(key)) return;
        // Splicing moves the node itself, so the iterator stored in the entry stays valid and Find
        // can later use it.
        std::list<Key> node{key};
        tiles[key] = {tile, node.begin()};
        recentKeys.splice(recentKeys.begin(), node);
        count(sizeOf(*tile));
        while (bytes > maxPerRaster && recentKeys.size() > 1) dropOldest();
    }
    // Runs after this raster's mutex is released: evictTiles locks the registry first, and holding
    // the mutex here would reverse that order.
    if (registry().bytes > maxTotal) evictTiles();
}

void DecodedTileCache::count(int64_t addedBytes) {
    bytes += addedBytes;
    registry().bytes += addedBytes;
}

void DecodedTileCache::dropOldest() {
    const auto oldest = tiles.find(recentKeys.back());
    count(-sizeOf(*oldest->second.tile));
    tiles.erase(oldest);
    recentKeys.pop_back();
}

void DecodedTileCache::evictTiles() {
    const std::lock_guard guard(registry().mutex);
    while (registry().bytes > maxTotal) {
        DecodedTileCache* oldest = nullptr;
        for (DecodedTileCache* raster : registry().rasters)
            if (raster != this && raster->bytes > 0 && (!oldest || raster->lastUse.load() < oldest->lastUse.load())) oldest = raster;
        if (!oldest) return;
        const std::lock_guard oldestGuard(oldest->mutex);
        while (!oldest->recentKeys.empty()) oldest->dropOldest();
    }
}

}
