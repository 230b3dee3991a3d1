#include "objects/workspace/FolderPath.h"
#include <fcntl.h>
#include <filesystem>
#include <sys/stat.h>
#include "os/files.h"

inline namespace tessarin {

namespace workspaces {

std::string AbsoluteFolderPath(const std::string& folder) {
    if (folder.starts_with('/')) return folder;
    std::error_code failure;
    std::filesystem::path fullPath = std::filesystem::current_path(failure);
    if (!folder.empty() && folder != ".") fullPath /= folder;  // links are not resolved: deleting one must not delete its target
    return std::filesystem::exists(fullPath, failure) ? fullPath.native() : folder;
}

// Identifies the working directory, which may be renamed. A later folder may reuse the inode number of a deleted one, but not its birth
// time.
static std::array<uint64_t, 4> currentFolder() {
    struct statx info{};
    statx(AT_FDCWD, ".", 0, STATX_INO | STATX_BTIME, &info);
    return {uint64_t(info.stx_dev_major) << 32 | info.stx_dev_minor, info.stx_ino, uint64_t(info.stx_btime.tv_sec),
            info.stx_btime.tv_nsec};
}

FolderPath::FolderPath(const String& path) : originalPath(path) {
    if (!PathIsRelativeW(path)) return;
    std::error_code ignored;
    absolutePath = String816(std::filesystem::absolute(AbsoluteFolderPath(HostPath(path)), ignored).native());
    originalFolder = currentFolder();
}

FolderPath FolderPath::InMemory(const String& name) {
    FolderPath path;
    path.originalPath = name;
    return path;
}

String FolderPath::Path() const { return absolutePath.IsEmpty() || originalFolder == currentFolder() ? originalPath : absolutePath; }

bool FolderPath::ResolvesElsewhere(const String& path) const {
    std::error_code ignored;
    const bool isInside = (path + L"/").Find(originalPath + L"/") == 0;
    return isInside && originalPath != Path() && !std::filesystem::equivalent(HostPath(originalPath), HostPath(absolutePath), ignored);
}

}

}
