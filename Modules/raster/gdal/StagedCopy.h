// For drivers that only copy whole datasets: the stage that pixels are written to, and the copy that is made of it.
#pragma once
#include <string>
#include <vector>
#include <gdal_priv.h>
#include "Modules/raster/gdal/FilePixels.h"
#include "Modules/raster/gdal/GdalFormats.h"
#include "Modules/raster/gdal/UnusedValue.h"

inline namespace tessarin {

// For creating a TIFF. Otherwise GDAL omits blocks that are all zero, and reads them as the NoData value that the file gets later.
constexpr const char* emptyBlocksOption = "@WRITE_EMPTY_TILES_SYNCHRONOUSLY=YES";

// Completes the options for GDAL's copy of a dataset, and adds metadata to the source that GDAL reads there, or that goes next to the copy.
void prepareCopy(const GdalFormat& format, GDALDataset& source, const std::string& file, CPLStringList& options);

// Adds blocks of complex zeros to a Zarr folder that was written. GDAL omits them, no fill value can replace them, and other programs show
// arbitrary memory instead.
void keepZeros(const GdalFormat& format, rstPixelType type, const std::string& file);

class StagedCopy {
public:
    StagedCopy(const GdalFormat& format, const CPLStringList& options) : format(format), options(options) {}

    static GDALDatasetUniquePtr MakeStage(int32_t columns, int32_t rows, int32_t bands, rstPixelType type);
    static GDALDatasetUniquePtr MakeStageOf(GDALDataset& copy, const FilePixels& pixels);  // for writing the copy again
    bool LosesNothing() const;  // the copy can be written again without loss
    bool KeepsValues() const;  // can store pixels unchanged, maybe with another compression
    bool KeepsLevels() const;  // the copy contains the levels of the stage
    // Gives missing pixels a value that no other pixel of these bands has. It is their NoData value from then on.
    HRESULT ChooseNoData(const std::vector<MaskedBand>& bands, FilePixels& pixels, const std::string& file);
    // Copies the stage into an unfinished file next to `file`, and returns its name.
    HRESULT Write(GDALDataset& stage, FilePixels& pixels, const std::string& file, std::string& unfinishedName);

private:
    HRESULT prepare(GDALDataset& stage, FilePixels& pixels, const std::string& file);
    const GdalFormat& format;
    CPLStringList options;
};

}
