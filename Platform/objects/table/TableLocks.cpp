#include "objects/table/TableLocks.h"
#include <chrono>
#include <filesystem>
#include <map>
#include <mutex>
#include <optional>
#include <thread>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>
#include "com/answer.h"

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
// before it changes what it holds: no other process comes in between, and no lock file vanishes while it is opened.
class Gate {
public:
    explicit Gate(const std::string& folder) : descriptor(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)) {
        int result = 0;
        do result = descriptor < 0 ? 0 : flock(descriptor, LOCK_EX | LOCK_NB);
        while (result != 0 && errno == EINTR);
        isOpen = result == 0 || errno != EWOULDBLOCK;  // a file system without locks keeps no process away
    }
    ~Gate() { if (descriptor >= 0) close(descriptor); }
    Gate(const Gate&) = delete;
    explicit operator bool() const { return isOpen; }
private:
    const int descriptor;
    bool isOpen;
};

// Repeats what answers nothing while a gate is shut, for a second at most: the right to read a folder is enough to keep its lock for ever.
// Other tables of the process go on meanwhile.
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
        lock.descriptor = open(file.c_str(), ours ? O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC : O_RDONLY | O_CLOEXEC, 0666);
    }
}

}

bool lockTable(const std::string& file, bool exclusive, bool ours, int most) {
    return atGate([&]() -> std::optional<bool> {
        Lock& lock = locks().byFile[file];
        if ((exclusive ? lock.readers : lock.writers) > most) return false;
        const bool holdsAny = lock.readers + lock.writers > 0;
        if (lock.writers == 0 && (exclusive || !holdsAny)) {
            const std::string folder = std::filesystem::path(file).parent_path();
            if (ours && lock.descriptor < 0) mkdir(folder.c_str(), 0777);
            const Gate gate(folder);
            if (!gate) {
                if (!holdsAny && !ours) forget(file);
                return std::nullopt;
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
    });
}

void unlockTable(const std::string& file, bool exclusive) {
    {
        const std::lock_guard guard(locks().mutex);
        const auto found = locks().byFile.find(file);
        if (found == locks().byFile.end()) return;
        Lock& lock = found->second;
        --(exclusive ? lock.writers : lock.readers);
        if (lock.readers + lock.writers == 0) {
            if (lock.ours) flock(lock.descriptor, LOCK_UN);
            else forget(file);
            return;
        }
        if (!exclusive || lock.writers > 0) return;
    }
    const auto share = [&]() -> std::optional<bool> {
        const auto found = locks().byFile.find(file);
        if (found == locks().byFile.end() || found->second.writers > 0 || found->second.readers == 0) return true;
        const Gate gate(std::filesystem::path(file).parent_path());
        if (!gate) return std::nullopt;
        return flock(found->second.descriptor, LOCK_SH | LOCK_NB) == 0;
    };
    guarded([&] { atGate(share); });  // else it stays exclusive until the last reader is done
}

void removeLockFiles(const std::string& folder) {
    std::error_code ignored;
    atGate([&]() -> std::optional<bool> {
        const Gate gate(folder);
        if (!gate) return std::nullopt;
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
        return true;
    });
}

}

}
