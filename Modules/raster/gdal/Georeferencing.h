// Converts the georeferencing of a GDAL dataset, i.e. its geotransform, control points or rational polynomials, to a geodata transform and
// back.
#pragma once
#include <array>
#include <string>
#include <gdal_priv.h>
#include "platform.h"

inline namespace tessarin {

struct Georeferencing {
    ComPtr<IGeodataXform> xform;  // an identity: the native extent is the map extent
    WKSEnvelope native;
};

HRESULT readGeoreferencing(GDALDataset& dataset, Georeferencing& result);

// A transform other than an identity is stored as XML in the domain "xml:XFORM", which is read first. For other programs it is also written
// as a geotransform, rational polynomials or control points, if it is one of these. A geotransform that the file itself keeps needs no XML.
CPLErr writeGeoreferencing(GDALDataset& dataset, IGeodataXform* xform, const WKSEnvelope& native);

// The geotransform of an image in a format that reads a world file before all other georeferencing; an identity for other formats; NaN if a
// read fails. After an image was renamed or copied, GDAL may find another raster's world file: preserveGeoTransform then writes one for the
// image.
using GeoTransform = std::array<double, 6>;
GeoTransform worldFileGeoTransform(const std::string& image, const std::string& driver);
bool preserveGeoTransform(const std::string& image, const std::string& driver, const GeoTransform& geo);

bool isLatitudeUnit(const char* unit);  // degrees north, as climate data spell it
bool isLongitudeUnit(const char* unit);  // degrees east

ComPtr<ISpatialReference> referenceOf(const OGRSpatialReference* reference);  // an unknown coordinate system for null
std::string textOf(ISpatialReference* reference);  // WKT; empty for unknown ones
// Whether files of a driver change this spatial reference (WKT): some cannot describe rare projections, some kinds of feet, or heights.
bool changesReference(const std::string& driver, const std::string& text);

}
