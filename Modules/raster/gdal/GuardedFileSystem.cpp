#include "Modules/raster/gdal/GuardedFileSystem.h"
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <string>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>
#include "Modules/raster/gdal/FailFastFile.h"
#include "Modules/raster/gdal/GdalGuards.h"

inline namespace tessarin {

namespace {

// Marks an open file by the signal that it would send for asynchronous access, which is never enabled. Nobody uses this signal.
constexpr int ownMark = SIGSTKFLT;

class GuardedFileSystem final : public ForwardingFileSystem {
public:
    GuardedFileSystem(const FileSystem& own, IsHidden isHidden) : ForwardingFileSystem(own), isHidden(isHidden) {}

    OpenedFile Open(const char* file, const char* access, bool setsError, CSLConstList options) override {
        OpenedFile opened = hides(file, access) ? nullptr : own->Open(file, access, setsError, options);
        if (!opened || !GuardedFile::IsAtWork()) return opened;
        const auto descriptor = int(reinterpret_cast<intptr_t>(opened->GetNativeFileDescriptor()));
        if (descriptor) fcntl(descriptor, F_SETSIG, ownMark);
        struct stat status{};
        const bool isFile = descriptor && fstat(descriptor, &status) == 0 && S_ISREG(status.st_mode);  // GDAL also reads folders, in vain
        const bool isWritten = std::strpbrk(access, "wa+");
        return isFile || isWritten ? OpenedFile(new FailFastFile(releaseHandle(opened), isWritten)) : std::move(opened);
    }
    int Stat(const char* file, VSIStatBufL* status, int flags) override { return hides(file) ? -1 : own->Stat(file, status, flags); }
    char** ReadDirEx(const char* folder, int most) override { return hides(folder) ? nullptr : own->ReadDirEx(folder, most); }
    char** SiblingFiles(const char* file) override { return hides(file) ? nullptr : own->SiblingFiles(file); }
    VSIDIR* OpenDir(const char* folder, int depth, const char* const* options) override {
        return hides(folder) ? nullptr : own->OpenDir(folder, depth, options);
    }
    char** GetFileMetadata(const char* file, const char* domain, CSLConstList options) override {
        return hides(file) ? nullptr : own->GetFileMetadata(file, domain, options);
    }

    int Unlink(const char* file) override { return own->Unlink(file); }
    int* UnlinkBatch(CSLConstList files) override { return own->UnlinkBatch(files); }
    int Mkdir(const char* folder, long mode) override { return own->Mkdir(folder, mode); }
    int Rmdir(const char* folder) override { return own->Rmdir(folder); }
    int RmdirRecursive(const char* folder) override { return own->RmdirRecursive(folder); }
    int IsCaseSensitive(const char* file) override { return own->IsCaseSensitive(file); }
    GIntBig GetDiskFreeSpace(const char* folder) override { return own->GetDiskFreeSpace(folder); }
    int SupportsSparseFiles(const char* path) override { return own->SupportsSparseFiles(path); }
    int HasOptimizedReadMultiRange(const char* path) override { return own->HasOptimizedReadMultiRange(path); }
    const char* GetActualURL(const char* file) override { return own->GetActualURL(file); }
    const char* GetOptions() override { return own->GetOptions(); }
    char* GetSignedURL(const char* file, CSLConstList options) override { return own->GetSignedURL(file, options); }
    bool Sync(const char* from, const char* to, const char* const* options, GDALProgressFunc progress, void* data, char*** made) override {
        return own->Sync(from, to, options, progress, data, made);
    }
    bool SetFileMetadata(const char* file, CSLConstList metadata, const char* domain, CSLConstList options) override {
        return own->SetFileMetadata(file, metadata, domain, options);
    }
    bool AbortPendingUploads(const char* file) override { return own->AbortPendingUploads(file); }
    std::string GetStreamingFilename(const std::string& file) const override { return own->GetStreamingFilename(file); }
    bool SupportsSequentialWrite(const char* path, bool mayBuffer) override { return own->SupportsSequentialWrite(path, mayBuffer); }
    bool SupportsRandomWrite(const char* path, bool mayBuffer) override { return own->SupportsRandomWrite(path, mayBuffer); }
    bool SupportsRead(const char* path) override { return own->SupportsRead(path); }

private:
    bool hides(const char* file, const char* access = nullptr) const { return isHidden(file, access) && (errno = ENOENT); }

    const IsHidden isHidden;
};

}

void cutInheritedFiles() {
    std::error_code ignored;
    const int nowhere = open("/dev/null", O_RDWR | O_CLOEXEC);
    for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd", ignored)) {
        const int descriptor = std::atoi(entry.path().filename().c_str());
        if (fcntl(descriptor, F_GETSIG) == ownMark) dup3(nowhere, descriptor, O_CLOEXEC);
    }
    close(nowhere);
}

void guardFileSystem(const char* start, IsHidden isHidden) {
    const FileSystem own = fileSystemOf(start);
    // VSICurlClearCache looks through GDAL's list for file systems with a cache. VSICurlPartialClearCache finds none below `start`.
    if (*start) VSIFileManager::InstallHandler(std::string("own ") + start, own);
    VSIFileManager::InstallHandler(start, FileSystem(new GuardedFileSystem(own, isHidden)));
}

}
