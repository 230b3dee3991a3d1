#pragma once
#include <atomic>
#include <climits>
#include <string>
#include <unistd.h>
#include "os/fileLocks.h"

inline namespace tessarin {

namespace tables {

// Shared and exclusive locks on tables against other processes, as flocks on one file per table. Within this process, a lock is refused
// only if the process holds more than `maxOther` locks of the other kind. `isOurs`: the file exists for the lock alone; it is created when
// needed and deleted by removeLockFiles.
bool lockTable(const std::string& file, bool exclusive, bool isOurs, int maxOther = INT_MAX);  // false while a conflicting lock is held
void unlockTable(const std::string& file, bool exclusive);
bool holdsLock(const std::string& file);  // whether this process does
void removeLockFiles(const std::string& folder);  // deletes those that no process holds, and the folder if it is then empty

// The folder of a geodatabase's own lock files, which have the permissions of the geodatabase.
std::string lockFolderOf(const std::string& geodatabase);
FileLock openLockFile(const std::string& file);  // created when needed
bool removeLockFile(const std::string& file);

// Holds a lock as long as it exists, for uses of a table without a cursor.
class TableLock {
public:
    TableLock(const std::string& file, bool exclusive, bool isOurs, int maxOther = INT_MAX)
        : file(file), exclusive(exclusive), held(file.empty() || lockTable(file, exclusive, isOurs, maxOther)) {}
    ~TableLock() { unlock(); }
    TableLock(const TableLock&) = delete;
    void unlock() { if (held.exchange(false) && !file.empty() && process == getpid()) unlockTable(file, exclusive); }
    explicit operator bool() const { return held; }
private:
    const std::string file;
    const bool exclusive;
    const pid_t process = getpid();  // a forked process holds no lock
    std::atomic<bool> held;
};

}

}
