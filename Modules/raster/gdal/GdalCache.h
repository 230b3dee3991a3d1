// GDAL has one cache for the storage blocks of all files. Here stands how large it is, and which of them it may lose, mix or delay.
#pragma once
#include <atomic>
#include <memory>
#include <span>
#include <vector>
#include <gdal_priv.h>
#include "Modules/raster/PixelStore.h"

inline namespace tessarin {

void limitCache();  // once, before others ask for room, unless somebody has set its size
void makeRoomFor(int64_t bytes);  // that pass through it before a storage block is needed again
void makeRoomForNewFile(int64_t values);  // a large one is written faster through a small cache

// Room for what some work needs again and again, as long as this object lives. False: the cache has not so much beside that of others.
class CacheReservation {
public:
    explicit CacheReservation(int64_t bytes);
    ~CacheReservation() { ofAll -= own; }
    CacheReservation(const CacheReservation&) = delete;
    CacheReservation& operator=(const CacheReservation&) = delete;
    explicit operator bool() const { return isThere; }
    static int64_t OfAll() { return ofAll; }
private:
    static inline std::atomic<int64_t> ofAll = 0;
    int64_t own = 0;
    bool isThere = false;
};

// How much of a file waits in the cache for the disk. Each has its own, and a copy none.
class DirtyBytes {
public:
    DirtyBytes() = default;
    DirtyBytes(const DirtyBytes&) {}
    ~DirtyBytes() { *this = 0; }
    DirtyBytes& operator=(const DirtyBytes&) { return *this = 0; }
    DirtyBytes& operator=(int64_t bytes) { return ofAllFiles += bytes - own, own = bytes, lastChange = bytes ? ++changes : 0, *this; }
    operator int64_t() const { return own; }
    int64_t LastChange() const { return lastChange; }  // orders those of several files
    static int64_t OfAllFiles() { return ofAllFiles; }
    static int64_t Changes() { return changes; }  // but for those that store all
private:
    static inline std::atomic<int64_t> ofAllFiles = 0, changes = 0;
    std::atomic<int64_t> own = 0, lastChange = 0;  // other threads ask for them
};

// With the bands whose pixels lie in the same storage blocks: GDAL reads and stores them together.
std::vector<GDALRasterBand*> withSharedBlocks(const std::vector<GDALRasterBand*>& bands);

// Stores what GDAL's cache has of a raw file's band, before a narrow window in long lines is read or written: GDAL takes these past its
// cache. It would store that itself, but with the lock that other threads need to end doing the same. And it would still take the line that
// it read last for the one in the file.
CPLErr flushForDirectAccess(GDALRasterBand& band, const PixelWindow& window);

// What GDAL's cache has of a storage block stays there while a part of it is read or written. Else another thread may store it meanwhile,
// and GDAL, which does not always wait for that, reads the block as it was before.
class PinnedBlock {
public:
    bool Hold(std::span<GDALRasterBand* const> bands, int column, int row);  // false: the cache lacks it in some

    // The first call. GDAL has one buffer for a line of a raw file that holds pixel by pixel: what it stores to make room for the bands,
    // while it reads them from there, would come as their pixels. So they get room before that. False: they cannot be read.
    bool Prepare(std::span<GDALRasterBand* const> bands, int column, int row);

private:
    struct LetGo { void operator()(GDALRasterBlock* block) const { block->DropLock(); } };
    std::vector<std::unique_ptr<GDALRasterBlock, LetGo>> held;
};

// False: the disk refuses it. It stays in GDAL's cache, so that who closes the file hears of it too.
bool storeBlock(GDALRasterBand& band, int column, int row);
bool isStored(GDALRasterBand& band, int column, int row);  // a storage block of a TIFF

}
