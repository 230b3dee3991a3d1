/*
 * Runs the calibrator on blocks of small one-band products and compares result codes and pixels.
 * The helper `calibrate` stores a gain record and a noise record under the keys for sigma, then
 * calibrates one block. `tableOf` uses it to make a table of noise levels visible through the
 * pixels. The cases cover gains, the expansion of samples, noise removal, conversion to whole
 * numbers and masks.
 */
#include <cmath>
#include "sar/calibration/CalibrationFixture.h"

inline namespace tessarin {

namespace {

Calibrated calibrate(const String& record, const Block& block, const wchar_t* unit = L"Amplitude", CalibrationType type = CalibrateByTable,
                     const String& noise = L"{}") {
    RadarProduct radarProduct("{}", {L"HH"}, unit, block.type);
    EXPECT_EQ(radarProduct.Data().SetJSON(L"SAR_Calibration_Sigma_CalibrationVectors:HH", record), S_OK);
    EXPECT_EQ(radarProduct.Data().SetJSON(L"SAR_Noise_Sigma_NoiseVectors:HH", noise), S_OK);
    const auto raster = radarProduct.Raster();
    RCMCalibrator calibrator(raster);
    // 1 selects sigma, which must match the keys of the two records above.
    calibrator.PutRadiometricCalibType(1);
    // The function of the same name in this namespace hides the one in the fixture, which is found
    // through the namespace of its arguments.
    return calibrate(calibrator, raster.get(), block, type);
}

// The noise of intensities is the table itself.
std::vector<double> tableOf(const wchar_t* record, int32_t columns) {
    // Pixels of 1000 leave room for levels up to 1000. A higher level would give a negative
    // result, which is replaced, and the level could not be recovered.
    const Block block{0, 0, columns, 1, std::vector<double>(size_t(columns), 1000), rstPixelF64};
    std::vector<double> values = calibrate(L"{}", block, L"Intensity", RemoveThermalNoise, record).values;
    for (double& value : values) value = 1000 - value;
    return values;
}

TEST(RCMCalibrator, DividesByTheGainOfTheColumn) {
    constexpr wchar_t record[] = LR"({"stepSize": -4, "numberOfValues": 3, "gains": "4 8 16", "offset": 1.0})";
    // The table is 16 14 12 10 8 7 6 5 4 4 4 4, so columns 2 to 4 have gains 12, 10 and 8. The
    // dividend is 5 * 5 + 1 = 26.
    EXPECT_THAT(calibrate(record, {2, 0, 3, 1, {5, 5, 5}}), Gives(S_OK, std::vector{26.0 / 12, 26.0 / 10, 26.0 / 8}));
    EXPECT_THAT(calibrate(record, {12, 0, 1, 1, {5}}), Gives(S_OK, std::vector{26.0}));  // beyond the table
    for (const auto type : {rstPixelC16, rstPixelC64})
        EXPECT_THAT(calibrate(LR"({"stepSize": 1, "numberOfValues": 1, "gains": "2", "offset": 7.0})", {.values = {3, 4}, .type = type}),
                    Gives(S_OK, std::vector{6.25}));  // by its square, without the offset
    // Without gains no pixel is written, and 77 remains.
    EXPECT_EQ(calibrate(L"{}", {.values = {5}}), (Calibrated{E_FAIL, {77}}));
}

TEST(RCMCalibrator, SpreadsSampledValuesOverTheColumns) {
    // Among the cases are a missing step, which runs backward by one column, a list shorter than
    // its declared count, and the largest numbers, which must neither overflow nor fill the
    // memory.
    const struct { const wchar_t* record; std::vector<double> expected; } cases[] = {
        {LR"({"noiseLevelValues": "0 10", "stepSize": 2, "numberOfValues": 2})", {1, 5.5, 10, 10}},
        {LR"({"noiseLevelValues": "0 10", "stepSize": -2, "numberOfValues": 2})", {10, 5.5, 1, 1}},
        {LR"({"noiseLevelValues": "-10 0 10", "stepSize": -1, "pixelFirstNoiseValue": 3})", {0, 10, 1, 0.1}},
        {LR"({"noiseLevelValues": "-10 0 10", "numberOfValues": 3})", {10, 1, 0.1}},
        {LR"({"noiseLevelValues": "-10 0", "stepSize": 1, "numberOfValues": 4})", {0.1, 1, 0, 0}},
        {LR"({"noiseLevelValues": "10 10", "stepSize": 2147483647, "numberOfValues": 2147483647})", {10, 10}},
        {LR"({"noiseLevelValues": "10", "stepSize": -1, "pixelFirstNoiseValue": 2147483647})", {0, 0}}};
    for (const auto& [record, expected] : cases)
        EXPECT_THAT(tableOf(record, int32_t(expected.size())), testing::Pointwise(testing::DoubleNear(1e-9), expected))
            << String(record).ToUtf8();
}

// Levels are given for calibrated pixels.
TEST(RCMCalibrator, RemovesTheNoiseOfTheFileItself) {
    constexpr wchar_t gains[] = LR"({"stepSize": 1, "numberOfValues": 2, "gains": "2 4"})";
    constexpr wchar_t noise[] = LR"({"stepSize": 1, "numberOfValues": 2, "noiseLevelValues": "10 10"})";
    // Ten decibels are a level of 10. Amplitudes: 100 - 10 * 2 = 80 and 100 - 10 * 4 = 60. Complex
    // pixels have power 200 and use squared gains: 200 - 40 = 160 and 200 - 160 = 40. Intensities
    // use no gain, and 5 - 10 is negative, so it is replaced.
    const struct { const wchar_t* unit; rstPixelType type; std::vector<double> values, expected; } cases[] = {
        {L"Amplitude", rstPixelU16, {10, 10}, {80, 60}},
        {L"Amplitude", rstPixelC16, {10, 10, 10, 10}, {160, 40}},
        {L"Intensity", rstPixelU16, {100, 5}, {90, 0.00001}}};
    for (const auto& [unit, type, values, expected] : cases)
        EXPECT_THAT(calibrate(gains, {0, 0, 2, 1, values, type}, unit, RemoveThermalNoise, noise), Gives(S_OK, expected));
}

TEST(RCMCalibrator, StoresTheLowBitsOfWholeNumbers) {
    constexpr double none = NAN;
    // 70000 - 65536 = 4464, and 4294967301 - 4294967296 = 5. NaN and infinity become the minimum
    // of the wider type, whose low 8 or 16 bits are 0.
    const struct { double value; rstPixelType type; double expected; } cases[] = {
        {300.7, rstPixelU8, 44}, {70000.5, rstPixelS16, 4464}, {4294967301.0, rstPixelU32, 5}, {2147483648.0, rstPixelS32, -2147483648.0},
        {2147483647.5, rstPixelS32, 2147483647}, {none, rstPixelS32, -2147483648.0}, {none, rstPixelU32, 0}, {none, rstPixelU8, 0},
        {INFINITY, rstPixelU16, 0}};
    constexpr wchar_t record[] = LR"({"stepSize": 1, "numberOfValues": 1, "gains": "1"})";
    for (const auto& [value, type, expected] : cases)
        EXPECT_EQ(calibrate(record, {.values = {value}, .type = rstPixelF64, .output = type}, L"Intensity"), (Calibrated{S_OK, {expected}}))
            << value << " as " << type;
    // A double holds each 32-bit integer exactly, so the largest one survives reading and writing.
    EXPECT_EQ(calibrate(record, {.values = {4294967295.0}, .type = rstPixelU32}, L"Intensity"), (Calibrated{S_OK, {4294967295.0}}));
}

// Invalid pixels between valid ones, over more than one piece of a row.
TEST(RCMCalibrator, WritesValidPixelsOnly) {
    // A row is processed as 1024 and 476 pixels. The second row starts at pixel 1500, the fifth
    // bit of a mask byte, so runs must also be found from the middle of a byte.
    const Block block{0, 0, 1500, 2, std::vector<double>(3000, 5), rstPixelU16, rstPixelF32, 0xB1};
    const Calibrated result = calibrate(LR"({"stepSize": 1, "numberOfValues": 1, "gains": "1"})", block);
    ASSERT_EQ(result.result, S_OK);
    // The shift binds tighter than `&`, so this tests the mask bit of pixel i. Valid pixels hold 5
    // * 5 = 25.
    for (size_t i = 0; i < result.values.size(); ++i) ASSERT_EQ(result.values[i], 0xB1 & 0x80 >> i % 8 ? 25 : 77) << i;
}

}

}
