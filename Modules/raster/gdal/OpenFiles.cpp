#include "Modules/raster/gdal/OpenFiles.h"
#include <algorithm>
#include <forward_list>
#include <sys/resource.h>
#include "Modules/raster/gdal/GdalFile.h"
#include "Modules/raster/gdal/OwnFiles.h"
#include "Modules/raster/gdal/RasterFiles.h"

inline namespace tessarin {

OpenFiles& OpenFiles::Get() {
    static OpenFiles* const open = new OpenFiles;  // files may close after static objects are gone
    return *open;
}

std::string OpenFiles::KeyOf(const std::string& name) {
    if (!RasterFiles::IsLocal(name)) return name;
    const auto canonical = [](const std::string& path) {
        char* real = realpath(path.c_str(), nullptr);
        std::string text = real ? real : "";
        std::free(real);
        return text;
    };
    if (const std::string whole = canonical(name); !whole.empty()) return whole;
    if (const std::string around = fileAround(name); around.starts_with('/')) return canonical(around) + "\n" + name;
    const size_t slash = name.rfind('/');
    const std::string folder = canonical(slash == std::string::npos ? "." : slash == 0 ? "/" : name.substr(0, slash));
    return folder.empty() ? name : folder + "/" + (slash == std::string::npos ? name : name.substr(slash + 1));
}

void OpenFiles::enter(const std::string& key, const Make& make, std::shared_ptr<GdalFile>& file) {
    file = make();
    handles.insert(&file->handles);
    files[key] = file;
}

std::shared_ptr<GdalFile> OpenFiles::Find(const std::string& key, const Make& make) {
    std::shared_ptr<GdalFile> file;  // outlives the lock: the last one to let go closes the file, which takes it too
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
    GdalHandles now(file, {}, {});
    now.RememberIdentity();
    std::erase_if(parts, [&](const auto& part) { return !part->handles.IsThere(&now); });  // these keep what they have open
    if (std::ranges::none_of(parts, [&](const auto& part) { return part->handles.IsRewritten(&now); })) return;
    {
        std::forward_list<GdalHandles::Alone> alone;  // the last one ends first
        for (const auto& part : parts) alone.emplace_front(part->handles), part->handles.TakeIdle();
    }
    std::string ignored;
    for (const auto& part : parts)
        if (part->handles.IsRewritten()) part->open(ignored);
}

std::shared_ptr<GdalFile> OpenFiles::Create(const std::string& key, const Make& make) {
    std::shared_ptr<GdalFile> file, other;  // outlive the lock
    std::unique_lock guard(mutex);
    for (auto entry = files.find(key); entry != files.end(); entry = files.find(key)) {
        if ((other = entry->second.lock())) return nullptr;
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
        std::lock_guard guard(mutex);
        files.erase(file.key);
        file.key = KeyOf(newName);
        files[file.key] = file.weak_from_this();
    }
    closed.notify_all();
}

void OpenFiles::Leave(GdalFile& file) {
    {
        std::lock_guard guard(mutex);
        handles.erase(&file.handles);
        const auto entry = files.find(file.key);
        if (entry != files.end() && entry->second.expired()) files.erase(entry);  // a file that replaced this one has its own
    }
    closed.notify_all();
}

void OpenFiles::CloseForgotten() {
    static const int64_t most = [] {
        rlimit limit{};
        return getrlimit(RLIMIT_NOFILE, &limit) == 0 && limit.rlim_cur != RLIM_INFINITY ? std::max<int64_t>(int64_t(limit.rlim_cur) / 2, 16)
                                                                                        : 500'000;
    }();
    static std::atomic<int64_t> nextLook = most;  // a use leaves one more handle at most
    if (GdalHandles::Uses() < nextLook) return;
    std::vector<GDALDatasetUniquePtr> forgotten;
    std::lock_guard guard(mutex);
    std::vector<std::pair<int64_t, GdalHandles*>> ages;
    int64_t open = 0;
    for (GdalHandles* file : handles) {
        int64_t lastUse = 0;
        const size_t idle = file->CountIdle(lastUse);
        if (!idle) continue;
        open += int64_t(idle);
        ages.emplace_back(lastUse, file);
    }
    std::sort(ages.begin(), ages.end());
    // Few at a time: closing takes longer than it takes other threads to open as many.
    for (size_t i = 0; open > most * 7 / 8 && i < ages.size() / 2; ++i) {
        if (!ages[i].second->IsThere()) continue;  // nobody could open it again
        for (GDALDatasetUniquePtr& idle : ages[i].second->TakeIdle()) forgotten.push_back(std::move(idle)), --open;
    }
    nextLook = GdalHandles::Uses() + std::max(most - open, most / 8);
}

}
