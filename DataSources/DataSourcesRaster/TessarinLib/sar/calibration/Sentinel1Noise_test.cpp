/*
 * Checks the removal of thermal noise against values worked out by hand, on products built from
 * short JSON texts. The older product is denoised by interpolation between its range vectors, the
 * newer one by range levels times azimuth factors. The tests denoise small blocks and compare the
 * result code together with the pixels, where 77 stands for an output that was not written. Tests
 * that need other records replace entries of the support data first.
 */
#include "sar/calibration/CalibrationFixture.h"

inline namespace tessarin {

namespace {

// Eleven rows span ten days, so a row is a day, and the two vectors lie on the first and the last
// row.
constexpr char olderProduct[] = R"({"SAR_Product_Version": "2.89", "SAR_Product_Rows:VV": "11",
    "SAR_Noise_StartTime:VV": "2020-01-01T00:00:00", "SAR_Noise_StopTime:VV": "2020-01-11T00:00:00", "SAR_Noise_NoiseVectors:VV": [
    {"line": "0", "azimuthTime": "2020-01-01T00:00:00", "pixel": "0 40", "noiseLut": "2 4"},
    {"line": "10", "azimuthTime": "2020-01-11T00:00:00", "pixel": "0 40", "noiseLut": "6 8"}]})";
constexpr const wchar_t* olderVectors = L"SAR_Noise_NoiseVectors:VV";

constexpr char newerProduct[] = R"({"SAR_Product_Version": "2.90", "SAR_Product_ProductType": "grd",
    "SAR_Product_AzimuthTimeInterval": "86400",
    "SAR_Product_FirstLineUtcTime": "2020-01-01T00:00:00", "SAR_Product_Rows:VV": "20",
    "SAR_Noise_StartTime:VV": "2020-01-01T00:00:00", "SAR_Noise_StopTime:VV": "2020-01-20T00:00:00", "SAR_Noise_NoiseRangeVectors:VV": [
    {"line": "0", "azimuthTime": "2020-01-01T00:00:00", "pixel": "0 20", "noiseRangeLut": "100 300"},
    {"line": "8", "azimuthTime": "2020-01-09T00:00:00", "pixel": "0 10 20", "noiseRangeLut": "200 200 400"}],
    "SAR_Noise_NoiseAzimuthVectors:VV": [
    {"swath": "IW1", "firstAzimuthLine": "0", "lastAzimuthLine": "19", "firstRangeSample": "0", "lastRangeSample": "11",
        "line": "0 8 16", "noiseAzimuthLut": "1 2 2"},
    {"swath": "iw2", "firstAzimuthLine": "5", "lastAzimuthLine": "5", "firstRangeSample": "12", "lastRangeSample": "12",
        "line": "5", "noiseAzimuthLut": "3"}],
    "SAR_Product_SwathMergeList:VV": [
    {"swath": "IW1", "swathBoundsList": [{"firstAzimuthLine": "0", "lastAzimuthLine": "19"}]},
    {"swath": "IW2", "swathBoundsList": [{"firstAzimuthLine": "0", "lastAzimuthLine": "9"},
        {"firstAzimuthLine": "10", "lastAzimuthLine": "19"}]}]})";
constexpr const wchar_t *rangeVectors = L"SAR_Noise_NoiseRangeVectors:VV", *azimuthVectors = L"SAR_Noise_NoiseAzimuthVectors:VV";

// Each call has its own calibrator, so nothing that an earlier one has read carries over when a
// test changes the product.
Calibrated denoise(const RadarProduct& radarProduct, const Block& block) {
    const auto raster = radarProduct.Raster();
    Sentinel1Calibrator calibrator(raster);
    return calibrate(calibrator, raster.get(), block, RemoveThermalNoise);
}

