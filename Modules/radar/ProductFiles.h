// Files of a radar product. Strangers wrote them: nothing outside the product's folder is opened, and no file that is too long.
#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <vector>
#include "halvex/String.h"

namespace pugi { class xml_document; }

inline namespace tessarin {

// The files that a reader looked at within a scope of this thread, and whether one of them has changed, gone or come since.
class FilesRead {
public:
    FilesRead();
    ~FilesRead();
    FilesRead(const FilesRead&) = delete;
    FilesRead& operator=(const FilesRead&) = delete;

    struct Stamp {
        std::string path;
        int64_t time = 0, size = -1;  // -1: there is no such file
        bool operator==(const Stamp&) const = default;
    };
    std::vector<Stamp> Take() { return std::move(stamps); }
    static bool AreUnchanged(const std::vector<Stamp>& stamps);

private:
    friend bool FileIsThere(const std::string& path);
    std::vector<Stamp> stamps;
    FilesRead* outer;
};

bool FileIsThere(const std::string& path);
bool FolderIsThere(const std::string& path);
std::string FirstBytes(const std::string& path, size_t count = 2048);  // "" when there is no such file
std::vector<std::string> FilesIn(const std::string& folder, std::string_view extension);  // their names, in order

// These throw ComError(RASTER_E_OPEN) for a file that is missing, too long or damaged.
std::string ReadProductText(const std::string& path);
std::shared_ptr<pugi::xml_document> ReadProductXml(const std::string& path);
// The metadata of an ICEYE image as its XML file would have them, from the file's own items; null when it has none.
std::shared_ptr<pugi::xml_document> ReadICEYEItems(const std::string& file);
std::string PathInside(const std::string& folder, std::string_view from, std::string_view relative);  // read from the folder `from` inside

std::string FolderOf(const std::string& path);
std::string FileOf(const std::string& path);
std::string WithoutExtension(const std::string& path);
bool EndsWith(std::string_view text, std::string_view ending);  // in any case

// One band of a dataset, in a file of its own or beside others.
struct ImageBand {
    std::string name, file;
    int32_t band = 1;
    std::string imaginaryFile{};  // empty: the band is complete
    int32_t imaginaryBand = 1;
};
struct TiePoint { double column, row, longitude, latitude, height; };  // pixels and degrees; a whole pixel is 0 to 1

// What GDAL opens for these bands. When one of the files is missing or no image, that fails.
String MakeImageSource(const std::vector<ImageBand>& bands, const std::vector<TiePoint>& points);

}
