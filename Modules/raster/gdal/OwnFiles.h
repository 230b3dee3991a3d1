// Which files are a picture's own: those in its folder and below, those in GDAL's memory, and what GDAL keeps for it where the user has set
// GDAL_PAM_PROXY_DIR.
#pragma once
#include <string>

inline namespace tessarin {

std::string folderOf(const std::string& path);

// The file that a name calls a part of: HDF5:"/data/a.h5"://height, GPKG:/data/a.gpkg:height. Empty when there is none.
std::string fileAround(const std::string& part);

// Whether a name leads to one of the picture's own files, by the path as it is written or with its links followed: people keep pixels and
// pyramids on other disks. Either name may call a part of a file, as HDF5:"/data/a.h5"://height does. No server is asked.
bool isOwnFile(const std::string& picture, const std::string& name);

// A stricter test, for files whose bytes are shown as pixels whatever they are: links are followed on both sides. The picture may itself be
// a link into a store that holds its pixels too.
bool liesBelow(const std::string& picture, const std::string& file);

bool isProxy(const std::string& file);  // lies in GDAL_PAM_PROXY_DIR

// Whether GDAL may keep a picture's pyramid in a file, which it writes and deletes without asking what it is.
bool isOwnPyramid(const std::string& picture, const std::string& file);

}
