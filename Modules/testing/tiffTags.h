#pragma once
#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

inline namespace tessarin {

namespace testing_support {

// One tag as cameras write it: a string, numbers, or a directory of further tags (34665: EXIF, 34853: GPS).
struct TiffTag {
    enum Type : uint16_t { Byte = 1, Ascii = 2, Short = 3, Long = 4, Rational = 5 };

    uint16_t tag;
    Type type = Ascii;
    std::string text = {};
    std::vector<double> numbers = {};
    std::vector<TiffTag> folder = {};
};

// Adds tags to the first directory of a TIFF file of either byte order, classic or BigTIFF. Existing ones are replaced.
void addTiffTags(const std::filesystem::path& path, const std::vector<TiffTag>& tags);

}

}
