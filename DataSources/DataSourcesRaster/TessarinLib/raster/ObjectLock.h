#pragma once
#include <mutex>
#include <utility>

inline namespace tessarin {

// Guards the members of an object that may be replaced while other threads read it. A copied object gets a lock of its own.
// Order: a band's lock, then its dataset's, then that of a file. With a dataset's lock held, its bands must not be called.
class ObjectLock : public std::recursive_mutex {
public:
    ObjectLock() = default;
    ObjectLock(const ObjectLock&) {}
    ObjectLock& operator=(const ObjectLock&) { return *this; }

    template <class T> T copy(const T& member) {
        const std::lock_guard guard(*this);
        return member;
    }
    template <class T> void replace(T& member, std::type_identity_t<T> value) {  // the old value goes after the lock
        const std::lock_guard guard(*this);
        std::swap(member, value);
    }
};

}
