// How a dataset keeps its pixels, and the way between it and planes.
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
    bool areLevelsRoundedDown = false;  // some: GDAL, which rounds up, may not find them when it builds levels, and leave them as they are
    bool levelsLackMask = false;  // that the raster has: they would show missing pixels, and count as none
    bool hasMask = false, ownMasks = false;  // ownMasks: each band has another one
    bool bandInterleaved = false;
    bool isPacked = false;
    bool isLossy = false;  // values come back a little otherwise: none of them tells of missing pixels
    bool losesNoData = false;  // its compression changes the value for missing pixels, and others into it: a mask tells what is missing
    bool keepsNaN = false;  // in all bands. Integers of 64 bits do not, and are shown as floating-point numbers.
    StorageBlock block;
    int64_t lineBytes = 0;  // of all bands, in GDAL's cache
    bool keepsEachNoData = false;  // else other programs see one value for all bands
    std::vector<std::optional<double>> noData;  // of each band: what invalid pixels are stored as
    std::vector<double> otherNoData;  // in all bands: further values that missing pixels have
    std::vector<std::optional<double>> photoNoData;  // of bands that have none any more: what still comes for missing pixels
    // Lines of which the file may still lack some, from the first to the last storage block that was touched
    struct Waiting {
        DirtyBytes bytes;  // of these blocks, at most
        int64_t written = 0;  // bytes: how much of the lines has come
        int32_t top = INT32_MAX, bottom = 0;
    } waiting;

    void Describe(GDALDataset& dataset);  // takes all but the NoData values from it
    LevelGrid FindGrid(int32_t columns, int32_t rows, int32_t level) const;
    int32_t FindLevel(int32_t level) const;  // the coarsest one that is not coarser than this one
    int32_t LevelCount() const;
    const std::optional<double>& MissingValue(int32_t band) const;
    bool FindMissing(int32_t band, uint8_t* element) const;  // what a missing pixel is stored as; false: that does not tell it

    // As PixelStore has them. Masks are not written.
    HRESULT Read(GDALDataset& dataset, const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y) const;
    HRESULT Write(GDALDataset& dataset, const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y);
    HRESULT FlushDirty(GDALDataset& dataset, int64_t most);  // if more bytes wait for the disk

    HRESULT MakeMasks(GDALDataset& dataset, bool areOwn, bool haveAll);  // areOwn: each band gets one; haveAll: pixels, else none
    HRESULT WriteMask(GDALDataset& dataset, int32_t band, const PixelWindow& window, std::vector<uint8_t>& valid) const;

private:
    HRESULT storeFinished(GDALDataset& dataset, int64_t line, int32_t left);  // line: bytes; left: windows have gone on from those above
    HRESULT storeLines(GDALDataset& dataset, int32_t end);  // that wait above this one
};

bool isMask(int flags);  // those that GDAL has of a band: a file's mask tells what is missing, and neither NoData value nor alpha
bool bandHasMask(GDALDataset& dataset, int band);  // of its own; one that all share is the first band's
void storeBlocks(GDALDataset& dataset);  // that wait in the cache, of masks too

// Flags of a window, a byte a pixel: out of a mask or into it, and to a plane. (x, y) is the plane's pixel for the window's first.
CPLErr transferFlags(GDALRWFlag way, GDALRasterBand* mask, const PixelWindow& window, std::vector<uint8_t>& flags);
bool isWhole(const PixelPlane& plane, int32_t x, int32_t y, const PixelWindow& window);  // none is missing
void showFlags(const std::vector<uint8_t>& valid, const PixelWindow& window, const PixelPlane& plane, int32_t x, int32_t y);

}
