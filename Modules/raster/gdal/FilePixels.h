// How a dataset stores its pixels, and their conversion from and to planes.
#pragma once
#include <optional>
#include <span>
#include <vector>
#include <gdal_priv.h>
#include "Modules/raster/PixelStore.h"
#include "Modules/raster/gdal/GdalCache.h"

inline namespace tessarin {

struct FilePixels {
    int32_t width = 0, height = 0, bandCount = 0;
    rstPixelType type = rstPixelUnknown;  // the widest of the bands
    struct Level { int32_t overview = -1, width = 0, height = 0; };  // -1: none
    std::vector<Level> overviews;  // from level 1 on
    bool areLevelsRoundedDown = false;  // some sizes are rounded down: GDAL, which rounds up, may not find these levels to rebuild them
    bool levelsLackMask = false;  // some levels lack the raster's mask and would show missing pixels: all levels are ignored
    bool hasMask = false, ownMasks = false;  // ownMasks: each band has its own
    bool bandInterleaved = false;
    bool isPacked = false;
    bool isLossy = false;  // values change slightly when stored: none of them can indicate missing pixels
    bool losesNoData = false;  // compression changes the NoData value, and other values to it: a mask indicates missing pixels
    bool keepsNaN = false;  // all bands can store NaN; false for 64-bit integers, although these are read as floating-point numbers
    StorageBlock block;
    int64_t lineBytes = 0;  // size of a row of all bands in GDAL's cache
    bool keepsEachNoData = false;  // one per band; otherwise other programs see one value for all bands
    std::vector<std::optional<double>> noData;  // of each band: the value stored in missing pixels
    std::vector<double> otherNoData;  // in all bands: further values that missing pixels have
    std::vector<std::optional<double>> photoNoData;  // of bands whose value was removed: callers may still write it for missing pixels
    // Lines that may not be completely in the file yet, from the first to the last storage block that was changed.
    struct PendingLines {
        DirtyBytes bytes;  // of these blocks, at most
        int64_t written = 0;  // bytes of these lines that were received so far
        int32_t top = INT32_MAX, bottom = 0;
    } pending;

    bool Describe(GDALDataset& dataset);  // reads all members from the dataset, except noData; false: some reads failed
    LevelGrid FindGrid(int32_t columns, int32_t rows, int32_t level) const;
    int32_t FindLevel(int32_t level) const;  // the coarsest level that is not coarser than `level`
    int32_t LevelCount() const;
    const std::optional<double>& MissingValue(int32_t band) const;
    bool FindMissing(int32_t band, uint8_t* element) const;  // the value stored in missing pixels; false: it does not identify them

    // As in PixelStore. Masks are not written.
    HRESULT Read(GDALDataset& dataset, const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y) const;
    HRESULT Write(GDALDataset& dataset, const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y);
    HRESULT FlushDirty(GDALDataset& dataset, int64_t maxBytes);  // if more than `maxBytes` bytes are dirty

    HRESULT MakeMasks(GDALDataset& dataset, bool areOwn, bool haveAll);  // areOwn: one per band; haveAll: all pixels are valid, else none
    HRESULT WriteMask(GDALDataset& dataset, int32_t band, const PixelWindow& window, std::vector<uint8_t>& valid) const;

private:
    HRESULT storeFinished(GDALDataset& dataset, int64_t line, int32_t edge);  // line: bytes per row; edge: no windows are expected above it
    HRESULT storeLines(GDALDataset& dataset, int32_t end);  // stores dirty lines above the row `end`
};

bool isMask(int flags);  // flags of GDAL: missing pixels are defined by a mask, not by a NoData value or alpha
bool bandHasMask(GDALDataset& dataset, int band);  // true for its own mask; a mask shared by all bands belongs to band 1
void storeBlocks(GDALDataset& dataset);  // writes the dirty blocks in GDAL's cache to the file, including those of masks

// Flags of a window, one byte per pixel: read from a mask, written to it, or copied to a plane. (x, y) is the position of the window's
// first pixel in the plane.
CPLErr transferFlags(GDALRWFlag mode, GDALRasterBand* mask, const PixelWindow& window, std::vector<uint8_t>& flags);
bool isWhole(const PixelPlane& plane, int32_t x, int32_t y, const PixelWindow& window);  // no pixel of the window is missing
void showFlags(const std::vector<uint8_t>& valid, const PixelWindow& window, const PixelPlane& plane, int32_t x, int32_t y);

}
