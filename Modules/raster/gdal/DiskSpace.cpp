#include "Modules/raster/gdal/DiskSpace.h"
#include <algorithm>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include "Modules/raster/gdal/FileLevels.h"
#include "Modules/raster/gdal/GdalFormats.h"

inline namespace tessarin {

static int64_t sizeOf(const std::string& file) {
    struct stat status{};
    return stat(file.c_str(), &status) == 0 ? int64_t(status.st_size) : 0;
}

static bool isPacked(GDALDataset* dataset) { return dataset && dataset->GetMetadataItem("COMPRESSION", "IMAGE_STRUCTURE"); }

DiskSpace::DiskSpace(GDALDataset& dataset, const std::string& file, const FilePixels& pixels)
    : dataset(dataset), file(file), pixels(pixels), grows(traitsOf(dataset).growsWithEdits) {
    if (!pixels.bandCount) return;
    dataset.GetRasterBand(1)->GetBlockSize(&blockWidth, &blockHeight);
    columns = (pixels.width - 1) / blockWidth + 1;
    rows = (pixels.height - 1) / blockHeight + 1;
    dirtyBlocks.resize(size_t(columns * rows * (pixels.bandInterleaved ? pixels.bandCount : 1)));
    const int64_t pixelBytes = int64_t(bytesPerPixel(pixels.type)) * pixels.bandCount;
    const bool lacksBlocks = sizeOf(file) < pixelBytes * pixels.width * pixels.height;
    if (grows && (isPacked(&dataset) || lacksBlocks))
        blockBytes = pixelBytes * blockWidth * blockHeight / (pixels.bandInterleaved ? pixels.bandCount : 1);
}

template <class Visit> void DiskSpace::eachBlock(const PixelWindow& window, std::span<const BandPlane> bands, Visit&& visit) const {
    for (const BandPlane& band : bands) {
        const int64_t plane = pixels.bandInterleaved ? band.band : 0;
        for (int64_t row = window.y / blockHeight; row <= (window.y + window.height - 1) / blockHeight; ++row)
            for (int64_t column = window.x / blockWidth; column <= (window.x + window.width - 1) / blockWidth; ++column)
                visit(size_t((plane * rows + row) * columns + column));
        if (!pixels.bandInterleaved) return;
    }
}

HRESULT DiskSpace::ForPixels(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y) {
    isMasked = isMasked || pixels.hasMask
            || std::any_of(bands.begin(), bands.end(), [&](const BandPlane& band) { return !isWhole(band.plane, x, y, window); });
    if (!grows && !isMasked) return S_OK;
    int64_t blockCount = 0, newCount = 0;
    eachBlock(window, bands, [&](size_t block) { ++blockCount, newCount += !dirtyBlocks[block]; });
    const int64_t limit = (blockBytes + (isMasked ? int64_t(blockWidth) * blockHeight / 8 : 0)) * 3 / 2;  // compressed ones may be larger
    const auto checkBlocks = [&](int64_t blocks) { return checkSpace(blocks * limit + levelBytes()); };
    if (FAILED(checkBlocks(dirtyCount + newCount))) {
        dataset.FlushCache(false);
        queryTime = {};
        dirtyBlocks.assign(dirtyBlocks.size(), false);
        dirtyCount = 0;
        newCount = blockCount;
        RETURN_IF_FAILED(checkBlocks(newCount));
    }
    eachBlock(window, bands, [&](size_t block) { dirtyBlocks[block] = true; });
    dirtyCount += newCount;
    return S_OK;
}

HRESULT DiskSpace::ForItems() { return grows ? checkSpace(0) : S_OK; }

// All levels together have a third as many pixels as the raster, and may compress less well.
HRESULT DiskSpace::ForLevels() { return grows ? checkSpace(sizeOf(file) / 2) : S_OK; }

// Pixels may be written one by one, and each query of a network share takes time.
void DiskSpace::queryFreeSpace() {
    if (std::chrono::steady_clock::now() - queryTime < std::chrono::milliseconds(10)) return;
    struct statvfs disk{};
    const bool isKnown = statvfs(file.c_str(), &disk) == 0 && disk.f_blocks != 0;  // some file systems report no size
    freeBytes = isKnown ? int64_t(disk.f_bavail) * int64_t(disk.f_frsize) : INT64_MAX;
    fileBytes = sizeOf(file);
    queryTime = std::chrono::steady_clock::now();
}

// GDAL may rewrite all levels inside the file. Uncompressed ones stay in place, except for their masks.
int64_t DiskSpace::levelBytes() {
    queryFreeSpace();
    GDALRasterBand* const level = pixels.overviews.empty() || !grows ? nullptr : dataset.GetRasterBand(1)->GetOverview(0);
    if (!level || !FileLevels::FileOf(dataset).empty()) return 0;
    return isPacked(level->GetDataset()) ? fileBytes / 2 : isMasked ? int64_t(pixels.width) * pixels.height / 16 : 0;
}

// Checks the space for `bytes` and the directories of pixels and mask, each with two 8-byte numbers per storage block and little else.
HRESULT DiskSpace::checkSpace(int64_t bytes) {
    queryFreeSpace();
    const int64_t directory = (256 << 10) + 32 * int64_t(dirtyBlocks.size());
    return freeBytes >= bytes + directory ? S_OK : STG_E_MEDIUMFULL;
}

}
