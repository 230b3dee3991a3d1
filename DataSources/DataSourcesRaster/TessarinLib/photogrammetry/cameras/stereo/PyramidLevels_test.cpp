/*
 * Checks the pyramid functions against a slow reference and the correlation scores against known
 * relations between windows. Synthetic rasters are read in strips and from a stored level, then
 * compared with whole images halved in memory or with the limits of 16 bits. The correlation test
 * uses an image, its negative and a flat image, and compares the search over shifted windows with
 * a plain loop over the same shifts.
 */
#include <gtest/gtest.h>
#include "Modules/testing/testing.h"
#include "photogrammetry/cameras/stereo/PyramidLevels.h"
#include "photogrammetry/cameras/stereo/WindowCorrelation.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

using Picture = std::vector<uint16_t>;

// Replaces width and height with the halved size. The null target makes ReducePyramidLevel
// allocate the array, which `owner` frees after the pixels have been copied.
Picture halved(const Picture& source, int32_t& width, int32_t& height) {
    uint16_t* target = nullptr;
    EXPECT_EQ(NORV::ReducePyramidLevel(source.data(), &target, width, height, &width, &height), 0);
    const std::unique_ptr<uint16_t[]> owner(target);
    return {target, target + size_t(width) * size_t(height)};
}

// Weights 1 2 1 in both directions around the odd pixels; pixels outside are ignored.
Picture halvedSlowly(const Picture& source, int32_t width, int32_t height) {
    Picture result;
    for (int32_t row = 1; row < height; row += 2)
        for (int32_t column = 1; column < width; column += 2) {
            // Adding up the weights actually used gives 16 inside, 12 at one cut edge and 9 at a
            // cut corner, the divisors that ReducePyramidLevel has as constants.
            uint32_t sum = 0, weights = 0;
            for (int32_t j = row - 1; j <= std::min(row + 1, height - 1); ++j)
                for (int32_t i = column - 1; i <= std::min(column + 1, width - 1); ++i) {
                    const uint32_t weight = (j == row ? 2 : 1) * (i == column ? 2 : 1);
                    sum += weight * source[size_t(j) * size_t(width) + size_t(i)];
                    weights += weight;
                }
            result.push_back(uint16_t((sum + weights / 2) / weights));
        }
    return result;
}

// Multiples of 16 up to 65520, so that weighted sums need more than 16 bits.
uint16_t valueAt(int32_t column, int32_t row) { return uint16_t((7 * column + 13 * row) % 4096 * 16); }

Picture pictureOf(int32_t width, int32_t height) {
    Picture picture;
    for (int32_t row = 0; row < height; ++row)
        for (int32_t column = 0; column < width; ++column) picture.push_back(valueAt(column, row));
    return picture;
}

}

TEST(PyramidLevels, HalveWithTheNeighboursThatThereAre) {
    // One column leaves an empty result of 0 x 4. 2 x 2 has only the cut corner and 3 x 3 only a
    // complete pixel; 5 x 4 lacks just the row below, 4 x 5 just the column on the right.
    for (const auto& [columns, rows] : {std::pair{1, 9}, {2, 2}, {3, 3}, {4, 4}, {5, 4}, {4, 5}, {203, 97}, {640, 480}}) {
        SCOPED_TRACE(std::to_string(columns) + " x " + std::to_string(rows));
        const Picture source = pictureOf(columns, rows);
        int32_t width = columns, height = rows;
        const Picture small = halved(source, width, height);
        EXPECT_EQ(width, columns / 2);
        EXPECT_EQ(height, rows / 2);
        EXPECT_EQ(small, halvedSlowly(source, columns, rows));
    }
}

// Strip by strip or from a stored level: the same as halving the whole image, also where its height is a multiple of the strips'.
TEST(PyramidLevels, ReadLargeImagesInStrips) {
    // 1000 and 992 rows give strips of 125 that advance by 124. 992 is 8 * 124, so its last strip
    // has 124 rows and lacks a neighbour below; with 993 the last strip is complete and the one
    // row after it is skipped. 1024 rows advance by 128, also 8 times.
    for (const int32_t rows : {1000, 992, 993, 1024}) {
        SCOPED_TRACE(rows);
        constexpr int32_t columns = 300, top = 4;
        const auto dataset = makeDataset(
            {.columns = columns, .rows = rows, .bands = 2, .type = rstPixelU16, .value = [](int32_t column, int32_t row, int32_t band) {
                 // The second band is constant, so pixels from the wrong band would show up in the
                 // comparison.
                 return band == 0 ? valueAt(column, row) : 1;
             }});
        const auto raster = fullRaster(dataset.get());
        const auto reader = need<IRasterDataset3>(dataset);
        int32_t widths[7]{columns}, heights[7]{rows};
        std::vector<Picture> expected{pictureOf(columns, rows)};
        for (int level = 1; level <= top; ++level) {
            widths[level] = widths[level - 1];
            heights[level] = heights[level - 1];
            // The references to widths[level] and heights[level] go in with the previous level's
            // size and come back halved.
            expected.push_back(halved(expected.back(), widths[level], heights[level]));
        }
        // Without a reader, the raster reads its own pixels.
        for (IRasterDataset3* const through : {static_cast<IRasterDataset3*>(nullptr), reader.get()}) {
            std::unique_ptr<uint16_t[]> levels[7];
            int32_t band = 2;  // there is none
            ASSERT_EQ(NORV::GetRasterPixelByDirectRead(through, raster.get(), levels, widths, heights, top, band), S_OK);
            EXPECT_EQ(band, 0);
            EXPECT_FALSE(levels[0]);
            // Level 1 was needed on the way but must have been released.
            EXPECT_FALSE(levels[1]);
            for (int level = 2; level <= top; ++level)
                EXPECT_TRUE(std::equal(expected[level].begin(), expected[level].end(), levels[level].get())) << level;
        }
    }
}

