// The terrain that images are geocoded with: rasters of heights, and how they are read.
#pragma once
#include <string>
#include "frame/api.h"
#include "platform.h"
#include "sar/foundation/SARSysCnst.h"

inline namespace tessarin {

// TerrainModel is the one that reads rasters. Latitudes and longitudes are degrees, heights metres; grids are arrays of rows.
class TESSARIN_API ITerrainModel {
public:
    // What the heights of the rasters stand on.
    enum ReferenceGeoid : int32_t { NoReferenceGeoid = 0, EGM96 = 1 };

    virtual ~ITerrainModel() = default;
    virtual bool IsInside(double latitude, double longitude, IEnvelope* extent) const = 0;
    virtual IRaster* GetDEMRasterTile(size_t) const { return nullptr; }  // lent
    // Above the ellipsoid, from the first raster alone: a place outside it gets the height of its nearest cell, however far that is.
    // Inside, FindDEMRasterTile answers true and gives raster 0. False, and the NoData value, for a cell without a height. `spare` is NaN.
    virtual bool GetElevation(double latitude, double longitude, double& height, double& spare) const = 0;
    virtual bool GetElevation(double latitude, double longitude, double& height) const = 0;
    virtual bool ConvertToEllipsoidalHeight(double latitude, double longitude, double& height, const char* geoid) const = 0;
    // Heights of one raster, over an extent (null: its own) or at single places; applyGeoid turns them into heights above the ellipsoid.
    // Cells without a height are left as they are.
    virtual bool GetElevationsOnEnvelope(IEnvelope* extent, double** heights, size_t raster, size_t columns, size_t rows,
                                         bool applyGeoid) const = 0;
    virtual bool GetElevationsAtPositions(const double* const* latitudes, const double* const* longitudes, double** heights, size_t raster,
                                          size_t columns, size_t rows, bool applyGeoid) const = 0;
    virtual bool GetLongitudeSeconds(double longitude, double& seconds) const = 0;
    virtual bool GetLatitudeSeconds(double latitude, double& seconds) const = 0;
    virtual int GetNumOfRasterTilesInDEMDataset() const { return 0; }
    virtual bool FindDEMRasterTile(double latitude, double longitude, size_t& raster) const = 0;
    virtual bool GetDEMCellSize(size_t raster, double& width, double& height) const = 0;

    double GetNodataValue() const { return noData; }
    bool SetNodataValue(double value) { return noData = value, true; }
    std::string GetInterpolationMethod() const { return interpolationMethod; }
    const std::string& GetTerrainModelName() const { return name; }
    int32_t GetTerrainModelType() const { return type; }  // 4; -1 before a name is given
    int32_t GetVerticalDatumFlag() const { return verticalDatumFlag; }  // -1 with a reference geoid, else 0
    ReferenceGeoid GetReferenceGeoid() const { return geoid; }

    static rstResamplingTypes GetDEMResamplingTypeCode(const char* method);  // bilinear, whatever the method
    static double OrthometricToEllipsoidalHeight(double latitude, double longitude, double height, const char* geoid);  // NaN on failure

protected:
    ITerrainModel() = default;
    // The model is always read bilinearly.
    ITerrainModel(const char* modelName, const char* interpolationMethod)
        : ITerrainModel(modelName, NoReferenceGeoid, interpolationMethod) {}
    ITerrainModel(const char* modelName, ReferenceGeoid geoid, const char* interpolationMethod);
    ITerrainModel(const ITerrainModel&) = default;
    ITerrainModel& operator=(const ITerrainModel&) = default;

    // "DEFAULT" and "NORV" name the same model. Throws std::invalid_argument for others, and for a method that is not bilinear.
    void InitITerrainModel(const char* modelName, const char* method);

private:
    double noData = NAN;
    std::string interpolationMethod = SARSysCnst::INTERPOLATION_METHOD_BILINEAR, name;
    int32_t verticalDatumFlag = 0;
    ReferenceGeoid geoid = NoReferenceGeoid;
    int32_t type = -1;
};

}
