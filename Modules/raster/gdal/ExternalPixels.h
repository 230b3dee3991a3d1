// HDF files may keep their pixels in other files, which they name.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

inline namespace tessarin {

// The files that an HDF4 file takes pixels from. Reads its table of contents alone: the format's own library does not live through damaged
// files.
std::vector<std::string> externalFilesOfHdf4(const char* file);

// The same for the HDF5 files that are opened while the object lives. They are found by their handles: GDAL changes the names on the way.
class OpenedHdf5Files {
public:
    OpenedHdf5Files();
    std::vector<std::string> ExternalFiles() const;  // an empty name: a file that cannot be told, and counts as foreign

private:
    const std::vector<int64_t> before;
};

}
