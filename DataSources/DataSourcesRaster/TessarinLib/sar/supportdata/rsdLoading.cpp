// Loading of support data: the operator's settings, then the values derived from the metadata of the product.
#include <algorithm>
#include <map>
#include "sar/foundation/Band.h"
#include "sar/foundation/OrNull.h"
#include "sar/supportdata/rsd.h"

inline namespace tessarin {

namespace {

constexpr double lightSpeed = 299792458;

// Never destroyed, so that families may register and be used at any time.
auto& families() {
    static auto& creators = *new std::map<SARSysCnst::SensorFamily, RSDFactory::Creator>;
    return creators;
}

bool isUnknown(const std::string& name) { return name.empty() || SARUtilString::Compare(true, name, SARSysCnst::STR_UNKNOWN) == 0; }

}

// A second creator for the same family replaces the first.
RSDFactory::Family::Family(SARSysCnst::SensorFamily family, Creator create) { families()[family] = create; }

// Asks the product's metadata first, then the operator's settings, then the parameters; the first
// supported answer wins. The result is SensorUnsupported when none of them helps.
SARSysCnst::Sensor RSDFactory::FindSensor(const ISARSupportData& supportData, const RSD::AppParameters& appParameters,
                                          RSD::Parameters** parameters) {
    auto sensor = SARSensorUtil::GetSARSensorCode(supportData.GetSensorCode());
    if (sensor == SARSysCnst::SensorUnsupported) sensor = SARSensorUtil::GetSARSensorCode(appParameters);
    if (sensor == SARSysCnst::SensorUnsupported && parameters && *parameters)
        sensor = SARSensorUtil::GetSARSensorCode(**parameters, nullptr);
    return sensor;
}

// Uses the creator registered for the sensor's family and returns null if there is none.
RSD* RSDFactory::NewRSD(const ISARSupportData& supportData, RSD::AppParameters& appParameters, RSD::Parameters** parameters) {
    return orNull([&] {
        const auto family = families().find(SARSysCnst::FamilyOf(FindSensor(supportData, appParameters, parameters)));
        return family == families().end() ? nullptr : family->second(supportData, appParameters, parameters);
    });
}

// Clears the caller's pointer before the object is destroyed, so a second call finds null and does
// nothing.
bool RSDFactory::DeleteRSD(RSD** rsd) {
    if (rsd) delete std::exchange(*rsd, nullptr);
    return true;
}

// Ensures that the settings name a platform, reads them into the members and only then takes
// *parameters over. On failure the caller still owns *parameters, though appParameters may have
// gained a platform.
bool RSD::LoadMetadata(const ISARSupportData& supportData, AppParameters& appParameters, Parameters** parameters) {
    auto& texts = appParameters.textParameters;
    // A platform set by the operator wins; it is checked later, in SetProcessParameters.
    if (!texts.contains(SARSysCnst::SENSOR_PLATFORM)) {
        std::string name = supportData.GetSensorName();
        if (isUnknown(name)) name = SARSensorUtil::GetSARSensorName(appParameters);
        if (isUnknown(name) && parameters && *parameters) name = SARSensorUtil::GetSARSensorName(**parameters, nullptr);
        if (SARSensorUtil::IsSupportedSARSensor(name.c_str()) == SARSysCnst::SensorUnsupported) return false;
        texts[SARSysCnst::SENSOR_PLATFORM] = name;
    }
    if (const auto type = texts.find(SARSysCnst::PRODUCT_TYPE_SLC); type != texts.end() && type->second == "SLC") isSLC = true;
    if (!SetApplicationSpecificParameters(appParameters.applicationSpecificParameters) || !SetProcessParameters(appParameters))
        return false;
    // Must stay last, so that a failure above leaves the parameters with the caller. appParameters
    // may lie inside *parameters; that object changes owner without being copied, so the reference
    // stays valid.
    if (parameters) operatorParameters.reset(std::exchange(*parameters, nullptr));
    return true;
}

bool RSD::SetApplicationSpecificParameters(const std::map<std::wstring, std::wstring>& parameters) {
    for (const auto& [key, value] : parameters)
        if (!key.empty() && !value.empty()) applicationSpecificParameters[key] = value;
    return true;
}

// Fields are stored as they are read, so a false result leaves the earlier ones changed. An absent
// number keeps the member's value, whereas an absent flag counts as false.
bool RSD::SetProcessParameters(const AppParameters& from) {
    const auto text = [&](const char* key) {
        const auto found = from.textParameters.find(key);
        return found == from.textParameters.end() ? nullptr : &found->second;
    };
    // An absent key counts as success; a present one is judged by store. So a scene height of 1
    // fails, 2 passes, and none at all passes too.
    const auto number = [&](const char* key, auto&& store) {
        const auto found = from.numericParameters.find(key);
        return found == from.numericParameters.end() || store(found->second);
    };
    const auto flag = [&](const char* key) {
        const auto* value = text(key);
        return value && SARUtilString::Compare(true, *value, "true") == 0;
    };

    if (!from.productLevel.empty()) productLevel = from.productLevel;
    noData = from.noData;
    datasetIdentifier = from.datasetIdentifier;
    operatorName = from.operatorName.empty() ? SARSysCnst::STR_GENERIC : from.operatorName;
    operatorCode = SARUtil::GetSAROperatorCode(operatorName);

    number(SARSysCnst::INPUT_DATA_COORDINATE_INT,
           [&](int64_t value) { inputDataCoordinate = SARSysCnst::DataCoordinate(value); return true; });
    if (!number(SARSysCnst::INPUT_SCENE_HEIGHT_INT, [&](int64_t value) { return (sceneHeight = value) >= 2; })) return false;
    if (!number(SARSysCnst::INPUT_SCENE_WIDTH_INT, [&](int64_t value) { return (sceneWidth = value) >= 2; })) return false;
    applyGeoid = flag(SARSysCnst::APPLY_GEOID);
    number(SARSysCnst::PIXEL_DATA_TYPE, [&](int64_t value) { pixelDataType = SARUtil::GetPixelDataType(int(value)); return true; });
    if (pixelDataType == SARSysCnst::DataTypeInvalid) return false;
    number(SARSysCnst::PIXEL_DATA_TYPE_OUTPUT,
           [&](int64_t value) { outputPixelDataType = SARUtil::GetPixelDataType(int(value)); return true; });
    // An invalid input type is an error, but an invalid output type falls back to Float32.
    if (outputPixelDataType == SARSysCnst::DataTypeInvalid) outputPixelDataType = SARSysCnst::DataTypeFloat32;
    // Any other method is ignored, and demInterpolationMethod keeps its value.
    if (const auto* method = text(SARSysCnst::DEM_INTERPOLATION_METHOD);
        method && SARUtilString::Compare(true, *method, SARSysCnst::INTERPOLATION_METHOD_BILINEAR) == 0)
        demInterpolationMethod = *method;

    if (const auto* calibration = text(SARSysCnst::REQUESTED_CALIBRATION_TYPE))
        calibrationTypeOfCalibratedData = requestedCalibrationType = SARUtil::GetRadiometricCalibrationCode(calibration->c_str());
    measurementDataCalibrationRequired = flag(SARSysCnst::MEASUREMENT_DATA_CALIBRATION_REQUIRED);
    measurementDataCalibrated = flag(SARSysCnst::MEASUREMENT_DATA_CALIBRATED);
    requiredMeasurementData = flag(SARSysCnst::REQUIRED_MEASUREMENT_DATA);
    if (const auto* name = text(SARSysCnst::SENSOR_PLATFORM); name && !name->empty()) {
        platform = *name;
        if (!SetSensorCode()) return false;
    }
    if (requiredMeasurementData && measurementDataCalibrationRequired && requestedCalibrationType == SARSysCnst::CalibrationInvalid)
        return false;
    requiredTerrainData = flag(SARSysCnst::REQUIRED_TERRAIN_DATA);

    // emplace refuses a key that is already there, so reading the same named rasters twice into
    // one object fails.
    for (const auto& [key, raster] : from.inputRastersByName)
        if (key.empty() || raster.first.empty() || !raster.second || !inputRastersByName.emplace(key, raster).second) return false;
    return true;
}

bool RSD::RevalidateInputs() {
    inputsValidated = false;
    return ValidateInputs(true);
}

bool RSD::ValidateInputs(bool) {
    // Retried from the name, for objects whose operatorName was set without SetProcessParameters.
    if (operatorCode == SARSysCnst::OperatorInvalid) operatorCode = SARUtil::GetSAROperatorCode(operatorName);
    // Some of these steps fill members as they check, such as averagePRF and the four corners, and
    // the chain stops at the first failure.
    return referenceRange >= tiny && operatorCode != SARSysCnst::OperatorInvalid && ComputeAveragePRF() && GetFirstAndLastNearFarLatLon() &&
           ValidateNumberOfLinesAndSamples() && ValidateProductType() && SetValidSourceBandInformation();
}

bool RSD::Init(bool revalidate) {
    // After a success, another pass would scale the units below again: 5.405e9 has become 5.405
    // and would become 5.405e-9.
    if (initialized) return true;
    if (!ValidateInputs(revalidate)) return false;
    SetSupportedDEMs();
    SetAverageTerrainHeight();
    firstLineTime = startTime;
    lastLineTime = stopTime;

    if (!(radarFrequency > 0)) return false;
    // Has to be worked out before radarFrequency is scaled: 299792458 / 5.405e9 = 0.0555 m.
    waveLength = lightSpeed / radarFrequency;
    waveLengthInverse = 1 / waveLength;
    if (!(waveLength > 0) || !(waveLengthInverse >= tiny)) return false;
    rangeSamplingRate *= 1e-6;
    radarFrequency *= 1e-9;
    // Half the speed of light, because slantRangeTime covers the way out and back: 0.0053 s gives
    // about 794450 m.
    slantRangeToFirstPixel = slantRangeTime * (lightSpeed / 2);

    // The order matters: the orbit vectors need the first line's time. SetFirstAndLastLineTimeMJD
    // reads startTimeMJD and stopTimeMJD before SetStartAndEndTimeMJDs runs here, so they must
    // hold values by then.
    initialized = SetAscendingNodeTime() && SetAverageAzimuthAndRangePixelSpacings() && SetFirstAndLastLineTimeMJD() &&
                  SetNearAndFarIncidenceAngle() && SetOrbitStateVectors() && SetStartAndEndTimeMJDs() && SetCenterLatLonAndCenterHeading();
    return initialized;
}

// Returns whether the sensor is supported, not whether it has DEMs: a supported sensor outside the
// Sentinel-1 family gives an empty list and true.
bool RSD::SetSupportedDEMs() {
    supportedDEMs.clear();
    if (SARSysCnst::FamilyOf(sensorCode) == SARSysCnst::FamilySentinel1)
        for (const char* name : {SARSysCnst::SUPPORTED_DEM_TYPE_ACE25_MIN, SARSysCnst::SUPPORTED_DEM_TYPE_ACE30,
                                 SARSysCnst::SUPPORTED_DEM_TYPE_ASTER_1_SEC_GDEM, SARSysCnst::SUPPORTED_DEM_TYPE_GETASSE30,
                                 SARSysCnst::SUPPORTED_DEM_TYPE_SRTM_1_SEC_HGT, SARSysCnst::SUPPORTED_DEM_TYPE_SRTM_1_SEC_GRID,
                                 SARSysCnst::SUPPORTED_DEM_TYPE_SRTM_3_SEC})
            supportedDEMs[name] = name;
    return SARSensorUtil::IsSupportedSARSensor(sensorCode);
}

}
