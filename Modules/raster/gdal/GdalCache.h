// GDAL has one cache for the storage blocks of all files. This header controls its size, and protects blocks in use: otherwise GDAL can
// return outdated pixels, or those of other rows.
#pragma once
#include <atomic>
#include <memory>
#include <span>
#include <vector>
#include <gdal_priv.h>
#include "Modules/raster/PixelStore.h"

inline namespace tessarin {

void limitCache();  // call it once, before all below; has no effect if somebody has set the size
void growCacheFor(int64_t bytes);  // bytes: how many pass through the cache before a storage block is needed again
void sizeCacheForNewFile(int64_t values);  // values: of all bands. A large new file is written faster through a small cache

// Reserves space for data that is needed repeatedly, for the lifetime of this object. False: the cache is too small for all
// reservations.
class CacheReservation {
public:
    explicit CacheReservation(int64_t bytes);
    ~CacheReservation() { ofAll -= size; }
    CacheReservation(const CacheReservation&) = delete;
    CacheReservation& operator=(const CacheReservation&) = delete;
    explicit operator bool() const { return isGranted; }
    static int64_t Total() { return ofAll; }
private:
    static inline std::atomic<int64_t> ofAll = 0;
    int64_t size = 0;
    bool isGranted = false;
};

// How many bytes of a file are in the cache, but not on disk yet. Each file has its own count, and a copy starts with 0.
class DirtyBytes {
public:
    DirtyBytes() = default;
    DirtyBytes(const DirtyBytes&) {}
    ~DirtyBytes() { *this = 0; }
    DirtyBytes& operator=(const DirtyBytes&) { return *this = 0; }
    DirtyBytes& operator=(int64_t bytes) { ofAllFiles += bytes - count; count = bytes; lastChange = bytes ? ++changes : 0; return *this; }
    operator int64_t() const { return count; }
    int64_t LastChange() const { return lastChange; }  // for ordering several files
    static int64_t TotalOfAllFiles() { return ofAllFiles; }
    static int64_t Changes() { return changes; }  // number of assignments, except those of 0
private:
    static inline std::atomic<int64_t> ofAllFiles = 0, changes = 0;
    std::atomic<int64_t> count = 0, lastChange = 0;  // read by other threads
};

// Adds the bands whose pixels are in the same storage blocks: GDAL reads and stores them together.
std::vector<GDALRasterBand*> withSharedBlocks(const std::vector<GDALRasterBand*>& bands);

// Flushes GDAL's cache of a raw file's band before a narrow window of long lines is read or written, for which GDAL bypasses its cache.
// GDAL would flush the cache itself, but while holding the lock that other threads need to finish doing so. It would also assume that the
// line read last is still the one in the file.
CPLErr flushForDirectAccess(GDALRasterBand& band, const PixelWindow& window);

// Keeps a storage block in GDAL's cache while a part of it is read or written. Otherwise another thread may store it meanwhile, and GDAL,
// which does not always wait for that, reads the old block.
class PinnedBlock {
public:
    bool Hold(std::span<GDALRasterBand* const> bands, int column, int row);  // false: some bands lack it in the cache

    // Call this first. GDAL has a single line buffer for a pixel-interleaved raw file. If it stored other lines to make room in its cache
    // while it copies this buffer to the bands, they would get the pixels of those lines: so room is made beforehand. False: the bands
    // cannot be read.
    bool Prepare(std::span<GDALRasterBand* const> bands, int column, int row);

private:
    struct BlockUnlocker { void operator()(GDALRasterBlock* block) const { block->DropLock(); } };
    std::vector<std::unique_ptr<GDALRasterBlock, BlockUnlocker>> blocks;
};

// False: the block cannot be written. It stays in GDAL's cache, so that closing the file fails, too.
bool storeBlock(GDALRasterBand& band, int column, int row);
bool isStored(GDALRasterBand& band, int column, int row);  // a storage block of a TIFF

}
