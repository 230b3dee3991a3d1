// Interface of elevation models, which supply the terrain heights for geocoding images.
#pragma once
#include <string>
#include "frame/api.h"
#include "platform.h"
#include "sar/foundation/SARSysCnst.h"

inline namespace tessarin {

// Implemented by TerrainModel. Latitudes and longitudes are in degrees, heights in metres; grids are arrays of rows.
class TESSARIN_API ITerrainModel {
public:
    // The geoid that the heights of the rasters refer to.
    enum ReferenceGeoid : int32_t { NoReferenceGeoid = 0, EGM96 = 1 };

    virtual ~ITerrainModel() = default;
    virtual bool IsInside(double latitude, double longitude, IEnvelope* extent) const = 0;
    virtual IRaster* GetDEMRasterTile(size_t) const { return nullptr; }  // borrowed
    // Ellipsoidal height from the first raster. Outside that raster, the nearest cell is used, however far away. For positions inside it,
    // FindDEMRasterTile sets `raster` to 0. For a cell without a height, returns false and the NoData value. `spare` is set to NaN.
    virtual bool GetElevation(double latitude, double longitude, double& height, double& spare) const = 0;
    virtual bool GetElevation(double latitude, double longitude, double& height) const = 0;
    virtual bool ConvertToEllipsoidalHeight(double latitude, double longitude, double& height, const char* geoid) const = 0;
    // Heights of one raster, over an extent (null: the raster's own) or at single positions; applyGeoid converts them to ellipsoidal
    // heights. Where a cell has no height, `heights` is left unchanged.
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
    bool SetNodataValue(double value) { noData = value; return true; }
    std::string GetInterpolationMethod() const { return interpolationMethod; }
    const std::string& GetTerrainModelName() const { return name; }
    int32_t GetTerrainModelType() const { return type; }  // 4; -1 for a model without a name
    int32_t GetVerticalDatumFlag() const { return verticalDatumFlag; }  // -1 with a reference geoid, otherwise 0
    ReferenceGeoid GetReferenceGeoid() const { return geoid; }

    static rstResamplingTypes GetDEMResamplingTypeCode(const char* method);  // bilinear, whatever the method
    static double OrthometricToEllipsoidalHeight(double latitude, double longitude, double height, const char* geoid);  // NaN on failure

protected:
    ITerrainModel() = default;
    // `interpolationMethod` is ignored: the interpolation is always bilinear.
    ITerrainModel(const char* modelName, const char* interpolationMethod)
        : ITerrainModel(modelName, NoReferenceGeoid, interpolationMethod) {}
    ITerrainModel(const char* modelName, ReferenceGeoid geoid, const char* interpolationMethod);
    ITerrainModel(const ITerrainModel&) = default;
    ITerrainModel& operator=(const ITerrainModel&) = default;

    // `modelName`: "DEFAULT" or "NORV", which mean the same. `method`: bilinear or null. Throws std::invalid_argument for other values.
    void InitITerrainModel(const char* modelName, const char* method);

private:
    double noData = NAN;
    std::string interpolationMethod = SARSysCnst::INTERPOLATION_METHOD_BILINEAR, name;
    int32_t verticalDatumFlag = 0;
    ReferenceGeoid geoid = NoReferenceGeoid;
    int32_t type = -1;
};

}
