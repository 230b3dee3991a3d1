// Which files belong to an image: those in its folder and below, those in GDAL's memory, and those that GDAL stores for it in
// GDAL_PAM_PROXY_DIR, if the user has set that.
#pragma once
#include <string>

inline namespace tessarin {

std::string folderOf(const std::string& path);

// The file that contains the part with this name: HDF5:"/data/a.h5"://height, GPKG:/data/a.gpkg:height. Empty if there is none.
std::string fileAround(const std::string& part);

// Whether a name refers to one of the image's own files, by the path as written or with its links resolved: users keep pixels and pyramids
// on other disks. Both names may refer to a part of a file, as HDF5:"/data/a.h5"://height does. No server is contacted.
bool isOwnFile(const std::string& image, const std::string& name);

// A stricter test, for files whose bytes are read as pixels whatever they contain: links are resolved on both sides. The image may itself
// be a link into a folder that also contains its pixels.
bool liesBelow(const std::string& image, const std::string& file);

bool isProxy(const std::string& file);  // is in GDAL_PAM_PROXY_DIR

// Whether GDAL may store an image's pyramid in a file, which it writes and deletes without checking what it is.
bool isOwnPyramid(const std::string& image, const std::string& file);

}
