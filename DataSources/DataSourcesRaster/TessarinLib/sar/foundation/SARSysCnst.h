/*
 * Gathers the fixed vocabulary of the radar code in one class that is never instantiated:
 * enumerations with two compile-time functions over sensors, then texts, numbers, limits and
 * NoData values. A sensor number goes through FamilyOf() to its family, and the family is an index
 * into SENSOR_FAMILIES, so the order of these three has to be kept in step. Many texts are
 * property keys or values that are matched by content, which makes their spelling and case part of
 * the contract. The includes at the end follow the class because a nested class can be defined
 * outside it only once SARSysCnst is complete.
 */
#pragma once
#include <cstdint>
#include <limits>
#include <string>
#include "frame/api.h"

// Members of an inline namespace can be named with or without `tessarin::`. The static constexpr
// members of the class are implicitly inline from C++17 on, so several source files can include
// this header without duplicate definitions.
inline namespace tessarin {

// Constants of the radar code: sensors, data types, names, units and limits. Most of the names are for programs outside this project.
class SARSysCnst {
public:
    // There is no state to construct; everything is reached through the class name, as in
    // SARSysCnst::SensorRCM.
    SARSysCnst() = delete;

    // Only declared here, which is enough for pointers and references. Code that uses their
    // members needs the full definitions.
    class MJD;
    class NoData;

    // The sensors of a family are adjacent.
    enum Sensor : int32_t {
        // Numbering runs on from -1, so SensorCapella is 0, SensorICEYE 8, SensorRCM 28 and
        // SensorS1 32. The number in a name is not its value: SensorCapella2 is 1. An enumerator
        // inserted in the middle raises all later values, which matters wherever the numbers are
        // stored or exchanged. One added at the end of a family also needs the upper bound in
        // FamilyOf() moved.
        SensorUnsupported = -1,
        SensorCapella, SensorCapella2, SensorCapella3, SensorCapella4, SensorCapella5, SensorCapella6, SensorCapella7, SensorCapella8,
        SensorICEYE, SensorICEYEConstellation, SensorICEYEX,
        SensorICEYEX1, SensorICEYEX2, SensorICEYEX3, SensorICEYEX4, SensorICEYEX5, SensorICEYEX6, SensorICEYEX7, SensorICEYEX8,
        SensorICEYEX9, SensorICEYEX10, SensorICEYEX11, SensorICEYEX12, SensorICEYEX13, SensorICEYEX14, SensorICEYEX15, SensorICEYEX16,
        SensorICEYEXY,
        SensorRCM, SensorRCM1, SensorRCM2, SensorRCM3,
        SensorS1, SensorSentinel1, SensorS1A, SensorS1B, SensorS1C
    };

    // Values from 0 to 3 index SENSOR_FAMILIES. FamilyUnsupported is -1 and must be ruled out
    // before it is used as an index.
    enum SensorFamily : int32_t { FamilyUnsupported = -1, FamilyCapella, FamilyICEYE, FamilyRCM, FamilySentinel1 };

    // Tests the value against the first and last enumerator of each family, both included.
    // SensorRCM3 is 31: it lies outside 0 to 7 and 8 to 27 but inside 28 to 31, so the result is
    // FamilyRCM. Because the enum has a fixed underlying type, a cast from any int32_t is valid,
    // and a number outside all the ranges, such as 40, ends as FamilyUnsupported.
    static constexpr SensorFamily FamilyOf(Sensor sensor) {
        if (sensor >= SensorCapella && sensor <= SensorCapella8) return FamilyCapella;
        if (sensor >= SensorICEYE && sensor <= SensorICEYEXY) return FamilyICEYE;
        if (sensor >= SensorRCM && sensor <= SensorRCM3) return FamilyRCM;
        if (sensor >= SensorS1 && sensor <= SensorS1C) return FamilySentinel1;
        return FamilyUnsupported;
    }

    // Whether operators accept bands of a sensor. For Capella and Sentinel-1, `sensor` must be the mission, not a single satellite.
    static constexpr bool IsProcessed(Sensor sensor) {
        // Two families pass as a whole, so SensorICEYEX2 and SensorRCM2 give true. SensorS1A gives
        // false although its family is FamilySentinel1, because only SensorS1 and SensorSentinel1
        // are compared by value. SensorUnsupported matches no term and gives false.
        const SensorFamily family = FamilyOf(sensor);
        return family == FamilyICEYE || family == FamilyRCM || sensor == SensorCapella || sensor == SensorS1 || sensor == SensorSentinel1;
    }

    // The enumerators are sorted by name, not by width: DataTypeInt32 is 5 and DataTypeInt8 is 6.
    // Comparing two values with < therefore says nothing about size or precision.
    enum DataType : int32_t {
        DataTypeInvalid = -1,
        DataTypeComplexInt16, DataTypeComplexInt32,
        DataTypeFloat32, DataTypeFloat64,
        DataTypeInt16, DataTypeInt32, DataTypeInt8,
        DataTypeUInt16, DataTypeUInt32, DataTypeUInt8
    };

    // CalibrationBeta0 is 0, so a zero-initialised variable means Beta0 and not "none", and a test
    // for non-zero treats Beta0 as false. The states without a calibration are spread over the
    // range: CalibrationNone is -2, CalibrationInvalid -1 and CalibrationNotApplicable 1.
    enum RadiometricCalibration : int32_t {
        CalibrationNone = -2, CalibrationInvalid, CalibrationBeta0, CalibrationNotApplicable, CalibrationDN, CalibrationGamma0,
        CalibrationSigma0
    };

    // OperatorSpectralDiversity is 0, so only a comparison with OperatorInvalid, or a test for a
    // negative value, tells whether an operator is set.
    enum SAROperator : int32_t {
        OperatorInvalid = -1, OperatorSpectralDiversity, OperatorGeneric, OperatorOilSpillDetection, OperatorTerrainFlattening,
        OperatorShipDetection, OperatorShorelineDetection
    };

    // These codes are not interchangeable with RadiometricCalibration, although both enums convert
    // to int and a mix-up through int compiles. Gamma0 is 5 here and 3 there, Sigma0 is 10 here
    // and 4 there; only Beta0 is 0 in both.
    enum SARProductCode : int32_t {
        ProductNone = -2, ProductInvalid, ProductBeta0,
        // The explicit 3 leaves the value 2 unused. A table indexed by product code needs 13
        // slots, 0 to 12, with a gap at 2, and a loop over the codes has to skip it.
        ProductComplex, ProductSpectralDiversity = 3,  // spectral diversity is computed from complex products
        ProductForeshorteningRatio, ProductGamma0, ProductIncidentAngle, ProductLookAngle, ProductSimulatedImage, ProductShadowMask,
        ProductSigma0, ProductTerrainSlope,
        ProductUncalibrated  // the input of Beta0
    };

    enum DataCoordinate : int32_t {
        // Zero is a real coordinate system, CoordinateEllipsoid, so an unset value must be written
        // as CoordinateUnknown explicitly.
        CoordinateUnknown = -1,
        CoordinateEllipsoid, CoordinateTerrain,  // both in map coordinates: ellipsoid-corrected, terrain-corrected
        CoordinateRadar  // slant or ground range
    };

private:
    using Text = const char*;
    using WideText = const wchar_t*;

public:
    // Sensors, missions and formats.
    static constexpr Text FORMAT_SAFE = "SAFE";
    // These texts are plain character pointers, so == between two of them compares addresses.
    // Compare contents through std::string, std::string_view or strcmp. Equal literals, such as
    // BAND_TYPE_BETA0 and SAR_PRODUCT_BETA0, may or may not share an address. The alias Text is
    // private; code outside the class writes const char* or auto.
    static constexpr Text FORMAT_TIFF = "TIFF";
    static constexpr Text S1_MISSION_ID_S1A = "S1A";
    static constexpr Text S1_MISSION_ID_S1B = "S1B";
    static constexpr Text S1_MISSION_ID_S1C = "S1C";
    // The family is written with a capital letter and the satellites in lower case, so an exact
    // search for "Capella" does not find "capella-radar-2".
    static constexpr Text SENSOR_CAPELLA = "Capella";
    static constexpr Text SENSOR_CAPELLA_RADAR_2 = "capella-radar-2";
    static constexpr Text SENSOR_CAPELLA_RADAR_3 = "capella-radar-3";
    static constexpr Text SENSOR_CAPELLA_RADAR_4 = "capella-radar-4";
    static constexpr Text SENSOR_CAPELLA_RADAR_5 = "capella-radar-5";
    static constexpr Text SENSOR_CAPELLA_RADAR_6 = "capella-radar-6";
    static constexpr Text SENSOR_CAPELLA_RADAR_7 = "capella-radar-7";
    static constexpr Text SENSOR_CAPELLA_RADAR_8 = "capella-radar-8";
    static constexpr Text SENSOR_ICEYE = "ICEYE";
    static constexpr Text SENSOR_ICEYE_CONSTELLATION = "ICEYE-Constellation";
    static constexpr Text SENSOR_ICEYE_X = "ICEYE-X";
    // "ICEYE-X1" is also the beginning of "ICEYE-X10" to "ICEYE-X16", and "ICEYE-X" the beginning
    // of all the numbered names and of "ICEYE-XY". Compare whole names, or try the longer ones
    // first; otherwise satellite 12 is taken for satellite 1.
    static constexpr Text SENSOR_ICEYE_X1 = "ICEYE-X1";
    static constexpr Text SENSOR_ICEYE_X2 = "ICEYE-X2";
    static constexpr Text SENSOR_ICEYE_X3 = "ICEYE-X3";
    static constexpr Text SENSOR_ICEYE_X4 = "ICEYE-X4";
    static constexpr Text SENSOR_ICEYE_X5 = "ICEYE-X5";
    static constexpr Text SENSOR_ICEYE_X6 = "ICEYE-X6";
    static constexpr Text SENSOR_ICEYE_X7 = "ICEYE-X7";
    static constexpr Text SENSOR_ICEYE_X8 = "ICEYE-X8";
    static constexpr Text SENSOR_ICEYE_X9 = "ICEYE-X9";
    static constexpr Text SENSOR_ICEYE_X10 = "ICEYE-X10";
    static constexpr Text SENSOR_ICEYE_X11 = "ICEYE-X11";
    static constexpr Text SENSOR_ICEYE_X12 = "ICEYE-X12";
    static constexpr Text SENSOR_ICEYE_X13 = "ICEYE-X13";
    static constexpr Text SENSOR_ICEYE_X14 = "ICEYE-X14";
    static constexpr Text SENSOR_ICEYE_X15 = "ICEYE-X15";
    static constexpr Text SENSOR_ICEYE_X16 = "ICEYE-X16";
    static constexpr Text SENSOR_ICEYE_XY = "ICEYE-XY";
    // One of three texts for the same mission, next to "S1" and "SENTINEL-1". They differ in more
    // than case, so no simple comparison makes them equal. Support data for mission "S1B" reports
    // "SENTINEL-1".
    static constexpr Text SENSOR_NAME_SENTINEL1 = "Sentinel-1";
    static constexpr Text SENSOR_PLATFORM = "SensorPlatform";
    static constexpr Text SENSOR_RCM = "RCM";
    static constexpr Text SENSOR_RCM1 = "RCM-1";
    static constexpr Text SENSOR_RCM2 = "RCM-2";
    static constexpr Text SENSOR_RCM3 = "RCM-3";
    // This name has no counterpart in Sensor or SensorFamily, so FamilyOf() has no value for it.
    static constexpr Text SENSOR_RS2 = "RS2";
    static constexpr Text SENSOR_S1 = "S1";
    static constexpr Text SENSOR_S1A = "S1A";
    static constexpr Text SENSOR_S1B = "S1B";
    static constexpr Text SENSOR_S1C = "S1C";
    static constexpr Text SENSOR_SENTINEL1 = "SENTINEL-1";
    // Indexed by a supported SensorFamily: FamilyRCM is 2 and gives "RCM". FamilySentinel1 gives
    // the short "S1", not "SENTINEL-1". A new family needs its entry at the matching position, or
    // the names after it shift.
    static constexpr Text SENSOR_FAMILIES[] = {SENSOR_CAPELLA, SENSOR_ICEYE, SENSOR_RCM, SENSOR_S1};  // in the order of SensorFamily
    // The trailing underscore belongs to the prefix and is part of a match against the start of a
    // name.
    static constexpr WideText WC_FORMAT_CAPELLA_C02_PREFIX = L"CAPELLA_C02_";
    static constexpr WideText WC_FORMAT_ICEYE = L"ICEYE";
    static constexpr WideText WC_FORMAT_RCM = L"RCM";
    static constexpr WideText WC_FORMAT_SAFE = L"SAFE";
    static constexpr WideText WC_FORMAT_TIFF = L"TIFF";
    // Wide text, as the property interfaces take it. The same key has to be used for writing and
    // reading; a dataset whose mission was stored under another spelling looks like one without a
    // mission.
    static constexpr WideText WC_IRSD_KEY_SAR_PRODUCT_MISSION_ID = L"SAR_Product_MissionId";

    // Acquisition: modes, pointing and pass directions, and beams.
    static constexpr Text ACQUISITION_MODE_EW = "EW";
    static constexpr Text ACQUISITION_MODE_IW = "IW";
    static constexpr Text ACQUISITION_MODE_SCAN = "Scan";
    // "SM" and "Stripmap", like "Scan" and "Spotlight", belong to different vocabularies: short
    // codes and words. A comparison works only inside the vocabulary that the value came from.
    static constexpr Text ACQUISITION_MODE_SM = "SM";
    static constexpr Text ACQUISITION_MODE_SPOTLIGHT = "Spotlight";
    static constexpr Text ACQUISITION_MODE_STRIPMAP = "Stripmap";
    static constexpr Text ACQUISITION_MODE_WV = "WV";
    static constexpr Text ANTENNA_POINTING_LEFT = "Left";
    static constexpr Text ANTENNA_POINTING_RIGHT = "Right";
    static constexpr Text PASS_ASCENDING = "Ascending";
    static constexpr Text PASS_DESCENDING = "Descending";
    // A beam name is the acquisition mode followed by a number from 1: "EW" has five beams and
    // "IW" three. The first two characters therefore give back the mode, so "IW2" belongs to
    // ACQUISITION_MODE_IW.
    static constexpr Text S1_BEAM_ID_EW1 = "EW1";
    static constexpr Text S1_BEAM_ID_EW2 = "EW2";
    static constexpr Text S1_BEAM_ID_EW3 = "EW3";
    static constexpr Text S1_BEAM_ID_EW4 = "EW4";
    static constexpr Text S1_BEAM_ID_EW5 = "EW5";
    static constexpr Text S1_BEAM_ID_IW1 = "IW1";
    static constexpr Text S1_BEAM_ID_IW2 = "IW2";
    static constexpr Text S1_BEAM_ID_IW3 = "IW3";

    // Polarisations, bands and units.
    static constexpr Text BAND_NAME_CALIBRATED_BETA0_CH = "Beta0_CH";
    // Calibrated names put the calibration first, followed by the polarisation. "Beta0_" and "VH"
    // give "Beta0_VH".
    static constexpr Text BAND_NAME_CALIBRATED_BETA0_CV = "Beta0_CV";
    static constexpr Text BAND_NAME_CALIBRATED_BETA0_HH = "Beta0_HH";
    static constexpr Text BAND_NAME_CALIBRATED_BETA0_HV = "Beta0_HV";
    static constexpr Text BAND_NAME_CALIBRATED_BETA0_VH = "Beta0_VH";
    static constexpr Text BAND_NAME_CALIBRATED_BETA0_VV = "Beta0_VV";
    static constexpr Text BAND_NAME_CALIBRATED_BETA0_XC = "Beta0_CX";
    static constexpr Text BAND_NAME_PREFIX = "Band_";
    // The prefixes end with an underscore, the band types below do not. Appending a polarisation
    // to BAND_TYPE_BETA0 would give "Beta0VH", which matches none of the names above.
    static constexpr Text BAND_NAME_PREFIX_BETA0 = "Beta0_";
    static constexpr Text BAND_NAME_PREFIX_GAMMA0 = "Gamma0_";
    static constexpr Text BAND_NAME_PREFIX_SIGMA0 = "Sigma0_";
    static constexpr Text BAND_TYPE_BETA0 = "Beta0";
    static constexpr Text BAND_TYPE_GAMMA0 = "Gamma0";
    static constexpr Text BAND_TYPE_SIGMA0 = "Sigma0";
    // Uncalibrated names have the opposite order, polarisation first: "VV", an underscore and
    // "Amplitude". POSTFIX_AMPLITUDE and POSTFIX_INTENSITY lack the underscore, so code that joins
    // the parts has to add it.
    static constexpr Text CAPELLA_DEFAULT_BAND_NAME_AMPLITUDE_HH = "HH_Amplitude";
    static constexpr Text CAPELLA_DEFAULT_BAND_NAME_AMPLITUDE_VV = "VV_Amplitude";
    static constexpr Text ICEYE_DEFAULT_BAND_NAME_AMPLITUDE_VV = "VV_Amplitude";
    static constexpr Text POLARIZATION_CH = "CH";
    static constexpr Text POLARIZATION_CV = "CV";
    static constexpr Text POLARIZATION_HH = "HH";
    static constexpr Text POLARIZATION_HV = "HV";
    static constexpr Text POLARIZATION_VH = "VH";
    static constexpr Text POLARIZATION_VV = "VV";
    static constexpr Text POLARIZATION_XC = "XC";
    static constexpr Text POSTFIX_AMPLITUDE = "Amplitude";
    static constexpr Text POSTFIX_INTENSITY = "Intensity";
    static constexpr Text S1_DEFAULT_BAND_NAME_AMPLITUDE_HH = "HH_Amplitude";
    static constexpr Text S1_DEFAULT_BAND_NAME_AMPLITUDE_HV = "HV_Amplitude";
    static constexpr Text S1_DEFAULT_BAND_NAME_AMPLITUDE_VH = "VH_Amplitude";
    static constexpr Text S1_DEFAULT_BAND_NAME_AMPLITUDE_VV = "VV_Amplitude";
    static constexpr Text S1_DEFAULT_BAND_NAME_INTENSITY_HH = "HH_Intensity";
    static constexpr Text S1_DEFAULT_BAND_NAME_INTENSITY_HV = "HV_Intensity";
    static constexpr Text S1_DEFAULT_BAND_NAME_INTENSITY_VH = "VH_Intensity";
    static constexpr Text S1_DEFAULT_BAND_NAME_INTENSITY_VV = "VV_Intensity";
    static constexpr Text SLC_IMAGINARY_BAND_ID = "IM";
    static constexpr Text SLC_IMAGINARY_BAND_PREFIX = "im_";
    static constexpr Text SLC_INPHASE_BAND_ID = "I";
    static constexpr Text SLC_INPHASE_BAND_PREFIX = "i_";
    // This is the name under which a prefix is stored, not a prefix itself; the value above is
    // "i_".
    static constexpr Text SLC_INPHASE_BAND_PREFIX_KEY = "SLCInphaseBandPrefix";
    static constexpr Text SLC_QUADRATURE_BAND_ID = "Q";
    static constexpr Text SLC_QUADRATURE_BAND_PREFIX = "q_";
    static constexpr Text SLC_QUADRATURE_BAND_PREFIX_KEY = "SLCQuadratureBandPrefix";
    static constexpr Text SLC_REAL_BAND_ID = "RL";
    static constexpr Text SLC_REAL_BAND_PREFIX = "rl_";
    // Intensity is the square of amplitude. For a complex pixel with parts 3 and 4 the intensity
    // is 9 + 16 = 25 and the amplitude 5, so a band labelled with the wrong unit is off by a
    // square, not by a constant factor.
    static constexpr Text UNIT_AMPLITUDE = "amplitude";
    static constexpr Text UNIT_IMAGINARY = "imaginary";
    static constexpr Text UNIT_INPHASE = "inphase";
    static constexpr Text UNIT_INTENSITY = "intensity";
    static constexpr Text UNIT_QUADRATURE = "quadrature";
    static constexpr Text UNIT_RATIO = "Ratio";
    static constexpr Text UNIT_REAL = "real";
    static constexpr Text UNIT_UNITLESS = "Unitless";

    // Products and operators.
    static constexpr Text CALIBRATION_NONE = "None";
    // Float32 can hold the output NoData value -9999 exactly, as well as fractions and negative
    // values.
    static constexpr DataType DEFAULT_SAR_OUTPUT_DATA_TYPE = DataTypeFloat32;
    // This number belongs to the raster pixel types and not to DataType, where Float32 is 2 and 9
    // means DataTypeUInt8. Passing one for the other compiles as int32_t but selects a different
    // type. Change it together with DEFAULT_SAR_OUTPUT_DATA_TYPE.
    static constexpr int32_t DEFAULT_SAR_OUTPUT_PIXEL_TYPE = 9;  // rstPixelF32
    static constexpr Text PIXEL_VALUE_COMPLEX = "Complex";
    static constexpr Text PIXEL_VALUE_DETECTED = "Detected";
    static constexpr DataType PRODUCT_DEFAULT_DT_BETA0 = DataTypeFloat32;
    // Digital numbers default to a signed 16-bit type, which ends at 32767; a larger value does
    // not fit.
    static constexpr DataType PRODUCT_DEFAULT_DT_DN = DataTypeInt16;
    static constexpr DataType PRODUCT_DEFAULT_DT_FORESHORTENING_RATIO = DataTypeFloat32;
    static constexpr DataType PRODUCT_DEFAULT_DT_GAMMA0 = DataTypeFloat32;
    static constexpr DataType PRODUCT_DEFAULT_DT_INCIDENT_ANGLE = DataTypeFloat32;
    static constexpr DataType PRODUCT_DEFAULT_DT_LOOK_ANGLE = DataTypeFloat32;
    // The mask is the one product here with an 8-bit default; it cannot hold -9999, the usual
    // output NoData value.
    static constexpr DataType PRODUCT_DEFAULT_DT_SHADOW_MASK = DataTypeUInt8;
    static constexpr DataType PRODUCT_DEFAULT_DT_SIGM0 = DataTypeFloat32;
    static constexpr DataType PRODUCT_DEFAULT_DT_SIMULATED_IMAGE = DataTypeFloat32;
    static constexpr DataType PRODUCT_DEFAULT_DT_TERRAIN_SLOPE = DataTypeFloat32;
    static constexpr Text PRODUCT_LEVEL0 = "Level-0";
    static constexpr Text PRODUCT_LEVEL1 = "Level-1";
    static constexpr Text PRODUCT_LEVEL2 = "Level-2";
    static constexpr Text PRODUCT_TYPE_GCC = "GCC";
    static constexpr Text PRODUCT_TYPE_GCD = "GCD";
    static constexpr Text PRODUCT_TYPE_GEC = "GEC";
    static constexpr Text PRODUCT_TYPE_GEO = "GEO";
    static constexpr Text PRODUCT_TYPE_GRC = "GRC";
    static constexpr Text PRODUCT_TYPE_GRD = "GRD";
    static constexpr Text PRODUCT_TYPE_MLC = "MLC";
    static constexpr Text PRODUCT_TYPE_SLC = "SLC";
    // These identifiers contain spaces, a slash or a hyphen and are compared as whole texts, so
    // "Dual Co/Cross" and "Dual HH-VV" cannot be told apart by their first word.
    static constexpr Text RCM_POLARIZATION_MODE_IDENTIFIER_COMPACT = "Compact";
    static constexpr Text RCM_POLARIZATION_MODE_IDENTIFIER_DUAL_CO_CROSS = "Dual Co/Cross";
    static constexpr Text RCM_POLARIZATION_MODE_IDENTIFIER_DUAL_HH_VV = "Dual HH-VV";
    static constexpr Text RCM_POLARIZATION_MODE_IDENTIFIER_QUAD = "Quad";
    static constexpr Text RCM_POLARIZATION_MODE_IDENTIFIER_SINGLE = "Single";
    static constexpr Text RCM_PRODUCT_FORMAT_GEOTIFF = "GeoTIFF";
    static constexpr Text RCM_PRODUCT_FORMAT_NITF21 = "NITF 2.1";
    // The same texts as the matching PRODUCT_TYPE_ constants, in separate literals. A change to
    // one has to be made in the other, or a product type read under one name stops matching the
    // other.
    static constexpr Text RCM_PRODUCT_TYPE_GCC = "GCC";
    static constexpr Text RCM_PRODUCT_TYPE_GCD = "GCD";
    static constexpr Text RCM_PRODUCT_TYPE_GRC = "GRC";
    static constexpr Text RCM_PRODUCT_TYPE_GRD = "GRD";
    static constexpr Text RCM_PRODUCT_TYPE_MLC = "MLC";
    static constexpr Text RCM_PRODUCT_TYPE_SLC = "SLC";
    // RCM writes "Complex", while SAMPLE_TYPE_COMPLEX below is "COMPLEX". For detected data the
    // words differ too: "Magnitude Detected" against "DETECTED", so ignoring case is not enough to
    // map one set to the other.
    static constexpr Text RCM_SAMPLE_TYPE_COMPLEX = "Complex";
    static constexpr Text RCM_SAMPLE_TYPE_MAGNITUDE_DETECTED = "Magnitude Detected";
    static constexpr Text RCM_SAMPLE_TYPE_MIXED = "Mixed";
    static constexpr Text SAMPLE_TYPE_COMPLEX = "COMPLEX";
    static constexpr Text SAMPLE_TYPE_DETECTED = "DETECTED";
    static constexpr Text SAR_OPERATOR_ESD = "Spectral Diversity";
    // The suffix brings its own underscore, so it is appended directly: "VV" becomes "VV_ESD".
    static constexpr Text SAR_OPERATOR_ESD_SUFFIX = "_ESD";
    static constexpr Text SAR_OPERATOR_OIL_SPILL_DETECTION = "Oil Spill Detection";
    static constexpr Text SAR_OPERATOR_RTF = "Radiometric Terrain Flattening";
    static constexpr Text SAR_OPERATOR_SHIP_DETECTION = "Ship Detection";
    static constexpr Text SAR_OPERATOR_SHORELINE_DETECTION = "Shoreline Detection";
    static constexpr Text SAR_PRODUCT_BETA0 = "Beta0";
    static constexpr Text SAR_PRODUCT_DN = "DN";
    static constexpr Text SAR_PRODUCT_FORESHORTENING = "ForeshorteningRatio";
    static constexpr Text SAR_PRODUCT_GAMMA0 = "Gamma0";
    static constexpr Text SAR_PRODUCT_GEOMETRIC_DISTORTION = "GeometricDistortion";
    static constexpr Text SAR_PRODUCT_INCIDENT_ANGLE = "IncidentAngle";
    static constexpr Text SAR_PRODUCT_LOOK_ANGLE = "LookAngle";
    static constexpr Text SAR_PRODUCT_SHADOW_MASK = "ShadowMask";
    static constexpr Text SAR_PRODUCT_SIGMA0 = "Sigma0";
    static constexpr Text SAR_PRODUCT_SIMULATED_IMAGE = "SimulatedImage";
    static constexpr Text SAR_PRODUCT_TERRAIN_SLOPE = "TerrainSlope";

    // Names of parameters, properties and processing flags.
    static constexpr Text ANTENNA_AZ_ELEMENT_PATTERN_APPLIED = "antennaAzimuthElementPatternApplied";
    static constexpr Text ANTENNA_AZ_PATTERN_APPLIED = "antennaAzimuthPatternApplied";
    static constexpr Text ANTENNA_ELEV_PATTERN_APPLIED = "antennaElevationPatternApplied";
    static constexpr Text APPLY_GEOID = "ApplyGeoid";
    static constexpr Text ATTITUDE_DATA_FILE_USED = "attitudeDataFileUsed";
    // Has the same text as PROCESSING_KEY_BISTATIC_DELAY_CORR_APPLIED further down, so both
    // constants address one entry. SRGR_CONVERSION_APPLIED has such a twin as well. Changing only
    // one of a pair makes a writer and a reader use different keys.
    static constexpr Text BISTATIC_DELAY_CORRECTION_APPLIED = "bistaticDelayCorrectionApplied";
    static constexpr Text DEM_INTERPOLATION_METHOD = "DEMInterpolationMethod";
    static constexpr Text DEM_LIMIT_MAX = "DEMLimitMax";
    static constexpr Text DEM_LIMIT_MIN = "DEMLimitMin";
    static constexpr Text DETECTION_PERFORMED = "detectionPerformed";
    static constexpr Text INPUT_DATA_COORDINATE_INT = "Input_DataCoordinate";
    static constexpr Text INPUT_RADAR_DATASET = "InputRadarDataset";
    static constexpr Text INPUT_SCENE_HEIGHT_INT = "Input_SceneHeight";
    static constexpr Text INPUT_SCENE_WIDTH_INT = "Input_SceneWidth";
    static constexpr Text KEY_GEOMETRIC_DISTORTION_MASKS_OUTPUT_PATH = "GeometricDistortionMasksOutputPath";
    static constexpr Text KEY_GEOMETRIC_DISTORTION_OUTPUT_PATH = "GeometricDistortionOutputPath";
    static constexpr Text KEY_LOCAL_INCIDENT_ANGLE_OUTPUT_PATH = "LocalIncidentAngleOutputPath";
    static constexpr Text KEY_RCM_DOCUMENT_IDENTIFIER = "documentIdentifier";
    static constexpr Text KEY_RCM_PRODUCT_APPLICATION = "productApplication";
    static constexpr Text KEY_RCM_PRODUCT_ID = "productId";
    static constexpr Text KEY_SIMULATED_IMAGE_OUTPUT_PATH = "SimulatedImageOutputPath";
    static constexpr Text KEY_TARGET_PATH = "TargetPath";
    static constexpr Text MEASUREMENT_DATA_CALIBRATED = "MeasurementDataCalibrated";
    static constexpr Text MEASUREMENT_DATA_CALIBRATION_REQUIRED = "MeasurementDataCalibrationRequired";
    static constexpr Text ORBIT_DATA_FILE_USED = "orbitDataFileUsed";
    static constexpr Text OUTPUT_RADAR_DATASET = "OutputRadarDataset";
    static constexpr Text PIXEL_DATA_TYPE = "PixelDataType";
    // The texts give the width in bits while the names follow C types: DOUBLE is "float64", FLOAT
    // "float32" and SHORT "int16".
    static constexpr Text PIXEL_DATA_TYPE_DOUBLE = "float64";
    static constexpr Text PIXEL_DATA_TYPE_FLOAT = "float32";
    static constexpr Text PIXEL_DATA_TYPE_INT8 = "int8";
    // "Long" means 32 bits here. The C++ type long has 64 bits on many platforms, so int32_t is
    // the type that matches.
    static constexpr Text PIXEL_DATA_TYPE_LONG = "int32";
    // A key, like PIXEL_DATA_TYPE, in the middle of the values that such a key can have.
    static constexpr Text PIXEL_DATA_TYPE_OUTPUT = "OutputPixelDataType";
    static constexpr Text PIXEL_DATA_TYPE_SHORT = "int16";
    static constexpr Text PIXEL_DATA_TYPE_UINT8 = "uint8";
    static constexpr Text PIXEL_DATA_TYPE_ULONG = "uint32";
    static constexpr Text PIXEL_DATA_TYPE_UNKNOWN = "unknown";
    static constexpr Text PIXEL_DATA_TYPE_USHORT = "uint16";
    static constexpr Text PROCESSING_KEY_BISTATIC_DELAY_CORR_APPLIED = "bistaticDelayCorrectionApplied";
    static constexpr Text PROCESSING_KEY_CALIBRATED = "calibrated";
    static constexpr Text PROCESSING_KEY_SRGR_CONVERSION_APPLIED = "srgrConversionApplied";
    static constexpr Text RAW_DATA_ANALYSIS_USED = "rawDataAnalysisUsed";
    static constexpr Text REQUESTED_CALIBRATION_TYPE = "RequestedCalibrationType";
    static constexpr Text REQUIRED_MEASUREMENT_DATA = "RequiredMeasurementData";
    static constexpr Text REQUIRED_TERRAIN_DATA = "RequiredTerrainData";
    static constexpr Text RNG_SPREADING_LOSS_COMPENSATION_APPLIED = "rangeSpreadingLossCompensationApplied";
    static constexpr Text SRGR_CONVERSION_APPLIED = "srgrConversionApplied";
    // Repeats the text of INTERPOLATION_METHOD_BILINEAR. Both must stay equal for a method chosen
    // by one name to be recognised by the other.
    static constexpr Text SUPPORTED_DEM_INTERPOLATION_METHOD_BILINEAR = "Bilinear Interpolation";
    static constexpr Text SUPPORTED_DEM_TYPE_ACE25_MIN = "ACE2_5Min";
    static constexpr Text SUPPORTED_DEM_TYPE_ACE30 = "ACE30";
    static constexpr Text SUPPORTED_DEM_TYPE_ASTER_1_SEC_GDEM = "ASTER 1 Sec GDEM";
    static constexpr Text SUPPORTED_DEM_TYPE_GETASSE30 = "GETASSE30";
    static constexpr Text SUPPORTED_DEM_TYPE_SRTM_1_SEC_GRID = "SRTM 1 Sec Grid";
    static constexpr Text SUPPORTED_DEM_TYPE_SRTM_1_SEC_HGT = "SRTM 1 Sec HGT";
    static constexpr Text SUPPORTED_DEM_TYPE_SRTM_3_SEC = "SRTM 3 Sec";
    static constexpr Text SUPPORTED_UNCALIBRATED_INPUT = "SupportedUncalibratedInput";
    static constexpr Text SWATH = "Swath";
    static constexpr Text THERMAL_NOISE_CORRECTION_PERFORMED = "thermalNoiseCorrectionPerformed";
    // The tile keys contain spaces, unlike the other keys of this group, and must be written with
    // them.
    static constexpr Text TILE_COL_DIMENSION = "Tile Column Dimension";
    static constexpr Text TILE_ROW_DIMENSION = "Tile Row Dimension";

    // Values of properties, delimiters and models.
    static constexpr Text DELIMITER_COLON = ":";
    static constexpr Text DELIMITER_DASH = "-";
    static constexpr Text DELIMITER_SPACE = " ";
    static constexpr Text DELIMITER_UNDERSCORE = "_";
    static constexpr Text EARTH_GRAVITATIONAL_MODEL_EGM96 = "EGM96";
    static constexpr Text ELLIPSOID_WGS84 = "WGS84";
    // A real std::string, not a pointer: one object shared by the whole program, so a function
    // that returns const std::string& can return it without leaving a dangling reference.
    static inline const std::string EMPTY_STR{};
    static constexpr Text FILTER_FIR_WINDOW_HAMMING = "Hamming";
    static constexpr Text INTERPOLATION_METHOD_BILINEAR = "Bilinear Interpolation";
    // The default is a literal of its own. It has to stay identical to one of the method names
    // here, or the default would name a method that no comparison finds.
    static constexpr Text INTERPOLATION_METHOD_DEM_DEFAULT = "Bilinear Interpolation";
    static constexpr Text INTERPOLATION_METHOD_NATURAL_SPLINE = "Natural Spline Interpolation";
    static constexpr Text SECURITY_CLASSIFICATION_UNCLASSIFIED = "UNCLASSIFIED";
    static constexpr Text STR_ALL_POLARIZATIONS = "All Polarizations";
    // The same text as PASS_ASCENDING; STR_DESCENDING likewise repeats PASS_DESCENDING.
    static constexpr Text STR_ASCENDING = "Ascending";
    static constexpr Text STR_AZIMUTH_TIME = "azimuth time";
    static constexpr Text STR_DATA_ANALYSIS = "Data Analysis";
    static constexpr Text STR_DECREASING = "Decreasing";
    static constexpr Text STR_DEFINITIVE = "Definitive";
    static constexpr Text STR_DEGREES = "degrees";
    static constexpr Text STR_DESCENDING = "Descending";
    static constexpr Text STR_DOWNLINKED = "Downlinked";
    static constexpr Text STR_ELEVATION_ANGLE = "elevation angle";
    static constexpr Text STR_EXPEDITED = "Expedited";
    static constexpr Text STR_FLOATING_POINT = "Floating-Point";
    static constexpr Text STR_GENERIC = "Generic";
    static constexpr Text STR_HIGH = "High";
    static constexpr Text STR_INCIDENCE_ANGLE = "incidence angle";
    static constexpr Text STR_INCREASING = "Increasing";
    static constexpr Text STR_INTEGER = "Integer";
    static constexpr Text STR_LATITUDE = "latitude";
    static constexpr Text STR_LONGITUDE = "longitude";
    static constexpr Text STR_LOW = "Low";
    static constexpr Text STR_MEDIUM = "Medium";
    static constexpr Text STR_NA = "Not Applicable";
    // Text for a missing number, not the number itself; calculations use DOUBLE_NAN or FLOAT_NAN.
    static constexpr Text STR_NAN = "NAN";
    static constexpr Text STR_NANOSECONDS = "nanoseconds";
    static constexpr Text STR_NRT = "NRT";
    static constexpr Text STR_PREDICTED = "Predicted";
    static constexpr Text STR_REF = "Ref";
    static constexpr Text STR_REFERENCE = "reference";
    static constexpr Text STR_SAR = "SAR";
    static constexpr Text STR_SEC = "Sec";
    static constexpr Text STR_SECONDARY = "secondary";
    static constexpr Text STR_SECONDS = "seconds";
    static constexpr Text STR_SLANT_RANGE_TIME = "slant range time";
    static constexpr Text STR_STANDARD = "Standard";
    // Upper case, in contrast to PIXEL_DATA_TYPE_UNKNOWN, which is "unknown".
    static constexpr Text STR_UNKNOWN = "UNKNOWN";

    // Physics, angles and numbers.
    static constexpr double DEG_TO_RAD = 0.017453292519943295;
    static constexpr double DOUBLE_MAX = std::numeric_limits<double>::max();
    // NaN compares unequal to everything, itself included. A test with == never succeeds; use
    // std::isnan.
    static constexpr double DOUBLE_NAN = std::numeric_limits<double>::quiet_NaN();
    // An absolute tolerance. For a float near 1 neighbouring values are about 1e-07 apart, so
    // there it amounts to a test for equality; it has an effect on doubles.
    static constexpr double DOUBLE_TOLERANCE = 1e-08;
    // Smaller than half the distance from 1 to the next double, so 1.0 + EPS is still 1.0. It can
    // serve to tell a value from zero, but not to compare numbers of ordinary size. EPS15 is large
    // enough to change 1.0.
    static constexpr double EPS = 1e-16;
    static constexpr double EPS03 = 0.001;
    static constexpr double EPS06 = 1e-06;
    static constexpr double EPS08 = 1e-08;
    static constexpr double EPS10 = 1e-10;
    static constexpr double EPS13 = 1e-13;
    static constexpr double EPS15 = 1e-15;
    static constexpr float FLOAT_NAN = std::numeric_limits<float>::quiet_NaN();
    // Turns the two-way travel time of a pulse into slant range in metres, because the signal
    // covers the distance twice. A time of 0.005 s gives 749481.145 m. With LIGHT_SPEED the range
    // would come out twice as long.
    static constexpr double HALF_LIGHT_SPEED = 149896229;
    static constexpr double INCIDENCE_ANGLE_MAX = 90;
    static constexpr double INCIDENCE_ANGLE_MIN = 0;
    // 1 / 90, for scaling an angle in degrees to the range 0 to 1 by a multiplication: 45 gives
    // 0.5.
    static constexpr double INVERSE_90_DEGREES = 0.011111111111111112;
    static constexpr double LIGHT_SPEED = 299792458;
    static constexpr double LIGHT_SPEED_INVERSE = 3.3356409519815204e-09;
    // 299792458 * 86400, for times that are counted in days. Times in seconds need LIGHT_SPEED.
    static constexpr double LIGHT_SPEED_IN_METERS_PER_DAY = 25902068371200;
    static constexpr double MATH_PI = 3.141592653589793;
    static constexpr double MAX_LATITUDE = 90;
    static constexpr double MAX_LONGITUDE = 180;
    // The maximum of uint64_t, whatever the width of size_t on the platform. Adding 1 to it wraps
    // to 0.
    static constexpr uint64_t MAX_SIZE_T = std::numeric_limits<uint64_t>::max();
    static constexpr double MIN_LATITUDE = -90;
    static constexpr double MIN_LONGITUDE = -180;
    // Degrees from seconds of arc take both this factor and SEC_PER_DEG: 1800 / (60 * 60) = 0.5.
    // Using just one of them leaves minutes of arc.
    static constexpr double MIN_PER_DEG = 60;
    static constexpr double ONE_BILLION = 1000000000;
    static constexpr double ONE_BILLIONTH = 1e-09;
    static constexpr double ONE_MILLION = 1000000;
    static constexpr double ONE_MILLIONTH = 1e-06;
    static constexpr double RAD_TO_DEG = 57.29577951308232;
    static constexpr double S1_LOCAL_TIME_AT_ASCENDING_NODE = 18;  // hours
    static constexpr int32_t S1_ORBITAL_CYCLE = 12;  // days
    static constexpr double S1_ORBITAL_PERIOD = 98.6;  // minutes
    // 175 / 12: over the 12 days of the cycle this makes 175 whole revolutions. Dividing the 1440
    // minutes of a day by the rounded period of 98.6 gives about 14.604 instead, so the two
    // constants should not be mixed in one calculation.
    static constexpr double S1_ORBITAL_REVOLUTIONS_PER_DAY = 14.583333333333334;
    // Degrees. An inclination above 90 means that the satellite moves against the rotation of the
    // earth.
    static constexpr double S1_ORBIT_INCLINATION_ANGLE = 98.18;
    static constexpr double SEC_PER_DEG = 60;  // per minute of arc, despite the name
    static constexpr double TEN_MILLION = 10000000;
    static constexpr double TOLERANCE = 1e-06;

    // Time.
    static constexpr double D_NUM_SOLAR_SECONDS_PER_JULIAN_DAY = 86400;
    // 1 / 86400, which turns seconds into a fraction of a day: 43200 s give 0.5.
    static constexpr double D_NUM_SOLAR_SECONDS_PER_JULIAN_DAY_INV = 1.1574074074074073e-05;
    // Together with the month and year below, 15 October 1582, the first day of the Gregorian
    // calendar; the day before it was 4 October in the Julian one. Compare year, then month, then
    // day: 20 January 1582 is earlier although its day number is higher.
    static constexpr int32_t GREGORIAN_START_DAY = 15;
    static constexpr int32_t GREGORIAN_START_MONTH = 10;
    static constexpr int32_t GREGORIAN_START_YEAR = 1582;
    // An offset to subtract, despite the word factor. JD 2451544.5, midnight at the start of 1
    // January 2000, becomes MJD 51544. The half day moves the start of a day from noon to
    // midnight.
    static constexpr double JD_TO_MJD_CONVERSION_FACTOR = 2400000.5;
    // MJD 0 is midnight at the start of 17 November 1858; a negative value is an earlier date.
    static constexpr double MIN_VALID_MJD = 0;
    // A multiplier: 250000000 ns times 1e-09 gives 0.25 s. NUM_NANOSECONDS_PER_SECOND goes the
    // other way.
    static constexpr double NANOSECONDS_TO_SECONDS = 1e-09;
    static constexpr double NUM_NANOSECONDS_PER_SECOND = 1000000000;
    // Unsigned, unlike the double SECONDS_IN_DAY. In a product with a negative int64_t the other
    // operand is converted to unsigned and wraps, so signed day offsets need a signed or
    // floating-point factor. Integer division also drops the fraction: 43200 / 86400 is 0.
    static constexpr uint64_t NUM_SEC_IN_A_DAY = 86400;
    static constexpr uint64_t NUM_SOLAR_SECONDS_PER_JULIAN_DAY = 86400;
    static constexpr double SECONDS_IN_DAY = 86400;
    static constexpr double SECONDS_IN_DAY_INVERSE = 1.1574074074074073e-05;
    static constexpr int64_t SECONDS_TO_MILLISECONDS = 1000;
    static constexpr double TIME_CONV_DAY_PER_MICROSEC = 1.1574074074074074e-11;
    // Around MJD 51544 neighbouring doubles are about 7.3e-12 days apart, some 0.6 microseconds. A
    // single nanosecond added to such a date is lost in rounding, so fine time offsets have to be
    // kept apart from the day number.
    static constexpr double TIME_CONV_DAY_PER_NANOSEC = 1.1574074074074074e-14;
    // Exceeds the range of int32_t, so the products have to stay in int64_t. The milliseconds of
    // one day still fit 32 bits, but those of 25 days do not.
    static constexpr int64_t TIME_CONV_MICROSEC_PER_DAY = 86400000000;
    static constexpr int64_t TIME_CONV_MILLSEC_PER_DAY = 86400000;
    static constexpr int64_t TIME_CONV_MILLSEC_PER_SEC = 1000;
    // An int64_t holds about 106751 days of nanoseconds, roughly 292 years. The product for MJD
    // 51544 is about 4.45e18 and fits below the limit of 9.22e18.
    static constexpr int64_t TIME_CONV_NANOSEC_PER_DAY = 86400000000000;

    // Limits and defaults of the processing.
    static constexpr uint64_t BINARY_SEARCH_MAX_ITERATIONS = 300;
    static constexpr double DEFAULT_ADDITIONAL_OVERLAP_PERCENT = 0.1;
    static constexpr double DEFAULT_DEM_NUM_PIXELS_PER_TILE = 3600;
    // 1 / 3600, the reciprocal of the value above. Change both together, or converting to tiles
    // and back no longer gives the same pixel.
    static constexpr double DEFAULT_DEM_NUM_PIXELS_PER_TILE_INV = 0.0002777777777777778;
    static constexpr uint64_t DEFAULT_ESD_OPT_MAX_NUM_ITERS = 10000;
    static constexpr double DEFAULT_ESD_OPT_TOLERANCE = 0.0001;
    static constexpr uint64_t DEFAULT_ESD_PREFERRED_TILE_SIZE = 512;
    static constexpr Text DEFAULT_LOG_FILE = "sar.log";
    static constexpr uint64_t DEFAULT_NUM_OF_LINES_PER_PIXEL_BLOCK = 1024;
    // With 1024 lines a default block has 1024 * 4096 = 4194304 pixels, which is 16 MiB of Float32
    // or 32 MiB of Float64 for each band held in memory.
    static constexpr uint64_t DEFAULT_NUM_OF_SAMPLES_PER_PIXEL_BLOCK = 4096;
    // The range from -15000 to 15000 includes -9999, the output NoData value. A height check
    // against these limits lets that value through, so NoData needs a test of its own.
    static constexpr double DEM_LIMIT_MAX_VALUE = 15000;
    static constexpr double DEM_LIMIT_MIN_VALUE = -15000;
    static constexpr double DOPPLER_FREQUENCY_TOLERANCE = 0.001;
    // The EPSG code of geographic WGS 84 coordinates, that is latitude and longitude in degrees;
    // distances in metres cannot be read from them directly.
    static constexpr int32_t ELLIPSOID_CODE_WGS84 = 4326;
    static constexpr double ERROR_THRESHOLD_2_PIXELS = 2;
    // The codes are texts and not numbers, so they are passed on and compared as strings.
    static constexpr Text NORV_RQ_INTERPOLATION_SCHEMA_CODE_BILINEAR = "110007";
    static constexpr Text NORV_RQ_INTERPOLATION_SCHEMA_CODE_NATURAL_SPLINE = "110084";
    static constexpr double OFFSET_LINE_PIXEL_VALUE = 0.5;
    static constexpr double OFFSET_SAMPLE_PIXEL_VALUE = 0.5;
    static constexpr bool OUTPUT_TO_IMAGE_SPACE = false;
    // With fewer than two positions along an axis there is no interval to interpolate in. The
    // names LINES and ROWS, like COLUMNS and SAMPLES, carry the same limit and have to change
    // together.
    static constexpr uint64_t REQ_MIN_NUM_OF_COLUMNS = 2;
    static constexpr uint64_t REQ_MIN_NUM_OF_LINES = 2;
    static constexpr uint64_t REQ_MIN_NUM_OF_ROWS = 2;
    static constexpr uint64_t REQ_MIN_NUM_OF_SAMPLES = 2;
    static constexpr uint64_t REQ_MIN_NUM_OF_TIE_POINTS = 4;
    // A secant search does not have to keep the root between two bounds and may fail to converge,
    // so a cap on the iterations is what guarantees an end. A bisection halves its interval in
    // every step and normally reaches its tolerance long before 300.
    static constexpr uint64_t SECANT_SEARCH_MAX_ITERATIONS = 300;
    static constexpr double SLANT_RANGE_TOLERANCE = 0.0001;

    // Limits on the numbers of entries in product records.
    static constexpr uint64_t LIMIT_RCM_PARAM_MAX_PRODUCT_APPLICATION = 10;
    // Minimum and maximum are both 1, so the bounds of these pairs include their ends: exactly one
    // product id is allowed. Its length, in contrast, may be from 1 to 116 characters.
    static constexpr uint64_t LIMIT_RCM_PARAM_MAX_PRODUCT_ID = 1;
    static constexpr uint64_t LIMIT_RCM_PARAM_MAX_PRODUCT_ID_CHARS = 116;
    // A minimum of 0 makes the entry optional. The type is unsigned, so a count below it cannot
    // occur and only the maximum can reject anything.
    static constexpr uint64_t LIMIT_RCM_PARAM_MIN_PRODUCT_APPLICATION = 0;
    static constexpr uint64_t LIMIT_RCM_PARAM_MIN_PRODUCT_ID = 1;
    static constexpr uint64_t LIMIT_RCM_PARAM_MIN_PRODUCT_ID_CHARS = 1;
    // The keys for the sizes of the parts of a sample. There are three, which agrees with
    // RCM_MAX_BITS_PER_SAMPLE_SZ.
    static constexpr Text RCM_BIT_PER_SAMPLE_KEY_IMAGINARY = "Imaginary";
    static constexpr Text RCM_BIT_PER_SAMPLE_KEY_MAGNITUDE = "Magnitude";
    static constexpr Text RCM_BIT_PER_SAMPLE_KEY_REAL = "Real";
    // This is 2^32 - 1. It does not fit int32_t, so an id has to be read into int64_t before it is
    // checked; in a narrower signed type the large ids would turn negative and fail the minimum.
    static constexpr int64_t RCM_MAX_BEAM_MODE_DEFINITION_ID = 4294967295;
    static constexpr uint64_t RCM_MAX_BEAM_MODE_MNEMONIC_SZ = 16;
    static constexpr uint64_t RCM_MAX_BITS_PER_SAMPLE_SZ = 3;
    // Bounds a value and not a count: the confidence is a fraction from 0 to 1.
    static constexpr double RCM_MAX_DOPPLER_CENTROID_CONFIDENCE = 1;
    static constexpr uint64_t RCM_MAX_DOWN_LINK_SEGMENT_ID_SZ = 36;
    static constexpr uint64_t RCM_MAX_GRD_BURST_MAP_SZ = 2;
    static constexpr uint64_t RCM_MAX_IMAGE_ATTRIBUTES_IPDF = 4;
    static constexpr uint64_t RCM_MAX_INPUT_DATASET_FACILITY_ID_SZ = 36;
    static constexpr uint64_t RCM_MAX_LEN_PROCESSING_FACILITY_NAME = 36;
    static constexpr uint64_t RCM_MAX_NUM_DC_COEFFICIENTS = 5;
    static constexpr uint64_t RCM_MAX_NUM_DOPPLER_CENTROID_DATASTORE = 2;
    static constexpr uint64_t RCM_MAX_NUM_DOPPLER_RATE = 2;
    static constexpr uint64_t RCM_MAX_NUM_DR_COEFFICIENTS = 5;
    static constexpr uint64_t RCM_MAX_NUM_DYNAMIC_PROC_PARAM_FILES = 6;
    static constexpr uint64_t RCM_MAX_NUM_GENERAL_PROCESSING_INFORMATION = 1;
    static constexpr uint64_t RCM_MAX_NUM_GR2SL_COEFFICIENTS = 13;
    static constexpr uint64_t RCM_MAX_NUM_IMAGE_ATTRIBUTES_PIXEL_MEAN = 4;
    static constexpr uint64_t RCM_MAX_NUM_IMAGE_ATTRIBUTES_PIXEL_SIGMA = 4;
    static constexpr uint64_t RCM_MAX_NUM_OF_LINES_PROCESSED = 4;
    static constexpr int64_t RCM_MIN_BEAM_MODE_DEFINITION_ID = 0;
    // With the maximum of 16 above, this limits the length of a text, whereas most limits here
    // count entries.
    static constexpr uint64_t RCM_MIN_BEAM_MODE_MNEMONIC_SZ = 2;
    static constexpr int32_t RCM_MIN_BEAM_MODE_VERSION = 0;
    static constexpr uint64_t RCM_MIN_BITS_PER_SAMPLE_SZ = 1;
    static constexpr double RCM_MIN_DOPPLER_CENTROID_CONFIDENCE = 0;
    static constexpr uint64_t RCM_MIN_DOWN_LINK_SEGMENT_ID_SZ = 3;
    static constexpr uint64_t RCM_MIN_GRD_BURST_MAP_SZ = 0;
    static constexpr uint64_t RCM_MIN_IMAGE_ATTRIBUTES_IPDF = 1;
    static constexpr uint64_t RCM_MIN_INPUT_DATASET_FACILITY_ID_SZ = 1;
    static constexpr uint64_t RCM_MIN_LEN_PROCESSING_FACILITY_NAME = 1;
    static constexpr uint64_t RCM_MIN_NUM_CHIRP_DATASTORE = 1;
    static constexpr uint64_t RCM_MIN_NUM_DC_COEFFICIENTS = 1;
    static constexpr uint64_t RCM_MIN_NUM_DOPPLER_CENTROID_DATASTORE = 1;
    static constexpr uint64_t RCM_MIN_NUM_DOPPLER_CENTROID_ESTIMATE = 1;
    static constexpr uint64_t RCM_MIN_NUM_DOPPLER_RATE = 1;
    static constexpr uint64_t RCM_MIN_NUM_DR_COEFFICIENTS = 1;
    // With the maximum of 6, only 5 or 6 files are accepted.
    static constexpr uint64_t RCM_MIN_NUM_DYNAMIC_PROC_PARAM_FILES = 5;
    static constexpr uint64_t RCM_MIN_NUM_GENERAL_PROCESSING_INFORMATION = 1;
    static constexpr uint64_t RCM_MIN_NUM_GR2SL_COEFFICIENTS = 1;
    static constexpr uint64_t RCM_MIN_NUM_IMAGE_ATTRIBUTES = 1;
    static constexpr uint64_t RCM_MIN_NUM_IMAGE_ATTRIBUTES_PIXEL_MEAN = 1;
    static constexpr uint64_t RCM_MIN_NUM_IMAGE_ATTRIBUTES_PIXEL_SIGMA = 1;
    static constexpr uint64_t RCM_MIN_NUM_OF_LINES_PROCESSED = 1;
    static constexpr uint64_t RCM_MIN_NUM_OF_ORBIT_STATE_VECTORS = 1;
    static constexpr uint64_t RCM_MIN_NUM_OF_SL2GR_INSTANCE = 1;
    // REQ stands for an exact number, not a lower bound: a shift has one coefficient for each of
    // three axes.
    static constexpr uint64_t RCM_REQ_NUM_OF_DATUM_SHIFT_PARAM_COEFFS = 3;
    // A cubic polynomial in three variables has 1 + 3 + 6 + 10 = 20 terms, and each coefficient
    // belongs to one term by its position. A shorter list cannot be padded without changing the
    // model.
    static constexpr uint64_t RCM_REQ_NUM_OF_RPC_COEFFICIENTS = 20;
    static constexpr Text S1_16BIT_SIGNED_INT = "16 bit Signed Integer";
    static constexpr Text S1_16BIT_UNSIGNED_INT = "16 bit Unsigned Integer";
    static constexpr uint64_t S1_AZ_FM_RATE_MAX_SZ = 750;
    static constexpr uint64_t S1_AZ_FM_RATE_MIN_SZ = 1;
    static constexpr uint64_t S1_DC_ESTIMATE_MAX_SZ = 1500;
    static constexpr uint64_t S1_DC_ESTIMATE_MIN_SZ = 1;
    static constexpr double S1_DEFAULT_ANTENNA_PATTERN_ROLL = 0;
    // Three coefficients make a quadratic polynomial, c0 + c1 * t + c2 * t^2. This is the length
    // of one rate entry, while S1_AZ_FM_RATE_MAX_SZ limits how many entries there are.
    static constexpr uint64_t S1_EXPECTED_AZ_FM_RATE_POLY_COEFFS = 3;
    static constexpr uint64_t S1_FINE_DCE_MAX_SZ = 100;
    // Zero is allowed here, so code that reads the fine estimates has to cope with an empty list,
    // unlike for S1_DC_ESTIMATE_MIN_SZ.
    static constexpr uint64_t S1_FINE_DCE_MIN_SZ = 0;

    // NoData values, and their keys in `NoData`.
    static constexpr char DEFAULT_CHAR_NODATA = 0;
    // NaN, so pixels have to be tested with std::isnan; comparing them with this constant finds
    // none of them.
    static constexpr double DEFAULT_DOUBLE_NODATA = DOUBLE_NAN;
    static constexpr float DEFAULT_FLOAT_NODATA = FLOAT_NAN;
    // The integer defaults take the largest value of their type. That value is lost as a
    // measurement, and arithmetic on a pixel that was not tested first can overflow.
    static constexpr int32_t DEFAULT_INT_NODATA = INT32_MAX;
    static constexpr int16_t DEFAULT_SHORT_NODATA = INT16_MAX;
    static constexpr int8_t DEFAULT_INT8_NODATA = INT8_MAX;
    static constexpr int16_t DEFAULT_INT16_NODATA = INT16_MAX;
    static constexpr int32_t DEFAULT_INT32_NODATA = INT32_MAX;
    static constexpr int64_t DEFAULT_INT64_NODATA = INT64_MAX;
    // Zero, while DEFAULT_UINT8_NODATA is 255, although both are 8-bit unsigned. The constant has
    // to be chosen by the convention of the data and not by its type: with the wrong one, either
    // valid zeros disappear or empty pixels count as data.
    static constexpr uint8_t DEFAULT_UCHAR_NODATA = 0;
    static constexpr uint16_t DEFAULT_USHORT_NODATA = UINT16_MAX;
    static constexpr uint32_t DEFAULT_UINT_NODATA = UINT32_MAX;
    static constexpr uint8_t DEFAULT_UINT8_NODATA = UINT8_MAX;
    static constexpr uint16_t DEFAULT_UINT16_NODATA = UINT16_MAX;
    static constexpr uint32_t DEFAULT_UINT32_NODATA = UINT32_MAX;
    static constexpr uint64_t DEFAULT_UINT64_NODATA = UINT64_MAX;
    // Radar input marks empty pixels with 0, whichever sensor it comes from, while output uses
    // -9999. An operator has to test against the input value and write the output value; copying
    // an empty pixel unchanged would turn it into a valid 0 in the result.
    static constexpr double DEFAULT_DOUBLE_NODATA_SAR_INPUT_CAPELLA = 0;
    static constexpr double DEFAULT_DOUBLE_NODATA_SAR_INPUT_ICEYE = 0;
    static constexpr double DEFAULT_DOUBLE_NODATA_SAR_INPUT_RCM = 0;
    static constexpr double DEFAULT_DOUBLE_NODATA_SAR_INPUT_S1 = 0;
    // Exact in float as well as double, so here a comparison with == works, in contrast to the NaN
    // defaults. Unsigned and 8-bit types cannot hold it.
    static constexpr double DEFAULT_DOUBLE_NODATA_SAR_OUTPUT = -9999;
    static constexpr float DEFAULT_FLOAT_NODATA_SAR_INPUT_CAPELLA = 0;
    static constexpr float DEFAULT_FLOAT_NODATA_SAR_INPUT_ICEYE = 0;
    static constexpr float DEFAULT_FLOAT_NODATA_SAR_INPUT_RCM = 0;
    static constexpr float DEFAULT_FLOAT_NODATA_SAR_INPUT_S1 = 0;
    static constexpr float DEFAULT_FLOAT_NODATA_SAR_OUTPUT = -9999;
    // For integers input and output share -9999, unlike the floating-point input values, which are
    // 0.
    static constexpr int32_t DEFAULT_INT_NODATA_SAR_INPUT = -9999;
    static constexpr int32_t DEFAULT_INT_NODATA_SAR_OUTPUT = -9999;
    // 64 bits wide, whereas DEFAULT_UINT_NODATA has 32. Converted to uint32_t it becomes
    // UINT32_MAX, but a uint32_t pixel with that value does not compare equal to this constant.
    static constexpr uint64_t DEFAULT_UINT_NODATA_SAR_INPUT = UINT64_MAX;
    static constexpr uint64_t DEFAULT_UINT_NODATA_SAR_OUTPUT = UINT64_MAX;
    // From here on the constants are keys under which a value is found, not the values themselves.
    static constexpr Text NODATA_VALUE_INPUT_PIXEL = "InputPixelNoDataValue";
    static constexpr Text NODATA_VALUE_OUTPUT_PIXEL = "OutputPixelNoDataValue";
    static constexpr Text NODATA_VALUE_INPUT_FLOAT32 = "NoDataValueInputFloat32";
    static constexpr Text NODATA_VALUE_INPUT_FLOAT64 = "NoDataValueInputFloat64";
    static constexpr Text NODATA_VALUE_OUTPUT_FLOAT32 = "NoDataValueOutputFloat32";
    static constexpr Text NODATA_VALUE_OUTPUT_FLOAT64 = "NoDataValueOutputFloat64";
    // The defaults without a sensor name cover input only; the output defaults further down exist
    // for each sensor.
    static constexpr Text NODATA_VALUE_INPUT_DEFAULT_FLOAT32 = "FloatDefaultInputNoData";
    static constexpr Text NODATA_VALUE_INPUT_DEFAULT_FLOAT64 = "DoubleDefaultInputNoData";
    // The key is built from the sensor, the type, "Default", the direction and "NoData". The type
    // is spelled Float or Double in the text although the constant says FLOAT32 or FLOAT64, so a
    // key put together from the constant's name would not be found.
    static constexpr Text NODATA_VALUE_INPUT_DEFAULT_FLOAT32_CAPELLA = "CapellaFloatDefaultInputNoData";
    static constexpr Text NODATA_VALUE_INPUT_DEFAULT_FLOAT32_ICEYE = "ICEYEFloatDefaultInputNoData";
    static constexpr Text NODATA_VALUE_INPUT_DEFAULT_FLOAT32_RCM = "RCMFloatDefaultInputNoData";
    static constexpr Text NODATA_VALUE_INPUT_DEFAULT_FLOAT32_S1 = "S1FloatDefaultInputNoData";
    static constexpr Text NODATA_VALUE_INPUT_DEFAULT_FLOAT64_CAPELLA = "CapellaDoubleDefaultInputNoData";
    static constexpr Text NODATA_VALUE_INPUT_DEFAULT_FLOAT64_ICEYE = "ICEYEDoubleDefaultInputNoData";
    static constexpr Text NODATA_VALUE_INPUT_DEFAULT_FLOAT64_RCM = "RCMDoubleDefaultInputNoData";
    static constexpr Text NODATA_VALUE_INPUT_DEFAULT_FLOAT64_S1 = "S1DoubleDefaultInputNoData";
    // Differs from the input key only in the word "Output". Mixing them up exchanges 0 and -9999
    // without any type error.
    static constexpr Text NODATA_VALUE_OUTPUT_DEFAULT_FLOAT32_CAPELLA = "CapellaFloatDefaultOutputNoData";
    static constexpr Text NODATA_VALUE_OUTPUT_DEFAULT_FLOAT32_ICEYE = "ICEYEFloatDefaultOutputNoData";
    static constexpr Text NODATA_VALUE_OUTPUT_DEFAULT_FLOAT32_RCM = "RCMFloatDefaultOutputNoData";
    static constexpr Text NODATA_VALUE_OUTPUT_DEFAULT_FLOAT32_S1 = "S1FloatDefaultOutputNoData";
    static constexpr Text NODATA_VALUE_OUTPUT_DEFAULT_FLOAT64_CAPELLA = "CapellaDoubleDefaultOutputNoData";
    static constexpr Text NODATA_VALUE_OUTPUT_DEFAULT_FLOAT64_ICEYE = "ICEYEDoubleDefaultOutputNoData";
    static constexpr Text NODATA_VALUE_OUTPUT_DEFAULT_FLOAT64_RCM = "RCMDoubleDefaultOutputNoData";
    static constexpr Text NODATA_VALUE_OUTPUT_DEFAULT_FLOAT64_S1 = "S1DoubleDefaultOutputNoData";
};

}

#include "sar/foundation/MJD.h"
#include "sar/foundation/NoData.h"
