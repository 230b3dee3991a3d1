#pragma once
#include <optional>
#include <string>
#include "Modules/raster/gdal/GdalErrors.h"

inline namespace tessarin {

// Opening a file, GDAL lists its folder to find what lies beside it, and asks file by file where there are more than 1000. That list is
// most of the work of opening a small file in such a folder: while this lives, it is left out there. Where the user's settings take every
// folder for empty, as is usual for object stores, GDAL is made to ask as well: files on a disk have others beside them.
class ListedFolder {
public:
    explicit ListedFolder(const std::string& file);

private:
    std::optional<GdalOption> unlisted;
};

}
