/*
 * Walks through the header of a classic netCDF file and tells whether all that it announces lies
 * within the file, without storing its contents. IsWhole reads the version, the number of records
 * and then three lists, whose entries are read by dimension, attribute and variable. All of them
 * move the same file position, so each has to consume exactly its own part. The first read or skip
 * that fails ends the walk.
 */
#include "Modules/raster/gdal/NetcdfHeader.h"
#include <iterator>
#include "Modules/raster/gdal/BigEndianFile.h"

inline namespace tessarin {

namespace {

class Header {
public:
    explicit Header(const char* name) : file(name) {
        VSIStatBufL status;
        if (file && VSIStatL(name, &status) == 0) size = uint64_t(status.st_size);
    }

    bool IsWhole() {
        constexpr uint32_t magic = 'C' << 16 | 'D' << 8 | 'F';
        uint32_t start = 0;
        if (!file || !file.Read(start) || start >> 8 != magic) return true;
        version = start & 0xFF;
        if (version != 1 && version != 2 && version != 5) return true;
        uint64_t records = 0;
        return count(records) && list(&Header::dimension) && list(&Header::attribute) && list(&Header::variable);
    }

private:
    // Counts have 8 bytes in version 5 and 4 in the others.
    bool count(uint64_t& number) {
        uint32_t small = 0;
        if (version == 5) return file.Read(number);
        const bool isThere = file.Read(small);
        number = small;
        return isThere;
    }
    // Dividing what is left of the file avoids an overflow by a huge count. Five values of 2 bytes
    // move the position by 12. bytes must not be 0.
    bool skip(uint64_t values, uint64_t bytes) {  // up to the next multiple of 4
        const uint64_t position = file.Position();
        return position <= size && values <= (size - position) / bytes && file.Seek(position + (values * bytes + 3) / 4 * 4);
    }
    // An enormous number of entries does no harm to memory: the loop stops at the first one that
    // the file does not contain.
    bool list(bool (Header::*entry)()) {
        uint32_t tag = 0;
        uint64_t entries = 0;
        if (!file.Read(tag) || !count(entries)) return false;
        for (; entries > 0; --entries)
            if (!(this->*entry)()) return false;
        return true;
    }

    bool name() {
        uint64_t length = 0;
        return count(length) && skip(length, 1);
    }
    bool dimension() {
        uint64_t length = 0;
        return name() && count(length);
    }
    bool attribute() {
        constexpr uint8_t sizes[] = {0, 1, 1, 2, 4, 4, 8, 1, 2, 4, 8, 8};  // of a value of each type
        uint32_t type = 0;
        uint64_t values = 0;
        // Type 0 is excluded because its size would make skip divide by 0.
        return name() && file.Read(type) && count(values) && type > 0 && type < std::size(sizes) && skip(values, sizes[type]);
    }
    bool variable() {
        uint32_t type = 0;
        uint64_t dimensions = 0, bytes = 0;
        return name() && count(dimensions) && skip(dimensions, version == 5 ? 8 : 4) && list(&Header::attribute) && file.Read(type)
            && count(bytes) && skip(1, version == 1 ? 4 : 8);  // where its values begin
    }

    BigEndianFile file;
    uint64_t size = 0;
    uint32_t version = 0;
};

}

bool hasWholeNetcdfHeader(const char* file) { return Header(file).IsWhole(); }

}
