#include "objects/table/TableLocks.h"
#include <chrono>
#include <filesystem>
#include <map>
#include <mutex>
#include <thread>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

inline namespace tessarin {

namespace tables {
namespace {

struct Lock {
    int descriptor = -1;
    int readers = 0, writers = 0;
    bool ours = false;
};
struct Locks {
    std::mutex mutex;
    std::map<std::string, Lock> byFile;
};
Locks& locks() {
    static auto* all = new Locks;  // still there when the last tables end with the process
    return *all;
}

// Turning a shared flock into an exclusive one lets go of it in between. So every process takes the folder's own flock, for microseconds,
// before it changes what it holds: nobody comes in between, and no lock file vanishes while somebody opens it.
class Gate {
public:
    explicit Gate(const std::string& folder) : descriptor(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)) {
        using Clock = std::chrono::steady_clock;
        const auto end = Clock::now() + std::chrono::seconds(1);  // the right to read the folder is enough to keep its lock for ever
        while (descriptor >= 0 && flock(descriptor, LOCK_EX | LOCK_NB) != 0 && (errno == EINTR || errno == EWOULDBLOCK)) {
            if (!(isOpen = Clock::now() < end)) return;
            std::this_thread::sleep_for(std::chrono::microseconds(200));
        }
    }
    ~Gate() { if (descriptor >= 0) close(descriptor); }
    Gate(const Gate&) = delete;
    explicit operator bool() const { return isOpen; }
private:
    bool isOpen = true;
    const int descriptor;
};

bool isOnDisk(int descriptor, const std::string& file) {
    struct stat open, found;
    return fstat(descriptor, &open) == 0 && stat(file.c_str(), &found) == 0 && open.st_dev == found.st_dev && open.st_ino == found.st_ino;
}

void forget(const std::string& file) {
    const auto found = locks().byFile.find(file);
    if (found->second.descriptor >= 0) close(found->second.descriptor);
    locks().byFile.erase(found);
}

// The lock file under its name on disk, which another process may have taken away since we opened it.
void openLockFile(Lock& lock, const std::string& file, const std::string& folder, bool ours) {
    if (lock.descriptor >= 0 && !isOnDisk(lock.descriptor, file)) {
        close(lock.descriptor);
        lock.descriptor = -1;
    }
    for (int attempt = 0; attempt < 3 && lock.descriptor < 0; ++attempt) {
        if (ours) mkdir(folder.c_str(), 0777);
        lock.descriptor = open(file.c_str(), ours ? O_RDWR | O_CREAT | O_CLOEXEC : O_RDONLY | O_CLOEXEC, 0666);
    }
}

}

bool lockTable(const std::string& file, bool exclusive, bool ours, int most) {
    const std::lock_guard guard(locks().mutex);
    Lock& lock = locks().byFile[file];
    if ((exclusive ? lock.readers : lock.writers) > most) return false;
    const bool holdsAny = lock.readers + lock.writers > 0;
    if (lock.writers == 0 && (exclusive || !holdsAny)) {
        const std::string folder = std::filesystem::path(file).parent_path();
        if (ours && lock.descriptor < 0) mkdir(folder.c_str(), 0777);
        const Gate gate(folder);
        if (!gate) {
            if (!holdsAny && !ours) forget(file);
            return false;
        }
        if (!holdsAny) openLockFile(lock, file, folder, ours);
        lock.ours = ours;
        // Without a lock file (no room, no right) there is nothing that could exclude us.
        if (lock.descriptor >= 0 && flock(lock.descriptor, (exclusive ? LOCK_EX : LOCK_SH) | LOCK_NB) != 0) {
            if (holdsAny) flock(lock.descriptor, LOCK_SH | LOCK_NB);
            else if (!ours) forget(file);
            return false;
        }
    }
    ++(exclusive ? lock.writers : lock.readers);
    return true;
}

void unlockTable(const std::string& file, bool exclusive) {
    const std::lock_guard guard(locks().mutex);
    const auto found = locks().byFile.find(file);
    if (found == locks().byFile.end()) return;
    Lock& lock = found->second;
    --(exclusive ? lock.writers : lock.readers);
    if (lock.readers + lock.writers == 0) {
        if (lock.ours) flock(lock.descriptor, LOCK_UN);
        else forget(file);
    } else if (exclusive && lock.writers == 0) {
        const Gate gate(std::filesystem::path(file).parent_path());
        if (gate) flock(lock.descriptor, LOCK_SH | LOCK_NB);  // else it stays exclusive until the last reader is done
    }
}

void removeLockFiles(const std::string& folder) {
    const std::lock_guard guard(locks().mutex);
    std::error_code ignored;
    const Gate gate(folder);
    if (!gate) return;
    for (auto entry = locks().byFile.begin(); entry != locks().byFile.end();) {
        const auto& [file, lock] = *entry;
        if (std::filesystem::path(file).parent_path() != folder || lock.readers + lock.writers > 0) { ++entry; continue; }
        if (lock.descriptor >= 0) {
            if (flock(lock.descriptor, LOCK_EX | LOCK_NB) == 0 && isOnDisk(lock.descriptor, file)) unlink(file.c_str());
            close(lock.descriptor);
        }
        entry = locks().byFile.erase(entry);
    }
    std::filesystem::remove(folder, ignored);  // refuses while there are files
}

}

}
