// The time to register a band, compared with the calls of OpenCV that it needs.
#include <benchmark/benchmark.h>
#include <opencv2/imgproc.hpp>
#include <opencv2/video/tracking.hpp>
#include "photogrammetry/cameras/stereo/StereoTest.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

constexpr int32_t width = 1280, height = 960;

// Rounded to whole numbers, so that both benchmarks work on the same values however the double is
// converted to 16 bits.
double grey(int32_t column, int32_t row) { return std::round(300 + 30000 * groundTexture(column, row, 12)); }

void RegisterBand(benchmark::State& state) {
    const auto picture = [](int32_t right, int32_t down) {
        return makeRaster({.columns = width, .rows = height, .type = rstPixelU16, .value = [=](int32_t column, int32_t row, int32_t) {
                               return grey(column - right, row - down);
                           }});
    };
    // The band shows the reference moved by 7 columns and 4 rows: its pixel (7, 4) equals the
    // reference's pixel (0, 0). Both are made before the loop and so are not timed.
    const auto reference = picture(0, 0), band = picture(7, 4);
    // One thread, as in the other benchmark, keeps the comparison independent of the number of
    // processors.
    cv::setNumThreads(1);
    for (auto _ : state)
        if (RegisterBandImage(band.get(), reference.get(), create<IUnknown>(CLSID_ProjectiveXform).get(), nullptr) != S_OK)
            state.SkipWithError("not registered");
}

void OpenCvAlone(benchmark::State& state) {
    const auto picture = [](int32_t right, int32_t down) {
        cv::Mat image(height, width, CV_16U);
        for (int32_t row = 0; row < height; ++row)
            for (int32_t column = 0; column < width; ++column) image.at<uint16_t>(row, column) = uint16_t(grey(column - right, row - down));
        return image;
    };
    const auto levels = [](const cv::Mat& image) {
        cv::Mat stretched;
        std::vector<cv::Mat> pyramid;
        cv::normalize(image, stretched, 0, 255, cv::NORM_MINMAX, CV_8U);
        cv::createCLAHE(40, {8, 8})->apply(stretched, stretched);
        // Level 4, the coarsest one used below, has 80 by 60 pixels.
        cv::buildPyramid(stretched, pyramid, 16);
        return pyramid;
    };
    const auto gradient = [](const cv::Mat& image) {
        cv::Mat x, y, magnitude;
        cv::Sobel(image, x, CV_32F, 1, 0, 5);
        cv::Sobel(image, y, CV_32F, 0, 1, 5);
        cv::addWeighted(cv::abs(x), 0.5, cv::abs(y), 0.5, 0, magnitude);
        return magnitude;
    };
    const cv::Mat reference = picture(0, 0), band = picture(7, 4);
    cv::setNumThreads(1);
    for (auto _ : state) {
        const auto references = levels(reference), bands = levels(band);
        cv::Mat warp = cv::Mat::eye(2, 3, CV_32F);
        // Works from coarse to fine. Levels 4 to 1 estimate a shift alone, and the homography is
        // fitted at full size, starting from that shift.
        for (const auto& [level, rounds] : {std::pair{4, 100}, {3, 94}, {2, 84}, {1, 62}, {0, 20}}) {
            // A homography needs a 3 by 3 matrix, so the row 0 0 1 is appended to the 2 by 3
            // matrix of the shift.
            if (level == 0) cv::vconcat(warp, cv::Mat(cv::Matx13f(0, 0, 1)), warp);
            cv::findTransformECC(gradient(references[size_t(level)]), gradient(bands[size_t(level)]), warp,
                                 level ? cv::MOTION_TRANSLATION : cv::MOTION_HOMOGRAPHY,
                                 {cv::TermCriteria::COUNT + cv::TermCriteria::EPS, rounds, 1e-9}, cv::Mat(), 5);
            // A shift counts twice as many pixels on the next finer level: 7 pixels are 0.4375 on
            // level 4 and reach 7 after four doublings.
            if (level) warp.col(2) *= 2;
        }
        benchmark::DoNotOptimize(warp.data);
    }
}

}

BENCHMARK(RegisterBand)->Unit(benchmark::kMillisecond);
BENCHMARK(OpenCvAlone)->Unit(benchmark::kMillisecond);

}
