#pragma once
#include <optional>
#include <string>
#include "Modules/raster/gdal/GdalErrors.h"

inline namespace tessarin {

// Prevents GDAL from listing a large folder when it opens a file there. GDAL lists the folder to find side-cars, but checks file by file if
// it has more than 1000 entries: listing it is most of the work of opening a small file. If the user's settings treat every folder as
// empty, as is usual for object stores, GDAL is also made to check file by file: files on a disk have side-cars.
class UnlistedFolder {
public:
    explicit UnlistedFolder(const std::string& file);

private:
    std::optional<GdalOption> option;
};

}
