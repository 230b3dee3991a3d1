#pragma once
#include "frame/api.h"
#include "platform.h"
#include "sar/foundation/GeoPosVector.h"
#include "sar/foundation/PosVector.h"
#include "sar/foundation/SARSysCnst.h"

inline namespace tessarin {

class RSD;

// Functions of the radar code that do not depend on a product: geometry, validation of parameters, sampling of heights.
class TESSARIN_API SARUtil {
public:
    // Heights and pixels for interpolation (ResamplingRaster.h).
    class Raster;
    class ResamplingRaster;

    // Geometry (SARGeometry.cpp). Angles are degrees unless a name says radians; heights and coordinates are metres.
    struct Geo2xyzWGS84 {
        enum EarthModel : int32_t { GRS80 = 0, WGS84 = 1 };
    };

    // The part of the conversion to Earth-centred coordinates that all points of one latitude share.
    struct TESSARIN_API LatitudeTerms {
        double cosine = NAN, radians = NAN, primeVerticalRadius = NAN, sine = NAN;

        LatitudeTerms() = default;
        explicit LatitudeTerms(double latitude) { Init(latitude); }
        void Init(double latitude);  // throws std::invalid_argument outside -90..90
        bool ToXYZ(double height, double longitude, PosVector* out) const;
    };

    // The caller owns the returned point (delete); null for invalid coordinates.
    static bool FromGeo2xyzWGS84(double height, double latitude, double longitude, Geo2xyzWGS84::EarthModel model, PosVector** out);
    static bool FromGeo2xyzWGS84(double height, double latitude, double longitude, PosVector** out);
    static bool FromXYZ2Geo(const PosVector& point, GeoPosVector** out, Geo2xyzWGS84::EarthModel model);
    static bool FromXYZ2Geo(const PosVector& point, GeoPosVector** out);
    static bool GeoToXYZWGS84(double height, double latitude, double longitude, PosVector* out);
    static bool GeodeticRadiansToXYZ(double e2, double height, double longitude, double latitude, double a, double& x, double& y,
                                     double& z);
    static double PrimeVerticalRadius(double e2, double latitudeRadians, double a);

    // The image position of a ground point, and the sensor position at its acquisition (SARImaging.cpp). Indexes start at 0 and may be
    // fractional; times are Modified Julian Dates.
    struct PositionData {
        double azimuthIndex = NAN, rangeIndex = NAN, slantRange = NAN;
        PosVector target, sensor;
    };
    static bool GetRadarImagingGeometryInfo(const RSD& rsd, double height, double latitude, double longitude, PositionData& out);
    static bool GetZeroDopplerTime(const PosVector& target, const RSD& rsd, double& time);
    // box: minimum and maximum latitude, then longitude, of the corners given by lines and samples. Throws std::invalid_argument for null.
    static bool ComputeImageGeographicBoundaryCoordinates(const RSD* rsd, double* box, int64_t lineA, int64_t lineB, int64_t sampleA,
                                                          int64_t sampleB);

    static double ComputeLineTimeIntervalMJD(double seconds);  // in days; NaN unless above 0
    static bool IsValidDopplerFrequency(double frequency) { return !std::isnan(frequency); }
    static bool IsValidFrequency(double frequency, bool allowZero) { return allowZero ? frequency >= 0 : frequency > 0; }
    static bool IsValidImagingDuration(double duration) { return duration > 1e-16; }
    static bool IsValidIncidenceAngleFarRange(double angle) { return angle > 0 && angle < 90; }
    static bool ValidIncidenceAngles(double first, double second) { return first > second && first < 90 && second > 0; }
    static bool IsValidLineSampleValues(int a, int b) { return a >= 2 && b >= 2; }
    static bool IsValidLineSampleValues(int64_t a, int64_t b) { return a >= 2 && b >= 2; }
    static bool IsValidLineSampleValues(size_t a, size_t b) { return a >= 2 && b >= 2; }
    static bool IsValidNumberOfRows(int count) { return count >= 2; }
    static bool IsValidNumberOfRows(int64_t count) { return count >= 2; }
    static bool IsValidNumberOfRows(size_t count) { return count >= 2; }
    static bool IsValidMJD(double time) { return time >= 0; }
    static bool IsValidWaveLength(double length) { return length > 0; }
    static bool ValidateGeodeticImageBoundingBox(double north, double east, double south, double west);

    // Names and codes (SARNames.cpp). If there is no match, codes are -1, and names "unknown", "UNKNOWN" or empty.
    static SARSysCnst::DataType GetPixelDataType(const char* name);  // case-insensitive
    static SARSysCnst::DataType GetPixelDataType(int pixelType);     // of an rstPixelType
    static const char* GetPixelDataTypeString(int pixelType);
    static bool IsDataTypeSupportedBySensor(SARSysCnst::DataType type);
    static SARSysCnst::DataType GetSAROutputProductDefaultPixelType(const char* product);
    static bool IsComplexDataType(const std::string& unit);
    static bool GetSLCInphaseQuadratureBandsPrefix(SARSysCnst::Sensor sensor, std::string& realPrefix, std::string& imaginaryPrefix);

    static SARSysCnst::RadiometricCalibration GetRadiometricCalibrationCode(const char* name);
    static const char* GetRadiometricCalibrationType(SARSysCnst::RadiometricCalibration calibration);

    static SARSysCnst::SAROperator GetSAROperatorCode(const std::string& name);  // case-sensitive; -1 for oil spill and shoreline detection
    static bool IsSupportedOperator(const char* name, SARSysCnst::SAROperator* code);  // case-insensitive; all except "Generic"
    static bool IsSupportedOperator(SARSysCnst::SAROperator code, std::string* name);
    static std::string GetProductSuffix(const std::string& operatorName);

    static bool IsValidPolarizationBand(const char* polarization);
    static bool IsValidSatellitePassDirection(const std::string& direction);
    static bool IsValidSentinel1AcquisitionMode(const std::string& mode);
    static bool IsSentinel1TOPSAR(const std::string& mode);
    static bool IsSupportedSentinel1ProductLevel(const std::string& level);
    static bool IsSupportedDEMInterpolationMethod(const char* method);
    static bool IsTOPSARProduct(const std::string& swath, const std::string& sensorName);
    static bool IsValidSwathCode(const std::string& code, SARSysCnst::Sensor sensor, int* subSwath);  // subSwath: 1 for "IW1", -1 for "IW"

    // The fields of "S1A_IW_GRDH_1SDV_20210304T050607_20210304T050632_036852_04556B_1A2B", times as "2021-03-04T05:06:07".
    // `reserved` is never changed. If the name has another form, returns false and changes none of the strings.
    static bool DecomposeLevel1SentinelProductNamingConvention(const char* name, std::string& absoluteOrbit, std::string& startTime,
        std::string& stopTime, std::string& dataTakeId, std::string& missionId, std::string& mode, std::string& polarization,
        std::string& processingLevel, std::string& productClass, std::string& reserved, std::string& productType, std::string& productId,
        std::string& resolutionClass);

    static bool ComputeTileIndices(size_t rows, size_t columns, size_t tileWidth, size_t tileHeight,
        std::vector<std::pair<size_t, size_t>>& origins);  // column and row of each tile's first pixel
    static bool GetTotalNumOfTiles(int& tileRows, int& tileColumns, int& total, int64_t width, int64_t height, int64_t tileWidth,
        int64_t tileHeight, int64_t tileGridOriginX, int64_t minX, int64_t tileGridOriginY, int64_t minY);

    // source: a value, or an array that is read at `index`. Floating-point values are rounded to seven digits: compare with a tolerance.
    static bool ExtractNoDataValueFromVariant(double& value, const Variant& source, size_t index);
    // The stored dataset of a raster or a dataset: the dataset itself or, if it is computed, the first of its stored sources whose name
    // contains the browse name of the dataset, otherwise the first stored source.
    static bool GetNativeRasterDataset(IRaster* raster, IRasterDataset** native);
    static bool GetNativeRasterDataset(IRasterDataset* dataset, IRasterDataset** native);
    // Whether the links connect the given number of nodes into a single network.
    static bool IsNetworkConnected(const std::vector<std::pair<int64_t, int64_t>>& links, size_t nodeCount);

    // Calendar dates (MJD.cpp): "2021-03-04", and "2021-03-04T05:06:07" to the nearest second. For negative dates and years after 9999 the
    // string is empty and the parts are -1. All pointers may be null.
    static std::string ModifiedJulianDateToGregorianYMD(int64_t date, int* day, int* month, int* year);
    static std::string ModifiedJulianDateToGregorianYMDHMS(double date, double* seconds, int* day, int* hour, int* minute, int* month,
        int* year);
    static bool JulianCalendarDateToJDN(const char*, int64_t& dayNumber) { dayNumber = -1; return false; }  // not supported
};

}
