#pragma once
#include <memory>
#include <mutex>
#include <vector>
#include "sar/foundation/IResampler.h"
#include "sar/foundation/ITerrainModel.h"

inline namespace tessarin {

// Terrain heights from rasters in degrees on WGS84, which the model switches to bilinear resampling. Threads may share a model. A raster
// index past the last one throws std::out_of_range, except in GetDEMRasterTile, which returns null.
class TESSARIN_API TerrainModel : public ITerrainModel {
public:
    explicit TerrainModel(std::vector<ComPtr<IRaster>> rasters);  // throws std::invalid_argument

    bool IsInside(double latitude, double longitude, IEnvelope* extent) const override;
    IRaster* GetDEMRasterTile(size_t raster) const override { return raster < tiles.size() ? tiles[raster].raster.get() : nullptr; }
    bool GetElevation(double latitude, double longitude, double& height, double& spare) const override;
    bool GetElevation(double latitude, double longitude, double& height) const override;
    bool ConvertToEllipsoidalHeight(double latitude, double longitude, double& height, const char* geoid) const override;
    bool GetElevationsOnEnvelope(IEnvelope* extent, double** heights, size_t raster, size_t columns, size_t rows,
                                 bool applyGeoid) const override;
    bool GetElevationsAtPositions(const double* const* latitudes, const double* const* longitudes, double** heights, size_t raster,
                                  size_t columns, size_t rows, bool applyGeoid) const override;
    bool GetLongitudeSeconds(double longitude, double& seconds) const override;  // from 180 degrees west
    bool GetLatitudeSeconds(double latitude, double& seconds) const override;    // from 60 degrees north, southwards
    int GetNumOfRasterTilesInDEMDataset() const override { return int(tiles.size()); }
    bool FindDEMRasterTile(double latitude, double longitude, size_t& raster) const override;
    bool GetDEMCellSize(size_t raster, double& width, double& height) const override;

private:
    struct Tile {
        ComPtr<IRaster> raster;
        ComPtr<IEnvelope> extent;
    };

    std::vector<Tile> tiles;
    mutable std::mutex reading;  // for reading single pixels: a raster serves one thread at a time
    std::unique_ptr<SARUtil::ResamplingRaster> first;
    ResamplerBilinearInterpolation resampler;
};

class TESSARIN_API TerrainModelFactory {
public:
    TerrainModelFactory() = delete;

    // Null if the heights can't be used. `kind`: "DEFAULT" or "NORV". Success empties the list. The interpolation is always bilinear.
    static ITerrainModel* NewTerrainModel(std::vector<ComPtr<IRaster>>& rasters, const char* interpolationMethod, const char* kind);
    static ITerrainModel* NewTerrainModel(const char* path, const char* interpolationMethod, const char* kind);
    static bool DeleteTerrainModel(ITerrainModel** model);  // sets the pointer to null
};

}
