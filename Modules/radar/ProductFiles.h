// Files of a radar product. They are untrusted: no file outside the product's folder is opened, and none that is too long.
#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <vector>
#include "halvex/String.h"

namespace pugi { class xml_document; }

inline namespace tessarin {

// Records the files that this thread looks up while the object exists, to detect whether one of them is changed, deleted or created later.
class FileTracker {
public:
    FileTracker();
    ~FileTracker();
    FileTracker(const FileTracker&) = delete;
    FileTracker& operator=(const FileTracker&) = delete;

    struct Stamp {
        std::string path;
        int64_t time = 0, size = -1;  // -1: there is no such file
        bool operator==(const Stamp&) const = default;
    };
    std::vector<Stamp> Take() { return std::move(stamps); }
    static bool AreUnchanged(const std::vector<Stamp>& stamps);

private:
    friend bool ProductFileExists(const std::string& path);
    std::vector<Stamp> stamps;
    FileTracker* outer;
};

bool ProductFileExists(const std::string& path);
bool ProductFolderExists(const std::string& path);
std::string FirstBytes(const std::string& path, size_t count = 2048);  // "" when there is no such file
std::vector<std::string> FilesIn(const std::string& folder, std::string_view extension);  // their names, sorted

// These throw ComError(RASTER_E_OPEN) for a file that is missing, too long or damaged.
std::string ReadProductText(const std::string& path);
std::shared_ptr<pugi::xml_document> ReadProductXml(const std::string& path);
// The metadata stored in an ICEYE image, in the form of its XML file; null if there is none.
std::shared_ptr<pugi::xml_document> ReadICEYEItems(const std::string& file);
std::string PathInside(const std::string& folder, std::string_view from, std::string_view relative);  // folder/from/relative, within folder

std::string FolderOf(const std::string& path);
std::string FileOf(const std::string& path);
std::string WithoutExtension(const std::string& path);
bool EndsWith(std::string_view text, std::string_view ending);  // case-insensitive

// One band of a dataset, in a file of its own or together with others.
struct ImageBand {
    std::string name, file;
    int32_t band = 1;
    std::string imaginaryFile{};  // file with the imaginary part of complex pixels; empty: `file` contains the complete band
    int32_t imaginaryBand = 1;
};
struct TiePoint { double column, row, longitude, latitude, height; };  // pixels and degrees; the first pixel covers 0 to 1

// Returns a VRT document that GDAL opens as one image with these bands. If a file is missing or not an image, opening the result fails.
String MakeImageSource(const std::vector<ImageBand>& bands, const std::vector<TiePoint>& points);

}
