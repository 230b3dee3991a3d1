// How GDAL builds the pyramid of a file, and builds it anew after edits.
#pragma once
#include <string>
#include <gdal_priv.h>
#include "Modules/raster/gdal/FilePixels.h"

inline namespace tessarin {

class FileLevels {
public:
    // In the file itself, and not in <file>.ovr: they are built anew where they are.
    static bool AreInside(const std::string& file, const FilePixels& pixels);

    // Count 0 deletes them. A dataset that is only read gets them in <file>.ovr. inImages: for a text that joins images, which keep the
    // levels themselves.
    HRESULT Build(GDALDataset& dataset, const std::string& file, int32_t count, const char* method, const CPLStringList& options,
                  bool inImages);

    // GDAL forgets how it made them.
    static bool IsMethodKept(GDALDataset& dataset, int32_t count, const char* method);
    static CPLErr KeepMethod(GDALDataset& dataset, int32_t count, const char* method);

    void PixelsChanged() { isStale = true; }
    HRESULT Refresh(GDALDataset& dataset, const std::string& file, const FilePixels& pixels);  // if pixels have changed

private:
    bool isStale = false;
};

}
