/*
 * Sets a GDAL option, through a member that lives as long as the object, if the file's folder has
 * more than 1000 entries or the user's setting is EMPTY_DIR. The constructor looks up the folder's
 * modification time and takes the earlier answer if it is unchanged; otherwise the entries are
 * counted and the new answer is stored. All threads share these answers under a mutex.
 */
#include "Modules/raster/gdal/UnlistedFolder.h"
#include <map>
#include <mutex>
#include <cpl_conv.h>
#include <dirent.h>
#include <sys/stat.h>

inline namespace tessarin {

namespace {

struct Folder {
    timespec changed{};
    bool isLarge = false;
};

// Uses system calls: the standard library's iterator ends the process if memory runs out.
bool hasManyFiles(const char* path) {
    DIR* const folder = opendir(path);
    int32_t count = 0;
    while (folder && count <= 1000 && readdir(folder)) ++count;
    if (folder) closedir(folder);
    return count > 1000;
}

bool isLarge(const std::string& path) {
    static std::mutex& mutex = *new std::mutex;
    static auto& cache = *new std::map<std::string, Folder>;
    struct stat status;
    if (stat(path.c_str(), &status) != 0) return false;
    // Taken before the count: if the folder changes meanwhile, the next call sees a newer time and
    // counts again.
    const timespec changed = status.st_mtim;
    {
        std::lock_guard guard(mutex);
        if (const auto found = cache.find(path); found != cache.end() && found->second.changed.tv_sec == changed.tv_sec
                                                 && found->second.changed.tv_nsec == changed.tv_nsec)
            return found->second.isLarge;
    }
    // Counted without the lock, so that a slow folder does not hold up other threads.
    const Folder folder{changed, hasManyFiles(path.c_str())};
    std::lock_guard guard(mutex);
    if (cache.size() > 1000) cache.clear();
    cache[path] = folder;
    return folder.isLarge;
}

}

UnlistedFolder::UnlistedFolder(const std::string& file) {
    if (!file.starts_with('/') || file.starts_with("/vsi")) return;
    const bool seemsEmpty = EQUAL(CPLGetConfigOption("GDAL_DISABLE_READDIR_ON_OPEN", ""), "EMPTY_DIR");
    if (seemsEmpty || isLarge(file.substr(0, file.rfind('/') + 1)))
        option.emplace("GDAL_DISABLE_READDIR_ON_OPEN", "TRUE");
}

}
