/*
 * Measures the two change detections on synthetic pixel series and the two segment steps on
 * synthetic rasters. The input is built before the timed loop, and the random generators have
 * fixed seeds, so that runs can be compared. One more benchmark does only line fits with OpenCV
 * matrices, as a yardstick for landTrendr on the same forest data.
 */
#include <benchmark/benchmark.h>
#include <cmath>
#include <numbers>
#include <opencv2/core.hpp>
#include <random>
#include "Modules/testing/testing.h"
#include "analysis/analysis.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

struct Forest {  // forty years, each on 1 July; cut down in one of them
    std::vector<double> times;
    std::vector<RasterUtil::Observations> pixels;
    Forest() {
        std::mt19937 random(1);
        for (int32_t year = 0; year < 40; ++year) times.push_back(31229 + std::floor(365.25 * year));  // from 1985
        for (int32_t pixel = 0; pixel < 64; ++pixel) {
            RasterUtil::Observations& observations = pixels.emplace_back();
            // Before the cut a value is 800 plus noise from 0 to 39. The loss is 500 in the year
            // of the cut and decays with e^(-1/8) per year: without noise, 300 at first and about
            // 616 eight years later.
            const int32_t cut = int32_t(random() % 40);
            for (int32_t year = 0; year < 40; ++year)
                observations.push_back(
                    {times[size_t(year)], {800 - (year < cut ? 0 : 500 * std::exp((cut - year) / 8.0)) + double(random() % 40)}});
        }
    }
};

void landTrendr(benchmark::State& state) {
    const Forest forest;
    std::vector<RasterUtil::TrendSegment> segments;
    size_t pixel = 0;
    for (auto _ : state) {
        // Cycles through the 64 pixels, so the time is an average over different years of the cut.
        RasterUtil::LandTrendrRegression(forest.pixels[pixel++ % forest.pixels.size()], L"07-01", 1.25, 5, 6, 0.9, 3, 0.25, 0.1, -1, -1,
                                         1985, 2024, forest.times, 0, 0, segments, 0);
        benchmark::DoNotOptimize(segments.data());
    }
}
BENCHMARK(landTrendr);

// Only the line fits that the search for nine vertices needs if each round fits all segments again: 36 to rate them, 8 to split them.
void linesOfLandTrendrWithMatrices(benchmark::State& state) {
    const Forest forest;
    for (auto _ : state)
        for (int32_t segments = 1; segments <= 8; ++segments)
            for (int32_t fit = 0; fit <= segments; ++fit) {
                // The fits for one number of segments all use the same first observations, since
                // only the amount of work matters: 3 segments give 13 observations each, and the
                // remainder is left out.
                const int32_t count = 40 / segments;
                cv::Mat1d design(count, 2), values(count, 1);
                for (int32_t i = 0; i < count; ++i) {
                    design(i, 0) = forest.times[size_t(i)];
                    design(i, 1) = 1;
                    values(i) = forest.pixels[0][size_t(i)].second[0];
                }
                // Least squares by the normal equations; the product inverted here is only 2 x 2,
                // whatever the count.
                const cv::Mat1d solution = (design.t() * design).inv(cv::DECOMP_CHOLESKY) * design.t() * values,
                                residuals = design * solution - values;
                benchmark::DoNotOptimize(cv::norm(residuals));
            }
}
BENCHMARK(linesOfLandTrendrWithMatrices);

void ccdc(benchmark::State& state) {
    std::mt19937 random(1);
    std::vector<double> dates;
    RasterUtil::BandSeries bands(6);
    for (int32_t i = 0; i < 900; ++i) {
        // 900 dates at 16 days cover about 39 years. Each band has a yearly wave of amplitude 100
        // and noise from 0 to 19, and rises by 300 after i = 500, far more than the noise.
        dates.push_back(31229 + 16 * i);
        for (auto& band : bands)
            band.push_back(1000 + 100 * std::sin(2 * std::numbers::pi / 365.25 * dates.back()) + (i > 500 ? 300 : 0) +
                           double(random() % 20));
    }
    std::vector<RasterUtil::ModelSegment> segments;
    for (auto _ : state) {
        // The vector can be reused without being emptied here, because CCDCRegression clears it
        // first.
        RasterUtil::CCDCRegression(dates, bands, {0, 1, 2, 3, 4, 5}, {1, 4}, 0.99, 365.25, 6, segments);
        benchmark::DoNotOptimize(segments.data());
    }
}
BENCHMARK(ccdc);

struct Segmented {
    static constexpr int32_t size = 3000;
    // Blocks of 9 columns by 7 rows share a value from 1 to 250, the same in all bands. Column 20
    // and row 15 give 1 + (2 * 7 + 2 * 13) % 250 = 41.
    ComPtr<IRaster> image = makeRaster({.columns = size, .rows = size, .bands = 3, .value = [](int32_t column, int32_t row, int32_t) {
                                            return 1 + (column / 9 * 7 + row / 7 * 13) % 250;
                                        }});
    ComPtr<IRaster> index = makeRaster({.columns = size, .rows = size, .type = rstPixelS32, .noData = -1});
};

void indexRaster(benchmark::State& state) {
    const Segmented rasters;
    int32_t count = 0;
    double largest = 0;
    for (auto _ : state)
        SegmentAttributes().CreateIndexRasterFromSegmentRaster(rasters.image.get(), rasters.index.get(), count, largest, false);
}
BENCHMARK(indexRaster)->Unit(benchmark::kMillisecond);

void segmentTable(benchmark::State& state) {
    const Segmented rasters;
    int32_t count = 0;
    double largest = 0;
    // Fills the index raster and the count that Compute takes as input; done once, so that it is
    // not part of the measured time.
    check(SegmentAttributes().CreateIndexRasterFromSegmentRaster(rasters.image.get(), rasters.index.get(), count, largest, false));
    UsedAttributes used;
    used.Init(true);
    SegmentAttributes attributes;
    for (auto _ : state) check(attributes.Compute(rasters.index.get(), rasters.image.get(), rasters.image.get(), count, {}, used));
}
BENCHMARK(segmentTable)->Unit(benchmark::kMillisecond);

}

}
