#pragma once
#include <string>
#include <gdal_priv.h>

inline namespace tessarin {

// Put a place where every program finds it again: into the file, or into its side-car when the file's own header has no room for it.
CPLErr putSpatialReference(GDALDataset& dataset, const OGRSpatialReference* reference);
CPLErr putGeoTransform(GDALDataset& dataset, double* geo);

// GDAL writes a NoData value with eight digits into the header of a BIL file: 4294967295 comes back as 4294967300.
// False when the whole value cannot be stored.
bool completeHeader(const std::string& file, double noData);

}
