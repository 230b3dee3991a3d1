// A scene read through the calibration function, compared with its pixels as stored in the file.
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
    std::vector<std::pair<ComPtr<IRaster>, ComPtr<IPixelBlock>>> workers(size_t(state.range(0)));
    for (auto& [workerRaster, block] : workers) {
        check(CloneAs(raster.get(), &workerRaster));
        check(workerRaster->CreatePixelBlock(makePnt(columns, strip).get(), &block));
    }
    for (auto _ : state)
        check(runWorkers(rows / strip, int32_t(workers.size()), [&](int64_t item, int32_t worker) {
            const auto& [workerRaster, block] = workers[size_t(worker)];
            return workerRaster->Read(makePnt(0, double(item) * strip).get(), block.get());
        }));
    state.SetItemsProcessed(state.iterations() * columns * rows);
}

BENCHMARK_CAPTURE(readScene, stored, false)->Arg(1)->Arg(8)->UseRealTime()->Unit(benchmark::kMillisecond);  // threads
BENCHMARK_CAPTURE(readScene, calibrated, true)->Arg(1)->Arg(8)->UseRealTime()->Unit(benchmark::kMillisecond);

}

}
