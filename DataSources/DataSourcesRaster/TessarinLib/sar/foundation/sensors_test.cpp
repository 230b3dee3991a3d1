/*
 * Checks the lookups that turn sensor names, missions, pixel types, calibrations, operators,
 * swaths and product names into codes or fields, and the table of no-data values kept per sensor
 * family. Most lookups are tried with a good spelling, an odd one and an unknown one, because they
 * differ in how strictly they treat case. Sensor names also come from datasets, for which a small
 * dataset double supplies the mission. The no-data tests depend on order: family values can be
 * read only after they have been stored.
 */
#include <gtest/gtest.h>
#include <cmath>
#include "Modules/testing/testing.h"
#include "sar/foundation/SARSensorUtil.h"
#include "sar/foundation/SARUtil.h"

using namespace testing_support;

namespace {

// A radar dataset that knows nothing but its mission, which is all the sensor lookup needs here.
// Callers of get_SupportData share one data object that lives as long as the dataset.
class RadarDatasetDouble final : public ComObject<RadarDatasetDouble, IRadarDataset> {
public:
    explicit RadarDatasetDouble(const wchar_t* mission) { data->SetText(L"SAR_Product_MissionId", mission); }
    HRESULT get_SupportData(IRadarSupportData** out) override { return answer(ComPtr<IRadarSupportData>(data), out); }
    HRESULT CreateSupportData(IRadarSupportData**) override { return E_NOTIMPL; }

private:
    ComPtr<RadarSupportData> data = ComPtr<RadarSupportData>(new RadarSupportData);
};

}

TEST(SARSensors, NamesAndCodes) {
    // Names starting with S1 share code 32, whatever follows, but only in capitals; the ICEYE
    // names are accepted in either case. Code and name are not inverse to each other: "S1A" gives
    // 32, while the name of 34 is "S1A".
    const std::pair<const char*, int> cases[] = {{"capella", 0}, {"iceye-x3", 13}, {"ICEYE-X16", 26}, {"rcm-2", 30}, {"S1Zebra", 32},
                                                 {"S1A", 32}, {"Sentinel-1", 33}, {"s1a", -1}, {"capella-radar-1", -1}, {"ICEYE-X17", -1},
                                                 {"", -1}, {nullptr, -1}};
    for (const auto& [name, code] : cases) EXPECT_EQ(SARSensorUtil::IsSupportedSARSensor(name), code) << (name ? name : "null");
    EXPECT_EQ(SARSensorUtil::GetSARSensorName(34), "S1A");
    EXPECT_EQ(SARSensorUtil::GetSARSensorName(37), "");
    EXPECT_EQ(SARSensorUtil::GetSARSensorName(-1), "");
}

TEST(SARSensors, FoundByMission) {
    // The mission is compared without regard to case, but as a whole: "S1Zebra" has no name here
    // although the lookup by name gives it a code.
    const ComPtr<IRadarDataset> known(new RadarDatasetDouble(L"s1b")), unknown(new RadarDatasetDouble(L"S1Zebra"));
    EXPECT_EQ(SARSensorUtil::GetSARSensorName(known.get()), "S1B");
    EXPECT_EQ(SARSensorUtil::GetSARSensorCode(known.get()), 32);
    EXPECT_EQ(SARSensorUtil::GetSARSensorName(unknown.get()), "");
    // The cast selects the overload for datasets, since a bare nullptr does not name one.
    EXPECT_EQ(SARSensorUtil::GetSARSensorName(static_cast<IRadarDataset*>(nullptr)), "");

    // The unknown dataset comes first to show that the search goes on to the next one.
    IUnknown* const datasets[] = {unknown.get(), known.get()};
    EXPECT_EQ(SARSensorUtil::FindSensorName({{"SensorPlatform", ""}}, datasets, {}), "S1B");
    // A name given as a property takes precedence over the datasets and is returned without being
    // checked against the known sensors.
    EXPECT_EQ(SARSensorUtil::FindSensorName({{"SensorPlatform", "Zebra"}}, datasets, {}), "Zebra");
}

