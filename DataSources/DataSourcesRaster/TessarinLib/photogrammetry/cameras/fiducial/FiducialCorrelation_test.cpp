/*
 * Checks the matching functions on synthetic images whose true positions are known by
 * construction. A smooth surface or a drawn mark is sampled at shifted coordinates, so the
 * expected subpixel result follows directly from the shift. The tests lead from halving and plain
 * scores through least squares refinement and centring by symmetry to the complete search with
 * turned and cropped templates.
 */
#include <gtest/gtest.h>
#include <cmath>
#include "Modules/testing/testing.h"
#include "photogrammetry/cameras/fiducial/FiducialCorrelation.h"
#include "photogrammetry/cameras/fiducial/FilmFixture.h"

inline namespace tessarin {

using namespace testing_support;
using namespace FiducialUtil;

namespace {

// A smooth surface, sampled between its pixels.
PixelBuffer texture(int32_t width, int32_t height, double left = 0, double top = 0, double gain = 1) {
    return drawImage(width, height, [=](double x, double y) {
        x += left;
        y += top;
        // With a gain of 1 the values stay between 150 and 850, as the amplitudes 200, 100 and 50
        // vary around 500. None is negative, which unsigned pixels could not hold.
        return gain * (500 + 200 * std::sin(x / 3) * std::cos(y / 4) + 100 * std::sin((x + 2 * y) / 7) + 50 * std::cos(x * y / 300));
    });
}

// The region has to lie inside `from`, because at() does not check its arguments.
PixelBuffer part(const PixelBuffer& from, int32_t left, int32_t top, int32_t width, int32_t height) {
    return drawImage(width, height, [&](double x, double y) { return from.at(left + int32_t(x), top + int32_t(y)); });
}

}

TEST(FiducialCorrelation, HalvesWithTheNeighboursThatThereAre) {
    const PixelBuffer odd{3, 3, {1, 2, 3, 4, 5, 6, 7, 8, 9}}, even{2, 2, {9, 18, 27, 36}},
        flat = drawImage(7, 4, [](double, double) { return 255; });
    EXPECT_EQ(ReduceByHalf(odd).pixels, std::vector<uint32_t>{5});
    EXPECT_EQ(ReduceByHalf(even).pixels, std::vector<uint32_t>{27});  // (4 * 36 + 2 * (18 + 27) + 9 + 4) / 9
    // 7 by 4 pixels become 3 by 2. The lower row of the result is centred on the last source row,
    // so the weights have to be normalised for the neighbours that exist, or the value would drop
    // below 255.
    EXPECT_EQ(ReduceByHalf(flat).pixels, std::vector<uint32_t>(6, 255));
}

// Small values, 16 bits and 32 bits use different code.
TEST(FiducialCorrelation, ScoresTheSameInAllDepths) {
    const PixelBuffer image = texture(60, 50);
    // The largest value, about 850, becomes 42,500 with the factor 50, which still fits 16 bits,
    // and 850 million with 1000000, which needs 32 bits but does not overflow.
    for (const uint32_t factor : {1, 50, 1000000}) {
        PixelBuffer scaled = image;
        for (uint32_t& value : scaled.pixels) value *= factor;
        const PixelBuffer pattern = part(scaled, 20, 10, 21, 17);
        EXPECT_EQ(WholePixelCorrelationScore(pattern, scaled, 20, 10), 10000) << factor;
        EXPECT_EQ(WholePixelCorrelationScore(pattern, scaled, 24, 12),
                  WholePixelCorrelationScore(part(image, 20, 10, 21, 17), image, 24, 12));
        // A pattern of 21 by 17 pixels with its corner at (20, 10) has its centre at (20 + 10, 10
        // + 8).
        EXPECT_EQ(SubpixelCorrelationScore(pattern, scaled, 30, 18), 10000) << factor;
        EXPECT_EQ(SubpixelCorrelationScore(pattern, scaled, 8.5, 18), 0) << factor;  // reaches over the edge
    }
    const PixelBuffer flat = drawImage(21, 17, [](double, double) { return 60001; });
    EXPECT_EQ(WholePixelCorrelationScore(flat, image, 20, 10), 0);
    EXPECT_EQ(WholePixelCorrelationScore(flat, flat, 0, 0), 0);
}

TEST(FiducialCorrelation, LeastSquaresMatch) {
    const PixelBuffer image = texture(60, 50);
    double x = 30, y = 20;
    // 7 by 7 is exactly the minimum of 49 pixels. The 7 by 5 pattern below has the same centre but
    // only 35 pixels.
    EXPECT_EQ(LeastSquaresMatch(part(image, 27, 17, 7, 7), image, x, y), -2);
    EXPECT_NEAR(x, 30, 1e-6);
    EXPECT_NEAR(y, 20, 1e-6);
    EXPECT_EQ(LeastSquaresMatch(part(image, 27, 18, 7, 5), image, x, y), 14);

    // Between pixels, and twice as bright.
    x = 30, y = 20;
    // The middle pixel (10, 10) shows the surface at (30.6, 19.3), so the start is 0.6 and 0.7
    // pixels off, within `farthest`.
    EXPECT_LT(LeastSquaresMatch(texture(21, 21, 20.6, 9.3, 2), image, x, y), 0);
    EXPECT_NEAR(x, 30.6, 0.05);
    EXPECT_NEAR(y, 19.3, 0.05);
    x = 5, y = 20;
    // The pattern belongs at (30, 20), 25 columns from the start, so whichever failure code comes
    // first is accepted.
    EXPECT_GT(LeastSquaresMatch(texture(21, 21, 20, 10), image, x, y), 0);

    // Half a pixel before the last column with a neighbour: nothing past the image is read.
    x = 55.5, y = 20.5;
    const PixelBuffer near = texture(7, 7, 52.5, 17.5);
    // The pattern reaches from column 52.5 to 58.5, where interpolation needs columns 58 and 59,
    // the last one.
    EXPECT_NE(LeastSquaresMatch(near, image, x, y), 0);
}

TEST(FiducialCorrelation, FindsTheMiddleOfSymmetricMarks) {
    // The ring and the bar through its middle look the same after a half turn, which is the only
    // property the centring may rely on.
    const auto ring = [](double dx, double dy) {
        return 40 + 180 * std::exp(-std::pow((std::hypot(dx, dy) - 9) / 2, 2)) + (std::abs(dx) < 1) * 30;
    };
    const PixelBuffer mark = drawImage(61, 61, [&](double x, double y) { return ring(x - 30.7, y - 29.4); });
    double x = 30, y = 30;
    EXPECT_GT(AutoCenterBySymmetry(mark, 3, x, y), 9000);
    EXPECT_NEAR(x, 30.7, 0.05);
    EXPECT_NEAR(y, 29.4, 0.05);

    // No contrast, a mark that is too small and has its middle in the corner, and no pixels at
    // all.
    for (const PixelBuffer& other : {drawImage(61, 61, [](double, double) { return 99; }), drawImage(9, 9, ring), PixelBuffer{}}) {
        x = 4, y = 4;
        EXPECT_EQ(AutoCenterBySymmetry(other, 3, x, y), 0) << other.width;
        EXPECT_EQ(x, 4);
    }
}

// Templates unchanged, rotated, cropped on either side, of odd and even sizes: the mark's position is the same.
TEST(FiducialCorrelation, FindsTurnedAndCutTemplates) {
    constexpr double markX = 83.3, markY = 71.8;
    struct Case { int32_t width, height, turns, reduction; double offsetX, offsetY; CropSide columns; int32_t windowLeft, windowRight; };
    // In the last two cases 105 template columns meet a window of 62, so 43 are cropped. With Low
    // the template's middle column 52 moves to 52 - 43 = 9, near the mark at 83.3 - 74 = 9.3; with
    // High it stays at 52, near 83.3 - 31 = 52.3.
    const Case cases[]{{45, 45, 0, 2, 0, 0, CropSide::None, 0, 160},     {44, 45, 0, 1, 0, 0, CropSide::None, 0, 160},
                       {45, 61, 1, 2, 3, -2, CropSide::None, 0, 160},    {46, 61, 2, 2, 3.25, -2, CropSide::None, 0, 160},
                       {45, 60, 3, 4, -4, 5, CropSide::None, 0, 160},    {105, 41, 0, 1, 0, 0, CropSide::Low, 74, 136},
                       {105, 41, 0, 1, 0, 0, CropSide::High, 31, 93}};
    for (const Case& each : cases) {
        SCOPED_TRACE(&each - cases);
        // The template as it was scanned: the image rotated back around the mark.
        const PixelBuffer pattern = drawImage(each.width, each.height, [&](double x, double y) {
            x -= (each.width - 1) / 2.0 + each.offsetX;
            y -= (each.height - 1) / 2.0 + each.offsetY;
            // Rows grow downwards, so a counter-clockwise turn takes the template's right side (1,
            // 0) to the top (0, -1). The pair holds copies, so x is not overwritten before it is
            // used.
            for (int32_t i = 0; i < each.turns; ++i) std::tie(x, y) = std::pair{y, -x};
            return markPixel(x, y);
        });
        const PixelBuffer window = drawImage(each.windowRight - each.windowLeft, 150,
                                             [&](double x, double y) { return markPixel(x + each.windowLeft - markX, y - markY); });
        // The offset goes in as measured in the unturned template; the same variable comes back as
        // a position in the window.
        WKSPoint mark{each.offsetX, each.offsetY};
        const TemplatePlacing placing{each.columns, CropSide::None, each.turns, each.reduction};
        EXPECT_GT(CoarseSearchCorrelation(window, pattern, placing, mark), 9500);
        EXPECT_NEAR(mark.x + each.windowLeft, markX, 0.05);
        EXPECT_NEAR(mark.y, markY, 0.05);
    }
}

}
