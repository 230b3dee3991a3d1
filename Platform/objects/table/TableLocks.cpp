#include "objects/table/TableLocks.h"
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <map>
#include <mutex>
#include <optional>
#include <thread>
#include <fcntl.h>
#include <pthread.h>
#include <sys/stat.h>
#include <unistd.h>
#include "com/answer.h"
#include "os/filePermissions.h"

inline namespace tessarin {

namespace tables {
namespace {

struct Lock {
    FileLock file;
    int readers = 0, writers = 0;
    bool isOurs = false;
};
struct Locks {
    std::mutex mutex;
    std::map<std::string, Lock> byFile;
};
Locks& locks() {
    static auto* instance = [] {
        // A forked process holds no locks.
        pthread_atfork([] { locks().mutex.lock(); }, [] { locks().mutex.unlock(); }, [] {
            locks().byFile.clear();
            locks().mutex.unlock();
        });
        return new Locks;  // still exists when the last tables are destroyed at the end of the process
    }();
    return *instance;
}

// Converting a shared flock into an exclusive one releases it in between. So every process takes the folder's own flock, for microseconds,
// before it changes its locks: no other process can interfere, and no lock file is deleted while it is opened.
class Gate {
public:
    explicit Gate(const std::string& folder)
        : lock(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)), isOpen(lock < 0 || TakeLock(lock, LOCK_EX | LOCK_NB)) {}
    explicit operator bool() const { return isOpen; }
private:
    const FileLock lock;
    const bool isOpen;
};

// Repeats an attempt as long as it returns nothing because a gate is shut, for at most a second: anybody who may read a folder can hold its
// lock for ever. Other tables of the process can be used meanwhile.
template <class Attempt> bool atGate(Attempt&& attempt) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(1);
    for (;; std::this_thread::sleep_for(std::chrono::microseconds(200))) {
        {
            const std::lock_guard guard(locks().mutex);
            if (const std::optional<bool> result = attempt()) return *result;
        }
        if (std::chrono::steady_clock::now() >= end) return false;
    }
}

bool isOnDisk(int descriptor, const std::string& file) {
    struct stat open, found;
    return fstat(descriptor, &open) == 0 && stat(file.c_str(), &found) == 0 && open.st_dev == found.st_dev && open.st_ino == found.st_ino;
}

// The process no longer uses the lock. Files of ours stay listed for removeLockFiles, and a few of them open.
void releaseLock(const std::string& file, Lock& lock) {
    constexpr size_t maxOpen = 100;
    if (!lock.isOurs) return void(locks().byFile.erase(file));
    lock.file.Unlock();
    if (locks().byFile.size() > maxOpen) lock.file = FileLock();
}

// The geodatabase to which a folder of locks belongs.
std::string geodatabaseOf(const std::filesystem::path& folder) { return folder.parent_path() / folder.stem().string().substr(1); }

void makeLockFolder(const std::string& folder) {
    const std::string geodatabase = geodatabaseOf(folder);
    std::string newFolder = folder + ".XXXXXX";  // nobody finds it before it has its permissions
    if (access(folder.c_str(), F_OK) == 0 || access(geodatabase.c_str(), F_OK) != 0 || !mkdtemp(newFolder.data())) return;
    CopyPermissions(newFolder, geodatabase);
    const auto rename = [&](unsigned flags) { return renameat2(AT_FDCWD, newFolder.c_str(), AT_FDCWD, folder.c_str(), flags); };
    // Must not replace an empty folder, which others may be about to use. Some network disks do not support RENAME_NOREPLACE.
    if (rename(RENAME_NOREPLACE) != 0 && (errno != EINVAL || rename(0) != 0)) rmdir(newFolder.c_str());
}

// If the folder were replaced by a link, other users could have files anywhere opened, created or deleted.
FileLock openFolderOf(const std::filesystem::path& file) {
    return FileLock(open(file.parent_path().c_str(), O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
}

FileLock findLockFile(const std::filesystem::path& file) {
    return FileLock(file.filename(), LOCK_EX, O_NOFOLLOW | O_NONBLOCK, openFolderOf(file));
}

}

std::string lockFolderOf(const std::string& geodatabase) {
    const size_t name = geodatabase.rfind('/') + 1;
    return geodatabase.substr(0, name) + "." + geodatabase.substr(name) + ".locks";
}

FileLock openLockFile(const std::string& file) {
    const std::filesystem::path path(file), folder = path.parent_path();
    for (int attempt = 0; attempt < 3; ++attempt) {  // a process that closes the geodatabase may delete the folder
        if (FileLock found = findLockFile(path); found >= 0) return found;
        makeLockFolder(folder);
        FileLock newFile(openat(openFolderOf(path), path.filename().c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0666));
        if (newFile < 0) continue;
        CopyPermissions(newFile, geodatabaseOf(folder));
        return newFile;
    }
    return FileLock();
}

bool removeLockFile(const std::string& file) {
    const std::filesystem::path path(file);
    return unlinkat(openFolderOf(path), path.filename().c_str(), 0) == 0;
}

bool lockTable(const std::string& file, bool exclusive, bool isOurs, int maxOther) {
    return atGate([&]() -> std::optional<bool> {
        Lock& lock = locks().byFile[file];
        if ((exclusive ? lock.readers : lock.writers) > maxOther) return false;
        const bool holdsAny = lock.readers + lock.writers > 0;
        if (lock.writers == 0 && (exclusive || !holdsAny)) {
            const std::string folder = std::filesystem::path(file).parent_path();
            lock.isOurs = isOurs;
            if (isOurs && lock.file < 0) makeLockFolder(folder);
            const Gate gate(folder);
            if (!gate) {
                if (!holdsAny) releaseLock(file, lock);
                return std::nullopt;
            }
            const int operation = exclusive ? LOCK_EX : LOCK_SH;
            if (!isOurs) lock.file = FileLock(file, operation);
            else if (lock.file < 0 && !holdsAny) lock.file = openLockFile(file);
            // Without a lock file (disk full, no permission) nothing can exclude us.
            const bool isFree = lock.file < 0 || TakeLock(lock.file, operation | LOCK_NB);
            if (isOurs && !holdsAny && lock.file >= 0 && !isOnDisk(lock.file, file)) {  // deleted by another process
                lock.file = FileLock();
                return std::nullopt;
            }
            if (!isFree) {
                if (holdsAny) TakeLock(lock.file, LOCK_SH | LOCK_NB);
                else releaseLock(file, lock);
                return false;
            }
        }
        ++(exclusive ? lock.writers : lock.readers);
        return true;
    });
}

void unlockTable(const std::string& file, bool exclusive) {
    {
        const std::lock_guard guard(locks().mutex);
        const auto found = locks().byFile.find(file);
        if (found == locks().byFile.end()) return;
        Lock& lock = found->second;
        --(exclusive ? lock.writers : lock.readers);
        if (lock.readers + lock.writers == 0) return releaseLock(file, lock);
        if (!exclusive || lock.writers > 0) return;
    }
    const auto share = [&]() -> std::optional<bool> {
        const auto found = locks().byFile.find(file);
        if (found == locks().byFile.end() || found->second.writers > 0 || found->second.readers == 0) return true;
        const Gate gate(std::filesystem::path(file).parent_path());
        if (!gate) return std::nullopt;
        return TakeLock(found->second.file, LOCK_SH | LOCK_NB);
    };
    guarded([&] { atGate(share); });  // if this fails, the lock stays exclusive until the last reader is done
}

bool holdsLock(const std::string& file) {
    const std::lock_guard guard(locks().mutex);
    const auto found = locks().byFile.find(file);
    return found != locks().byFile.end() && found->second.readers + found->second.writers > 0;
}

void removeLockFiles(const std::string& folder) {
    const auto isIdle = [&](const auto& entry) {
        return std::filesystem::path(entry.first).parent_path() == folder && entry.second.readers + entry.second.writers == 0;
    };
    const auto removeOne = [&]() -> std::optional<bool> {  // one at a time: others must not wait for thousands
        const Gate gate(folder);
        if (!gate) return std::nullopt;
        const auto idle = std::find_if(locks().byFile.lower_bound(folder), locks().byFile.end(), isIdle);
        if (idle == locks().byFile.end()) {
            std::error_code ignored;
            std::filesystem::remove(folder, ignored);  // fails while it contains files
            return false;
        }
        auto& [file, lock] = *idle;
        if (lock.file < 0) lock.file = findLockFile(file);
        if (TakeLock(lock.file, LOCK_EX | LOCK_NB) && isOnDisk(lock.file, file)) removeLockFile(file);
        locks().byFile.erase(idle);
        return true;
    };
    while (atGate(removeOne)) {}
}

}

}
