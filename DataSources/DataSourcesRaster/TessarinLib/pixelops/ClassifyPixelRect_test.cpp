/*
 * Checks each kind of mapping by classifying small rows and comparing the output bytes and mask
 * bits with values worked out by hand. The class ranges are also compared with a plain linear
 * search on random bounds, and the stretch with itself, once through a table and once computed for
 * float pixels. The last test covers the helpers that cut excluded intervals and values out of a
 * list of ranges, using the classifier to confirm which class each value receives.
 */
#include "pixelops/ClassifyPixelRect.h"
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <array>
#include <cfloat>
#include <cmath>
#include <random>
#include "pixelops/stretches.h"
#include "pixelops/valueRanges.h"

inline namespace tessarin {

using testing::ElementsAre;
using testing::ElementsAreArray;

namespace {

// The mask fields hold only the first byte of each mask, in which the first pixel has the top bit,
// 0x80.
struct Row { std::vector<int> out; int noData, background; };

// Each mask has 4 bytes although 8 pixels need only one, since a mask row occupies a whole 32-bit
// word.
template <class T> Row classify(const ClassifyPixelRect& classifier, std::vector<T> pixels) {  // up to 8 pixels
    uint8_t out[8] = {}, noDataMask[4] = {}, backgroundMask[4] = {};
    const int32_t count = int32_t(pixels.size());
    classifier.Classify(out, noDataMask, backgroundMask, pixels.data(), count, 1, count, 1);
    return {{out, out + count}, noDataMask[0], backgroundMask[0]};
}

TEST(ClassifyPixelRect, stretchesSignedBytes) {
    ClassifyPixelRect classifier;
    double noData = -1, background = 0;
    // The limits widen to -11 and 10, so the scale is 256 / 21, about 12.19: -10 gives 12, and 0
    // gives 134.
    ASSERT_EQ(classifier.Init(-128, 127, -10.5, 9.2, rstPixelS8, &noData, &background), 0);
    const Row row = classify<int8_t>(classifier, {-128, -12, -10, -1, 0, 9, 10, 127});
    EXPECT_THAT(row.out, ElementsAre(0, 0, 12, 255, 134, 243, 255, 255));
    // Only the fourth pixel, -1, is NoData. It gets 255 instead of the level that the stretch
    // would give it.
    EXPECT_EQ(row.noData, 0x10);
    // The background mask is the other way round: only the bit of the pixel equal to 0, 0x08,
    // stays clear.
    EXPECT_EQ(row.background, 0xF7);
}

// Rows of 40 pixels take two words.
TEST(ClassifyPixelRect, startsFromClearMasks) {
    const auto cleared = [](auto&& clear) {
        std::array<uint8_t, 24> mask;
        // Filled with ones, so that bytes left untouched can be told from cleared ones. Two rows
        // take 16 of the 24 bytes, and the last 8 must survive.
        mask.fill(1);
        clear(mask.data());
        return std::vector<int>(mask.begin(), mask.end());
    };
    EXPECT_THAT(cleared([](uint8_t* mask) { ClearMask(mask, 0, 2, 40); }),
                ElementsAre(0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 1, 1, 1, 1));
    // Either pointer may be null, so the same check runs with the mask in both positions. Five
    // columns touch only the first word of each 8-byte row.
    for (const bool isFirst : {false, true})
        EXPECT_THAT(cleared([&](uint8_t* mask) { ClearMaskNoDataBkValue(isFirst ? mask : nullptr, isFirst ? nullptr : mask, 5, 2, 40); }),
                    ElementsAre(0, 0, 0, 0, 1, 1, 1, 1, 0, 0, 0, 0, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1));
    EXPECT_THAT(cleared([](uint8_t* mask) { ClearMaskNoDataBkValue(mask, nullptr, 70, 2, 40); }),  // more than a row has
                ElementsAre(0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 1, 1, 1, 1));
}

TEST(ClassifyPixelRect, stretchesAlikeWithAndWithoutTable) {
    // The pair 10, 10 leaves no width to stretch: values up to 10 become 0 and larger ones 255.
    const double ranges[][2] = {{10, 20}, {10, 10}, {0, 255}};
    for (const auto& [low, high] : ranges) {
        ClassifyPixelRect bytes, floats;
        ASSERT_EQ(bytes.Init(0, 255, low, high, rstPixelU8, nullptr, nullptr), 0);
        ASSERT_EQ(floats.Init(0, 255, low, high, rstPixelF32, nullptr, nullptr), 0);
        EXPECT_EQ(classify<uint8_t>(bytes, {0, 9, 10, 11, 15, 20, 21, 255}).out,
                  classify<float>(floats, {0, 9, 10, 11, 15, 20, 21, 255}).out)
            << low;
    }
    ClassifyPixelRect above;
    // The stretch lies wholly above the type, so even the highest pixel, 255, stays at level 0.
    ASSERT_EQ(above.Init(0, 255, 300, 400, rstPixelU8, nullptr, nullptr), 0);
    EXPECT_THAT(classify<uint8_t>(above, {0, 255}).out, ElementsAre(0, 0));
    ClassifyPixelRect unit;
    unit.Init(0, 1, 0, 1, rstPixelF32, nullptr, nullptr);
    // The stretch turns NaN into 0, not into the 255 that class ranges give it.
    EXPECT_THAT(classify<float>(unit, {0.5f, 1, -0.1f, NAN, 1e30f, INFINITY}).out, ElementsAre(128, 255, 0, 0, 255, 255));
}

TEST(ClassifyPixelRect, findsRanges) {
    double bounds[] = {10, 20, 30};
    int32_t classes[] = {0, 1, 2, 3};
    ClassifyPixelRect classifier;
    ASSERT_EQ(classifier.Init(bounds, 3, classes, rstPixelF32, nullptr, nullptr), 0);
    // 20 is an inner bound and still belongs to class 1, while the next float above it is in class
    // 2. The outer bounds 10 and 30 already belong to the class above.
    const Row row = classify<float>(classifier, {9.99f, 10, 20, std::nextafter(20.f, 21.f), 30, INFINITY, NAN, -INFINITY});
    EXPECT_THAT(row.out, ElementsAre(0, 1, 1, 2, 3, 255, 255, 255));
    // The last three pixels, infinity, NaN and -infinity, are NoData without any NoData value
    // having been passed.
    EXPECT_EQ(row.noData, 0x07);
    EXPECT_EQ(bounds[1], 20.000000000000004);
    EXPECT_EQ(classifier.IsNoDataPresent(), 1);
    ASSERT_EQ(classifier.Init(0, 255, 0, 255, rstPixelU8, nullptr, nullptr), 0);
    EXPECT_EQ(classifier.IsNoDataPresent(), 0);  // the ranges are cleared
}

// Compared with a plain search among the bounds, for many classes close together and far apart.
template <class T> void compareRanges(rstPixelType type) {
    // Seeded with the type, so a failing round can be repeated.
    std::mt19937 random(type);
    for (int round = 0; round < 40; ++round) {
        const int count = 1 + random() % 300;
        std::vector<double> bounds(count);
        // From 0.1 to 1000000, so that for integer pixels many bounds fall between the same two
        // values in some rounds and lie far apart in others.
        const double spread = std::pow(10, int(random() % 8)) / 10;
        for (double& bound : bounds) bound = (double(random()) / 4294967296.0 - (std::is_signed_v<T> ? 0.5 : 0)) * spread;
        // Too small for a normal float, which exercises the rounding of bounds near zero.
        if (random() % 4 == 0) bounds[0] = 1e-40;
        std::sort(bounds.begin(), bounds.end());
        // Copied before Init, which raises the inner bounds in the array it is given; the plain
        // search needs the unchanged ones.
        const std::vector<double> original = bounds;
        std::vector<int32_t> classes(count + 1);
        // Stays below 255, the byte that NoData pixels get.
        for (int i = 0; i <= count; ++i) classes[i] = i % 250;
        ClassifyPixelRect classifier;
        ASSERT_EQ(classifier.Init(bounds.data(), count, classes.data(), type, nullptr, nullptr), 0);
        std::vector<T> pixels(2000);
        // About two thirds of the pixels are taken from a bound, where a wrong comparison would
        // show; the others reach a little beyond the outermost bounds.
        for (T& pixel : pixels)
            pixel = random() % 3 ? T(original[random() % count])
                                 : T((double(random()) / 4294967296.0 - (std::is_signed_v<T> ? 0.5 : 0)) * spread * 1.2);
        std::vector<uint8_t> out(pixels.size()), expected;
        for (const T pixel : pixels) {
            // The first and last bound count towards the class above them, the inner ones towards
            // the class below, hence the two comparisons.
            int i = 0;
            while (i < count && (i == 0 || i == count - 1 ? pixel >= original[i] : pixel > original[i])) ++i;
            expected.push_back(uint8_t(classes[i]));
        }
        classifier.Classify(out.data(), nullptr, nullptr, pixels.data(), int32_t(pixels.size()), 1, int32_t(pixels.size()), 1);
        ASSERT_THAT(out, ElementsAreArray(expected)) << "type " << type << " round " << round;
    }
}

TEST(ClassifyPixelRect, findsRangesLikeAPlainSearch) {
    compareRanges<uint16_t>(rstPixelU16);
    compareRanges<int16_t>(rstPixelS16);
    compareRanges<uint32_t>(rstPixelU32);
    compareRanges<int32_t>(rstPixelS32);
    compareRanges<float>(rstPixelF32);
    compareRanges<double>(rstPixelF64);
}

TEST(ClassifyPixelRect, findsSingleValues) {
    // The key 5 occurs twice and its later class, 7, wins. No int32_t pixel can equal 2.5, so that
    // key is dropped and pixel 2 finds no class.
    double keys[] = {5, 7, 5, 2.5};
    int32_t classes[] = {3, 4, 7, 9};
    ClassifyPixelRect classifier;
    ASSERT_EQ(classifier.Init(nullptr, 0, classes, rstPixelS32, keys, nullptr, 4, nullptr), 0);
    const Row row = classify<int32_t>(classifier, {5, 7, 6, 2});
    EXPECT_THAT(row.out, ElementsAre(7, 4, 255, 255));
    EXPECT_EQ(row.noData, 0x30);

    ASSERT_EQ(classifier.Init(nullptr, 0, nullptr, rstPixelS32, nullptr, nullptr, 3, nullptr), 0);  // again, without keys
    // The pixel itself is now the index and the class. With a count of 3 only 0 to 2 have entries,
    // so 3 and -1 become NoData.
    EXPECT_THAT(classify<int32_t>(classifier, {0, 2, 3, -1}).out, ElementsAre(0, 2, 255, 255));
}

TEST(ClassifyPixelRect, fitsTo16Bits) {
    const struct { rstPixelType type; double low, high, expectedLow, expectedHigh; bool direct;
    } cases[] = {{rstPixelU32, 100, 200, 0, 65535, true},
                 {rstPixelU32, 4294967000.0, 4294967295.0, 4294901760.0, 4294967295.0, true},
                 {rstPixelS8, 0, 0, -128, 65407, true},
                 {rstPixelU32, 0, 4294967295.0, 0, 4294901759.5, false},
                 {rstPixelF32, 5, 5, 5.5, 65540.5, false}};
    for (const auto& [type, low, high, expectedLow, expectedHigh, expectedDirect] : cases) {
        ClassifyPixelRect classifier;
        ASSERT_EQ(classifier.Init_fit_to_16bit(low, high, type), 0);
        double fitLow = 0, fitHigh = 0;
        int16_t direct = 0;
        classifier.Get_16bit_min_max(fitLow, fitHigh, direct);
        // Half a step of the widest scaling is allowed, because fitMin is the middle of the first
        // level: for all of rstPixelU32 it is 32767.5, not 0.
        EXPECT_NEAR(fitLow, expectedLow, 32768) << type;
        EXPECT_NEAR(fitHigh, expectedHigh, 32768) << type;
        EXPECT_EQ(direct != 0, expectedDirect);
    }
    ClassifyPixelRect wide;
    wide.Init_fit_to_16bit(0, 4294967295.0, rstPixelU32);
    const uint32_t pixels[] = {0, 65536 * 100u, 4294967295u};
    uint16_t out[3];
    // An outStep of 2 leaves room for 16-bit results. One level covers 65536 values here, so 65536
    // * 100 gives 100.
    wide.Classify(reinterpret_cast<uint8_t*>(out), nullptr, nullptr, pixels, 3, 1, 3, 2);
    EXPECT_THAT(out, ElementsAre(0, 100, 65535));
}

struct Ranges { std::vector<double> bounds; std::vector<int32_t> classes; };

Ranges exclude(const Ranges& from, std::vector<double> ranges, std::vector<double> values) {
    // ExcludeFromDiapasones receives the addresses of both pointers, so the arrays are separate
    // malloc blocks, and what the pointers hold afterwards is released with free.
    const auto copyOf = [](const auto& list) {
        auto* copy = static_cast<std::remove_const_t<std::remove_reference_t<decltype(list[0])>>*>(
            std::malloc(list.size() * sizeof(list[0])));
        std::copy(list.begin(), list.end(), copy);
        return copy;
    };
    double* bounds = copyOf(from.bounds);
    int32_t* classes = copyOf(from.classes);
    const int32_t count = ExcludeFromDiapasones(&bounds, &classes, int32_t(from.bounds.size()), ranges.data(), int32_t(ranges.size()),
                                                values.data(), int32_t(values.size()));
    // The returned count is that of the bounds; there is always one class more.
    const Ranges result{{bounds, bounds + count}, {classes, classes + count + 1}};
    std::free(bounds);
    std::free(classes);
    return result;
}

TEST(ValueRanges, excludeClosedIntervals) {
    const Ranges ranges = exclude({{0, 10, 20}, {100, 101, 102, 103}}, {5, 15}, {});
    // Inner bounds belong to the class below, so the cut starts just under 5 to take in 5 itself,
    // and ends at 15 to take in 15. The old bound 10 lies inside and disappears.
    EXPECT_THAT(ranges.bounds, ElementsAre(0, std::nextafter(5, 0), 15, 20));
    EXPECT_THAT(ranges.classes, ElementsAre(100, 101, 2, 102, 103));

    // Every value except the excluded one keeps its class, wherever that is.
    const auto classify = [](const Ranges& by, std::vector<double> values) {
        ClassifyPixelRect classifier;
        // Init raises the inner bounds in place, so it works on a copy and the caller's ranges can
        // be used again.
        Ranges copy = by;
        EXPECT_EQ(classifier.Init(copy.bounds.data(), int32_t(copy.bounds.size()), copy.classes.data(), rstPixelF64, nullptr, nullptr), 0);
        return ::classify<double>(classifier, values).out;
    };
    const Ranges bounds{{10, 100, 200}, {50, 51, 52, 53}};
    // Contains the three bounds themselves, values between them and values outside, since the
    // class at a bound depends on whether it is an inner or an outer one.
    const std::vector<double> all{0, 10, 50, 100, 150, 200, 255};
    for (size_t i = 0; i < all.size(); ++i) {
        std::vector<int> expected = classify(bounds, all);
        // Excluded values get class 2, which none of the original ranges uses.
        expected[i] = 2;
        EXPECT_EQ(classify(exclude(bounds, {}, {all[i]}), all), expected) << all[i];
    }
    EXPECT_EQ(NextSmallestNumber(-0.0), DBL_TRUE_MIN);
}

}

}
