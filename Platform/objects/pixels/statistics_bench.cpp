// Statistics and histogram of a whole file, compared with GDAL's two calls for the same; and counting alone.
#include <benchmark/benchmark.h>
#include <gdal.h>
#include <random>
#include "Modules/testing/testing.h"
#include "objects/pixels/PixelTally.h"

// Times three ways to get the statistics of similar pixels: the calculator on a file, GDAL on the
// same file, and PixelTally on a block in memory, which leaves out reading. The two file
// benchmarks share one scene for each pixel type, made on first use and before the timed loop. All
// report pixels per second, so their rates can be compared.
inline namespace tessarin {

using namespace testing_support;

namespace {

constexpr int32_t side = 8000;

struct Scene {
    explicit Scene(rstPixelType type) : path(folder / "scene.tif") {
        GDALAllRegister();
        // Any type other than the two named here is written as Float32.
        const GDALDataType element = type == rstPixelU8 ? GDT_Byte : type == rstPixelU16 ? GDT_UInt16 : GDT_Float32;
        char tiled[] = "TILED=YES";
        char* options[] = {tiled, nullptr};
        const GDALDatasetH file = GDALCreate(GDALGetDriverByName("GTiff"), path.c_str(), side, side, 1, element, options);
        std::mt19937 random(5);
        std::vector<double> row(side);
        for (int32_t y = 0; y < side; ++y) {
            // Steps of 16 x 16 pixels with noise: at most 199 + 49 = 248, so the values fit into a
            // byte and all three types hold the same numbers. The fixed seed repeats them in every
            // run.
            for (int32_t x = 0; x < side; ++x) row[x] = (x / 16 + y / 16) % 200 + double(random() % 50);
            if (GDALRasterIO(GDALGetRasterBand(file, 1), GF_Write, 0, y, side, 1, row.data(), side, 1, GDT_Float64, 0, 0) != CE_None)
                throw std::runtime_error("no room for the scene");
        }
        GDALClose(file);
    }
    // Has to stay declared before path: members are initialised in this order, and path is built
    // from folder.
    TemporaryFolder folder;
    std::filesystem::path path;
};
const Scene& scene(rstPixelType type) {
    static std::map<int32_t, std::unique_ptr<Scene>> scenes;
    auto& entry = scenes[type];
    // The benchmark library may call a function several times to settle the number of iterations,
    // and this keeps the file from being written again.
    if (!entry) entry = std::make_unique<Scene>(type);
    return *entry;
}

void Calculator(benchmark::State& state) {
    const auto dataset = openDataset(scene(rstPixelType(state.range(0))).path);
    const auto raster = fullRaster(dataset.get());
    ComPtr<IRasterStatsCalculator> calculator;
    ComPtr<IStatsHistogram> result;
    HxCreateInstance(CLSID_StatsCalculator, calculator);
    HxCreateInstance(CLSID_StatsHistogram, result);
    for (auto _ : state)
        if (calculator->Compute(raster.get(), 0, result.get()) != S_OK) state.SkipWithError("failed");
    state.SetItemsProcessed(state.iterations() * side * side);
}

void Gdal(benchmark::State& state) {
    const auto& path = scene(rstPixelType(state.range(0))).path;
    for (auto _ : state) {
        const GDALDatasetH file = GDALOpen(path.c_str(), GA_ReadOnly);
        const GDALRasterBandH band = GDALGetRasterBand(file, 1);
        double minimum = 0, maximum = 0, mean = 0, deviation = 0;
        std::vector<GUIntBig> counts(256);
        GDALComputeRasterStatistics(band, FALSE, &minimum, &maximum, &mean, &deviation, nullptr, nullptr);
        // The half on each side puts the smallest and largest value inside the outer bins, here
        // -0.5 to 248.5. FALSE for approximation in both calls makes GDAL read all pixels.
        GDALGetRasterHistogramEx(band, minimum - 0.5, maximum + 0.5, 256, counts.data(), FALSE, FALSE, nullptr, nullptr);
        GDALClose(file);
        std::filesystem::remove(path.string() + ".aux.xml");
    }
    state.SetItemsProcessed(state.iterations() * side * side);
}

void Tally(benchmark::State& state) {
    const rstPixelType type = rstPixelType(state.range(0));
    const auto block = makeBlock(1, 2048, 2048, type);
    const PixelPlane plane = planeOf(block.get(), 0);
    std::mt19937 random(5);
    visitElementType(type, [&](auto element) {
        for (size_t i = 0; i < plane.count(); ++i) plane.as<decltype(element)>()[i] = decltype(element)(i / 2048 % 200 + random() % 50);
    });
    for (auto _ : state) {
        // A new tally for each iteration, since counts would otherwise pile up. If it asks for a
        // second pass, the same plane is added again, and that time is included.
        PixelTally tally(type, {});
        tally.add(plane);
        if (tally.needsSecondPass()) tally.add(plane);
        benchmark::DoNotOptimize(tally.summary().mean);
    }
    state.SetItemsProcessed(state.iterations() * int64_t(plane.count()));
}

// Wall-clock time, because work done on other threads would not show in the CPU time of the
// calling thread.
BENCHMARK(Calculator)->Arg(rstPixelU8)->Arg(rstPixelU16)->Arg(rstPixelF32)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(Gdal)->Arg(rstPixelU8)->Arg(rstPixelU16)->Arg(rstPixelF32)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(Tally)->Arg(rstPixelU8)->Arg(rstPixelU16)->Arg(rstPixelF32)->Arg(rstPixelF64);

}

}
