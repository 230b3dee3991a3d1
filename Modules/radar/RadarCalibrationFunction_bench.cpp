// A scene through the calibration function, against its pixels as the file holds them.
#include <benchmark/benchmark.h>
#include "Modules/testing/testing.h"

inline namespace tessarin {

namespace {

using namespace testing_support;

constexpr int32_t columns = 10000, rows = 4000, strip = 200;

void readScene(benchmark::State& state, bool isCalibrated) {
    const TemporaryFolder folder;
    const auto dataset = makeFile(folder / "scene.tif", {.columns = columns, .rows = rows, .type = rstPixelU16});
    ComPtr<IRadarSupportData> data;
    check(need<IRasterKeyProperties>(dataset)->SetBandProperty(L"BandName"_bstr, 0, Variant(L"HH")));
    check(need<IRadarDataset>(dataset)->CreateSupportData(&data));
    check(static_cast<RadarSupportData*>(data.get())->Load(LR"({"SAR_Product_MissionId": "RCM-1",
        "SAR_Calibration_Beta_CalibrationVectors:HH": {"stepSize": 10000, "numberOfValues": 1, "gains": "3"}})"));
    auto raster = fullRaster(dataset.get());
    if (isCalibrated) {
        const auto calibrated = create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset);
        const auto arguments = makeArguments({{L"Raster", Variant(raster)}});
        check(calibrated->Init(create<IRasterFunction>(CLSID_RadarCalibrationFunction).get(), arguments.get()));
        raster = fullRaster(calibrated.get());
    }
    ComPtr<IPixelBlock> block;
    check(raster->CreatePixelBlock(makePnt(columns, strip).get(), &block));
    for (auto _ : state)
        for (int32_t row = 0; row < rows; row += strip) check(raster->Read(makePnt(0, row).get(), block.get()));
    state.SetItemsProcessed(state.iterations() * columns * rows);
}

BENCHMARK_CAPTURE(readScene, stored, false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(readScene, calibrated, true)->Unit(benchmark::kMillisecond);

}

}
