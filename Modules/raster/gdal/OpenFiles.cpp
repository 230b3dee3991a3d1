#include "Modules/raster/gdal/OpenFiles.h"
#include <algorithm>
#include <climits>
#include <forward_list>
#include <poll.h>
#include <pthread.h>
#include <sys/resource.h>
#include "Modules/raster/gdal/GdalFile.h"
#include "Modules/raster/gdal/GuardedFileSystem.h"
#include "Modules/raster/gdal/OwnFiles.h"
#include "Modules/raster/gdal/RasterFiles.h"

inline namespace tessarin {

OpenFiles& OpenFiles::Get() {
    static OpenFiles* const instance = new OpenFiles;  // files may close after static objects are gone
    return *instance;
}

OpenFiles::OpenFiles() {
    pthread_atfork([] { Get().pause(); }, [] { Get().resume(); }, [] { Get().resetAfterFork(); });
}

void OpenFiles::pause() {
    mutex.lock();
    const auto end = std::chrono::steady_clock::now() + forkTimeout;
    for (GdalFile* file : unclosed) file->handles.Pause(end);
    // A pyramid takes minutes: only the first fork waits long for it.
    forkTimeout = std::chrono::milliseconds(std::chrono::steady_clock::now() < end ? 1000 : 100);
    optionsMutex.lock();
}

void OpenFiles::resume() {
    optionsMutex.unlock();
    for (GdalFile* file : unclosed) file->handles.Resume();
    mutex.unlock();
}

void OpenFiles::resetAfterFork() {
    optionsMutex.unlock();
    cutInheritedFiles();
    for (GdalFile* file : unclosed) file->resetAfterFork(inherited);
    hasInherited = true;
    std::erase_if(files, [](const auto& entry) { return entry.second.expired(); });  // another thread was about to close them
    new (&closed) std::condition_variable;
    mutex.unlock();
}

void OpenFiles::EndInherited() {
    if (!hasInherited) return;
    std::lock_guard guard(mutex);
    inherited.clear();
    hasInherited = false;
}

std::string OpenFiles::KeyOf(const std::string& name) {
    if (!RasterFiles::IsLocal(name)) return name;
    const auto canonical = [](const std::string& path) {
        char* real = realpath(path.c_str(), nullptr);
        std::string result = real ? real : "";
        std::free(real);
        return result;
    };
    if (const std::string resolvedPath = canonical(name); !resolvedPath.empty()) return resolvedPath;
    if (const std::string file = fileAround(name); file.starts_with('/')) return canonical(file) + "\n" + name;
    const size_t slash = name.rfind('/');
    const std::string folder = canonical(slash == std::string::npos ? "." : slash == 0 ? "/" : name.substr(0, slash));
    return folder.empty() ? name : folder + "/" + (slash == std::string::npos ? name : name.substr(slash + 1));
}

void OpenFiles::enter(const std::string& key, const Make& make, std::shared_ptr<GdalFile>& file) {
    file = make();
    unclosed.insert(file.get());
    files[key] = file;
}

std::shared_ptr<GdalFile> OpenFiles::Find(const std::string& key, const Make& make) {
    std::shared_ptr<GdalFile> file;  // outlives the lock: the last owner closes the file, which takes it, too
    std::unique_lock guard(mutex);
    while (!file) {
        const auto entry = files.find(key);
        if (entry == files.end()) enter(key, make, file);
        else if (!(file = entry->second.lock())) closed.wait(guard);
        else if (!file->handles.IsThere()) {
            files.erase(entry);
            guard.unlock();
            file.reset();
            guard.lock();
        }
    }
    return file;
}

void OpenFiles::RenewParts(const std::string& key) {
    const std::string file = key.substr(0, key.find('\n'));
    std::vector<std::shared_ptr<GdalFile>> parts;
    {
        std::lock_guard guard(mutex);
        for (auto entry = files.lower_bound(file); entry != files.end() && (entry->first + '\n').starts_with(file + '\n'); ++entry)
            if (auto part = entry->second.lock()) parts.push_back(std::move(part));
    }
    if (parts.size() < 2) return;
    GdalHandles snapshot(file, {}, {});
    snapshot.RememberIdentity();
    std::erase_if(parts, [&](const auto& part) { return part->handles.IsGone(&snapshot); });  // these keep what they have open
    if (std::ranges::none_of(parts, [&](const auto& part) { return part->handles.IsRewritten(&snapshot); })) return;
    {
        std::forward_list<GdalHandles::ExclusiveAccess> accesses;  // the last one ends first
        for (const auto& part : parts) accesses.emplace_front(part->handles), part->handles.TakeIdle();
    }
    std::string ignored;
    for (const auto& part : parts)
        if (part->handles.IsRewritten()) part->open(ignored);
}

std::shared_ptr<GdalFile> OpenFiles::Create(const std::string& key, const Make& make) {
    std::shared_ptr<GdalFile> file, openFile;  // outlive the lock
    std::unique_lock guard(mutex);
    for (auto entry = files.find(key); entry != files.end(); entry = files.find(key)) {
        if ((openFile = entry->second.lock())) return nullptr;
        closed.wait(guard);
    }
    enter(key, make, file);
    return file;
}

bool OpenFiles::IsOpen(const std::string& name) {
    std::lock_guard guard(mutex);
    const auto entry = files.find(KeyOf(name));
    return entry != files.end() && !entry->second.expired();
}

void OpenFiles::Rename(GdalFile& file, const std::string& newName) {
    {
        const auto guard = file.handles.LockOpenFiles(mutex);
        files.erase(file.key);
        file.key = KeyOf(newName);
        files[file.key] = file.weak_from_this();
    }
    closed.notify_all();
}

void OpenFiles::Leave(GdalFile& file) {
    {
        std::lock_guard guard(mutex);
        unclosed.erase(&file);
        const auto entry = files.find(file.key);
        if (entry != files.end() && entry->second.expired()) files.erase(entry);  // a file that replaced this one has its own
    }
    closed.notify_all();
}

void OpenFiles::LimitOpenHandles() {
    if (GdalHandles::Uses() < nextCount) return;
    try { CloseLeastRecentlyUsed(); }
    catch (const std::bad_alloc&) {}  // the next call does
}

void OpenFiles::FlushOtherFiles(const GdalFile& writer, int64_t needed) {
    const DirtyBytes& writerBytes = writer.pixels.pending.bytes;
    const auto otherBytes = [&] { return DirtyBytes::TotalOfAllFiles() - writerBytes; };
    growCacheFor(otherBytes());  // most are written in part: they would be compressed again for the rest
    const int64_t cache = GDALGetCacheMax64(), limit = std::max(cache / 8 * 7 - std::max<int64_t>(writerBytes, needed), cache / 4);
    const auto isOverLimit = [&] { return otherBytes() > limit; };
    if (cache < 8 << 20 || !isOverLimit()) return;  // in small caches, blocks would be flushed before their last band is written
    std::unique_lock guard(mutex);
    std::vector<std::pair<int64_t, GdalFile*>> dirtyFiles;
    for (GdalFile* file : unclosed)
        if (file != &writer && file->pixels.pending.bytes > 0) dirtyFiles.emplace_back(file->pixels.pending.bytes.LastChange(), file);
    std::ranges::sort(dirtyFiles, std::greater());
    // Of files that are written in turn, the one written last will be needed last, and is flushed first. Only files that were not written
    // for many rounds are flushed before it.
    const int64_t staleBefore = DirtyBytes::Changes() - 16 * int64_t(dirtyFiles.size());
    std::ranges::rotate(dirtyFiles, std::ranges::find_if(dirtyFiles, [&](const auto& entry) { return entry.first < staleBefore; }));
    for (const auto& [lastChange, file] : dirtyFiles)
        if (isOverLimit() && unclosed.contains(file)) file->FlushDirty(guard);
}

// How many more files this process can open, whoever opened the others. The system gives each the lowest free file descriptor.
static int64_t countFreeDescriptors(int64_t limit, int64_t enough) {
    int64_t free = 0;
    std::vector<pollfd> descriptors;
    for (int64_t end = limit; end > 0 && free < enough; end -= int64_t(descriptors.size())) {
        descriptors.clear();
        for (int64_t fd = std::max<int64_t>(end - 1024, 0); fd < end; ++fd) descriptors.push_back({int(fd), 0, 0});
        poll(descriptors.data(), descriptors.size(), 0);
        free += std::ranges::count(descriptors, POLLNVAL, &pollfd::revents);
    }
    return free;
}

void OpenFiles::CloseLeastRecentlyUsed(const GdalHandles* callerHandles) {
    std::vector<GDALDatasetUniquePtr> closedDatasets;  // closed after the lock is released
    const auto guard = callerHandles ? callerHandles->LockOpenFiles(mutex) : std::unique_lock(mutex);
    rlimit fileLimit{};
    getrlimit(RLIMIT_NOFILE, &fileLimit);
    const auto limit = int64_t(std::min<rlim_t>(fileLimit.rlim_cur, INT_MAX)), enough = std::min<int64_t>(limit / 4, 1024);
    const int64_t free = countFreeDescriptors(limit, enough);
    nextCount = GdalHandles::Uses() + free / 16;  // a use may open pixels, levels and the masks of both, and other threads open files, too
    if (free >= std::min<int64_t>(enough, 64 + 4 * int64_t(unclosed.size()))) return;  // few files need few, whoever holds the others
    std::vector<std::pair<int64_t, GdalHandles*>> ages;
    for (GdalFile* file : unclosed)  // except those that could not be opened again
        if (int64_t lastUse = 0; file->handles.HasIdle(lastUse) && !file->handles.IsGone()) ages.emplace_back(lastUse, &file->handles);
    std::sort(ages.begin(), ages.end());
    ages.resize((ages.size() + 3) / 4);  // closing takes longer than it takes other threads to open as many
    for (const auto& [lastUse, file] : ages) std::ranges::move(file->TakeIdle(), std::back_inserter(closedDatasets));
}

}
