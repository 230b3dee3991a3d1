// Computes pyramid levels from valid pixels only.
#pragma once
#include <string>
#include <vector>
#include <gdal_priv.h>

inline namespace tessarin {

// Whether levels that GDAL builds by this method would show wrong pixels. GDAL computes a level and its mask from different pixels, so that
// some missing ones seem valid. When GDAL interpolates, it excludes pixels by a mask or by the NoData value, not by both, and treats NaN
// like any other value. Numbers that do not fit a 32-bit float lose their last digits. Always false for interpolating methods if pixels are
// complex or have NBITS, or if the bands have different types.
bool needOwnLevels(GDALDataset& dataset, const std::string& method);

// How many bytes GDAL's cache should hold while levels are filled. They are filled block by block, and a row of blocks covers many strips
// of the raster: without enough space, strips that hold all bands are decompressed again for each block. 0: the raster has no such strips.
// areReadOnce: fillLikeGdal copies the nearest pixels strip by strip, and only blocks of the levels stay in the cache.
int64_t sizeOfStrips(GDALDataset& dataset, bool areReadOnce);

// Fills existing levels and their masks. hasRoom: the cache has space for the strips; otherwise the bands are filled one after the other.
CPLErr fillLevels(GDALDataset& dataset, const std::vector<int>& factors, const std::string& method, bool hasRoom,
                  GDALProgressFunc progress);

// Whether GDAL would fill levels band by band, some rows at a time. It then decompresses storage blocks that hold all bands once per band,
// and loses rows if other threads make room in its cache. fillLikeGdal builds the same levels without these problems.
bool areFilledInParts(GDALDataset& dataset, const std::string& method, bool areExternal);
CPLErr fillLikeGdal(GDALDataset& dataset, const std::vector<int>& factors, const std::string& method, bool hasRoom,
                    GDALProgressFunc progress);

}
