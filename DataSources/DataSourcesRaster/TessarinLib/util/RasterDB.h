// Names of key properties and bands, and well-known band combinations.
#pragma once
#include <cstdint>

// The constants are inline, so sources that include this header can share one definition of each.
// The pointers refer to string literals, which live as long as the module; nobody may free them.
inline namespace tessarin {

namespace RasterDB {

// Properties are looked up by these texts, so a changed text no longer finds values stored under
// the old one. Some names have equal texts and others differ slightly: c_value_FrameCamera and
// c_RasterType_FrameCamera are both "Frame Camera", but c_value_ScannedAerial is "Scanned Aerial"
// and c_RasterType_ScannedAerial is "Scanned Aerial Imagery". The value and the raster type are
// therefore not interchangeable. c_name_BandProperties names the entry of a property set that
// holds an array with one property set per band.
inline constexpr const wchar_t *c_name_Variable = L"Variable", *c_name_StdTime = L"StdTime", *c_name_RealPyramidLevel = L"RealPyramidLevel",
                               *c_name_BandProperties = L"BandProperties", *c_name_BandName = L"BandName",
                               *c_name_WavelengthMin = L"WavelengthMin", *c_name_WavelengthMax = L"WavelengthMax",
                               *c_name_MdInfo_Dimension_HasRanges = L"HasRanges", *c_name_MdInfo_Dimension_Definition_IsSlice = L"IsSlice",
                               *c_name_MdInfo_Dimension_FieldType = L"FieldType", *c_name_MdInfo_Global_RasterType = L"RasterType",
                               *c_name_DataType = L"DataType", *c_value_Generic = L"Generic",
                               *c_name_ReferenceBandName = L"ReferenceBandName", *c_band_Thermal = L"Thermal",
                               *c_value_FrameCamera = L"Frame Camera",
                               *c_RasterType_FrameCamera = L"Frame Camera", *c_value_ScannedAerial = L"Scanned Aerial",
                               *c_RasterType_ScannedAerial = L"Scanned Aerial Imagery";

// Lists end with a null.
inline constexpr const wchar_t* c_names_DatasetKeyProperties[]{L"DataType",
                                                               L"Footprint",
                                                               L"AcquisitionDate",
                                                               L"CloudCover",
                                                               L"SensorName",
                                                               L"ProductName",
                                                               L"SunAzimuth",
                                                               L"SunElevation",
                                                               L"SensorAzimuth",
                                                               L"SensorElevation",
                                                               L"OffNadir",
                                                               L"BlockName",
                                                               L"ParentRasterType",
                                                               L"ParentTemplate",
                                                               L"DatasetTag",
                                                               L"LowCellSize",
                                                               L"HighCellSize",
                                                               L"MinCellSize",
                                                               L"MaxCellSize",
                                                               L"Variable",
                                                               L"Dimensions",
                                                               L"StdZ",
                                                               L"StdTime",
                                                               L"StdPressure",
                                                               L"StdTemperature",
                                                               L"StdZ_Max",
                                                               L"StdTime_Max",
                                                               L"StdPressure_Max",
                                                               L"StdTemperature_Max",
                                                               L"Segmented",
                                                               L"InterIndexTileSizeUsed",
                                                               L"InterIndexNumInterSegm",
                                                               L"InterIndexLargestSegmSize",
                                                               L"SensingOrbit",
                                                               L"TrendParameters",
                                                               L"ChangeAnalysisParameters",
                                                               L"UndefinedClass",
                                                               L"ComputeChangeParameters",
                                                               L"FunctionTemplates",
                                                               L"Expandable",
                                                               L"ProcessingHistory",
                                                               L"Unit",
                                                               L"IPFVersion",
                                                               L"Pass",
                                                               L"ProductID",
                                                               nullptr};

// RasterKeyPropertiesHelper::CopyKeyProperties copies these names for each band and reads up to
// the null, so new names must go before it. Properties that are not listed, such as Scale, Offset,
// units and ColorInterpretation, are left out by that method; CopyProperties, which asks the
// source for its whole list, does copy them.
inline constexpr const wchar_t*
    c_names_BandKeyProperties[]{L"WavelengthMin", L"WavelengthMax",   L"BandName",        L"SolarIrradiance", L"RadianceGain",
                                L"RadianceBias",  L"SourceBandIndex", L"ReflectanceGain", L"ReflectanceBias", L"Frequency",
                                nullptr};

// For packed values of bands and variables: measured value = stored value * scale + offset.
inline constexpr const wchar_t *c_name_Scale = L"Scale", *c_name_Offset = L"Offset", *c_name_Units = L"units";

// The colour that a band contains: 3 red, 4 green, 5 blue, 6 alpha. Set if the file specifies it; in 8-bit images that begin with red, only
// for alpha.
inline constexpr const wchar_t* c_name_ColorInterpretation = L"ColorInterpretation";

// Names must be compared as a whole, because some are the beginning of others: "NearInfrared",
// "NearInfrared_1" and "NearInfrared_2" are separate entries. The band names in the colour
// combinations below are all in this list, but those of the vector combinations, such as
// "Vector_U", are not. Loops stop at the null, so a new name must be inserted before it.
inline constexpr const wchar_t* c_names_WellKnownBandNames[]{L"Red",
                                                             L"Green",
                                                             L"Blue",
                                                             L"Infrared",
                                                             L"CoastalBlue",
                                                             L"Yellow",
                                                             L"RedEdge",
                                                             L"ShortWaveInfrared",
                                                             L"NearInfrared",
                                                             L"NearInfrared_1",
                                                             L"NearInfrared_2",
                                                             L"MidInfrared",
                                                             L"MidInfrared_1",
                                                             L"MidInfrared_2",
                                                             L"Thermal",
                                                             L"Thermal_1",
                                                             L"Thermal_2",
                                                             L"Panchromatic",
                                                             L"PseudoRed",
                                                             L"PseudoGreen",
                                                             L"PseudoBlue",
                                                             L"QA",
                                                             nullptr};

// The three arrays run in parallel: the same index describes the same band in each. For
// "NaturalColor", index 0 is Red with its centre at 660 and a range from 630 to 690. Members that
// an initializer omits become null or 0, which is what marks unused places. The struct must stay
// an aggregate for the table below to be initialized with braces.
struct WavelengthInfo {  // a well-known band combination
    // Null marks the end of the table, so a real entry must have a name.
    const wchar_t* name;
    // The number must match the string table of the module that is passed to LoadStringW; if the
    // strings are renumbered, the table below has to follow.
    int64_t displayName;  // string identifier for LoadStringW
    // The order is part of the combination: "FalseColorInfrared" has Infrared first, then Red and
    // Green. To count the bands, stop at the first null or after four, because "NaturalColorRGBI"
    // fills all the places and has no null at its end.
    const wchar_t* bands[4];  // null where unused
    // Given separately because a centre need not be the middle of its range. For Red it is, (630 +
    // 690) / 2 = 660, but Blue has 480 where the middle of 440 to 510 is 475, and Infrared has 810
    // where the middle of 770 to 830 is 800.
    double centres[4];  // nanometres; 0 where unused
    // Lower and upper limit in nanometres, in this order; both are 0 where unused. The ranges of
    // the four colour bands do not overlap, so a wavelength fits one of them at most: 650 is in
    // Red, while 600 lies in none.
    double ranges[4][2];
};

// Centres and ranges are repeated in each combination that uses a band, so a change to Red has to
// be made in three entries. The two vector combinations have no wavelengths: their empty braces
// set all centres and ranges to 0, and they can be recognized just by their band names. The last
// entry is all null and 0 and must remain last, since loops have no other way to find the end.
inline constexpr WavelengthInfo c_WellKnownPrimaryWavelengths[]{// ends with a null name
                                                                {L"NaturalColor",
                                                                 26,
                                                                 {L"Red", L"Green", L"Blue"},
                                                                 {660, 550, 480},
                                                                 {{630, 690}, {530, 570}, {440, 510}}},
                                                                {L"NaturalColorRGBI",
                                                                 27,
                                                                 {L"Red", L"Green", L"Blue", L"Infrared"},
                                                                 {660, 550, 480, 810},
                                                                 {{630, 690}, {530, 570}, {440, 510}, {770, 830}}},
                                                                {L"FalseColorInfrared",
                                                                 28,
                                                                 {L"Infrared", L"Red", L"Green"},
                                                                 {810, 660, 550},
                                                                 {{770, 830}, {630, 690}, {530, 570}}},
                                                                {L"Vector-UV", 235, {L"Vector_U", L"Vector_V"}, {}, {}},
                                                                {L"Vector-MagDir", 236, {L"Vector_Magnitude", L"Vector_Direction"}, {}, {}},
                                                                {}};
}

}