TEST(SARNoData, DefaultsAndNamedValues) {
    SARSysCnst::NoData noData;
    EXPECT_TRUE(std::isnan(noData.GetNoDataDouble(nullptr)));
    EXPECT_EQ(noData.GetNoDataUInt8(nullptr), 255);
    EXPECT_EQ(noData.GetNoDataUChar(nullptr), 0);
    // A key that is not in the table throws when its value is asked for, but the IsNoData
    // functions answer false instead. A null key means the default of the type.
    EXPECT_THROW(noData.GetNoDataFloat("InputPixelNoDataValue"), std::invalid_argument);
    EXPECT_FALSE(noData.IsNoDataFloat(NAN, "InputPixelNoDataValue"));
    EXPECT_FALSE(noData.IsNoDataDouble(NAN, "nosuchkey"));
    // NaN never equals itself, so this match needs a test of its own instead of a comparison.
    EXPECT_TRUE(noData.IsNoDataDouble(NAN, nullptr));
    EXPECT_FALSE(noData.IsNoDataDouble(-9999, nullptr));
    noData.defaultDouble = -9999;
    EXPECT_TRUE(noData.IsNoDataDouble(-9999, nullptr));
    // Elevations do not follow defaultDouble, which has just been set to this very number.
    EXPECT_FALSE(noData.IsNoDataDEM(-9999.0, nullptr));
    noData.tableInt["key"] = 5;
    EXPECT_TRUE(noData.IsNoDataInt(5, "key"));
    EXPECT_FALSE(noData.IsNoDataInt(6, "key"));
}

TEST(SARNoData, ValuesOfTheSensorsFamily) {
    SARSysCnst::NoData noData;
    noData.tableDouble["ICEYEDoubleDefaultInputNoData"] = 7;
    // The family prefix of the sensor is put before the key, and case is ignored: "ICEYE-X2" leads
    // to the entry ICEYEDoubleDefaultInputNoData.
    EXPECT_EQ(noData.GetNoDataDouble("DOUBLEDEFAULTINPUTNODATA", "ICEYE-X2"), 7);
    EXPECT_THROW(noData.GetNoDataDouble("DoubleDefaultInputNoData", "S1A"), std::invalid_argument);  // not stored yet
    // Stores the values of the family under the prefix S1. Until then the same request throws, and
    // the sensor refused on the next line does not disturb what is stored.
    noData.SetSensorDefaults(SARSysCnst::SensorSentinel1);
    EXPECT_THROW(noData.SetSensorDefaults(SARSysCnst::Sensor(SARSysCnst::SensorS1C + 1)), std::invalid_argument);
    EXPECT_EQ(noData.GetNoDataDouble("DoubleDefaultInputNoData", "S1A"), 0);
    EXPECT_EQ(noData.GetNoDataFloatOutput("S1FloatDefaultOutputNoData"), -9999);
    EXPECT_THROW(noData.GetNoDataFloat("OtherKey", "S1A"), std::invalid_argument);
    EXPECT_THROW(noData.GetNoDataFloat("FloatDefaultInputNoData", "Zebra"), std::invalid_argument);
}

TEST(SARNoData, AssignmentMergesTheTables) {
    SARSysCnst::NoData source, target;
    source.tableDouble = {{"A", 1}};
    target.tableDouble = {{"A", 2}, {"B", 3}};
    // Assignment merges: A is overwritten by the source and B, which only the target has, stays. A
    // copy starts with empty tables and so equals its source.
    target = source;
    EXPECT_EQ(target.tableDouble, (std::map<std::string, double, std::less<>>{{"A", 1}, {"B", 3}}));
    EXPECT_EQ(SARSysCnst::NoData(source).tableDouble, source.tableDouble);
}

TEST(SARNames, DataTypes) {
    EXPECT_EQ(SARUtil::GetPixelDataType("FLOAT32"), SARSysCnst::DataTypeFloat32);
    // Case is ignored but blanks are not trimmed, so the trailing space makes the name invalid.
    EXPECT_EQ(SARUtil::GetPixelDataType("float32 "), SARSysCnst::DataTypeInvalid);
    // The last three rows have different type codes, 0, 1 and -1, yet share the name "unknown", so
    // the name cannot be turned back into the code.
    const std::tuple<int, int, std::string> cases[] = {
        {rstPixelU1, 9, "uint8"}, {rstPixelU4, 8, "uint32"}, {rstPixelS8, 6, "int8"}, {rstPixelU16, 7, "uint16"},
        {rstPixelS16, 4, "int16"}, {rstPixelS32, 5, "int32"}, {rstPixelF32, 2, "float32"}, {rstPixelF64, 3, "float64"},
        {13, 0, "unknown"}, {14, 1, "unknown"}, {11, -1, "unknown"}};
    for (const auto& [pixelType, type, name] : cases) {
        EXPECT_EQ(SARUtil::GetPixelDataType(pixelType), type) << pixelType;
        EXPECT_EQ(SARUtil::GetPixelDataTypeString(pixelType), name) << pixelType;
    }
    EXPECT_EQ(SARUtil::GetSAROutputProductDefaultPixelType("shadowmask"), SARSysCnst::DataTypeUInt8);
    EXPECT_EQ(SARUtil::GetSAROutputProductDefaultPixelType(nullptr), SARSysCnst::DataTypeInvalid);
}

