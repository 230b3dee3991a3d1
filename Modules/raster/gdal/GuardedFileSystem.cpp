/*
 * Wraps one of GDAL's file system handlers, so that hidden files look missing while the other
 * calls reach the handler that was there before. guardFileSystem puts the wrapper in its place.
 * Open also marks the files that it opens while GuardedFile is active, by a setting that the
 * kernel keeps with the open file. After a fork, cutInheritedFiles searches the process's
 * descriptors for this mark, so it needs no list of them.
 */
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

// A hidden file gets the answer that its query gives on failure, a null pointer or -1, with ENOENT
// in errno. The wrapped handler is not asked about it.
class GuardedFileSystem final : public ForwardingFileSystem {
public:
    GuardedFileSystem(const FileSystem& base, IsHidden isHidden) : ForwardingFileSystem(base), isHidden(isHidden) {}

    OpenedFile Open(const char* file, const char* access, bool setsError, CSLConstList options) override {
        OpenedFile handle = hides(file, access) ? nullptr : base->Open(file, access, setsError, options);
        countFailure(!handle);
        // While GuardedFile is not active, the file goes back without a mark, and
        // cutInheritedFiles leaves it alone in a forked process.
        if (!handle || !GuardedFile::IsActive()) return handle;
        // A handler without a native descriptor returns null, which becomes 0 here. Such a file
        // gets no mark and does not count as a regular file.
        const auto descriptor = int(reinterpret_cast<intptr_t>(handle->GetNativeFileDescriptor()));
        if (descriptor) fcntl(descriptor, F_SETSIG, ownMark);
        struct stat status{};
        const bool isFile = descriptor && fstat(descriptor, &status) == 0 && S_ISREG(status.st_mode);  // GDAL also reads folders, in vain
        const bool isWritable = std::strpbrk(access, "wa+");
        // A folder opened with "rb" is returned as it is, but a file in memory opened with "wb" is
        // wrapped although it has no descriptor.
        return isFile || isWritable ? OpenedFile(new FailFastFile(releaseHandle(handle), isWritable)) : std::move(handle);
    }
    int Stat(const char* file, VSIStatBufL* status, int flags) override {
        return countFailure(hides(file) ? -1 : base->Stat(file, status, flags));
    }
    char** ReadDirEx(const char* folder, int limit) override { return hides(folder) ? nullptr : base->ReadDirEx(folder, limit); }
    char** SiblingFiles(const char* file) override { return hides(file) ? nullptr : base->SiblingFiles(file); }
    VSIDIR* OpenDir(const char* folder, int depth, const char* const* options) override {
        return hides(folder) ? nullptr : base->OpenDir(folder, depth, options);
    }
    char** GetFileMetadata(const char* file, const char* domain, CSLConstList options) override {
        return hides(file) ? nullptr : base->GetFileMetadata(file, domain, options);
    }

    // From here on, calls are forwarded without asking isHidden: a file that is reported as
    // missing can still be deleted.
    int Unlink(const char* file) override { return base->Unlink(file); }
    int* UnlinkBatch(CSLConstList files) override { return base->UnlinkBatch(files); }
    int Mkdir(const char* folder, long mode) override { return base->Mkdir(folder, mode); }
    int Rmdir(const char* folder) override { return base->Rmdir(folder); }
    int RmdirRecursive(const char* folder) override { return base->RmdirRecursive(folder); }
    int IsCaseSensitive(const char* file) override { return base->IsCaseSensitive(file); }
    GIntBig GetDiskFreeSpace(const char* folder) override { return base->GetDiskFreeSpace(folder); }
    int SupportsSparseFiles(const char* path) override { return base->SupportsSparseFiles(path); }
    int HasOptimizedReadMultiRange(const char* path) override { return base->HasOptimizedReadMultiRange(path); }
    const char* GetActualURL(const char* file) override { return base->GetActualURL(file); }
    const char* GetOptions() override { return base->GetOptions(); }
    char* GetSignedURL(const char* file, CSLConstList options) override { return base->GetSignedURL(file, options); }
    bool Sync(const char* from, const char* to, const char* const* options, GDALProgressFunc progress, void* data, char*** files) override {
        return base->Sync(from, to, options, progress, data, files);
    }
    bool SetFileMetadata(const char* file, CSLConstList metadata, const char* domain, CSLConstList options) override {
        return base->SetFileMetadata(file, metadata, domain, options);
    }
    bool AbortPendingUploads(const char* file) override { return base->AbortPendingUploads(file); }
    std::string GetStreamingFilename(const std::string& file) const override { return base->GetStreamingFilename(file); }
    bool SupportsSequentialWrite(const char* path, bool mayBuffer) override { return base->SupportsSequentialWrite(path, mayBuffer); }
    bool SupportsRandomWrite(const char* path, bool mayBuffer) override { return base->SupportsRandomWrite(path, mayBuffer); }
    bool SupportsRead(const char* path) override { return base->SupportsRead(path); }

private:
    // The assignment is the result: ENOENT converts to true. For a visible file it clears errno
    // before the call is forwarded, so that an error left by an earlier call is not taken for one
    // of this call.
    bool hides(const char* file, const char* access = nullptr) const { return (errno = isHidden(file, access) ? ENOENT : 0); }

    // Nonzero means failure, which fits both a missing handle in Open and the -1 of Stat. The
    // value is returned unchanged.
    static int countFailure(int failure) {  // GDAL would treat the file as missing
        if (failure && hasShareFailed()) FailedReads::Add();
        return failure;
    }

    const IsHidden isHidden;
};

}

void cutInheritedFiles() {
    std::error_code ignored;
    const int nullDevice = open("/dev/null", O_RDWR | O_CLOEXEC);
    // With an error code, a folder that cannot be opened gives an empty loop instead of an
    // exception.
    for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd", ignored)) {
        const int descriptor = std::atoi(entry.path().filename().c_str());
        // A file without the mark reports 0 here, as does the null device itself. dup3 keeps the
        // number of the descriptor, so handles that the child inherited still refer to an open
        // file, but read nothing and write nowhere.
        if (fcntl(descriptor, F_GETSIG) == ownMark) dup3(nullDevice, descriptor, O_CLOEXEC);
    }
    close(nullDevice);
}

void guardFileSystem(const char* start, IsHidden isHidden) {
    // Fetched before the new handler is installed: the wrapper forwards to it, and must not find
    // itself.
    const FileSystem base = fileSystemOf(start);
    // VSICurlClearCache looks through GDAL's list for file systems with a cache. VSICurlPartialClearCache finds none below `start`.
    if (*start) VSIFileManager::InstallHandler(std::string("own ") + start, base);
    VSIFileManager::InstallHandler(start, FileSystem(new GuardedFileSystem(base, isHidden)));
}

}
