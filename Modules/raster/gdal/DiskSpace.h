// Whether there is room on the disk for an edit.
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
// STG_E_MEDIUMFULL: too little space. For pixels, GDAL's cache is flushed before a second check. All other files survive a full disk.
class DiskSpace {
public:
    DiskSpace(GDALDataset& dataset, const std::string& file, const FilePixels& pixels);  // open for update; both outlive this

    HRESULT ForPixels(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y);  // as PixelStore has them
    HRESULT ForItems();  // what is not pixels
    HRESULT ForLevels();  // inside the file

private:
    void look();  // at the disk, unless that was a moment ago
    HRESULT ask(int64_t bytes);
    int64_t levelBytes();
    template <class Visit> void eachBlock(const PixelWindow& window, std::span<const BandPlane> bands, Visit&& visit) const;

    GDALDataset& dataset;
    const std::string file;
    const FilePixels& pixels;
    const bool grows;  // with edits, as a TIFF does
    bool isMasked = false;  // or is about to be
    int blockWidth = 1, blockHeight = 1;
    int64_t columns = 0, rows = 0;
    int64_t blockBytes = 0;  // 0: they are written where they are
    std::vector<bool> touched;  // blocks, since GDAL last wrote what it held
    int64_t touchedCount = 0;
    std::chrono::steady_clock::time_point looked;
    int64_t freeBytes = 0, fileBytes = 0;  // at that time
};

}
