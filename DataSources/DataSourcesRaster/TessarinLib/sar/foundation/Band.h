#pragma once
#include <memory>
#include <string>
#include <vector>
#include "frame/api.h"
#include "platform.h"
#include "sar/foundation/ImageTile.h"
#include "sar/foundation/NoData.h"

inline namespace tessarin {

class ImageInputStream;
class TiePointGeocoding;

struct SARBandDescription {
    SARSysCnst::NoData noData;
    SARSysCnst::DataType inputDataType = SARSysCnst::DataTypeInvalid, outputDataType = SARSysCnst::DataTypeInvalid;
    double azimuthPixelSpacing = NAN, rangePixelSpacing = NAN;  // metres
    SARSysCnst::Sensor sensor = SARSysCnst::SensorUnsupported;
    std::string bandRootName, measurementFileName, polarization, productType, startTime, stopTime, swath, unit;  // times are UTC strings
    uint64_t missionTakeId = 0, numberOfLines = 0, numberOfSamples = 0, sliceNumber = 0;
    TiePointGeocoding* tiePointGeocoding = nullptr;  // not owned
};

// One band of a radar product as operators use it: properties of its pixels and of their acquisition, and access to the pixels.
class TESSARIN_API Band {
public:
    enum BandType : int32_t {
        NotSet = -1, Detected, DetectedAmplitude, DetectedIntensity, Complex, ImaginaryPart, InphasePart, QuadraturePart, RealPart,
        Output  // created by an operator
    };

    // A detected band with the pixels of `raster`, which are read by sample and line, whatever transform to map coordinates the raster has.
    // With CoordinateRadar, pixels that were computed in map coordinates are rejected. `calibrated`: the pixels already have this
    // `calibration`. Both constructors throw std::invalid_argument for invalid arguments.
    Band(SARBandDescription description, IRaster* raster, bool calibrated, SARSysCnst::RadiometricCalibration calibration,
         SARSysCnst::DataCoordinate coordinate);
    // A part of a complex band. It has no pixels; its root name begins with "im_", "i_", "q_" or "rl_".
    Band(SARBandDescription description, const std::string& operatorName);
    virtual ~Band();
    Band(const Band&) = delete;
    Band& operator=(const Band&) = delete;

    // Pixels in a given calibration: Beta0, DN, Gamma0 or Sigma0. False or null if they are not available.
    virtual bool AreDataCalibrated(SARSysCnst::RadiometricCalibration calibration) const;
    virtual bool CalibrateData(SARSysCnst::RadiometricCalibration calibration);
    virtual IRaster* GetBandRaster(SARSysCnst::RadiometricCalibration calibration);  // the caller releases it
    // The tiles that contain the (sample, line) `positions`. The band owns them. `imageTiles` must be empty.
    virtual bool GetImageTiles(SARSysCnst::RadiometricCalibration calibration, const std::vector<std::pair<uint64_t, uint64_t>>& positions,
                               std::vector<ImageTile*>& imageTiles);
    virtual bool IsValidRequestedCalibrationType(SARSysCnst::RadiometricCalibration calibration) const;

    // Divides the image into tiles. Succeeds only once. Each size must be at least 2 and at most that of the image. `columns` and `rows`
    // receive the numbers of tiles.
    bool SetTileDimension(uint64_t tileWidth, uint64_t tileHeight, size_t* columns = nullptr, size_t* rows = nullptr);
    // Sets the band that this band is derived from; succeeds only once. Also copies the tile size of `band` if it is at least 4096 x 1024
    // and not larger than this image.
    bool SetSourceBand(const Band* band);
    const Band* GetSourceBand() const { return sourceBand; }
    bool SetDataType(SARSysCnst::DataType input, SARSysCnst::DataType output);

    BandType GetBandType() const { return bandType; }
    std::string GetBandName() const { return bandName; }
    std::string GetBandRootName() const { return description.bandRootName; }
    std::string GetBandCalibrationTypeAndPolarization() const { return calibrationAndPolarization; }  // "Sigma0_VV"; empty if not detected
    std::string GetMeasurementFileName() const { return description.measurementFileName; }
    std::string GetPolarization() const { return description.polarization; }
    std::string GetProductType() const { return description.productType; }
    std::string GetStartTime() const { return description.startTime; }
    std::string GetStopTime() const { return description.stopTime; }
    std::string GetSwath() const { return description.swath; }
    std::string GetUnit() const { return description.unit; }
    SARSysCnst::Sensor GetSensorCode() const { return description.sensor; }
    SARSysCnst::DataCoordinate GetDataCoordinate() const { return coordinate; }
    SARSysCnst::DataType GetInputDataType() const { return description.inputDataType; }
    SARSysCnst::DataType GetOutputDataType() const { return description.outputDataType; }
    const SARSysCnst::NoData& GetNoData() const { return description.noData; }
    double GetAzimuthPixelSpacing() const { return description.azimuthPixelSpacing; }
    double GetRangePixelSpacing() const { return description.rangePixelSpacing; }
    double GetStartTimeMJD() const { return startTime; }
    double GetStopTimeMJD() const { return stopTime; }
    bool IsMeasurementDataCalibrated() const { return calibrated; }
    bool GetLog10Scaled() const { return false; }
    bool GetScalingApplied() const { return false; }
    uint64_t GetMissionTakeID() const { return description.missionTakeId; }
    uint64_t GetNumOfLines() const { return description.numberOfLines; }
    uint64_t GetNumOfSamples() const { return description.numberOfSamples; }
    uint64_t GetSliceNumber() const { return description.sliceNumber; }
    TiePointGeocoding* GetTiePointGeocoding() const { return description.tiePointGeocoding; }
    IRaster* GetSourceRaster() const;  // the caller releases it
    ImageInputStream* GetImageInputStream() const { return stream.get(); }

    bool IsTileDimensionSet() const { return tiles.IsSet(); }
    void GetTileDimension(uint64_t& width, uint64_t& height) const { width = tiles.tileWidth, height = tiles.tileHeight; }
    bool PartialTileExistsInColumn() const { return tiles.PartialWidth() != 0; }
    bool PartialTileExistsInRow() const { return tiles.PartialHeight() != 0; }
    uint64_t GetPartialTileSizeCol() const { return tiles.PartialWidth(); }
    uint64_t GetPartialTileSizeRow() const { return tiles.PartialHeight(); }
    uint64_t GetMaximumNumOfTilesPerRow() const { return tiles.Columns(); }
    uint64_t GetMaximumNumOfTilesPerColumn() const { return tiles.Rows(); }

    static bool IsAcceptableUnit(const std::string& productType, const std::string& unit);
    static bool IsSLCBand(BandType type) { return type >= Complex && type <= RealPart; }

protected:
    Band();  // for derived classes that fill in the description
    Band(Band* source, BandType type);  // copies the source's metadata; throws std::invalid_argument for a source of type Output

    BandType bandType = NotSet;
    SARBandDescription description;
    std::string bandName, calibrationAndPolarization;
    ComPtr<IRaster> sourceRaster;
    const Band* sourceBand = nullptr;
    SARSysCnst::DataCoordinate coordinate = SARSysCnst::CoordinateRadar;
    TileGrid tiles;
    bool calibrated = false;

private:
    void checkDescription(const char* productType);
    bool createStream(SARSysCnst::RadiometricCalibration calibration) const;

    double startTime = NAN, stopTime = NAN;
    mutable std::unique_ptr<ImageInputStream> stream;  // created on first use
};

}
