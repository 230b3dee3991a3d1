// Format names of the family and the GDAL drivers behind them: what these do otherwise, their pixel types and creation options.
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

// What GDAL does otherwise with a format than with most. Whoever learns of such a habit puts it here, and the parts ask for it.
struct FormatTraits {
    using Texts = std::initializer_list<const char*>;

    // Its files
    bool isFolder = false;
    bool isOnePicture = false;  // in one file that can be read under any name: to try it would unpack all of that
    bool listsSources = false;  // among its own files: what it only shows
    Texts headers = {};  // endings of files that a new raster takes for its own: a.hdr of a.bil
    Texts parts = {};  // endings of files that GDAL may leave out when it lists them

    // Its pixels
    int32_t maxBands = INT32_MAX;
    int32_t maxBytes = INT32_MAX;  // of a pixel: GDAL cuts longer ones, or writes what it cannot read again
    bool hasVariables = false;  // of one band each, which may have slices
    bool needsFillValue = false;  // that no pixel has: else missing ones get the format's own
    bool keepsEachNoData = false;  // else other programs see one value for all bands
    bool keepsLevelsInside = false;
    bool findsLevelsByName = false;  // of their band
    bool endsWithLastRow = false;  // that was written: where more should follow, the file is not read
    bool growsWithEdits = false;  // changed blocks go behind its end: without room for them it is lost
    bool spoilsMaskedJpeg = false;  // all pixels, where a mask tells that some are missing
    const wchar_t* compression = L"None";  // where GDAL tells none
    const char* deflate = "DEFLATE";  // what it calls this compression
    bool sizesBlocksByAxis = false;  // BLOCKSIZE has the rows and the columns of a block: else one number for both
    Texts lossless = {};  // creation options, where the usual way changes pixels or does not take all of them

    // Formats that only copy
    bool copyLosesNothing = false;  // when the file is written once more, unless its compression is lossy
    bool copyKeepsLevels = false;
    const char* nameOption = nullptr;  // creation option for the name inside: else that is the one of the unfinished file

    // What is not pixels
    bool bringsItemsBack = false;  // what was taken away is there again when the file is opened
    bool cannotLoseReference = false;  // GDAL fails to take it away
    bool changesReferences = false;  // some of them: these stand beside the file, too
    bool losesColors = false;  // takes a colormap, and writes none
    bool keepsTurnedPlace = false;  // others take a turned geotransform and forget it, or look for none beside the file
    bool putsWorldFileFirst = false;  // before all else that tells the place, or has one that GDAL does not list
    bool readsSideCarInPart = false;
    bool mergesSideCar = false;  // else an entry of a band there hides the name, unit and scale that the file tells
};

struct GdalFormat {
    enum Writing { Never, ByCopy, InPlace };  // ByCopy: the driver only copies whole datasets
    const wchar_t* name;
    const char* driver;
    const wchar_t* extensions;  // "*.tif;*.tiff"; empty: the content tells
    Writing writing;
    FormatTraits traits = {};
};

std::span<const GdalFormat> gdalFormats();
const GdalFormat* findGdalFormat(const wchar_t* name);  // any letter case, "JPG" and "TIFF+" too; null when there is none
const GdalFormat* formatOfName(const wchar_t* file);  // that is written under such a name; null when there is none
HRESULT refuseFormat(const wchar_t* name);  // that there is no such one: E_INVALIDARG
String formatOfDriver(const char* driver);  // the driver's own short name when it is none of ours
const FormatTraits& traitsOf(const std::string& driver);  // the usual ones for drivers that nothing is known of
const FormatTraits& traitsOf(GDALDataset& dataset);
bool isOfDriver(GDALDataset& dataset, const char* driver);  // for work that only one driver needs; what formats do otherwise is a trait
bool isWrittenInPlace(GDALDataset& dataset);  // a cloud-optimised TIFF is not, since it would lose its order, nor a BMP that GDAL spoils

void prepareGdal();  // drivers, cache and threads: before every use

struct GdalPixels {  // how GDAL keeps a pixel type
    GDALDataType type = GDT_Unknown;
    int32_t bits = 0;  // of a byte, when fewer than 8 are used
    bool signedByte = false;
};
GdalPixels gdalPixels(rstPixelType type);  // GDT_Unknown for raw and packed types
rstPixelType pixelTypeOf(GDALDataType type);
rstPixelType pixelTypeOf(GDALRasterBand* band);  // bytes may be signed or hold fewer bits

bool isLossyCompression(const char* method, const char* greatestError);  // as GDAL calls them; null: none
bool changesNoData(const GdalFormat& format, const CPLStringList& options);  // by lossy compression: a mask has to tell what is missing
String compressionOf(GDALDatasetH dataset);  // "LZW", "None", ... as storage definitions know it

// Only options that the driver lists; a compression that does not suit the pixels becomes one that does.
CPLStringList creationOptions(const GdalFormat& format, rstPixelType type, int32_t bands, IRasterStorageDef* definition);
void adjustForLineLength(const GdalFormat& format, int32_t columns, CPLStringList& options);  // some compressions depend on it
bool canHold(const GdalFormat& format, rstPixelType type);
const char* whyNotBands(const GdalFormat& format, int32_t bands);  // what keeps the format from holding so many; null: nothing
const char* gdalMethod(rstResamplingTypes method);  // of overviews

}
