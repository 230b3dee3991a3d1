/*
 * Translates between names and codes of data types, products, calibrations and operators, and
 * checks names of modes, swaths and polarisations. Each table pairs names with codes: codeOf
 * searches it by name, and nameOf searches it by code. The remaining functions compare text with
 * fixed lists or cut a Sentinel-1 product name into its fields. Nothing here keeps state between
 * calls.
 */
#include <algorithm>
#include <array>
#include "sar/foundation/SARUtil.h"
#include "sar/foundation/SARUtilString.h"

inline namespace tessarin {

namespace {

using Names = SARSysCnst;

template<class Code> struct Named {
    const char* name;
    Code code;
};

// Has no complex types, so these have a code but no name.
constexpr Named<SARSysCnst::DataType> dataTypes[] = {
    {Names::PIXEL_DATA_TYPE_DOUBLE, SARSysCnst::DataTypeFloat64}, {Names::PIXEL_DATA_TYPE_FLOAT, SARSysCnst::DataTypeFloat32},
    {Names::PIXEL_DATA_TYPE_INT8, SARSysCnst::DataTypeInt8}, {Names::PIXEL_DATA_TYPE_LONG, SARSysCnst::DataTypeInt32},
    {Names::PIXEL_DATA_TYPE_SHORT, SARSysCnst::DataTypeInt16}, {Names::PIXEL_DATA_TYPE_UINT8, SARSysCnst::DataTypeUInt8},
    {Names::PIXEL_DATA_TYPE_ULONG, SARSysCnst::DataTypeUInt32}, {Names::PIXEL_DATA_TYPE_USHORT, SARSysCnst::DataTypeUInt16}
};

// Searched by name only, so several products may share one data type. A table searched by code
// needs a different code in each row, because nameOf returns the first match.
constexpr Named<SARSysCnst::DataType> productTypes[] = {
    {Names::SAR_PRODUCT_BETA0, Names::PRODUCT_DEFAULT_DT_BETA0}, {Names::SAR_PRODUCT_GAMMA0, Names::PRODUCT_DEFAULT_DT_GAMMA0},
    {Names::SAR_PRODUCT_SIGMA0, Names::PRODUCT_DEFAULT_DT_SIGM0}, {Names::SAR_PRODUCT_DN, Names::PRODUCT_DEFAULT_DT_DN},
    {Names::SAR_PRODUCT_FORESHORTENING, Names::PRODUCT_DEFAULT_DT_FORESHORTENING_RATIO},
    {Names::SAR_PRODUCT_INCIDENT_ANGLE, Names::PRODUCT_DEFAULT_DT_INCIDENT_ANGLE},
    {Names::SAR_PRODUCT_LOOK_ANGLE, Names::PRODUCT_DEFAULT_DT_LOOK_ANGLE},
    {Names::SAR_PRODUCT_SHADOW_MASK, Names::PRODUCT_DEFAULT_DT_SHADOW_MASK},
    {Names::SAR_PRODUCT_SIMULATED_IMAGE, Names::PRODUCT_DEFAULT_DT_SIMULATED_IMAGE},
    {Names::SAR_PRODUCT_TERRAIN_SLOPE, Names::PRODUCT_DEFAULT_DT_TERRAIN_SLOPE}
};

constexpr Named<SARSysCnst::RadiometricCalibration> calibrations[] = {
    {Names::SAR_PRODUCT_BETA0, SARSysCnst::CalibrationBeta0}, {Names::SAR_PRODUCT_DN, SARSysCnst::CalibrationDN},
    {Names::SAR_PRODUCT_GAMMA0, SARSysCnst::CalibrationGamma0}, {Names::SAR_PRODUCT_SIGMA0, SARSysCnst::CalibrationSigma0},
    {Names::CALIBRATION_NONE, SARSysCnst::CalibrationNone}, {Names::STR_NA, SARSysCnst::CalibrationNotApplicable}
};

constexpr Named<SARSysCnst::SAROperator> operators[] = {
    {Names::SAR_OPERATOR_ESD, SARSysCnst::OperatorSpectralDiversity}, {Names::STR_GENERIC, SARSysCnst::OperatorGeneric},
    {Names::SAR_OPERATOR_OIL_SPILL_DETECTION, SARSysCnst::OperatorOilSpillDetection},
    {Names::SAR_OPERATOR_RTF, SARSysCnst::OperatorTerrainFlattening},
    {Names::SAR_OPERATOR_SHIP_DETECTION, SARSysCnst::OperatorShipDetection},
    {Names::SAR_OPERATOR_SHORELINE_DETECTION, SARSysCnst::OperatorShorelineDetection}
};

// The size of the table is deduced, so a new row needs no other change. An unknown name gives -1
// converted to the code type. IsSupportedOperator compares that with OperatorInvalid, so the two
// must stay equal.
template<class Code, size_t count> Code codeOf(const Named<Code> (&list)[count], const char* name) {
    const auto isNamed = [&](const auto& entry) { return SARUtilString::Compare(true, entry.name, name) == 0; };
    const auto found = std::ranges::find_if(list, isNamed);
    return found == std::end(list) ? Code(-1) : found->code;
}

// The result points to a constant of the table or is the fallback itself, so there is nothing to
// release.
template<class Code, size_t count> const char* nameOf(const Named<Code> (&list)[count], Code code, const char* fallback) {
    const auto found = std::ranges::find(list, code, &Named<Code>::code);
    return found == std::end(list) ? fallback : found->name;
}

// Compares exactly, including case, unlike codeOf, which leaves the comparison to
// SARUtilString::Compare.
bool isOneOf(const std::string& text, std::initializer_list<const char*> list) { return std::ranges::find(list, text) != list.end(); }

// The example gives 2021-03-04T05:06:07. Position 8, the T, is skipped. The text must have its 15
// characters, but they are not checked to be digits.
std::string isoTime(const std::string& compact) {  // of 20210304T050607
    const auto part = [&](size_t start, size_t length) { return compact.substr(start, length); };
    return part(0, 4) + "-" + part(4, 2) + "-" + part(6, 2) + "T" + part(9, 2) + ":" + part(11, 2) + ":" + part(13, 2);
}

}

SARSysCnst::DataType SARUtil::GetPixelDataType(const char* name) { return codeOf(dataTypes, name); }

// Several pixel types share one code, so the pixel type cannot be recovered from the result.
SARSysCnst::DataType SARUtil::GetPixelDataType(int pixelType) {
    switch (pixelType) {
    case rstPixelU1: case rstPixelU2: case rstPixelU8: return SARSysCnst::DataTypeUInt8;
    case rstPixelU4: case rstPixelU32: return SARSysCnst::DataTypeUInt32;
    case rstPixelS8: return SARSysCnst::DataTypeInt8;
    case rstPixelU16: return SARSysCnst::DataTypeUInt16;
    case rstPixelS16: return SARSysCnst::DataTypeInt16;
    case rstPixelS32: return SARSysCnst::DataTypeInt32;
    case rstPixelF32: return SARSysCnst::DataTypeFloat32;
    case rstPixelF64: return SARSysCnst::DataTypeFloat64;
    case rstPixelC16: return SARSysCnst::DataTypeComplexInt16;
    case rstPixelC32: return SARSysCnst::DataTypeComplexInt32;
    default: return SARSysCnst::DataTypeInvalid;
    }
}

// Goes through the code: rstPixelU1 becomes DataTypeUInt8 and gets the name of that type, while
// rstPixelC16 becomes DataTypeComplexInt16, which has no row and gives the unknown name.
const char* SARUtil::GetPixelDataTypeString(int pixelType) {
    return nameOf(dataTypes, GetPixelDataType(pixelType), SARSysCnst::PIXEL_DATA_TYPE_UNKNOWN);
}

// Narrower than the list of known types: signed 8 bit, both 32 bit integer types and the complex
// types are refused.
bool SARUtil::IsDataTypeSupportedBySensor(SARSysCnst::DataType type) {
    switch (type) {
    case SARSysCnst::DataTypeFloat32: case SARSysCnst::DataTypeFloat64: case SARSysCnst::DataTypeInt16: case SARSysCnst::DataTypeUInt16:
    case SARSysCnst::DataTypeUInt8: return true;
    default: return false;
    }
}

SARSysCnst::DataType SARUtil::GetSAROutputProductDefaultPixelType(const char* product) { return codeOf(productTypes, product); }

// Despite the name this tests a unit, and is true for a band that holds one component of complex
// data.
bool SARUtil::IsComplexDataType(const std::string& unit) {
    return isOneOf(unit, {Names::UNIT_IMAGINARY, Names::UNIT_INPHASE, Names::UNIT_QUADRATURE, Names::UNIT_REAL});
}

// Other sensors get two empty prefixes, so nothing from an earlier call stays in the arguments.
bool SARUtil::GetSLCInphaseQuadratureBandsPrefix(SARSysCnst::Sensor sensor, std::string& realPrefix, std::string& imaginaryPrefix) {
    const bool isSentinel1 = sensor == SARSysCnst::SensorS1 || sensor == SARSysCnst::SensorSentinel1;
    realPrefix = isSentinel1 ? SARSysCnst::SLC_REAL_BAND_PREFIX : "";
    imaginaryPrefix = isSentinel1 ? SARSysCnst::SLC_IMAGINARY_BAND_PREFIX : "";
    return isSentinel1;
}

SARSysCnst::RadiometricCalibration SARUtil::GetRadiometricCalibrationCode(const char* name) { return codeOf(calibrations, name); }

const char* SARUtil::GetRadiometricCalibrationType(SARSysCnst::RadiometricCalibration calibration) {
    // The table has a row for this code so that STR_NA can be read, but the code is written as
    // STR_UNKNOWN.
    if (calibration == SARSysCnst::CalibrationNotApplicable) return SARSysCnst::STR_UNKNOWN;
    return nameOf(calibrations, calibration, SARSysCnst::STR_UNKNOWN);
}

// Accepts fewer operators than the table holds. Oil spill and shoreline detection give
// OperatorInvalid here, although IsSupportedOperator recognises them. The name must also match
// exactly before the table is searched.
SARSysCnst::SAROperator SARUtil::GetSAROperatorCode(const std::string& name) {
    if (!isOneOf(name, {Names::SAR_OPERATOR_ESD, Names::SAR_OPERATOR_RTF, Names::SAR_OPERATOR_SHIP_DETECTION, Names::STR_GENERIC}))
        return SARSysCnst::OperatorInvalid;
    return codeOf(operators, name.c_str());
}

// The generic operator has a row in the table but does not count as supported when asked for by
// name. If code is given, it is always written, with OperatorInvalid on failure.
bool SARUtil::IsSupportedOperator(const char* name, SARSysCnst::SAROperator* code) {
    auto found = codeOf(operators, name);
    if (found == SARSysCnst::OperatorGeneric) found = SARSysCnst::OperatorInvalid;
    if (code) *code = found;
    return found != SARSysCnst::OperatorInvalid;
}

// An empty name is the sign that the code was not found, so no operator in the table may have an
// empty name. The generic operator is found like the others.
bool SARUtil::IsSupportedOperator(SARSysCnst::SAROperator code, std::string* name) {
    const char* found = nameOf(operators, code, "");
    if (name) *name = found;
    return *found;
}

std::string SARUtil::GetProductSuffix(const std::string& operatorName) {
    return operatorName == SARSysCnst::SAR_OPERATOR_ESD ? SARSysCnst::SAR_OPERATOR_ESD_SUFFIX : "";
}

// The null test must come first, because the pointer is turned into a string. Upper and lower case
// are both accepted.
bool SARUtil::IsValidPolarizationBand(const char* polarization) {
    return polarization && isOneOf(SARUtilString::ToLower(polarization), {"hh", "hv", "vh", "vv", "ch", "cv"});
}

bool SARUtil::IsValidSatellitePassDirection(const std::string& direction) {
    return isOneOf(direction, {Names::PASS_ASCENDING, Names::PASS_DESCENDING});
}

bool SARUtil::IsValidSentinel1AcquisitionMode(const std::string& mode) {
    return isOneOf(mode, {Names::ACQUISITION_MODE_EW, Names::ACQUISITION_MODE_IW, Names::ACQUISITION_MODE_SM, Names::ACQUISITION_MODE_WV});
}

// EW and IW only; SM and WV are valid acquisition modes but not TOPSAR.
bool SARUtil::IsSentinel1TOPSAR(const std::string& mode) { return isOneOf(mode, {Names::ACQUISITION_MODE_EW, Names::ACQUISITION_MODE_IW}); }
bool SARUtil::IsSupportedSentinel1ProductLevel(const std::string& level) { return level == SARSysCnst::PRODUCT_LEVEL1; }

bool SARUtil::IsSupportedDEMInterpolationMethod(const char* method) {
    return SARUtilString::Compare(true, method, SARSysCnst::SUPPORTED_DEM_INTERPOLATION_METHOD_BILINEAR) == 0;
}

// The sensor name only has to begin with one of the two names, and the swath only has to contain a
// beam ID, so longer texts match as well.
bool SARUtil::IsTOPSARProduct(const std::string& swath, const std::string& sensorName) {
    if (!sensorName.starts_with(SARSysCnst::SENSOR_SENTINEL1) && !sensorName.starts_with(SARSysCnst::SENSOR_RS2)) return false;
    return std::ranges::any_of(std::array{Names::S1_BEAM_ID_EW1, Names::S1_BEAM_ID_EW2, Names::S1_BEAM_ID_EW3, Names::S1_BEAM_ID_EW4,
                                          Names::S1_BEAM_ID_EW5, Names::S1_BEAM_ID_IW1, Names::S1_BEAM_ID_IW2, Names::S1_BEAM_ID_IW3},
                               [&](const char* beam) { return swath.find(beam) != std::string::npos; });
}

// What counts as valid depends on the family of the sensor: RCM needs "001", Sentinel-1 a mode or
// a numbered swath, and the other processed sensors an empty code. subSwath stays -1 unless the
// code ends in a swath number.
bool SARUtil::IsValidSwathCode(const std::string& code, SARSysCnst::Sensor sensor, int* subSwath) {
    if (subSwath) *subSwath = -1;
    if (!SARSysCnst::IsProcessed(sensor)) return false;
    const auto family = SARSysCnst::FamilyOf(sensor);
    if (family == SARSysCnst::FamilyRCM) return code == "001";
    if (family != SARSysCnst::FamilySentinel1) return code.empty();
    if (IsValidSentinel1AcquisitionMode(code)) return true;

    // Allows S1 to S6, EW1 to EW5 and IW1 to IW3. "IW3" has one character more than its mode and a
    // digit within the limit, so subSwath becomes 3; "IW4" matches no row.
    constexpr struct { std::string_view mode; char last; } numberedModes[] = {{"S", '6'}, {"EW", '5'}, {"IW", '3'}};
    for (const auto& [mode, last] : numberedModes) {
        // The size is compared first, which keeps back() from being called on an empty code.
        if (code.size() != mode.size() + 1 || !code.starts_with(mode) || code.back() < '1' || code.back() > last) continue;
        if (subSwath) *subSwath = code.back() - '0';
        return true;
    }
    return false;
}

// The fields have fixed positions. In a name that begins with S1A_IW_GRDH_1SDV, the mission is
// S1A, the mode IW, the type GRD, the resolution class H, the level 1, the class S and the
// polarisation DV. The parameter without a name is never written, and on failure none of the
// others is either.
bool SARUtil::DecomposeLevel1SentinelProductNamingConvention(const char* name, std::string& absoluteOrbit, std::string& startTime,
    std::string& stopTime, std::string& dataTakeId, std::string& missionId, std::string& mode, std::string& polarization,
    std::string& processingLevel, std::string& productClass, std::string&, std::string& productType, std::string& productId,
    std::string& resolutionClass) {
    if (!name) return false;
    const std::string text = SARUtilString::TrimOuterBlanks(name);
    // 67 characters reach to the end of the product ID. Anything after them, such as a file
    // extension, is ignored.
    if (text.size() < 67) return false;
    // Only the separators are checked, not the fields. The resolution class at position 10 may
    // itself be an underscore, as in the names of SLC products.
    for (const size_t separator : {3, 6, 11, 16, 32, 48, 55, 62})
        if (text[separator] != '_') return false;
    absoluteOrbit = text.substr(49, 6);
    startTime = isoTime(text.substr(17, 15));
    stopTime = isoTime(text.substr(33, 15));
    dataTakeId = text.substr(56, 6);
    missionId = text.substr(0, 3);
    mode = text.substr(4, 2);
    polarization = text.substr(14, 2);
    processingLevel = text.substr(12, 1);
    productClass = text.substr(13, 1);
    productType = text.substr(7, 3);
    productId = text.substr(63, 4);
    resolutionClass = text.substr(10, 1);
    return true;
}

}
