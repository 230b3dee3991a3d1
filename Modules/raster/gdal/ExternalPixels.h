// Finds the external files in which HDF files store pixels.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

inline namespace tessarin {

// The files from which an HDF4 file takes pixels. Reads only the table of contents: the format's own library crashes on damaged files.
std::vector<std::string> externalFilesOfHdf4(const char* file);

// Finds the files from which HDF5 files take pixels, for HDF5 files that are opened during the lifetime of this object. They are
// identified by their handles, since GDAL changes the names.
class OpenedHdf5Files {
public:
    OpenedHdf5Files();
    std::vector<std::string> ExternalFiles() const;  // an empty name: a file that cannot be determined, treated as foreign

private:
    const std::vector<int64_t> earlierFiles;
};

}
