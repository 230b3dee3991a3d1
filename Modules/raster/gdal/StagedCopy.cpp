/*
 * Writes a raster by way of a stage, a temporary dataset that can still be changed before a driver
 * copies it to its final format. MakeStage creates an empty stage and MakeStageOf one from an
 * existing dataset; Write then adapts the stage and the options, copies to an unfinished file and
 * checks the result. The options are shared state: ChooseNoData and prepareCopy change them, so
 * they must run before CreateCopy. Write hands the name of the unfinished file to its caller only
 * on success, and removes the file otherwise.
 */
#include "Modules/raster/gdal/StagedCopy.h"
#include <algorithm>
#include <cmath>
#include <complex>
#include <functional>
#include <numeric>
#include "Modules/raster/gdal/FileItems.h"
#include "Modules/raster/gdal/GdalCache.h"
#include "Modules/raster/gdal/GdalErrors.h"
#include "Modules/raster/gdal/GdalSideCar.h"
#include "Modules/raster/gdal/Georeferencing.h"
#include "Modules/raster/gdal/RasterFiles.h"
#include "paths/PathStrings.h"
#include "paths/UnfinishedFiles.h"
#include "pixelops/noData.h"
#include "util/Helpers.h"
#include "yorb/yorb.h"

inline namespace tessarin {

namespace {

// In memory if there are few pixels, otherwise in a file that is deleted when it is closed.
template <class Make> GDALDatasetUniquePtr makeStage(int64_t pixels, rstPixelType type, Make&& make) {
    // 64 << 20 is 67,108,864 bytes. An image of 4096 x 4096 pixels with four bands of one byte
    // just fits in memory; one more row puts it into a file.
    constexpr int64_t maxInMemory = 64 << 20;  // bytes
    const bool isSmall = pixels * bytesPerPixel(type) <= maxInMemory;
    CPLStringList options;
    const std::string path = isSmall ? "" : AppendFile(GetTempPath(), GetUniqueName() + L".tif").ToUtf8();
    if (!isSmall)
        for (const char* option : {"TILED=YES", "SPARSE_OK=TRUE", "BIGTIFF=IF_SAFER", emptyBlocksOption}) options.AddString(option);
    GDALDatasetUniquePtr stage(make(*GetGDALDriverManager()->GetDriverByName(isSmall ? "MEM" : "GTiff"), path.c_str(), options));
    // This also runs if make returned null, so that a file begun by a failed attempt does not stay
    // behind.
    if (!isSmall) VSIUnlink(path.c_str());
    return stage;
}

// Copies the mask of a dataset if the driver has omitted it.
bool copyMask(GDALDataset& from, GDALDataset& to) {
    GDALRasterBand *source = from.GetRasterBand(1), *target = to.GetRasterBand(1);
    // True here means that there is nothing to do. The flags are compared as a whole, so a mask
    // that comes from an alpha band, which has a further flag, is not copied.
    if (source->GetMaskFlags() != GMF_PER_DATASET || target->GetMaskFlags() != GMF_ALL_VALID) return true;
    return to.CreateMaskBand(GMF_PER_DATASET) == CE_None
        && GDALRasterBandCopyWholeRaster(source->GetMaskBand(), target->GetMaskBand(), nullptr, cancellableProgress, nullptr) == CE_None;
}

// Indexed images need a colour for each value that a pixel has.
void completeColors(GDALRasterBand& band) {
    const GDALColorTable* colors = band.GetColorTable();
    if (!colors || colors->GetColorEntryCount() >= 256 || band.GetRasterDataType() != GDT_Byte) return;
    // Works on a copy because the band owns the table that it returns. With 200 colours, entries
    // 200 to 255 become opaque black and the first 200 stay as they are.
    GDALColorTable fullTable = *colors;
    const GDALColorEntry black{0, 0, 0, 255};
    for (int i = colors->GetColorEntryCount(); i < 256; ++i) fullTable.SetColorEntry(i, &black);
    band.GetDataset()->FlushCache(false);  // a TIFF accepts no new colours between pixels
    band.SetColorTable(&fullTable);
}

// Whether a file was written up to its end: some drivers do not check whether closing worked.
bool hasLastRow(const std::string& path) {
    const QuietGdal quiet;
    const GDALDatasetUniquePtr file(GDALDataset::Open(path.c_str(), GDAL_OF_RASTER));
    if (!file) return false;
    // The last row of the last band is read as a sample of the file's end. If the dataset has no
    // bands, the pointer is null and the file passes, as there is no row to read.
    GDALRasterBand* band = file->GetRasterBand(file->GetRasterCount());
    std::vector<double> row(size_t(file->GetRasterXSize()) * 2);  // complex pixels take two
    const GDALDataType type = band && GDALDataTypeIsComplex(band->GetRasterDataType()) ? GDT_CFloat64 : GDT_Float64;
    return !band
           || band->RasterIO(GF_Read, 0, band->GetYSize() - 1, band->GetXSize(), 1, row.data(), band->GetXSize(), 1, type, 0, 0, nullptr)
                  == CE_None;
}

bool hasNaN(GDALDataset& dataset) {
    int width = 0, height = 0;
    dataset.GetRasterBand(1)->GetBlockSize(&width, &height);
    std::vector<double> pixels;
    // Reads by the blocks of the first band, so that whole blocks are used at once. If the user
    // cancels, the loop ends and the answer is false, although later blocks were not examined.
    for (int y = 0; y < dataset.GetRasterYSize() && cancellableProgress(0, nullptr, nullptr); y += height)
        for (int x = 0; x < dataset.GetRasterXSize(); x += width)
            for (GDALRasterBand* band : dataset.GetBands()) {
                // Blocks at the right and lower edges are cut off: with 600 columns and blocks of
                // 256, the widths are 256, 256 and 88.
                const int columns = std::min(width, band->GetXSize() - x), rows = std::min(height, band->GetYSize() - y);
                pixels.resize(size_t(columns) * size_t(rows));
                // A failed read counts as NaN, which leads the caller to the compression that
                // copes with both.
                if (band->RasterIO(GF_Read, x, y, columns, rows, pixels.data(), columns, rows, GDT_Float64, 0, 0, nullptr) != CE_None
                    || std::any_of(pixels.begin(), pixels.end(), [](double pixel) { return std::isnan(pixel); }))
                    return true;
            }
    return false;
}

// If some pixels are missing, some compressions cannot be read again, or damage all pixels: they are replaced by DEFLATE.
void avoidUnsafeCompression(const GdalFormat& format, GDALDataset& source, CPLStringList& options) {
    const char* const method = options.FetchNameValueDef("COMPRESS", "");
    GDALRasterBand& band = *source.GetRasterBand(1);
    const bool isSpoilt = format.traits.spoilsMaskedJpeg && EQUAL(method, "JPEG") && isMask(band.GetMaskFlags());
    // The prefix also covers variants such as LERC_DEFLATE. An INTERLEAVE that is set, whatever
    // its value, turns this case off.
    const bool isPackedLerc = STARTS_WITH_CI(method, "LERC") && !options.FetchNameValue("INTERLEAVE") && source.GetRasterCount() > 1;
    // hasNaN comes last because it may read all pixels; the cheaper conditions rule out most
    // formats and types before it.
    if (isSpoilt || (isPackedLerc && GDALDataTypeIsFloating(band.GetRasterDataType()) && hasNaN(source)))
        options.SetNameValue("COMPRESS", "DEFLATE");
}

}

// Changes both the options and the metadata of the source, so the source must be a dataset that
// may be modified. The compression is settled first, and adjustForLineLength then sees the final
// choice.
void prepareCopy(const GdalFormat& format, GDALDataset& source, const std::string& file, CPLStringList& options) {
    avoidUnsafeCompression(format, source, options);
    adjustForLineLength(format, source.GetRasterXSize(), options);
    if (format.traits.nameOption) {
        // CPLGetBasename drops the folder and the extension, so a finished name "/data/a:b.x"
        // gives "a_b".
        const CPLString name = CPLString(CPLGetBasename(finishedName(file).c_str())).replaceAll(':', '_');  // which GDAL refuses there
        options.SetNameValue(format.traits.nameOption, name.c_str());
    }
    const std::string reference = format.traits.changesReferences ? textOf(referenceOf(source.GetSpatialRef()).get()) : "";
    // An entry that is already there is kept, because it may describe the reference from before an
    // earlier change.
    if (changesReference(format.driver, reference) && !source.GetMetadataItem("SpatialReference", ownDomain))
        source.SetMetadataItem("SpatialReference", reference.c_str(), ownDomain);
    if (!EQUAL(format.driver, "netCDF")) return;
    for (GDALRasterBand* band : source.GetBands())  // GDAL looks for units there
        if (const std::string unit = band->GetUnitType(); !unit.empty()) band->SetMetadataItem("units", unit.c_str());
}

// There is no fill value for complex pixels that all programs read. If a block begins with a zero, its imaginary part becomes -0, so that
// GDAL writes the block.
static bool signZero(GDALAbstractMDArray*, const GUInt64* start, const size_t* count, GUInt64, GUInt64, void* array) {
    auto& pixels = *static_cast<GDALMDArray*>(array);
    const auto type = GDALExtendedDataType::Create(GDT_CFloat64);
    // The buffer needs the product of the counts over all dimensions: counts of 3, 256 and 256
    // give 196,608 pixels.
    std::vector<std::complex<double>> block(std::accumulate(count, count + pixels.GetDimensionCount(), size_t(1), std::multiplies<>()));
    if (!pixels.Read(start, count, nullptr, nullptr, type, block.data())) return false;
    if (block[0] != 0.0) return true;
    block[0] = {0, -0.0};
    return pixels.Write(start, count, nullptr, nullptr, type, block.data());
}

// Visits the arrays of a group and then its inner groups by recursion. Arrays of other types are
// skipped, since signZero reads and writes complex pixels.
static void keepComplexZeros(GDALGroup& group) {
    for (const std::string& name : group.GetMDArrayNames()) {
        const auto array = group.OpenMDArray(name);
        if (!array || !GDALDataTypeIsComplex(array->GetDataType().GetNumericDataType())) continue;
        std::vector<GUInt64> start, size;
        std::vector<size_t> block;
        for (const auto& dimension : array->GetDimensions()) start.push_back(0), size.push_back(dimension->GetSize());
        // The steps must equal the stored blocks. With larger steps signZero would mark only the
        // first of several blocks, and GDAL could omit the others.
        for (const GUInt64 length : array->GetBlockSize()) block.push_back(size_t(length));
        array->ProcessPerChunk(start.data(), size.data(), block.data(), signZero, array.get());
    }
    for (const std::string& name : group.GetGroupNames())
        if (const auto inner = group.OpenGroup(name)) keepComplexZeros(*inner);
}

// Needs a file that is already closed by its writer, as it opens it again for updating. The
// changes are complete when the dataset is closed at the end of this method. If the file cannot be
// opened, nothing happens here, and the caller has to notice the damage.
void keepZeros(const GdalFormat& format, rstPixelType type, const std::string& file) {
    if (!format.traits.isFolder || !GDALDataTypeIsComplex(gdalPixels(type).type)) return;
    const GDALDatasetUniquePtr dataset(GDALDataset::Open(file.c_str(), GDAL_OF_MULTIDIM_RASTER | GDAL_OF_UPDATE));
    if (dataset) keepComplexZeros(*dataset->GetRootGroup());
}

GDALDatasetUniquePtr StagedCopy::MakeStage(int32_t columns, int32_t rows, int32_t bands, rstPixelType type) {
    // The conversion comes before the multiplication: 50,000 x 50,000 pixels are 2,500,000,000,
    // more than 32 bits with a sign can hold.
    return makeStage(int64_t(columns) * rows * bands, type, [&](GDALDriver& driver, const char* path, CPLStringList& options) {
        const GdalPixels pixels = gdalPixels(type);
        if (pixels.signedByte) options.SetNameValue("PIXELTYPE", "SIGNEDBYTE");
        GDALDataset* const stage = driver.Create(path, columns, rows, bands, pixels.type, options.List());
        // GDAL numbers red, green and blue consecutively, so adding 0, 1 or 2 is enough. A fourth
        // band keeps the meaning that the driver gave it. A stage that could not be created skips
        // the loop and is returned as null.
        for (int band = 0; stage && type == rstPixelU8 && (bands == 3 || bands == 4) && band < 3; ++band)  // as in a new TIFF
            stage->GetRasterBand(band + 1)->SetColorInterpretation(GDALColorInterp(GCI_RedBand + band));
        return stage;
    });
}

// Options that are not set count as lossless. QUALITY=85 makes this false, and so does
// REVERSIBLE=NO even with a quality of 100.
bool StagedCopy::LosesNothing() const {
    return format.traits.copyLosesNothing && options.FetchBool("REVERSIBLE", true)
           && CPLAtof(options.FetchNameValueDef("QUALITY", "100")) >= 100;
}

bool StagedCopy::KeepsValues() const { return !changesNoData(format, {}); }

bool StagedCopy::KeepsLevels() const { return format.traits.copyKeepsLevels; }

GDALDatasetUniquePtr StagedCopy::MakeStageOf(GDALDataset& copy, const FilePixels& pixels) {
    auto stage = makeStage(int64_t(pixels.width) * pixels.height * pixels.bandCount, pixels.type,
                           [&](GDALDriver& driver, const char* path, CPLStringList& options) {
                               return driver.CreateCopy(path, &copy, FALSE, options.List(), nullptr, nullptr);
                           });
    // A stage that CompleteStage could not finish is discarded, so callers get either a complete
    // stage or null.
    return stage && GdalSideCar::CompleteStage(copy, *stage) ? std::move(stage) : nullptr;
}

// Finds one value for the missing pixels of all given bands and declares it as their NoData value.
// The list must not be empty, because the first band's type decides for all. Without a free value,
// this either succeeds and leaves the bands as they are, or reports a failure, depending on the
// format and type.
HRESULT StagedCopy::ChooseNoData(const std::vector<MaskedBand>& bands, FilePixels& pixels, const std::string& file) {
    // Other types do not use all bits of a byte, or are signed while GDAL's type is not.
    const bool hasWholeBytes = pixels.type == rstPixelU8 || bytesPerPixel(pixels.type) > 1 || format.traits.needsFillValue;
    const GDALDataType type = bands[0].pixels->GetRasterDataType();
    std::optional<double> value = hasWholeBytes ? findUnusedValue(bands) : std::nullopt;
    // GDAL omits blocks of zeros in Zarr, and cannot read back a fill value for complex ones.
    if (!value && format.traits.isFolder && GDALDataTypeIsFloating(type) && !GDALDataTypeIsComplex(type)) value = NAN;
    // The format asked for a fill value, but these types can go without one, so the copy continues
    // with the bands unchanged.
    if (!value && format.traits.needsFillValue && (type == GDT_Byte || GDALDataTypeIsFloating(type))) return S_OK;
    if (!value) return reportFailure(E_FAIL, String(file.c_str()), "its pixels use all possible values: none is left for missing pixels");
    for (const MaskedBand& band : bands) {
        if (!storeMissingAs(*value, band) || band.pixels->SetNoDataValue(*value) != CE_None) return STG_E_WRITEFAULT;
        band.pixels->SetMetadataItem("NoData", nullptr, ownDomain);  // it had another one
        // GDAL counts bands from 1, noData from 0.
        pixels.noData[size_t(band.pixels->GetBand()) - 1] = value;
    }
    if (isLossyCompression(options.FetchNameValue("COMPRESS"), options.FetchNameValue("MAX_Z_ERROR")))
        options.SetNameValue("COMPRESS", "DEFLATE");  // lossy compression would change the NoData value
    if (EQUAL(format.driver, "JP2OpenJPEG")) options.SetNameValue("REVERSIBLE", "YES").SetNameValue("QUALITY", "100");
    pixels.losesNoData = false;
    return S_OK;
}

// The order matters. NoData values that do not fit are deleted first, so that the next loop sees
// those bands as having none and chooses a new value. prepareCopy comes last, since it examines
// the pixels and the compression that ChooseNoData may have changed.
HRESULT StagedCopy::prepare(GDALDataset& stage, FilePixels& pixels, const std::string& file) {
    for (GDALRasterBand* band : stage.GetBands()) {  // a driver would turn 256 into 0, and valid zeros into missing pixels
        int hasNoData = FALSE;
        // Large enough for a complex pixel of two doubles. Only the success of the conversion
        // matters here; its result is not used.
        uint8_t element[16];
        const double value = band->GetNoDataValue(&hasNoData);
        if (hasNoData && !NoDataAs(Variant(value), pixels.type, element)) band->DeleteNoDataValue();
    }
    if (format.traits.needsFillValue)
        for (GDALRasterBand* band : stage.GetBands()) {
            int hasNoData = FALSE;
            // Only the flag is used, not the value. Each band is passed alone, so bands of one
            // image may get different fill values.
            if (band->GetNoDataValue(&hasNoData), !hasNoData) RETURN_IF_FAILED(ChooseNoData({{band}}, pixels, file));
        }
    // With these numbers the centre of the first pixel is at 0, 0 and rows count downwards: column
    // 3 of row 2 has its centre at -0.5 + 3.5 = 3 and 0.5 - 2.5 = -2.
    double geo[6], pixelGeo[]{-0.5, 1, 0, 0.5, 0, -1};  // without a geotransform, netCDF flips images that have a spatial reference
    if (EQUAL(format.driver, "netCDF") && stage.GetSpatialRef() && stage.GetGeoTransform(geo) != CE_None) stage.SetGeoTransform(pixelGeo);
    if (LosesNothing() && stage.GetRasterCount() == 1) completeColors(*stage.GetRasterBand(1));
    prepareCopy(format, stage, file, options);
    return S_OK;
}

HRESULT StagedCopy::Write(GDALDataset& stage, FilePixels& pixels, const std::string& file, std::string& unfinishedName) {
    GDALDriver* driver = GetGDALDriverManager()->GetDriverByName(format.driver);
    if (!driver) return E_NOTIMPL;
    if (RasterFiles::IsLocal(file) && HasUnfinishedFiles(file)) RasterFiles::RemoveLeftovers(file);
    GdalErrors errors;
    RETURN_IF_FAILED(prepare(stage, pixels, file));
    // The driver never writes to the final name, so an existing file survives a failed or
    // cancelled copy.
    const std::string workFile = RasterFiles::UnfinishedName(file);
    for (const char* suffix : {"", ".aux.xml", ".msk"}) VSIUnlink((workFile + suffix).c_str());  // links would be followed
    int blockWidth = 0, blockHeight = 0;
    stage.GetRasterBand(1)->GetBlockSize(&blockWidth, &blockHeight);
    // The size is that of one row of blocks: 256 lines of 10,000 pixels with three bands of one
    // byte need 7,680,000 bytes. With less, blocks could be read again for each line.
    growCacheFor(int64_t(blockHeight) * pixels.width * pixels.bandCount * bytesPerPixel(pixels.type));  // most drivers copy line by line
    GDALDatasetUniquePtr copy;
    try { copy.reset(driver->CreateCopy(workFile.c_str(), &stage, FALSE, options.List(), cancellableProgress, nullptr)); }
    catch (const std::logic_error&) {}  // thrown by GDAL 3.10 instead of returning null
    const bool isComplete = copy && copyMask(stage, *copy);
    // Closing writes what is still buffered. It has to happen before keepZeros and hasLastRow open
    // the file again, and before the errors are examined, as some appear only then.
    copy.reset();
    if (isComplete) keepZeros(format, pixels.type, workFile);
    HRESULT result = S_OK;
    // Cancelling is asked first because it also makes CreateCopy fail, and would otherwise be
    // reported as an error. Errors count even if the driver returned a dataset.
    if (!isComplete || errors.Any())
        result = YorbThreading::IsCanceled() ? RASTER_E_CANCELLED
                 : errors.Any()              ? errors.WriteResult(file)
                                             : reportFailure(E_FAIL, String(file.c_str()), errors.Reason());
    else if (!RasterFiles::IsLocal(file) && errors.Mentions("Unable to save auxiliary")) result = STG_E_ACCESSDENIED;
    else if (!hasLastRow(workFile)) result = STG_E_MEDIUMFULL;
    else if (RasterFiles::IsLocal(file) && FAILED(GdalSideCar::CompleteCopy(stage, workFile))) result = STG_E_WRITEFAULT;
    if (SUCCEEDED(result)) unfinishedName = workFile;
    else RasterFiles::RemoveUnfinished(workFile);
    return result;
}

}
