// Whether there is room on the disk for an edit.
#pragma once
#include <span>
#include <string>
#include <vector>
#include <gdal_priv.h>
#include "Modules/raster/gdal/FilePixels.h"

inline namespace tessarin {

// GDAL puts changed blocks of a TIFF behind its end, and the directory after them: without room for that the file is left without one, and
// cannot be read any more. So this is asked before anything changes. STG_E_MEDIUMFULL: there is too little room, also after GDAL has
// written what it held. Other formats live through a full disk.
class DiskRoom {
public:
    DiskRoom(GDALDataset& dataset, const std::string& file, const FilePixels& pixels);  // open for update; outlives this

    HRESULT ForPixels(const PixelWindow& window, std::span<const BandPlane> bands);
    HRESULT ForItems();  // what is not pixels
    HRESULT ForLevels();  // inside the file

private:
    HRESULT ask(int64_t bytes) const;
    int64_t levelBytes() const;
    template <class Visit> void eachBlock(const PixelWindow& window, std::span<const BandPlane> bands, Visit&& visit) const;

    GDALDataset& dataset;
    const std::string file;
    const bool isTiff, isBandInterleaved;
    bool isFixed = false, hasLevels = false;  // isFixed: pixels are written where they are
    int blockWidth = 1, blockHeight = 1;
    int64_t columns = 0, rows = 0, blockBytes = 0;
    std::vector<bool> touched;  // blocks, since GDAL last wrote what it held
    int64_t touchedCount = 0;
};

}
