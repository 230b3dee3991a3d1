#pragma once
#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

inline namespace tessarin {

namespace testing_support {

// One tag as cameras write it: a text, numbers, or a folder of further tags (34665: EXIF, 34853: GPS).
struct TiffTag {
    enum Type : uint16_t { Byte = 1, Ascii = 2, Short = 3, Long = 4, Rational = 5 };

    uint16_t tag;
    Type type = Ascii;
    std::string text = {};
    std::vector<double> numbers = {};
    std::vector<TiffTag> folder = {};
};

// Into the first folder of a TIFF file of either byte order, classic or large. A tag that is there already gives way.
void addTiffTags(const std::filesystem::path& path, const std::vector<TiffTag>& tags);

}

}
