#include "Modules/raster/gdal/GdalHandles.h"
#include <algorithm>
#include <atomic>
#include <chrono>
#include <fcntl.h>
#include <malloc.h>
#include <rawdataset.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>
#include "Modules/raster/gdal/GdalSideCar.h"
#include "Modules/raster/gdal/OpenFiles.h"
#include "Modules/raster/gdal/OwnFiles.h"
#include "Modules/raster/gdal/RasterFiles.h"
#include "Modules/raster/gdal/UnlistedFolder.h"

inline namespace tessarin {

static std::atomic<int64_t> uses = 0;

int64_t GdalHandles::Uses() { return uses; }

GdalHandles::GdalHandles(const std::string& name, const CPLStringList& options, const cloud::StoreSettingsPtr& store)
    : name(name), options(options), store(store) {}

// Who may use them

GdalHandles::ExclusiveAccess::ExclusiveAccess(GdalHandles& handles) : handles(handles) {
    std::unique_lock guard(handles.mutex);
    ++handles.exclusiveWaiters;
    handles.changed.wait(guard, [&] { return !handles.isExclusive && handles.readers == 0; });
    --handles.exclusiveWaiters;
    guarded.emplace(handles.name, handles.store);  // may throw, and what follows would not be undone
    handles.isExclusive = true;
}

GdalHandles::ExclusiveAccess::ExclusiveAccess(GdalHandles& handles, std::try_to_lock_t) : handles(handles) {
    std::lock_guard guard(handles.mutex);
    if (handles.isExclusive || handles.readers > 0 || handles.exclusiveWaiters > 0) return;
    guarded.emplace(handles.name, handles.store);
    handles.isExclusive = true;
}

GdalHandles::ExclusiveAccess::~ExclusiveAccess() {
    if (!guarded) return;
    if (!handles.writer) handles.Unlock();
    handles.isSpoilt |= bool(failedReads);
    {
        std::lock_guard guard(handles.mutex);
        handles.isExclusive = false;
    }
    handles.changed.notify_all();
}

// No further handle is opened on a file that was replaced or deleted, even if GDAL is opening it at that moment: readers take turns with
// the existing ones.
template <class Handle> Handle GdalHandles::acquire(std::vector<Handle>& pool, std::optional<GuardedFile>& guarded, const auto& open) {
    std::unique_lock guard(mutex);
    while (true) {
        changed.wait(guard, [&] { return !isExclusive && !exclusiveWaiters && (!pool.empty() || !readers || isThere()); });
        guarded.emplace(name, store);  // may throw, and what follows would not be undone
        if (std::is_same_v<Handle, GDALDatasetUniquePtr> && writer) { isExclusive = true; return nullptr; }
        ++readers;
        Handle handle;
        if (!pool.empty()) {
            handle = std::move(pool.back());
            pool.pop_back();
            return handle;
        }
        guard.unlock();
        std::exception_ptr failure;
        try { handle = open(); }
        catch (...) { failure = std::current_exception(); }
        guard.lock();
        if (!failure && (handle || isThere() || (readers == 1 && pool.empty()))) return handle;
        --readers;
        changed.notify_all();
        if (failure) std::rethrow_exception(failure);
    }
}

template <class Handle> void GdalHandles::release(std::vector<Handle>& pool, Handle& handle, bool isWriter) {
    {
        std::lock_guard guard(mutex);
        if (isWriter) isExclusive = false;
        else {
            --readers;
            try { if (handle) pool.push_back(std::move(handle)); }
            catch (const std::bad_alloc&) {}  // then it is closed
            lastUse = ++uses;
        }
    }
    changed.notify_all();
    OpenFiles::Get().LimitOpenHandles();
}

GdalHandles::Reader::Reader(GdalHandles& handles) : handles(handles) {
    handle = handles.acquire(handles.idle, guarded, [&] { return handles.open(false, nullptr); });
    isWriter = !handle && handles.writer;
}

GdalHandles::Reader::~Reader() {
    if (isWriter) handles.isSpoilt |= bool(failedReads);
    else if (failedReads) handle.reset();
    handles.release(handles.idle, handle, isWriter);
}

GdalHandles::ArrayReader::ArrayReader(GdalHandles& handles) : handles(handles) {
    arrays = handles.acquire(handles.idleArrays, guarded, [&] {
        auto newArrays = std::make_unique<Arrays>();
        OpenFiles::Get().EndInherited();
        newArrays->dataset.reset(GDALDataset::Open(handles.name.c_str(), GDAL_OF_MULTIDIM_RASTER | GDAL_OF_VERBOSE_ERROR));
        if (!newArrays->dataset || handles.IsReplaced()) newArrays.reset();  // GDAL may have opened the other one
        return newArrays;
    });
}

GdalHandles::ArrayReader::~ArrayReader() {
    if (!isKept || failedReads) arrays.reset();
    handles.release(handles.idleArrays, arrays, false);
}

GDALMDArray* GdalHandles::ArrayReader::Array(const std::string& path) {
    auto& array = arrays->byPath[path];
    if (!array) array = arrays->dataset->GetRootGroup()->OpenMDArrayFromFullname(path);
    return array.get();
}

// Which file

static bool queryStatus(const std::string& name, struct stat& status) {
    if (!RasterFiles::IsLocal(name)) return false;
    const bool isThere = stat(name.c_str(), &status) == 0 || stat(fileAround(name).c_str(), &status) == 0;
    return isThere && (S_ISREG(status.st_mode) || S_ISDIR(status.st_mode));
}

GdalHandles::Identity GdalHandles::identityOf(const std::string& name) {
    struct stat status{};
    return queryStatus(name, status) ? Identity{status.st_dev, status.st_ino, S_ISDIR(status.st_mode)} : Identity{};
}

std::string GdalHandles::Name() const {
    std::lock_guard guard(mutex);
    return name;
}

void GdalHandles::Rename(const std::string& newName) {
    std::lock_guard guard(mutex);
    name = newName;
}

void GdalHandles::RememberIdentity() {
    std::lock_guard guard(mutex);
    content = contentOf(name);  // first: a file that replaces it just then is treated as another one, not as rewritten
    identity = identityOf(name);
}

GdalHandles::Content GdalHandles::contentOf(const std::string& name) {
    struct stat status{};
    return queryStatus(name, status) ? Content{status.st_size, status.st_mtim.tv_sec, status.st_mtim.tv_nsec} : Content{};
}

int64_t GdalHandles::WritesSeen() const {
    std::lock_guard guard(mutex);
    return writesSeen;
}

int64_t GdalHandles::CountWritesOfOthers(const GdalHandles* snapshot) const {
    const bool isKnown = !writer && content != Content{};  // false while this process writes the file
    return writesSeen + (isKnown && (snapshot ? snapshot->content : contentOf(name)) != content);
}

bool GdalHandles::IsRewritten(const GdalHandles* snapshot) const {
    std::lock_guard guard(mutex);
    return CountWritesOfOthers(snapshot) != writesSeen;
}

bool GdalHandles::IsWrittenSinceFork() const {
    std::lock_guard guard(mutex);
    return contentOf(name) != content;
}

// A file that was changed in place stays the same.
bool GdalHandles::hasOtherIdentity() const {
    const Identity currentIdentity = identityOf(name);
    return identity.number && currentIdentity.number && !(currentIdentity == identity);
}

bool GdalHandles::IsReplaced() const {
    std::lock_guard guard(mutex);
    return hasOtherIdentity();
}

bool GdalHandles::isThere(const GdalHandles* snapshot) const {
    return !identity.number || (snapshot ? snapshot->identity : identityOf(name)) == identity;
}

bool GdalHandles::IsGone(const GdalHandles* snapshot) const {
    std::lock_guard guard(mutex);
    return !isThere(snapshot);
}

bool GdalHandles::IsThere() const {
    std::lock_guard guard(mutex);
    return isExclusive || isThere();
}

bool GdalHandles::isWrittenByOthers() const {
    return lock < 0 && RasterFiles::IsLocal(name) && IsBeingWritten(name);
}

// Opening and closing

struct OpenedDataset : GDALDataset {  // a protected member
    static constexpr auto access = &OpenedDataset::eAccess;
};

GDALDatasetUniquePtr GdalHandles::open(bool update, std::string* reason) const {
    if (hasOtherIdentity()) {
        if (reason) *reason = replaced;
        reportFailure(RASTER_E_OPEN, String(name.c_str()), replaced);
        return nullptr;
    }
    OpenFiles::Get().EndInherited();
    const UnlistedFolder folder(name);
    const unsigned flags = GDAL_OF_RASTER | GDAL_OF_VERBOSE_ERROR | (update ? GDAL_OF_UPDATE : GDAL_OF_READONLY);
    const FailedReads failedReads;
    GDALDatasetUniquePtr dataset;
    // While another process stores something in a TIFF, the file has no directory for a moment; other formats have half a header. The
    // process may have finished when GDAL gives up, so that only a second failure is final.
    bool isQuiet = !RasterFiles::IsLocal(name);
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(200);
    while (true) {
        const Content oldContent = contentOf(name);
        GdalErrors errors;
        dataset.reset(GDALDataset::Open(name.c_str(), flags, nullptr, const_cast<CPLStringList&>(options).List()));
        if (failedReads) {  // GDAL may have missed a mask or a side-car, or rewrite a header that it has read in part
            if (dataset) dataset.get()->*OpenedDataset::access = GA_ReadOnly;
            dataset.reset();
            failedReads.Forget();
        }
        if (reason) *reason = errors.Text();
        if (dataset || std::chrono::steady_clock::now() > end) break;
        OpenFiles::Get().CloseLeastRecentlyUsed(this);  // the process may have had too many open
        const bool wasQuiet = std::exchange(isQuiet, oldContent == contentOf(name) && !isWrittenByOthers());
        if (wasQuiet && isQuiet) break;
        if (!isQuiet) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    if (dataset && hasOtherIdentity()) return open(update, reason);  // GDAL may have opened the other one
    return RasterFiles::IsLocal(name) ? GDALDatasetUniquePtr(GdalSideCar::WithSideCar(dataset.release(), name)) : std::move(dataset);
}

GDALDatasetUniquePtr GdalHandles::Open(std::string* reason) const { return open(false, reason); }

void GdalHandles::Keep(GDALDatasetUniquePtr reader) {
    std::lock_guard guard(mutex);
    idle.push_back(std::move(reader));
}

bool GdalHandles::HasIdle(int64_t& last) const {
    std::lock_guard guard(mutex);
    last = lastUse;
    return !idle.empty() || !idleArrays.empty();
}

std::vector<GDALDatasetUniquePtr> GdalHandles::TakeIdle() {
    std::vector<std::unique_ptr<Arrays>> closedArrays;  // destroyed after the lock is released
    std::lock_guard guard(mutex);
    closedArrays.swap(idleArrays);
    for (const auto& arrays : closedArrays) idle.push_back(std::move(arrays->dataset));
    return std::exchange(idle, {});
}

void GdalHandles::CloseIdle() {
    TakeIdle();
    std::lock_guard guard(mutex);
    writesSeen = CountWritesOfOthers();
    if (content != Content{}) content = contentOf(name);
}

void GdalHandles::Pause(std::chrono::steady_clock::time_point end) {
    std::unique_lock guard(mutex);
    ++exclusiveWaiters;
    changed.wait_until(guard, end, [&] { return isAtRest(); });
    --exclusiveWaiters;
    if (writer) content = contentOf(name);  // so that the new process notices when the rest is stored
    guard.release();
}

void GdalHandles::Resume() {
    mutex.unlock();
    changed.notify_all();
}

std::unique_lock<std::mutex> GdalHandles::LockOpenFiles(std::mutex& openFiles) const {
    const auto addBlocked = [&](int32_t threads) {
        std::lock_guard guard(mutex);
        blockedThreads += threads;
        changed.notify_all();
    };
    addBlocked(1);
    std::unique_lock result(openFiles);
    addBlocked(-1);
    return result;
}

// Discards a dataset's blocks in GDAL's cache: dirty ones would be written when it makes room.
static void discardBlocks(GDALDataset* dataset) {
    for (GDALRasterBand* band : dataset->GetBands()) {
        int width = 1, height = 1;
        band->GetBlockSize(&width, &height);
        for (int row = 0; row < DIV_ROUND_UP(band->GetYSize(), height); ++row)
            for (int column = 0; column < DIV_ROUND_UP(band->GetXSize(), width); ++column) band->FlushBlock(column, row, FALSE);
    }
}

void GdalHandles::ResetAfterFork(std::vector<std::shared_ptr<void>>& inherited) {
    std::ranges::move(idle, std::back_inserter(inherited));
    std::ranges::move(idleArrays, std::back_inserter(inherited));
    if (writer && isAtRest()) inherited.emplace_back(writer.get(), discardBlocks);  // closing would complete the file
    writer.release();
    idle.clear();
    idleArrays.clear();
    readers = exclusiveWaiters = blockedThreads = 0;
    isExclusive = false;
    Unlock();
    new (&changed) std::condition_variable;
    mutex.unlock();
}

bool GdalHandles::HasWriter() const {
    std::lock_guard guard(mutex);
    return bool(writer);
}

HRESULT GdalHandles::OpenWriter(GDALDatasetUniquePtr& dataset) {
    CloseIdle();
    RETURN_IF_FAILED(Lock());
    if (const HRESULT status = RasterFiles::ReplaceLinksWithCopies(name); FAILED(status)) {
        Unlock();
        return status;
    }
    dataset = open(true, nullptr);
    if (dataset) return S_OK;
    Unlock();
    return STG_E_ACCESSDENIED;
}

void GdalHandles::SetWriter(GDALDatasetUniquePtr dataset) {
    std::lock_guard guard(mutex);
    writer = std::move(dataset);
    isSpoilt = false;
}

void GdalHandles::CloseWriter() {
    GDALDatasetUniquePtr oldWriter;
    {
        std::lock_guard guard(mutex);
        oldWriter.swap(writer);
    }
    const GIntBig cachedBytes = GDALGetCacheUsed64();
    // GDAL flushes a raw file again if a part of it could not be written: during closing, that would be after the file is closed. Only
    // blocks are stored here: pixel-interleaved lines follow once no other thread stores any.
    if (auto* const raw = dynamic_cast<RawDataset*>(oldWriter.get()))
        for (GDALRasterBand* band : raw->GetBands()) band->GDALRasterBand::FlushCache(false);
    GdalSideCar::Close(std::move(oldWriter));
    // GDAL's cache is free now, but in fragments that the system does not reclaim by itself: memory for the next reads would be added to
    // them. Returning them blocks all threads, so it is not done after each small piece of work.
    if (cachedBytes - GDALGetCacheUsed64() > 64 << 20) malloc_trim(0);
}

// Other processes: a writer holds an flock on the file.

HRESULT GdalHandles::Lock() { return lockAs(LOCK_EX); }

HRESULT GdalHandles::LockToRead() { return lockAs(LOCK_SH); }

HRESULT GdalHandles::RefuseWhileWritten() {
    const HRESULT result = LockToRead();
    Unlock();
    return result;
}

HRESULT GdalHandles::lockAs(int operation) {
    VSIStatBufL status;
    if (lock >= 0 || !RasterFiles::IsLocal(name) || VSIStatL(name.c_str(), &status) != 0 || VSI_ISDIR(status.st_mode)) return S_OK;
    lock = FileLock(name, operation);
    if (lock < 0 || TakeLock(lock, operation | LOCK_NB)) return S_OK;
    Unlock();
    return reportFailure(E_PENDING, String(name.c_str()));
}

void GdalHandles::Unlock() { lock = FileLock(); }

}
