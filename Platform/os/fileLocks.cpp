#include "os/fileLocks.h"
#include <cerrno>

inline namespace tessarin {

bool TakeLock(int file, int operation) {
    int result;
    do result = flock(file, operation);
    while (result != 0 && errno == EINTR);
    if (result == 0 || errno == ENOSYS || errno == EOPNOTSUPP || errno == ENOLCK) return true;
    // Without write access, network file systems grant no exclusive lock; a shared one prevents others from getting theirs.
    return errno == EBADF && operation & LOCK_EX && TakeLock(file, (operation & ~LOCK_EX) | LOCK_SH);
}

FileLock::FileLock(const std::string& path, int operation, int flags, int folder)
    : file(operation == LOCK_EX ? openat(folder, path.c_str(), O_RDWR | O_CLOEXEC | flags) : -1) {
    if (file < 0) file = openat(folder, path.c_str(), O_RDONLY | O_CLOEXEC | flags);
}

FileLock::~FileLock() {
    Unlock();
    if (file >= 0) close(file);
}

// Closing is not enough: programs that are just being started share the open file.
void FileLock::Unlock() {
    if (file >= 0 && process == getpid()) flock(file, LOCK_UN);
}

bool IsBeingWritten(const std::string& hostPath) {
    const FileLock file(hostPath, LOCK_SH);
    return file >= 0 && !TakeLock(file, LOCK_SH | LOCK_NB);
}

}
