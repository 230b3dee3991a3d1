#pragma once
#include <string>

inline namespace tessarin {

namespace tables {

// Read and write locks of tables against other processes, as flocks on one file a table. Within the process they are counted and never
// exclude each other. `ours`: the file exists for the lock alone; it is made when needed and goes with removeLockFiles.
bool lockTable(const std::string& file, bool exclusive, bool ours);  // false while another process holds what excludes it
void unlockTable(const std::string& file, bool exclusive);
void removeLockFiles(const std::string& folder);  // those that no process holds, and the folder with the last of them

// For the span of a change that no cursor covers.
class TableLock {
public:
    TableLock(const std::string& file, bool exclusive, bool ours)
        : file(file), exclusive(exclusive), held(file.empty() || lockTable(file, exclusive, ours)) {}
    ~TableLock() { if (held && !file.empty()) unlockTable(file, exclusive); }
    TableLock(const TableLock&) = delete;
    explicit operator bool() const { return held; }
private:
    const std::string file;
    const bool exclusive, held;
};

}

}
