// Format names of the family and the GDAL drivers behind them, pixel types and creation options of the drivers.
#pragma once
#include <span>
#include <gdal.h>
#include <cpl_string.h>
#include "platform.h"
class GDALDataset;
class GDALRasterBand;

inline namespace tessarin {

struct GdalFormat {
    enum Writing { Never, ByCopy, InPlace };  // ByCopy: the driver only copies whole datasets
    const wchar_t* name;
    const char* driver;
    const wchar_t* extensions;  // "*.tif;*.tiff"; empty: the content tells
    Writing writing;
};

std::span<const GdalFormat> gdalFormats();
const GdalFormat* findGdalFormat(const wchar_t* name);  // any letter case, "JPG" and "TIFF+" too; null when there is none
HRESULT refuseFormat(const wchar_t* name);  // that there is no such one: E_INVALIDARG
String formatOfDriver(const char* driver);  // the driver's own short name when it is none of ours
bool isOfDriver(GDALDataset& dataset, const char* driver);
bool isWrittenInPlace(GDALDataset& dataset);  // a cloud-optimised TIFF is not: it would lose its order

void prepareGdal();  // drivers, cache and threads: before every use

struct GdalPixels {  // how GDAL keeps a pixel type
    GDALDataType type = GDT_Unknown;
    int32_t bits = 0;  // of a byte, when fewer than 8 are used
    bool signedByte = false;
};
GdalPixels gdalPixels(rstPixelType type);  // GDT_Unknown for raw and packed types
rstPixelType pixelTypeOf(GDALDataType type);
rstPixelType pixelTypeOf(GDALRasterBand* band);  // bytes may be signed or hold fewer bits

String compressionOf(GDALDatasetH dataset);  // "LZW", "None", ... as storage definitions know it

// Only options that the driver lists; a compression that does not suit the pixels becomes one that does.
CPLStringList creationOptions(const GdalFormat& format, rstPixelType type, int32_t bands, IRasterStorageDef* definition);
bool canHold(const GdalFormat& format, rstPixelType type);
const char* whyNotBands(const GdalFormat& format, int32_t bands);  // what keeps the format from holding so many; null: nothing
const char* gdalMethod(rstResamplingTypes method);  // of overviews

}
