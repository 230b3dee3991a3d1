#include "Modules/raster/gdal/GdalCache.h"
#include <algorithm>
#include <atomic>
#include <rawdataset.h>

inline namespace tessarin {

namespace {

constexpr GIntBig usualCache = 128 << 20;
std::atomic<GIntBig> largestCache = 0, ownCache = 0;  // 0: somebody else has set the size

void resizeCache(GIntBig neededBytes) {
    GIntBig oldSize = ownCache;
    neededBytes = std::min<GIntBig>(neededBytes, largestCache);
    if (GDALGetCacheMax64() != oldSize) return;  // the program may have set another since
    if (ownCache.compare_exchange_strong(oldSize, neededBytes)) GDALSetCacheMax64(neededBytes);
}

struct RawBand : RawRasterBand {  // protected members of GDAL's bands
    static constexpr auto passesCache = &RawBand::CanUseDirectIO;
    static constexpr auto lastLine = &RawBand::nLoadedScanline;
    static constexpr auto pixels = &RawBand::pLineStart;  // of that line
};

struct CachedBand : GDALRasterBand {
    static constexpr auto makeCache = &CachedBand::InitBlockInfo;
};

bool isRawByPixel(GDALRasterBand& band) {
    const auto* const raw = dynamic_cast<RawRasterBand*>(&band);
    return raw && raw->GetPixelOffset() > GDALGetDataTypeSizeBytes(band.GetRasterDataType());
}

// GDAL's lock on a dataset. Any thread that makes room in its cache takes it to store blocks, and to queue them for the threads that
// compress them. Taking it here waits for all threads that are about to do so.
class StoringLock {
public:
    explicit StoringLock(GDALRasterBand& band) : band(band), isLocked((band.*LockedBand::enter)(GF_Read)) {}
    ~StoringLock() { if (isLocked) (band.*LockedBand::leave)(); }
    StoringLock(const StoringLock&) = delete;
    StoringLock& operator=(const StoringLock&) = delete;
private:
    struct LockedBand : GDALRasterBand {  // protected members
        static constexpr auto enter = &LockedBand::EnterReadWrite;
        static constexpr auto leave = &LockedBand::LeaveReadWrite;
    };
    GDALRasterBand& band;
    const bool isLocked;
};

}

void limitCache() {
    const GIntBig size = GDALGetCacheMax64();
    // GDAL's own size is a twentieth of the memory; any other was set by the program.
    if (CPLGetConfigOption("GDAL_CACHEMAX", nullptr) || size != CPLGetUsablePhysicalRAM() / 20) return;
    // On a large machine that is more than a viewer of one raster should take.
    largestCache = std::min<GIntBig>(ownCache = size, 8 * usualCache);
    resizeCache(usualCache);
}

void growCacheFor(int64_t bytes) { if (4 * bytes > ownCache) resizeCache(4 * bytes); }  // other files need space, too
void sizeCacheForNewFile(int64_t values) { if (values > usualCache) resizeCache(std::max<GIntBig>(usualCache, CacheReservation::Total())); }

CacheReservation::CacheReservation(int64_t bytes) {
    int64_t others = ofAll;
    do {
        const int64_t neededBytes = others + bytes;
        if (neededBytes > ownCache && neededBytes <= largestCache) resizeCache(neededBytes);
        if (bytes && neededBytes > GDALGetCacheMax64()) return;
    } while (!ofAll.compare_exchange_weak(others, others + bytes));
    size = bytes;
    isGranted = true;
}

std::vector<GDALRasterBand*> withSharedBlocks(const std::vector<GDALRasterBand*>& bands) {
    GDALDataset& dataset = *bands[0]->GetDataset();
    const char* const interleave = dataset.GetMetadataItem("INTERLEAVE", "IMAGE_STRUCTURE");
    if (!isRawByPixel(*bands[0]) && !(interleave && EQUAL(interleave, "PIXEL"))) return bands;
    std::vector<GDALRasterBand*> result;
    for (GDALRasterBand* band : dataset.GetBands()) result.push_back(band);
    return result;
}

CPLErr flushForDirectAccess(GDALRasterBand& band, const PixelWindow& window) {
    auto* const raw = band.GetAccess() == GA_Update ? dynamic_cast<RawRasterBand*>(&band) : nullptr;
    GDALRasterIOExtraArg extra;
    INIT_RASTERIO_EXTRA_ARG(extra);
    if (!raw || !(raw->*RawBand::passesCache)(window.x, window.y, window.width, window.height, GDT_Unknown, &extra)) return CE_None;
    const CPLErr status = raw->FlushCache(false);
    raw->*RawBand::lastLine = -1;
    return status;
}

bool PinnedBlock::Hold(std::span<GDALRasterBand* const> bands, int column, int row) {
    GDALRasterBand* lostBand = nullptr;
    for (GDALRasterBand* band : bands) {
        (band->*CachedBand::makeCache)();  // GDAL writes whole blocks directly as long as there is no cache
        auto& block = blocks.emplace_back();  // first: otherwise a lock might stay
        block.reset(band->TryGetLockedBlockRef(column, row));
        if (!block) (lostBand = band)->FlushBlock(column, row);
    }
    if (lostBand) StoringLock{*lostBand};  // another thread may be storing it. Above, one that was still removing it was waited for.
    return !lostBand;
}

bool PinnedBlock::Prepare(std::span<GDALRasterBand* const> bands, int column, int row) {
    if (Hold(bands, column, row) || !isRawByPixel(*bands[0])) return true;
    std::vector<GDALRasterBlock*> missing;
    for (size_t i = 0; i < bands.size(); ++i)
        if (!blocks[i]) {
            blocks[i].reset(bands[i]->GetLockedBlockRef(column, row, true));
            missing.push_back(blocks[i].get());
        }
    const StoringLock lock(*bands[0]);
    const auto isRead = [&](GDALRasterBlock* block) {
        auto* const raw = block ? static_cast<RawRasterBand*>(block->GetBand()) : nullptr;
        if (!raw || raw->AccessLine(row) != CE_None) return false;
        const GDALDataType type = raw->GetRasterDataType();
        GDALCopyWords(raw->*RawBand::pixels, type, raw->GetPixelOffset(), block->GetDataRef(), type, GDALGetDataTypeSizeBytes(type),
                      raw->GetXSize());
        return true;
    };
    if (std::ranges::all_of(missing, isRead)) return true;
    blocks.clear();
    for (GDALRasterBand* band : bands) band->FlushBlock(column, row);  // nobody may use them as if they had been read
    return false;
}

bool storeBlock(GDALRasterBand& band, int column, int row) {
    GDALRasterBlock* const block = band.TryGetLockedBlockRef(column, row);
    if (!block) return true;
    const bool isWritten = block->Write() == CE_None;
    if (!isWritten) block->MarkDirty();
    block->DropLock();
    return isWritten;
}

bool isStored(GDALRasterBand& band, int column, int row) {
    const StoringLock lock(band);
    return band.GetMetadataItem(CPLSPrintf("BLOCK_OFFSET_%d_%d", column, row), "TIFF");
}

}
