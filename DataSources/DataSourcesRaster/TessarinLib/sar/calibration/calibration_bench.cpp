// Calibration and noise removal of strips of a scene, against copying their pixels.
#include <benchmark/benchmark.h>
#include <cstring>
#include "Modules/testing/testing.h"
#include "sar/calibration/calibration.h"

// Measures how long a calibrator takes for a whole scene, strip by strip, with a plain copy of as
// many pixels as the yardstick. A Scene supplies the support data, and its version decides which
// way the noise is removed. Scene, calibrator and blocks are created before the timed loop, so
// their construction is not measured.
inline namespace tessarin {

namespace {

using namespace testing_support;

// 17000 rows in strips of 100 make 170 calls per iteration; rows must stay a multiple of strip, or
// the last strip would reach past the end.
constexpr int32_t columns = 25000, rows = 17000, strip = 100;

std::string numbers(int count, int step) {
    std::string text;
    for (int i = 0; i < count; ++i) text += std::to_string(i * step) + " ";
    return text;
}

// Twenty-seven vectors of 625 samples, as scenes have them.
std::string vectors(const char* pixels, const char* values) {
    std::string text;
    for (int i = 0; i < 27; ++i) {
        char time[32];
        std::snprintf(time, sizeof time, "2020-01-01T00:00:%02d", i);
        text += std::string(i ? "," : "") + R"({"line": ")" + std::to_string(i * 650) + R"(", "azimuthTime": ")" + time;
        text += std::string(R"(", "pixel": ")") + pixels + R"(", ")" + values + R"(": ")" + pixels + R"("})";
    }
    return "[" + text + "]";
}

struct Scene {
    TemporaryFolder folder;
    ComPtr<IRaster> raster;
    explicit Scene(const char* version) {
        // The file has just 10 by 10 pixels and serves to carry the support data; the strips come
        // from makeBlock.
        const auto dataset = makeFile(folder / "scene.tif", {.columns = 10, .rows = 10, .type = rstPixelU16});
        check(need<IRasterKeyProperties>(dataset)->SetBandProperty(L"BandName"_bstr, 0, Variant(L"VV")));
        ComPtr<IRadarSupportData> data;
        check(need<IRadarDataset>(dataset)->CreateSupportData(&data));
        auto& values = *static_cast<RadarSupportData*>(data.get());
        // 626 positions in steps of 40 end at 25000, just past the last column, so no column is
        // extrapolated. The same text also serves as the values, which makes the level at a column
        // equal to its number.
        const std::string pixels = numbers(626, 40);
        values.SetText(L"SAR_Product_Version", String816(version));
        values.SetText(L"SAR_Product_Rows:VV", L"17000");
        values.SetText(L"SAR_Product_FirstLineUtcTime", L"2020-01-01T00:00:00");
        values.SetText(L"SAR_Product_AzimuthTimeInterval", L"0.00153");
        for (const String pass : {L"SAR_Calibration_", L"SAR_Noise_"}) {
            values.SetText(pass + L"StartTime:VV", L"2020-01-01T00:00:00");
            values.SetText(pass + L"StopTime:VV", L"2020-01-01T00:00:26");
        }
        check(values.SetJSON(L"SAR_Calibration_CalibrationVectors:VV", String816(vectors(pixels.c_str(), "betaNought"))));
        check(values.SetJSON(L"SAR_Noise_NoiseVectors:VV", String816(vectors(pixels.c_str(), "noiseLut"))));
        // One azimuth vector covers the whole scene, so each strip gets a single patch. Version
        // 2.80 does not read this list.
        check(values.SetJSON(L"SAR_Noise_NoiseAzimuthVectors:VV", LR"([{"swath": "IW1", "firstAzimuthLine": "0", "lastAzimuthLine": "16999",
            "firstRangeSample": "0", "lastRangeSample": "24999", "line": "0 16999", "noiseAzimuthLut": "1 2"}])"));
        check(values.SetJSON(L"SAR_Product_SwathMergeList:VV", L"[]"));
        raster = fullRaster(dataset.get());
    }
};

void copyPixels(benchmark::State& state) {
    std::vector<uint16_t> from(size_t(columns) * strip, 1), to(from.size());
    for (auto _ : state)
        for (int32_t row = 0; row < rows; row += strip) {
            // The two calls after the copy keep the compiler from dropping it, as nothing reads
            // the target.
            std::memcpy(to.data(), from.data(), from.size() * sizeof from[0]);
            benchmark::DoNotOptimize(to.data());
            benchmark::ClobberMemory();
        }
}

void calibrateScene(benchmark::State& state, const char* version, CalibrationType type) {
    const Scene scene(version);
    Sentinel1Calibrator calibrator(scene.raster, type);
    // The same two blocks serve for all strips, and only the corner moves down.
    const auto input = makeBlock(1, columns, strip, rstPixelU16), output = makeBlock(1, columns, strip, rstPixelF32);
    for (auto _ : state)
        for (int32_t row = 0; row < rows; row += strip)
            check(calibrator.Calibrate(makePnt(0, row).get(), scene.raster.get(), input.get(), output.get()));
}

BENCHMARK(copyPixels)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(calibrateScene, backscatter, "2.90", CalibrateByTable)->Unit(benchmark::kMillisecond);
// The same range vectors as in the next run, but interpolated by time and without azimuth factors,
// so the two runs compare both ways of removal.
BENCHMARK_CAPTURE(calibrateScene, olderNoise, "2.80", RemoveThermalNoise)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(calibrateScene, newerNoise, "2.90", RemoveThermalNoise)->Unit(benchmark::kMillisecond);

}

}
