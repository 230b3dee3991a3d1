#pragma once
#include <atomic>
#include <cstdint>
#include <mutex>
#include <thread>

inline namespace tessarin {

// The lock of a dataset that computes its pixels. A thread that holds it also takes the locks of the inputs: if datasets contain each
// other, two threads could deadlock. The thread that would cause the deadlock does not get the lock.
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
    bool wouldDeadlock() const;  // call only with Waiting::mutex locked

    std::recursive_mutex mutex;
    std::atomic<std::thread::id> owner{};
    int32_t depth = 0;  // how many times the owner has locked it
};

}
