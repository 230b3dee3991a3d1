// Builds the pyramid of a file, and rebuilds it after edits.
#pragma once
#include <optional>
#include <string>
#include <vector>
#include <gdal_priv.h>
#include "Modules/raster/gdal/FilePixels.h"

inline namespace tessarin {

class FileLevels {
public:
    struct Plan {
        std::vector<int> factors;  // by which the size is reduced; empty: the pyramid is deleted
        std::string method;  // as GDAL calls it
        CPLStringList options;  // of GDAL for overviews
        GDALProgressFunc progress = nullptr;  // null: cannot be cancelled
    };
    static Plan MakePlan(const FilePixels& pixels, int32_t count, const char* method, const CPLStringList& options);

    // Whether levels go into the file instead of next to it: if it already contains levels, since others next to it would be ignored; if it
    // contains its mask, since GDAL gives levels a mask only if both are stored in the same place; or, without a mask, if isNew: the file
    // was created here and has been open since.
    static bool BelongInside(GDALDataset& dataset, const std::string& file, bool isNew);

    static std::string FileOf(GDALDataset& dataset);  // the file that contains the levels; empty if they are inside, or if there are none

    // Whether levels inside a TIFF lack the raster's NoData value, or new ones would. GDAL writes the value into each level: a level that
    // gets it only after its creation moves to the end of the file, and the levels after it are lost. So the file must get the value first.
    static bool LackNoData(GDALDataset& dataset);
    // Whether levels must be deleted before they are rebuilt: those inside a TIFF that would get a NoData value or another method, which
    // also moves them, and those that GDAL may not find because their size is rounded down.
    static bool MustGoFirst(GDALDataset& dataset, const FilePixels& pixels, const Plan& plan);

    HRESULT BuildInside(GDALDataset& dataset, const std::string& file, const Plan& plan);  // the dataset is open for update
    // Call it after the dataset is closed: deletes levels inside the file that are unwanted or could not be built. isCut: closing could not
    // write everything.
    HRESULT DeleteUnwanted(const std::string& file, bool isCut);
    // Builds "<file>.ovr", and replaces an old one when the new one is complete.
    static HRESULT BuildExternal(GDALDataset& dataset, const std::string& file, const Plan& plan);
    static HRESULT BuildForSourceImages(GDALDataset& dataset, const Plan& plan);  // for VRT XML: builds levels next to the source images

    // The resampling method of levels is stored among the dataset's metadata items, since GDAL does not keep it.
    static bool IsMethodKept(GDALDataset& dataset, const Plan& plan);
    static CPLErr KeepMethod(GDALDataset& dataset, const Plan& plan);

    // Call it before the file is opened for update: GDAL then ignores levels next to the file that are not writable. STG_E_ACCESSDENIED:
    // they cannot be replaced either, and would continue to show the old pixels.
    HRESULT FindHidden(const std::string& file);
    // After edits: RefreshInside rebuilds levels while the file is open, if possible; the others are due once it is closed.
    void PixelsChanged() { isStale = true; }
    HRESULT RefreshInside(GDALDataset& dataset, const std::string& file, const FilePixels& pixels);
    const std::optional<Plan>& Due() const { return duePlan; }
    void PutOff(const Plan& plan) { duePlan = plan; }

private:
    bool isStale = false, areFresh = false, areUnwanted = false;
    std::optional<Plan> hiddenPlan, duePlan;
};

}
