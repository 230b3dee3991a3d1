// Whether there is room on the disk for an edit.
#pragma once
#include <chrono>
#include <span>
#include <string>
#include <vector>
#include <gdal_priv.h>
#include "Modules/raster/gdal/FilePixels.h"

inline namespace tessarin {

// GDAL puts changed blocks of a TIFF behind its end, and the directory after them: without room for that the file is left without one, and
// cannot be read any more. Masks are packed TIFF files too, beside pixels of any format. So this is asked before anything changes.
// STG_E_MEDIUMFULL: there is too little room, also after GDAL has written what it held. All else lives through a full disk.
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
