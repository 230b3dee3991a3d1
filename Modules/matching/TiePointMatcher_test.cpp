/*
 * Checks the matcher on artificial ground whose brightness can be computed at any position. Two
 * rasters can thus show one scene through a known transform, without resampling, and each match
 * can be compared with the exact answer. Another seed gives a scene with nothing in common. The
 * filter is tested without images, on a grid of points of which some are displaced.
 */
#include <cmath>
#include <gmock/gmock.h>
#include "Modules/testing/testing.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

constexpr int32_t columns = 320, rows = 240;

// A hash of the position and the seed, so the same corner has the same value in every raster.
// Unsigned arithmetic wraps around, which also makes negative positions well defined. Dividing by
// 2 to the power of 32 gives a result from 0 to just below 1.
double lattice(int32_t x, int32_t y, uint32_t seed) {
    uint32_t bits = uint32_t(x) * 0x9E3779B1u ^ uint32_t(y) * 0x85EBCA77u ^ seed * 0xC2B2AE3Du;
    bits = (bits ^ bits >> 15) * 0x2C1B3C6Du;
    bits = (bits ^ bits >> 12) * 0x297A2D39u;
    return double(bits ^ bits >> 15) / 4294967296.0;
}
// Brightness of the ground at any position, from 0 to 1.
double ground(double x, double y, uint32_t seed) {
    double sum = 0;
    for (const double size : {7.0, 19.0}) {
        const double u = x / size, v = y / size;
        // floor is needed because positions can be negative: the reference's first pixel lies at
        // row -7.7 of the band. With size 7 that is -1.1, so the cell is -2 and the fraction 0.9.
        // Truncation would give cell -1 and a fraction of -0.1.
        const int32_t i = int32_t(std::floor(u)), j = int32_t(std::floor(v));
        // The slope is 0 at both ends, so neighbouring cells join without creases, which would
        // otherwise be edges along the lattice.
        const auto smooth = [](double t) { return t * t * (3 - 2 * t); };
        const double a = smooth(u - i), b = smooth(v - j);
        sum += (lattice(i, j, seed) * (1 - a) + lattice(i + 1, j, seed) * a) * (1 - b)
               + (lattice(i, j + 1, seed) * (1 - a) + lattice(i + 1, j + 1, seed) * a) * b;
    }
    return sum / 2;
}
// From the reference's pixels to the band's: half a degree and a few pixels.
WKSPoint toBand(WKSPoint p) { return {p.x * 0.99996 - p.y * 0.00873 + 11.4, p.x * 0.00873 + p.y * 0.99996 - 7.7}; }

ComPtr<ITiePointMatcher> makeMatcher() {
    ComPtr<ITiePointMatcher> matcher;
    if (HxCreateInstance(CLSID_TiePointMatcher, matcher) < 0) throw ComError(E_FAIL);
    return matcher;
}

// Copies the matcher's objects into two parallel lists. The signs stay as delivered, with y as the
// negative row, so tests have to negate it before they use toBand.
struct TiePoints {
    std::vector<WKSPoint> band, reference;
    explicit TiePoints(IArray* array) {
        int32_t count = 0;
        array->get_Count(&count);
        for (int32_t i = 0; i < count; ++i) {
            ComPtr<IUnknown> element;
            ComPtr<IPoint> one, other;
            WKSPoint a, b;
            array->get_Element(i, &element);
            query<ITiePoint>(element)->get_BandPoint(&one);
            query<ITiePoint>(element)->get_ReferencePoint(&other);
            one->QueryCoords(&a.x, &a.y);
            other->QueryCoords(&b.x, &b.y);
            band.push_back(a);
            reference.push_back(b);
        }
    }
};
// Share of the image that the bounding box of the points covers: a box of 250 x 190 gives 47500 /
// 76800 = 0.62. There must be at least one point, which the test ensures before it calls this.
double coverage(const std::vector<WKSPoint>& points) {
    const auto [left, right] = std::minmax_element(points.begin(), points.end(), [](auto& a, auto& b) { return a.x < b.x; });
    const auto [low, high] = std::minmax_element(points.begin(), points.end(), [](auto& a, auto& b) { return a.y < b.y; });
    return (right->x - left->x) * (high->y - low->y) / (columns * rows);
}

