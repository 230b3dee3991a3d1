/*
 * Tells what each GDAL driver can do and translates formats, pixel types, compressions and
 * creation options between GDAL and the program. Two constant tables hold the differences between
 * drivers, and the lookups hand out pointers and references into them, which nobody has to free.
 * For a new file, a format is found by name or extension, canHold and whyNotBands say whether it
 * takes the pixels, and creationOptions makes the list of options, which adjustForLineLength
 * corrects once the width is known. Driver metadata is read through metadataItem, which prepares
 * GDAL first.
 */
#include "Modules/raster/gdal/GdalFormats.h"
#include <algorithm>
#include <cstring>
#include <mutex>
#include <string>
#include <utility>
#include <gdal_priv.h>
#include "Modules/raster/gdal/BigEndianFile.h"
#include "Modules/raster/gdal/GdalCache.h"
#include "Modules/raster/gdal/GdalGuards.h"
#include "Modules/raster/gdal/OpenFiles.h"
#include "frame/frame.h"
#include "os/gdalDrivers.h"

inline namespace tessarin {

namespace {

// Formats marked Never are recognized but not offered for writing. Extensions must be in lower
// case, because formatOfName lowers that of the file before it compares. Those without extensions
// are found by name or driver alone. Traits that are not listed keep the defaults of FormatTraits.
constexpr GdalFormat formats[] = {
    {L"TIFF", "GTiff", L"*.tif;*.tiff;*.tff", GdalFormat::InPlace,
     {.keepsLevelsInside = true, .growsWithEdits = true, .keepsRotatedGeoTransform = true, .mergesSideCar = true}},
    {L"COG", "COG", L"", GdalFormat::ByCopy, {.copyKeepsLevels = true}},
    {L"IMAGINE Image", "HFA", L"*.img", GdalFormat::InPlace,
     {.headers = {"ige"},  // pixels of a large one
      .parts = {"ige"},  // a copy made by hand refers to that of the original
      .keepsEachNoData = true, .keepsLevelsInside = true, .findsLevelsByName = true, .restoresItems = true, .cannotLoseReference = true,
      .changesReferences = true}},
    {L"BMP", "BMP", L"*.bmp", GdalFormat::InPlace, {.parts = {"bpw"}, .maxBands = 3, .putsWorldFileFirst = true}},
    {L"PNG", "PNG", L"*.png", GdalFormat::ByCopy,
     {.isSelfContained = true, .maxBands = 4, .compression = L"DEFLATE", .copyLosesNothing = true, .putsWorldFileFirst = true}},
    {L"GIF", "GIF", L"*.gif", GdalFormat::ByCopy,
     {.isSelfContained = true, .maxBands = 1, .compression = L"LZW", .copyLosesNothing = true, .putsWorldFileFirst = true}},
    {L"JPEG", "JPEG", L"*.jpg;*.jpeg;*.jpe", GdalFormat::ByCopy,
     {.isSelfContained = true, .maxBands = 4, .maxBytes = 1, .compression = L"JPEG"}},
    {L"JP2", "JP2OpenJPEG", L"*.jp2;*.j2k", GdalFormat::ByCopy,
     {.isSelfContained = true, .maxBytes = 2, .lossless = {"REVERSIBLE=YES", "QUALITY=100"}, .copyLosesNothing = true}},
    {L"BIL", "EHdr", L"*.bil;*.flt", GdalFormat::InPlace,
     {.headers = {"hdr", "prj"}, .parts = {"blw", "bpw", "bqw", "ftw"}, .endsWithLastRow = true, .restoresItems = true,
      .changesReferences = true, .putsWorldFileFirst = true}},
    {L"ENVI", "ENVI", L"*.dat", GdalFormat::InPlace,
     {.headers = {"hdr"}, .restoresItems = true, .changesReferences = true, .losesColors = true}},
    {L"MRF", "MRF", L"*.mrf", GdalFormat::ByCopy,
     {.parts = {"idx", "ppg", "pjg", "pzp", "psz", "til", "lrc"}, .spoilsMaskedJpeg = true, .lossless = {"COMPRESS=DEFLATE"}}},
    {L"NITF", "NITF", L"*.ntf;*.nitf;*.nsf", GdalFormat::InPlace},
    {L"DTED", "DTED", L"*.dt0;*.dt1;*.dt2", GdalFormat::Never},
    {L"RPFTOC", "RPFTOC", L"*.toc", GdalFormat::Never},
    {L"GRID", "AIG", L"", GdalFormat::Never, {.isFolder = true}},
    {L"NetCDF", "netCDF", L"*.nc;*.nc4", GdalFormat::ByCopy, {.hasVariables = true, .needsFillValue = true, .readsSideCarInPart = true}},
    {L"Zarr", "Zarr", L"*.zarr", GdalFormat::ByCopy,
     {.isFolder = true, .hasVariables = true, .needsFillValue = true, .deflate = "ZLIB", .sizesBlocksByAxis = true,
      .nameOption = "ARRAY_NAME", .readsSideCarInPart = true}},
};

// Drivers that have no format name in the product family
constexpr struct { const char* driver; FormatTraits traits; } others[] = {
    {"VRT", {.listsSources = true}},
    {"MEM", {.keepsRotatedGeoTransform = true}},
    {"GPKG", {.readsSideCarInPart = true}},
    {"MBTiles", {.readsSideCarInPart = true}},
    {"RRASTER", {.readsSideCarInPart = true}},
    {"VICAR", {.readsSideCarInPart = true}},
};

// Empty if the driver or the item does not exist, so callers find no option and no type in it.
std::string metadataItem(const GdalFormat& format, const char* name) {
    prepareGdal();
    // The text belongs to GDAL. It is copied into the result before the lock is released.
    const std::lock_guard lock(OpenFiles::Get().optionsMutex);
    const GDALDriverH driver = GDALGetDriverByName(format.driver);
    const char* text = driver ? GDALGetMetadataItem(driver, name, nullptr) : nullptr;
    return text ? text : "";
}

// The quotes are part of the search, so QUALITY is not found in the name JPEG_QUALITY. GDAL may
// use either kind.
bool hasOption(const std::string& list, const char* name) {  // <Option name='COMPRESS' …>
    return strcasestr(list.c_str(), (std::string("name='") + name + "'").c_str())
           || strcasestr(list.c_str(), (std::string("name=\"") + name + "\"").c_str());
}

// GDAL writes a byte for each pixel and band, and the last row first, whatever the header says.
bool isPlainBitmap(const char* path) {
    uint8_t header[34];
    BigEndianFile file(path);
    if (!file || !file.Read(header, sizeof header)) return false;
    const bool isShort = header[14] == 12;  // of OS/2: sizes have two bytes, and nothing is compressed
    // A height with its highest bit set is negative and means that the first row comes first: -100
    // is 0xFFFFFF9C, its top byte 0xFF is not below 0x80, and the file is refused.
    const int bits = header[isShort ? 24 : 28], topOfHeight = header[isShort ? 21 : 25], packing = isShort ? 0 : header[30];
    return (bits == 8 || bits == 24) && topOfHeight < 0x80 && !packing;
}

}

std::span<const GdalFormat> gdalFormats() { return formats; }

// Ignores case and knows two other names, JPG and TIFF+. Null if there is no such format.
const GdalFormat* findGdalFormat(const wchar_t* name) {
    if (CompareNoCase(name, L"JPG") == 0) name = L"JPEG";
    if (CompareNoCase(name, L"TIFF+") == 0) name = L"TIFF";
    for (const GdalFormat& format : formats)
        if (CompareNoCase(name, format.name) == 0) return &format;
    return nullptr;
}

// Considers only formats that can be written: a name that ends in .dt1 gives null, although DTED
// is in the table.
const GdalFormat* formatOfName(const wchar_t* file) {
    const String extension = FileSystemPath(file).GetExtension(false).MakeLower();
    for (const GdalFormat& format : formats)
        if (format.writing != GdalFormat::Never && !extension.IsEmpty())
            for (const String& formatExtension : DelimitedList(format.extensions, L"*.;"))
                if (formatExtension == extension) return &format;
    return nullptr;
}

HRESULT refuseFormat(const wchar_t* name) {
    String detail(name), separator(L"; available: ");
    // The exchange gives "; available: " before the first name and ", " before the others.
    for (const GdalFormat& format : formats)
        if (format.writing != GdalFormat::Never) detail += std::exchange(separator, L", ") + format.name;
    return RasterUtil::ChainError(E_INVALIDARG, IRasterDataset::iid, L"", L"Unknown format", detail);
}

// COG must be caught before the loop, which would find its own entry in the table. Drivers that
// are not in the table go by their own name.
String formatOfDriver(const char* driver) {
    if (std::strcmp(driver, "COG") == 0) return L"TIFF";
    if (std::strcmp(driver, "BIGGIF") == 0) return L"GIF";  // which reads the large ones
    for (const GdalFormat& format : formats)
        if (std::strcmp(driver, format.driver) == 0) return format.name;
    return String(driver);
}

bool isWrittenInPlace(GDALDataset& dataset) {
    // GDAL 3.13 also reports the layout of files that have it by chance. This item is in the file.
    const char* const mark = dataset.GetMetadataItem("GDAL_STRUCTURAL_METADATA", "TIFF");
    // While the mark says NO, the file has a layout for the cloud that edits in place would break.
    // A driver without an entry in the table is not written in place either.
    const GdalFormat* const format = dataset.GetDriver() ? findGdalFormat(formatOfDriver(dataset.GetDriver()->GetDescription())) : nullptr;
    return format && format->writing == GdalFormat::InPlace && !(mark && std::strstr(mark, "INCOMPATIBLE_EDITION=NO"))
           && (!isOfDriver(dataset, "BMP") || isPlainBitmap(dataset.GetDescription()));
}

// Always gives a valid reference: drivers in neither table get the defaults, which are static and
// so outlive the call.
const FormatTraits& traitsOf(const std::string& driver) {
    static constexpr FormatTraits defaults;
    for (const GdalFormat& format : formats)
        if (driver == format.driver) return format.traits;
    for (const auto& other : others)
        if (driver == other.driver) return other.traits;
    return defaults;
}

const FormatTraits& traitsOf(GDALDataset& dataset) { return traitsOf(dataset.GetDriver() ? dataset.GetDriver()->GetDescription() : ""); }

bool isOfDriver(GDALDataset& dataset, const char* driver) {
    return dataset.GetDriver() && EQUAL(dataset.GetDriver()->GetDescription(), driver);
}

// May be called before each use of GDAL; the settings are made once, after the drivers are
// registered. A value that the user has configured stays.
void prepareGdal() {
    RegisterGdalDrivers();
    static std::once_flag once;
    std::call_once(once, [] {
        installGdalGuards();
        limitCache();
        // Reading a compressed file creates no properties file next to it.
        if (!CPLGetConfigOption("CPL_VSIL_GZIP_WRITE_PROPERTIES", nullptr)) CPLSetConfigOption("CPL_VSIL_GZIP_WRITE_PROPERTIES", "NO");
    });
}

// The second value is the number of bits where a pixel needs less than a byte, the third marks
// signed bytes that GDAL can only store as Byte. Types without a counterpart give GDT_Unknown,
// which canHold refuses.
GdalPixels gdalPixels(rstPixelType type) {
    // Asked by name at run time, so the code also compiles where GDAL has no constant for it.
    static const GDALDataType signedBytes = GDALGetDataTypeByName("Int8");  // GDAL 3.6 has no such type
    switch (type) {
    case rstPixelU1: return {GDT_Byte, 1};
    case rstPixelU2: return {GDT_Byte, 2};
    case rstPixelU4: return {GDT_Byte, 4};
    case rstPixelU8: return {GDT_Byte};
    case rstPixelS8: return signedBytes == GDT_Unknown ? GdalPixels{GDT_Byte, 0, true} : GdalPixels{signedBytes};
    case rstPixelU16: return {GDT_UInt16};
    case rstPixelS16: return {GDT_Int16};
    case rstPixelU32: return {GDT_UInt32};
    case rstPixelS32: return {GDT_Int32};
    case rstPixelF32: return {GDT_Float32};
    case rstPixelF64: return {GDT_Float64};
    case rstPixelC16: return {GDT_CInt16};
    case rstPixelC32: return {GDT_CInt32};
    case rstPixelC64: return {GDT_CFloat32};
    case rstPixelC128: return {GDT_CFloat64};
    default: return {};
    }
}

rstPixelType pixelTypeOf(GDALRasterBand* band) {
    const GDALDataType type = band->GetRasterDataType();
    if (type != GDT_Byte) return pixelTypeOf(type);
    const char* bits = band->GetMetadataItem("NBITS", "IMAGE_STRUCTURE");
    // Where GDAL has Int8, signed bytes arrive as a type of their own, and the item is not asked
    // for.
    const char* pixelType = gdalPixels(rstPixelS8).signedByte ? band->GetMetadataItem("PIXELTYPE", "IMAGE_STRUCTURE") : nullptr;
    if (pixelType && EQUAL(pixelType, "SIGNEDBYTE")) return rstPixelS8;
    // Without NBITS, a byte has 8 bits. There is no type of three bits, so these become U4; five
    // to seven become U8.
    switch (bits ? std::atoi(bits) : 8) {
    case 1: return rstPixelU1;
    case 2: return rstPixelU2;
    case 3: case 4: return rstPixelU4;
    default: return rstPixelU8;
    }
}

rstPixelType pixelTypeOf(GDALDataType type) {
    switch (type) {
    case GDT_Byte: return rstPixelU8;
    case GDT_UInt16: return rstPixelU16;
    case GDT_Int16: return rstPixelS16;
    case GDT_UInt32: return rstPixelU32;
    case GDT_Int32: return rstPixelS32;
    case GDT_Float32: return rstPixelF32;
    case GDT_CInt16: return rstPixelC16;
    case GDT_CInt32: return rstPixelC32;
    case GDT_CFloat32: return rstPixelC64;
    case GDT_CFloat64: return rstPixelC128;
    // Float64 comes here as well and is found by its 8 bytes. Integers of 64 bits also become F64,
    // which is exact only up to 2^53.
    default:  // Int8 and Float16, which GDAL 3.6 does not know, and 64-bit integers
        const int bytes = GDALGetDataTypeSizeBytes(type);
        return bytes == 1 ? rstPixelS8 : bytes == 2 ? rstPixelF32 : rstPixelF64;
    }
}

const char* gdalMethod(rstResamplingTypes method) {
    switch (method) {
    case rstResampleBilinear: case rstResampleBilinearPlus: return "BILINEAR";
    case rstResampleCubic: return "CUBIC";
    case rstResampleMajority: return "MODE";
    case rstResampleGaussBlur: case rstResampleGaussBlurPlus: return "GAUSS";
    case rstResampleAverage: return "AVERAGE";
    default: return "NEAREST";
    }
}

// If the dataset names no compression, the driver's usual one is the answer. Names that are not in
// the list below are returned as GDAL spells them.
String compressionOf(GDALDatasetH dataset) {
    const char* text = GDALGetMetadataItem(dataset, "COMPRESSION", "IMAGE_STRUCTURE");
    if (!text) {
        const char* driver = GDALGetDescription(GDALGetDatasetDriver(dataset));
        return STARTS_WITH_CI(driver, "JP2") ? L"JPEG2000" : traitsOf(driver).compression;  // there are several such drivers
    }
    static constexpr struct { const char* gdal; const wchar_t* name; } names[] = {
        {"YCbCr JPEG", L"JPEG_YCBCR"}, {"PACKBITS", L"PackBits"}, {"CCITTFAX3", L"CCITT Group 3"}, {"CCITTFAX4", L"CCITT Group 4"},
        {"CCITTRLE", L"RLE"}, {"LERC_DEFLATE", L"LERC"}, {"LERC_ZSTD", L"LERC"}, {"JP2000", L"JPEG2000"}};
    for (const auto& [gdal, name] : names)
        if (EQUAL(text, gdal)) return name;
    return String(text);
}

// The end is compared because GDAL also says "YCbCr JPEG". LERC loses something only with an error
// above 0: "0.01" is lossy, "0" or null is not.
bool isLossyCompression(const char* method, const char* greatestError) {
    const std::string name = CPLString(method ? method : "").toupper();
    return name.ends_with("JPEG") || name == "WEBP" || name == "JXL"
           || (name.starts_with("LERC") && greatestError && CPLAtof(greatestError) > 0);
}

// A lossy compression can shift pixels away from the NoData value. formatOfDriver gives TIFF for
// COG too, so both are judged by their COMPRESS option. No greatest error is passed, so LERC does
// not count.
bool changesNoData(const GdalFormat& format, const CPLStringList& options) {
    if (formatOfDriver(format.driver) == L"TIFF") return isLossyCompression(options.FetchNameValue("COMPRESS"), nullptr);
    return EQUAL(format.driver, "JPEG");
}

bool canHold(const GdalFormat& format, rstPixelType type) {
    const GdalPixels pixels = gdalPixels(type);
    if (pixels.type == GDT_Unknown) return false;
    // The list is split into words, so that Int16 is not found inside UInt16 or CInt16.
    const CPLStringList types(CSLTokenizeString2(metadataItem(format, GDAL_DMD_CREATIONDATATYPES).c_str(), " ", 0));
    if (types.FindString(GDALGetDataTypeName(pixels.type)) < 0) return false;
    if (bytesPerPixel(type) > format.traits.maxBytes) return false;
    if (EQUAL(format.driver, "netCDF") && type == rstPixelS8) return false;  // would be read back as unsigned
    // Where GDAL has no Int8, creationOptions marks signed bytes with PIXELTYPE, so the driver
    // must know that option.
    return type != rstPixelS8 || hasOption(metadataItem(format, GDAL_DMD_CREATIONOPTIONLIST), "PIXELTYPE");
}

const char* whyNotBands(const GdalFormat& format, int32_t bands) {
    if (EQUAL(format.driver, "JPEG") && bands != 1 && bands != 3) return "a JPEG image has one band or three";
    if (EQUAL(format.driver, "GIF") && bands != 1) return "a GIF image has one band";
    if (format.traits.hasVariables && bands != 1) return "each variable can only have one band";
    return nullptr;
}

// The compression must suit the pixels, whatever was requested: fax takes one band at a time, JPEG four, and LERC several of floats only if
// none has a NaN. set: changes an option, if the driver supports it.
template <class Set>
static void adjustForPixelType(const GdalFormat& format, rstPixelType type, int32_t bands, const CPLStringList& options, const Set& set) {
    const GdalPixels pixels = gdalPixels(type);
    const bool tiff = EQUAL(format.driver, "GTiff"), cog = EQUAL(format.driver, "COG");
    // Taken from the finished list, so that options of the user count too.
    const std::string method = CPLString(options.FetchNameValueDef("COMPRESS", "NONE")).toupper();
    const bool areTooMany = (method.starts_with("CCITT") && bands > 1) || (method == "JPEG" && bands > 4);
    const bool isLerc = method.starts_with("LERC"), isUnknownToLerc = pixels.bits || GDALDataTypeIsComplex(pixels.type);
    // The comparison takes F32 and all types after it in the enumeration, so their order matters
    // here. Fax with three bands, or JPEG with five, gets separate bands.
    if ((!cog && areTooMany) || (tiff && isLerc && bands > 1 && type >= rstPixelF32)) set("INTERLEAVE", "BAND");
    if ((cog && areTooMany) || ((tiff || cog) && isLerc && isUnknownToLerc)) set("COMPRESS", "DEFLATE");  // COGs always pack bands together
    // With several threads, pixels that a compression cannot hold are lost without an error, or each thread reports it to the program.
    // These hold all; JPEG holds bytes, except in long lines, and WEBP 8-bit images of three or four bands.
    constexpr std::string_view holdAll[] = {"NONE", "DEFLATE", "LZW", "ZSTD", "LZMA"};
    // Looks at INTERLEAVE after the line above may have changed it.
    const bool isPhoto = type == rstPixelU8 && (bands == 3 || bands == 4) && !EQUAL(options.FetchNameValueDef("INTERLEAVE", ""), "BAND");
    const bool holdsAll = isLerc || std::ranges::find(holdAll, method) != std::end(holdAll) || (method == "JPEG" && type == rstPixelU8)
                          || (method == "WEBP" && isPhoto);
    // A forked process has only the thread that called fork, so worker threads cannot be relied on
    // there.
    if (isForked() || !holdsAll) set("NUM_THREADS", "1");
}

// Later settings replace earlier ones: first what the pixels need, then compression and tiles of
// the definition, then the user's own options, and last the corrections.
CPLStringList creationOptions(const GdalFormat& format, rstPixelType type, int32_t bands, IRasterStorageDef* definition) {
    const std::string list = metadataItem(format, GDAL_DMD_CREATIONOPTIONLIST);
    const GdalPixels pixels = gdalPixels(type);
    const bool tiff = EQUAL(format.driver, "GTiff"), cog = EQUAL(format.driver, "COG");
    CPLStringList options;
    // Options that the driver does not list are dropped, so one sequence of calls serves all
    // drivers, even where they have different names for the same thing.
    const auto set = [&](const char* name, const char* value) { if (hasOption(list, name)) options.SetNameValue(name, value); };
    if (pixels.bits) set("NBITS", CPLSPrintf("%d", pixels.bits));
    if (pixels.signedByte) set("PIXELTYPE", "SIGNEDBYTE");
    if (tiff || cog) set("BIGTIFF", "IF_SAFER");
    set("NUM_THREADS", CPLGetConfigOption("GDAL_NUM_THREADS", "ALL_CPUS"));
    if (tiff && bands > 3) set("ALPHA", "NO");  // a fourth band may be infrared: transparency is a band named "Alpha"
    // Without a definition, the format's lossless options are used and the rest is left to the
    // driver.
    if (!definition) {
        for (const char* option : format.traits.lossless) options.AddString(option);
        return options;
    }

    // These values stay if the definition does not set them.
    norvRasterCompressionType compression = norvCompressionNone;
    int32_t quality = 75, tileWidth = 0, tileHeight = 0;
    VARIANT_BOOL tiled = VARIANT_FALSE;
    definition->get_CompressionType(&compression);
    definition->get_CompressionQuality(&quality);
    definition->get_TileWidth(&tileWidth);
    definition->get_TileHeight(&tileHeight);
    definition->get_Tiled(&tiled);
    VARIANT_BOOL isQualityPut = VARIANT_FALSE;
    if (const auto state = query<IRasterStorageQuality>(definition)) state->get_IsQualityPut(&isQualityPut);

    // A method that the driver does not list becomes DEFLATE. The result tells whether it was
    // listed, so that a quality is set only for the method it belongs to.
    const auto compress = [&](const char* method) {
        const bool isListed = list.find(std::string("<Value>") + method + "</Value>") != std::string::npos;
        set("COMPRESS", isListed ? method : "DEFLATE");
        return isListed;
    };
    const auto compressAsFax = [&](const char* method) {  // which supports only lines of single bits
        compress(type == rstPixelU1 ? method : "DEFLATE");
    };
    switch (compression) {
    // These two compress by default, so they must be told not to.
    case norvCompressionNone: if (cog || EQUAL(format.driver, "MRF")) set("COMPRESS", "NONE"); break;
    case norvCompressionJPEG: case norvCompressionJPEGYCbCr:
        if (type != rstPixelU8) compress("DEFLATE");
        else if (compress("JPEG")) {
            set("JPEG_QUALITY", CPLSPrintf("%d", quality));
            set("QUALITY", CPLSPrintf("%d", quality));
            if (compression == norvCompressionJPEGYCbCr && bands == 3 && tiff) set("PHOTOMETRIC", "YCBCR"), set("INTERLEAVE", "PIXEL");
        }
        break;
    case norvCompressionLERC:
        // For LERC the quality is the greatest error. It counts only if somebody put it, else the
        // default of 75 would let pixels be wrong by 75.
        if (compress("LERC")) set("MAX_Z_ERROR", CPLSPrintf("%d", isQualityPut ? quality : 0));
        break;
    case norvCompressionPackBits: compress("PACKBITS"); break;
    case norvCompressionLZW: compress("LZW"); break;
    case norvCompressionCCITTG3: compressAsFax("CCITTFAX3"); break;
    case norvCompressionCCITTG4: compressAsFax("CCITTFAX4"); break;
    case norvCompressionCCITTRLE: compressAsFax("CCITTRLE"); break;
    default: compress("DEFLATE");
    }
    if (compression != norvCompressionNone) set("COMPRESSED", "YES");  // HFA has one method
    if (EQUAL(format.driver, "JP2OpenJPEG")) {
        // Lossless unless a quality was put or the compression implies a loss. The quality of 100
        // goes on to the QUALITY option below, so this must come first.
        const bool lossy = isQualityPut || compression == norvCompressionJPEG || compression == norvCompressionJPEGYCbCr
                           || compression == norvCompressionJPEG2000;
        if (!lossy) quality = 100;
        if (quality >= 100) set("REVERSIBLE", "YES");
    }
    if (!cog && !tiff) set("QUALITY", CPLSPrintf("%d", quality));
    if (cog) {
        rstResamplingTypes method = rstResampleNearest;
        definition->get_PyramidResamplingMethod(&method);
        set("OVERVIEW_RESAMPLING", gdalMethod(method));
    }

    if (tiled && tileWidth > 0 && tileHeight > 0) {
        // TIFF wants tile sides that are multiples of 16: 250 gives (250 + 15) / 16 * 16 = 256.
        const auto side = [](int32_t size) { return std::string(CPLSPrintf("%d", (size + 15) / 16 * 16)); };
        set("TILED", "YES");
        set("BLOCKXSIZE", side(tileWidth).c_str());
        set("BLOCKYSIZE", side(tileHeight).c_str());
        // Here the rows come first, and the sizes are not rounded. Drivers with a single number
        // for both sides get one only if the tile is square.
        if (format.traits.sizesBlocksByAxis) set("BLOCKSIZE", CPLSPrintf("%d,%d", tileHeight, tileWidth));
        else if (tileWidth == tileHeight) set("BLOCKSIZE", side(tileWidth).c_str());
    }

    BString userOptions;
    definition->get_CreationOptions(&userOptions);
    // Outlives the loop, because a comma also splits values: "BLOCKSIZE=512,256" arrives as
    // "BLOCKSIZE=512" and "256". The second part has no equals sign and is joined to the option
    // named before it.
    std::string name;
    for (const String& option : DelimitedList(userOptions, L";,")) {
        const int32_t equals = option.Find(L'=');
        const std::string value = option.Mid(equals + 1).Trim().ToUtf8();
        if (equals > 0) set((name = option.Left(equals).Trim().ToUtf8()).c_str(), value.c_str());
        else if (format.traits.sizesBlocksByAxis && EQUAL(name.c_str(), "BLOCKSIZE"))  // "512,256"
            set("BLOCKSIZE", CPLSPrintf("%s,%s", options.FetchNameValue("BLOCKSIZE"), value.c_str()));
    }
    // Some drivers have another name for it, such as ZLIB. After the user's options, so that their
    // DEFLATE is translated too.
    if (EQUAL(options.FetchNameValueDef("COMPRESS", ""), "DEFLATE")) set("COMPRESS", format.traits.deflate);
    const char* const blockSize = options.FetchNameValue("BLOCKSIZE");
    // One number stands for both axes: "512" becomes "512,512".
    if (format.traits.sizesBlocksByAxis && blockSize && !std::strchr(blockSize, ','))
        set("BLOCKSIZE", CPLSPrintf("%s,%s", blockSize, blockSize));

    // Must be last, since it judges the compression and interleaving that came out of all the
    // steps above.
    adjustForPixelType(format, type, bands, options, set);
    return options;
}

// To be called with the result of creationOptions, as it reads the final compression and tiling.
void adjustForLineLength(const GdalFormat& format, int32_t columns, CPLStringList& options) {
    if (!EQUAL(format.driver, "GTiff")) return;
    const std::string method = CPLString(options.FetchNameValueDef("COMPRESS", "")).toupper();
    // The line that the compression sees is that of a tile, 256 if no width is given, or else the
    // whole row. An untiled JPEG of 70000 columns exceeds 65500 and gets one thread; in tiles of
    // 256 it does not. Fax with 1728 columns (54 * 32) becomes CCITTFAX4, with 1730 it stays as it
    // is.
    const int32_t length = options.FetchBool("TILED", false) ? std::atoi(options.FetchNameValueDef("BLOCKXSIZE", "256")) : columns;
    // With several threads, longer ones would be lost without an error.
    if ((method == "JPEG" && length > 65500) || (method == "WEBP" && length > 16383)) options.SetNameValue("NUM_THREADS", "1");
    // The other fax compressions cannot be read back with lines of such a length if each pixel differs from the previous one.
    if (method.starts_with("CCITT") && length % 32 == 0) options.SetNameValue("COMPRESS", "CCITTFAX4");
}

}
