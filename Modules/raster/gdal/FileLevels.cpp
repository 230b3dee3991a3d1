#include "Modules/raster/gdal/FileLevels.h"
#include <cmath>
#include <filesystem>
#include <memory>
#include <set>
#include <sys/stat.h>
#include <unistd.h>
#include <gdal_pam.h>
#include "Modules/raster/gdal/FileItems.h"
#include "Modules/raster/gdal/FilledLevels.h"
#include "Modules/raster/gdal/GdalCache.h"
#include "Modules/raster/gdal/GdalErrors.h"
#include "Modules/raster/gdal/GdalFormats.h"
#include "Modules/raster/gdal/GdalHandles.h"
#include "Modules/raster/gdal/GdalVersions.h"
#include "Modules/raster/gdal/OwnFiles.h"
#include "Modules/raster/gdal/RasterFiles.h"
#include "os/filePermissions.h"
#include "yorb/yorb.h"

inline namespace tessarin {

namespace {

// A file's pixels under another name: GDAL names the file of the levels after its dataset. Existing levels are hidden, including those that
// a JPEG image brings along.
class RenamedDataset final : public GDALDataset {
public:
    RenamedDataset(GDALDataset& source, const std::string& name) : source(source) {
        nRasterXSize = source.GetRasterXSize();
        nRasterYSize = source.GetRasterYSize();
        eAccess = GA_Update;  // the levels of a mask go into its file
        poDriver = source.GetDriver();
        SetDescription(name.c_str());
        std::vector<std::optional<double>> values;
        for (GDALRasterBand* band : source.GetBands()) values.push_back(readNoData(band));
        if (!values.empty()) noData = sharedNoData(values, pixelTypeOf(source.GetRasterBand(1)));
        for (int i = 1; i <= source.GetRasterCount(); ++i) SetBand(i, new Band(this, i, *source.GetRasterBand(i)));
        oOvManager.Initialize(this, name.c_str());
    }
    const char* GetMetadataItem(const char* name, const char* domain) override {  // how pixels are stored, and which are missing
        const bool describesPixels = !domain || !*domain || EQUAL(domain, "IMAGE_STRUCTURE");
        return describesPixels ? source.GetMetadataItem(name, domain) : GDALDataset::GetMetadataItem(name, domain);
    }

private:
    struct Band final : ForwardingBand {
        Band(GDALDataset* dataset, int number, GDALRasterBand& source) : ForwardingBand(source) {
            poDS = dataset;
            nBand = number;
        }
        double GetNoDataValue(int* hasNoData) override {  // a file of levels has one value, and would get the last one in the side-car
            const std::optional<double>& commonValue = static_cast<RenamedDataset*>(poDS)->noData;
            auto* const pamBand = dynamic_cast<GDALPamRasterBand*>(&pixels);
            int isInSideCar = FALSE;
            if (pamBand && commonValue) pamBand->GDALPamRasterBand::GetNoDataValue(&isInSideCar);
            if (isInSideCar && hasNoData) *hasNoData = TRUE;
            return isInSideCar ? *commonValue : GDALProxyRasterBand::GetNoDataValue(hasNoData);
        }
        int GetOverviewCount() override { return GDALRasterBand::GetOverviewCount(); }
        GDALRasterBand* GetOverview(int level) override { return GDALRasterBand::GetOverview(level); }
        GDALRasterBand* GetMaskBand() override {  // levels have their masks in the same file
            const bool isCopied = static_cast<RenamedDataset*>(poDS)->oOvManager.HaveMaskFile();
            return isCopied ? GDALRasterBand::GetMaskBand() : pixels.GetMaskBand();
        }
    };
    GDALDataset& source;
    std::optional<double> noData;  // on which the bands agree
};

// The files of an unfinished pyramid: deleted with the object, unless they have replaced the old ones.
struct WorkFiles {
    explicit WorkFiles(const std::string& file) : name(RasterFiles::UnfinishedName(file)) {
        RasterFiles::RemoveLeftovers(file);
        remove();
    }
    ~WorkFiles() { remove(); }
    WorkFiles(const WorkFiles&) = delete;
    WorkFiles& operator=(const WorkFiles&) = delete;
    void remove() const {
        VSIUnlink(levels.c_str());
        VSIUnlink(mask.c_str());
    }
    const std::string name, levels = name + ".ovr", mask = name + ".msk";
};

// GDAL 3.10 only marks the levels in the file of a mask as belonging to the first band.
void shareMaskLevels(GDALDataset& dataset) {
    GDALRasterBand& mask = *dataset.GetRasterBand(1)->GetMaskBand();
    if (!mask.GetDataset() || mask.GetAccess() != GA_Update) return;
    for (int band = 2; band <= dataset.GetRasterCount(); ++band) {
        const std::string item = "INTERNAL_MASK_FLAGS_" + std::to_string(band);
        const char* const flags = mask.GetDataset()->GetMetadataItem(item.c_str());
        for (int i = 0; flags && i < mask.GetOverviewCount(); ++i)
            if (GDALDataset* const level = mask.GetOverview(i)->GetDataset(); level && !level->GetMetadataItem(item.c_str()))
                level->SetMetadataItem(item.c_str(), flags);
    }
}

CPLErr build(GDALDataset& dataset, const FileLevels::Plan& plan, bool areExternal = false) {
    const GdalOption inside("TIFF_USE_OVR", "NO");
    const bool usesOwnLevels = !plan.factors.empty() && needOwnLevels(dataset, plan.method),
               areInParts = !plan.factors.empty() && !usesOwnLevels && areFilledInParts(dataset, plan.method, areExternal);
    const CacheReservation reservation(plan.factors.empty() ? 0 : sizeOfStrips(dataset, areInParts && plan.method == "NEAREST"));
    CPLStringList options = plan.options;
    const char* const compression = dataset.GetMetadataItem("COMPRESSION", "IMAGE_STRUCTURE");
    if (compression && EQUAL(compression, "YCbCr JPEG") && !EQUAL(options.FetchNameValueDef("COMPRESS_OVERVIEW", "JPEG"), "JPEG"))
        options.SetNameValue("PHOTOMETRIC_OVERVIEW", "RGB");  // by default they get that of the file, which only JPEG supports
    const CPLErr status = dataset.BuildOverviews(plan.factors.empty() || usesOwnLevels || areInParts ? "NONE" : plan.method.c_str(),
                                                 int(plan.factors.size()), plan.factors.data(), 0, nullptr, plan.progress, nullptr,
                                                 options.List());
    if (status == CE_None) shareMaskLevels(dataset);
    if (status != CE_None || !(usesOwnLevels || areInParts)) return status;
    return (usesOwnLevels ? fillLevels : fillLikeGdal)(dataset, plan.factors, plan.method, bool(reservation), plan.progress);
}

// Copies a mask without its old levels, and without the unused space that earlier edits left in its file.
bool copyMask(const std::string& mask, const std::string& copy, GDALProgressFunc progress) {
    const GDALDatasetUniquePtr source(GDALDataset::Open(mask.c_str(), GDAL_OF_RASTER));
    if (!source || !source->GetRasterCount()) return false;
    CreateWithPermissionsOf(copy, mask);
    int width = 0, height = 0;
    source->GetRasterBand(1)->GetBlockSize(&width, &height);
    CPLStringList options;
    for (const char* option : {"COMPRESS=DEFLATE", "INTERLEAVE=BAND"}) options.AddString(option);
    options.SetNameValue("BLOCKYSIZE", CPLSPrintf("%d", height));
    if (width % 16 == 0 && height % 16 == 0) options.SetNameValue("BLOCKXSIZE", CPLSPrintf("%d", width)).AddString("TILED=YES");
    return bool(GDALDatasetUniquePtr(GetGDALDriverManager()->GetDriverByName("GTiff")->CreateCopy(copy.c_str(), source.get(), FALSE,
                                                                                                 options.List(), progress, nullptr)));
}

// Creates a file of levels and their masks, without pixels so far. GDAL finds masks there only if the first level is an image of its own.
CPLErr makeMaskedLevels(GDALDataset& dataset, const std::string& file, const FileLevels::Plan& plan) {
    const GdalOption inside("GDAL_TIFF_INTERNAL_MASK", "YES");
    CPLStringList options;
    for (const char* option : {"TILED=YES", "INTERLEAVE=BAND", "ALPHA=NO", "BIGTIFF=IF_SAFER"}) options.AddString(option);
    options.SetNameValue("COMPRESS", plan.options.FetchNameValue("COMPRESS_OVERVIEW"));
    options.SetNameValue("JPEG_QUALITY", plan.options.FetchNameValue("JPEG_QUALITY_OVERVIEW"));
    GDALDataType type = dataset.GetRasterBand(1)->GetRasterDataType();
    for (GDALRasterBand* band : dataset.GetBands()) type = GDALDataTypeUnion(type, band->GetRasterDataType());
    const int firstFactor = plan.factors.front();
    const auto sizeOf = [&](int pixels) { return (pixels + firstFactor - 1) / firstFactor; };
    const GDALDatasetUniquePtr levels(GetGDALDriverManager()->GetDriverByName("GTiff")->Create(
        file.c_str(), sizeOf(dataset.GetRasterXSize()), sizeOf(dataset.GetRasterYSize()), dataset.GetRasterCount(), type, options.List()));
    if (!levels) return CE_Failure;
    if (GDALColorTable* colors = dataset.GetRasterBand(1)->GetColorTable()) {
        const QuietGdal quiet;  // a TIFF takes none with some types, or several bands
        levels->GetRasterBand(1)->SetColorTable(colors);
    }
    std::vector<int> otherFactors(plan.factors.begin() + 1, plan.factors.end());
    for (int& factor : otherFactors) factor /= firstFactor;
    const CPLErr status = levels->CreateMaskBand(GMF_PER_DATASET);
    if (status != CE_None) return status;
    return levels->BuildOverviews("NONE", int(otherFactors.size()), otherFactors.data(), 0, nullptr, nullptr, nullptr, nullptr);
}

HRESULT resultOf(CPLErr status, const GdalErrors& errors, const std::string& file) {
    if (status == CE_None && !errors.Any()) return S_OK;
    return YorbThreading::IsCanceled() ? RASTER_E_CANCELLED : errors.Any() ? errors.WriteResult(file) : E_FAIL;
}

HRESULT buildInPlace(GDALDataset& dataset, const std::string& file, const FileLevels::Plan& plan) {
    const GdalErrors errors;
    return resultOf(build(dataset, plan), errors, file);
}

// Offsets of the directories of the levels and their masks in a TIFF
std::set<uint64_t> findDirectories(const std::string& tiff) {
    std::set<uint64_t> offsets;
    const GDALDatasetUniquePtr dataset(GDALDataset::Open(tiff.c_str(), GDAL_OF_RASTER));
    if (!dataset || !dataset->GetRasterCount() || !FileLevels::FileOf(*dataset).empty()) return offsets;  // offsets in another file
    const auto add = [&](GDALRasterBand* part) {
        const char* const offset = part ? part->GetMetadataItem("IFD_OFFSET", "TIFF") : nullptr;
        if (offset) offsets.insert(std::strtoull(offset, nullptr, 10));
    };
    GDALRasterBand* const band = dataset->GetRasterBand(1);
    const bool isMaskBeside = RasterFiles::Exists(tiff + ".msk");
    for (int i = 0; i < band->GetOverviewCount(); ++i) {
        add(band->GetOverview(i));
        if (band->GetOverview(i) && !isMaskBeside) add(band->GetOverview(i)->GetMaskBand());
    }
    return offsets;
}

// Removes some directories from the chain, and ends it before one that is missing because its process was killed. GDAL can remove levels,
// too, but after two removed ones it loses the rest, such as the raster's mask.
bool removeTiffDirectories(const std::string& tiff, const std::set<uint64_t>& unwanted) {
    const std::unique_ptr<VSILFILE, int (*)(VSILFILE*)> file(VSIFOpenL(tiff.c_str(), "r+b"), VSIFCloseL);
    uint8_t start[4]{};
    if (!file || VSIFReadL(start, 1, 4, file.get()) != 4) return false;
    const bool isSwapped = start[0] == 'M', isLarge = start[isSwapped ? 3 : 2] == 43;
    const size_t offsetSize = isLarge ? 8 : 4, countSize = isLarge ? 8 : 2, entrySize = isLarge ? 20 : 12;
    const auto get = [&](uint64_t position, size_t size, uint64_t& value) {  // 0 past the end
        uint8_t bytes[8]{};
        if (VSIFSeekL(file.get(), position, SEEK_SET) != 0) return false;
        if (VSIFReadL(bytes, 1, size, file.get()) != size && !VSIFEofL(file.get())) return false;
        value = 0;
        for (size_t i = 0; i < size; ++i) value = value << 8 | bytes[isSwapped ? i : size - 1 - i];
        return true;
    };
    const auto put = [&](uint64_t position, uint64_t value) {
        uint8_t bytes[8];
        if (uint64_t oldValue = 0; get(position, offsetSize, oldValue) && oldValue == value) return true;
        for (size_t i = 0; i < offsetSize; ++i, value >>= 8) bytes[isSwapped ? offsetSize - 1 - i : i] = uint8_t(value);
        return VSIFSeekL(file.get(), position, SEEK_SET) == 0 && VSIFWriteL(bytes, 1, offsetSize, file.get()) == offsetSize;
    };
    uint64_t lastLink = isLarge ? 8 : 4, next = 0, entries = 0;  // lastLink: offset of the last link that stays, at first in the header
    if (!get(lastLink, offsetSize, next)) return false;
    for (int count = 0; count < 65536; ++count) {
        if (next && !get(next, countSize, entries)) return false;
        if (!next || !entries) return count > 0 && put(lastLink, 0);
        const uint64_t link = next + countSize + entries * entrySize;
        if (!unwanted.contains(next)) {
            if (!put(lastLink, next)) return false;
            lastLink = link;
        }
        if (!get(link, offsetSize, next)) return false;
    }
    return false;
}

// GDAL hangs if levels inside a TIFF are to get a NoData value that is a 64-bit integer.
bool canHoldLevels(GDALDataset& dataset) {
    GDALRasterBand* const band = dataset.GetRasterBand(1);
    const GDALDataType type = band->GetRasterDataType();
    int hasNoData = FALSE;
    band->GetNoDataValue(&hasNoData);
    return !hasNoData || !isOfDriver(dataset, "GTiff") || !(type == GDT_Int64 || type == GDT_UInt64);
}

// GDAL crashes on some levels of a single column or row.
bool isBuilt(const FilePixels& pixels, int32_t level) {
    return levelSize(pixels.width, level) >= 2 && levelSize(pixels.height, level) >= 2;
}

// Whether levels can be stored next to a file. Otherwise GDAL writes them to the folder that the user has set for side-cars.
bool canHaveExternalLevels(const std::string& file) {
    const std::string folder = file.substr(0, file.rfind('/') + 1);
    return RasterFiles::IsLocal(file) && RasterFiles::Exists(file) && access(folder.empty() ? "." : folder.c_str(), W_OK) == 0;
}

}

FileLevels::Plan FileLevels::MakePlan(const FilePixels& pixels, int32_t count, const char* method, const CPLStringList& options) {
    Plan plan{{}, method, options, cancellableProgress};
    for (int32_t level = 1; level <= count && isBuilt(pixels, level); ++level) plan.factors.push_back(1 << level);
    return plan;
}

std::string FileLevels::FileOf(GDALDataset& dataset) {
    GDALRasterBand* const band = dataset.GetRasterBand(1);
    GDALRasterBand* const level = band && band->GetOverviewCount() > 0 ? band->GetOverview(0) : nullptr;
    const std::string file = level && level->GetDataset() ? level->GetDataset()->GetDescription() : "";
    return file == dataset.GetDescription() ? "" : file;
}

bool FileLevels::BelongInside(GDALDataset& dataset, const std::string& file, bool isNew) {
    GDALRasterBand* const band = dataset.GetRasterBand(1);
    if (!band || !traitsOf(dataset).keepsLevelsInside) return false;
    if (band->GetOverviewCount() > 0 && FileOf(dataset).empty()) return true;
    return isMask(band->GetMaskFlags()) ? !RasterFiles::Exists(file + ".msk") : isNew;
}

bool FileLevels::LackNoData(GDALDataset& dataset) {
    if (!isOfDriver(dataset, "GTiff")) return false;
    const bool areInside = FileOf(dataset).empty();
    for (GDALRasterBand* band : dataset.GetBands()) {
        int hasNoData = FALSE, isInSideCar = FALSE, hasLevelValue = FALSE;
        const double value = band->GetNoDataValue(&hasNoData);
        static_cast<GDALPamRasterBand*>(band)->GDALPamRasterBand::GetNoDataValue(&isInSideCar);
        if (isInSideCar) return true;
        for (int i = 0; hasNoData && areInside && i < band->GetOverviewCount(); ++i) {
            const double levelValue = band->GetOverview(i)->GetNoDataValue(&hasLevelValue);
            if (!hasLevelValue || (levelValue != value && !(std::isnan(levelValue) && std::isnan(value)))) return true;
        }
    }
    return false;
}

static bool haveOtherMethod(GDALDataset& dataset, const std::string& method) {
    if (!isOfDriver(dataset, "GTiff") || !FileLevels::FileOf(dataset).empty()) return false;
    const std::string newMethod = needOwnLevels(dataset, method) || areFilledInParts(dataset, method, false) ? "" : method;
    GDALRasterBand* const band = dataset.GetRasterBand(1);
    for (int i = 0; i < band->GetOverviewCount(); ++i)
        if (const char* const item = band->GetOverview(i)->GetMetadataItem("RESAMPLING"); item && item != newMethod) return true;
    return false;
}

bool FileLevels::MustGoFirst(GDALDataset& dataset, const FilePixels& pixels, const Plan& plan) {
    return pixels.areLevelsRoundedDown || LackNoData(dataset) || haveOtherMethod(dataset, plan.method);
}

HRESULT FileLevels::BuildInside(GDALDataset& dataset, const std::string& file, const Plan& plan) {
    const bool areDeleted = plan.factors.empty(), isTiff = isOfDriver(dataset, "GTiff") && dataset.GetDescription() == file;
    std::vector<std::optional<double>> noData;  // GDAL would write each into the levels inside a TIFF, which hold one, and damage all
    for (GDALRasterBand* band : dataset.GetBands()) noData.push_back(isTiff ? removeSideCarNoData(band) : std::nullopt);
    const HRESULT status = areDeleted && isTiff ? S_OK : canHoldLevels(dataset) ? buildInPlace(dataset, file, plan) : E_NOTIMPL;
    for (GDALRasterBand* band : dataset.GetBands())
        if (const auto& value = noData[size_t(band->GetBand()) - 1])
            static_cast<GDALPamRasterBand*>(band)->GDALPamRasterBand::SetNoDataValue(*value);
    if (SUCCEEDED(status)) VSIUnlink((file + ".ovr").c_str());  // built before the raster had a mask
    areFresh = isTiff && !areDeleted;
    if (areDeleted || FAILED(status)) {  // whatever is left of the levels would be used
        if (isTiff) areUnwanted = true;
        else if (!areDeleted) build(dataset, {});
    }
    return status;
}

HRESULT FileLevels::DeleteUnwanted(const std::string& file, bool isCut) {
    if (std::exchange(areFresh, false) && isCut) areUnwanted = true;
    return !std::exchange(areUnwanted, false) || removeTiffDirectories(file, findDirectories(file)) ? S_OK : STG_E_WRITEFAULT;
}

HRESULT FileLevels::BuildExternal(GDALDataset& dataset, const std::string& file, const Plan& plan) {
    const std::string levels = file + ".ovr", mask = file + ".msk";
    if (!canHaveExternalLevels(file)) {
        std::error_code ignored;
        if (std::filesystem::is_symlink(levels, ignored)) return STG_E_ACCESSDENIED;  // GDAL would write into its target
        const GdalErrors errors;
        const CPLErr error = build(dataset, plan, true);
        const HRESULT status = resultOf(error, errors, file);
        const bool isOk = SUCCEEDED(status) || (error == CE_None && status == STG_E_ACCESSDENIED);  // for the first location that it tried
        if (!isOk) VSIUnlink(levels.c_str());  // an incomplete pyramid prevents the raster from opening
        return isOk ? S_OK : status;
    }
    if (plan.factors.empty()) {
        const std::string oldLevels = FileOf(dataset);  // which may have another name, be anywhere, and be an image of its own
        if (isOwnPyramid(file, oldLevels)) VSIUnlink(oldLevels.c_str());
        VSIUnlink(levels.c_str());
        return RasterFiles::Exists(levels) || RasterFiles::Exists(oldLevels) ? STG_E_ACCESSDENIED : S_OK;
    }

    const WorkFiles workFiles(file);
    const GdalErrors errors;
    struct stat oldFile{}, newFile{};
    stat(file.c_str(), &oldFile);
    const bool hasMask = RasterFiles::Exists(mask);
    if (hasMask && !copyMask(mask, workFiles.mask, plan.progress)) return resultOf(CE_Failure, errors, file);
    const bool isMaskInside = !hasMask && dataset.GetRasterBand(1)->GetMaskFlags() == GMF_PER_DATASET;
    if (isMaskInside && needOwnLevels(dataset, plan.method) && makeMaskedLevels(dataset, workFiles.levels, plan) != CE_None)
        return resultOf(CE_Failure, errors, file);
    auto renamedDataset = std::make_unique<RenamedDataset>(dataset, workFiles.name);
    CPLErr error = CE_Failure;
    try { error = build(*renamedDataset, plan, true); }
    catch (...) {
        renamedDataset.release();  // GDAL cannot close it when memory has run out on the way
        throw;
    }
    renamedDataset.reset();
    RETURN_IF_FAILED(resultOf(error, errors, file));
    // Another raster that took the name meanwhile would get the mask and the levels of this one.
    stat(file.c_str(), &newFile);
    if (newFile.st_ino != oldFile.st_ino) return reportFailure(RASTER_E_OPEN, String(file.c_str()), GdalHandles::replaced);
    const auto replaceFile = [](const std::string& from, const std::string& to) {
        CopyPermissions(from, to);
        return VSIRename(from.c_str(), to.c_str()) == 0;
    };
    if (hasMask && !replaceFile(workFiles.mask, mask)) return STG_E_ACCESSDENIED;
    VSIUnlink((mask + ".ovr").c_str());  // its levels are inside now
    return replaceFile(workFiles.levels, levels) ? S_OK : STG_E_ACCESSDENIED;
}

HRESULT FileLevels::BuildForSourceImages(GDALDataset& dataset, const Plan& plan) {
    const CPLStringList files(dataset.GetFileList());
    for (int i = 0; i < files.size(); ++i) {
        const char* const extension = CPLGetExtension(files[i]);
        if (EQUAL(extension, "ovr") || EQUAL(extension, "msk")) continue;
        const GDALDatasetUniquePtr image(GDALDataset::Open(files[i], GDAL_OF_RASTER));
        if (image) RETURN_IF_FAILED(BuildExternal(*image, files[i], plan));
    }
    return S_OK;
}

// Nearest neighbour is the default.
static const char* keptMethod(const FileLevels::Plan& plan) {
    return plan.factors.empty() || plan.method == "NEAREST" ? nullptr : plan.method.c_str();
}

bool FileLevels::IsMethodKept(GDALDataset& dataset, const Plan& plan) {
    const char *newMethod = keptMethod(plan), *oldMethod = dataset.GetMetadataItem(pyramidMethodItem, ownDomain);
    return newMethod && oldMethod ? EQUAL(newMethod, oldMethod) : newMethod == oldMethod;
}

CPLErr FileLevels::KeepMethod(GDALDataset& dataset, const Plan& plan) {
    return dataset.SetMetadataItem(pyramidMethodItem, keptMethod(plan), ownDomain);
}

// How the existing levels were built
static FileLevels::Plan planOf(GDALDataset& dataset, const FilePixels& pixels) {
    FileLevels::Plan plan{{}, "NEAREST", {}, nullptr};
    GDALRasterBand* firstLevel = nullptr;
    for (size_t i = 0; i < pixels.overviews.size(); ++i) {
        if (pixels.overviews[i].overview < 0 || !isBuilt(pixels, int32_t(i) + 1)) continue;
        if (!firstLevel) firstLevel = dataset.GetRasterBand(1)->GetOverview(pixels.overviews[i].overview);
        plan.factors.push_back(2 << i);
    }
    if (!firstLevel) return plan;
    const char* method = dataset.GetMetadataItem(pyramidMethodItem, ownDomain);
    if (!method) method = firstLevel->GetMetadataItem("RESAMPLING");
    const bool areClasses = dataset.GetRasterBand(1)->GetColorTable();  // maybe only since the levels were built
    if (method && (!areClasses || EQUAL(method, "MODE"))) plan.method = method;
    GDALDataset* const levelFile = firstLevel->GetDataset();
    const char *compression = levelFile ? levelFile->GetMetadataItem("COMPRESSION", "IMAGE_STRUCTURE") : nullptr,
               *quality = levelFile ? levelFile->GetMetadataItem("JPEG_QUALITY", "IMAGE_STRUCTURE") : nullptr;
    if (compression) plan.options.SetNameValue("COMPRESS_OVERVIEW", EQUAL(compression, "YCbCr JPEG") ? "JPEG" : compression);
    if (compression && EQUAL(compression, "YCbCr JPEG")) plan.options.SetNameValue("PHOTOMETRIC_OVERVIEW", "YCBCR");
    if (quality) plan.options.SetNameValue("JPEG_QUALITY_OVERVIEW", quality);
    return plan;
}

HRESULT FileLevels::FindHidden(const std::string& file) {
    hiddenPlan.reset();
    const std::string levels = file + ".ovr", oldLevels = CPLResetExtension(file.c_str(), "aux");
    const auto isHidden = [](const std::string& name) { return RasterFiles::Exists(name) && !RasterFiles::IsWritable(name); };
    const bool areReplaced = canHaveExternalLevels(file);  // otherwise they are changed in place
    const auto isFixed = [&](const std::string& name) { return areReplaced ? !RasterFiles::IsRemovable(name) : isHidden(name); };
    // A mask is replaced together with the levels, since it gets levels, too.
    const bool areFixed = RasterFiles::Exists(levels) && (isFixed(levels) || isFixed(file + ".msk"));
    if (!(areFixed || isHidden(levels) || isHidden(oldLevels))) return S_OK;
    const GDALDatasetUniquePtr reader(GDALDataset::Open(file.c_str(), GDAL_OF_RASTER));
    if (!reader) return S_OK;  // opening it for update reports why
    FilePixels pixels;
    pixels.Describe(*reader);
    if (areReplaced) hiddenPlan = planOf(*reader, pixels);
    const bool areOldFixed = !areReplaced && isHidden(oldLevels) && CPLStringList(reader->GetFileList()).FindString(oldLevels.c_str()) >= 0;
    if (!areOldFixed && (!areFixed || BelongInside(*reader, file, false))) return S_OK;
    return reportFailure(STG_E_ACCESSDENIED, String(levels.c_str()),
                         "the pyramid or the mask cannot be changed, and the pyramid would keep the old pixels");
}

HRESULT FileLevels::RefreshInside(GDALDataset& dataset, const std::string& file, const FilePixels& pixels) {
    if (!std::exchange(isStale, false)) return S_OK;
    Plan plan = hiddenPlan ? *hiddenPlan : planOf(dataset, pixels);
    if (plan.factors.empty() && !hiddenPlan) return S_OK;
    const bool areInside = BelongInside(dataset, file, false) && FileOf(dataset).empty() && !RasterFiles::Exists(file + ".msk");
    if (areInside && !canHoldLevels(dataset)) { areUnwanted = true; return S_OK; }
    if (areInside && !MustGoFirst(dataset, pixels, plan)) {
        const GdalErrors errors;
        GDALRasterBand* const level = dataset.GetRasterBand(1)->GetOverview(0);
        // Keeps other threads from storing blocks while GDAL changes the file. Not if levels are in an old .aux: then new ones are built
        // inside the file, which accepts none right after pixels.
        if (level && level->GetDataset()) storeBlocks(dataset);
        const HRESULT status = BuildInside(dataset, file, plan);
        return FAILED(status) ? status : errors.WriteResult(file);
    }
    duePlan = std::move(plan);
    return S_OK;
}

}
