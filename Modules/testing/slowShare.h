// Makes file status calls slow, as on a network share. It replaces the program's stat() and statvfs(): include it in one source of a test
// program.
#pragma once
#include <atomic>
#include <chrono>
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <thread>

inline namespace tessarin {

namespace testing_support {

inline std::atomic<int32_t> answerTime = 0;  // milliseconds
inline std::atomic<int32_t> requests = 0;

inline void awaitAnswer() {
    ++requests;
    if (answerTime > 0) std::this_thread::sleep_for(std::chrono::milliseconds(answerTime));
}

}

}

extern "C" int stat(const char* file, struct stat* status) noexcept {
    tessarin::testing_support::awaitAnswer();
    return fstatat(AT_FDCWD, file, status, 0);
}
extern "C" int stat64(const char* file, struct stat64* status) noexcept {
    tessarin::testing_support::awaitAnswer();
    return fstatat64(AT_FDCWD, file, status, 0);
}
extern "C" int statvfs(const char* file, struct statvfs* disk) noexcept {
    tessarin::testing_support::awaitAnswer();
    return statvfs64(file, reinterpret_cast<struct statvfs64*>(disk));
}