TEST(Sentinel1Noise, IsInterpolatedBetweenTheVectorsOfOlderProducts) {
    const RadarProduct radarProduct(olderProduct);
    // A value of 3 is a power of 9. At column 10 the vectors give 2.5 and 6.5, so the noise is 4.5
    // in row 5 and 6.5 in row 10. Column 60 lies past the last position and gets 5 and 9, hence 9
    // - 7 = 2. A value of 2 has power 4, which is below 4.5 and ends at the floor; an integer
    // output turns that into 0.
    const struct { Block block; double expected; } cases[] = {
        {{10, 5, 1, 1, {3}}, 4.5}, {{10, 10, 1, 1, {3}}, 2.5}, {{60, 5, 1, 1, {3}}, 2}, {{10, 5, 1, 1, {2}}, 0.00001},
        {{10, 5, 1, 1, {2}, rstPixelU16, rstPixelF32}, 0.00001f}, {{10, 5, 1, 1, {2}, rstPixelU16, rstPixelU16}, 0}};
    for (const auto& [block, expected] : cases)
        EXPECT_EQ(denoise(radarProduct, block), (Calibrated{S_OK, {expected}})) << block.column << ", " << block.row;
}

TEST(Sentinel1Noise, GoesOnBeforeTheFirstVectorAndItsFirstColumn) {
    RadarProduct radarProduct(olderProduct);
    ASSERT_EQ(radarProduct.Data().SetJSON(olderVectors, LR"([
        {"line": "5", "azimuthTime": "2020-01-06T00:00:00", "pixel": "20 40", "noiseLut": "2 4"},
        {"line": "10", "azimuthTime": "2020-01-11T00:00:00", "pixel": "20 40", "noiseLut": "3 5"}])"), S_OK);
    // Row 0 is five days before the first vector, and the vectors are five days apart, so muY is
    // -1 and the noise 2 * 1 - 2 = 0.
    EXPECT_EQ(denoise(radarProduct, {10, 0, 1, 1, {3}}), (Calibrated{S_OK, {9}}));  // 1 in the first vector, 2 in the second
}

