// The radar support data of one product: everything that operators need to know about an image, whatever satellite acquired it.
#pragma once
#include "sar/metadata/CoordinateConversion.h"
#include "sar/supportdata/parameters.h"
#include "sar/supportdata/records.h"

inline namespace tessarin {

class Band;
class ISARSupportData;
class ITerrainModel;
class TiePointGeocoding;
class TiePointGrid;
namespace MetadataUtil {
class StateVectorNode;
}

// Created by RSDFactory. Times are UTC strings and Modified Julian Dates in days, lengths are in metres, angles in degrees and frequencies
// in hertz, unless stated otherwise. Unknown values are NaN, -1, null or an empty string. Setters return whether they accepted the value;
// a rejected one changes nothing unless stated otherwise. Returned pointers remain owned by the support data.
class TESSARIN_API RSD : public RSDRecords {
public:
    using AppParameters = RSDAppParameters;
    using Parameters = RSDParameters;
    class GeoLocationGrid;  // GeoLocationGrid.h

    enum PolarizationBand : int32_t {
        PolarizationC2, PolarizationC3, PolarizationC4, PolarizationDualHHHV, PolarizationDualHHVV, PolarizationDualVHVV, PolarizationFull,
        PolarizationLCHCP, PolarizationRCHCP, PolarizationT3, PolarizationT4
    };

    class TESSARIN_API SensorSpecificMetadata {
    public:
        virtual ~SensorSpecificMetadata() = default;
    };

    struct SourceBand {
        std::string name;
        std::unique_ptr<Band> band;
    };
    using Swaths = std::map<std::string, std::map<std::string, std::unique_ptr<SwathProcParams>>>;  // by swath, then by key

    virtual ~RSD();
    RSD(const RSD&) = delete;
    RSD& operator=(const RSD&) = delete;

    bool Initialized() const { return initialized; }
    bool RevalidateInputs();

    // Product.
    const std::string& GetAcquisitionMode() const { return acquisitionMode; }
    const std::string& GetDatasetIdentifier() const { return datasetIdentifier; }
    const std::string& GetDataSpecialHandlingInstructions() const { return dataSpecialHandlingInstructions; }
    bool DataRequiredSpecialHandling() const { return dataRequiredSpecialHandling; }
    const std::string& GetDocumentIdentifier() const { return documentIdentifier; }
    const std::string& GetMetadataVersion() const { return metadataVersion; }
    bool IsSameMetadataVersion(const std::string& version) const { return SARUtilString::Compare(true, metadataVersion, version) == 0; }
    bool IsSameMetadataVersion(const RSD& other) const { return IsSameMetadataVersion(other.metadataVersion); }
    const std::string& GetMissionID() const { return missionId; }
    int64_t GetMissionDataTakeID() const { return missionDataTakeId; }
    const std::string& GetPixelValue() const { return pixelValue; }
    const std::string& GetPlatform() const { return platform; }
    const std::string& GetProductID() const { return productId; }
    const std::string& GetProductName() const { return productName; }  // of its file
    const std::string& GetProductType() const { return productType; }
    const std::string& GetSatelliteName() const { return satelliteName; }
    const std::string& GetSecurityClassification() const { return securityClassification; }
    SARSysCnst::Sensor GetSensorCode() const { return sensorCode; }
    int64_t GetSliceNumber() const { return sliceNumber; }
    const std::string& GetSwath() const { return swath; }
    bool IsSLC() const { return isSLC; }
    const std::vector<std::string>& GetMeasurementFileNames() const { return measurementFileNames; }
    size_t GetMeasurementFileNamesVectorSize() const { return measurementFileNames.size(); }
    const std::vector<std::string>& GetPolarizationList() const { return polarizationList; }
    size_t GetPolarizationListSize() const { return polarizationList.size(); }
    const std::string& GetPolarizationString(size_t index) const;
    const std::string& GetPolarizationDataMode() const { return polarizationDataMode; }
    static const std::string& GetPolarizationBandName(PolarizationBand band);
    const std::string& GetMetadata(const std::string& key) const;
    const std::string& GetMetadata(const char* key) const { return key ? GetMetadata(std::string(key)) : SARSysCnst::EMPTY_STR; }
    SensorSpecificMetadata* GetMetadataObject(const std::string& key) const;
    SensorSpecificMetadata* GetMetadataObject(const char* key) const { return key ? GetMetadataObject(std::string(key)) : nullptr; }
    const std::string& GetSensorSpecificMetadata(const char* key) const;  // needs the same pointer, not only an equal key
    bool GetProcessingFlag(bool& value, const std::string& name) const;

    // Operator.
    SARSysCnst::SAROperator GetOperatorCode() const { return operatorCode; }
    const std::string& GetOperatorName() const { return operatorName; }
    Parameters* GetOperatorSpecificParameters() const { return operatorParameters.get(); }
    const std::map<std::wstring, std::wstring>& GetApplicationSpecificParameters() const { return applicationSpecificParameters; }
    bool SetApplicationSpecificParameters(const std::map<std::wstring, std::wstring>& parameters);
    SARSysCnst::DataCoordinate GetInputDataCoordinate() const { return inputDataCoordinate; }
    SARSysCnst::DataType GetOutputDataType(const char* productName) const;
    SARSysCnst::DataType GetOutputPixelDataType() const { return outputPixelDataType; }
    SARSysCnst::DataType GetPixelDataType() const { return pixelDataType; }
    const SARSysCnst::NoData& GetNoData() const { return noData; }
    const std::vector<std::string>& GetRequestedOutputProducts() const { return requestedOutputProducts; }
    void SetRequestedOutputProducts(std::vector<std::string> products) { requestedOutputProducts = std::move(products); }
    double GetBaseTileOverlap() const { return baseTileOverlap; }
    double GetDefaultDEMOverSamplingFactor() const { return defaultDEMOverSamplingFactor; }
    double GetDEMOverSamplingMultiplier() const { return demOverSamplingMultiplier; }

    // Terrain.
    ITerrainModel* GetTerrainModel() const { return terrainModel.get(); }
    bool SetTerrainModel(ITerrainModel** model);  // takes ownership and sets the pointer to null
    bool GetApplyGeoid() const { return applyGeoid; }
    double GetAverageHeight() const { return averageHeight; }
    const std::string& GetDEMName() const { return demName; }
    void SetDEMName(const std::string& name) { demName = name; }
    const std::string& GetDEMInterpolationMethod() const { return demInterpolationMethod; }
    void SetDEMInterpolationMethod(const std::string& method) { demInterpolationMethod = method; }
    const std::map<std::string, std::string>& GetSupportedDEMs() const { return supportedDEMs; }

    // Image size and tiles. Getters with output parameters stop at the first size below 2 and return false.
    int64_t GetNumberOfLines() const { return numberOfLines; }
    int64_t GetNumberOfSamples() const { return numberOfSamples; }
    bool GetNumberOfLinesAndSamples(int64_t& lines, int64_t& samples) const {
        return getBoth(numberOfLines, numberOfSamples, lines, samples);
    }
    bool GetSceneDimension(int64_t& height, int64_t& width) const { return getBoth(sceneHeight, sceneWidth, height, width); }
    bool GetSceneHeight(int64_t& height) const { return (height = sceneHeight) >= 2; }
    bool GetSceneWidth(int64_t& width) const { return (width = sceneWidth) >= 2; }
    size_t GetPreferTileSizeColumn() const { return preferTileSizeColumn; }
    size_t GetPreferTileSizeRow() const { return preferTileSizeRow; }
    bool GetPreferTileSizeSceneDimension(size_t& height, size_t& width) const {
        return getBoth(preferSceneHeightTileSize, preferSceneWidthTileSize, height, width);
    }
    bool GetPreferTileSizeSceneHeight(size_t& height) const { return (height = preferSceneHeightTileSize) >= 2; }
    bool GetPreferTileSizeSceneWidth(size_t& width) const { return (width = preferSceneWidthTileSize) >= 2; }
    double GetOffsetLine() const { return offsetLine; }
    double GetOffsetSample() const { return offsetSample; }
    double GetAzimuthPixelSpacing() const { return azimuthPixelSpacing; }
    double GetRangePixelSpacing() const { return rangePixelSpacing; }
    double GetRangePixelSpacingInverse() const { return rangePixelSpacingInverse; }
    double GetCellHeight() const { return cellHeight; }  // of images in map coordinates, in degrees
    double GetCellWidth() const { return cellWidth; }

    // Timing.
    const std::string& GetStartTime() const { return startTime; }
    const std::string& GetStopTime() const { return stopTime; }
    const std::string& GetFirstLineTime() const { return firstLineTime; }
    const std::string& GetLastLineTime() const { return lastLineTime; }
    double GetStartTimeMJD() const { return startTimeMJD; }
    double GetStopTimeMJD() const { return stopTimeMJD; }
    double GetTimeFirstLineMJD() const { return timeFirstLineMJD; }
    double GetTimeLastLineMJD() const { return timeLastLineMJD; }
    double GetLineTimeIntervalMJD() const { return lineTimeIntervalMJD; }
    double GetLineTimeIntervalMJDInverse() const { return lineTimeIntervalMJDInverse; }
    double GetAzimuthTimeIntervalSeconds() const { return azimuthTimeIntervalSeconds; }
    // Some images contain bursts one below the other, whose times overlap. Returns the first line of the burst that contains a line, and
    // its time; without bursts, those of the image.
    std::pair<int64_t, double> GetBurstStart(int64_t line) const;
    int64_t GetLinesPerBurst() const { return burstTimes.empty() ? 0 : linesPerBurst; }

    // Radar.
    const std::string& GetAntennaPointingDirection() const { return antennaPointingDirection; }
    const List<AntennaPattern>& GetAntennaPatternList() const { return antennaPatterns; }
    size_t GetSizeAntennaPatternList() const { return antennaPatterns.size(); }
    const AntennaPattern* GetAntennaPattern(size_t index) const {
        return index < antennaPatterns.size() ? antennaPatterns[index].get() : nullptr;
    }
    double GetAveragePRF() const { return averagePRF; }
    double GetAzimuthFrequency() const { return azimuthFrequency; }
    virtual double GetAzimuthSteeringRate() const { return NAN; }
    virtual double GetENL() const { return NAN; }  // the equivalent number of looks
    const std::map<std::string, double>& GetAzimuthProcessingBandwidths() const { return azimuthProcessingBandwidths; }  // by swath
    const std::map<std::string, double>& GetRangeProcessingBandwidths() const { return rangeProcessingBandwidths; }
    double GetRadarFrequency() const { return radarFrequency; }  // GHz
    double GetRangeSamplingRate() const { return rangeSamplingRate; }  // MHz
    double GetReferenceRange() const { return referenceRange; }
    double GetSlantRangeTime() const { return slantRangeTime; }  // two-way, in seconds
    double GetSlantRangeToFirstPixel() const { return slantRangeToFirstPixel; }
    double GetSlantRangeFarEdge() const;
    double GetSlantRangeNearEdge() const;
    const std::string& GetSwathProcessingParamsKey() const { return swathProcessingParamsKey; }
    const Swaths& GetSwathProcessingParamsMap() const { return swathProcessingParams; }
    double GetWaveLength() const { return waveLength; }
    double GetWaveLengthInverse() const { return waveLengthInverse; }

    // Doppler. The records, lists and keys depend on the satellite family; null and false if it has none.
    virtual std::unique_ptr<DopplerCentroidCoefficients> GetDopplerCentroidCoefficients(const std::string& key, size_t index) const;
    virtual bool GetDopplerCentroidCoefficientsList(const std::string& key, List<DopplerCentroidCoefficients>& list) const;
    virtual DopplerCentroidEstimate* GetDopplerCentroidEstimate(const std::string& key, size_t index);

    // Orbit.
    int64_t GetAbsoluteOrbit() const { return absoluteOrbit; }
    int64_t GetRelativeOrbit() const { return relativeOrbit; }
    int64_t GetOrbitCycle() const { return orbitCycle; }
    const std::string& GetAscendingNodeTime() const { return ascendingNodeTime; }
    double GetAscendingNodeTimeMJD() const { return ascendingNodeTimeMJD; }
    const std::vector<OrbitStateVector*>& GetOrbitList() const { return orbitList; }
    const OrbitStateVector* GetOrbitStateVector(size_t index) const;
    OrbitStateVectors* GetOrbitStateVectors() const { return orbitStateVectors.get(); }
    bool EnhanceOrbitStateVectors(double start, double end, int margin);
    double GetOrbitInclination() const { return orbitInclination; }
    double GetRevolutionsPerDay() const { return revolutionsPerDay; }
    const std::string& GetSatellitePassDirection() const { return satellitePassDirection; }
    SatellitePassDirection GetSatellitePassDirectionCode() const { return satellitePassDirectionCode; }

    // Geometry.
    double GetFirstNearLatitude() const { return firstNearLatitude; }
    double GetFirstNearLongitude() const { return firstNearLongitude; }
    double GetFirstFarLatitude() const { return firstFarLatitude; }
    double GetFirstFarLongitude() const { return firstFarLongitude; }
    double GetLastNearLatitude() const { return lastNearLatitude; }
    double GetLastNearLongitude() const { return lastNearLongitude; }
    double GetLastFarLatitude() const { return lastFarLatitude; }
    double GetLastFarLongitude() const { return lastFarLongitude; }
    double GetSceneCentreLatitude() const { return sceneCentreLatitude; }
    double GetSceneCentreLongitude() const { return sceneCentreLongitude; }
    double GetSceneHeading() const { return sceneHeading; }
    bool GetFarMidAndNearIncidenceAngle(double& far, double& mid, double& near) const;  // false unless they decrease from far to near
    bool HasImageBeenFlippedLeftRightOrTopBottom() const { return imageFlipped; }
    bool IsNearRangeOnLeft() const { return nearRangeOnLeft; }
    bool IsOrbitOnWest() const { return orbitOnWest; }
    virtual bool GetImageOrientationInformation(bool& flippedLeftRight, bool& flippedTopBottom, SatellitePassDirection& pass,
                                                TimeOrdering& lines, TimeOrdering& samples) const;
    virtual TimeOrdering LineNumbersIncreaseWithAzimuthTime() const { return OrderIncreasing; }
    virtual TimeOrdering SampleNumbersIncreaseWithRangeTime() const { return OrderIncreasing; }
    const GeographicInformation::EllipsoidParameters* GetEllipsoidParameters() const;
    const GeographicInformation::MapProjection* GetMapProjection() const;
    const GeographicInformation::RationalFunctions* GetRationalFunctions() const;

    virtual const GeoLocationGrid* GetGeoLocationGrid() const { return nullptr; }
    virtual size_t GetNumberOfGeoLocationGridPoints() const { return 0; }
    virtual TiePointGeocoding* GetTiePointGeocoding() const { return nullptr; }
    virtual TiePointGrid* GetTiePointGridAzimuthTimeMJD() const { return nullptr; }
    virtual bool GetTiePointGridDimension(size_t& rows, size_t& columns) const { rows = columns = 0; return false; }
    virtual TiePointGrid* GetTiePointGridIncidenceAngle() const { return nullptr; }
    virtual TiePointGrid* GetTiePointGridLatitude() const { return nullptr; }
    virtual TiePointGrid* GetTiePointGridLongitude() const { return nullptr; }
    virtual TiePointGrid* GetTiePointGridSlantRangeTime() const { return nullptr; }  // nanoseconds

    // Conversions between slant and ground range, in the order of azimuth time.
    const std::vector<CoordinateConversion*>& GetCoordinateConversionList() const { return coordinateConversions; }
    size_t GetCoordinateConversionListSize() const { return coordinateConversions.size(); }
    CoordinateConversion* GetCoordinateConversion(size_t index) const;
    virtual double GetCoordinateConversionAzimuthTimeMJD(size_t) const { return NAN; }
    virtual const Numbers& GetCoordConversionGR2SRCoefficients(size_t index) const;
    virtual const Numbers& GetCoordConversionSR2GRCoefficients(size_t index) const;
    bool SlantRangeToGroundRangeCoeffsExist() const { return slantRangeToGroundRangeCoeffsExist; }
    virtual CoordinateConversion* NewCoordinateConversion() const { return nullptr; }  // empty, of the type that the satellite family uses

    // Bands. GetSourceBands: those that operators read, by names such as "Band_001_HH". GetAllSourceBands: all bands, by measurement file,
    // or by the keys of CplxRSD for complex images. GetSourceBandNames: names that also describe the pixels: "Band_001_HH_Amplitude_Beta0".
    const std::map<std::string, Band*>& GetSourceBands() const { return sourceBands; }
    const std::map<std::string, SourceBand>& GetAllSourceBands() const { return allSourceBands; }
    const std::vector<std::string>& GetSourceBandNames() const { return sourceBandNames; }
    const std::vector<ComPtr<IUnknown>>& GetInputRasters() const { return inputRasters; }  // one per polarisation, null if there is none
    const std::map<std::string, std::string>& GetValidSourceBandNames() const { return validSourceBandNames; }
    const std::map<std::string, std::string>& GetValidCalibratedBandNames() const { return validCalibratedBandNames; }
    virtual bool CalibrateInputData() { return true; }
    // Takes ownership of the band. If the key exists and `replace` is not set, returns false, and the band is deleted.
    bool AddSourceBand(const std::string& key, SourceBand band, bool replace = false);
    using MeasurementFiles = std::vector<std::pair<std::string, std::string>>;  // polarisation and file
    const MeasurementFiles& GetMeasurementFiles() const { return measurementFiles; }
    bool SetMeasurementFile(const std::string& polarization, const std::string& file);  // of the first entry with this polarisation

    // Lists. Adding an object takes ownership of it and sets the pointer to null.
    bool AddAntennaPattern(AntennaPattern** pattern);
    bool AddCoordinateConversionObject(CoordinateConversion** conversion);
    bool AddMeasurementFile(const std::string& name);
    bool AddOrbitStateVectorObject(OrbitStateVector** vector);
    bool PopulatePolarizationList(const std::vector<std::string>& polarizations);  // skips empty strings

    // Values, each with its own validation rule.
    bool SetAbsoluteOrbitNumber(int64_t orbit) { return setCount<int64_t>(0, orbit, absoluteOrbit); }
    bool SetAcquisitionMode(const std::string& mode) { return setText(mode, acquisitionMode); }
    bool SetAntennaPointingDirection(const std::string& direction);  // "Left" or "Right"; other values clear it
    bool SetAntennaPointingDirection(const char* direction) { return direction && SetAntennaPointingDirection(std::string(direction)); }
    bool SetAscendingNodeTime(const std::string& utc);
    bool SetAscendingNodeTime();  // converts the string, if there is one
    bool SetAzimuthFrequency(double frequency) { return setIfAbove(0, frequency, azimuthFrequency); }
    virtual bool SetAzimuthSteeringRate(double) { return false; }
    void SetDataRequiredSpecialHandlingTo(bool required) { dataRequiredSpecialHandling = required; }
    bool SetDataSpecialHandlingInstructions(const std::string& text) { dataSpecialHandlingInstructions = text; return true; }
    bool SetDocumentIdentifier(const std::string& identifier) { return setText(identifier, documentIdentifier); }
    bool SetIncidenceAngleMidSwath(double degrees) { return setIfAtLeast(0, degrees, incidenceAngleMidSwath); }
    void SetIsNearRangeOnLeft(bool onLeft) { nearRangeOnLeft = onLeft; }
    bool SetLineSampleOffsetValues(double line, double sample);
    bool SetMetadataVerion(const std::string& version);
    bool SetMissionDataTakeID(int64_t identifier) { missionDataTakeId = identifier; return true; }
    bool SetMissionID(const std::string& mission) { return setText(mission, missionId); }
    virtual bool SetNearAndFarIncidenceAngle();  // validates the existing angles
    bool SetNumberOfLines(int64_t lines) { return setCount<int64_t>(2, lines, numberOfLines); }
    bool SetNumberOfSamples(int64_t samples) { return setCount<int64_t>(2, samples, numberOfSamples); }
    bool SetNumberOfLinesAndSamples(int64_t lines, int64_t samples) { return setBoth(lines, samples, numberOfLines, numberOfSamples); }
    bool SetOperatorName(const std::string& name) { return setText(name, operatorName); }
    bool SetOrbitCycle(int64_t cycle) { return setCount<int64_t>(0, cycle, orbitCycle); }
    bool SetPixelValue(const std::string& value) { pixelValue = value; return !value.empty(); }
    bool SetPolarizationDataMode(const std::string& mode) { polarizationDataMode = mode; return !mode.empty(); }
    bool SetPreferTileSizeColumn(size_t columns) { return setCount<size_t>(2, columns, preferTileSizeColumn); }
    bool SetPreferTileSizeRow(size_t rows) { return setCount<size_t>(2, rows, preferTileSizeRow); }
    bool SetPreferSceneHeightTileSize(size_t height) { return setCount<size_t>(2, height, preferSceneHeightTileSize); }
    bool SetPreferSceneWidthTileSize(size_t width) { return setCount<size_t>(2, width, preferSceneWidthTileSize); }
    bool SetPreferSceneTileSizeDimension(size_t height, size_t width) {
        return setBoth(height, width, preferSceneHeightTileSize, preferSceneWidthTileSize);
    }
    bool SetProcessingFlag(bool value, const std::string& name) { return !name.empty() && (processingFlags[name] = value, true); }
    virtual bool SetProductID(const std::string& identifier) { return setText(identifier, productId); }
    bool SetProductType(const std::string& type) { productType = type; return !type.empty(); }
    bool SetRadarFrequency(double hertz) { return setIfAbove(0, hertz, radarFrequency); }
    bool SetRangeSamplingRate(double hertz) { return setIfAbove(tiny, hertz, rangeSamplingRate); }
    bool SetReferenceRange(double range) { return setIfAtLeast(tiny, range, referenceRange); }
    bool SetRelativeOrbitNumber(int64_t orbit) { relativeOrbit = orbit; return true; }
    bool SetSatellitePassDirection(const std::string& direction);  // case-insensitive; unknown values clear it
    bool SetSceneDimension(int64_t height, int64_t width) { return setBoth(height, width, sceneHeight, sceneWidth); }
    bool SetSceneHeight(int64_t height) { return setCount<int64_t>(2, height, sceneHeight); }
    bool SetSceneWidth(int64_t width) { return setCount<int64_t>(2, width, sceneWidth); }
    bool SetSecurityClassification(const std::string& classification) { return setText(classification, securityClassification); }
    bool SetSensorCode();  // from the platform
    bool SetSensorSpecificMetadata(const char* key, const char* value, bool replace = true);  // by the key's address, not its characters
    bool SetSlantRangeTime(double seconds) { return setIfAbove(1e-10, seconds, slantRangeTime); }
    bool SetSliceNumber(int64_t number) { return setCount<int64_t>(1, number, sliceNumber); }
    bool SetStartAndEndTimes(const std::string& start, const std::string& stop);  // clears both if they are not a valid interval
    virtual bool SetSwath(const std::string& name) { return setText(name, swath); }
    virtual bool SetZeroDopplerMinusAcqTime(double) { return false; }

    // The means of both lists; NaN and false if one is empty or contains an invalid spacing.
    static bool ComputePixelSpacing(double& azimuth, double& range, const Numbers& azimuthList, const Numbers& rangeList);

protected:
    friend class RSDFactory;
    RSD();

    // Loading calls LoadMetadata, then Init; if one returns false, the object is unusable. Overrides of LoadMetadata first call this one.
    virtual bool LoadMetadata(const ISARSupportData& supportData, AppParameters& appParameters, Parameters** parameters);
    virtual bool Init(bool revalidate);
    virtual bool ValidateInputs(bool revalidate);
    bool SetProcessParameters(const AppParameters& appParameters);
    bool SetSupportedDEMs();

    // Steps of loading that satellite families may override.
    virtual bool ComputeAverageLooks() { return false; }
    virtual bool ComputeAveragePRF();
    virtual bool ImageCouldPotentiallyBeFlipped(const std::string&) const { return false; }
    virtual bool PopulateFirstAndLastNearFarLatLon() { return PopulateFirstAndLastNearFarLatLonFromForwardProjection(); }
    bool PopulateFirstAndLastNearFarLatLonFromForwardProjection();  // needs a terrain model
    bool GetFirstAndLastNearFarLatLon();  // fills the corners and checks them
    virtual bool SetAverageAzimuthAndRangePixelSpacings();
    virtual bool SetAverageTerrainHeight();
    virtual bool SetCenterLatLonAndCenterHeading() { return false; }
    virtual bool SetDefaultParameters() { return true; }
    virtual bool SetFirstAndLastLineTimeMJD();
    virtual bool SetImageIsFlippedLeftRightOrTopBottom() { imageFlipped = false; return true; }
    virtual bool SetOrbitStateVectors();
    virtual bool SetSourceBands(const std::string& separator);  // the separator surrounds polarisations in file names
    // The measurement file of a polarisation, null if there is none.
    virtual const std::string* FindMeasurementFile(const std::string& polarization, const std::string& separator) const;
    bool AddOrbitStateVector(const MetadataUtil::StateVectorNode* vector);  // adds a copy; false if it is incomplete
    bool SetSideOfOrbit(const std::string& lookSide, const std::string& passDirection);  // sets orbitOnWest and nearRangeOnLeft (north up)
    virtual bool SetStartAndEndTimeMJDs();
    virtual bool SetValidSourceBandInformation() { return true; }
    // Moves the rasters out of the parameters: one for each polarisation, and those of the terrain model. All others are released.
    bool SetupDataLinks(AppParameters& appParameters);

    virtual bool ValidateAntennaPointingDirection() { return true; }
    virtual bool ValidateDataReqSpecialHandlingSettings();
    bool ValidateDocumentIdentifier() const { return !documentIdentifier.empty(); }
    bool ValidateNumberOfLinesAndSamples();
    virtual bool ValidatePixelValue() const { return !pixelValue.empty(); }
    virtual bool ValidateProductID() const { return !productId.empty(); }
    virtual bool ValidateProductType() { return !productType.empty(); }
    bool ValidateSatellitePassDirection() const { return SARUtil::IsValidSatellitePassDirection(satellitePassDirection); }
    bool ValidateSecurityClassificationString() const { return !securityClassification.empty(); }

    void putSourceBand(const std::string& name, Band* band);  // deletes the replaced band if the bands are owned
    void clearSourceBands();

    // Settings of the operator.
    bool applyGeoid = false;
    bool requiredMeasurementData = true, measurementDataCalibrated = false, measurementDataCalibrationRequired = false;
    bool requiredTerrainData = true;
    double baseTileOverlap = 0.1, defaultDEMOverSamplingFactor = 1, demOverSamplingMultiplier = 1.5;
    SARSysCnst::NoData noData, auxiliaryNoData;
    SARSysCnst::RadiometricCalibration calibrationTypeOfCalibratedData = SARSysCnst::CalibrationInvalid;
    SARSysCnst::RadiometricCalibration requestedCalibrationType = SARSysCnst::CalibrationInvalid;
    SARSysCnst::DataType pixelDataType = SARSysCnst::DataTypeInvalid, outputPixelDataType = SARSysCnst::DataTypeInvalid;
    SARSysCnst::DataCoordinate inputDataCoordinate = SARSysCnst::CoordinateRadar;
    SARSysCnst::SAROperator operatorCode = SARSysCnst::OperatorInvalid;
    std::map<std::string, SARSysCnst::DataType> outputDataTypes;  // by output product
    std::map<std::string, std::pair<std::string, ComPtr<IUnknown>>> inputRastersByName;
    std::vector<std::string> requestedPolarizations, requestedOutputProducts;
    std::map<std::wstring, std::wstring> applicationSpecificParameters;
    std::unique_ptr<Parameters> operatorParameters;
    std::string demName, demInterpolationMethod = SARSysCnst::INTERPOLATION_METHOD_DEM_DEFAULT;
    std::map<std::string, std::string> supportedDEMs;
    std::unique_ptr<ITerrainModel> terrainModel;

    // State.
    bool inputsValidated = false, initialized = false, dopplerCentroidsValidated = false, dopplerRatesValidated = false;

    // Product.
    std::string acquisitionMode, datasetIdentifier, dataSpecialHandlingInstructions, documentIdentifier, metadataVersion, missionId;
    std::string operatorName, outputPixels, pixelValue, platform, polarizationDataMode, productDescription, productId, productLevel;
    std::string productName, productRootFolder, productType, sampleType, satelliteName, swath;
    std::string securityClassification = SARSysCnst::SECURITY_CLASSIFICATION_UNCLASSIFIED;
    SARSysCnst::Sensor sensorCode = SARSysCnst::SensorUnsupported;
    bool dataRequiredSpecialHandling = false, isSLC = false, isGroundRange = false;
    int64_t missionDataTakeId = -1, sliceNumber = -1, numberOfSubswaths = 1;
    std::vector<std::string> measurementFileNames, polarizationList;
    MeasurementFiles measurementFiles;
    std::map<std::string, bool> processingFlags;
    std::map<std::string, std::string> metadataTexts;
    std::map<std::string, SensorSpecificMetadata*> metadataObjects;  // not owned
    std::map<std::string, std::unique_ptr<SensorSpecificMetadata>> ownedSensorObjects;
    std::map<const char*, std::string> sensorSpecificMetadata;

    // Image.
    int64_t numberOfLines = -1, numberOfSamples = -1, sceneHeight = -1, sceneWidth = -1;
    size_t preferTileSizeColumn = 4096, preferTileSizeRow = 1024, preferSceneHeightTileSize = 1024, preferSceneWidthTileSize = 4096;
    double offsetLine = 0, offsetSample = 0;
    Numbers azimuthPixelSpacings, rangePixelSpacings;  // one per measurement
    double azimuthPixelSpacing = NAN, rangePixelSpacing = NAN, rangePixelSpacingInverse = NAN;
    double cellHeight = NAN, cellWidth = NAN;

    // Timing.
    std::string startTime, stopTime, firstLineTime, lastLineTime;
    double startTimeMJD = NAN, stopTimeMJD = NAN, timeFirstLineMJD = NAN, timeLastLineMJD = NAN;
    double azimuthTimeIntervalSeconds = NAN, lineTimeIntervalMJD = NAN, lineTimeIntervalMJDInverse = NAN;
    int64_t linesPerBurst = 0;
    Numbers burstTimes;  // of their first lines

    // Radar. Frequency and sampling rate are in hertz while loading.
    std::string antennaPointingDirection;
    List<AntennaPattern> antennaPatterns;
    double azimuthFrequency = NAN, radarFrequency = NAN, rangeSamplingRate = NAN, referenceRange = NAN, slantRangeTime = NAN;
    double averagePRF = NAN, slantRangeToFirstPixel = NAN, waveLength = NAN, waveLengthInverse = NAN;
    std::vector<std::pair<std::string, double>> pulseRepetitionFrequencies;  // by swath or beam
    std::map<std::string, double> azimuthProcessingBandwidths, rangeProcessingBandwidths;
    std::map<std::string, std::pair<size_t, size_t>> averageLooksPerSwath;  // azimuth, range
    size_t averageAzimuthLooks = 0, averageRangeLooks = 0;
    Swaths swathProcessingParams;
    std::string swathProcessingParamsKey;

    // Doppler, by polarisation or swath.
    std::map<std::string, std::unique_ptr<DopplerCentroid>> dopplerCentroidMap;
    std::map<std::string, std::unique_ptr<DopplerRate>> dopplerRateMap;
    std::map<std::string, List<DopplerCentroidEstimate>> dcEstimateMap;

    // Orbit.
    int64_t absoluteOrbit = -1, relativeOrbit = -1, orbitCycle = -1;
    std::string ascendingNodeTime, satellitePassDirection;
    double ascendingNodeTimeMJD = NAN, orbitInclination = NAN, revolutionsPerDay = NAN, platformHeading = NAN;
    SatellitePassDirection satellitePassDirectionCode = PassUnknown;
    std::vector<OrbitStateVector*> orbitList;
    std::unique_ptr<OrbitStateVectors> orbitStateVectors;

    // Geometry.
    bool imageFlipped = false, nearRangeOnLeft = true, orbitOnWest = true, slantRangeToGroundRangeCoeffsExist = false;
    double firstFarLatitude = NAN, firstFarLongitude = NAN, firstNearLatitude = NAN, firstNearLongitude = NAN;
    double lastFarLatitude = NAN, lastFarLongitude = NAN, lastNearLatitude = NAN, lastNearLongitude = NAN;
    double incidenceAngleMidSwath = NAN, incidenceAngleFarRange = NAN, incidenceAngleNearRange = NAN;
    double sceneHeading = NAN, sceneReverseHeading = NAN, sceneCentreLatitude = NAN, sceneCentreLongitude = NAN;
    double averageHeight = NAN;
    std::map<std::string, double> terrainHeightInputs;  // by UTC time
    std::map<std::string, std::pair<double, double>> terrainHeightsByTime;  // time and height
    std::vector<CoordinateConversion*> coordinateConversions;
    std::unique_ptr<ImageGenerationParameters> imageGenerationParameters;
    std::unique_ptr<ImageReferenceAttributes> imageReferenceAttributes;
    std::unique_ptr<SceneAttributes> sceneAttributes;
    std::unique_ptr<SourceAttributes> sourceAttributes;

    // Bands.
    bool ownsSourceBands = true;  // otherwise allSourceBands owns the bands in sourceBands
    std::map<std::string, Band*> sourceBands;
    std::map<std::string, SourceBand> allSourceBands;
    std::vector<std::string> sourceBandNames;
    std::vector<ComPtr<IUnknown>> inputRasters;
    std::map<std::string, std::string> validSourceBandNames, validCalibratedBandNames;

private:
    template<typename Count> static bool getBoth(Count a, Count b, Count& outA, Count& outB) { return (outA = a) >= 2 && (outB = b) >= 2; }
    template<typename Count> static bool setBoth(Count a, Count b, Count& fieldA, Count& fieldB) {
        return a >= 2 && b >= 2 && (fieldA = a, fieldB = b, true);
    }
    std::unique_ptr<Band> makeSourceBand(size_t measurement, const std::string& file, SARSysCnst::RadiometricCalibration calibration);
};

// Loads the support data of a product. Satellite families register themselves.
class TESSARIN_API RSDFactory {
public:
    using Creator = RSD* (*)(const ISARSupportData& supportData, RSD::AppParameters& appParameters, RSD::Parameters** parameters);

    // Null if the product is unusable. On success the result owns *parameters, which is set to null. That may also happen on failure: the
    // parameters are then deleted, with their support data and settings.
    static RSD* NewRSD(const ISARSupportData& supportData, RSD::AppParameters& appParameters, RSD::Parameters** parameters);
    static bool DeleteRSD(RSD** rsd);  // sets the pointer to null

    // Registers a satellite family. A class whose constructor is not public declares RSDFactory as a friend:
    //     static const RSDFactory::Family family{SARSysCnst::FamilyRCM, &RSDFactory::Load<RSDRCM>};
    struct TESSARIN_API Family {
        Family(SARSysCnst::SensorFamily family, Creator create);
    };
    template<class Sensor>
    static RSD* Load(const ISARSupportData& supportData, RSD::AppParameters& appParameters, RSD::Parameters** parameters) {
        std::unique_ptr<RSD> rsd(new Sensor);
        return rsd->LoadMetadata(supportData, appParameters, parameters) && rsd->Init(true) ? rsd.release() : nullptr;
    }
    static SARSysCnst::Sensor FindSensor(const ISARSupportData& supportData, const RSD::AppParameters& appParameters,
                                         RSD::Parameters** parameters);
};

class TESSARIN_API CoordinateConversionFactory {
public:
    static CoordinateConversion* NewCoordinateConversion(const RSD* rsd);  // null for null, and for families without conversions
    static bool DeleteCoordinateConversion(CoordinateConversion** conversion);  // sets the pointer to null
};

}
