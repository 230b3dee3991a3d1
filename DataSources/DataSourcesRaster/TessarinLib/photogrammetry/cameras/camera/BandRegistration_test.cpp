/*
 * Registers synthetic pictures of one ground texture that are displaced by known amounts, and
 * checks that the transforms reproduce the displacement. The pictures are computed from a
 * brightness function, so the right answer is known to a fraction of a pixel. Results are read
 * back either as raw coefficients or by sending a reference pixel through the transform into the
 * band. Further cases cover misleading picture edges, small and multi-band input, and the
 * refusals, including what must stay untouched after them.
 */
#include <gtest/gtest.h>
#include "objects/property/fields.h"
#include "photogrammetry/cameras/stereo/StereoTest.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

constexpr int32_t wide = 640, high = 480;

// The ground in the pixel coordinates of the undisplaced picture, defined beyond its sides too, so
// displaced pictures have no gaps.
double brightnessAt(double column, double row) { return groundTexture(column, row, 9); }

// One of several bands: the ground where its lens sees it, and in another light.
ComPtr<IRaster> picture(double right = 0, double down = 0, const std::function<bool(int32_t, int32_t)>& isSeen = {}, int32_t bands = 1,
                        rstPixelType type = rstPixelU8) {
    return makeRaster({.columns = wide, .rows = high, .bands = bands, .type = type,
                       .value = [&](int32_t column, int32_t row, int32_t band) {
                           // Subtracting moves the content right and down: what the reference
                           // shows at (320, 240) appears at (320 + right, 240 + down).
                           const double seen = brightnessAt(column - right, row - down);
                           // Any shift to the right also inverts the contrast, with a slope of
                           // -150 instead of 200. Registration has to cope because it compares
                           // gradient magnitudes, not brightness.
                           return isSeen && !isSeen(column, row) ? NAN
                                                                 : std::round((right ? 200 - 150 * seen : 20 + 200 * seen) / (band + 1));
                       }});
}

std::vector<double> coefficients(const ComPtr<IGeodataXform>& xform, norvTransformDirection direction) {
    Variant stored;
    std::vector<double> numbers;
    if (const auto projective = query<IProjectiveXform>(xform)) check(projective->get_Coefficients(direction, &stored));
    else check(need<IPolynomialXform>(xform)->get_Coefficients(direction, &stored));
    numbersOf(stored, numbers);
    return numbers;
}

// The reverse direction leads from the reference to the band. The sign of y changes on the way in
// and out, as transforms count rows as negative y.
WKSPoint inBand(const ComPtr<IGeodataXform>& xform, WKSPoint reference) {  // pixels, rows downwards
    WKSPoint point{reference.x, -reference.y};
    check(xform->Transform(norvTransformReverse, 1, &point));
    return {point.x, -point.y};
}

}

TEST(BandRegistration, FindsTheShift) {
    const auto reference = picture(), band = picture(7, 4);
    const auto projective = create<IGeodataXform>(CLSID_ProjectiveXform);
    double correlation = 0;
    ASSERT_EQ(RegisterBandImage(band.get(), reference.get(), projective.get(), &correlation), S_OK);
    EXPECT_GT(correlation, 0.9);
    const auto reverse = coefficients(projective, norvTransformReverse), forward = coefficients(projective, norvTransformForward);
    // The constant terms of x and y. A shift down by 4 rows is -4 in y, and the forward direction
    // has both signs the other way round.
    EXPECT_NEAR(reverse[2], 7, 0.2);
    EXPECT_NEAR(reverse[5], -4, 0.2);
    EXPECT_NEAR(reverse[0], 1, 0.002);
    EXPECT_NEAR(reverse[4], 1, 0.002);
    EXPECT_NEAR(forward[2], -7, 0.2);
    EXPECT_NEAR(forward[5], 4, 0.2);

    const auto affine = create<IGeodataXform>(CLSID_PolynomialXform);
    ASSERT_EQ(RegisterBandImage(band.get(), reference.get(), affine.get(), nullptr), S_OK);
    // Three corners determine an affine transform completely, so a wrong scale, turn or shear
    // would show in at least one of them.
    for (const WKSPoint corner : {WKSPoint{0, 0}, {wide, 0}, {0, high}}) {
        EXPECT_NEAR(inBand(affine, corner).x, corner.x + 7, 0.2);
        EXPECT_NEAR(inBand(affine, corner).y, corner.y + 4, 0.2);
    }
}

TEST(BandRegistration, GoesOnFromAnEstimate) {
    constexpr double right = 61, down = -37;  // of other ground than shifts alone would find
    const auto reference = picture(), band = picture(right, down, {}, 1, rstPixelF32);
    const auto xform = create<IGeodataXform>(CLSID_ProjectiveXform);
    // The order matters: once the estimate has filled the transform, it is no longer in its
    // initial state, and the registration refines it instead of searching for a shift.
    ASSERT_EQ(EstimateBandXformFromTiePoints(band.get(), reference.get(), xform.get()), S_OK);
    ASSERT_EQ(RegisterBandImage(band.get(), reference.get(), xform.get(), nullptr), S_OK);
    EXPECT_NEAR(inBand(xform, {320, 240}).x, 320 + right, 0.1);
    EXPECT_NEAR(inBand(xform, {320, 240}).y, 240 + down, 0.1);
}

