/*
 * Copies the header line by line with the NoData line corrected, writes the copy beside it and
 * then puts it in the header's place, so that a failed write leaves the old header as it was.
 */
#include "Modules/raster/gdal/BilHeader.h"
#include <filesystem>
#include <fstream>
#include <cpl_conv.h>
#include <cpl_string.h>
#include <cpl_vsi.h>
#include "os/filePermissions.h"

inline namespace tessarin {

bool completeBilHeader(const std::string& file, const std::optional<double>& noData) {
    const std::string stem = CPLGetBasename(file.c_str()), header = CPLFormCIFilename(CPLGetPath(file.c_str()), stem.c_str(), "hdr");
    std::ifstream oldHeader(header);
    std::string text, line;
    bool isChanged = false;
    while (std::getline(oldHeader, line)) {
        // An empty noData differs from any number, so its line is caught here too and then
        // dropped.
        if (STARTS_WITH_CI(line.c_str(), "NODATA ") && noData != CPLAtof(line.c_str() + 7)) {
            isChanged = true;
            if (!noData) continue;
            line = "NODATA         " + std::string(CPLSPrintf("%.17g", *noData));
        }
        text += line + "\n";
    }
    // A header that cannot be opened yields no lines and also ends here, as success.
    if (!isChanged) return true;
    const std::string newHeader = header + ".new";
    VSIUnlink(newHeader.c_str());  // a link there would be followed
    std::ofstream(newHeader) << text;
    std::error_code failure;
    // The stream is closed by now, so a short write, as on a full disk, shows in the size.
    const bool isReplaced = std::filesystem::file_size(newHeader, failure) == text.size() && RenameOver(newHeader, header);
    if (!isReplaced) VSIUnlink(newHeader.c_str());
    return isReplaced;
}

}
