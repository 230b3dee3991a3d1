#include "Modules/raster/gdal/GdalFile.h"
#include <algorithm>
#include <fcntl.h>
#include <filesystem>
#include <unistd.h>
#include "Modules/raster/StoredRasterBand.h"
#include "Modules/raster/gdal/BilHeader.h"
#include "Modules/raster/gdal/FileItems.h"
#include "Modules/raster/gdal/OpenFiles.h"
#include "Modules/raster/gdal/OwnFiles.h"
#include "objects/workspace/FolderPath.h"
#include "pixelops/noData.h"

inline namespace tessarin {

namespace {

std::string diskNameOf(const String& name) {
    const GuardedFile guarded(name.ToUtf8(), cloud::StoreScope::Current());  // checking for a file may query a server
    const std::string host = HostPath(name);
    return RasterFiles::Exists(host) ? host : name.ToUtf8();
}

GDALDatasetUniquePtr makeFile(const GdalFile::NewFile& description, const std::string& name, const GdalErrors& errors) {
    GDALDriver* const driver = GetGDALDriverManager()->GetDriverByName(description.format->driver);
    CPLStringList options = description.options;
    const bool isTiff = EQUAL(description.format->driver, "GTiff");
    if (isTiff) options.AddString(emptyBlocksOption);
    adjustForLineLength(*description.format, description.columns, options);
    GDALDatasetUniquePtr file(driver->Create(name.c_str(), description.columns, description.rows, description.bands,
                                             gdalPixels(description.type).type, options.List()));
    // GDAL delays writing the header of a TIFF: only now it reaches the disk, or fails to.
    if (file && isTiff && (file->FlushCache(false), errors.Any())) file.reset();
    // GDAL fills a TIFF with copies of one strip, and these compressions cannot read a last one that has too many rows.
    const char* const method = options.FetchNameValueDef("COMPRESS", "");
    const bool needsLastRow = description.format->traits.endsWithLastRow || STARTS_WITH_CI(method, "LERC") || EQUAL(method, "WEBP");
    uint8_t zero = 0;
    for (int band = 1; file && needsLastRow && band <= description.bands; ++band)
        if (file->GetRasterBand(band)->RasterIO(GF_Write, 0, description.rows - 1, 1, 1, &zero, 1, 1, GDT_Byte, 0, 0, nullptr) != CE_None)
            file.reset();
    // Writes the last row now: GDAL's cache would keep it until the disk may be full.
    if (file && description.format->traits.endsWithLastRow && (file->FlushCache(false), errors.Any())) file.reset();
    return file;
}

bool allBandsHaveNoData(GDALDataset& dataset) {  // for all bands
    int hasNoData = TRUE;
    for (GDALRasterBand* band : dataset.GetBands())
        if (hasNoData) band->GetNoDataValue(&hasNoData);
    return hasNoData;
}

}

// Opening and creating

GdalFile::GdalFile(const std::string& name, const std::string& key, const CPLStringList& options, const cloud::StoreSettingsPtr& store)
    : key(key), handles(name, options, store) {}

HRESULT GdalFile::Open(const String& name, const CPLStringList& options, std::shared_ptr<GdalFile>& file, std::string& reason) {
    prepareGdal();
    const std::string diskName = diskNameOf(name);
    if (RasterFiles::IsPipe(diskName)) {
        reason = "a pipe, which may never send anything";
        return RASTER_E_OPEN;
    }
    std::string key = OpenFiles::KeyOf(diskName);
    for (int i = 0; i < options.size(); ++i) key += std::string("\n") + options[i];
    const cloud::StoreSettingsPtr store = cloud::StoreScope::Current();
    if (store) key += "\n" + store->Identity();
    HRESULT status = S_OK;
    do {  // repeated while another program replaces it
        file = OpenFiles::Get().Find(key, [&] { return std::shared_ptr<GdalFile>(new GdalFile(diskName, key, options, store)); });
        OpenFiles::Get().RenewParts(key);
        file->StoreChangesOfUsers(nullptr);
        status = file->open(reason);
    } while (FAILED(status) && reason == GdalHandles::replaced);
    return status;
}

HRESULT GdalFile::open(std::string& reason) {
    const GdalHandles::ExclusiveAccess exclusiveAccess(handles);
    if (isOpen) {
        const bool isRewritten = handles.IsRewritten() || (handles.IsFolder() && !handles.Writer());
        if (handles.IsGone()) {  // checked last: a new file looks like a rewritten one
            reason = GdalHandles::replaced;
            return RASTER_E_OPEN;
        }
        if (isRewritten) handles.CloseIdle(), reopen();
        return S_OK;
    }
    updateInheritedFailure();
    handles.RememberIdentity();
    GDALDatasetUniquePtr dataset = handles.Open(&reason);
    if (!dataset) return RASTER_E_OPEN;
    RETURN_IF_FAILED(describe(*dataset));
    isUpdatable = isWrittenInPlace(*dataset) && RasterFiles::IsWritable(handles.Name());
    handles.Keep(std::move(dataset));
    return S_OK;
}

HRESULT GdalFile::Create(const NewFile& description, std::shared_ptr<GdalFile>& file, std::string& reason) {
    prepareGdal();
    std::string diskName = description.path.ToUtf8();
    if (RasterFiles::IsLocal(diskName)) {  // it is written on closing, whatever the working folder is by then
        const std::filesystem::path hostPath = ExactHostPath(description.path);
        diskName = workspaces::AbsoluteFolderPath(hostPath.parent_path()) / hostPath.filename();
    }
    const std::string key = OpenFiles::KeyOf(diskName);
    const auto newFile = OpenFiles::Get().Create(key, [&] { return std::shared_ptr<GdalFile>(new GdalFile(diskName, key, {}, {})); });
    if (!newFile) return DATASET_E_EXISTS;  // it may be the source of what is about to be written
    file = newFile;
    return file->create(description, reason);
}

HRESULT GdalFile::create(const NewFile& description, std::string& reason) {
    const GdalHandles::ExclusiveAccess exclusiveAccess(handles);
    const std::string name = handles.Name();
    const char* const driver = description.format->driver;
    const bool isCopied = description.format->writing == GdalFormat::ByCopy;
    permanent = description.permanent;
    wasCreated = true;
    headers = description.format->traits.headers;
    for (const char* header : headers) {
        const std::string file = CPLResetExtension(name.c_str(), header);
        if (RasterFiles::Exists(file) && !RasterFiles(name).IsOwn(file)) return DATASET_E_EXISTS;  // of another raster, or of a shapefile
    }
    if (RasterFiles::Exists(name)) {
        if (RasterFiles::IsLocal(name) && faccessat(AT_FDCWD, name.c_str(), W_OK, AT_SYMLINK_NOFOLLOW) != 0) return STG_E_ACCESSDENIED;
        if (!isCopied && !RasterFiles::IsLocal(name) && !VSISupportsRandomWrite(name.c_str(), EQUAL(driver, "GTiff"))) {
            reason = "GDAL only replaces TIFF files there, and only with CPL_VSIL_USE_TEMP_FILE_FOR_RANDOM_WRITE=YES";
            return STG_E_ACCESSDENIED;
        }
        RETURN_IF_FAILED(handles.RefuseWhileWritten());
        if (!isCopied) RETURN_IF_FAILED(removeFiles());
    }
    if (!GetGDALDriverManager()->GetDriverByName(driver)) return E_NOTIMPL;
    if (!isCopied)  // GDAL would use these leftovers of a deleted raster for the new one, and follow links
        for (const char* suffix : {".aux.xml", ".msk", ".ovr", ".vat.dbf", ".vat.cpg"}) VSIUnlink((name + suffix).c_str());

    OpenFiles::Get().EndInherited();  // in a forked process, a full cache would first flush the parent's blocks, and wait for its threads
    sizeCacheForNewFile(int64_t(description.columns) * description.rows * description.bands);
    const GdalErrors errors;
    GDALDatasetUniquePtr file = isCopied ? StagedCopy::MakeStage(description.columns, description.rows, description.bands, description.type)
                                         : makeFile(description, name, errors);
    if (!file || FAILED(describe(*file))) {
        file.reset();
        reason = errors.Text();
        const HRESULT result = errors.Failure(name);
        if (!isCopied) VSIUnlink(name.c_str());
        for (const char* header : headers) VSIUnlink(CPLResetExtension(name.c_str(), header));
        return result;
    }
    pixels.type = description.type;
    const CPLStringList& options = description.options;
    if (isCopied) staged = std::make_unique<StagedCopy>(*description.format, options);
    else {  // GDAL reports neither before the file is opened again
        pixels.isLossy = isLossyCompression(options.FetchNameValue("COMPRESS"), options.FetchNameValue("MAX_Z_ERROR"));
        pixels.isPacked |= options.FetchNameValue("COMPRESS") != nullptr;
    }
    pixels.losesNoData = changesNoData(*description.format, options);
    unfinished = std::make_unique<UnfinishedPixels>(pixels, true);
    handles.SetWriter(std::move(file));
    isUpdatable = !isCopied;
    return isCopied ? S_OK : handles.Lock();
}

GdalFile::~GdalFile() {
    {
        const GdalHandles::ExclusiveAccess exclusiveAccess(handles);
        if (isOpen && !permanent && !handles.IsReplaced()) removeFiles();
        else {
            closeWriter();
            handles.CloseIdle();
        }
    }
    OpenFiles::Get().Leave(*this);
}

void GdalFile::resetAfterFork(std::vector<std::shared_ptr<void>>& inherited) {
    handles.ResetAfterFork(inherited);
    pendingFailure = pixelLoss = unfinished ? STG_E_WRITEFAULT : S_OK;  // after daemon() nobody is left to store pending changes
    writesAtLoss = handles.WritesSeen();
    unfinished.release();
    staged.release();
    new (&diskSpace) std::optional<DiskSpace>;
    levels = {};
    pixels.pending = {};
    isOpen = wasCreated = false;
    permanent = true;
    headers.clear();
    new (&levelsMutex) std::mutex;
    new (&usersMutex) std::recursive_mutex;
    for (User* user : users) user->ResetAfterFork();
}

void GdalFile::updateInheritedFailure() {
    if (!isOpen && FAILED(pixelLoss) && handles.IsWrittenSinceFork() && !IsBeingWritten(handles.Name())) pendingFailure = pixelLoss = S_OK;
}

HRESULT GdalFile::reopen() {
    GDALDatasetUniquePtr dataset = handles.Open();
    if (!dataset) return RASTER_E_OPEN;
    RETURN_IF_FAILED(describe(*dataset));
    handles.Keep(std::move(dataset));
    return S_OK;
}

HRESULT GdalFile::describe(GDALDataset& dataset) {
    sideCar = GdalSideCar::LocationOf(dataset, handles.Name());
    FilePixels newPixels = pixels;
    if (!newPixels.Describe(dataset)) return RASTER_E_OPEN;
    const bool hasNewSize = newPixels.width != pixels.width || newPixels.height != pixels.height || newPixels.bandCount != pixels.bandCount;
    if (hasNewSize) unfinished.reset();  // another program has replaced it
    isOpen = true;
    std::lock_guard guard(levelsMutex);
    pixels = std::move(newPixels);
    return S_OK;
}

// Users

void GdalFile::Join(User* user) {
    std::lock_guard guard(usersMutex);
    StoreChangesOfUsers(user);
    users.push_back(user);
}

HRESULT GdalFile::Leave(User* user) {
    {
        std::lock_guard guard(usersMutex);
        std::erase(users, user);
        if (!permanent) return S_OK;
        if (!users.empty()) return pendingFailure;
    }
    const GdalHandles::ExclusiveAccess exclusiveAccess(handles);
    return storePixels();
}

void GdalFile::StoreChangesOfUsers(User* except) {
    std::lock_guard guard(usersMutex);
    for (User* user : users)
        if (user != except) user->StoreChanges();
}

void GdalFile::NotifyPixelsChanged(User* writer, std::span<const int32_t> bands) {
    std::lock_guard guard(usersMutex);
    for (User* user : users)
        if (user != writer) user->PixelsChanged(bands);
}

bool GdalFile::IsShared() {
    std::lock_guard guard(usersMutex);
    return users.size() > 1;
}

// Pixels

HRESULT GdalFile::Read(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y) {
    if (!isOpen && FAILED(pixelLoss)) {  // in a forked process
        const GdalHandles::ExclusiveAccess exclusiveAccess(handles);
        updateInheritedFailure();
        if (SUCCEEDED(pixelLoss)) handles.CloseIdle(), reopen();
        if (!isOpen) return reportFailure(E_PENDING, Name(), "its parent process had not stored all pixels yet; refresh it");
    }
    const GdalHandles::Reader reader(handles);
    if (!reader.Dataset()) return reportFailure(RASTER_E_OPEN, Name());
    GdalErrors errors;
    const HRESULT result = unfinished ? unfinished->Read(*reader.Dataset(), window, bands, x, y)
                                      : pixels.Read(*reader.Dataset(), window, bands, x, y);
    // Reading makes room in GDAL's cache: pixels of earlier writes are written to disk now, which may fail.
    if (reader.IsWriter() && errors.Any() && SUCCEEDED(pendingFailure)) pendingFailure = errors.WriteResult(handles.Name());
    return result == E_FAIL || reader.failedReads ? reportFailure(E_FAIL, Name(), errors.Text()) : result;
}

HRESULT GdalFile::Write(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y) {
    OpenFiles::Get().FlushOtherFiles(*this, window.height * LineBytes());
    const GdalHandles::ExclusiveAccess exclusiveAccess(handles);
    updateInheritedFailure();
    if (FAILED(pendingFailure)) return pendingFailure.exchange(S_OK);
    RETURN_IF_FAILED(openWriter());
    const auto isGone = [&](const BandPlane& band) { return band.band >= pixels.bandCount; };  // another program has removed it
    if (std::ranges::any_of(bands, isGone)) return reportFailure(E_FAIL, Name(), "the file has fewer bands now");
    GdalErrors errors;
    if (diskSpace) RETURN_IF_FAILED(diskSpace->ForPixels(window, bands, x, y));
    const HRESULT status = unfinished->Write(*handles.Writer(), window, bands, x, y);
    if (FAILED(status) && !(status == STG_E_WRITEFAULT && errors.Any())) return status;
    levels.PixelsChanged();
    pixelLoss = S_OK;
    return errors.WriteResult(handles.Name());
}

void GdalFile::FlushDirty(std::unique_lock<std::mutex>& openFiles) {
    const GdalHandles::ExclusiveAccess exclusiveAccess(handles, std::try_to_lock);
    if (!exclusiveAccess || weak_from_this().expired()) return;  // one that is closing may be destroyed as soon as the lock is released
    openFiles.unlock();
    const HRESULT status = handles.Writer() ? pixels.FlushDirty(*handles.Writer(), 0) : S_OK;
    if (SUCCEEDED(status)) pixels.pending = {};  // also of a file that was deleted since
    else if (SUCCEEDED(pendingFailure)) pendingFailure = status;
    openFiles = handles.LockOpenFiles(*openFiles.mutex());
}

HRESULT GdalFile::openWriter() {
    if (handles.Writer()) return S_OK;
    RETURN_IF_FAILED(isUpdatable ? levels.FindHidden(handles.Name()) : STG_E_ACCESSDENIED);
    GDALDatasetUniquePtr writer;
    RETURN_IF_FAILED(handles.OpenWriter(writer));
    RETURN_IF_FAILED(describe(*writer));  // another process may have built levels since, or made a mask
    auto edits = unfinished ? nullptr : std::make_unique<UnfinishedPixels>(pixels, false);
    diskSpace.emplace(*writer, handles.Name(), pixels);
    if (edits) unfinished = std::move(edits);
    handles.SetWriter(std::move(writer));  // last: readers that find it assume that the rest exists
    return S_OK;
}

// All steps are executed, and the first failure is returned.
HRESULT GdalFile::completeFile() {
    HRESULT result = S_OK;
    const auto keep = [&](HRESULT step) { if (SUCCEEDED(result)) result = step; };
    const std::string name = handles.Name();
    GDALDataset& writer = *handles.Writer();
    // The header of a BIL has one NoData value. Set for a single band later, it would hide pixels of the others there.
    const bool isBil = isOfDriver(writer, "EHdr"), isForAll = wasCreated || allBandsHaveNoData(writer);
    std::string copy;
    const bool hasEdits = unfinished != nullptr;
    if (unfinished) keep(unfinished->Complete(writer, name, staged.get()));
    const bool areHidden = unfinished && unfinished->HidesPixels();
    if (wasCreated) {
        const GdalErrors errors;
        writeInterpretation(writer);
        keep(errors.WriteResult(name));
    }
    keep(staged ? staged->Write(writer, pixels, name, copy) : levels.RefreshInside(writer, name, pixels));
    {
        const GdalErrors errors;
        storeBlocks(writer);  // GDAL ends its compression threads before it stores masks, and another thread may be storing one by then
        diskSpace.reset();
        handles.CloseWriter();
        if (unfinished && !unfinished->IsRefused()) unfinished.reset();  // not earlier: readers that find the writer need it
        keep(errors.WriteResult(name));
        keep(levels.DeleteUnwanted(name, errors.Any()));
    }
    if (isBil && !completeBilHeader(name, isForAll ? sharedNoData(pixels.noData, pixels.type) : std::nullopt)) keep(STG_E_WRITEFAULT);
    if (!copy.empty()) {
        RasterFiles oldFiles(name);
        if (!hasEdits) oldFiles.ExcludeTable();  // the same pixels are written again
        const HRESULT status = RasterFiles(copy).ReplaceFilesOf(oldFiles);
        if (FAILED(status)) RasterFiles::RemoveUnfinished(copy);
        keep(status);
    }
    if (!copy.empty() || !handles.IsReplaced()) handles.RememberIdentity();  // if another program has replaced the file, the edits are lost
    if (areHidden) {
        const HRESULT status = alterSideCar(ownShape(), overrideFileNoData);
        if (status != STG_E_ACCESSDENIED) keep(status);
    }
    keep(SUCCEEDED(reopen()) ? S_OK : STG_E_WRITEFAULT);
    return result;
}

HRESULT GdalFile::closeWriter() {
    updateInheritedFailure();
    const HRESULT earlierFailure = pendingFailure.exchange(S_OK);
    if (!handles.Writer()) return earlierFailure;
    const HRESULT closeStatus = completeFile(), refreshStatus = refreshLevels();
    const HRESULT failure = FAILED(earlierFailure) ? earlierFailure : closeStatus;
    if (SUCCEEDED(pixelLoss) && failure != E_NOTIMPL) {  // which refers to missing pixels, and a NoData value may still indicate them
        pixelLoss = failure;
        writesAtLoss = handles.WritesSeen();
    }
    return FAILED(failure) ? failure : FAILED(pixelLoss) ? pixelLoss : refreshStatus;
}

HRESULT GdalFile::storePixels() {
    if (isRefusing()) {  // there may be NoData values by now
        RETURN_IF_FAILED(openWriter());
        levels.PixelsChanged();
    }
    const HRESULT status = closeWriter();
    if (FAILED(status) || !unfinished) return status;
    return reportFailure(E_NOTIMPL, Name(),
                         pixels.isLossy ? "some bands lack pixels that others have, and the lossy compression changes NoData values"
                                        : "some bands lack pixels that others have, but the file has only one mask: set a NoData value");
}

void GdalFile::DiscardRefusedPixels() {
    const GdalHandles::ExclusiveAccess exclusiveAccess(handles);
    if (isRefusing()) unfinished.reset();
}

HRESULT GdalFile::Flush() {
    const GdalHandles::ExclusiveAccess exclusiveAccess(handles);
    if (unfinished || handles.Writer()) return storePixels();
    updateInheritedFailure();
    handles.CloseIdle();  // another process may have written
    if (handles.WritesSeen() != writesAtLoss) pixelLoss = S_OK;
    reopen();  // it may have levels now, or a mask
    pendingFailure = S_OK;
    const HRESULT status = refreshLevels();
    return FAILED(pixelLoss) ? pixelLoss : status;
}

// Rebuilds levels that could not be rebuilt while the file was open. After a failure, such as a full disk, they are deleted, but stay due,
// and the next flush tries again.
HRESULT GdalFile::refreshLevels() {
    const std::optional<FileLevels::Plan> plan = levels.Due();
    if (!plan) return S_OK;
    const HRESULT status = replaceLevels(*plan, false);
    if (FAILED(status)) {
        buildLevels({}, false);
        levels.PutOff(*plan);
    }
    return status;
}

bool GdalFile::CanUpdate() const { return isUpdatable || handles.HasWriter(); }

bool GdalFile::IsBlank() {
    const GdalHandles::ExclusiveAccess exclusiveAccess(handles);
    return unfinished && unfinished->IsBlank();
}

void GdalFile::SetNoData(const std::vector<std::optional<double>>& values) {
    const GdalHandles::ExclusiveAccess exclusiveAccess(handles);
    pixels.noData = values;
    pixels.noData.resize(size_t(pixels.bandCount));
    for (std::optional<double>& value : pixels.noData)
        if (uint8_t element[16]; value && !NoDataAs(Variant(*value), pixels.type, element)) value.reset();  // no pixel has it
    if ((pixels.type != rstPixelF32 && pixels.type != rstPixelF64) || pixels.keepsEachNoData) return;
    const std::optional<double> sharedValue = sharedNoData(values, pixels.type);
    for (std::optional<double>& value : pixels.noData)
        if (value != sharedValue) value.reset();  // other programs would treat this value as data, but recognise NaN
}

// Levels

int32_t GdalFile::FindLevel(int32_t level) const {
    std::lock_guard guard(levelsMutex);
    return pixels.FindLevel(level);
}

LevelGrid GdalFile::FindGrid(int32_t columns, int32_t rows, int32_t level) const {
    std::lock_guard guard(levelsMutex);
    return pixels.FindGrid(columns, rows, level);
}

StorageBlock GdalFile::Block() const {
    std::lock_guard guard(levelsMutex);
    return pixels.block;
}

int64_t GdalFile::LineBytes() const {
    std::lock_guard guard(levelsMutex);
    return pixels.lineBytes;
}

int32_t GdalFile::LevelCount() const {
    std::lock_guard guard(levelsMutex);
    return pixels.LevelCount();
}

HRESULT GdalFile::BuildLevels(int32_t count, const char* method, const CPLStringList& options, bool inImages) {
    const GdalHandles::ExclusiveAccess exclusiveAccess(handles);
    const FileLevels::Plan plan = FileLevels::MakePlan(pixels, count, method, options);
    if (count > 0 && plan.factors.empty()) return S_OK;  // too small for any
    if (!staged || !staged->KeepsLevels()) RETURN_IF_FAILED(closeWriter());  // the mask of a new file is created last
    return replaceLevels(plan, inImages);
}

HRESULT GdalFile::replaceLevels(const FileLevels::Plan& plan, bool inImages) {
    const bool mustDeleteFirst = pixels.levelsLackMask && !plan.factors.empty() && CanUpdate();  // new ones inside would lack it too
    if (mustDeleteFirst) RETURN_IF_FAILED(buildLevels({}, inImages));
    return buildLevels(plan, inImages);
}

HRESULT GdalFile::buildLevels(const FileLevels::Plan& plan, bool inImages) {
    const std::string name = handles.Name();
    levels = {};
    if (handles.Writer()) return buildInside(plan);
    handles.CloseIdle();
    GDALDatasetUniquePtr reader = handles.Open();
    if (!reader) return RASTER_E_OPEN;
    if (!inImages && FileLevels::BelongInside(*reader, name, wasCreated)) {
        const bool areNew = !plan.factors.empty(), lackNoData = areNew && FileLevels::LackNoData(*reader),
                   mustGo = areNew && FileLevels::MustGoFirst(*reader, pixels, plan);
        reader.reset();
        if (mustGo) RETURN_IF_FAILED(buildInside({}));
        if (lackNoData) RETURN_IF_FAILED(moveNoDataIntoFile());
        return buildInside(plan);
    }
    if (!plan.factors.empty()) {  // others must not overwrite pixels while levels are built from them
        RETURN_IF_FAILED(handles.LockToRead());
        reader = handles.Open();
        if (!reader) return RASTER_E_OPEN;
    }
    const HRESULT status = inImages ? FileLevels::BuildForSourceImages(*reader, plan) : FileLevels::BuildExternal(*reader, name, plan);
    const bool isMethodKept = FileLevels::IsMethodKept(*reader, plan);
    const std::string levelFile = FileLevels::FileOf(*reader);
    reader.reset();
    if (SUCCEEDED(status) && !isMethodKept)
        alterSideCar(ownShape(), [&](GDALDataset& dataset) { return FileLevels::KeepMethod(dataset, plan); });
    reopen();
    if (FAILED(status) || plan.factors.empty() || LevelCount() > 0) return status;
    VSIUnlink((isOwnPyramid(name, levelFile) ? levelFile : name + ".ovr").c_str());  // some formats ignore them
    return E_NOTIMPL;
}

// Copies the NoData value from the side-car into the file. Levels inside would get it too late, so they were deleted before.
HRESULT GdalFile::moveNoDataIntoFile() {
    const GdalSideCar::Lock sideCarLock(sideCar.file);  // GDAL rewrites the side-car as it was when the file was opened
    if (!sideCarLock.IsHeld()) return STG_E_ACCESSDENIED;
    RETURN_IF_FAILED(openWriter());
    DatasetChanges changes;
    changes.type = pixels.type;
    changes.bands.resize(size_t(pixels.bandCount));
    changes.bands[0].flags = StoredRasterBand::NoDataChange;
    changes.bands[0].noData = readNoData(handles.Writer()->GetRasterBand(1));
    const HRESULT writeStatus = writeItems([&](GDALDataset& writer) { return changes.Write(writer); }), closeStatus = completeFile();
    return FAILED(writeStatus) ? writeStatus : closeStatus;
}

HRESULT GdalFile::buildInside(const FileLevels::Plan& plan) {
    RETURN_IF_FAILED(openWriter());
    GDALDataset& writer = *handles.Writer();
    if (staged) RETURN_IF_FAILED(unfinished->Complete(writer, handles.Name(), staged.get()));  // levels show what is missing
    HRESULT status = !diskSpace ? S_OK : plan.factors.empty() ? diskSpace->ForItems() : diskSpace->ForLevels();
    if (SUCCEEDED(status)) status = levels.BuildInside(writer, handles.Name(), plan);
    if (SUCCEEDED(status) && !FileLevels::IsMethodKept(writer, plan)) FileLevels::KeepMethod(writer, plan);
    if (FAILED(status) && staged) return status;  // the stage holds the only pixels
    const HRESULT closeStatus = completeFile();
    return FAILED(status) ? status : closeStatus;
}

// Everything except pixels

HRESULT GdalFile::Inspect(const std::function<HRESULT(GDALDataset&)>& visit) {
    const GdalHandles::Reader reader(handles);
    const HRESULT result = reader.Dataset() ? visit(*reader.Dataset()) : RASTER_E_OPEN;
    return reader.failedReads ? reportFailure(E_FAIL, Name()) : result;
}

HRESULT GdalFile::Alter(const std::function<CPLErr(GDALDataset&)>& edit, ItemStorage storage) {
    const GdalHandles::ExclusiveAccess exclusiveAccess(handles);
    // Others may have changed the side-car since the file was opened. Users that wrote pixels still get the failure if these are lost.
    if (diskSpace) RETURN_IF_FAILED(pendingFailure = closeWriter());
    if (handles.Writer()) return writeItems(edit);  // of a new file
    std::optional<GdalSideCar::Lock> sideCarLock;  // GDAL rewrites the side-car as it was when the file was opened
    const bool isInside = wasCreated && isUpdatable && storage != ItemStorage::Beside;
    if (isInside && sideCarLock.emplace(sideCar.file).IsHeld()) openWriter();  // unless another process is editing it
    const bool takesColors = staged && staged->LosesNothing() && pixels.bandCount == 1 && bytesPerPixel(pixels.type) == 1;
    if (storage == ItemStorage::InPicture && takesColors) {
        const GDALDatasetUniquePtr copy = handles.Open();
        GDALDatasetUniquePtr stage = copy ? StagedCopy::MakeStageOf(*copy, pixels) : nullptr;
        if (!stage) return RASTER_E_OPEN;
        handles.SetWriter(std::move(stage));
    }
    if (!handles.Writer()) { sideCarLock.reset(); return alterSideCar(ownShape(), edit); }
    const HRESULT writeStatus = writeItems(edit), closeStatus = completeFile();
    return FAILED(writeStatus) ? writeStatus : closeStatus;
}

HRESULT GdalFile::writeItems(const std::function<CPLErr(GDALDataset&)>& edit) {
    if (diskSpace) RETURN_IF_FAILED(diskSpace->ForItems());
    const GdalErrors errors;
    const CPLErr status = edit(*handles.Writer());
    return status == CE_None ? errors.WriteResult(handles.Name()) : errors.Failure(handles.Name());
}

HRESULT GdalFile::InspectSideCar(const Shape& shape, const std::function<HRESULT(GDALDataset&)>& visit) {
    const GdalHandles::ExclusiveAccess exclusiveAccess(handles);
    return GdalSideCar(sideCar, shape.columns, shape.rows, shape.bands, gdalPixels(shape.type).type).Inspect(visit);
}

HRESULT GdalFile::AlterSideCar(const Shape& shape, const std::function<CPLErr(GDALDataset&)>& edit) {
    const GdalHandles::ExclusiveAccess exclusiveAccess(handles);
    return RasterFiles::IsLocal(handles.Name()) ? alterSideCar(shape, edit) : STG_E_ACCESSDENIED;
}

HRESULT GdalFile::alterSideCar(const Shape& shape, const std::function<CPLErr(GDALDataset&)>& edit) {
    const std::string name = handles.Name();
    if (!GdalSideCar::CanHaveSideCar(name, sideCar)) return STG_E_ACCESSDENIED;
    const GdalSideCar::Lock sideCarLock(sideCar.file);
    if (!sideCarLock.IsHeld()) return STG_E_ACCESSDENIED;
    GDALDatasetUniquePtr file = handles.Open();
    if (!file) return RASTER_E_OPEN;  // readers keep theirs
    handles.CloseIdle();
    if (!RasterFiles::IsLocal(name)) return GdalSideCar::ChangeThrough(std::move(file), name, edit);
    return GdalSideCar(sideCar, shape.columns, shape.rows, shape.bands, gdalPixels(shape.type).type, file.get()).Change(edit);
}

// The file as a whole

String GdalFile::Name() const { return String(handles.Name().c_str()); }

bool GdalFile::IsOnDisk() const { return wasCreated || RasterFiles::Exists(handles.Name()); }

RasterFiles GdalFile::files() const { return RasterFiles(handles.Name(), staged ? nullptr : handles.Writer(), headers); }

std::vector<std::string> GdalFile::Files() {
    const GdalHandles::ExclusiveAccess exclusiveAccess(handles);
    if (handles.Writer()) pendingFailure = closeWriter();  // masks and copies are created last
    return files().Names();
}

HRESULT GdalFile::Delete() {
    if (IsShared()) return reportFailure(E_PENDING, Name());
    const GdalHandles::ExclusiveAccess exclusiveAccess(handles);
    if (handles.IsReplaced()) return reportFailure(STG_E_ACCESSDENIED, Name(), GdalHandles::replaced);
    return removeFiles();
}

HRESULT GdalFile::DeleteProduct(const std::vector<String>& files) {
    for (const String& file : files) {
        GdalHandles handles(HostPath(file), {}, {});
        RETURN_IF_FAILED(handles.RefuseWhileWritten());
    }
    for (auto file = files.rbegin(); file != files.rend(); ++file) {
        const std::string name = HostPath(*file);
        const GuardedFile guarded(name);
        RETURN_IF_FAILED(RasterFiles(name).Remove());
    }
    return S_OK;
}

HRESULT GdalFile::removeFiles() {
    const bool wasOpen = handles.Writer();
    RasterFiles rasterFiles = files();  // an incomplete file may not be able to list them later
    unfinished.reset();
    diskSpace.reset();
    handles.CloseWriter();
    handles.CloseIdle();
    RETURN_IF_FAILED(handles.RefuseWhileWritten());
    levels = {};
    if (wasOpen) rasterFiles.Add(files());
    return rasterFiles.Remove();
}

HRESULT GdalFile::Rename(const String& newPath) {
    return RasterFiles::Exists(ExactHostPath(newPath)) ? DATASET_E_EXISTS : Replace(newPath);
}

HRESULT GdalFile::Replace(const String& oldPath) {
    const std::string target = ExactHostPath(oldPath);
    if (RasterFiles::Exists(target) && OpenFiles::Get().IsOpen(target)) return DATASET_E_EXISTS;
    HRESULT status = S_OK;
    {
        const GdalHandles::ExclusiveAccess exclusiveAccess(handles);
        if (handles.IsReplaced()) return reportFailure(STG_E_ACCESSDENIED, Name(), GdalHandles::replaced);
        RETURN_IF_FAILED(closeWriter());
        handles.CloseIdle();
        RETURN_IF_FAILED(handles.RefuseWhileWritten());
        const RasterFiles newFiles = files(), oldFiles(target);
        if (exclusiveAccess.failedReads) return RASTER_E_OPEN;  // some may be missing from the list
        if (newFiles.WouldOverwrite(oldFiles)) return DATASET_E_EXISTS;
        status = newFiles.ReplaceFilesOf(oldFiles);
        if (FAILED(status) && status != STG_E_WRITEFAULT) return status;
        sideCar.file = RasterFiles::NameBeside(sideCar.file, handles.Name(), target);
        OpenFiles::Get().Rename(*this, target);
        handles.Rename(target);
        handles.RememberIdentity();  // it may contain new names
    }
    std::lock_guard guard(usersMutex);
    for (User* user : users) user->FileRenamed();
    return status;
}

HRESULT GdalFile::CopyTo(const String& newPath) {
    const std::string target = ExactHostPath(newPath);
    if (RasterFiles::Exists(target)) return DATASET_E_EXISTS;
    StoreChangesOfUsers(nullptr);
    const GdalHandles::ExclusiveAccess exclusiveAccess(handles);
    RETURN_IF_FAILED(storePixels());
    const RasterFiles sourceFiles = files();
    return exclusiveAccess.failedReads ? RASTER_E_OPEN : sourceFiles.CopyTo(target);  // some may be missing from the list
}

}
