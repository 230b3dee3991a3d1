#pragma once
#include <atomic>
#include <climits>
#include <string>
#include <unistd.h>
#include "os/fileLocks.h"

inline namespace tessarin {

namespace tables {

// Read and write locks of tables against other processes, as flocks on one file a table. Within the process they are counted, and
// exclude each other only when the caller asks for it: `most` is how many locks of the other kind this process may hold.
// `ours`: the file exists for the lock alone; it is made when needed and goes with removeLockFiles.
bool lockTable(const std::string& file, bool exclusive, bool ours, int most = INT_MAX);  // false while somebody holds what excludes it
void unlockTable(const std::string& file, bool exclusive);
void removeLockFiles(const std::string& folder);  // those that no process holds, and the folder with the last of them

// The folder of a geodatabase's own lock files. Whoever may read or write the geodatabase may do so with them.
std::string lockFolderOf(const std::string& geodatabase);
FileLock openLockFile(const std::string& file);  // made when needed
bool removeLockFile(const std::string& file);

// For the span of a change that no cursor covers.
class TableLock {
public:
    TableLock(const std::string& file, bool exclusive, bool ours, int most = INT_MAX)
        : file(file), exclusive(exclusive), held(file.empty() || lockTable(file, exclusive, ours, most)) {}
    ~TableLock() { unlock(); }
    TableLock(const TableLock&) = delete;
    void unlock() { if (held.exchange(false) && !file.empty() && process == getpid()) unlockTable(file, exclusive); }
    explicit operator bool() const { return held; }
private:
    const std::string file;
    const bool exclusive;
    const pid_t process = getpid();  // one that it forks holds nothing
    std::atomic<bool> held;
};

}

}
