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

// Decoded tiles of an open raster: 32 MB at most, and those of all rasters together 256. When they have more, the raster that was not used
// for longest lets go of its own.
class DecodedTileCache {
public:
    struct Key {
        int32_t band, level, row, column;
        auto operator<=>(const Key&) const = default;
    };
    struct Tile {
        std::vector<uint8_t> bytes;  // pixels, then the mask if there is one; none: nothing is valid
    };

    DecodedTileCache();
    ~DecodedTileCache();
    DecodedTileCache(const DecodedTileCache&) = delete;
    std::shared_ptr<Tile> Find(const Key& key);  // null: not at hand
    void Keep(const Key& key, const std::shared_ptr<Tile>& tile);

private:
    struct Entry {
        std::shared_ptr<Tile> tile;
        std::list<Key>::iterator use;
    };
    struct All;
    static All& all();
    void count(int64_t more);
    void dropOldest();
    void makeRoom();

    std::mutex mutex;
    std::map<Key, Entry> tiles;
    std::list<Key> used;  // the latest first
    std::atomic<int64_t> bytes = 0;
    std::atomic<std::chrono::steady_clock::time_point> lastUse{};
};

}