// Two bands of one camera: the second is darker, inverted, and brighter towards one side.
TEST(TiePointMatcher, FindsTheSameGroundInAnotherBand) {
    const auto reference = makeRaster(
        {.columns = columns, .rows = rows, .type = rstPixelU16, .value = [](int32_t column, int32_t row, int32_t) {
             // The reference looks up the ground at the transformed position and the band at its
             // own, so toBand of a reference point is the exact position of its partner.
             const WKSPoint position = toBand({double(column), double(row)});
             return 60000 - 40000 * ground(position.x, position.y, 1) + 20 * column;
         }});
    const auto band = makeRaster(
        {.columns = columns, .rows = rows, .value = [](int32_t column, int32_t row, int32_t) { return 250 * ground(column, row, 1); }});
    const auto matcher = makeMatcher();
    EXPECT_EQ(matcher->put_Setting(2), S_OK);
    EXPECT_EQ(matcher->PutParameter(L"SearchRadius"_bstr, Variant(int32_t(64))), S_OK);
    EXPECT_EQ(matcher->PutParameter(L"CorrelatorName"_bstr, Variant(L"any")), S_OK);
    // An unknown name is reported but is no failure, whereas a known name with an unknown value
    // is. Neither changes the settings for the match below.
    EXPECT_EQ(matcher->PutParameter(L"Colour"_bstr, Variant(L"any")), S_FALSE);
    EXPECT_EQ(matcher->PutParameter(L"Similarity"_bstr, Variant(L"SOME")), E_INVALIDARG);
    ComPtr<IArray> array;
    ASSERT_EQ(matcher->Match(band.get(), reference.get(), &array), S_OK);
    const TiePoints found(array.get());
    ASSERT_GE(found.band.size(), 60u);
    EXPECT_GT(coverage(found.band), 0.6);
    EXPECT_GT(coverage(found.reference), 0.6);
    double squares = 0;
    for (size_t i = 0; i < found.band.size(); ++i) {
        const WKSPoint expected = toBand({found.reference[i].x, -found.reference[i].y});
        squares += std::pow(found.band[i].x - expected.x, 2) + std::pow(-found.band[i].y - expected.y, 2);
    }
    // The root mean square error in pixels. Positions rounded to whole pixels would alone cause
    // about 0.41, the root of 2 / 12, so the limit requires subpixel precision.
    EXPECT_LT(std::sqrt(squares / double(found.band.size())), 0.3);
}

TEST(TiePointMatcher, FindsNothingInCommon) {
    const auto one = makeRaster(
        {.columns = columns, .rows = rows, .value = [](int32_t column, int32_t row, int32_t) { return 250 * ground(column, row, 1); }});
    const auto other = makeRaster(
        {.columns = columns, .rows = rows, .value = [](int32_t column, int32_t row, int32_t) { return 250 * ground(column, row, 2); }});
    // Besides another scene, an image without any edges and one much smaller than a patch. Match
    // enlarges the latter 64 times in width and 60 times in height, so it has to be rejected for
    // its content and not for its size.
    for (const auto& against : {other, makeRaster({.columns = columns, .rows = rows, .values = std::vector<double>(columns * rows, 7)}),
                                makeRaster({.columns = 5, .rows = 4})}) {
        ComPtr<IArray> array;
        ASSERT_EQ(makeMatcher()->Match(one.get(), against.get(), &array), S_OK);
        EXPECT_EQ(TiePoints(array.get()).band.size(), 0u);
    }
}

TEST(TiePointMatcher, TakesOutliersOutOfBothLists) {
    ComPtr<IPointCollection> band, reference;
    ASSERT_EQ(HxCreateInstance(CLSID_Multipoint, band), S_OK);
    ASSERT_EQ(HxCreateInstance(CLSID_Multipoint, reference), S_OK);
    for (int32_t i = 0; i < 60; ++i) {
        const WKSPoint bandPoint{double(i % 10) * 30, -double(i / 10) * 40}, referencePoint = toBand(bandPoint);
        // Every fifth point is an outlier, off by 6 for the first and by 61 for the last. The
        // others are off by at most 0.2 in x and 0.1 in y, about 0.22 together and thus within the
        // tolerance of 0.5.
        const double off = i % 5 == 0 ? 6 + i : 0.2 * (i % 3 - 1);
        band->AddPoint(makePoint(bandPoint.x, bandPoint.y).get());
        reference->AddPoint(makePoint(referencePoint.x + off, referencePoint.y - off / 2).get());
    }
    ASSERT_EQ(makeMatcher()->Filter(band.get(), reference.get(), 1, 0.5), S_OK);
    int32_t left = 0, other = 0;
    band->get_PointCount(&left);
    reference->get_PointCount(&other);
    // 12 of the 60 points are outliers, so 48 remain.
    EXPECT_EQ(left, 48);
    EXPECT_EQ(other, 48);
    for (int32_t i = 0; i < left; ++i) {
        WKSPoint a, b;
        band->QueryPoints(i, 1, &a);
        reference->QueryPoints(i, 1, &b);
        // Holds only if both lists lost the same indices: points that were paired wrongly would be
        // at least a grid step of 30 apart.
        EXPECT_LT(b.Distance(toBand(a)), 0.5);
    }
    // The lists now have 47 and 48 points, so they can no longer be read as pairs.
    band->RemovePoints(0, 1);
    EXPECT_EQ(makeMatcher()->Filter(band.get(), reference.get(), 1, 0.5), E_INVALIDARG);
}

}

}
