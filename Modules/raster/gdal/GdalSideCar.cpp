/*
 * Reads and rewrites the metadata that GDAL keeps beside a raster. For a local file, a change
 * loads the old side-car into a dataset without pixels, applies the caller's edit, writes the
 * result under a second name and then puts it in place of the old one. Lookups ask the side-car
 * first and the raster itself second. Changes rely on the caller holding a Lock, which excludes
 * threads through a mutex shared per folder and other processes through a lock on that folder. For
 * formats that do not read the whole side-car, an overlay dataset joins both sources.
 */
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

    // Takes its width from the dataset, whose size must therefore be set before its bands are
    // made.
    Band(GDALDataset* dataset, int number, GDALDataType type, GDALRasterBand* inFile) : inFile(inFile) {
        poDS = dataset;
        nBand = number;
        eDataType = type;
        nBlockXSize = dataset->GetRasterXSize();
        nBlockYSize = 1;
    }
    // There are no pixels here, so whatever would need them, such as computing a histogram, has to
    // be left to the band of the file.
    CPLErr IReadBlock(int, int, void*) override { return CE_Failure; }
    const char* GetMetadataItem(const char* name, const char* domain) override {
        const char* const value = GDALPamRasterBand::GetMetadataItem(name, domain);
        return value || !inFile ? value : inFile->GetMetadataItem(name, domain);
    }
    double GetNoDataValue(int* hasNoData) override {
        // A local flag is needed because the caller may pass null for hasNoData, and the choice
        // between side-car and file depends on it.
        int isInSideCar = FALSE;
        const double value = GDALPamRasterBand::GetNoDataValue(&isInSideCar);
        if (!isInSideCar && inFile) return inFile->GetNoDataValue(hasNoData);
        if (hasNoData) *hasNoData = isInSideCar;
        return value;
    }
    CPLErr GetDefaultHistogram(double* low, double* high, int* count, GUIntBig** bins, int force, GDALProgressFunc progress,
                               void* data) override {
        // Asks with force off, so that GDAL returns a stored histogram or none, rather than trying
        // to compute one from pixels this band cannot read. The caller's force and progress apply
        // to the band of the file.
        const CPLErr status = GDALPamRasterBand::GetDefaultHistogram(low, high, count, bins, FALSE, nullptr, nullptr);
        return status == CE_None || !inFile ? status : inFile->GetDefaultHistogram(low, high, count, bins, force, progress, data);
    }

    // Copies name, unit, scale and offset: if a band has an entry in the side-car without these, GDAL treats it as having none.
    void CopyFileItems() {
        if (!inFile) return;
        if (!*GetDescription()) SetDescription(inFile->GetDescription());
        if (!*GetUnitType()) SetUnitType(inFile->GetUnitType());
        int hasScale = FALSE, hasOffset = FALSE;
        const double scale = inFile->GetScale(&hasScale), offset = inFile->GetOffset(&hasOffset);
        // 1 and 0 are what GDAL reports when no scale or offset is set. If the file has scale 0.1
        // and the side-car has none, GetScale() gives 1 and 0.1 is stored; if the side-car says
        // 0.5, that stays.
        if (hasScale && GetScale() == 1) SetScale(scale);
        if (hasOffset && GetOffset() == 0) SetOffset(offset);
    }
};

// A file whose writing was cut short lacks closing tags, so the parser returns null for it.
bool isCompleteXml(const std::string& path) {
    const QuietGdal quiet;
    CPLXMLNode* document = CPLParseXMLFile(path.c_str());
    CPLDestroyXMLNode(document);
    return document;
}

// Sets the file into which a dataset writes its side-car.
void setSideCarFile(GDALDatasetPamInfo& info, const std::string& file) {
    // GDAL frees this string itself when it closes the dataset, so it must come from GDAL's
    // allocator, and the previous one must be freed here.
    CPLFree(info.pszPamFilename);
    info.pszPamFilename = CPLStrdup(file.c_str());
}

// Creates the file and deletes it again. A file that already has this name would be lost, so call
// it for a free name.
bool canCreate(const std::string& path) { return std::ofstream(path) && unlink(path.c_str()) == 0; }

