/*
 * Calibrates small blocks with Sentinel1Calibrator against a product whose gains are simple enough
 * to check by hand. Tests change the support data, the key properties or the calibrator's settings
 * and compare the status and the pixels. An expected value is the squared amplitude divided by the
 * squared interpolated gain, while 77 marks a pixel that was not written. The raster must be set
 * before the radiometric type, which is refused without one.
 */
#include "sar/calibration/CalibrationFixture.h"

inline namespace tessarin {

namespace {

// Eleven rows span ten days, so one row is one day and the vectors' lines agree with their times.
// The constant gamma of 5 makes a mix-up with sigmaNought visible.
constexpr char product[] = R"({"SAR_Product_Version": "2.90", "SAR_Product_Rows:VV": "11",
    "SAR_Calibration_StartTime:VV": "2020-01-01T00:00:00", "SAR_Calibration_StopTime:VV": "2020-01-11T00:00:00",
    "SAR_Calibration_CalibrationVectors:VV": [
    {"line": "0", "azimuthTime": "2020-01-01T00:00:00", "pixel": "0 40 80 120", "sigmaNought": "2 4 6 10", "gamma": "5 5 5 5"},
    {"line": "4", "azimuthTime": "2020-01-05T00:00:00", "pixel": "0 40 80 120", "sigmaNought": "10 12 14 16", "gamma": "5 5 5 5"},
    {"line": "8", "azimuthTime": "2020-01-09T00:00:00", "pixel": "0 40 80 120", "sigmaNought": "20 20 20 20", "gamma": "5 5 5 5"}]})";
constexpr const wchar_t* vectors = L"SAR_Calibration_CalibrationVectors:VV";

// Builds a new calibrator for each call, so tables read for an earlier call cannot hide a change
// to the product.
Calibrated sigma(const RadarProduct& radarProduct, const Block& block) {
    const auto raster = radarProduct.Raster();
    Sentinel1Calibrator calibrator(raster);
    EXPECT_EQ(calibrator.PutRadiometricCalibType(1), S_OK);
    return calibrate(calibrator, raster.get(), block, CalibrateByTable);
}

TEST(Sentinel1Calibration, InterpolatesBetweenVectorsAndColumns) {
    const RadarProduct radarProduct(product);
    const struct { Block block; double expected; } cases[] = {
        {{50, 2, 1, 1, {17}}, 4},
        {{50, 10, 1, 1, {95}}, 16},  // after the last vector
        {{0, 0, 1, 1, {4}}, 4},
        {{120, 0, 1, 1, {20}}, 4},  // on the last sample
        {{160, 0, 1, 1, {28}}, 4},  // and after it
    };
    for (const auto& [block, expected] : cases)
        EXPECT_THAT(sigma(radarProduct, block), Gives(S_OK, std::vector{expected})) << block.column << ", " << block.row;
}

TEST(Sentinel1Calibration, FollowsTheQuantityAndTheProduct) {
    RadarProduct radarProduct(product), other(product);
    const auto raster = radarProduct.Raster(), otherRaster = other.Raster();
    ASSERT_EQ(other.Data().SetJSON(vectors, LR"([
        {"line": "0", "azimuthTime": "2020-01-01T00:00:00", "pixel": "0 40", "gamma": "10 10"},
        {"line": "4", "azimuthTime": "2020-01-05T00:00:00", "pixel": "0 40", "gamma": "10 10"}])"), S_OK);
    const Block block{0, 0, 1, 1, {10}};
    Sentinel1Calibrator calibrator;
    EXPECT_EQ(calibrator.PutRadiometricCalibType(1), E_POINTER);
    EXPECT_EQ(calibrator.PutRaster(raster), S_OK);
    // The sigmaNought gain at the corner is 2, so (10 / 2)^2 = 25. With gamma it is 5, which gives
    // 4 below.
    EXPECT_THAT(calibrate(calibrator, raster.get(), block, CalibrateByTable), Gives(S_OK, std::vector{25.0}));
    const Sentinel1Calibrator earlier = calibrator;
    EXPECT_EQ(calibrator.PutRadiometricCalibType(2), S_OK);
    EXPECT_THAT(calibrate(calibrator, raster.get(), block, CalibrateByTable), Gives(S_OK, std::vector{4.0}));
    EXPECT_EQ(calibrator.PutRaster(otherRaster), S_OK);
    // The gamma of the other product is 10, hence 1. The radiometric type outlasts the change of
    // raster, but the tables of the former raster do not.
    EXPECT_THAT(calibrate(calibrator, otherRaster.get(), block, CalibrateByTable), Gives(S_OK, std::vector{1.0}));

    radarProduct.Remove(vectors);  // tables are read once, also for copies
    Sentinel1Calibrator copy = earlier;
    // 25 instead of 4 shows that the copy kept sigmaNought although the original had moved on to
    // gamma.
    EXPECT_THAT(calibrate(copy, raster.get(), block, CalibrateByTable), Gives(S_OK, std::vector{25.0}));
    // Just outside both ends of the range of types. The setter's status is not examined; the
    // refusal has to come from Calibrate.
    for (const int32_t type : {-1, 3}) {
        copy.PutRadiometricCalibType(type);
        EXPECT_EQ(calibrate(copy, raster.get(), block, CalibrateByTable).result, E_INVALIDARG);
    }
}

