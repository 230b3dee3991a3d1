/*
 * Opens a file through GDAL's virtual file layer and builds numbers from its bytes, highest first,
 * whatever the byte order of the machine. Test the object before the first Seek or Read, since a
 * failed open leaves the handle null.
 */
#pragma once
#include <cstdint>
#include <memory>
#include <cpl_vsi.h>

inline namespace tessarin {

// Reads big-endian numbers from a file. Read returns false if the file ends first.
class BigEndianFile {
public:
    explicit BigEndianFile(const char* name) : file(VSIFOpenL(name, "rb"), close) {}
    explicit operator bool() const { return bool(file); }

    bool Seek(uint64_t offset) { return VSIFSeekL(file.get(), offset, SEEK_SET) == 0; }
    uint64_t Position() const { return VSIFTellL(file.get()); }
    bool Read(void* bytes, size_t size) { return VSIFReadL(bytes, 1, size, file.get()) == size; }
    // On failure the number keeps its old value, though the file position may have moved. The
    // bytes 1 and 2 give 1 << 8 | 2 = 258.
    template <class Number> bool Read(Number& number) {
        uint8_t bytes[sizeof number];
        if (!Read(bytes, sizeof bytes)) return false;
        number = 0;
        for (const uint8_t byte : bytes) number = Number(number << 8 | byte);
        return true;
    }

private:
    static void close(VSILFILE* open) { if (open) VSIFCloseL(open); }
    const std::unique_ptr<VSILFILE, void (*)(VSILFILE*)> file;
};

}
