#pragma once
#include <mutex>
#include <utility>

inline namespace tessarin {

// Protects members of an object that may be replaced while other threads read them. A copy of the object has its own lock.
// Lock order: first the band's lock, then the dataset's, then the file's. Do not call a dataset's bands while holding its lock.
class ObjectLock : public std::recursive_mutex {
public:
    ObjectLock() = default;
    ObjectLock(const ObjectLock&) {}
    ObjectLock& operator=(const ObjectLock&) { return *this; }

    template <class T> T copy(const T& member) {
        const std::lock_guard guard(*this);
        return member;
    }
    template <class T> void replace(T& member, std::type_identity_t<T> value) {  // the old value is destroyed after unlocking
        const std::lock_guard guard(*this);
        std::swap(member, value);
    }
};

}
