/*
 * Checks the scene arrays, the clutter statistics and the island labels with small inputs whose
 * results can be worked out by hand, with closed formulas and with random samples. The random
 * numbers start from a fixed seed, so the tolerances are met or missed in the same way on each run
 * with the same library. The island functions change their argument in place, so the steps of that
 * test build on one another.
 */
#include <gmock/gmock.h>
#include <numbers>
#include <random>
#include "Modules/testing/testing.h"
#include "sar/detection/DetectionStatistics.h"
#include "sar/detection/IslandLabels.h"

inline namespace tessarin {

using namespace ShipDetectionUtil;

namespace {

using testing::ElementsAre;

// Takes the values row by row. There must be ni * nj of them, because assign sets the length of
// data without changing ni and nj.
TwoDimIntArray labelsOf(int32_t ni, int32_t nj, const std::vector<int32_t>& values) {
    TwoDimIntArray array(ni, nj, 0);
    array.data.assign(values.begin(), values.end());
    return array;
}

TEST(SceneArrays, ClipTilesAndBoxes) {
    TwoDimIntArray array(100, 50, 0);
    // Each element holds its own position, so a tile's first value tells where it was cut: column
    // 95 of row 2 is 295.
    for (int32_t k = 0; k < 5000; ++k) array[k] = k;
    struct Case { int32_t i, j, width, height, ni, nj, first; };
    for (const Case& c : {Case{-5, -5, 10, 10, 5, 5, 0},
                          {95, 2, 10, 3, 5, 3, 295},
                          {7, 48, 2, 2, 2, 2, 4807},
                          {200, 0, 10, 10, 0, 10, 0},
                          {-20, 0, 10, 10, 0, 10, 0}}) {
        const TwoDimIntArray tile = array.getTile(c.i, c.j, c.width, c.height);
        EXPECT_EQ(std::pair(tile.ni, tile.nj), std::pair(c.ni, c.nj)) << c.i;
        if (tile.size()) {
            EXPECT_EQ(tile[0], c.first);
            EXPECT_EQ(tile(tile.ni - 1, tile.nj - 1), c.first + tile.ni - 1 + 100 * (tile.nj - 1));
        }
    }
    // Clipping leaves columns 0 and 1 of row 49, hence two elements.
    EXPECT_EQ(array.fillValuesInBox(-3, 2, 49, 80, -1, false), 2);
    EXPECT_EQ(array.count(-1), 2);
    EXPECT_EQ(array.count(10, 12), 3);
    // Both arrays have 5000 elements; the shape alone makes the assignment throw.
    EXPECT_THROW(array = TwoDimIntArray(50, 100, 0), std::runtime_error);
    EXPECT_THROW(TwoDimCharArray(65536, 65536, 0), std::length_error);
}

TEST(ClutterStatistics, TrimSamples) {
    const auto trimmed = [](std::vector<double> sample, double fraction, double factor) {
        sample = trimSample(sample, fraction, factor);
        std::sort(sample.begin(), sample.end());
        return sample;
    };
    // A fraction of 1 drops nothing by itself, so it is the factor 100 that removes 1000. In the
    // next case, zero, negative values and NaN go first, and half of the remaining four are the
    // lowest two.
    EXPECT_THAT(trimmed({1000, 2, 3, 1}, 1, 100), ElementsAre(1, 2, 3));
    EXPECT_THAT(trimmed({9, 7, -1, 8, 0, 1, NAN}, 0.5, 0), ElementsAre(1, 7));
    EXPECT_THAT(trimmed({0, -2}, 1, 5), ElementsAre());
    std::vector<double> sample{4, 1, 3, 2};
    EXPECT_EQ(computeMedian(sample), 2.5);
    // The squared deviations from 2.5 add up to 5 and are divided by 4, the number of values, not
    // by 3.
    EXPECT_EQ(computeVariance(sample, computeMean(sample)), 1.25);
}

TEST(ClutterStatistics, ThresholdsLeaveTheFalseAlarmProbability) {
    struct Case { double exponent, mean, shape, looks, threshold; };
    // The last case is the first one with its mean scaled by 0.02: 6.46 * 0.02 = 0.1292.
    // Thresholds are proportional to the mean, and so is the tolerance.
    for (const Case& c : {Case{4, 1, 5, 5, 6.46}, {2, 1, 5, 5, 2.97}, {4, 1, 180, 5, 3.67}, {4, 0.02, 5, 5, 0.1292}})
        EXPECT_NEAR(computeKDistributionThreshold(c.exponent, c.mean, c.shape, c.looks), c.threshold, 0.011 * c.mean) << c.shape;
    EXPECT_EQ(computeKDistributionThreshold(4, 1, NAN, 5), std::numeric_limits<double>::max());
}

TEST(ClutterStatistics, DensitiesAndTailsAgree) {
    for (const double shape : {0.7, 5.0, 100.0}) {
        const double y = 4.4 * shape * 2.5;
        // The density written out with gamma and Bessel functions, for x = 2.5, a mean of 1 and
        // 4.4 looks.
        const double direct = 2 / (2.5 * std::tgamma(4.4) * std::tgamma(shape)) * std::pow(y, (4.4 + shape) / 2) *
                              std::cyl_bessel_k(std::abs(shape - 4.4), 2 * std::sqrt(y));
        EXPECT_NEAR(kDistributionPdf(2.5, 1, shape, 4.4) / direct, 1, 1e-9) << shape;
        const KDistributionTail tail(shape, 4.4);
        for (const double x : {1.5, 6.0, 20.0})
            EXPECT_NEAR(std::exp(tail.logProbability(x)) / integrateKDistributionPdf(x, 200, 1, shape, 4.4, 1e-9), 1, 2e-3) << shape;
        // For shape 100, both probabilities are far below the smallest double, so only their
        // logarithms can still be ordered.
        EXPECT_LT(tail.logProbability(5000), tail.logProbability(1000));
    }
    EXPECT_NEAR(integrateKDistributionPdfStep(2.6, 2.5, 1, 5, 4.4), kDistributionPdf(2.55, 1, 5, 4.4) * 0.1, 1e-5);
    EXPECT_THROW(integrateKDistributionPdf(1, 2, 1, NAN, 5, 1e-4), std::runtime_error);
}

TEST(ClutterStatistics, FitFindsTheShapeOfTheSea) {
    std::mt19937 random(7);
    const auto fitted = [&](double shape, double looks) {  // shape 0: an even sea
        // Speckle has the mean 0.02 and the sea's brightness the mean 1. Their product is
        // K-distributed and keeps the mean 0.02.
        std::gamma_distribution<> speckle(looks, 0.02 / looks), sea(shape ? shape : 1, shape ? 1 / shape : 1);
        std::vector<double> sample(200000);
        for (double& value : sample) value = speckle(random) * (shape ? sea(random) : 1);
        return fitKDistribution(sample, looks);
    };
    EXPECT_NEAR(fitted(3, 4).shape, 3, 0.2);
    EXPECT_NEAR(fitted(3, 4).mean, 0.02, 0.0005);
    EXPECT_EQ(fitKDistribution({0.5, 0.5, 0.5}, 5).shape, 100);
    // With one look and shape 1, the logarithm of the mean exceeds the mean of the logarithms by
    // twice Euler's constant, so the exact solution is 1.
    EXPECT_NEAR(solveKDistributionShape(3, 2 * std::numbers::egamma, 1, 1e-16, 1e-8), 1, 1e-6);
    std::gamma_distribution<> even(12, 1.0 / 12);  // more looks than the fit assumes
    std::vector<double> sample(100000);
    for (double& value : sample) value = even(random);
    // The sample's relative variance is 1/12, less than the 1/5 that speckle of five looks has
    // alone. No shape explains that, and the fit returns 100, as for constant values.
    EXPECT_EQ(fitKDistribution(sample, 5).shape, 100);
}

TEST(ClutterStatistics, HistogramsAndTheirValleys) {
    // The upper limit 1 belongs to the last bin; -0.1 and NaN are not counted.
    const Histogram histogram = computeHistogram({0, 0.05, 0.55, 1, -0.1, NAN}, 10, 0, 1);
    EXPECT_THAT(histogram.counts, ElementsAre(2, 0, 0, 0, 0, 1, 0, 0, 0, 1));
    EXPECT_NEAR(histogram.centres[5], 0.55, 1e-9);
    EXPECT_THAT(computeLog10Histogram({100, 1000, -5, 10}, 3).counts, ElementsAre(1, 1, 1));
    EXPECT_THAT(computePositiveLog10Histogram({0, 100, 1000, -5, 10}, 3).counts, ElementsAre(1, 1, 1));
    struct Case { std::vector<int32_t> counts; double fraction; int32_t valley, highest = 99; };
    // The valley nearest the high end wins: 6, not 2, unless the highest bin allowed is 5. A flat
    // valley gives its middle, as bins 3 to 7 give 5. In the third case no bin holds half of the
    // 22 counts, so the result is -1.
    for (const Case& c : {Case{{40, 30, 4, 30, 40, 30, 4, 30, 40}, 0.15, 6},
                          {{5, 50, 20, 5, 20, 50, 5}, 0.3, 3},
                          {{0, 10, 2, 10, 0, 0}, 0.5, -1},
                          {{9, 90, 9, 0, 0, 0, 0, 0, 9, 90, 9}, 0.3, 5},
                          {{9, 90, 9, 0, 0, 0, 0, 0, 9, 90, 9}, 0.3, 4, 4},
                          {{9, 90, 9, 0, 0, 0, 0, 0, 0, 2, 0, 0, 9, 90, 9}, 0.3, 6},
                          {{40, 30, 4, 30, 40, 30, 4, 30, 40}, 0.15, 2, 5},
                          {{9, 9, 9, 9, 9, 9}, 0.1, -1},
                          {{3, 1, 3}, 0.1, -1}})
        EXPECT_EQ(findHistogramValley(c.counts, c.fraction, c.highest), c.valley) << c.counts.size();
}

TEST(Islands, AreLabelledMergedAndFiltered) {
    std::vector<uint64_t> counts;
    // The two pixels lie at opposite edges but follow each other in memory, and they count as one
    // island. The element for label 0 stays 0.
    TwoDimIntArray wrapped = labelsOf(3, 2, {0, 0, 1, 1, 0, 0});
    labelIslands(wrapped, counts);
    EXPECT_THAT(counts, ElementsAre(0, 2));

    TwoDimIntArray apart = labelsOf(10, 1, {5, 0, 7, 0, 0, 1, 1, 0, 0, 0});
    labelIslands(apart, counts);
    EXPECT_THAT(counts, ElementsAre(0, 1, 1, 2));
    const MergedIslands merged = mergeNearbyIslands(apart);
    // A gap of one pixel is bridged, but one of two is not. The gap itself stays 0, and label 2 is
    // no longer used, so the highest label exceeds the number of islands. Of two equally large
    // islands, the lower label is reported.
    EXPECT_THAT(apart.data, ElementsAre(1, 0, 1, 0, 0, 3, 3, 0, 0, 0));
    EXPECT_EQ(std::pair(merged.largest, merged.highestLabel), std::pair(1, 3));

    TwoDimIntArray sizes = labelsOf(10, 1, {1, 0, 1, 1, 0, 1, 1, 1, 0, 0});
    // The result is 3 although only one island is kept, so it does not tell how many remain. Gaps
    // of one pixel separate islands here.
    EXPECT_EQ(filterIslandsBySize(sizes, 2, 2), 3);
    EXPECT_THAT(sizes.data, ElementsAre(0, 0, 2, 2, 0, 0, 0, 0, 0, 0));
    TwoDimIntArray none(4, 4, 0);
    EXPECT_EQ(mergeNearbyIslands(none).largest, 0);
}

}

}
