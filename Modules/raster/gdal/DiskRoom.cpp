/*
 * Compares the bytes that a TIFF may grow by with the free space of its disk. ForPixels must be
 * called before the pixels are written: it notes the blocks they touch and asks for room for all
 * blocks touched since the last flush, because GDAL may still hold those in memory. Other formats,
 * and disks whose space is unknown, pass.
 */
#include "Modules/raster/gdal/DiskRoom.h"
#include <sys/stat.h>
#include <sys/statvfs.h>
#include "Modules/raster/gdal/FileLevels.h"
#include "Modules/raster/gdal/GdalFormats.h"

inline namespace tessarin {

// A file that cannot be examined counts as 0 bytes.
static int64_t sizeOf(const std::string& file) {
    struct stat status{};
    return stat(file.c_str(), &status) == 0 ? int64_t(status.st_size) : 0;
}

DiskRoom::DiskRoom(GDALDataset& dataset, const std::string& file, const FilePixels& pixels)
    : dataset(dataset),
      file(file),
      isTiff(isOfDriver(dataset, "GTiff")),
      isBandInterleaved(pixels.bandInterleaved) {
    if (!isTiff || !pixels.bandCount) return;
    dataset.GetRasterBand(1)->GetBlockSize(&blockWidth, &blockHeight);
    columns = (pixels.width - 1) / blockWidth + 1;
    rows = (pixels.height - 1) / blockHeight + 1;
    const int64_t pixelBytes = bytesPerPixel(pixels.type);
    // With interleaved pixels one block holds all bands; otherwise each band has its own blocks,
    // and touched has an entry for each of them.
    blockBytes = int64_t(blockWidth) * blockHeight * pixelBytes * (isBandInterleaved ? 1 : pixels.bandCount);
    touched.resize(size_t(columns * rows * (isBandInterleaved ? pixels.bandCount : 1)));
    // One that is shorter than its pixels lacks blocks.
    isFixed = !dataset.GetMetadataItem("COMPRESSION", "IMAGE_STRUCTURE")
              && sizeOf(file) >= int64_t(pixels.width) * pixels.height * pixels.bandCount * pixelBytes;
    hasLevels = !pixels.overviews.empty() && FileLevels::FileOf(dataset).empty();
}

// Numbers blocks by plane, row and column: with 2 rows of 3 columns, plane 1, row 1, column 2 is
// (1 * 2 + 1) * 3 + 2 = 11. Bands that share their blocks are visited once, or ForPixels would
// count a block several times.
template <class Visit> void DiskRoom::eachBlock(const PixelWindow& window, std::span<const BandPlane> bands, Visit&& visit) const {
    for (const BandPlane& band : bands) {
        const int64_t plane = isBandInterleaved ? band.band : 0;
        for (int64_t row = window.y / blockHeight; row <= (window.y + window.height - 1) / blockHeight; ++row)
            for (int64_t column = window.x / blockWidth; column <= (window.x + window.width - 1) / blockWidth; ++column)
                visit(size_t((plane * rows + row) * columns + column));
        if (!isBandInterleaved) return;
    }
}

HRESULT DiskRoom::ForPixels(const PixelWindow& window, std::span<const BandPlane> bands) {
    if (!isTiff || isFixed) return S_OK;
    int64_t all = 0, fresh = 0;
    // Blocks touched before are already in touchedCount, so just the fresh ones add to the demand.
    eachBlock(window, bands, [&](size_t block) { ++all, fresh += !touched[block]; });
    const auto askFor = [&](int64_t blocks) { return ask(blocks * blockBytes * 3 / 2 + levelBytes()); };  // packed ones may be larger
    if (FAILED(askFor(touchedCount + fresh))) {
        // After the flush the free space already reflects the earlier blocks, so the count starts
        // anew. Every block of this window is then fresh again, as it may be moved once more.
        dataset.FlushCache(false);
        touched.assign(touched.size(), false);
        touchedCount = 0;
        fresh = all;
        RETURN_IF_FAILED(askFor(fresh));
    }
    // Marked only once there is room, so a refused edit leaves no trace in the count.
    eachBlock(window, bands, [&](size_t block) { touched[block] = true; });
    touchedCount += fresh;
    return S_OK;
}

// Asks for the directory alone, which ask adds to any demand.
HRESULT DiskRoom::ForItems() { return isTiff ? ask(0) : S_OK; }

HRESULT DiskRoom::ForLevels() { return isTiff ? ask(sizeOf(file) / 2) : S_OK; }

int64_t DiskRoom::levelBytes() const { return hasLevels ? sizeOf(file) / 2 : 0; }  // GDAL may write them all anew

// With the directory, which tells where each block lies
HRESULT DiskRoom::ask(int64_t bytes) const {
    struct statvfs disk{};
    if (statvfs(file.c_str(), &disk) != 0 || disk.f_blocks == 0) return S_OK;  // some file systems do not know
    // 1000 blocks take 262144 + 32000 = 294144 bytes.
    const int64_t directory = (256 << 10) + 32 * int64_t(touched.size());
    // f_bavail is what a user without privileges may still use, in units of f_frsize.
    return int64_t(disk.f_bavail) * int64_t(disk.f_frsize) >= bytes + directory ? S_OK : STG_E_MEDIUMFULL;
}

}
