#pragma once
#include <atomic>
#include <chrono>
#include <cstdint>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

inline namespace tessarin {

// Cache for the decoded tiles of an open raster: at most 32 MB, and 256 MB for all rasters together. Above that total, the least recently
// used raster discards all its tiles.
class DecodedTileCache {
public:
    struct Key {
        int32_t band, level, row, column;
        auto operator<=>(const Key&) const = default;
    };
    struct Tile {
        std::vector<uint8_t> bytes;  // pixels, then the mask if there is one; empty: all pixels are invalid
    };

    DecodedTileCache();
    ~DecodedTileCache();
    DecodedTileCache(const DecodedTileCache&) = delete;
    std::shared_ptr<Tile> Find(const Key& key);  // null: not cached
    void Keep(const Key& key, const std::shared_ptr<Tile>& tile);

private:
    struct Entry {
        std::shared_ptr<Tile> tile;
        std::list<Key>::iterator position;
    };
    struct Registry;
    static Registry& registry();
    void count(int64_t addedBytes);
    void dropOldest();
    void evictTiles();

    std::mutex mutex;
    std::map<Key, Entry> tiles;
    std::list<Key> recentKeys;  // the latest first
    std::atomic<int64_t> bytes = 0;
    std::atomic<std::chrono::steady_clock::time_point> lastUse{};
};

}