TEST(Sentinel1Calibration, TakesThePowerOfComplexPixels) {
    const RadarProduct radarProduct(product, {L"VV"}, L"nonsense", rstPixelC16);
    const auto raster = radarProduct.Raster();
    Sentinel1Calibrator calibrator;
    // The unit "nonsense" does no harm here, as the pixels are complex.
    ASSERT_EQ(calibrator.PutRaster(raster), S_OK);
    calibrator.PutRadiometricCalibType(1);
    // The mask's highest bit belongs to the first pixel. It is clear in 0x40, so that pixel keeps
    // 77. The second has the power 9 + 16 = 25 and, at column 1, the gain 2 + 2 / 40 = 2.05, thus
    // 25 / 4.2025.
    const Block block{.columns = 2, .values = {9, 9, 3, 4}, .type = rstPixelC16, .mask = 0x40};
    EXPECT_THAT(calibrate(calibrator, raster.get(), block, CalibrateByTable), Gives(S_OK, std::vector{77, 5.948839976204640}));
}

TEST(Sentinel1Calibration, FindsTheVectorsOfASwath) {
    RadarProduct radarProduct(product);
    // Lower case on purpose: the comparison with SLC ignores case, but the key takes the type as
    // it is written, hence "IW1-slc-VV" below.
    radarProduct.SetKey(L"Product Type", L"slc");
    const Block block{50, 2, 1, 1, {17}};
    EXPECT_EQ(sigma(radarProduct, block).result, E_FAIL) << "no swath";
    radarProduct.SetKey(L"Swath", L"IW1");
    EXPECT_EQ(sigma(radarProduct, block).result, E_FAIL) << "vectors of the band alone";
    // The number of rows is not copied, because it is looked up by band even for a swath.
    for (const wchar_t* name : {L"StartTime", L"StopTime", L"CalibrationVectors"}) {
        Variant value;
        radarProduct.supportData->GetProperty(BString(String(L"SAR_Calibration_") + name + L":VV"), value.Out());
        radarProduct.supportData->SetProperty(BString(String(L"SAR_Calibration_") + name + L":IW1-slc-VV"), value);
    }
    EXPECT_THAT(sigma(radarProduct, block), Gives(S_OK, std::vector{4.0}));
}

TEST(Sentinel1Calibration, RefusesOldProducts) {
    RadarProduct radarProduct(product);
    // 2.34 is the first version accepted. The last case is a number, not text, so it counts as a
    // missing version and is not refused.
    const struct { Variant version; HRESULT expected; } cases[] = {
        {L"2.34", S_OK}, {L"2.33", RASTER_E_OLD_PRODUCT}, {L"2,33", RASTER_E_OLD_PRODUCT}, {2.3, S_OK}};
    for (const auto& [version, expected] : cases) {
        radarProduct.supportData->SetProperty(L"SAR_Product_Version"_bstr, version);
        Sentinel1Calibrator calibrator;
        // With the type set first, PutRaster itself reports the old product; in sigma() the raster
        // comes first and Calibrate reports it.
        calibrator.PutCalibrationType(CalibrateByTable);
        EXPECT_EQ(calibrator.PutRaster(radarProduct.Raster()), expected);
        EXPECT_EQ(sigma(radarProduct, {0, 0, 1, 1, {4}}).result, expected) << "the raster came before the type";
    }
}

TEST(Sentinel1Calibration, FailsWithoutUsableTables) {
    // A null json removes the entry, one that starts with a bracket is stored as JSON, and other
    // text as a string. Usable tables turn the pixel 2 with gain 2 into 1.
    const struct { const wchar_t *name, *json; HRESULT expected; double value; } cases[] = {
        {L"SAR_Calibration_StartTime:VV", nullptr, E_FAIL, 77},
        {L"SAR_Calibration_StopTime:VV", L"no time", E_FAIL, 77},
        {L"SAR_Product_Rows:VV", nullptr, S_OK, 1},  // as many as the raster has
        {L"SAR_Product_Rows:VV", L"1", S_OK, 1},
        {vectors, nullptr, E_FAIL, 77},
        {vectors, L"[]", E_FAIL, 77},
        {vectors, LR"([{"line": "0", "azimuthTime": "2020-01-01T00:00:00", "pixel": "0", "sigmaNought": "2"}])", E_FAIL, 77},
        {vectors, LR"([{"line": "0", "azimuthTime": "2020-01-01T00:00:00", "pixel": "0 0", "sigmaNought": "2 2"}])", E_FAIL, 77},
        {vectors, LR"([{"line": "0", "azimuthTime": "2020-01-01T00:00:00", "pixel": "0 40", "sigmaNought": "2 2"}])", S_OK, 1},
        {vectors, LR"([{"azimuthTime": "2020-01-01T00:00:00", "pixel": "0 40", "sigmaNought": "2 2"}])", E_FAIL, 77},
        {vectors, LR"([{"line": "0", "azimuthTime": "2020-01-01T00:00:00", "pixel": "0 40", "sigmaNought": "2"}])", E_FAIL, 77},
    };
    for (const auto& [name, json, expected, value] : cases) {
        // A new product for each case, since the changes to its support data would carry over.
        RadarProduct radarProduct(product);
        if (!json) radarProduct.Remove(name);
        else if (*json != L'[') radarProduct.Data().SetText(name, json);
        else ASSERT_EQ(radarProduct.Data().SetJSON(name, json), S_OK);
        EXPECT_THAT(sigma(radarProduct, {0, 0, 1, 1, {2}}), Gives(expected, std::vector{value}))
            << String(name).ToUtf8() << " " << String(json).ToUtf8();
    }
}

}

}
