/*
 * Checks how film directions are named, computed and changed, and where fiducial marks are taken
 * from or predicted. The direction tests work on plain point collections, in which image and film
 * start out equal. The others build a dataset with a frame camera whose interior orientation is a
 * simple polynomial, so that the expected coordinates can be worked out by hand. Points are
 * compared as text with three decimals.
 */
#include <gtest/gtest.h>
#include "photogrammetry/cameras/fiducial/FilmFixture.h"
#include "photogrammetry/cameras/fiducial/LocateFiducials.h"

inline namespace tessarin {

using namespace testing_support;
using namespace FiducialUtil;

namespace {

// The first edge runs along x, so using the square for both image and film gives system 1.
const std::vector<WKSPoint> square{{0, 0}, {100, 0}, {100, 100}, {0, 100}};

std::string textOf(const std::vector<WKSPoint>& points) {
    std::string text;
    // Adding 0.0 turns a negative zero, as rotation produces it, into a plain one; otherwise the
    // text would read -0.000.
    for (const auto& [x, y] : points) text += String().Format(L"(%.3f, %.3f)", x + 0.0, y + 0.0).ToUtf8();
    return text;
}

ComPtr<IRasterDataset> photo(int32_t columns, int32_t rows, const ComPtr<IGeodataXform>& xform) {
    // Shifts the extent by half a pixel, so that pixel centres have whole coordinates: 800 rows
    // reach from 0.5 down to -799.5.
    const auto dataset = makeDataset({.columns = columns, .rows = rows, .left = -0.5, .bottom = 0.5 - rows});
    check(need<IGeoDatasetSchemaEdit2>(dataset)->AlterGeodataXform(xform.get()));
    return dataset;
}
ComPtr<IGeodataXform> cameraWith(const ComPtr<IPolynomialXform>& interior) {
    const auto frame = create<IFrameXform>(CLSID_FrameXform);
    const auto position = makePoint(0, 0);
    check(position->put_Z(1000));
    check(frame->putref_CameraPosition(position.get()));
    check(frame->put_FocalLength(10));
    check(frame->putref_InteriorOrientation(interior.get()));
    return need<IGeodataXform>(frame);
}
ComPtr<IPolynomialXform> pixelsOf(double size) {  // of an image of 1000 by 800
    const auto interior = create<IPolynomialXform>(CLSID_PolynomialXform);
    // Constant, x and y term of each film coordinate: both axes are scaled by `size`, without
    // shift or rotation. A size of 0 sends every pixel to the same film point, so such a transform
    // cannot be inverted.
    const std::vector<double> terms{0, size, 0, 0, 0, size};
    check(interior->DefineFromCoefficients(arrayValue(terms), Variant(), 1));
    return interior;
}

}

TEST(FiducialSystems, KnowTheirNames) {
    int32_t value = -1;
    EXPECT_EQ(ToFCSID(L"x_down_y_right", &value), S_OK);
    EXPECT_EQ(value, 4);
    EXPECT_EQ(ToFCSID(L"sideways", &value), S_OK);
    EXPECT_EQ(value, 0);
    EXPECT_EQ(ToFPTYPE(L"bm", &value), S_OK);
    EXPECT_EQ(value, 128);
    EXPECT_EQ(ToFPTYPE(L"", &value), S_FALSE);
    EXPECT_EQ(value, 0);
    EXPECT_EQ(ToFCSID(nullptr, &value), E_INVALIDARG);
    EXPECT_EQ(ToFPTYPE(L"BM", nullptr), E_POINTER);
}

TEST(FiducialSystems, TurnFilmPoints) {
    const auto image = collectionOf(square), film = collectionOf(square);
    int32_t system = 0;
    ASSERT_EQ(ChangeFCS(image.get(), film.get(), 2), S_OK);
    // One quarter clockwise from system 1 to 2: (100, 0) becomes (0, -100).
    EXPECT_EQ(textOf(pointsIn(film)), "(0.000, 0.000)(0.000, -100.000)(100.000, -100.000)(100.000, 0.000)");
    EXPECT_EQ(ComputeFCS(image.get(), film.get(), &system), S_OK);
    EXPECT_EQ(system, 2);
    EXPECT_EQ(ChangeFCS(image.get(), film.get(), 2), S_FALSE);
    EXPECT_EQ(ChangeFCS(image.get(), film.get(), 5), S_FALSE);
    // From system 2 these steps take two quarters, one and two; the step from 4 to 1 goes past the
    // end of the numbering.
    for (const int32_t next : {4, 1, 3}) {
        EXPECT_EQ(ChangeFCS(image.get(), film.get(), next), S_OK);
        EXPECT_EQ(ComputeFCS(image.get(), film.get(), &system), S_OK);
        EXPECT_EQ(system, next);
    }
    // With three points left in system 3, asking for 3 is still answered by the direction, while
    // asking for 2 fails for want of a fourth point.
    film->RemovePoints(3, 1);
    EXPECT_EQ(ChangeFCS(image.get(), film.get(), 3), S_FALSE);
    EXPECT_EQ(ChangeFCS(image.get(), film.get(), 2), E_INVALIDARG);
    // A film line at 45 degrees is about 0.785 radians from the nearest quarter turn, well over
    // the limit of 0.3.
    EXPECT_EQ(ComputeFCS(image.get(), collectionOf({{0, 0}, {100, 100}}).get(), &system), E_FAIL);  // askew
    EXPECT_EQ(ComputeFCS(image.get(), collectionOf({{0, 0}}).get(), &system), E_FAIL);
}

TEST(FiducialSystems, EstimatesWhereNoMarkWasMeasured) {
    const auto interior = create<IPolynomialXform>(CLSID_PolynomialXform);
    // Maps 1000 by 800 pixels to 10 by 8 film units, so the image's outer corners must come out at
    // 5 and 4 from the film's centre.
    check(interior->DefineFromEnvelopes(makeEnvelope(-0.5, -799.5, 999.5, 0.5).get(), makeEnvelope(-5, -4, 5, 4).get()));
    ComPtr<IPointCollection> image, film;
    bool isEstimated = false;
    ASSERT_EQ(GetFiducials(photo(1000, 800, cameraWith(interior)).get(), &image, &film, &isEstimated), S_OK);
    EXPECT_TRUE(isEstimated);
    EXPECT_EQ(textOf(pointsIn(image)), "(-0.500, 0.500)(999.500, 0.500)(999.500, -799.500)(-0.500, -799.500)");
    EXPECT_EQ(textOf(pointsIn(film)), "(-5.000, 4.000)(5.000, 4.000)(5.000, -4.000)(-5.000, -4.000)");
    EXPECT_EQ(GetFiducials(makeDataset().get(), &image, &film, nullptr), E_FAIL);

    // Starts at a value that is no system, to show that the call has written the result.
    int32_t system = 7;
    EXPECT_EQ(EstimateFCS(interior.get(), &system), S_OK);
    EXPECT_EQ(system, 1);
}

TEST(FiducialSystems, PredictMarksInTheImage) {
    const auto film = collectionOf({{-100, -100}, {100, -100}, {100, 100}, {-100, 100}});
    ComPtr<IPointCollection> image;
    ASSERT_EQ(EstimateImageFiducials(photo(1000, 800, cameraWith(pixelsOf(0))).get(), film.get(), 2, &image), S_OK);
    EXPECT_NEAR(pointsIn(image)[1].x, 930.709, 0.001);
    EXPECT_NEAR(pointsIn(image)[1].y, 31.709, 0.001);

    const auto scan = photo(1000, 800, cameraWith(pixelsOf(0.01)));
    // At 0.01 per pixel, the film point (1, 0) is 100 pixels from the image's centre at (499.5,
    // -399.5): to the right in system 1, upwards in system 2. System 0 gives the same as 1.
    for (const auto& [system, expected] : {std::pair{1, "(599.500, -399.500)"}, {2, "(499.500, -299.500)"}, {0, "(599.500, -399.500)"}}) {
        ASSERT_EQ(EstimateImageFiducials(scan.get(), collectionOf({{1, 0}}).get(), system, &image), S_OK);
        EXPECT_EQ(textOf(pointsIn(image)), expected) << system;
    }
    EXPECT_EQ(EstimateImageFiducials(makeDataset().get(), film.get(), 1, &image), E_INVALIDARG);
}

}
