/*
 * Provides Windows-style file functions on top of POSIX calls; HostPath or ExactHostPath turns the
 * wide paths into system paths. File and OpenFile both open through openStream and openUnlocked,
 * which refuse a lock file that a process holds. CreateLockFile and DeleteFileW cooperate through
 * flock: once it has the lock, each compares the open file with the one at the path, since the
 * other may have removed it in between. CopyFileW and MoveFileW fall back on each other.
 * DirectoryCursor reads the whole folder in Open and afterwards just moves an index.
 */
#include "os/files.h"
#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <dirent.h>
#include <fcntl.h>
#include <filesystem>
#include <unistd.h>
#include "halvex/text.h"
#include "os/dates.h"
#include "os/exactPaths.h"
#include "os/fileLocks.h"
#include "os/process.h"

inline namespace tessarin {

namespace fs = std::filesystem;

namespace {

bool sameFile(const struct stat& a, const struct stat& b) { return a.st_dev == b.st_dev && a.st_ino == b.st_ino; }

// Lock files are empty, so only empty files are checked. Two simultaneous checks find each other's short lock: hence several attempts.
bool isLockHeld(int file) {
    struct stat status;
    if (fstat(file, &status) != 0 || !S_ISREG(status.st_mode) || status.st_size != 0) return false;
    for (int attempt = 0; attempt < 4; ++attempt) {
        // Getting the lock shows that nobody else holds it. It is released at once, so that the
        // check does not keep others out.
        if (TakeLock(file, LOCK_EX | LOCK_NB)) { flock(file, LOCK_UN); return false; }
        Sleep(1);
    }
    return true;
}

int64_t ticksOf(const FILETIME& time) { return int64_t(uint64_t(time.dwHighDateTime) << 32 | time.dwLowDateTime); }

// -1 with errno on failure. Neither opens nor truncates a lock file that a process holds.
int openUnlocked(const std::string& path, int flags) {
    // O_TRUNC is held back until the lock check has passed, and O_NONBLOCK keeps open from waiting
    // at a pipe.
    const int file = open(path.c_str(), (flags & ~O_TRUNC) | O_CLOEXEC | O_NONBLOCK, 0666);
    if (file < 0) return -1;
    struct stat status;
    const bool isFolder = fstat(file, &status) == 0 && S_ISDIR(status.st_mode);
    // Empty files are not truncated: a truncated file is written to disk as soon as it is closed.
    const bool truncates = flags & O_TRUNC && S_ISREG(status.st_mode) && status.st_size > 0;
    if (isFolder || isLockHeld(file) || (truncates && ftruncate(file, 0) != 0)) {
        // A failed flock leaves EWOULDBLOCK, which is reported as EACCES; nothing between it and
        // this line may change errno. The value is saved because close can overwrite it.
        const int error = isFolder ? EISDIR : errno == EWOULDBLOCK ? EACCES : errno;
        close(file);
        errno = error;
        return -1;
    }
    fcntl(file, F_SETFL, fcntl(file, F_GETFL) & ~O_NONBLOCK);
    return file;
}

FILE* openStream(const std::string& path, int flags, const char* mode) {
    const int file = openUnlocked(path, flags);
    // fdopen does not truncate, not even with "wb", so openUnlocked alone decides about the old
    // content. On success the stream owns the descriptor.
    FILE* stream = file < 0 ? nullptr : fdopen(file, mode);
    if (file >= 0 && !stream) close(file);
    return stream;
}

}

bool FileSystemPath::Exists() const { return FileExists(path); }
bool FileSystemPath::IsFile() const {
    std::error_code ignored;
    return fs::is_regular_file(HostPath(path), ignored);
}
bool FileSystemPath::IsDirectory() const {
    std::error_code ignored;
    return fs::is_directory(HostPath(path), ignored);
}
int64_t FileSystemPath::GetLastWriteTime() const {
    FILETIME time;
    return GetFileTime(path, nullptr, nullptr, &time) ? ticksOf(time) : 0;
}

File::File(const wchar_t* path) : path(path) {}
File::~File() { Close(); }

bool File::open(int flags, const char* mode, int32_t accessMode, bool deleteOnClose) {
    Close();
    // For a new "a.tfw", HostPath could find an existing "a.TFW", which would be truncated or
    // prevent the creation. Update and append do use it, to continue such a file.
    stream = openStream(flags & (O_TRUNC | O_EXCL) ? ExactHostPath(path) : HostPath(path), flags, mode);
    access = stream ? accessMode : 0;
    deletedOnClose = stream && deleteOnClose;
    return stream;
}

int32_t File::Open(int32_t read, int32_t, int32_t update, int32_t append, int32_t deleteOnClose) {
    if (read) return open(O_RDONLY, "rb", 4, deleteOnClose);
    if (append) return open(O_WRONLY | O_CREAT | O_APPEND, "ab", 2, deleteOnClose);
    if (update) return open(O_RDWR | O_CREAT, "r+b", 6, deleteOnClose);
    return open(O_WRONLY | O_CREAT | O_TRUNC, "wb", 2, deleteOnClose);
}

int32_t File::Create(int32_t createAllowed, int32_t deleteOnClose) {
    return createAllowed && open(O_RDWR | O_CREAT | O_EXCL, "r+b", 6, deleteOnClose);
}

int32_t File::Read(void* buffer, int32_t count) {
    if (!stream || !buffer || count <= 0) return 0;
    // A seek by 0 keeps the position but writes out the buffer, as C requires before a read
    // follows a write.
    if (last == Writing) fseeko(stream, 0, SEEK_CUR);
    last = Reading;
    return int32_t(fread(buffer, 1, size_t(count), stream));
}

int32_t File::Write(const void* buffer, int32_t count) {
    if (!stream || !buffer || count <= 0) return 0;
    // The stream may have read ahead; the seek takes the file back to the position that the caller
    // has reached.
    if (last == Reading) fseeko(stream, 0, SEEK_CUR);
    last = Writing;
    return int32_t(fwrite(buffer, 1, size_t(count), stream));
}

bool File::Seek64(int64_t offset, int32_t origin) {
    last = Nothing;
    return stream && origin >= 0 && origin <= 2 && fseeko(stream, offset, origin == 0 ? SEEK_SET : origin == 1 ? SEEK_CUR : SEEK_END) == 0;
}

int64_t File::Tell64() const { return stream ? ftello(stream) : -1; }

int64_t File::GetLength64() const {
    struct stat status;
    // Bytes in the buffer are not yet in st_size: after writing 100 to a new file, it could still
    // be 0.
    if (stream && last == Writing) fflush(stream);
    const int result = stream ? fstat(fileno(stream), &status) : stat(HostPath(path).c_str(), &status);
    return result == 0 ? status.st_size : 0;
}

// To be called before the first transfer, because setvbuf, used on disks that cannot reserve, must
// precede any other operation on the stream.
bool File::Reserve(int64_t length) {
    if (!stream) { errno = EBADF; return false; }
    // The file keeps its size, so GetLength64 still reports just the written bytes. Setting
    // reserved makes Close give back the excess.
    if (fallocate(fileno(stream), FALLOC_FL_KEEP_SIZE, 0, length) == 0) return reserved = true;
    if (errno != EOPNOTSUPP && errno != ENOSYS) return false;
    std::setvbuf(stream, nullptr, _IONBF, 0);  // the disk cannot reserve space: unbuffered, each write reports its own failure
    return true;
}

bool File::Close() {
    if (!stream) return true;
    // Comes before the size is taken: cutting the file to a size without the buffered bytes would
    // free space that they need.
    bool isWritten = fflush(stream) == 0;
    struct stat status;
    // frees the reserved space that was not needed
    if (std::exchange(reserved, false) && fstat(fileno(stream), &status) == 0) isWritten &= ftruncate(fileno(stream), status.st_size) == 0;
    // The stream is gone even if fclose fails, so the pointer is cleared in either case and a
    // second Close returns true.
    isWritten &= fclose(std::exchange(stream, nullptr)) == 0;
    access = 0;
    last = Nothing;
    if (std::exchange(deletedOnClose, false)) unlink(HostPath(path).c_str());
    return isWritten;
}

int32_t File::Delete() {
    Close();
    return ::DeleteFileW(path);
}

const wchar_t* File::GetPath() const { return path; }
bool File::IsDirectory() const { return FileSystemPath(path).IsDirectory(); }
int32_t File::GetMode() const { return access; }

int64_t File::GetTime(int32_t index) const {
    FILETIME times[3];
    // GetFileTime fills in creation, access and write time in this order, while index 0 is access
    // and 1 is creation.
    if (index < 0 || index > 2 || !GetFileTime(path, &times[1], &times[0], &times[2])) return 0;
    // A tick is 100 ns: 116444736000000000 / 10000000 - 11644473600 is 0, the start of 1970.
    return ticksOf(times[index]) / 10'000'000 - 11'644'473'600;  // from 1601 to 1970
}

bool File::DeleteDirectory(const wchar_t* path) {
    const std::string folder = ExactHostPath(path);
    std::error_code error;
    // symlink_status does not follow links, so a link to a folder is refused.
    if (!fs::is_directory(fs::symlink_status(folder, error))) return false;
    fs::remove_all(folder, error);
    return !error && !fs::exists(folder, error);
}

bool FileExists(const wchar_t* path) {
    std::error_code ignored;
    return path && *path && fs::exists(HostPath(path), ignored);
}

bool CreateDirectoryW(const wchar_t* path) { return path && *path && mkdir(ExactHostPath(path).c_str(), 0777) == 0; }

bool DeleteFileW(const wchar_t* path) {
    const std::string host = ExactHostPath(path);
    struct stat pathStat;
    if (host.empty() || lstat(host.c_str(), &pathStat) != 0 || S_ISDIR(pathStat.st_mode)) return false;
    // Only an empty regular file can be a lock file; everything else, such as a link, is removed
    // without taking a lock.
    if (!S_ISREG(pathStat.st_mode) || pathStat.st_size != 0) return unlink(host.c_str()) == 0;

    const FileLock file(host, LOCK_EX, O_NOFOLLOW);
    // Removing a file takes write access to its folder, not to the file, so this may work although
    // opening failed.
    if (file < 0) return unlink(host.c_str()) == 0;
    for (int attempt = 0; attempt < 4; ++attempt) {
        if (!TakeLock(file, LOCK_EX | LOCK_NB)) { Sleep(1); continue; }
        struct stat fileStat;
        fstat(file, &fileStat);
        const bool isThere = lstat(host.c_str(), &pathStat) == 0 && sameFile(pathStat, fileStat);  // false: another process replaced it
        // The lock is still held during unlink: a CreateLockFile that waits for it then finds the
        // path gone and starts again.
        return isThere && unlink(host.c_str()) == 0;
    }
    return false;
}

// Without the ::, each of these three would call itself. The global scope finds the functions
// because the namespace is inline.
bool FileSystemUtil::FileExists(const wchar_t* path) { return ::FileExists(path); }
bool FileSystemUtil::DeleteFileW(const wchar_t* path) { return ::DeleteFileW(path); }
bool FileSystemUtil::CreateDirectoryW(const wchar_t* path) { return ::CreateDirectoryW(path); }

// Written next to the target first, so that a full disk leaves an existing target unchanged.
bool CopyFileW(const wchar_t* from, const wchar_t* to, bool failIfExists) {
    const std::string source = HostPath(from), target = ExactHostPath(to);
    std::error_code error;
    if (!fs::is_regular_file(source, error) || fs::is_directory(target, error) || (failIfExists && fs::exists(target, error))) return false;
    // Both paths may lead to one file, for example through a link; it would be replaced by its own
    // copy. A missing target may count as an error here, hence error.clear() below.
    if (fs::equivalent(source, target, error)) return false;
    // In the target's folder, since renaming and hard links work only within one file system.
    const std::string temporaryPath = HostPath(GenerateFileName(FileSystemPath(to).GetPath(false), L".copy", L""));
    error.clear();
    fs::copy_file(source, temporaryPath, error);
    if (!error) fs::last_write_time(temporaryPath, fs::last_write_time(source, error), error);
    if (!error && failIfExists) {
        fs::create_hard_link(temporaryPath, target, error);  // fails if the target was created in the meantime, and on disks without links
        if (error && MoveFileW(String816(temporaryPath), to)) error.clear();
    } else if (!error) fs::rename(temporaryPath, target, error);
    std::error_code ignored;
    // Removes the second name after a hard link, or the rest of a failed copy; after a rename
    // nothing is left there.
    fs::remove(temporaryPath, ignored);
    return !error;
}

bool MoveFileW(const wchar_t* from, const wchar_t* to) {
    const std::string source = ExactHostPath(from), target = ExactHostPath(to);
    if (source.empty() || target.empty()) return false;
    // Checks and renames in one step, so a target that another process has just created is not
    // overwritten.
    if (renameat2(AT_FDCWD, source.c_str(), AT_FDCWD, target.c_str(), RENAME_NOREPLACE) == 0) return true;
    // Between file systems, the source goes only after a successful copy. CopyFileW accepts only
    // regular files, so moving a folder fails here.
    if (errno == EXDEV) return CopyFileW(from, to, true) && unlink(source.c_str()) == 0;
    // EINVAL can mean that the file system does not support the flag; existence is then checked
    // separately.
    return errno == EINVAL && access(target.c_str(), F_OK) != 0 && rename(source.c_str(), target.c_str()) == 0;
}

uint32_t GetFileAttributesW(const wchar_t* path) {
    const std::string host = HostPath(path);
    struct stat status;
    if (host.empty() || stat(host.c_str(), &status) != 0 || access(host.c_str(), R_OK) != 0) return INVALID_FILE_ATTRIBUTES;
    const String name = FileSystemPath(path).GetFile();
    const bool isHidden = name[0] == L'.' && name != L"." && name != L"..";
    const uint32_t attributes = (isHidden ? attributeHidden : 0) | (S_ISDIR(status.st_mode) ? attributeFolder : 0);
    // A folder ".cache" gives 0x2 | 0x10 = 0x12, a visible file 0x80.
    return attributes ? attributes : attributeFile;
}

String GetCurrentDirectoryW() {
    std::error_code ignored;
    return String816(fs::current_path(ignored).native());
}

bool SetCurrentDirectoryW(const wchar_t* path) { return chdir(HostPath(path).c_str()) == 0; }

FILE* OpenFile(const wchar_t* path, const char* mode) {
    if (!path || !mode) { errno = EINVAL; return nullptr; }
    const bool isUpdate = std::strchr(mode, '+');
    const int access = isUpdate ? O_RDWR : *mode == 'r' ? O_RDONLY : O_WRONLY;
    // "r+" creates nothing, "w" gives O_CREAT | O_TRUNC, and "wx" adds O_EXCL, which fails if the
    // file exists.
    const int create = *mode == 'r' ? 0 : O_CREAT | (*mode == 'a' ? O_APPEND : O_TRUNC) | (std::strchr(mode, 'x') ? O_EXCL : 0);
    const char binaryMode[]{*mode, 'b', isUpdate ? '+' : '\0', '\0'};
    return openStream(create & (O_TRUNC | O_EXCL) ? ExactHostPath(path) : HostPath(path), access | create, binaryMode);
}

DirectoryCursor::~DirectoryCursor() = default;

// Sorts by name, case-insensitive. The first four characters, packed into an integer, decide most comparisons.
template <class Entry> static void sortByName(std::vector<Entry>& entries) {
    struct Key { uint64_t start; uint32_t index; };
    std::vector<Key> keys(entries.size());
    for (uint32_t i = 0; i < keys.size(); ++i) {
        uint64_t start = 0;
        const wchar_t* name = entries[i].name;
        // "Ab" becomes 0x0061006200000000, which is less than the key of "abc". Characters above
        // 0xFFFF share that value, so the full comparison has to decide between them.
        for (int k = 0; k < 4; ++k) start = start << 16 | (*name ? std::min<uint32_t>(uint32_t(LowerCase(*name++)), 0xFFFF) : 0);
        keys[i] = {start, i};
    }
    std::sort(keys.begin(), keys.end(), [&](const Key& a, const Key& b) {
        if (a.start != b.start) return a.start < b.start;
        const String &first = entries[a.index].name, &second = entries[b.index].name;
        const int32_t order = first.CompareNoCase(second);
        return order ? order < 0 : first.Compare(second) < 0;
    });
    std::vector<Entry> sorted;
    sorted.reserve(entries.size());
    for (const Key& key : keys) sorted.push_back(std::move(entries[key.index]));
    entries = std::move(sorted);
}

bool DirectoryCursor::Open(const wchar_t* path) {
    Close();
    FileSystemPath text(path);
    const std::string host = HostPath(path);
    DIR* list = opendir(host.c_str());
    if (!list) return false;
    text.AppendFile(L"");
    folder = text.Text();

    std::vector<struct stat> pathFolders;  // every folder of the path
    const fs::path absolutePath = fs::absolute(host);
    fs::path prefix;
    for (const fs::path& component : absolutePath) {
        prefix /= component;
        struct stat status;
        // stat follows links, so the real folders are remembered; for "/a/b" these are "/", "/a"
        // and "/a/b".
        if (stat(prefix.c_str(), &status) == 0) pathFolders.push_back(status);
    }
    while (const dirent* entry = readdir(list)) {
        bool directory = entry->d_type == DT_DIR, system = !directory && entry->d_type != DT_REG;
        if (entry->d_type == DT_LNK || entry->d_type == DT_UNKNOWN) {
            struct stat status;
            // Looks at what a link leads to, and serves file systems that report no type. A link
            // without a target is listed like a plain file.
            const bool found = fstatat(dirfd(list), entry->d_name, &status, 0) == 0;
            directory = found && S_ISDIR(status.st_mode);
            system = found && !directory && !S_ISREG(status.st_mode);
            const auto same = [&](const struct stat& other) { return sameFile(other, status); };
            // "." and ".." lead back as well, but they are no links and so stay in the list.
            if (directory && entry->d_type == DT_LNK && std::any_of(pathFolders.begin(), pathFolders.end(), same)) continue;
        }
        entries.push_back({String816(entry->d_name), directory, system});
    }
    closedir(list);
    sortByName(entries);
    return true;
}

bool DirectoryCursor::Next() {
    if (next < entries.size()) { ++next; return true; }
    // next counts from 1, with 0 before the first entry: for three entries it ends at 4, where
    // current returns null, and stays there.
    next = entries.size() + 1;
    return false;
}

bool DirectoryCursor::Close() {
    entries.clear();
    next = 0;
    return true;
}

const DirectoryCursor::Entry* DirectoryCursor::current() const {
    return next >= 1 && next <= entries.size() ? &entries[next - 1] : nullptr;
}
const wchar_t* DirectoryCursor::GetName() const {
    const Entry* entry = current();
    return entry ? static_cast<const wchar_t*>(entry->name) : L"";
}
// The path is kept in a member, so the returned pointer remains valid until the next call.
const wchar_t* DirectoryCursor::GetPathName() const { return pathName = current() ? folder + current()->name : String(L""); }
bool DirectoryCursor::IsDirectory() const { return current() && current()->directory; }
bool DirectoryCursor::IsDots() const { return current() && (current()->name == L"." || current()->name == L".."); }
bool DirectoryCursor::IsHidden() const { return current() && current()->name[0] == L'.' && !IsDots(); }
bool DirectoryCursor::IsSystem() const { return current() && current()->system; }

HANDLE CreateLockFile(const wchar_t* path) {
    const std::string host = HostPath(path);
    for (;;) {
        // O_EXCL lets just one process create the file, but until the lock is taken, another one
        // may still lock and delete it.
        FileLock file(open(host.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0666));
        struct stat fileStat, pathStat;
        if (file < 0 || !TakeLock(file, LOCK_EX) || fstat(file, &fileStat) != 0) return nullptr;
        if (stat(host.c_str(), &pathStat) == 0 && sameFile(fileStat, pathStat)) return new FileLock(std::move(file));
        // deleted before it was locked
    }
}

// The destructor of FileLock unlocks and closes the file; null is allowed, as delete ignores it.
void CloseHandle(HANDLE lock) { delete static_cast<FileLock*>(lock); }

}
