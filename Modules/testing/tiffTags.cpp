/*
 * Adds tags to a TIFF by writing a new first directory at the end of the file and pointing the
 * header to it. addTiffTags loads the whole file, collects the raw entries of the old directory
 * and lets appendFolder merge the new ones. appendFolder and entryOf call each other for nested
 * directories, so inner data is appended before the directory that refers to it. Old bytes stay
 * where they are, which keeps the offsets in retained entries valid.
 */
#include "Modules/testing/tiffTags.h"
#include <algorithm>
#include <cmath>
#include <fstream>
#include <iterator>
#include <map>

inline namespace tessarin {

namespace testing_support {

namespace {

struct TiffFile {
    std::vector<uint8_t> bytes;
    // Initialisers run in the order of declaration: get needs isSwapped, and the sizes below need
    // isLarge. Version 43 in the header marks BigTIFF.
    bool isSwapped = bytes.at(0) == 'M', isLarge = get(2, 2) == 43;
    size_t offsetSize = isLarge ? 8 : 4, countSize = isLarge ? 8 : 2, entrySize = isLarge ? 20 : 12;

    // Bytes 01 02 give 258 if swapped (big-endian), otherwise 513. Reading past the end throws.
    uint64_t get(size_t at, size_t size) const {
        uint64_t value = 0;
        for (size_t i = 0; i < size; ++i) value = value << 8 | bytes.at(at + (isSwapped ? i : size - 1 - i));
        return value;
    }
    void put(std::vector<uint8_t>& target, uint64_t value, size_t size) const {
        for (size_t i = 0; i < size; ++i) target.push_back(uint8_t(value >> 8 * (isSwapped ? size - 1 - i : i)));
    }

    uint64_t append(const std::vector<uint8_t>& more) {
        // TIFF offsets must be even: a size of 7 becomes 8, and 8 stays.
        bytes.resize((bytes.size() + 1) / 2 * 2);
        const uint64_t at = bytes.size();
        bytes.insert(bytes.end(), more.begin(), more.end());
        return at;
    }

    std::vector<uint8_t> entryOf(const TiffTag& tag) {
        std::vector<uint8_t> value(tag.text.begin(), tag.text.end()), entry;
        constexpr size_t sizes[]{0, 1, 1, 2, 4, 8};
        // A nested directory is stored as its four-byte offset, also in BigTIFF, and its type is
        // forced to Long below. Plain text gets the closing zero that Ascii requires.
        if (!tag.folder.empty()) put(value, appendFolder(tag.folder, {}, 0), 4);
        else if (tag.type == TiffTag::Ascii) value.push_back(0);
        for (const double number : tag.numbers) {
            // Rationals are stored in millionths: 0.5 becomes 500000 / 1000000. The numerator has
            // 32 bits, so numbers must stay below about 4294.
            const double divisor = tag.type == TiffTag::Rational ? 1000000 : 1;
            put(value, uint64_t(std::round(number * divisor)), tag.type == TiffTag::Rational ? 4 : sizes[tag.type]);
            if (tag.type == TiffTag::Rational) put(value, uint64_t(divisor), 4);
        }
        const uint16_t type = tag.folder.empty() ? tag.type : TiffTag::Long;
        put(entry, tag.tag, 2);
        put(entry, type, 2);
        put(entry, value.size() / sizes[type], offsetSize);
        // A value that fits the offset field is stored in it, padded with zeros by resize. In a
        // classic file "abc" with its zero fits four bytes, while "abcd" is appended and referred
        // to by offset.
        if (value.size() > offsetSize) put(entry, append(value), offsetSize);
        else entry.insert(entry.end(), value.begin(), value.end());
        entry.resize(entrySize);
        return entry;
    }

    uint64_t appendFolder(const std::vector<TiffTag>& tags, std::map<uint16_t, std::vector<uint8_t>> entries, uint64_t next) {
        // The map replaces an entry with the same tag and keeps the tags ascending, as TIFF
        // demands.
        for (const TiffTag& tag : tags) entries[tag.tag] = entryOf(tag);
        std::vector<uint8_t> folder;
        put(folder, entries.size(), countSize);
        for (const auto& [tag, entry] : entries) folder.insert(folder.end(), entry.begin(), entry.end());
        put(folder, next, offsetSize);
        return append(folder);
    }
};

}

void addTiffTags(const std::filesystem::path& path, const std::vector<TiffTag>& tags) {
    std::ifstream input(path, std::ios::binary);
    TiffFile file{{std::istreambuf_iterator<char>(input), {}}};
    const size_t pointer = file.isLarge ? 8 : 4, folder = file.get(pointer, file.offsetSize), count = file.get(folder, file.countSize);
    std::map<uint16_t, std::vector<uint8_t>> entries;
    const auto first = file.bytes.begin() + folder + file.countSize;
    // Entries are copied out before anything is appended, since growing `bytes` invalidates
    // `first`.
    for (size_t i = 0; i < count; ++i)
        entries[uint16_t(file.get(folder + file.countSize + i * file.entrySize, 2))] = {first + i * file.entrySize,
                                                                                        first + (i + 1) * file.entrySize};
    const uint64_t next = file.get(folder + file.countSize + count * file.entrySize, file.offsetSize);
    std::vector<uint8_t> offsetBytes;
    // Passing on the old `next` keeps further directories of the file reachable.
    file.put(offsetBytes, file.appendFolder(tags, entries, next), file.offsetSize);
    std::copy(offsetBytes.begin(), offsetBytes.end(), file.bytes.begin() + pointer);
    std::ofstream(path, std::ios::binary).write(reinterpret_cast<const char*>(file.bytes.data()), file.bytes.size());
}

}

}
