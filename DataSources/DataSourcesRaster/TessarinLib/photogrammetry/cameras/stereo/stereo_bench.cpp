/*
 * Times the pixel routines of this library beside OpenCV functions for similar work, and then
 * snapping and projecting in a small stereo scene. Inputs are prepared before the timed loops, and
 * the noise is the same in each run, so results can be compared between runs. The scene is built
 * from two synthetic photos written to a temporary folder.
 */
#include <benchmark/benchmark.h>
#include <opencv2/imgproc.hpp>
#include "photogrammetry/cameras/stereo/PyramidLevels.h"
#include "photogrammetry/cameras/stereo/StereoTest.h"
#include "photogrammetry/cameras/stereo/WindowCorrelation.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

std::vector<uint16_t> noise(size_t count) {
    std::vector<uint16_t> pixels(count);
    uint32_t state = 1;
    // The state wraps modulo 2^32 and its upper 12 bits become the pixel, so values range from 0
    // to 4095; the first is 968. The low bits of such a generator repeat after short periods.
    for (uint16_t& pixel : pixels) pixel = uint16_t((state = state * 1664525 + 1013904223) >> 20);
    return pixels;
}

constexpr int largeWidth = 8000, largeHeight = 6000;

void HalvingOwn(benchmark::State& state) {
    const auto picture = noise(size_t(largeWidth) * largeHeight);
    // Half the width and half the height: 12 million pixels for the 48 million of the picture.
    std::vector<uint16_t> half(picture.size() / 4);
    uint16_t* target = half.data();
    int32_t width = 0, height = 0;
    for (auto _ : state) {
        NORV::ReducePyramidLevel(picture.data(), &target, largeWidth, largeHeight, &width, &height);
        // Forces the compiler to treat the written pixels as used, so that it cannot drop the
        // writes.
        benchmark::ClobberMemory();
    }
}
BENCHMARK(HalvingOwn)->Unit(benchmark::kMillisecond);

void HalvingPyrDown(benchmark::State& state) {
    // Keeps OpenCV from spreading the work over several cores. The setting is global and outlasts
    // this benchmark.
    cv::setNumThreads(1);
    auto pixels = noise(size_t(largeWidth) * largeHeight);
    // The matrix refers to the vector's memory without copying it, so pixels must outlive it.
    const cv::Mat picture(largeHeight, largeWidth, CV_16U, pixels.data());
    cv::Mat half;
    for (auto _ : state) cv::pyrDown(picture, half);
}
BENCHMARK(HalvingPyrDown)->Unit(benchmark::kMillisecond);

void ShiftedWindowsOwn(benchmark::State& state) {  // 121 windows of 15 x 15
    const auto area = noise(25 * 25);
    double variance = 0;
    const double mean = NORV::GetWindowMeanVariance(area.data(), 5, 5, 15, 15, 25, &variance);
    // The window was cut from the area at (5, 5), so the shift by 5 columns and 5 rows finds an
    // identical one.
    for (auto _ : state)
        benchmark::DoNotOptimize(NORV::BestShiftedScore(area.data() + 5 * 25 + 5, area.data(), 15, 15, 25, 25, mean, variance, 11, 11));
}
BENCHMARK(ShiftedWindowsOwn);

void ShiftedWindowsMatchTemplate(benchmark::State& state) {
    cv::setNumThreads(1);
    auto pixels = noise(25 * 25);
    cv::Mat area, scores;
    // matchTemplate does not accept 16-bit pixels. This conversion is not timed, whereas
    // BestShiftedScore converts its pixels within the timed call.
    cv::Mat(25, 25, CV_16U, pixels.data()).convertTo(area, CV_32F);
    const cv::Mat window = area(cv::Rect(5, 5, 15, 15)).clone();
    for (auto _ : state) cv::matchTemplate(area, window, scores, cv::TM_CCOEFF_NORMED);
}
BENCHMARK(ShiftedWindowsMatchTemplate);

struct Scene : StereoScene {
    TemporaryFolder folder;
    Scene() {
        const Surface plain = [](double, double) { return 100.0; };
        for (const double x : {0.0, 300.0})
            takePhoto({.camera = {x, 0, 1000}, .ground = 100}, plain, folder / (x > 0 ? "right.tif" : "left.tif"));
        check(build(openDataset(folder / "left.tif"), openDataset(folder / "right.tif")));
        // Tries one snap before anything is timed.
        check(snap(150, 0, 130).code);
    }
};

void Snapping(benchmark::State& state) {
    Scene scene;
    int step = 0;
    for (auto _ : state) {
        // Walks through 10000 different positions before repeating; step 250, for example, gives
        // (150, 2).
        benchmark::DoNotOptimize(scene.snap(100 + step % 100, step / 100 % 100, 130));
        ++step;
    }
}
BENCHMARK(Snapping)->Unit(benchmark::kMicrosecond);

void HundredProjections(benchmark::State& state) {  // as many as a snapping needs
    Scene scene;
    ComPtr<IGeodataXform> xform;
    check(need<IRaster2>(scene.sources[0])->get_GeodataXform(&xform));
    const auto sensor = need<ISensorXform2>(xform);
    for (auto _ : state)
        for (int i = 0; i < 100; ++i) {
            // Created anew for each call, which receives a writable pointer to it. The reported
            // time covers 100 calls.
            WKSPointZ point{100.0 + i, 50, 100};
            benchmark::DoNotOptimize(sensor->MapToImage(1, &point));
        }
}
BENCHMARK(HundredProjections)->Unit(benchmark::kMicrosecond);

}

}
