#pragma once
#include <string>
#include <utility>
#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

inline namespace tessarin {

// Calls flock with an operation such as LOCK_EX | LOCK_NB. False if there is a conflicting lock; on file systems without locks, it always
// succeeds.
bool TakeLock(int file, int operation);

// An open file that is there to be locked. With the object its lock goes too; but in a forked process, which has the file as well, it stays
// the parent's.
class FileLock {
public:
    explicit FileLock(int file = -1) : file(file) {}  // takes it over
    // kind: LOCK_SH, or LOCK_EX, which network disks only give on files that are open to be written
    FileLock(const std::string& path, int kind, int flags = 0, int folder = AT_FDCWD);
    FileLock(FileLock&& other) noexcept : file(std::exchange(other.file, -1)), process(other.process) {}
    FileLock& operator=(FileLock&& other) noexcept {
        std::swap(file, other.file);
        std::swap(process, other.process);
        return *this;
    }
    ~FileLock();
    void LetGo();  // and keeps the file open
    operator int() const { return file; }  // -1: none
private:
    int file;
    pid_t process = getpid();
};

// Who writes a raster holds an exclusive flock on its file. True while any process does, this one included.
bool IsBeingWritten(const std::string& hostPath);

}
