/*
 * Checks the height search and the image region that it needs. The first test builds a right image
 * from blocks side by side and scores each block directly with ComputeWindowCorrelationScore. It
 * then expects searchHeight to return the best of these scores, at a height refined by the
 * neighbouring scores. The second test compares regionAbout with fixed regions for lines that are
 * short, too long or at the image's edge.
 */
#include <gtest/gtest.h>
#include "Modules/testing/testing.h"
#include "photogrammetry/cameras/stereo/SearchRegion.h"
#include "photogrammetry/cameras/stereo/WindowCorrelation.h"

inline namespace tessarin {

using namespace testing_support;

// Each height shows another block of the right image, more or less similar to the left one; heights without a block are ignored.
TEST(HeightSearch, RefinesBetweenTheHeightsThatItSaw) {
    constexpr int32_t window = 11, blocks = 7;
    // If `steps` is NAN, the expected height is computed from the scores instead.
    struct Case { const char* what; std::vector<double> likeness; double steps; };  // in blocks from the middle one
    std::vector<uint16_t> left(window * window);
    for (size_t i = 0; i < left.size(); ++i) left[i] = uint16_t(1000 + i * 7919 % 1000);
    for (const Case& each : {Case{"even", {0, 0, 0.7, 1, 0.7, 0, 0}, 0}, Case{"leaning", {0, 0, 0.7, 1, 0.9, 0, 0}, NAN},
                             Case{"none", {0, 0, 0, 0.3, 0, 0, 0}, NAN}, Case{"last of all", {0, 0, 0.9, 0.7, 0, 0.8, 1}, 3},
                             Case{"nothing behind the best", {0, 0, 0.8, 0.75, 1}, NAN}}) {
        SCOPED_TRACE(each.what);
        const int32_t width = int32_t(each.likeness.size()) * window;
        std::vector<uint16_t> right(size_t(width) * window);
        std::vector<int32_t> scores;
        double variance = 0;
        const double mean = NORV::GetWindowMeanVariance(left.data(), 0, 0, window, window, window, &variance);
        for (int32_t block = 0; block < int32_t(each.likeness.size()); ++block) {
            const double likeness = each.likeness[size_t(block)];
            // Blends the left block with another pattern of the same range, 1000 to 1999. Likeness
            // 1 copies the block exactly.
            for (int32_t i = 0; i < window * window; ++i)
                right[size_t(i / window * width + block * window + i % window)] =
                    uint16_t(likeness * left[size_t(i)] + (1 - likeness) * (1000 + (i + 3) * (i + 5) * 104729LL % 1000));
            scores.push_back(NORV::ComputeWindowCorrelationScore(left.data(), right.data(), 0, 0, block * window, 0, window, window, window,
                                                                 width, mean, variance));
        }
        const NORV::WindowSettings settings;
        const auto inLeft = [](double, WKSPoint& pixel) { pixel = {5, 5}; return true; };
        // At z = 100 the column is 5 + 11 * 3 = 38, the centre of the middle block, and each unit
        // of height moves it by one block. With only five blocks, heights 102 and 103 lie outside
        // the 55 columns.
        const auto inRight = [](double z, WKSPoint& pixel) { pixel = {5 + window * (z - 100 + blocks / 2), 5}; return true; };
        double z = 100;
        int32_t score = 0;
        ASSERT_EQ(NORV::searchHeight(settings, NORV::SearchPlan(settings, blocks / 2, 1), 1, 1, {left.data(), window, window, window, 0, 0},
                                     {right.data(), width, window, width, 0, 0}, inLeft, inRight, z, score), S_OK);
        const auto best = std::max_element(scores.begin(), scores.end());
        if (*best < settings.minScore) {
            EXPECT_EQ(score, 1);
            EXPECT_EQ(z, 100);
            continue;
        }
        const auto index = best - scores.begin() - blocks / 2;
        // best[-1] requires that the best block is not the first one, which has likeness 0 in all
        // cases. Negative scores and a missing neighbour count as 0.
        const double before = std::max(best[-1], 0), after = best + 1 < scores.end() ? std::max(best[1], 0) : 0;
        EXPECT_EQ(score, *best);
        // The height leans towards the better neighbour: scores of 7000, 10000 and 9000 give 2000
        // / 26000, about 0.08 steps.
        EXPECT_NEAR(z - 100, std::isnan(each.steps) ? double(index) + (after - before) / (*best + before + after) : each.steps, 0.01);
    }
}

TEST(SearchRegion, HoldsWhatTheSearchCanReach) {
    struct Case { const char* what; NORV::ProjectedLine line; bool fromCorner; double turn; std::vector<int32_t> region; };
    constexpr int32_t image = 40000, top = 6, steps = 13;
    // In the first case, column 10000 belongs to pixel 155 of level 6. Window and margin extend
    // this to 149 to 161, and these 13 pixels are raised to the minimum of 15: left is 149 * 64 =
    // 9536, width 15 * 64 = 960.
    for (const Case& each :
         {Case{"one place", {{10000, 10000}, {10000, 10000}, {10000, 10000}}, false, 0, {9536, 9536, 960, 960}},
          Case{"too long", {{10000, 10000}, {13500, 10000}, {17040, 10000}}, false, 0, {10272, 9536, 6400, 960}},
          Case{"too long, from the corner", {{10000, 10000}, {13500, 10000}, {17040, 10000}}, true, 0, {9536, 9536, 6400, 960}},
          Case{"begun near its end", {{10000, 10000}, {10100, 10000}, {39000, 10000}}, false, 0, {8884, 9536, 6400, 960}},
          Case{"at the image's edge", {{0, 0}, {0, 0}, {0, 0}}, false, 0, {0, 0, 960, 960}}}) {
        SCOPED_TRACE(each.what);
        const auto region = NORV::regionAbout(each.line, image, image, top, steps, {}, each.fromCorner);
        EXPECT_EQ((std::vector<int32_t>{region.left, region.top, region.width, region.height}), each.region);
    }
    // Half the extent, 6 pixels, becomes 0.7 * 6 + 0.7 * 6 = 8.4. Each side grows by 2 pixels, so
    // the width is 17 * 64 = 1088.
    const double turned[]{0.7, -0.7, 0.7, 0.7};
    NORV::WindowSettings settings;
    settings.affine = turned;
    const NORV::ProjectedLine line{{10000, 10000}, {10000, 10000}, {10000, 10000}};
    EXPECT_GT(NORV::regionAbout(line, image, image, top, steps, settings, false).width, 960);
}

}
