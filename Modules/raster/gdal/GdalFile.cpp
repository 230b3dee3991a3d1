#include "Modules/raster/gdal/GdalFile.h"
#include <algorithm>
#include <cmath>
#include <fcntl.h>
#include <malloc.h>
#include <map>
#include <set>
#include <sys/file.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>
#include <cpl_vsi.h>
#include "Modules/raster/gdal/GdalBeside.h"
#include "Modules/raster/gdal/GdalFileHandles.h"
#include "Modules/raster/gdal/ListedFolder.h"
#include "paths/PathStrings.h"
#include "pixelops/pixelops.h"
#include "util/Helpers.h"

inline namespace tessarin {

// Files by path. An entry stays until its file is closed for good, so that nobody opens a file that is still being written.
struct GdalFile::Registry {
    std::mutex mutex;
    std::condition_variable closed;
    std::map<std::string, std::weak_ptr<GdalFile>> files;
    std::set<GdalFile*> alive;

    static Registry& get() {
        static Registry* const registry = new Registry;  // files may close after static objects are gone
        return *registry;
    }
};

namespace {

// Where a driver that only copies will copy from: memory while the pixels are few, else a file that goes with its handle.
struct Stage {
    GDALDriver* driver;
    std::string path;
    CPLStringList options;

    explicit Stage(int64_t bytes) {
        constexpr int64_t few = 64 << 20;
        driver = GetGDALDriverManager()->GetDriverByName(bytes <= few ? "MEM" : "GTiff");
        if (bytes <= few) return;
        path = AppendFile(GetTempPath(), GetUniqueName() + L".tif").ToUtf8();
        for (const char* option : {"TILED=YES", "SPARSE_OK=TRUE", "BIGTIFF=IF_SAFER"}) options.AddString(option);
    }
    ~Stage() { if (!path.empty()) VSIUnlink(path.c_str()); }
    GDALDataset* make(const GdalFile::NewFile& description, const GdalPixels& pixels) {
        if (pixels.signedByte) options.SetNameValue("PIXELTYPE", "SIGNEDBYTE");
        return driver->Create(path.c_str(), description.columns, description.rows, description.bands, pixels.type, options.List());
    }
    GDALDataset* copy(GDALDataset* source) { return driver->CreateCopy(path.c_str(), source, FALSE, options.List(), nullptr, nullptr); }
};
int64_t pixelBytes(int64_t columns, int64_t rows, int32_t bands, rstPixelType type) { return columns * rows * bands * bytesPerPixel(type); }

std::atomic<int64_t> uses = 0;  // of handles, by all files

bool isLocal(const std::string& name) { return !name.empty() && !STARTS_WITH(name.c_str(), "/vsi"); }

// One text for one file, whatever way leads to it.
std::string keyOf(const std::string& name) {
    if (!isLocal(name)) return name;
    const auto canonical = [](const std::string& path) {
        char* real = realpath(path.c_str(), nullptr);
        std::string text = real ? real : "";
        std::free(real);
        return text;
    };
    if (const std::string whole = canonical(name); !whole.empty()) return whole;
    const size_t slash = name.rfind('/');
    const std::string folder = canonical(slash == std::string::npos ? "." : slash == 0 ? "/" : name.substr(0, slash));
    return folder.empty() ? name : folder + "/" + (slash == std::string::npos ? name : name.substr(slash + 1));
}

FileIdentity identityOf(const std::string& name) {
    struct stat status{};
    return isLocal(name) && stat(name.c_str(), &status) == 0 && S_ISREG(status.st_mode) ? FileIdentity{status.st_dev, status.st_ino}
                                                                                        : FileIdentity{};
}

std::string diskNameOf(const String& name) {
    VSIStatBufL status;
    const std::string host = HostPath(name);
    return VSIStatL(host.c_str(), &status) == 0 ? host : name.ToUtf8();
}

}

// Handles

GdalFile::Shared::Shared(GdalFile& file) : file(file) {
    std::unique_lock guard(file.mutex);
    file.changed.wait(guard, [&] { return !file.exclusive && !file.waiting; });
    guarded.emplace(file.diskName, file.store);
    if (file.writer) {
        file.exclusive = isWriter = true;
        dataset = file.writer;
        return;
    }
    ++file.reading;
    if (!file.idle.empty()) {
        dataset = file.idle.back();
        file.idle.pop_back();
        return;
    }
    guard.unlock();
    try { dataset = file.openHandle(false, nullptr); }
    catch (...) {  // this reader is gone, and others may wait for that
        guard.lock();
        --file.reading;
        file.changed.notify_all();
        throw;
    }
}

GdalFile::Shared::~Shared() {
    {
        std::lock_guard guard(file.mutex);
        if (isWriter) file.exclusive = false;
        else {
            --file.reading;
            if (dataset) file.idle.push_back(dataset);
            file.lastUse = ++uses;
        }
    }
    file.changed.notify_all();
    if (dataset && !isWriter) closeForgotten();
}

// The system lets a process open some thousand files. Beyond half of that the handles that were not used for longest are closed, many at a
// time; who reads there again opens the file again.
void GdalFile::closeForgotten() {
    static const int64_t most = [] {
        rlimit limit{};
        return getrlimit(RLIMIT_NOFILE, &limit) == 0 && limit.rlim_cur != RLIM_INFINITY ? std::max<int64_t>(int64_t(limit.rlim_cur) / 2, 16)
                                                                                        : 500'000;
    }();
    static std::atomic<int64_t> nextLook = most;  // a use leaves one more handle at most
    if (uses < nextLook) return;
    std::vector<GDALDataset*> forgotten;
    {
        Registry& registry = Registry::get();
        std::lock_guard guard(registry.mutex);
        std::vector<std::pair<int64_t, GdalFile*>> ages;
        int64_t open = 0;
        for (GdalFile* file : registry.alive) {
            std::lock_guard own(file->mutex);
            if (file->idle.empty()) continue;
            open += int64_t(file->idle.size());
            ages.emplace_back(file->lastUse, file);
        }
        std::sort(ages.begin(), ages.end());
        for (size_t i = 0; open >= most && i < ages.size() / 2; ++i) {
            std::lock_guard own(ages[i].second->mutex);
            forgotten.insert(forgotten.end(), ages[i].second->idle.begin(), ages[i].second->idle.end());
            ages[i].second->idle.clear();
        }
        nextLook = uses + std::max<int64_t>(most - open + int64_t(forgotten.size()), 1);
    }
    for (GDALDataset* dataset : forgotten) GDALClose(dataset);
}

void GdalFile::rememberIdentity() {
    std::lock_guard guard(mutex);
    identity = identityOf(diskName);
}

bool GdalFile::isBusy() const {
    std::lock_guard guard(mutex);
    return exclusive;
}

// Another program may have put another file in its place. One that was changed where it lies stays the same.
bool GdalFile::isReplaced() const {
    std::lock_guard guard(mutex);
    const FileIdentity now = identityOf(diskName);
    return identity.number && now.number && !(now == identity);
}

GDALDataset* GdalFile::openHandle(bool update, std::string* reason) {
    if (isReplaced()) {
        const char* const replaced = "another program replaced the file; open it again";
        if (reason) *reason = replaced;
        reportFailure(RASTER_E_OPEN, String(diskName.c_str()), replaced);
        return nullptr;
    }
    const ListedFolder folder(diskName);
    GdalErrors errors;
    const unsigned flags = GDAL_OF_RASTER | GDAL_OF_VERBOSE_ERROR | (update ? GDAL_OF_UPDATE : GDAL_OF_READONLY);
    auto* dataset = GDALDataset::FromHandle(
        GDALOpenEx(diskName.c_str(), flags, nullptr, const_cast<CPLStringList&>(openOptions).List(), nullptr));
    if (reason) *reason = errors.Text();
    return isLocal(diskName) ? GdalSideCar::ShowIn(dataset, diskName) : dataset;
}

void GdalFile::closeReaders() {
    std::vector<GDALDataset*> old;
    {
        std::lock_guard guard(mutex);
        old.swap(idle);
    }
    for (GDALDataset* dataset : old) GDALClose(dataset);
}

void GdalFile::describe(GDALDataset& dataset) {
    sideCar = GdalSideCar::PlaceOf(dataset, diskName);
    width = dataset.GetRasterXSize();
    height = dataset.GetRasterYSize();
    bandCount = dataset.GetRasterCount();
    noData.resize(size_t(bandCount));
    levels.clear();
    hasMask = ownMasks = false;
    if (!bandCount) return;
    GDALRasterBand* band = dataset.GetRasterBand(1);
    type = pixelTypeOf(band);
    for (int32_t i = 2; i <= bandCount; ++i) type = MaxPixelType(type, pixelTypeOf(dataset.GetRasterBand(i)));
    for (int32_t i = 0; i < bandCount; ++i) {
        const int flags = dataset.GetRasterBand(i + 1)->GetMaskFlags();
        ownMasks |= flags == 0;
        hasMask |= flags == 0 || (flags == GMF_PER_DATASET && i == 0);
    }
    const char* interleave = dataset.GetMetadataItem("INTERLEAVE", "IMAGE_STRUCTURE");
    bandInterleaved = bandCount == 1 || (interleave && EQUAL(interleave, "BAND"));
    for (int32_t i = 0; i < band->GetOverviewCount(); ++i) {
        GDALRasterBand* overview = band->GetOverview(i);
        if (!overview || overview->GetXSize() < 1) continue;
        const auto level = int32_t(std::lround(std::log2(double(width) / overview->GetXSize())));
        if (level < 1 || level > 30 || overview->GetXSize() != levelSize(width, level) || overview->GetYSize() != levelSize(height, level))
            continue;
        if (levels.size() < size_t(level)) levels.resize(size_t(level), -1);
        levels[size_t(level) - 1] = i;
    }
    VSIStatBufL beside;
    levelsInside = !levels.empty() && VSIStatL((diskName + ".ovr").c_str(), &beside) != 0;
}

int32_t GdalFile::FindLevel(int32_t level) const {
    std::lock_guard guard(mutex);
    level = std::min(level, int32_t(levels.size()));
    while (level > 0 && levels[size_t(level) - 1] < 0) --level;
    return level;
}

int32_t GdalFile::LevelCount() const {
    std::lock_guard guard(mutex);
    return int32_t(std::count_if(levels.begin(), levels.end(), [](int32_t overview) { return overview >= 0; }));
}

// Opening and creating

HRESULT GdalFile::Open(const String& name, const CPLStringList& options, std::shared_ptr<GdalFile>& file, std::string& reason) {
    prepareGdal();
    const std::string disk = diskNameOf(name);
    VSIStatBufL status;
    if (isLocal(disk) && VSIStatL(disk.c_str(), &status) == 0 && S_ISFIFO(status.st_mode)) {
        reason = "a pipe, which may never send anything";
        return RASTER_E_OPEN;
    }
    std::string key = keyOf(disk);
    for (int i = 0; i < options.size(); ++i) key += std::string("\n") + options[i];
    const cloud::StoreSettingsPtr store = cloud::StoreScope::Current();
    if (store) key += "\n" + store->Identity();
    Registry& registry = Registry::get();
    for (std::unique_lock guard(registry.mutex); !file;) {
        const auto entry = registry.files.find(key);
        if (entry == registry.files.end()) {
            file.reset(new GdalFile);
            registry.alive.insert(file.get());
            file->diskName = disk;
            file->key = key;
            file->openOptions = options;
            file->store = store;
            registry.files[key] = file;
        }
        else if (!(file = entry->second.lock())) registry.closed.wait(guard);
        else if (!file->isBusy() && file->isReplaced()) {  // its users keep what they have open
            registry.files.erase(entry);
            guard.unlock();
            file.reset();
            guard.lock();
        }
    }
    file->letUsersStore(nullptr);

    Exclusive alone(*file);
    if (file->opened) return S_OK;
    file->rememberIdentity();
    GDALDataset* dataset = file->openHandle(false, &reason);
    if (!dataset) return RASTER_E_OPEN;
    file->describe(*dataset);
    const GDALDriver* driver = dataset->GetDriver();
    const char* layout = dataset->GetMetadataItem("LAYOUT", "IMAGE_STRUCTURE");
    const GdalFormat* format = driver ? findGdalFormat(formatOfDriver(driver->GetDescription())) : nullptr;
    file->updatable = format && format->writing == GdalFormat::InPlace && !(layout && EQUAL(layout, "COG"))
                      && VSIStatL(disk.c_str(), &status) == 0
                      && (isLocal(disk) ? access(disk.c_str(), W_OK) == 0 : STARTS_WITH(disk.c_str(), "/vsimem/"));
    file->opened = true;
    std::lock_guard guard(file->mutex);
    file->idle.push_back(dataset);
    return S_OK;
}

HRESULT GdalFile::Create(const NewFile& description, std::shared_ptr<GdalFile>& file, std::string& reason) {
    prepareGdal();
    const std::string disk = STARTS_WITH(description.path.ToUtf8().c_str(), "/vsi") ? description.path.ToUtf8()
                                                                                    : ExactHostPath(description.path),
                      key = keyOf(disk);
    Registry& registry = Registry::get();
    std::shared_ptr<GdalFile> other;  // outlives the lock: the last one to let go closes the file
    {
        std::unique_lock guard(registry.mutex);
        for (auto entry = registry.files.find(key); entry != registry.files.end(); entry = registry.files.find(key)) {
            if ((other = entry->second.lock())) return DATASET_E_EXISTS;  // it may be the source of what is about to be written
            registry.closed.wait(guard);
        }
        file.reset(new GdalFile);
        registry.alive.insert(file.get());
        file->diskName = disk;
        file->key = key;
        registry.files[key] = file;
    }
    GdalFile& made = *file;
    Exclusive alone(made);
    made.permanent = description.permanent;
    made.madeHere = true;

    VSIStatBufL status;
    const bool exists = VSIStatL(disk.c_str(), &status) == 0;
    if (exists) {
        RETURN_IF_FAILED(made.lockFile());  // nobody else writes it
        made.unlockFile();
    }
    const bool copies = description.format->writing == GdalFormat::ByCopy;
    if (exists && !copies) RETURN_IF_FAILED(made.removeFiles());

    const GdalPixels pixels = gdalPixels(description.type);
    GDALDriver* driver = GetGDALDriverManager()->GetDriverByName(description.format->driver);
    if (!driver) return E_NOTIMPL;
    if (EQUAL(description.format->driver, "ENVI")) made.headers = {"hdr"};
    if (EQUAL(description.format->driver, "EHdr")) made.headers = {"hdr", "prj"};
    for (const char* header : made.headers)  // of another raster, or of a shapefile
        if (VSIStatL(CPLResetExtension(disk.c_str(), header), &status) == 0) return DATASET_E_EXISTS;
    GdalErrors errors;
    made.writer =
        copies ? Stage(pixelBytes(description.columns, description.rows, description.bands, description.type)).make(description, pixels)
               : driver->Create(disk.c_str(), description.columns, description.rows, description.bands, pixels.type,
                                CPLStringList(description.options).List());
    if (!made.writer) {
        reason = errors.Text();
        if (!copies) VSIUnlink(disk.c_str());
        for (const char* header : made.headers) VSIUnlink(CPLResetExtension(disk.c_str(), header));
        return errors.Failure(disk);
    }
    // GDAL never ends the closing of a TIFF whose header did not reach the disk, unless it has complained of it before.
    if (EQUAL(description.format->driver, "GTiff") && (made.writer->FlushCache(false), errors.Any())) {
        reason = errors.Text();
        GDALClose(std::exchange(made.writer, nullptr));
        VSIUnlink(disk.c_str());
        return errors.WriteResult(disk);
    }
    if (copies) {
        made.copyFormat = description.format;
        made.copyOptions = description.options;
        made.copyDue = true;
    }
    made.describe(*made.writer);
    made.type = description.type;
    made.coverage.assign(size_t(description.bands) + 1, Coverage(description.columns, description.rows));
    made.updatable = !copies;
    made.opened = true;
    return copies ? S_OK : made.lockFile();
}

GdalFile::~GdalFile() {
    {
        Registry& registry = Registry::get();
        std::lock_guard guard(registry.mutex);
        registry.alive.erase(this);
    }
    {
        Exclusive alone(*this);
        if (opened && !permanent) removeFiles();
        else {
            closeWriter();
            closeReaders();
        }
        if (missing) GDALClose(missing);
    }
    Registry& registry = Registry::get();
    {
        std::lock_guard guard(registry.mutex);
        const auto entry = registry.files.find(key);
        if (entry != registry.files.end() && entry->second.expired())
            registry.files.erase(entry);  // a file that replaced this one has its own
    }
    registry.closed.notify_all();
}

bool GdalFile::isOpen(const std::string& name) {
    Registry& registry = Registry::get();
    std::lock_guard guard(registry.mutex);
    const auto entry = registry.files.find(keyOf(name));
    return entry != registry.files.end() && !entry->second.expired();
}

void GdalFile::enterAs(const std::string& newName) {
    Registry& registry = Registry::get();
    {
        std::lock_guard guard(registry.mutex);
        registry.files.erase(key);
        key = keyOf(newName);
        registry.files[key] = weak_from_this();
    }
    registry.closed.notify_all();
}

void GdalFile::Join(User* user) {
    std::lock_guard guard(usersMutex);
    letUsersStore(user);
    users.push_back(user);
}

void GdalFile::Leave(User* user) {
    std::lock_guard guard(usersMutex);
    std::erase(users, user);
}

void GdalFile::letUsersStore(User* except) {
    std::lock_guard guard(usersMutex);
    for (User* user : users)
        if (user != except) user->StoreChanges();
}

// Other processes: who writes holds an flock on the file.

HRESULT GdalFile::lockFile() {
    VSIStatBufL status;
    if (lockDescriptor >= 0 || !isLocal(diskName) || VSIStatL(diskName.c_str(), &status) != 0 || VSI_ISDIR(status.st_mode)) return S_OK;
    lockDescriptor = open(diskName.c_str(), O_RDONLY | O_CLOEXEC);
    if (lockDescriptor < 0 || flock(lockDescriptor, LOCK_EX | LOCK_NB) == 0) return S_OK;  // a file system without locks keeps nobody away
    const bool held = errno == EWOULDBLOCK;
    unlockFile();
    return held ? E_PENDING : S_OK;
}

void GdalFile::unlockFile() {
    if (lockDescriptor >= 0) close(lockDescriptor);
    lockDescriptor = -1;
}

// Writing

HRESULT GdalFile::openWriter() {
    if (writer) return S_OK;
    if (!updatable) return STG_E_ACCESSDENIED;
    closeReaders();
    RETURN_IF_FAILED(lockFile());
    std::string reason;
    writer = openHandle(true, &reason);
    if (writer) return S_OK;
    unlockFile();
    return STG_E_ACCESSDENIED;
}

HRESULT GdalFile::closeWriter() {
    if (!writer) return std::exchange(pendingFailure, S_OK);
    HRESULT result = std::exchange(pendingFailure, S_OK);
    const auto keep = [&](HRESULT step) { if (SUCCEEDED(result)) result = step; };
    keep(settleMissing());
    keep(fillGaps());
    keep(refreshLevels());
    std::string copy;
    if (copyFormat) keep(writeCopy(copy));
    {
        GdalErrors errors;
        const bool isBil = writer->GetDriver() && EQUAL(writer->GetDriver()->GetDescription(), "EHdr");
        const std::optional<double> missingValue = noData.empty() || !noData[0] ? chosenNoData : noData[0];
        const GIntBig cached = GDALGetCacheUsed64();
        GDALClose(writer);
        writer = nullptr;
        keep(errors.WriteResult(diskName));
        if (isBil && missingValue && !completeHeader(diskName, *missingValue)) keep(STG_E_WRITEFAULT);
        // GDAL's cache is free now, but in pieces that the system does not get back by itself: whoever reads next would come on top.
        // Giving them back holds up all threads, so not after each small piece of work.
        if (cached - GDALGetCacheUsed64() > GDALGetCacheMax64() / 2) malloc_trim(0);
    }
    if (!copy.empty()) keep(replaceOld(copy));
    unlockFile();
    coverage.clear();
    rememberIdentity();  // a copy may have taken its place
    GDALDataset* fresh = openHandle(false, nullptr);
    if (!fresh) return FAILED(result) ? result : STG_E_WRITEFAULT;
    describe(*fresh);
    std::lock_guard guard(mutex);
    idle.push_back(fresh);
    return result;
}

HRESULT GdalFile::Flush() {
    Exclusive alone(*this);
    if (writer) return closeWriter();
    closeReaders();  // another process may have written
    return std::exchange(pendingFailure, S_OK);
}

HRESULT GdalFile::Look(const std::function<HRESULT(GDALDataset&)>& work) {
    Shared handle(*this);
    return handle.dataset ? work(*handle.dataset) : RASTER_E_OPEN;
}

HRESULT GdalFile::Alter(const std::function<CPLErr(GDALDataset&)>& work, bool writeAgain) {
    Exclusive alone(*this);
    const bool wasOpen = writer != nullptr;
    if (!wasOpen && madeHere && updatable) RETURN_IF_FAILED(openWriter());
    if (!wasOpen && madeHere && writeAgain && copyFormat
        && (EQUAL(copyFormat->driver, "PNG") || EQUAL(copyFormat->driver, "GIF"))) {  // loses nothing
        if (GDALDataset* stored = openHandle(false, nullptr)) {
            writer = Stage(pixelBytes(width, height, bandCount, type)).copy(stored);
            GDALClose(stored);
        }
        if (!writer) return RASTER_E_OPEN;
    }
    if (!writer) return alterBeside(ownShape(), work);
    GdalErrors errors;
    const CPLErr done = work(*writer);
    copyDue = copyFormat != nullptr;
    if (!wasOpen) RETURN_IF_FAILED(closeWriter());
    return errors.Any() ? errors.WriteResult(diskName) : done == CE_None ? S_OK : E_FAIL;
}

HRESULT GdalFile::LookBeside(const Shape& shape, const std::function<HRESULT(GDALDataset&)>& work) {
    Exclusive alone(*this);
    return GdalSideCar(sideCar, shape.columns, shape.rows, shape.bands, gdalPixels(shape.type).type).Look(work);
}

HRESULT GdalFile::AlterBeside(const Shape& shape, const std::function<CPLErr(GDALDataset&)>& work) {
    Exclusive alone(*this);
    return isLocal(diskName) ? alterBeside(shape, work) : STG_E_ACCESSDENIED;
}

HRESULT GdalFile::alterBeside(const Shape& shape, const std::function<CPLErr(GDALDataset&)>& work) {
    closeReaders();
    for (const char* archive : {"/vsizip/", "/vsitar/", "/vsigzip/", "/vsi7z/", "/vsirar/"})
        if (STARTS_WITH_CI(diskName.c_str(), archive)) return STG_E_ACCESSDENIED;  // it is the user's
    VSIStatBufL status;
    if (isLocal(diskName) && VSIStatL(diskName.c_str(), &status) == 0) {
        if (!isLocal(sideCar.file)) return STG_E_ACCESSDENIED;  // some drivers open archives by themselves
        return GdalSideCar(sideCar, shape.columns, shape.rows, shape.bands, gdalPixels(shape.type).type).Change(work);
    }
    GdalErrors errors;
    GDALDataset* side = openHandle(false, nullptr);
    if (!side) return RASTER_E_OPEN;
    const bool isKept = dynamic_cast<GDALPamDataset*>(side);  // a text that joins images has no place beside it
    const CPLErr done = isKept ? work(*side) : CE_None;
    GDALClose(side);  // writes the .aux.xml
    if (!isKept) return STG_E_ACCESSDENIED;
    if (errors.Any()) return errors.WriteResult(diskName);
    return done != CE_None ? E_FAIL : errors.Mentions("Unable to save auxiliary") ? STG_E_ACCESSDENIED : S_OK;
}

bool GdalFile::CanUpdate() const {
    std::lock_guard guard(mutex);
    return updatable || writer;
}

void GdalFile::SetNoData(const std::vector<std::optional<double>>& values) {
    Exclusive alone(*this);
    noData = values;
    noData.resize(size_t(bandCount));
}

}
