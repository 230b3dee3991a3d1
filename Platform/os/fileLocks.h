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

// An open file used for locking. Destroying the object releases the lock, except in a forked process, which shares the open file: there the
// lock remains the parent's.
class FileLock {
public:
    explicit FileLock(int file = -1) : file(file) {}  // takes ownership
    // operation: LOCK_SH, or LOCK_EX, which network file systems grant only on files that are open for writing
    FileLock(const std::string& path, int operation, int flags = 0, int folder = AT_FDCWD);
    FileLock(FileLock&& other) noexcept : file(std::exchange(other.file, -1)), process(other.process) {}
    FileLock& operator=(FileLock&& other) noexcept {
        std::swap(file, other.file);
        std::swap(process, other.process);
        return *this;
    }
    ~FileLock();
    void Unlock();  // releases the lock, but keeps the file open
    operator int() const { return file; }  // -1: none
private:
    int file;
    pid_t process = getpid();
};

// True while any process, including this one, writes a raster file: writers hold an exclusive flock on the file.
bool IsBeingWritten(const std::string& hostPath);

}
