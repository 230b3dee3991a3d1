#pragma once
#include <mutex>

// Guards the members of an object that may be replaced while other threads read it. A copied object gets a lock of its own.
// Order: a band's lock, then its dataset's, then that of a file. Whoever holds a dataset's lock must not call its bands.
class ObjectLock : public std::recursive_mutex {
public:
    ObjectLock() = default;
    ObjectLock(const ObjectLock&) {}
    ObjectLock& operator=(const ObjectLock&) { return *this; }
};