// Without a new file, nothing is left to be stored, and the old one is deleted, unless it is unreadable.
HRESULT replaceSideCar(const std::string& newFile, const std::string& oldFile) {
    // If there is no old file either, access() or unlink() sets ENOENT, which counts as success:
    // there was nothing to delete.
    if (!RasterFiles::Exists(newFile))
        return (access(oldFile.c_str(), R_OK) == 0 && unlink(oldFile.c_str()) == 0) || errno == ENOENT ? S_OK : STG_E_ACCESSDENIED;
    // Checked before the rename, so that a truncated new file cannot take the place of a complete
    // old one.
    const bool isDiskFull = !isCompleteXml(newFile);
    if (!isDiskFull && RenameOver(newFile, oldFile)) return S_OK;
    // After a failure the old side-car is still there and the new file is removed, so no partial
    // file is left behind.
    VSIUnlink(newFile.c_str());
    return isDiskFull ? STG_E_MEDIUMFULL : STG_E_ACCESSDENIED;
}

// Whether GDAL reads the whole side-car of a dataset: not for virtual rasters, Zarr and a few other formats.
bool readsWholeSideCar(GDALDataset& dataset) { return dynamic_cast<GDALPamDataset*>(&dataset) && !traitsOf(dataset).readsSideCarInPart; }

// The type of the first band stands for all of them; a dataset without bands still needs some
// type.
GDALDataType typeOf(GDALDataset& dataset) { return dataset.GetRasterCount() ? dataset.GetRasterBand(1)->GetRasterDataType() : GDT_Byte; }

// The items are borrowed from the source dataset, not copied, so the source must stay open and
// unchanged until add() has stored them.
struct MissingItems { int band; std::string domain; GdalItems items; };  // band 0: of the dataset

GDALMajorObject& partOf(GDALDataset& dataset, int band) {
    // The cast gives both branches a common type; a band and a dataset share only this base class.
    return band ? static_cast<GDALMajorObject&>(*dataset.GetRasterBand(band)) : dataset;
}

// Compares whole domains: one is missing if the source has items in it and the copy has none. A
// domain that the copy holds in part is left as it is.
std::vector<MissingItems> findMissing(GDALDataset& source, GDALDataset& copy) {
    // Domains that describe the source file itself and could be wrong for another file. They are
    // compared without regard to case.
    static constexpr const char* belongToFile[] = {"",    "IMAGE_STRUCTURE", "SUBDATASETS",   "DERIVED_SUBDATASETS",
                                                   "RPC", "GEOLOCATION",     "COLOR_PROFILE", "EXIF",
                                                   "FLIR"};
    std::vector<MissingItems> missing;
    // Starts at 0 for the dataset and ends at the last band that both have: with 4 bands in the
    // source and 3 in the copy, it visits 0, 1, 2 and 3.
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
    // CPLErr values grow with severity, so the maximum is the worst result. A failure does not
    // keep the remaining domains from being stored.
    for (const auto& [band, domain, items] : missing) result = std::max(result, partOf(copy, band).SetMetadata(items, domain.c_str()));
    return result;
}

// Metadata items of the dataset are read from the side-car, then from the file; those of the bands were copied into the bands.
class SideCarOverlay final : public GDALProxyDataset {
public:
    const GdalSideCar::Location location;

    SideCarOverlay(GDALDataset* file, std::unique_ptr<GdalSideCar> sideCar, const GdalSideCar::Location& location)
        : location(location), file(file), sideCar(std::move(sideCar)) {
        nRasterXSize = file->GetRasterXSize();
        nRasterYSize = file->GetRasterYSize();
        eAccess = file->GetAccess();
        SetDescription(file->GetDescription());
        nBands = file->GetRasterCount();
        // Filled directly, because SetBand would make this dataset the owner of bands that belong
        // to the file. The extra element keeps the array from being empty when there are no bands.
        papoBands = static_cast<GDALRasterBand**>(CPLCalloc(size_t(nBands) + 1, sizeof(GDALRasterBand*)));
        for (int i = 0; i < nBands; ++i) papoBands[i] = file->GetRasterBand(i + 1);
    }
    // The base destructor deletes the first nBands bands, and it runs after the member `file` has
    // been destroyed and its bands with it. With 0 it frees just the array.
    ~SideCarOverlay() override { nBands = 0; }  // they belong to the file

