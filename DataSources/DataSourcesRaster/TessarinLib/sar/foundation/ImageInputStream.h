// The pixels of one band: for each calibration the raster that holds it, and the tiles that were read from it.
#pragma once
#include <array>
#include <memory>
#include <string>
#include <vector>
#include "frame/api.h"
#include "platform.h"
#include "sar/foundation/ImageTile.h"
#include "sar/foundation/NoData.h"

inline namespace tessarin {

// Belongs to its band and serves one thread at a time. Pixels are floating numbers; a tile is read once.
class TESSARIN_API ImageInputStream {
public:
    // Throws std::invalid_argument for a band of integers, and std::runtime_error when its pixels can't be had in that calibration.
    ImageInputStream(const Band& band, SARSysCnst::RadiometricCalibration calibration);
    // Pixels of another file, which may be calibrated already. Throws std::runtime_error for a file that is no raster.
    ImageInputStream(const Band& band, const std::string& path, bool calibrated, SARSysCnst::RadiometricCalibration calibration);
    // Leads a raster from the map back to its image, so that columns and rows are samples and lines. Throws std::invalid_argument when a
    // function has put pixels of radar coordinates on the map: no way leads back from there.
    static void RemoveTransform(IRaster* raster, SARSysCnst::DataCoordinate coordinate);

    static bool IsCalibration(SARSysCnst::RadiometricCalibration calibration);  // Beta0, DN, Gamma0 or Sigma0
    static norvRadarCalibration GetNorvRadarCalibrationFlag(SARSysCnst::RadiometricCalibration calibration);  // throws for any other

    bool AreDataCalibrated(SARSysCnst::RadiometricCalibration calibration) const;  // throws unless IsCalibration(calibration)
    // Source pixels that are already calibrated are available, unchanged, only in their own calibration and as DN.
    bool CalibrateData(SARSysCnst::RadiometricCalibration calibration);
    // The caller releases the raster; null until the tile size is set.
    IRaster* GetCalibratedRaster(SARSysCnst::RadiometricCalibration calibration);
    bool GetTiles(SARSysCnst::RadiometricCalibration calibration, const std::vector<std::pair<uint64_t, uint64_t>>& positions,
                  std::vector<ImageTile*>& tiles);
    void CleanImageTileArray(SARSysCnst::RadiometricCalibration calibration);  // forgets the tiles that were read

    bool GetDimension(uint64_t& rows, uint64_t& columns) const { return rows = grid.lines, columns = grid.samples, true; }
    bool SetTileDimension(uint64_t tileWidth, uint64_t tileHeight) { return grid.Set(tileWidth, tileHeight); }
    bool IsTileDimensionSet() const { return grid.IsSet(); }
    const TileGrid& GetTileGrid() const { return grid; }

    // Throws std::invalid_argument for pixels of 32 bits.
    double GetNoDataValueDouble() const { return noData.GetNoDataDouble(SARSysCnst::NODATA_VALUE_INPUT_PIXEL); }
    // Throws std::invalid_argument for pixels of 64 bits.
    float GetNoDataValueFloat() const { return noData.GetNoDataFloat(SARSysCnst::NODATA_VALUE_INPUT_PIXEL); }
    const ComPtr<IGeodataXform>& GetGeodataXform() const { return transform; }  // of the band's dataset: from image to map
    const ComPtr<ISpatialReference>& GetSpatialReference() const { return spatialReference; }

private:
    ImageInputStream(const Band& band, ComPtr<IRaster> raster, bool calibrated, SARSysCnst::RadiometricCalibration calibration);

    struct Calibration {
        ComPtr<IRaster> raster;
        std::vector<std::unique_ptr<ImageTile>> tiles;  // row after row
    };

    Calibration& of(SARSysCnst::RadiometricCalibration calibration) { return calibrations[GetNorvRadarCalibrationFlag(calibration)]; }
    bool takeNoData(IRasterProps* properties, int32_t band);
    std::unique_ptr<ImageTile> readTile(IRaster* raster, uint64_t column, uint64_t row) const;

    const Band& band;
    SARSysCnst::RadiometricCalibration given = SARSysCnst::CalibrationNone;  // what the pixels hold already
    SARSysCnst::NoData noData;
    ComPtr<IRaster> source;
    ComPtr<IGeodataXform> transform;
    ComPtr<ISpatialReference> spatialReference;
    TileGrid grid;
    std::array<Calibration, 4> calibrations;
};

}
