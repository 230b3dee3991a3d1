#pragma once
#include <optional>
#include <string>
#include "Modules/raster/gdal/GdalErrors.h"

inline namespace tessarin {

// Opening a file, GDAL lists its folder to find what lies beside it, and asks file by file where there are more than 1000. That list is
// most of the work of opening a small file in such a folder: while this lives, it is left out there. So it is where the user's settings take
// folders for empty, as they do for object stores: on a disk the files beside are asked for.
class ListedFolder {
public:
    explicit ListedFolder(const std::string& file);

private:
    std::optional<GdalOption> unlisted;
};

}
