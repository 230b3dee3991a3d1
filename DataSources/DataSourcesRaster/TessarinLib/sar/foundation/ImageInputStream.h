// The pixels of one band: for each calibration, the calibrated raster and the tiles read from it.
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

// Belongs to its band; not thread-safe. Supports only floating-point pixels, and reads each tile only once.
class TESSARIN_API ImageInputStream {
public:
    // Throws std::invalid_argument for a band of integers, and std::runtime_error if its pixels are not available in this calibration.
    ImageInputStream(const Band& band, SARSysCnst::RadiometricCalibration calibration);
    // Like the first constructor, but reads the pixels from the file `path`. `calibrated`: the pixels already have this calibration. Also
    // throws std::runtime_error if the file is not a raster.
    ImageInputStream(const Band& band, const std::string& path, bool calibrated, SARSysCnst::RadiometricCalibration calibration);
    // Switches a raster from map coordinates back to image space, so that columns and rows are samples and lines. With CoordinateRadar,
    // throws std::invalid_argument if its pixels were computed in map coordinates, which cannot be undone.
    static void RemoveTransform(IRaster* raster, SARSysCnst::DataCoordinate coordinate);

    static bool IsCalibration(SARSysCnst::RadiometricCalibration calibration);  // Beta0, DN, Gamma0 or Sigma0
    static norvRadarCalibration GetNorvRadarCalibrationFlag(SARSysCnst::RadiometricCalibration calibration);  // throws unless IsCalibration

    bool AreDataCalibrated(SARSysCnst::RadiometricCalibration calibration) const;  // throws unless IsCalibration(calibration)
    // Source pixels that are already calibrated are available, unchanged, only in their own calibration and as DN.
    bool CalibrateData(SARSysCnst::RadiometricCalibration calibration);
    // The caller releases the raster; null until the tile size is set.
    IRaster* GetCalibratedRaster(SARSysCnst::RadiometricCalibration calibration);
    bool GetTiles(SARSysCnst::RadiometricCalibration calibration, const std::vector<std::pair<uint64_t, uint64_t>>& positions,
                  std::vector<ImageTile*>& tiles);
    void CleanImageTileArray(SARSysCnst::RadiometricCalibration calibration);  // discards the tiles that were read

    bool GetDimension(uint64_t& rows, uint64_t& columns) const { rows = grid.lines; columns = grid.samples; return true; }
    bool SetTileDimension(uint64_t tileWidth, uint64_t tileHeight) { return grid.Set(tileWidth, tileHeight); }
    bool IsTileDimensionSet() const { return grid.IsSet(); }
    const TileGrid& GetTileGrid() const { return grid; }

    // Throws std::invalid_argument for 32-bit pixels.
    double GetNoDataValueDouble() const { return noData.GetNoDataDouble(SARSysCnst::NODATA_VALUE_INPUT_PIXEL); }
    // Throws std::invalid_argument for 64-bit pixels.
    float GetNoDataValueFloat() const { return noData.GetNoDataFloat(SARSysCnst::NODATA_VALUE_INPUT_PIXEL); }
    const ComPtr<IGeodataXform>& GetGeodataXform() const { return transform; }  // of the band's dataset: from image to map coordinates
    const ComPtr<ISpatialReference>& GetSpatialReference() const { return spatialReference; }

private:
    ImageInputStream(const Band& band, ComPtr<IRaster> raster, bool calibrated, SARSysCnst::RadiometricCalibration calibration);

    struct Calibration {
        ComPtr<IRaster> raster;
        std::vector<std::unique_ptr<ImageTile>> tiles;  // row after row
    };

    Calibration& of(SARSysCnst::RadiometricCalibration calibration) { return calibrations[GetNorvRadarCalibrationFlag(calibration)]; }
    bool takeNoData(IRasterProps* properties, int32_t bandIndex);
    std::unique_ptr<ImageTile> readTile(IRaster* raster, uint64_t column, uint64_t row) const;

    const Band& band;
    SARSysCnst::RadiometricCalibration given = SARSysCnst::CalibrationNone;  // the calibration of the source pixels
    SARSysCnst::NoData noData;
    ComPtr<IRaster> source;
    ComPtr<IGeodataXform> transform;
    ComPtr<ISpatialReference> spatialReference;
    TileGrid grid;
    std::array<Calibration, 4> calibrations;
};

}
