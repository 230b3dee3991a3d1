// For drivers that only copy whole datasets: the stage that pixels are written to, and the copy that is made of it.
#pragma once
#include <string>
#include <vector>
#include <gdal_priv.h>
#include "Modules/raster/gdal/FilePixels.h"
#include "Modules/raster/gdal/FreeValue.h"
#include "Modules/raster/gdal/GdalFormats.h"

inline namespace tessarin {

// For making a TIFF. GDAL leaves out blocks that are all zero, and reads them as the NoData value that the file gets later.
constexpr const char* emptyBlocksOption = "@WRITE_EMPTY_TILES_SYNCHRONOUSLY=YES";

// Completes the options for GDAL's copy of a dataset, and puts into the source what GDAL looks for there, or what goes beside the copy.
void prepareCopy(const GdalFormat& format, GDALDataset& source, const std::string& file, CPLStringList& options);

// Puts blocks of complex zeros into a Zarr folder that was written. GDAL leaves them out, no value can fill them, and other programs show
// what was in memory.
void keepZeros(const GdalFormat& format, rstPixelType type, const std::string& file);

class StagedCopy {
public:
    StagedCopy(const GdalFormat& format, const CPLStringList& options) : format(format), options(options) {}

    static GDALDatasetUniquePtr MakeStage(int32_t columns, int32_t rows, int32_t bands, rstPixelType type);
    static GDALDatasetUniquePtr MakeStageOf(GDALDataset& copy, const FilePixels& pixels);  // to write it once more
    bool LosesNothing() const;  // when it is written once more
    bool KeepsValues() const;  // as they are, maybe with another compression
    bool KeepsLevels() const;  // those that the stage has
    // Missing pixels get a value that none of the others has in any of these bands. It is their NoData value from then on.
    HRESULT ChooseNoData(const std::vector<MaskedBand>& bands, FilePixels& pixels, const std::string& file);
    // Copies the stage into an unfinished file beside `file`, and answers its name.
    HRESULT Write(GDALDataset& stage, FilePixels& pixels, const std::string& file, std::string& unfinished);

private:
    HRESULT prepare(GDALDataset& stage, FilePixels& pixels, const std::string& file);
    const GdalFormat& format;
    CPLStringList options;
};

}
