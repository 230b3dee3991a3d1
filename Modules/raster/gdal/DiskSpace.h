// Checks whether the disk has enough space for an edit.
#pragma once
#include <chrono>
#include <span>
#include <string>
#include <vector>
#include <gdal_priv.h>
#include "Modules/raster/gdal/FilePixels.h"

inline namespace tessarin {

// GDAL appends changed blocks to a TIFF, followed by the directory: if the disk is full by then, the file has no directory and cannot be
// read any more. Masks are compressed TIFF files, too, next to images of any format. So the space is checked before anything changes.
// STG_E_MEDIUMFULL: too little space, for pixels even after flushing GDAL's cache. Other files are not checked: they survive a full disk.
class DiskSpace {
public:
    DiskSpace(GDALDataset& dataset, const std::string& file, const FilePixels& pixels);  // open for update; dataset, pixels outlive this

    HRESULT ForPixels(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y);  // arguments of PixelStore::Write
    HRESULT ForItems();  // everything except pixels
    HRESULT ForLevels();  // for a pyramid inside the file

private:
    void queryFreeSpace();  // queries the disk, at most every 10 ms
    HRESULT checkSpace(int64_t bytes);
    int64_t levelBytes();
    template <class Visit> void eachBlock(const PixelWindow& window, std::span<const BandPlane> bands, Visit&& visit) const;

    GDALDataset& dataset;
    const std::string file;
    const FilePixels& pixels;
    const bool grows;  // the file grows with edits, as a TIFF does
    bool isMasked = false;  // the raster has a mask, or is about to get one
    int blockWidth = 1, blockHeight = 1;
    int64_t columns = 0, rows = 0;
    int64_t blockBytes = 0;  // 0: blocks are rewritten in place
    std::vector<bool> dirtyBlocks;  // blocks that were changed since GDAL's cache was last flushed
    int64_t dirtyCount = 0;
    std::chrono::steady_clock::time_point queryTime;
    int64_t freeBytes = 0, fileBytes = 0;  // when `queryTime` was set
};

}