    char** GetMetadataDomainList() override {
        const CPLStringList sideCarDomains(sideCar->GetMetadataDomainList());
        return CSLMerge(file->GetMetadataDomainList(), sideCarDomains.List());
    }
    // A domain comes as a whole from one place: if the side-car has any items in it, the list does
    // not show those of the file. GetMetadataItem below decides for each item instead.
    GdalItems GetMetadata(const char* domain) override {
        const GdalItems items = sideCar->GetMetadata(domain);
        return items && *items ? items : file->GetMetadata(domain);
    }
    const char* GetMetadataItem(const char* name, const char* domain) override {
        const char* const value = sideCar->GetMetadataItem(name, domain);
        return value ? value : file->GetMetadataItem(name, domain);
    }

protected:
    // GDALProxyDataset forwards to this dataset the calls that are not overridden above, such as
    // those for the georeference.
    GDALDataset* RefUnderlyingDataset() const override { return file.get(); }

private:
    const GDALDatasetUniquePtr file;
    const std::unique_ptr<GdalSideCar> sideCar;
};

}

GdalSideCar::Location GdalSideCar::LocationOf(GDALDataset& dataset, const std::string& file) {
    // An overlay is not a GDALPamDataset, so the location that was found when it was made must
    // come from the overlay itself.
    if (const auto* overlay = dynamic_cast<SideCarOverlay*>(&dataset)) return overlay->location;
    // GDAL 3.10 stores a side-car for each view of a Zarr array, among its tiles.
    auto* pamDataset = isOfDriver(dataset, "Zarr") ? nullptr : dynamic_cast<GDALPamDataset*>(&dataset);
    const GDALDatasetPamInfo* info = pamDataset ? pamDataset->GetPamInfo() : nullptr;
    const bool isOfGeoPackage = info && STARTS_WITH_CI(file.c_str(), "GPKG:");  // which specifies its file, but not the raster
    // For "GPKG:/d/a.gpkg:roads" the part is "roads", the text after the last colon; with the
    // physical file /d/a.gpkg, the side-car is /d/a.gpkg.aux.xml.
    if (isOfGeoPackage) return {info->osPhysicalFilename + ".aux.xml", file.substr(file.rfind(':') + 1)};
    // Prefers the name that the driver has chosen. Otherwise a.tif gets a.tif.aux.xml, and the
    // part stays empty unless the driver has named a subdataset.
    return {info && info->pszPamFilename ? info->pszPamFilename : file + ".aux.xml", info ? std::string(info->osSubdatasetName) : ""};
}

// A local raster name need not be a file. For such a name, ".aux.xml" is cut from the side-car's
// name, and what remains must exist: for /d/a.nc.aux.xml that is /d/a.nc.
bool GdalSideCar::CanHaveSideCar(const std::string& raster, const Location& location) {
    for (const char* archive : {"/vsizip/", "/vsitar/", "/vsigzip/", "/vsi7z/", "/vsirar/"})
        if (STARTS_WITH_CI(raster.c_str(), archive)) return false;
    if (!RasterFiles::IsLocal(raster)) return true;
    if (!RasterFiles::IsLocal(location.file)) return false;  // some drivers open archives by themselves
    // An image inside a file shares that file's side-car; a page of a TIFF, or an XML description that joins images, has none.
    return RasterFiles::Exists(raster) || RasterFiles::Exists(location.file.substr(0, location.file.rfind(".aux.xml")));
}

// Shared by the threads of this process that store something in one folder
struct GdalSideCar::Lock::Folder {
    // Recursive, so that a thread can take a second Lock on the same folder while it holds the
    // first.
    std::recursive_mutex threadLock;
    // Counts nested Locks that succeeded. At 0, the next Lock is the outermost one and must take
    // the lock against other processes.
    int holds = 0;  // of the thread whose turn it is
    // lastHeld is when a Lock was last given back, and lastLeft when the threads last paused for
    // others. Both are used under threadLock.
    std::chrono::steady_clock::time_point lastHeld, lastLeft;  // left: to other processes

    static std::shared_ptr<Folder> At(const std::string& path);
};

