#pragma once
#include <atomic>
#include <cstdint>
#include <mutex>
#include <thread>

inline namespace tessarin {

// The lock of a dataset that computes. A thread that holds it goes on to the locks of the inputs: where datasets contain each other, two
// threads would wait for one another without end. The one that would close such a ring gets no lock instead.
class ComputingLock {
public:
    class Guard {
    public:
        explicit Guard(ComputingLock& lock) : lock(lock.take() ? &lock : nullptr) {}
        ~Guard() { if (lock) lock->release(); }
        Guard(const Guard&) = delete;
        Guard& operator=(const Guard&) = delete;
        explicit operator bool() const { return lock != nullptr; }
    private:
        ComputingLock* const lock;
    };

private:
    struct Waiting;
    bool take();
    void release();
    bool wouldDeadlock() const;  // with the waiting threads locked

    std::recursive_mutex mutex;
    std::atomic<std::thread::id> owner{};
    int32_t depth = 0;  // of the owner's locks
};

}