TEST(SARNames, CalibrationsAndOperators) {
    EXPECT_EQ(SARUtil::GetRadiometricCalibrationCode("not applicable"), SARSysCnst::CalibrationNotApplicable);
    // The text is not the inverse of the code: "not applicable" is understood on the way in, but
    // comes out as "UNKNOWN".
    EXPECT_STREQ(SARUtil::GetRadiometricCalibrationType(SARSysCnst::CalibrationNotApplicable), "UNKNOWN");
    EXPECT_STREQ(SARUtil::GetRadiometricCalibrationType(SARSysCnst::CalibrationNone), "None");
    EXPECT_EQ(SARUtil::GetRadiometricCalibrationCode("Zebra"), SARSysCnst::CalibrationInvalid);

    auto code = SARSysCnst::OperatorInvalid;
    std::string name;
    EXPECT_EQ(SARUtil::GetSAROperatorCode("ship detection"), SARSysCnst::OperatorInvalid);
    EXPECT_EQ(SARUtil::GetSAROperatorCode("Oil Spill Detection"), SARSysCnst::OperatorInvalid);
    // The same text that GetSAROperatorCode has just refused is accepted here, so the two
    // functions are not interchangeable.
    EXPECT_TRUE(SARUtil::IsSupportedOperator("ship detection", &code));
    EXPECT_EQ(code, SARSysCnst::OperatorShipDetection);
    EXPECT_FALSE(SARUtil::IsSupportedOperator("Generic", &code));
    // A refusal overwrites the code left by the previous call. The generic operator is refused by
    // name but accepted by code.
    EXPECT_EQ(code, SARSysCnst::OperatorInvalid);
    EXPECT_TRUE(SARUtil::IsSupportedOperator(SARSysCnst::OperatorGeneric, &name));
    EXPECT_EQ(name, "Generic");
}

TEST(SARNames, Swaths) {
    const struct {
        const char* swath;
        // -1 stands for a valid swath without a number, such as "IW" for sensor 32. The function
        // reports -1 for invalid swaths as well, so the return value has to tell the two apart;
        // the maximum below maps -2 to -1 for this reason.
        int sensor, subSwath;  // -2: not valid
    } cases[] = {{"IW2", 32, 2}, {"IW4", 33, -2}, {"EW5", 33, 5}, {"S6", 32, 6}, {"S7", 32, -2}, {"IW", 32, -1},
                 {"", 32, -2}, {"IW", 34, -2}, {"", 20, -1},
                 {"001", 20, -2}, {"001", 29, -1}, {"", 29, -2}, {"", 0, -1}, {"", 3, -2}};
    for (const auto& [swath, sensor, expected] : cases) {
        int subSwath = 7;
        EXPECT_EQ(SARUtil::IsValidSwathCode(swath, SARSysCnst::Sensor(sensor), &subSwath), expected != -2) << swath << " " << sensor;
        EXPECT_EQ(subSwath, std::max(expected, -1)) << swath << " " << sensor;
    }
    EXPECT_TRUE(SARUtil::IsTOPSARProduct("EW5", "SENTINEL-1A"));
    EXPECT_FALSE(SARUtil::IsTOPSARProduct("IW1", "S1A"));
    EXPECT_TRUE(SARUtil::IsValidPolarizationBand("vH"));
    EXPECT_FALSE(SARUtil::IsValidPolarizationBand("XC"));
}

TEST(SARNames, TakesSentinelProductNamesApart) {
    std::string fields[13];
    const auto take = [&](const char* name) {
        // Refilled before every call, so that a field the function does not write can be
        // recognised.
        for (auto& field : fields) field = "old";
        auto& f = fields;
        return SARUtil::DecomposeLevel1SentinelProductNamingConvention(name, f[0], f[1], f[2], f[3], f[4], f[5], f[6], f[7], f[8],
                                                                       f[9], f[10], f[11], f[12]);
    };
    // In the order of the parameters, not of the name. "1SDV" splits into 1, S and DV, "GRDH" into
    // GRD and H, and the times gain their separators. The tenth field is not written.
    const std::string expected[13] = {"036852", "2021-03-04T05:06:07", "2021-03-04T05:06:32", "04556B", "S1A", "IW", "DV", "1",
                                      "S", "old", "GRD", "1A2B", "H"};
    EXPECT_TRUE(take("S1A_IW_GRDH_1SDV_20210304T050607_20210304T050632_036852_04556B_1A2B"));
    EXPECT_TRUE(std::ranges::equal(fields, expected));
    EXPECT_TRUE(take(" S1A_IW_GRDH_1SDV_20210304T050607_20210304T050632_036852_04556B_1A2B"));
    EXPECT_TRUE(std::ranges::equal(fields, expected));
    // A hyphen where an underscore belongs makes the whole name fail, and the first field shows
    // that nothing was written.
    EXPECT_FALSE(take("S1A_IW_GRDH_1SDV_20210304T050607_20210304T050632-036852_04556B_1A2B"));
    EXPECT_EQ(fields[0], "old");
}
