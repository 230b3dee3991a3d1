/*
 * Runs single pixels and small blocks through RCMCalibrator to test how rasters, units, planes and
 * blocks are accepted or refused. A calibrator gets its raster from the constructor or PutRaster,
 * and only then can Calibrate succeed. The blocks for the results are filled with 77 beforehand,
 * so a 77 that is still there shows that nothing was written, even where the call reports success.
 */
#include "sar/calibration/CalibrationFixture.h"

inline namespace tessarin {

namespace {

// Only VV has a record here. The test with an HH plane relies on that gap.
constexpr char product[] = R"({"SAR_Calibration_Beta_CalibrationVectors:VV": {"stepSize": 1, "numberOfValues": 1, "gains": "2"}})";

// The using-declaration makes AdjustTLC public, so that the test can call it without a whole
// calibration.
struct Placing : RCMCalibrator {
    using RCMCalibrator::RCMCalibrator;
    using RadarCalibrator::AdjustTLC;
};

TEST(RadarCalibrator, PlacesABlockOfAnotherViewInItsRaster) {
    Placing calibrator(makeRaster({.columns = 100, .rows = 100}));
    // The expected corners fit an offset in cells of the view, plus a half, truncated toward zero.
    // Column: 26 / 10 + 0.5 = 3.1 gives 3, and -16 / 10 + 0.5 = -1.1 gives -1. Row: a view that
    // starts 7 above the raster gives 3 - 0.7 + 0.5 = 2.8, thus 2.
    const struct { double left, top, column, row, expectedColumn, expectedRow; } cases[] = {
        {26, 107, 0, 0, 3, 0}, {26, 107, 4, 3, 7, 2}, {-16, 100, 0, 0, -1, 0}, {0, 100, 2, 5, 2, 5}};
    for (const auto& [left, top, column, row, expectedColumn, expectedRow] : cases) {
        // Ten rows of size 10 make the view 100 high, hence the bottom edge at top - 100.
        const auto view = makeRaster({.columns = 10, .rows = 10, .left = left, .bottom = top - 100, .cellSize = 10});
        ComPtr<IPnt> corner;
        double x = 0, y = 0;
        ASSERT_EQ(calibrator.AdjustTLC(makePnt(column, row).get(), view.get(), nullptr, &corner), S_OK);
        corner->QueryCoords(&x, &y);
        EXPECT_EQ(std::pair(x, y), std::pair(expectedColumn, expectedRow));
    }
}

TEST(RadarCalibrator, AsksForARasterWithSupportDataAndAUnit) {
    // A null raster yields S_FALSE, which FAILED() does not count as an error; a raster without
    // support data is a real failure.
    EXPECT_EQ(RCMCalibrator().PutRaster(nullptr), S_FALSE);
    EXPECT_EQ(RCMCalibrator().PutRaster(makeRaster()), E_FAIL);
    const struct { const wchar_t* unit; HRESULT expected; } cases[] = {
        {nullptr, S_OK}, {L"Amplitude", S_OK}, {L"norvIntensity", S_OK}, {L"AmplitudeDB", E_FAIL}, {L"nonsense", E_FAIL}, {L"", E_FAIL}};
    for (const auto& [unit, expected] : cases) {
        const auto raster = RadarProduct(product, {L"VV"}, unit).Raster();
        // A constructor cannot return a status, so the second calibrator has to report a refused
        // unit later, from Calibrate.
        RCMCalibrator calibrator, calibrator2(raster);
        EXPECT_EQ(calibrator.PutRaster(raster), expected) << String(unit).ToUtf8();
        EXPECT_EQ(calibrate(calibrator2, raster.get(), {.values = {2}}, CalibrateByTable).result, expected) << String(unit).ToUtf8();
        EXPECT_EQ(calibrator.PutRaster(makeRaster()), E_FAIL) << "what it knew of the former raster is gone";
    }
}

TEST(RadarCalibrator, PassesOverPlanesThatItCannotCalibrate) {
    RadarProduct radarProduct(product, {L"VV", L"HH", L"VV"});
    const auto raster = radarProduct.Raster();
    RCMCalibrator calibrator(raster, CalibrateByTable);
    const auto input = makeBlock(3, 1, 1, rstPixelU16, {2, 2, 2}), output = makeBlock(3, 1, 1, rstPixelF64, {77, 77, 77});
    // Planes are handled in order: the first VV is written, then HH fails and the second VV is
    // never reached.
    EXPECT_EQ(calibrator.Calibrate(makePnt(0, 0).get(), raster.get(), input.get(), output.get()), E_FAIL);
    EXPECT_EQ(pixelsOfBlock(output.get()), "2 | 77 | 77") << "a band without a record ends the call";

    // The same calibrator sees the new record, so the failed search for HH was not remembered. The
    // call still returns E_FAIL, although both VV planes are now written.
    radarProduct.Data().SetJSON(L"SAR_Calibration_Beta_CalibrationVectors:HH", L"{}");
    EXPECT_EQ(calibrator.Calibrate(makePnt(0, 0).get(), raster.get(), input.get(), output.get()), E_FAIL);
    EXPECT_EQ(pixelsOfBlock(output.get()), "2 | 77 | 2") << "one without values does not";
}

TEST(RadarCalibrator, LeavesPlanesWithoutANameAlone) {
    const RadarProduct radarProduct(product, {L"VV", L""});
    const auto raster = radarProduct.Raster();
    RCMCalibrator calibrator(raster, CalibrateByTable);
    const auto input = makeBlock(2, 1, 1, rstPixelU16, {2, NAN}), output = makeBlock(2, 1, 1, rstPixelF64, {77, 77});
    EXPECT_EQ(calibrator.Calibrate(makePnt(0, 0).get(), raster.get(), input.get(), output.get()), S_OK);
    EXPECT_EQ(pixelsOfBlock(output.get()), "2 | 77");
}

TEST(RadarCalibrator, WritesNothingWithoutAPassOrAKernel) {
    const RadarProduct radarProduct(product);
    const auto raster = radarProduct.Raster();
    RCMCalibrator calibrator(raster);
    EXPECT_EQ(calibrate(calibrator, raster.get(), {.values = {2}, .mask = 0x7F}, NoCalibration), (Calibrated{E_FAIL, {77}}));
    need<IRasterProps>(raster)->put_PixelType(rstPixelD8);
    // The raster is handed over again after its pixel type has changed. The same call then returns
    // S_OK instead of E_FAIL, still without touching the 77.
    ASSERT_EQ(calibrator.PutRaster(raster), S_OK);
    EXPECT_EQ(calibrate(calibrator, raster.get(), {.values = {2}, .mask = 0x7F}, NoCalibration), (Calibrated{S_OK, {77}}));
}

TEST(RadarCalibrator, RefusesBlocksThatDoNotFit) {
    const RadarProduct radarProduct(product);
    const auto raster = radarProduct.Raster();
    const auto corner = makePnt(0, 0);
    const auto fitting = makeBlock(1, 4, 4, rstPixelU16), output = makeBlock(1, 4, 4, rstPixelF32);
    RCMCalibrator calibrator(raster, CalibrateByTable), empty;
    EXPECT_EQ(empty.Calibrate(corner.get(), raster.get(), fitting.get(), output.get()), E_POINTER);
    // This call succeeds, so each refusal below is due to the one argument that differs from it.
    EXPECT_EQ(calibrator.Calibrate(corner.get(), raster.get(), fitting.get(), output.get()), S_OK);
    EXPECT_EQ(calibrator.Calibrate(nullptr, raster.get(), fitting.get(), output.get()), E_INVALIDARG);
    EXPECT_EQ(calibrator.Calibrate(corner.get(), nullptr, fitting.get(), output.get()), E_INVALIDARG);
    // In turn: no block, one side too short, the other side too short, and a pixel type other than
    // the raster's U16.
    const ComPtr<IPixelBlock> unfit[] = {
        nullptr, makeBlock(1, 4, 3, rstPixelU16), makeBlock(1, 3, 4, rstPixelU16), makeBlock(1, 4, 4, rstPixelU8)};
    for (const auto& input : unfit) EXPECT_EQ(calibrator.Calibrate(corner.get(), raster.get(), input.get(), output.get()), E_INVALIDARG);
    EXPECT_EQ(calibrator.Calibrate(corner.get(), raster.get(), fitting.get(), makeBlock(2, 4, 4, rstPixelF32).get()), E_INVALIDARG);
}

}

}
