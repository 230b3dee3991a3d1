// Levels of a pyramid that show the pixels that are there, and no others.
#pragma once
#include <string>
#include <vector>
#include <gdal_priv.h>

inline namespace tessarin {

// GDAL makes a level and its mask from different pixels, so that some seem valid that are missing. It mixes by a mask or by the NoData
// value, not by both, and takes NaN for a value like any other. Numbers of more than 32-bit floats hold lose their last digits. Answers
// whether any of that would show in levels made by this method. Mixing complex pixels and those of a few bits is left to GDAL, as are
// bands of several types.
bool needOwnLevels(GDALDataset& dataset, const std::string& method);

// Levels are filled block by block, and a row of blocks shows many strips. Those that hold all bands are unpacked once for each block,
// unless GDAL's cache has room for so many bytes. 0: the raster has no such strips. areReadOnce: fillLikeGdal copies the nearest pixels
// strip by strip, and only the blocks of the levels wait.
int64_t sizeOfStrips(GDALDataset& dataset, bool areReadOnce);

// Fills levels that are there already, and their masks. hasRoom: for the strips; else the bands follow each other.
CPLErr fillLevels(GDALDataset& dataset, const std::vector<int>& factors, const std::string& method, bool hasRoom,
                  GDALProgressFunc progress);

// GDAL fills most other levels band after band, some rows at a time. It unpacks storage blocks that hold all bands once for each, and loses
// rows when other threads make room in its cache meanwhile.
bool areFilledInParts(GDALDataset& dataset, const std::string& method, bool areBeside);
CPLErr fillLikeGdal(GDALDataset& dataset, const std::vector<int>& factors, const std::string& method, bool hasRoom,
                    GDALProgressFunc progress);

}
