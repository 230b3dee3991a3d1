// How the pyramid of a file is built, and built anew after edits.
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
        std::vector<int> factors;  // by which the levels are smaller; none: the pyramid is deleted
        std::string method;  // as GDAL calls it
        CPLStringList options;  // of GDAL for overviews
        GDALProgressFunc progress = nullptr;  // null: cannot be cancelled
    };
    static Plan MakePlan(const FilePixels& pixels, int32_t count, const char* method, const CPLStringList& options);

    // Whether levels go into the file instead of next to it: if it already contains levels, since others next to it would be ignored; if it
    // contains its mask, since GDAL gives levels a mask only if both are stored in the same place; or, without a mask, if isNew: the file
    // was created here and has been open since.
    static bool BelongInside(GDALDataset& dataset, const std::string& file, bool isNew);

    static std::string FileOf(GDALDataset& dataset);  // that has its levels; empty when they are inside, or there are none

    // Whether levels inside a TIFF do not know the raster's NoData value, or new ones would not. GDAL tells it to them: one that learns it
    // after it was made moves to the end of the file, and those behind it are lost. So the file itself must have the value first.
    static bool LackNoData(GDALDataset& dataset);
    // Whether levels must go before they are built anew: those inside a TIFF that would learn a NoData value or another method, which moves
    // them alike, and those that GDAL may not find.
    static bool MustGoFirst(GDALDataset& dataset, const FilePixels& pixels, const Plan& plan);

    HRESULT BuildInside(GDALDataset& dataset, const std::string& file, const Plan& plan);  // the dataset is open for update
    // Once it is closed: levels inside that are to go, or could not be built. isCut: closing could not write all.
    HRESULT DeleteUnwanted(const std::string& file, bool isCut);
    // In <file>.ovr, which the new pyramid replaces when it is whole.
    static HRESULT BuildBeside(GDALDataset& dataset, const std::string& file, const Plan& plan);
    static HRESULT BuildBesideImages(GDALDataset& dataset, const Plan& plan);  // of a text that joins them

    // How levels were made is kept among the dataset's items: GDAL forgets it.
    static bool IsMethodKept(GDALDataset& dataset, const Plan& plan);
    static CPLErr KeepMethod(GDALDataset& dataset, const Plan& plan);

    // Before the file is opened for update: GDAL shows no levels beside it to a writer who may not change them. STG_E_ACCESSDENIED: nor may
    // they be replaced, and would go on showing the old pixels.
    HRESULT FindHidden(const std::string& file);
    // After edits: levels that can do so follow before the file is closed, and the others are due when it is.
    void PixelsChanged() { isStale = true; }
    HRESULT RefreshInside(GDALDataset& dataset, const std::string& file, const FilePixels& pixels);
    const std::optional<Plan>& Due() const { return due; }
    void PutOff(const Plan& plan) { due = plan; }

private:
    bool isStale = false, areFresh = false, areUnwanted = false;
    std::optional<Plan> hidden, due;
};

}