TEST(Sentinel1Noise, FailsWhereAVectorLacksItsColumns) {
    // No columns at all, then a single one: both are too few to interpolate.
    for (const wchar_t* columns : {L"", LR"("pixel": "40", )"}) {
        RadarProduct radarProduct(olderProduct, {L"VV"}, L"Intensity");
        ASSERT_EQ(radarProduct.Data().SetJSON(olderVectors, String(LR"([
            {"line": "0", "azimuthTime": "2020-01-01T00:00:00", "pixel": "0 40", "noiseLut": "2 4"},
            {"line": "4", "azimuthTime": "2020-01-05T00:00:00", "pixel": "0 40", "noiseLut": "6 8"},
            {"line": "8", "azimuthTime": "2020-01-09T00:00:00", )") + columns + LR"("noiseLut": "6 8"}])"), S_OK);
        Block block{0, 2, 1, 4, {10, 10, 10, 10}};
        // Rows 2 and 3 lie between the first two vectors and lose 4 and 5. Row 4 is the first to
        // need the third vector, so the call fails there with two rows already written.
        EXPECT_EQ(denoise(radarProduct, block), (Calibrated{E_FAIL, {6, 5, 77, 77}}));
        // With no valid pixels the levels are never computed, and the incomplete vector goes
        // unnoticed.
        block.mask = 0;
        EXPECT_EQ(denoise(radarProduct, block), (Calibrated{S_OK, {77, 77, 77, 77}}));
    }
}

TEST(Sentinel1Noise, IsChosenByTheVersionOfTheProduct) {
    RadarProduct radarProduct(olderProduct);
    // The version with a comma takes the newer way and fails because the product has no azimuth
    // vectors. 2.10 is the number 2.1, and a text that is no number also takes the older way.
    const struct { const wchar_t* version; Calibrated expected; } cases[] = {
        {L"2,9", {E_FAIL, {77}}}, {L"2.10", {S_OK, {4.5}}}, {L"new", {S_OK, {4.5}}}};
    for (const auto& [version, expected] : cases) {
        radarProduct.Data().SetText(L"SAR_Product_Version", version);
        EXPECT_EQ(denoise(radarProduct, {10, 5, 1, 1, {3}}), expected);
    }
    radarProduct.Data().SetText(L"SAR_Product_Version", L"2.9");  // stripmap products list none
    // Empty lists are accepted and give a count of 0, so even version 2.9 is interpolated by time.
    radarProduct.Data().SetJSON(azimuthVectors, L"[]");
    radarProduct.Data().SetJSON(L"SAR_Product_SwathMergeList:VV", L"[]");
    EXPECT_EQ(denoise(radarProduct, {10, 5, 1, 1, {3}}), (Calibrated{S_OK, {4.5}}));
    radarProduct.Remove(L"SAR_Noise_StopTime:VV");
    EXPECT_EQ(denoise(radarProduct, {10, 5, 1, 1, {3}}).result, E_FAIL);
}

TEST(Sentinel1Noise, IsTheProductOfBothDirectionsInNewerProducts) {
    RadarProduct radarProduct(newerProduct, {L"VV"}, L"Intensity", rstPixelF64);
    const auto at = [](double column, double row) { return Block{column, row, 1, 1, {10000}, rstPixelF64}; };
    const struct { double column, row, noise; } cases[] = {
        {12, 5, 720},  // no vector in its line: the nearest of the swath
        {0, 0, 100}, {10, 0, 200}, {10, 4, 300}, {0, 4, 225}, {10, 8, 400},
        {0, 16, 600},  // extrapolated after the last vector
        {13, 5, 0}, {12, 6, 0}};  // no vector covers them
    for (const wchar_t* type : {L"GRD", L"SLC"}) {
        radarProduct.Data().SetText(L"SAR_Product_ProductType", type);
        for (const auto& [column, row, noise] : cases)
            EXPECT_THAT(denoise(radarProduct, at(column, row)), Gives(S_OK, std::vector{10000 - noise})) << column << ", " << row;
    }
    // All at once, from a corner inside the image.
    const Calibrated whole = denoise(radarProduct, {10, 4, 4, 2, std::vector<double>(8, 10000), rstPixelF64});
    const auto alone = [&](double column, double row) { return denoise(radarProduct, at(column, row)).values[0]; };
    // Columns 12 and 13 are outside IW1, and of their four pixels iw2 covers just the one in row
    // 5, with 10000 - 720.
    EXPECT_THAT(whole, Gives(S_OK, std::vector<double>{9700, alone(11, 4), 10000, 10000, alone(10, 5), alone(11, 5), 9280, 10000}));
    // The interval as a number must work like the text before.
    radarProduct.supportData->SetProperty(L"SAR_Product_AzimuthTimeInterval"_bstr, Variant(86400.0));
    EXPECT_THAT(denoise(radarProduct, at(10, 4)), Gives(S_OK, std::vector{9700.0}));
}

TEST(Sentinel1Noise, TakesWhatVectorsThereAre) {
    constexpr wchar_t first[] = LR"([{"line": "0", "azimuthTime": "2020-01-01T00:00:00", "pixel": "0 20", "noiseRangeLut": "100 300"},)";
    const struct { String vectors; Calibrated expected; } cases[] = {
        {String(first) + LR"({"line": "8", "azimuthTime": "2020-01-09T00:00:00", "pixel": "0", "noiseRangeLut": "900"}])", {S_OK, {700}}},
        {LR"([{"line": "30", "azimuthTime": "2020-01-31T00:00:00", "pixel": "0 20", "noiseRangeLut": "100 300"}])",
         {S_OK, {700}}},  // of no swath
        {LR"([{"line": "8", "azimuthTime": "2020-01-09T00:00:00", "pixel": "0", "noiseRangeLut": "900"}])", {E_FAIL, {77}}},
        {L"[]", {E_FAIL, {77}}}};
    for (const auto& [vectors, expected] : cases) {
        RadarProduct radarProduct(newerProduct, {L"VV"}, L"Intensity");
        ASSERT_EQ(radarProduct.Data().SetJSON(rangeVectors, vectors), S_OK);
        EXPECT_EQ(denoise(radarProduct, {10, 4, 1, 1, {1000}}), expected);
    }
}

}

}