TEST(PyramidLevels, StartFromAStoredLevel) {
    constexpr int32_t columns = 64, rows = 430, top = 4;
    const auto dataset = makeDataset({.columns = columns, .rows = rows, .type = rstPixelF32, .value = [](int32_t, int32_t row, int32_t) {
                                          // The values must be limited to 65535 and 0 instead of
                                          // wrapping around. Halving keeps constant areas
                                          // unchanged, so the first and last pixels of each level
                                          // show these limits.
                                          return row < 200 ? 70000.0 : -3.0;  // beyond what 16 bits hold
                                      }});
    const auto raster = fullRaster(dataset.get());
    const auto reader = need<IRasterDataset3>(dataset);
    const int32_t widths[7]{columns, 32, 16, 8, 4}, heights[7]{rows, 215, 107, 53, 26};
    std::unique_ptr<uint16_t[]> levels[7];
    int32_t band = 0;
    // Level 1 is too high for topLevel 2, as the stored level may be at most topLevel - 2.
    EXPECT_EQ(NORV::GetRasterPixelByPyramidRead(reader.get(), raster.get(), levels, widths, heights, 2, 1, band), E_FAIL);
    EXPECT_EQ(NORV::GetRasterPixelByPyramidRead(nullptr, raster.get(), levels, widths, heights, top, 1, band), E_FAIL);
    ASSERT_EQ(NORV::GetRasterPixelByPyramidRead(reader.get(), raster.get(), levels, widths, heights, top, 1, band), S_OK);
    EXPECT_FALSE(levels[1]);
    for (int level = 2; level <= top; ++level) {
        EXPECT_EQ(levels[level][0], 65535);
        EXPECT_EQ(levels[level][size_t(widths[level]) * size_t(heights[level]) - 1], 0);
    }
}

TEST(WindowCorrelation, TellsAlikeFromUnlike) {
    constexpr int32_t size = 25, window = 15;
    Picture a, b;
    for (int32_t i = 0; i < size * size; ++i) {
        a.push_back(uint16_t(i * 7919 % 65536));
        // The negative of `a` has the same variance and the opposite deviations from its mean.
        b.push_back(uint16_t(65535 - a.back()));
    }
    const Picture flat(size * size, 65535);
    double variance = 0;
    const double mean = NORV::GetWindowMeanVariance(a.data(), 3, 4, window, window, size, &variance);
    // The left window stays at column 3, row 4 of `a`, for which mean and variance were computed.
    const auto score = [&](const Picture& other, int32_t column, int32_t row) {
        return NORV::ComputeWindowCorrelationScore(a.data(), other.data(), 3, 4, column, row, window, window, size, size, mean, variance);
    };
    EXPECT_EQ(score(a, 3, 4), 10000);
    EXPECT_EQ(score(b, 3, 4), -9999);
    EXPECT_EQ(score(flat, 0, 0), 0);
    // A left window without variance must give 0 as well.
    EXPECT_EQ(NORV::ComputeWindowCorrelationScore(flat.data(), a.data(), 0, 0, 0, 0, window, window, size, size, 65535, 0), 0);

    int32_t best = -10000;
    // Eleven columns are all that fit: a window of 15 starting at column 10 ends exactly at 25.
    for (int32_t row = 5; row < 10; ++row)
        for (int32_t column = 0; column < 11; ++column) best = std::max(best, score(b, column, row));
    EXPECT_EQ(NORV::BestShiftedScore(a.data() + 4 * size + 3, b.data() + 5 * size, window, window, size, size, mean, variance, 11, 5),
              best);
    // The 11 x 11 shifts from the image's corner include column 3, row 4, where the window meets
    // itself.
    EXPECT_EQ(NORV::BestShiftedScore(a.data() + 4 * size + 3, a.data(), window, window, size, size, mean, variance, 11, 11), 10000);
}

}
