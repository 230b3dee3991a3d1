#include "Modules/raster/gdal/OwnFiles.h"
#include <algorithm>
#include <filesystem>
#include <string_view>
#include <cpl_conv.h>
#include <cpl_string.h>
#include <unistd.h>

inline namespace tessarin {

namespace {

std::string plain(const std::string& path) {  // absolute, without "." and ".."
    std::error_code ignored;
    return std::filesystem::absolute(path, ignored).lexically_normal();
}

std::string withoutLinks(const std::string& path) {
    std::error_code failure;
    const std::filesystem::path real = path.starts_with("/vsi") ? std::filesystem::path() : std::filesystem::canonical(path, failure);
    return real.empty() ? plain(path) : real.string();
}

bool liesIn(const std::string& folder, const std::string& file) { return file.starts_with(folder.ends_with('/') ? folder : folder + "/"); }

// In names that refer to a part of a file, the file follows after this many separators. Files in an archive are below it.
constexpr struct { std::string_view start; char separator; int count;
} parts[] = {{"/vsizip/", '/', 2}, {"/vsitar/", '/', 2}, {"/vsigzip/", '/', 2}, {"/vsi7z/", '/', 2}, {"/vsirar/", '/', 2},
             {"/vsisparse/", '/', 2}, {"/vsisubfile/", ',', 1}, {"JPEG_SUBFILE:", ',', 3}, {"DERIVED_SUBDATASET:", ':', 2},
             {"HDF4_", ':', 2}, {"HDF5:", ':', 1}, {"NETCDF:", ':', 1}, {"BAG:", ':', 1}, {"ZARR:", ':', 1}, {"FITS:", ':', 1}};

std::string_view skipFields(std::string_view text, char separator, int count) {
    while (count-- > 0) text.remove_prefix(std::min(text.find(separator), text.size() - 1) + 1);
    return text;
}

// The name up to its closing quote, if it is quoted. Empty if a driver might read on after it.
std::string_view unquoted(std::string_view name) {
    if (!name.starts_with('"')) return name;
    const size_t end = name.find('"', 1);
    const bool isClear = name.find('\\') == name.npos && (end == name.size() - 1 || name.substr(end + 1, 1) == ":");
    return isClear ? name.substr(1, end - 1) : "";
}

// The file to which a name refers, as a whole or to a part of it. Empty if it might be another one than it seems.
std::string_view fileIn(std::string_view name) {
    const auto isPart = [&](const auto& part) {
        return name.size() > part.start.size() && EQUALN(name.data(), part.start.data(), part.start.size());
    };
    for (const auto* part = parts; (part = std::find_if(std::begin(parts), std::end(parts), isPart)) != std::end(parts);)
        name = unquoted(skipFields(name, part->separator, part->count));
    if (name.starts_with('/')) return name;
    // Other drivers have fields before it, and some after it: SENTINEL2_L1C:/data/a.xml:10m
    name.remove_prefix(name.rfind(':', name.find('/')) + 1);
    if (name.starts_with("/vsi")) name = fileIn(name);  // SQLITE:/vsizip//data/a.zip/a.mbtiles
    const size_t address = name.starts_with("/vsi") ? name.find("://") : name.npos;  // of a server
    const std::string_view path = address == name.npos ? name : name.substr(address + 3);
    return path.starts_with("//") || path.find(":/") != path.npos ? "" : unquoted(name);
}

}

std::string folderOf(const std::string& path) {
    const size_t slash = path.rfind('/');
    return slash == std::string::npos ? "." : path.substr(0, std::max<size_t>(slash, 1));
}

std::string fileAround(const std::string& part) {
    std::string file(fileIn(part));
    if (file == part) return "";
    while (!file.empty() && access(file.c_str(), F_OK) != 0) file.resize(file.find(':') == file.npos ? 0 : file.rfind(':'));
    return file;
}

bool isProxy(const std::string& file) {
    const char* const folder = CPLGetConfigOption("GDAL_PAM_PROXY_DIR", nullptr);
    return folder && *folder && liesIn(plain(folder), plain(file));
}

bool liesBelow(const std::string& image, const std::string& file) {
    const std::string realFile = withoutLinks(file);
    return liesIn(withoutLinks(folderOf(image)), realFile) || liesIn(folderOf(withoutLinks(image)), realFile);
}

bool isOwnFile(const std::string& image, const std::string& name) {
    const std::string imageFile(fileIn(image)), file(fileIn(name));
    if (file.empty()) return false;
    return file.starts_with("/vsimem/") || liesIn(plain(folderOf(imageFile)), plain(file)) || isProxy(file) || liesBelow(imageFile, file);
}

bool isOwnPyramid(const std::string& image, const std::string& file) {
    const std::string path = plain(std::string(fileIn(image))), pyramid = plain(std::string(fileIn(file)));
    const auto endsIn = [&](const char* ending) { return EQUAL(CPLGetExtension(file.c_str()), ending); };
    return (endsIn("ovr") || endsIn("aux") || endsIn("rrd"))
        && (isProxy(pyramid) || (pyramid.starts_with(path) && pyramid.find('/', path.size()) == pyramid.npos));  // a.h5_0.ovr of a part
}

}
