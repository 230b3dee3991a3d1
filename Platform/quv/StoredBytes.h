// Stored records of the engine: little-endian fields without padding. Bytes to be read are untrusted.
#pragma once
#include <cstdint>
#include <cstring>
#include <vector>

inline namespace tessarin {

namespace quv {

inline constexpr int32_t damaged = -1;  // thrown for bytes that this library cannot have written

class ByteWriter {
public:
    explicit ByteWriter(std::vector<uint8_t>& bytes) : bytes(bytes) { bytes.clear(); }
    template <class T> void put(T value) { putBytes(&value, sizeof value); }
    void putBytes(const void* data, size_t count) {
        const size_t oldSize = bytes.size();
        bytes.resize(oldSize + count);
        if (count) std::memcpy(bytes.data() + oldSize, data, count);
    }
private:
    std::vector<uint8_t>& bytes;
};

class ByteReader {
public:
    ByteReader(const uint8_t* bytes, int64_t length) : next(bytes), end(bytes + (length > 0 ? length : 0)) {}
    size_t left() const { return size_t(end - next); }
    template <class T> T get() {
        T value;
        getBytes(&value, sizeof value);
        return value;
    }
    void getBytes(void* to, size_t count) {
        if (count > left()) throw damaged;
        if (count) std::memcpy(to, next, count);
        next += count;
    }
private:
    const uint8_t* next;
    const uint8_t* end;
};

}

}