// Both images end at the same slanted lines, which would attract the registration.
TEST(BandRegistration, IsNotDrawnToTheRimOfThePictures) {
    // The limits depend on the position in the picture, not on the ground, so they stay in place
    // while the content moves by (30, -20). In row 240, columns 109 to 527 are seen.
    const auto isSeen = [](int32_t column, int32_t row) { return column > 60 + row / 5 && column < 480 + row / 5; };
    const auto picture = [&](double right, double down) {
        return makeRaster({.columns = wide, .rows = high, .type = rstPixelU16, .value = [&](int32_t column, int32_t row, int32_t) {
                               return isSeen(column, row) ? std::round(20000 + 4000 * brightnessAt(column - right, row - down)) : NAN;
                           }});
    };
    const auto xform = create<IGeodataXform>(CLSID_ProjectiveXform);
    ASSERT_EQ(RegisterBandImage(picture(30, -20).get(), picture(0, 0).get(), xform.get(), nullptr), S_OK);
    // Following the rim would give a point near (320, 240) instead of (350, 220).
    EXPECT_NEAR(inBand(xform, {320, 240}).x, 350, 0.4);
    EXPECT_NEAR(inBand(xform, {320, 240}).y, 220, 0.4);
}

TEST(BandRegistration, TakesColourPicturesAndSmallOnes) {
    const auto xform = create<IGeodataXform>(CLSID_ProjectiveXform);
    ASSERT_EQ(RegisterBandImage(picture(3, 2, {}, 3).get(), picture().get(), xform.get(), nullptr), S_OK);
    EXPECT_NEAR(inBand(xform, {320, 240}).x, 323, 0.2);

    const auto thumbnail = [](double right) {  // no level is smaller
        return makeRaster({.columns = 64, .rows = 60, .value = [=](int32_t column, int32_t row, int32_t) {
                               return std::round(20 + 200 * brightnessAt(column - right, row));
                           }});
    };
    const auto small = create<IGeodataXform>(CLSID_ProjectiveXform);
    // The shorter side, 60, is not above 64, so the pyramid search has no level to work on, and
    // alignment starts from the identity at full resolution.
    ASSERT_EQ(RegisterBandImage(thumbnail(1).get(), thumbnail(0).get(), small.get(), nullptr), S_OK);
    EXPECT_NEAR(inBand(small, {32, 30}).x, 33, 0.5);
}

TEST(BandRegistration, RefusesWhatDoesNotFit) {
    const auto reference = picture();
    // Ground far away, upside down and stretched by 1.7 in the rows, so that no small correction
    // of a shift could make it fit.
    const auto elsewhere = makeRaster({.columns = wide, .rows = high, .value = [](int32_t column, int32_t row, int32_t) {
                                           return std::round(250 * brightnessAt(column + 70000, 50000 - 1.7 * row));
                                       }});
    const auto xform = create<IGeodataXform>(CLSID_ProjectiveXform);
    // A value that no correlation can have, to show later that a failed call does not write to it.
    double correlation = -5;
    EXPECT_EQ(RegisterBandImage(elsewhere.get(), reference.get(), xform.get(), &correlation), E_FAIL);
    // Takes a transform of its own, since a failed estimate may change it, and xform is compared
    // with a new one below.
    EXPECT_EQ(EstimateBandXformFromTiePoints(elsewhere.get(), reference.get(), create<IUnknown>(CLSID_ProjectiveXform).get()), E_FAIL);
    EXPECT_EQ(RegisterBandImage(makeRaster({.columns = 99, .rows = 99, .type = rstPixelU32}).get(), reference.get(), xform.get(), nullptr),
              E_FAIL);
    EXPECT_TRUE(areEqual(xform, create<IUnknown>(CLSID_ProjectiveXform)));
    EXPECT_EQ(correlation, -5);

    const auto curved = create<IPolynomialXform>(CLSID_PolynomialXform);
    // Almost the identity, but of order 2, which is reason enough to refuse it.
    check(curved->DefineFromCoefficients(arrayValue(std::vector<double>{0, 1, 0, 1e-5, 0, 0, 0, 0, 1, 0, 0, 0}), Variant(), 2));
    for (const auto& wrong : {need<IUnknown>(curved), create<IUnknown>(CLSID_XformChain), ComPtr<IUnknown>()}) {
        // The same picture serves as both bands, so that nothing but the transform can be the
        // cause of the refusal.
        EXPECT_EQ(RegisterBandImage(reference.get(), reference.get(), wrong.get(), nullptr), E_INVALIDARG);
        EXPECT_EQ(EstimateBandXformFromTiePoints(reference.get(), reference.get(), wrong.get()), E_INVALIDARG);
    }
    EXPECT_EQ(RegisterBandImage(nullptr, reference.get(), xform.get(), nullptr), E_INVALIDARG);
}

}
