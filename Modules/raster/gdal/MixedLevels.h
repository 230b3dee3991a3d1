// Levels of a pyramid whose pixels are mixed from several ones: from those that are there.
#pragma once
#include <vector>
#include <gdal_priv.h>

inline namespace tessarin {

// GDAL looks at the mask of a raster or at its NoData value, not at both, and takes NaN for a value like any other. Answers whether that
// would mix missing pixels into the levels. Complex pixels, those of a few bits and bands of several types are left to GDAL.
bool needOwnMixing(GDALDataset& dataset);

// Fills levels that are there already, one from the other.
CPLErr mixLevels(GDALDataset& dataset, const std::vector<int>& factors, const char* method, GDALProgressFunc progress);

}
