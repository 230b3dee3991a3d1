#include "Modules/raster/gdal/GdalSideCar.h"
#include <algorithm>
#include <cerrno>
#include <chrono>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <map>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>
#include <vector>
#include "Modules/raster/gdal/FileItems.h"
#include "Modules/raster/gdal/GdalErrors.h"
#include "Modules/raster/gdal/GdalFormats.h"
#include "Modules/raster/gdal/GdalVersions.h"
#include "Modules/raster/gdal/RasterFiles.h"
#include "os/filePermissions.h"

inline namespace tessarin {

namespace {

struct Band final : GDALPamRasterBand {
    GDALRasterBand* const inFile;  // provides what is not in the side-car

    Band(GDALDataset* dataset, int number, GDALDataType type, GDALRasterBand* inFile) : inFile(inFile) {
        poDS = dataset;
        nBand = number;
        eDataType = type;
        nBlockXSize = dataset->GetRasterXSize();
        nBlockYSize = 1;
    }
    CPLErr IReadBlock(int, int, void*) override { return CE_Failure; }
    const char* GetMetadataItem(const char* name, const char* domain) override {
        const char* const value = GDALPamRasterBand::GetMetadataItem(name, domain);
        return value || !inFile ? value : inFile->GetMetadataItem(name, domain);
    }
    double GetNoDataValue(int* has) override {
        int own = FALSE;
        const double value = GDALPamRasterBand::GetNoDataValue(&own);
        if (!own && inFile) return inFile->GetNoDataValue(has);
        if (has) *has = own;
        return value;
    }
    CPLErr GetDefaultHistogram(double* low, double* high, int* count, GUIntBig** bins, int force, GDALProgressFunc progress,
                               void* data) override {
        const CPLErr own = GDALPamRasterBand::GetDefaultHistogram(low, high, count, bins, FALSE, nullptr, nullptr);
        return own == CE_None || !inFile ? own : inFile->GetDefaultHistogram(low, high, count, bins, force, progress, data);
    }

    // Copies name, unit, scale and offset: if a band has an entry in the side-car without these, GDAL treats it as having none.
    void CopyFileItems() {
        if (!inFile) return;
        if (!*GetDescription()) SetDescription(inFile->GetDescription());
        if (!*GetUnitType()) SetUnitType(inFile->GetUnitType());
        int hasScale = FALSE, hasOffset = FALSE;
        const double scale = inFile->GetScale(&hasScale), offset = inFile->GetOffset(&hasOffset);
        if (hasScale && GetScale() == 1) SetScale(scale);
        if (hasOffset && GetOffset() == 0) SetOffset(offset);
    }
};

bool isWhole(const std::string& path) {
    const QuietGdal quiet;
    CPLXMLNode* document = CPLParseXMLFile(path.c_str());
    CPLDestroyXMLNode(document);
    return document;
}

// Sets the file into which a dataset writes its side-car.
void setSideCarFile(GDALDatasetPamInfo& info, const std::string& file) {
    CPLFree(info.pszPamFilename);
    info.pszPamFilename = CPLStrdup(file.c_str());
}

bool canBeMade(const std::string& path) { return std::ofstream(path) && unlink(path.c_str()) == 0; }

// Without a new file, nothing is left to be stored, and the old one is deleted, unless it is unreadable.
HRESULT replaceSideCar(const std::string& fresh, const std::string& old) {
    if (!RasterFiles::Exists(fresh))
        return (access(old.c_str(), R_OK) == 0 && unlink(old.c_str()) == 0) || errno == ENOENT ? S_OK : STG_E_ACCESSDENIED;
    const bool isFull = !isWhole(fresh);
    if (!isFull && RenameOver(fresh, old)) return S_OK;
    VSIUnlink(fresh.c_str());
    return isFull ? STG_E_MEDIUMFULL : STG_E_ACCESSDENIED;
}

// Whether GDAL reads the whole side-car of a dataset: not for virtual rasters, Zarr and a few other formats.
bool readsWholeSideCar(GDALDataset& dataset) { return dynamic_cast<GDALPamDataset*>(&dataset) && !traitsOf(dataset).readsSideCarInPart; }

GDALDataType typeOf(GDALDataset& dataset) { return dataset.GetRasterCount() ? dataset.GetRasterBand(1)->GetRasterDataType() : GDT_Byte; }

struct MissingItems { int band; std::string domain; GdalItems items; };  // band 0: of the dataset

GDALMajorObject& partOf(GDALDataset& dataset, int band) {
    return band ? static_cast<GDALMajorObject&>(*dataset.GetRasterBand(band)) : dataset;
}

std::vector<MissingItems> findMissing(GDALDataset& source, GDALDataset& copy) {
    static constexpr const char* belongToFile[] = {"",    "IMAGE_STRUCTURE", "SUBDATASETS",   "DERIVED_SUBDATASETS",
                                                   "RPC", "GEOLOCATION",     "COLOR_PROFILE", "EXIF",
                                                   "FLIR"};
    std::vector<MissingItems> missing;
    for (int band = 0; band <= std::min(source.GetRasterCount(), copy.GetRasterCount()); ++band) {
        const CPLStringList domains(partOf(source, band).GetMetadataDomainList());
        for (int i = 0; i < domains.Count(); ++i) {
            const auto isThis = [&](const char* name) { return EQUAL(name, domains[i]); };
            const GdalItems items = partOf(source, band).GetMetadata(domains[i]);
            if (items && *items && std::none_of(std::begin(belongToFile), std::end(belongToFile), isThis)
                && !partOf(copy, band).GetMetadata(domains[i]))
                missing.push_back({band, domains[i], items});
        }
    }
    return missing;
}

CPLErr add(const std::vector<MissingItems>& missing, GDALDataset& copy) {
    CPLErr result = CE_None;
    for (const auto& [band, domain, items] : missing) result = std::max(result, partOf(copy, band).SetMetadata(items, domain.c_str()));
    return result;
}

// Metadata items of the dataset are read from the side-car, then from the file; those of the bands were copied into the bands.
class SideCarOverlay final : public GDALProxyDataset {
public:
    const GdalSideCar::Location place;

    SideCarOverlay(GDALDataset* file, std::unique_ptr<GdalSideCar> beside, const GdalSideCar::Location& place)
        : place(place), file(file), beside(std::move(beside)) {
        nRasterXSize = file->GetRasterXSize();
        nRasterYSize = file->GetRasterYSize();
        eAccess = file->GetAccess();
        SetDescription(file->GetDescription());
        nBands = file->GetRasterCount();
        papoBands = static_cast<GDALRasterBand**>(CPLCalloc(size_t(nBands) + 1, sizeof(GDALRasterBand*)));
        for (int i = 0; i < nBands; ++i) papoBands[i] = file->GetRasterBand(i + 1);
    }
    ~SideCarOverlay() override { nBands = 0; }  // they belong to the file

    char** GetMetadataDomainList() override {
        const CPLStringList own(beside->GetMetadataDomainList());
        return CSLMerge(file->GetMetadataDomainList(), own.List());
    }
    GdalItems GetMetadata(const char* domain) override {
        const GdalItems items = beside->GetMetadata(domain);
        return items && *items ? items : file->GetMetadata(domain);
    }
    const char* GetMetadataItem(const char* name, const char* domain) override {
        const char* const value = beside->GetMetadataItem(name, domain);
        return value ? value : file->GetMetadataItem(name, domain);
    }

protected:
    GDALDataset* RefUnderlyingDataset() const override { return file.get(); }

private:
    const GDALDatasetUniquePtr file;
    const std::unique_ptr<GdalSideCar> beside;
};

}

GdalSideCar::Location GdalSideCar::LocationOf(GDALDataset& dataset, const std::string& file) {
    if (const auto* shown = dynamic_cast<SideCarOverlay*>(&dataset)) return shown->place;
    // GDAL 3.10 stores a side-car for each view of a Zarr array, among its tiles.
    auto* own = isOfDriver(dataset, "Zarr") ? nullptr : dynamic_cast<GDALPamDataset*>(&dataset);
    const GDALDatasetPamInfo* info = own ? own->GetPamInfo() : nullptr;
    const bool isOfGeoPackage = info && STARTS_WITH_CI(file.c_str(), "GPKG:");  // which specifies its file, but not the raster
    if (isOfGeoPackage) return {info->osPhysicalFilename + ".aux.xml", file.substr(file.rfind(':') + 1)};
    return {info && info->pszPamFilename ? info->pszPamFilename : file + ".aux.xml", info ? std::string(info->osSubdatasetName) : ""};
}

bool GdalSideCar::CanHaveSideCar(const std::string& raster, const Location& place) {
    for (const char* archive : {"/vsizip/", "/vsitar/", "/vsigzip/", "/vsi7z/", "/vsirar/"})
        if (STARTS_WITH_CI(raster.c_str(), archive)) return false;
    if (!RasterFiles::IsLocal(raster)) return true;
    if (!RasterFiles::IsLocal(place.file)) return false;  // some drivers open archives by themselves
    // An image inside a file shares that file's side-car; a page of a TIFF, or an XML description that joins images, has none.
    return RasterFiles::Exists(raster) || RasterFiles::Exists(place.file.substr(0, place.file.rfind(".aux.xml")));
}

// Shared by the threads of this process that store something in one folder
struct GdalSideCar::Lock::Folder {
    std::recursive_mutex turn;
    int holds = 0;  // of the thread whose turn it is
    std::chrono::steady_clock::time_point lastHeld, lastLeft;  // left: to other processes

    static std::shared_ptr<Folder> At(const std::string& path);
};

std::shared_ptr<GdalSideCar::Lock::Folder> GdalSideCar::Lock::Folder::At(const std::string& path) {
    static std::mutex& mutex = *new std::mutex;
    static auto& folders = *new std::map<std::tuple<pid_t, dev_t, ino_t>, std::weak_ptr<Folder>>;
    struct stat status{};
    if (stat(path.c_str(), &status) != 0) return std::make_shared<Folder>();  // of a server, or in memory
    std::lock_guard guard(mutex);
    std::erase_if(folders, [](const auto& entry) { return entry.second.expired(); });
    std::weak_ptr<Folder>& known = folders[{getpid(), status.st_dev, status.st_ino}];  // after a fork, inherited locks are never released
    std::shared_ptr<Folder> folder = known.lock();
    if (!folder) known = folder = std::make_shared<Folder>();
    return folder;
}

// Read access to a folder is enough to hold its lock forever, so each wait for other processes must be limited. If one holds it too long,
// all waiting threads give up together.
GdalSideCar::Lock::Lock(const std::string& sideCar) {
    using namespace std::chrono;
    const auto begin = steady_clock::now();
    std::error_code ignored;
    const std::string path = std::filesystem::absolute(sideCar, ignored).parent_path();
    folder = Folder::At(path);
    turn = std::unique_lock(folder->turn);
    const bool hasQueue = folder->lastHeld > begin;
    if (hasQueue && steady_clock::now() - folder->lastLeft > milliseconds(50)) {  // other processes try once a millisecond, as below
        std::this_thread::sleep_for(milliseconds(2));
        folder->lastLeft = steady_clock::now();
    }
    if (folder->holds == 0) others = FileLock(open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    const auto take = [&] { return isHeld = others < 0 || TakeLock(others, LOCK_EX | LOCK_NB); };
    const auto end = std::max(begin, folder->lastHeld) + seconds(3);
    while (!take() && steady_clock::now() < end) std::this_thread::sleep_for(milliseconds(1));
    folder->holds += isHeld;
}

GdalSideCar::Lock::~Lock() {
    if (!isHeld) return;
    --folder->holds;
    folder->lastHeld = std::chrono::steady_clock::now();
}

GdalSideCar::GdalSideCar(const Location& place, int columns, int rows, int bands, GDALDataType type, GDALDataset* file)
    : place(place), file(file) {
    nRasterXSize = columns;
    nRasterYSize = rows;
    for (int i = 1; i <= bands; ++i) SetBand(i, new Band(this, i, type, file ? file->GetRasterBand(i) : nullptr));
    PamInitialize();
    psPam->pszPamFilename = CPLStrdup(place.file.c_str());
    if (!place.part.empty()) SetSubdatasetName(place.part.c_str());
    if (file) SetDescription(file->GetDescription());  // by which GDAL finds "a.aux" of older programs while there is no .aux.xml
}

const char* GdalSideCar::GetMetadataItem(const char* name, const char* domain) {
    const char* const own = GDALPamDataset::GetMetadataItem(name, domain);
    return own || !file ? own : file->GetMetadataItem(name, domain);
}

GdalSideCar::~GdalSideCar() { nPamFlags &= ~GPF_DIRTY; }  // stored by Change, or not at all

// Keeps the entries of single images in the file: GDAL loses them when it writes those of the whole file.
CPLErr GdalSideCar::keepParts(const std::string& fresh) const {
    const QuietGdal quiet;
    const CPLXMLTreeCloser old(CPLParseXMLFile(place.file.c_str()));
    CPLXMLNode* const before = old ? CPLGetXMLNode(old.get(), "=PAMDataset") : nullptr;
    if (!before || !CPLGetXMLNode(before, "Subdataset")) return CE_None;
    CPLXMLTreeCloser made(CPLParseXMLFile(fresh.c_str()));
    if (!made) made.reset(CPLCreateXMLNode(nullptr, CXT_Element, "PAMDataset"));
    CPLXMLNode* const root = CPLGetXMLNode(made.get(), "=PAMDataset");
    for (const CPLXMLNode* child = before->psChild; root && child; child = child->psNext) {
        if (child->eType != CXT_Element || !EQUAL(child->pszValue, "Subdataset")) continue;
        CPLXMLNode alone = *child;
        alone.psNext = nullptr;
        CPLAddXMLChild(root, CPLCloneXMLTree(&alone));
    }
    return root && CPLSerializeXMLTreeToFile(made.get(), fresh.c_str()) ? CE_None : CE_Failure;
}

HRESULT GdalSideCar::Inspect(const std::function<HRESULT(GDALDataset&)>& work) {
    {
        const QuietGdal quiet;
        TryLoadXML();
    }
    return work(*this);
}

HRESULT GdalSideCar::Change(const std::function<CPLErr(GDALDataset&)>& work) {
    const std::string &target = place.file, fresh = target + ".new";
    VSIUnlink(fresh.c_str());  // a link there would be followed
    GdalErrors errors;
    const FailedReads failedReads;  // what could not be read would be missing from the new file
    VSIStatBufL status;
    TryLoadXML();
    const bool isMerged = file && traitsOf(*file).mergesSideCar;
    for (int i = 1; !isMerged && i <= nBands; ++i) static_cast<Band*>(GetRasterBand(i))->CopyFileItems();
    nPamFlags &= ~GPF_DIRTY;
    if (work(*this) != CE_None || failedReads) return E_FAIL;
    if (!(nPamFlags & GPF_DIRTY)) return S_OK;
    CreateWithPermissionsOf(fresh, target);
    setSideCarFile(*psPam, fresh);
    const bool hasOthers = !place.part.empty() && VSIStatL(target.c_str(), &status) == 0;  // GDAL adds a part to the others
    CPLErr saved = hasOthers && CPLCopyFile(fresh.c_str(), target.c_str()) != 0 ? CE_Failure : TrySaveXML();
    if (saved == CE_None && place.part.empty()) saved = keepParts(fresh);
    if (saved != CE_None || failedReads) {
        const bool isCut = VSIStatL(fresh.c_str(), &status) == 0;
        VSIUnlink(fresh.c_str());
        return failedReads ? E_FAIL : isCut ? STG_E_MEDIUMFULL : STG_E_ACCESSDENIED;
    }
    return replaceSideCar(fresh, target);
}

void GdalSideCar::Close(GDALDatasetUniquePtr dataset) {
    auto* const own = dynamic_cast<GDALPamDataset*>(dataset.get());
    GDALDatasetPamInfo* const info = own ? own->GetPamInfo() : nullptr;
    if (!info) return;
    const std::string file = dataset->GetDescription();
    const auto [target, part] = LocationOf(*dataset, file);
    const std::string fresh = RasterFiles::UnfinishedName(target), folder = target.substr(0, target.rfind('/') + 1);
    if (!RasterFiles::IsLocal(target) || !part.empty() || access(folder.empty() ? "." : folder.c_str(), W_OK) != 0) return;
    VSIUnlink(fresh.c_str());  // a link there would be followed
    setSideCarFile(*info, fresh);
    const bool isChanged = own->GetPamFlags() & GPF_DIRTY;
    dataset.reset();
    const bool isMade = RasterFiles::Exists(fresh);
    if (!RasterFiles::Exists(file)) VSIUnlink(fresh.c_str());  // of a temporary one, which was deleted once it was created
    else if (isMade || isChanged) {
        const bool isMeant = isMade || canBeMade(fresh);  // GDAL only warns when it cannot make one
        if (!isMeant || FAILED(replaceSideCar(fresh, target))) CPLError(CE_Failure, CPLE_FileIO, "%s cannot be written", target.c_str());
    }
}

HRESULT GdalSideCar::ChangeThrough(GDALDatasetUniquePtr dataset, const std::string& raster,
                                   const std::function<CPLErr(GDALDataset&)>& work) {
    if (!dataset) return RASTER_E_OPEN;
    if (!dynamic_cast<GDALPamDataset*>(dataset.get())) return STG_E_ACCESSDENIED;  // an XML description that joins images has no side-car
    if (RasterFiles::IsLocal(raster)) {
        const int columns = dataset->GetRasterXSize(), rows = dataset->GetRasterYSize(), bands = dataset->GetRasterCount();
        return GdalSideCar(LocationOf(*dataset, raster), columns, rows, bands, typeOf(*dataset), dataset.get()).Change(work);
    }
    const GdalErrors errors;
    const CPLErr done = work(*dataset);
    dataset.reset();  // writes the .aux.xml
    if (errors.Any()) return errors.WriteResult(raster);
    return done != CE_None ? E_FAIL : errors.Mentions("Unable to save auxiliary") ? STG_E_ACCESSDENIED : S_OK;
}

HRESULT GdalSideCar::CompleteCopy(GDALDataset& source, const std::string& copy, bool losesNoData) {
    const GDALDatasetUniquePtr made(GDALDataset::Open(copy.c_str(), GDAL_OF_RASTER));
    if (!made) return RASTER_E_OPEN;
    const std::vector<MissingItems> missing = findMissing(source, *made);
    if (missing.empty()) return S_OK;
    const int bands = made->GetRasterCount();
    GdalSideCar sideCar(LocationOf(*made, copy), made->GetRasterXSize(), made->GetRasterYSize(), bands, typeOf(*made));
    return sideCar.Change([&](GDALDataset& beside) {
        const CPLErr added = add(missing, beside);
        for (int i = 1; losesNoData && i <= bands; ++i) beside.GetRasterBand(i)->SetMetadataItem("NoData", nullptr, ownDomain);
        return added;
    });
}

bool GdalSideCar::CompleteStage(GDALDataset& source, GDALDataset& stage) { return add(findMissing(source, stage), stage) == CE_None; }

GDALDataset* GdalSideCar::WithSideCar(GDALDataset* dataset, const std::string& file) {
    VSIStatBufL status;
    if (!dataset || readsWholeSideCar(*dataset)) return dataset;
    const Location place = LocationOf(*dataset, file);
    if (VSIStatL(place.file.c_str(), &status) != 0) return dataset;
    const QuietGdal quiet;
    const int bands = dataset->GetRasterCount();
    auto beside = std::make_unique<GdalSideCar>(place, dataset->GetRasterXSize(), dataset->GetRasterYSize(), bands, GDT_Byte);
    beside->TryLoadXML();
    for (int i = 1; i <= bands; ++i) {
        GDALRasterBand &from = *beside->GetRasterBand(i), &to = *dataset->GetRasterBand(i);
        double low = 0, high = 0;
        int count = 0;
        GUIntBig* bins = nullptr;
        if (from.GetDefaultHistogram(&low, &high, &count, &bins, FALSE, nullptr, nullptr) == CE_None && count > 0) {
            std::string text = CPLSPrintf("%.17g %.17g", low, high);
            for (int k = 0; k < count; ++k) text += CPLSPrintf(" " CPL_FRMT_GUIB, bins[k]);
            to.GDALMajorObject::SetMetadataItem(histogramItem, text.c_str(), ownDomain);
        }
        CPLFree(bins);
        const CPLStringList domains(from.GetMetadataDomainList());
        for (int k = 0; k < domains.size(); ++k)
            for (CSLConstList item = from.GetMetadata(domains[k]); item && *item; ++item) {
                char* name = nullptr;
                const char* value = CPLParseNameValue(*item, &name);
                if (name && value) to.GDALMajorObject::SetMetadataItem(name, value, domains[k]);  // bypasses drivers that would store it
                CPLFree(name);
            }
    }
    return new SideCarOverlay(dataset, std::move(beside), place);
}

}