std::shared_ptr<GdalSideCar::Lock::Folder> GdalSideCar::Lock::Folder::At(const std::string& path) {
    // The mutex and the map are allocated and not deleted, so they outlive static destructors, and
    // a thread that still runs while the process exits can use them.
    static std::mutex& mutex = *new std::mutex;
    // Device and inode identify the folder, so different paths to it, for example through a link,
    // lead to the same mutex. The weak pointers let a Folder end with its last Lock.
    static auto& folders = *new std::map<std::tuple<pid_t, dev_t, ino_t>, std::weak_ptr<Folder>>;
    struct stat status{};
    // Without an inode there is nothing to share: each call gets its own Folder, which excludes no
    // other thread.
    if (stat(path.c_str(), &status) != 0) return std::make_shared<Folder>();  // of a server, or in memory
    std::lock_guard guard(mutex);
    std::erase_if(folders, [](const auto& entry) { return entry.second.expired(); });
    std::weak_ptr<Folder>& entry = folders[{getpid(), status.st_dev, status.st_ino}];  // after a fork, inherited locks are never released
    // Null if the entry is new, or if its last Lock has gone since the expired entries were
    // erased, as that happens without this mutex.
    std::shared_ptr<Folder> folder = entry.lock();
    if (!folder) entry = folder = std::make_shared<Folder>();
    return folder;
}

