#include "Modules/functions/datasets/ComputingLock.h"
#include <map>

inline namespace tessarin {

struct ComputingLock::Waiting {  // the lock for which each blocked thread waits
    std::mutex mutex;
    std::map<std::thread::id, const ComputingLock*> locks;
    static Waiting& threads() {
        static auto* const waiting = new Waiting;  // never destroyed: datasets may outlive the end of main
        return *waiting;
    }
};

// In a deadlock, every owner waits, and has registered itself before: the last one finds the others.
bool ComputingLock::wouldDeadlock() const {
    const auto& locks = Waiting::threads().locks;
    for (const ComputingLock* lock = this; lock;) {
        const std::thread::id holder = lock->owner;
        if (holder == std::this_thread::get_id()) return true;
        const auto next = locks.find(holder);
        lock = next == locks.end() ? nullptr : next->second;
    }
    return false;
}

bool ComputingLock::take() {
    if (!mutex.try_lock()) {
        Waiting& waiting = Waiting::threads();
        {
            const std::lock_guard guard(waiting.mutex);
            if (wouldDeadlock()) return false;
            waiting.locks[std::this_thread::get_id()] = this;
        }
        mutex.lock();
        const std::lock_guard guard(waiting.mutex);
        waiting.locks.erase(std::this_thread::get_id());
    }
    if (depth++ == 0) owner = std::this_thread::get_id();
    return true;
}

void ComputingLock::release() {
    if (--depth == 0) owner = std::thread::id();
    mutex.unlock();
}

}
