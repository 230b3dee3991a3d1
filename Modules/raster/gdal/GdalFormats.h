// Format names of the product family and their GDAL drivers: their peculiarities, pixel types and creation options.
#pragma once
#include <initializer_list>
#include <span>
#include <string>
#include <gdal.h>
#include <cpl_string.h>
#include "platform.h"
class GDALDataset;
class GDALRasterBand;

inline namespace tessarin {

// How GDAL treats a format differently from most. New peculiarities belong here; the parts query them with traitsOf.
struct FormatTraits {
    using Texts = std::initializer_list<const char*>;

    // Its files
    bool isFolder = false;
    bool isSelfContained = false;  // a single file that can be read under any name: testing a renamed one would decompress all of it
    bool listsSources = false;  // GDAL's list of its files includes those that it only refers to
    Texts headers = {};  // extensions of files that a new raster treats as its own: a.hdr of a.bil
    Texts parts = {};  // extensions of files that GDAL may omit from its list

    // Its pixels
    int32_t maxBands = INT32_MAX;
    int32_t maxBytes = INT32_MAX;  // of a pixel: GDAL truncates longer ones, or writes what it cannot read again
    bool hasVariables = false;  // of one band each, which may have slices
    bool needsFillValue = false;  // a value that no valid pixel has: otherwise missing ones get the format's default
    bool keepsEachNoData = false;  // otherwise other programs see one value for all bands
    bool keepsLevelsInside = false;
    bool findsLevelsByName = false;  // GDAL finds levels by the name of their band
    bool endsWithLastRow = false;  // the file ends after the last row that was written: if more should follow, it cannot be read
    bool growsWithEdits = false;  // changed blocks are appended: if the disk is full, the file is lost
    bool spoilsMaskedJpeg = false;  // damages all pixels if a mask marks some as missing
    const wchar_t* compression = L"None";  // if GDAL reports none
    const char* deflate = "DEFLATE";  // its name for this compression
    bool sizesBlocksByAxis = false;  // BLOCKSIZE has the rows and the columns of a block, otherwise one number for both
    Texts lossless = {};  // creation options, if the default changes pixels or does not support all of them

    // Formats that only copy
    bool copyLosesNothing = false;  // the format stores all pixels exactly, unless its compression is lossy
    bool copyKeepsLevels = false;
    const char* nameOption = nullptr;  // creation option for the name of the array inside, which is otherwise that of the unfinished file

    // Everything except pixels
    bool restoresItems = false;  // deleted items are there again when the file is opened
    bool cannotLoseReference = false;  // GDAL fails to remove it
    bool changesReferences = false;  // some spatial references are changed: these are also stored in the side-car
    bool losesColors = false;  // accepts a colormap, but does not write it
    bool keepsRotatedGeoTransform = false;  // stores a rotated geotransform; others accept one but lose it, or ignore one in the side-car
    // GDAL reads a world file before all other georeferencing, or does not list it among the raster's files. If that changes the
    // georeferencing of a renamed or copied image, the image gets a world file of its own.
    bool putsWorldFileFirst = false;
    bool readsSideCarInPart = false;
    bool mergesSideCar = false;  // otherwise a band's entry in the side-car hides the name, unit and scale in the file
};

struct GdalFormat {
    enum Writing { Never, ByCopy, InPlace };  // ByCopy: the driver only copies whole datasets
    const wchar_t* name;
    const char* driver;
    const wchar_t* extensions;  // "*.tif;*.tiff"; empty: identified by content
    Writing writing;
    FormatTraits traits = {};
};

std::span<const GdalFormat> gdalFormats();
const GdalFormat* findGdalFormat(const wchar_t* name);  // case-insensitive, also "JPG" and "TIFF+"; null if there is none
const GdalFormat* formatOfName(const wchar_t* file);  // for writing a file of this name; null if there is none
HRESULT refuseFormat(const wchar_t* name);  // reports that it is unknown: E_INVALIDARG
String formatOfDriver(const char* driver);  // the driver's own short name if the format has no name here
const FormatTraits& traitsOf(const std::string& driver);  // the defaults for unknown drivers
const FormatTraits& traitsOf(GDALDataset& dataset);
bool isOfDriver(GDALDataset& dataset, const char* driver);  // for work that only one driver needs; differences between formats are traits
bool isWrittenInPlace(GDALDataset& dataset);  // not a cloud-optimised TIFF, which would lose its order, nor a BMP that GDAL damages

void prepareGdal();  // drivers, cache and threads: call it before every use

struct GdalPixels {  // how GDAL stores a pixel type
    GDALDataType type = GDT_Unknown;
    int32_t bits = 0;  // of a byte, if fewer than 8 are used
    bool signedByte = false;
};
GdalPixels gdalPixels(rstPixelType type);  // GDT_Unknown for raw and packed types
rstPixelType pixelTypeOf(GDALDataType type);
rstPixelType pixelTypeOf(GDALRasterBand* band);  // bytes may be signed or hold fewer bits

bool isLossyCompression(const char* method, const char* greatestError);  // as GDAL calls them; null: none
bool changesNoData(const GdalFormat& format, const CPLStringList& options);  // by lossy compression: a mask must indicate missing pixels
String compressionOf(GDALDatasetH dataset);  // "LZW", "None", ... as in storage definitions

// Only options that the driver lists; a compression that does not suit the pixels is replaced by one that does.
CPLStringList creationOptions(const GdalFormat& format, rstPixelType type, int32_t bands, IRasterStorageDef* definition);
void adjustForLineLength(const GdalFormat& format, int32_t columns, CPLStringList& options);  // some compressions depend on it
bool canHold(const GdalFormat& format, rstPixelType type);
const char* whyNotBands(const GdalFormat& format, int32_t bands);  // why the format cannot hold so many; null: it can
const char* gdalMethod(rstResamplingTypes method);  // of overviews

}