// Read access to a folder is enough to hold its lock forever, so each wait for other processes must be limited. If one holds it too long,
// all waiting threads give up together.
GdalSideCar::Lock::Lock(const std::string& sideCar) {
    using namespace std::chrono;
    // Taken before waiting for other threads, so that the comparison with lastHeld below shows
    // whether another thread gave the lock back in the meantime.
    const auto begin = steady_clock::now();
    std::error_code ignored;
    // Made absolute because a bare file name has no parent path that could be opened.
    const std::string path = std::filesystem::absolute(sideCar, ignored).parent_path();
    folder = Folder::At(path);
    threadLock = std::unique_lock(folder->threadLock);
    const bool hasQueue = folder->lastHeld > begin;
    // Threads that hand the lock to each other without a break could shut out other processes.
    // After 50 ms of this, the next thread sleeps 2 ms before it takes the process lock, which is
    // long enough for a process that tries each millisecond.
    if (hasQueue && steady_clock::now() - folder->lastLeft > milliseconds(50)) {  // other processes try once a millisecond, as below
        std::this_thread::sleep_for(milliseconds(2));
        folder->lastLeft = steady_clock::now();
    }
    // Only the outermost Lock opens the folder: a second descriptor would conflict with the first,
    // even within one thread. If the folder cannot be opened, the Lock counts as held but excludes
    // just threads. O_CLOEXEC keeps started programs from inheriting the lock.
    if (folder->holds == 0) processLock = FileLock(open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    const auto tryLock = [&] { return isHeld = processLock < 0 || TakeLock(processLock, LOCK_EX | LOCK_NB); };
    // Time spent behind successful threads does not count: if this one began at 0 s and its
    // predecessor finished at 10 s, it tries until 13 s. A predecessor that failed leaves lastHeld
    // as it was, so the time limit is not extended. At least one attempt is made in either case.
    const auto end = std::max(begin, folder->lastHeld) + seconds(3);
    while (!tryLock() && steady_clock::now() < end) std::this_thread::sleep_for(milliseconds(1));
    folder->holds += isHeld;
}

GdalSideCar::Lock::~Lock() {
    // A failed Lock must change neither the count nor lastHeld, from which waiting threads derive
    // their time limit.
    if (!isHeld) return;
    --folder->holds;
    // The members are destroyed after this, in reverse order: first the process lock, then the
    // thread lock, and last the reference to the Folder that contains the mutex.
    folder->lastHeld = std::chrono::steady_clock::now();
}

GdalSideCar::GdalSideCar(const Location& location, int columns, int rows, int bands, GDALDataType type, GDALDataset* file)
    : location(location), file(file) {
    // The size comes first because each Band reads it in its constructor. If a file is given, it
    // must have at least as many bands as are requested here.
    nRasterXSize = columns;
    nRasterYSize = rows;
    for (int i = 1; i <= bands; ++i) SetBand(i, new Band(this, i, type, file ? file->GetRasterBand(i) : nullptr));
    // Creates psPam, which the following lines fill. With the file name set, GDAL uses it instead
    // of deriving one from the description.
    PamInitialize();
    psPam->pszPamFilename = CPLStrdup(location.file.c_str());
    // Makes GDAL read and write just the entry of this image in a file that several images share.
    if (!location.part.empty()) SetSubdatasetName(location.part.c_str());
    if (file) SetDescription(file->GetDescription());  // by which GDAL finds "a.aux" of older programs while there is no .aux.xml
}

const char* GdalSideCar::GetMetadataItem(const char* name, const char* domain) {
    const char* const value = GDALPamDataset::GetMetadataItem(name, domain);
    return value || !file ? value : file->GetMetadataItem(name, domain);
}

// The base destructor writes a side-car that is marked as changed, so the mark must be removed
// before it runs.
GdalSideCar::~GdalSideCar() { nPamFlags &= ~GPF_DIRTY; }  // stored by Change, or not at all

// Keeps the entries of single images in the file: GDAL loses them when it writes those of the whole file.
CPLErr GdalSideCar::keepParts(const std::string& newFile) const {
    const QuietGdal quiet;
    const CPLXMLTreeCloser oldDocument(CPLParseXMLFile(location.file.c_str()));
    // The equals sign makes the search begin at the root element itself instead of its children.
    CPLXMLNode* const oldRoot = oldDocument ? CPLGetXMLNode(oldDocument.get(), "=PAMDataset") : nullptr;
    if (!oldRoot || !CPLGetXMLNode(oldRoot, "Subdataset")) return CE_None;
    CPLXMLTreeCloser newDocument(CPLParseXMLFile(newFile.c_str()));
    // There may be no new file, if the edit left nothing for the file as a whole. The parts then
    // still need a root element to hold them.
    if (!newDocument) newDocument.reset(CPLCreateXMLNode(nullptr, CXT_Element, "PAMDataset"));
    CPLXMLNode* const newRoot = CPLGetXMLNode(newDocument.get(), "=PAMDataset");
    for (const CPLXMLNode* child = oldRoot->psChild; newRoot && child; child = child->psNext) {
        if (child->eType != CXT_Element || !EQUAL(child->pszValue, "Subdataset")) continue;
        // CPLCloneXMLTree also copies the siblings that follow a node. The shallow copy with
        // psNext cleared limits it to this element and its children, while the old document stays
        // intact.
        CPLXMLNode part = *child;
        part.psNext = nullptr;
        CPLAddXMLChild(newRoot, CPLCloneXMLTree(&part));
    }
    return newRoot && CPLSerializeXMLTreeToFile(newDocument.get(), newFile.c_str()) ? CE_None : CE_Failure;
}

HRESULT GdalSideCar::Inspect(const std::function<HRESULT(GDALDataset&)>& visit) {
    {
        const QuietGdal quiet;
        // The result is not used: if there is no side-car, visit gets a dataset without stored
        // items.
        TryLoadXML();
    }
    return visit(*this);
}

// Returns S_OK without touching the file if the edit changes nothing. The old file is replaced in
// the last step, so an earlier failure leaves it as it was.
HRESULT GdalSideCar::Change(const std::function<CPLErr(GDALDataset&)>& edit) {
    const std::string &target = location.file, newFile = target + ".new";
    VSIUnlink(newFile.c_str());  // a link there would be followed
    GdalErrors errors;
    const FailedReads failedReads;  // what could not be read would be missing from the new file
    VSIStatBufL status;
    // Must come before setSideCarFile, since it reads from the file that is set at that time,
    // which is still the old one.
    TryLoadXML();
    const bool isMerged = file && traitsOf(*file).mergesSideCar;
    for (int i = 1; !isMerged && i <= nBands; ++i) static_cast<Band*>(GetRasterBand(i))->CopyFileItems();
    // Loading and CopyFileItems may have marked the side-car as changed. With the mark removed, it
    // shows afterwards whether the edit itself changed something.
    nPamFlags &= ~GPF_DIRTY;
    if (edit(*this) != CE_None || failedReads) return E_FAIL;
    if (!(nPamFlags & GPF_DIRTY)) return S_OK;
    CreateWithPermissionsOf(newFile, target);
    setSideCarFile(*psPam, newFile);
    // For one image of several, the old file is copied first, and TrySaveXML then replaces one
    // entry in the copy. For the file as a whole it is the other way round: GDAL writes a new file
    // and keepParts adds the entries of the images.
    const bool hasOthers = !location.part.empty() && VSIStatL(target.c_str(), &status) == 0;  // GDAL adds a part to the others
    CPLErr saveStatus = hasOthers && CPLCopyFile(newFile.c_str(), target.c_str()) != 0 ? CE_Failure : TrySaveXML();
    if (saveStatus == CE_None && location.part.empty()) saveStatus = keepParts(newFile);
    if (saveStatus != CE_None || failedReads) {
        // If the new file exists, it could be created but not finished, which is reported as a
        // full disk. If not, the folder did not permit it.
        const bool isIncomplete = VSIStatL(newFile.c_str(), &status) == 0;
        VSIUnlink(newFile.c_str());
        return failedReads ? E_FAIL : isIncomplete ? STG_E_MEDIUMFULL : STG_E_ACCESSDENIED;
    }
    return replaceSideCar(newFile, target);
}

// Lets GDAL write to a second name while it closes the dataset, then moves the result into place.
// Where it returns early, the dataset is closed as usual when the parameter is destroyed, and GDAL
// writes to its own file name.
void GdalSideCar::Close(GDALDatasetUniquePtr dataset) {
    auto* const pamDataset = dynamic_cast<GDALPamDataset*>(dataset.get());
    GDALDatasetPamInfo* const info = pamDataset ? pamDataset->GetPamInfo() : nullptr;
    if (!info) return;
    // The name, location and change mark are read before reset(), which destroys the dataset they
    // come from.
    const std::string file = dataset->GetDescription();
    const auto [target, part] = LocationOf(*dataset, file);
    // Without a slash, rfind gives npos, and npos + 1 is 0: the folder is empty, and "." is tested
    // below.
    const std::string newFile = RasterFiles::UnfinishedName(target), folder = target.substr(0, target.rfind('/') + 1);
    if (!RasterFiles::IsLocal(target) || !part.empty() || access(folder.empty() ? "." : folder.c_str(), W_OK) != 0) return;
    VSIUnlink(newFile.c_str());  // a link there would be followed
    setSideCarFile(*info, newFile);
    const bool isChanged = pamDataset->GetPamFlags() & GPF_DIRTY;
    // Closing writes the side-car, now under the new name.
    dataset.reset();
    if (!RasterFiles::Exists(file)) VSIUnlink(newFile.c_str());  // of a temporary one, which was deleted once it was created
    else if (isChanged || access(newFile.c_str(), F_OK) == 0) {
        // A changed side-car without a new file can mean that nothing was left to store or that
        // writing failed. If a file can be created there, it was the former, and replaceSideCar
        // deletes the old one; otherwise the old one stays.
        const bool isMeant = RasterFiles::Exists(newFile) || canCreate(newFile);  // GDAL only warns when it cannot make one
        // There is no return value, so a failure is reported as a GDAL error, which a caller has
        // to watch for.
        if (!isMeant || FAILED(replaceSideCar(newFile, target))) CPLError(CE_Failure, CPLE_FileIO, "%s cannot be written", target.c_str());
    }
}

HRESULT GdalSideCar::ChangeThrough(GDALDatasetUniquePtr dataset, const std::string& raster,
                                   const std::function<CPLErr(GDALDataset&)>& edit) {
    if (!dataset) return RASTER_E_OPEN;
    if (!dynamic_cast<GDALPamDataset*>(dataset.get())) return STG_E_ACCESSDENIED;  // an XML description that joins images has no side-car
    if (RasterFiles::IsLocal(raster)) {
        const int columns = dataset->GetRasterXSize(), rows = dataset->GetRasterYSize(), bands = dataset->GetRasterCount();
        // The dataset stays open during the change, because it supplies the values that the
        // side-car lacks.
        return GdalSideCar(LocationOf(*dataset, raster), columns, rows, bands, typeOf(*dataset), dataset.get()).Change(edit);
    }
    // Must outlive reset(), since errors in writing appear when the dataset closes, after the edit
    // has returned its status.
    const GdalErrors errors;
    const CPLErr status = edit(*dataset);
    dataset.reset();  // writes the .aux.xml
    if (errors.Any()) return errors.WriteResult(raster);
    // GDAL reports a side-car that it could not save by a warning, so its text is searched for.
    return status != CE_None ? E_FAIL : errors.Mentions("Unable to save auxiliary") ? STG_E_ACCESSDENIED : S_OK;
}

HRESULT GdalSideCar::CompleteCopy(GDALDataset& source, const std::string& copy, bool losesNoData) {
    const GDALDatasetUniquePtr dataset(GDALDataset::Open(copy.c_str(), GDAL_OF_RASTER));
    if (!dataset) return RASTER_E_OPEN;
    const std::vector<MissingItems> missing = findMissing(source, *dataset);
    if (missing.empty()) return S_OK;
    const int bands = dataset->GetRasterCount();
    // The copy is not passed as the source of other values, so its own items are not written into
    // the side-car.
    GdalSideCar sideCar(LocationOf(*dataset, copy), dataset->GetRasterXSize(), dataset->GetRasterYSize(), bands, typeOf(*dataset));
    return sideCar.Change([&](GDALDataset& content) {
        const CPLErr status = add(missing, content);
        // A null value removes the item. This comes after add(), which may have brought it along
        // from the source.
        for (int i = 1; losesNoData && i <= bands; ++i) content.GetRasterBand(i)->SetMetadataItem("NoData", nullptr, ownDomain);
        return status;
    });
}

// Any result above CE_None counts as failure, even a warning.
bool GdalSideCar::CompleteStage(GDALDataset& source, GDALDataset& stage) { return add(findMissing(source, stage), stage) == CE_None; }

GDALDataset* GdalSideCar::WithSideCar(GDALDataset* dataset, const std::string& file) {
    VSIStatBufL status;
    // Here and below, the dataset is returned as it is when there is nothing to add, null
    // included, so the caller owns the result in each case.
    if (!dataset || readsWholeSideCar(*dataset)) return dataset;
    const Location location = LocationOf(*dataset, file);
    if (VSIStatL(location.file.c_str(), &status) != 0) return dataset;
    const QuietGdal quiet;
    const int bands = dataset->GetRasterCount();
    // The data type does not matter, as no pixels are read through this dataset.
    auto sideCar = std::make_unique<GdalSideCar>(location, dataset->GetRasterXSize(), dataset->GetRasterYSize(), bands, GDT_Byte);
    sideCar->TryLoadXML();
    for (int i = 1; i <= bands; ++i) {
        GDALRasterBand &from = *sideCar->GetRasterBand(i), &to = *dataset->GetRasterBand(i);
        double low = 0, high = 0;
        int count = 0;
        GUIntBig* bins = nullptr;
        if (from.GetDefaultHistogram(&low, &high, &count, &bins, FALSE, nullptr, nullptr) == CE_None && count > 0) {
            // 17 significant digits keep a double exact. Limits -0.5 and 2.5 with counts 4, 0 and
            // 7 become "-0.5 2.5 4 0 7".
            std::string text = CPLSPrintf("%.17g %.17g", low, high);
            for (int k = 0; k < count; ++k) text += CPLSPrintf(" " CPL_FRMT_GUIB, bins[k]);
            to.GDALMajorObject::SetMetadataItem(histogramItem, text.c_str(), ownDomain);
        }
        // GDAL allocates the counts for the caller; if there is no histogram, the pointer is still
        // null, which CPLFree accepts.
        CPLFree(bins);
        const CPLStringList domains(from.GetMetadataDomainList());
        for (int k = 0; k < domains.size(); ++k)
            for (CSLConstList item = from.GetMetadata(domains[k]); item && *item; ++item) {
                char* name = nullptr;
                // The value points into the item, while the name is a new string that must be
                // freed. An entry that cannot be split gives null and is skipped.
                const char* value = CPLParseNameValue(*item, &name);
                if (name && value) to.GDALMajorObject::SetMetadataItem(name, value, domains[k]);  // bypasses drivers that would store it
                CPLFree(name);
            }
    }
    // The overlay now owns both datasets. It looks up items of the dataset in the side-car at each
    // call, whereas those of the bands were copied above, because it hands out the file's own
    // bands.
    return new SideCarOverlay(dataset, std::move(sideCar), location);
}

}
