// Levels of a pyramid that show the pixels that are there, and no others.
#pragma once
#include <string>
#include <vector>
#include <gdal_priv.h>

inline namespace tessarin {

// Whether levels that GDAL makes by this method would show wrong pixels. It makes a level and its mask from different ones, so that some
// seem valid that are missing. It mixes by a mask or by the NoData value, not by both, and takes NaN for a value like any other. Numbers
// that a 32-bit float does not hold lose their last digits. Mixing complex pixels and those of a few bits is left to GDAL, as are bands of
// several types.
bool needOwnLevels(GDALDataset& dataset, const std::string& method);

// How many bytes GDAL's cache should hold while levels are filled. That goes block by block, and a row of blocks shows many strips: without
// room, those that hold all bands are unpacked once for each block. 0: the raster has no such strips. areReadOnce: fillLikeGdal copies the
// nearest pixels strip by strip, and only the blocks of the levels wait.
int64_t sizeOfStrips(GDALDataset& dataset, bool areReadOnce);

// Fills levels that are there already, and their masks. hasRoom: for the strips; else the bands follow each other.
CPLErr fillLevels(GDALDataset& dataset, const std::vector<int>& factors, const std::string& method, bool hasRoom,
                  GDALProgressFunc progress);

// Whether GDAL would fill levels band after band, some rows at a time. It unpacks storage blocks that hold all bands once for each, then,
// and loses rows when other threads make room in its cache. fillLikeGdal makes the same levels without that.
bool areFilledInParts(GDALDataset& dataset, const std::string& method, bool areBeside);
CPLErr fillLikeGdal(GDALDataset& dataset, const std::vector<int>& factors, const std::string& method, bool hasRoom,
                    GDALProgressFunc progress);

}
