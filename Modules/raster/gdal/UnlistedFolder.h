#pragma once
#include <optional>
#include <string>
#include "Modules/raster/gdal/GdalErrors.h"

inline namespace tessarin {

// Keeps GDAL from listing a large folder while it opens a file there. It does so to find what lies beside the file, only to ask file by
// file where there are more than 1000: that list is most of the work of opening a small one. Where the user's settings take every folder
// for empty, as is usual for object stores, GDAL is made to ask as well: files on a disk have others beside them.
class UnlistedFolder {
public:
    explicit UnlistedFolder(const std::string& file);

private:
    std::optional<GdalOption> unlisted;
};

}
