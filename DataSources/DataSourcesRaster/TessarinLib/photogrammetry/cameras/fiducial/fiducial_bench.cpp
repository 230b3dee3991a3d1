// The time to find a mark, compared with one plain search for it at full resolution.
#include <benchmark/benchmark.h>
#include <opencv2/imgproc.hpp>
#include "photogrammetry/cameras/fiducial/FilmFixture.h"

inline namespace tessarin {

using namespace testing_support;
using namespace FiducialUtil;

namespace {

// An odd pattern size gives the mark a centre pixel: 52 in 0..104.
constexpr int32_t patternSize = 105, windowSize = 565;
// Lies between pixels, so a search in whole pixels alone could not give this position exactly.
constexpr WKSPoint markAt{301.3, 222.8};

// Draws the mark at twice its size on a wavy background. The waves range from -20 to 20, so adding
// 20 keeps them from darkening a pixel.
double marked(double x, double y) { return markPixel(x / 2, y / 2) + 20 * std::sin(x / 5 + y / 9) * std::cos(y / 6) + 20; }

PixelBuffer pattern() {
    return drawImage(patternSize, patternSize, [](double x, double y) { return marked(x - 52, y - 52); });
}
PixelBuffer window(double brightness) {
    return drawImage(windowSize, windowSize, [=](double x, double y) { return brightness * marked(x - markAt.x, y - markAt.y); });
}

// The images are drawn before the loop and are not timed. A poor score or position reports an
// error, so a fast but wrong search cannot pass as a good time.
void search(benchmark::State& state, double brightness) {
    const PixelBuffer mark = pattern(), image = window(brightness);
    for (auto _ : state) {
        WKSPoint position{0, 0};
        const int32_t score = CoarseSearchCorrelation(image, mark, {.reduction = 4}, position);
        if (score < 9000 || std::abs(position.x - markAt.x) > 0.1) state.SkipWithError("not found");
    }
}
void FindMark8Bit(benchmark::State& state) { search(state, 1); }
void FindMark16Bit(benchmark::State& state) { search(state, 200); }

void MatchTemplateOnce(benchmark::State& state) {
    // One thread makes the time independent of the number of cores.
    cv::setNumThreads(1);
    const auto matrix = [](const PixelBuffer& from) {
        cv::Mat to(from.height, from.width, CV_8U);
        std::copy(from.pixels.begin(), from.pixels.end(), to.begin<uint8_t>());
        return to;
    };
    const cv::Mat mark = matrix(pattern()), image = matrix(window(1));
    cv::Mat scores;
    for (auto _ : state) {
        // Scores all 461 * 461 whole-pixel positions, since 565 - 105 + 1 = 461.
        cv::matchTemplate(image, mark, scores, cv::TM_CCOEFF_NORMED);
        benchmark::DoNotOptimize(scores.data);
    }
}

}

BENCHMARK(FindMark8Bit)->Unit(benchmark::kMicrosecond);
BENCHMARK(FindMark16Bit)->Unit(benchmark::kMicrosecond);
BENCHMARK(MatchTemplateOnce)->Unit(benchmark::kMicrosecond);

}
