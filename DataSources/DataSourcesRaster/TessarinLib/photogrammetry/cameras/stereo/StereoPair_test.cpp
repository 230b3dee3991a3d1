/*
 * Checks the stereo model from its matrices to the heights it finds. The matrix test registers a
 * fake epipolar transform with chosen numbers; the snapping tests photograph surfaces of known
 * height, build a StereoScene from the two pictures and compare the snapped heights with the
 * surface. A snap gets a ground position and a guessed height, and returns the height, the HRESULT
 * and the result number. Tolerances follow from the height that one pixel of parallax stands for,
 * which depends on base and flying height.
 */
#include <gmock/gmock.h>
#include <fstream>
#include <thread>
#include "photogrammetry/cameras/stereo/StereoTest.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

// The same 100 as the ground of nadir(), so the cameras are 900 m above it. With a base of 300 m
// and pixels of 0.9 m on the ground, one pixel of parallax is 0.9 * 900 / 300 = 2.7 m.
const Surface plain = [](double, double) { return 100.0; };

// From 900 m above a plane; a pixel of parallax is 2.7 m of height.
Photo nadir(double x) { return {.camera = {x, 0, 1000}, .ground = 100}; }

// Returns values that the tests set.
class GivenEpipolarXform final : public ComObject<GivenEpipolarXform, IGeodataXform, IEpipolarXform> {
public:
    // Static, because the model creates the objects by class ID and the test never holds one. The
    // values outlive a build, so each case has to set them again.
    inline static std::vector<double> matrix;
    inline static VARIANT_BOOL leftStatus, rightStatus;
    inline static bool rightFails;

    HRESULT get_SpatialReference(ISpatialReference** reference) override { return spatialReference(0).copyTo(reference); }
    HRESULT putref_SpatialReference(ISpatialReference*) override { return S_OK; }
    HRESULT get_Domains(IGeometryCollection** domains) override { *domains = nullptr; return S_OK; }
    HRESULT get_IsIdentity(VARIANT_BOOL* identity) override { return answer(true, identity); }
    HRESULT Transform(norvTransformDirection, int32_t, WKSPoint*) override { return S_OK; }
    HRESULT TransformCellsize(norvTransformDirection, double*, double*, IEnvelope*) override { return S_OK; }
    HRESULT TransformExtent(norvTransformDirection, IEnvelope*) override { return S_OK; }
    HRESULT TransformPoints(norvTransformDirection, IPointCollection*) override { return S_OK; }

    HRESULT Initialize(IGeodataXform*, IEnvelope*, IGeodataXform*, IEnvelope*, ISpatialReference*, int16_t newSide) override {
        // The only thing that tells the two objects apart: -1 for the left image and 0 for the
        // right one. The getters below choose their numbers by it.
        side = newSide;
        // Failing on the right side alone means that the left transform has already been
        // initialized when the build breaks off.
        return rightFails && side == 0 ? E_ABORT : S_OK;
    }
    // Both sides return the same matrix. Detach hands the array over to the caller, who must free
    // it.
    HRESULT get_GroundToStereoMatrix(VARIANT* out) override { *out = arrayValue(matrix).Detach(); return S_OK; }
    HRESULT get_InitialPosition(VARIANT* out) override {
        // The sides differ on purpose: the model has to report the mean, (10 + 30) / 2 = 20.
        const double height = side ? 10 : 30;
        *out = arrayValue(std::vector<double>{1, 2, height}).Detach(); return S_OK;
    }
    HRESULT get_XYScale(double* scale) override { return answer(side ? 1 : 2, scale); }
    HRESULT get_ZScale(double* scale) override { return answer(side ? 3 : 5, scale); }
    HRESULT get_SourceXform(IGeodataXform** xform) override { *xform = nullptr; return S_OK; }
    HRESULT get_ImageToStereoXform(IGeodataXform** xform) override { *xform = nullptr; return S_OK; }
    HRESULT get_MatrixStatus(VARIANT_BOOL* valid) override { return answer(side ? leftStatus : rightStatus, valid); }

private:
    int16_t side = 0;
};

// Vectors can be compared and printed by the test macros as a whole.
std::vector<double> coordinates(const WKSPointZ& point) { return {point.x, point.y, point.z}; }

}

TEST(StereoPair, MovesPointsBetweenGroundAndPictures) {
    // Puts the fake in the place of CLSID_EpipolarXform; it has to live through all builds of this
    // test.
    const RegisterClass<GivenEpipolarXform> registration{CLSID_EpipolarXform};
    struct Case {
        const char* what;
        std::vector<double> matrix;
        VARIANT_BOOL left, right;
        WKSPointZ ground, stereo;
    };
    // The order matters, as one scene runs through all cases: the third shows that a model
    // recovers after an invalid one. There w = 6 + 10 = 16, so (2, 4) becomes (0.125, 0.25). In
    // the last case the first two rows are parallel, the matrix has no inverse, and points must
    // stay where they are.
    const Case cases[] = {
        {"with perspective", {2, 0, 0, 100, 0, 2, 0, 200, 0, 0, 0.001, 1}, -1, -1, {10, 20, 500}, {80, 160, 500}},
        {"one side is not valid", {2, 0, 0, 100, 0, 2, 0, 200, 0, 0, 0.001, 1}, -1, 0, {10, 20, 500}, {10, 20, 500}},
        {"valid again", {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 10}, -1, -1, {2, 4, 6}, {0.125, 0.25, 6}},
        {"no way back", {1, 0, 0, 0, 2, 0, 0, 0, 0, 0, 1, 10}, -1, -1, {2, 4, 6}, {2, 4, 6}},
    };
    StereoScene scene;
    int16_t status = -1;
    for (const Case& each : cases) {
        SCOPED_TRACE(each.what);
        GivenEpipolarXform::matrix = each.matrix;
        GivenEpipolarXform::leftStatus = each.left;
        GivenEpipolarXform::rightStatus = each.right;
        ASSERT_EQ(scene.build(makeDataset(), makeDataset()), S_OK);
        for (const int16_t side : {-1, 0}) {
            WKSPointZ point = each.ground;
            EXPECT_EQ(scene.pair.TransformGroundToStereo(1, &point, side), S_OK);
            EXPECT_EQ(coordinates(point), coordinates(each.stereo));
            // Where the matrices are invalid, both directions do nothing, and the round trip holds
            // trivially.
            EXPECT_EQ(scene.pair.TransformStereoToGround(1, &point, side), S_OK);
            EXPECT_NEAR(point.x, each.ground.x, 1e-9);
            EXPECT_NEAR(point.y, each.ground.y, 1e-9);
        }
        scene.pair.QueryTransformationMatrixStatus(&status);
        // The status must be -1 in exactly those cases in which the point is expected to move.
        EXPECT_EQ(status == -1, coordinates(each.ground) != coordinates(each.stereo));
    }
    WKSPointZ position;
    double scales[3]{};
    scene.pair.QueryInitialPosition(&position);
    scene.pair.QueryDeltaScaleXYZ(scales);
    // Means of what the two fakes return: heights 10 and 30 give 20, XY scales 1 and 2 give 1.5
    // for both x and y, Z scales 3 and 5 give 4.
    EXPECT_EQ(coordinates(position), (std::vector<double>{1, 2, 20}));
    EXPECT_EQ((std::vector<double>(scales, scales + 3)), (std::vector<double>{1.5, 1.5, 4}));

    GivenEpipolarXform::rightFails = true;
    // The scene was built successfully before, so this also shows that a failed build does not
    // keep the transforms of the previous pair. The E_ABORT of the fake comes out as E_FAIL.
    EXPECT_EQ(scene.build(makeDataset(), makeDataset()), E_FAIL);
    GivenEpipolarXform::rightFails = false;
    ComPtr<IGeodataXform> left, right;
    EXPECT_EQ(scene.pair.QueryEpipolarXform(&left, &right), E_FAIL);
    EXPECT_FALSE(left);
}

TEST(StereoPair, SaysWhichImageComesFirst) {
    const auto at = [](double x, double y) {
        // A few pixels are enough, since Swap looks only at the camera position.
        Photo photo{.camera = {x, y, 1000}, .columns = 4, .rows = 4};
        return fullRaster(takePhoto(photo, plain).get());
    };
    struct Case { double x, y; std::vector<int16_t> answers; };
    // Needs no Create: Swap uses none of the pair's fields.
    NORV::StereoPair pair;
    // The answers are listed by mode, 0 to 3. A second camera at (100, 10) lies to the east, so
    // the first is already in the west for modes 0 and 1 and must be swapped for 2 and 3. Two
    // cameras at the same place fall through to the comparison of y, where "farther north" is
    // false.
    for (const Case& each : {Case{100, 10, {0, 0, -1, -1}}, Case{-100, 10, {-1, -1, 0, 0}}, Case{10, -100, {-1, 0, -1, 0}},
                             Case{10, 100, {0, -1, 0, -1}}, Case{0, 0, {-1, 0, -1, 0}}})
        for (int32_t mode = 0; mode < 4; ++mode)
            EXPECT_EQ(pair.Swap(at(0, 0).get(), at(each.x, each.y).get(), mode), each.answers[size_t(mode)])
                << each.x << ' ' << each.y << ' ' << mode;
    // The camera must also be found through a computed dataset. The second one is in the west
    // here, so mode 0 asks for a swap.
    ComPtr<IFunctionRasterDataset> computed;
    check(CreateFunctionDataset(CLSID_IdentityFunction, makeArguments({{L"Raster", Variant(at(-100, 10))}}).get(), nullptr, &computed));
    EXPECT_EQ(pair.Swap(at(0, 0).get(), fullRaster(computed.get()).get(), 0), -1);
    // A raster without a camera gives 0, whatever the mode.
    EXPECT_EQ(pair.Swap(at(0, 0).get(), makeRaster().get(), 0), 0);
}

TEST(StereoPair, SnapsWhateverTheImagesLookLike) {
    struct Case { const char* what; Photo right; };
    std::vector<Case> cases{{"as the left one", nadir(300)}, {"a quarter turn", nadir(300)}, {"askew", nadir(300)}, {"closer", nadir(300)},
                            {"bytes", nadir(300)}, {"with map coordinates of its own", nadir(300)}};
    // The indices refer to the list above; a case inserted there shifts them.
    cases[1].right.kappa = 90;
    cases[2].right.kappa = 17;
    cases[3].right.focal = 13;
    cases[4].right.type = rstPixelU8;
    cases[5].right.corner = {2600000, 1200000};
    cases[5].right.cellSize = 2;
    const auto left = takePhoto(nadir(0), plain);
    for (const Case& each : cases) {
        SCOPED_TRACE(each.what);
        StereoScene scene;
        ASSERT_EQ(scene.build(left, takePhoto(each.right, plain)), S_OK);
        // The guess is 30 m too high, which is about 11 pixels of parallax (300000 / 870 - 300000
        // / 900), so the search has to move. 4.5 m is less than two pixels.
        EXPECT_NEAR(scene.snap(150, 0, 130).z, 100, 4.5);
        int found = 0, wrong = 0;
        for (double x = 0; x <= 300; x += 30)
            for (double y = -200; y <= 200; y += 40) {
                const auto snapped = scene.snap(x, y, 130);
                // 6000 stands for a correlation of 0.6.
                found += snapped.code == S_OK && snapped.result >= 6000 && snapped.result != 9999;  // not from an elevation model
                // Written as a negated comparison so that a NaN counts as wrong too.
                wrong += snapped.code == S_OK && !(std::abs(snapped.z - 100) < 2 * 2.7);  // windows are at whole pixels
            }
        // 11 positions in x times 11 in y: every point must be found.
        EXPECT_EQ(found, 121);
        EXPECT_EQ(wrong, 0);
    }
}

// The cameras' true angles differ a little from the given ones.
TEST(StereoPair, SnapsBesideTheLine) {
    Photo photo = nadir(0);
    photo.textureSize = 2;
    const auto left = takePhoto(photo, plain);
    photo.camera.x = 300;
    const auto right = takePhoto(photo, plain);
    // Changed only after the picture was taken, so the pixels keep the true angle while the
    // transform gets a wrong one. With a focal length of 1000 pixels, 1000 * tan(0.086 degrees) is
    // 1.5 pixels across the search line.
    photo.omega = 0.086;  // 1.5 pixels
    // Replaces the transform of the existing dataset and leaves its pixels alone.
    check(need<IGeoDatasetSchemaEdit2>(right)->AlterGeodataXform(photoXform(right.get(), photo).get()));
    StereoScene scene;
    ASSERT_EQ(scene.build(left, right), S_OK);
    for (double x = 0; x <= 300; x += 30)
        for (double y = -200; y <= 200; y += 40) EXPECT_NEAR(scene.snap(x, y, 110).z, 100, 2 * 2.7) << x << ' ' << y;
}

// Images too small for levels, where the first search sees little.
TEST(StereoPair, ComesBackToAGoodGuess) {
    const Surface valley = [](double, double) { return 436.0; };
    // The focal length is 8.8 / 0.0088 = 1000 pixels. The surface is 84 m below the cameras and
    // the base is 26 m, so a pixel of parallax is 0.084 * 84 / 26 = 0.27 m, and the 0.5 m allowed
    // below are less than two pixels.
    Photo photo{.camera = {0, 0, 520}, .ground = 440, .focal = 8.8, .pixel = 0.0088, .columns = 900, .rows = 900, .textureSize = 0.6};
    const auto left = takePhoto(photo, valley);
    photo.camera.x = 26;
    StereoScene scene;
    ASSERT_EQ(scene.build(left, takePhoto(photo, valley)), S_OK);
    // The outer guesses are 2 m off, about 7 pixels of parallax to either side; the middle one is
    // already right and must not be lost.
    for (const double guess : {434, 436, 438})
        for (double x = 3; x <= 23; x += 4)
            for (double y = -20; y <= 20; y += 5) EXPECT_NEAR(scene.snap(x, y, guess).z, 436, 0.5) << guess << ' ' << x << ' ' << y;
}

TEST(StereoPair, TellsWhyThereIsNoHeight) {
    const auto left = takePhoto(nadir(0), plain), right = takePhoto(nadir(300), plain);
    StereoScene scene;
    EXPECT_EQ(scene.snap(150, 0, 130).code, E_FAIL) << "no images yet";
    ASSERT_EQ(scene.build(left, right), S_OK);
    const auto tracker = makeObject<TrackCancel>();
    // A tracker that nobody has cancelled must not disturb the search.
    EXPECT_EQ(scene.snap(150, 0, 130, tracker.get()).code, S_OK);
    tracker->Cancel();
    const auto stopped = scene.snap(150, 0, 130, tracker.get());
    EXPECT_EQ(stopped.code, E_FAIL);
    EXPECT_EQ(stopped.result, 13);
    // A cancelled search leaves the guess in place.
    EXPECT_EQ(stopped.z, 130);
    // On the plane this is 500 m from the left camera's foot and 800 m from the right one's, or
    // about 556 and 889 pixels.
    EXPECT_EQ(scene.snap(-500, 0, 130).result, 11) << "only the left image shows it";

    StereoScene clouded;
    Photo cloud = nadir(300);
    // An infinitely coarse texture leaves the right picture without detail to match.
    cloud.textureSize = INFINITY;
    ASSERT_EQ(clouded.build(left, takePhoto(cloud, plain)), S_OK);
    EXPECT_EQ(clouded.snap(150, 0, 130).result, 1);

    // A copy has no pixels of its own before it needs them, and other images replace the old ones.
    NORV::StereoPair copy = scene.pair;
    WKSPointZ point{150, 0, 130};
    WKSPoint images[2];
    int32_t result = 0;
    // The copy starts without buffers, so this call has to read the images by itself.
    ASSERT_EQ(copy.SnapToSurfaceFromCorrelation(&point, &result, nullptr, true, &images[0], &images[1]), S_OK);
    // The columns differ by focal length times base over the distance below the cameras, 333.3 at
    // a height of 100. The tolerance can be this small because the formula uses the height that
    // was found, not the true one.
    EXPECT_NEAR(images[0].x - images[1].x, 1000 * 300 / (1000 - point.z), 1e-6);
    const Surface higher = [](double, double) { return 130.0; };
    ASSERT_EQ(scene.build(takePhoto(nadir(0), higher), takePhoto(nadir(300), higher)), S_OK);
    // The guess is the old surface: pixels left from the first build would match there and give
    // 100 instead of 130.
    EXPECT_NEAR(scene.snap(150, 0, 100).z, 130, 4.5);
}

TEST(StereoPair, BelievesAnElevationModelWhereItHasOne) {
    const auto left = takePhoto(nadir(0), plain), right = takePhoto(nadir(300), plain);
    // Covers x from 100 to 200, with no values from 180 on. Its 250 is far from the 100 that the
    // images show, so the height tells which source it came from.
    const auto terrain = makeRaster({.columns = 10,
                                     .rows = 10,
                                     .type = rstPixelF32,
                                     .noData = -9999,
                                     .left = 100,
                                     .bottom = -50,
                                     .cellSize = 10,
                                     .value = [](int32_t column, int32_t, int32_t) { return column < 8 ? 250.0 : NAN; }});
    StereoScene scene;
    ASSERT_EQ(scene.build(left, right, terrain.get()), S_OK);
    const auto known = scene.snap(150, 0, 100);
    EXPECT_EQ(known.result, 9999);
    EXPECT_EQ(known.z, 250);
    for (const double x : {195.0, 250.0}) {  // a gap, and outside the model
        const auto seen = scene.snap(x, 0, 100);
        EXPECT_GE(seen.result, 6000);
        EXPECT_NE(seen.result, 9999);
        EXPECT_NEAR(seen.z, 100, 4.5);
        WKSPointZ point{x, 0, 77};
        EXPECT_EQ(scene.pair.SnapToSurfaceFromDEM(&point), E_FAIL);
        // The point must keep its z when the elevation raster has no height.
        EXPECT_EQ(point.z, 77);
    }
}

// In a strip every photo belongs to two models.
TEST(StereoPair, LeavesThePhotosToOthers) {
    const auto left = takePhoto(nadir(0), plain), right = takePhoto(nadir(300), plain);
    const auto terrain = makeRaster({.columns = 20, .rows = 40, .type = rstPixelF32, .left = 0, .bottom = -200, .cellSize = 10});
    const auto onMap = [&] {
        // Takes a new raster from the shared dataset on each call, so that a change made to the
        // dataset itself would show up in the extent or the pixels.
        const auto raster = fullRaster(left.get());
        ComPtr<IEnvelope> analysed;
        check(need<IRasterAnalysisProps>(raster)->get_AnalysisExtent(&analysed));
        return extentText(analysed.get()) + ": " + pixels(raster.get(), 700, 700, 20, 20);
    };
    const std::string before = onMap();
    // The elevation raster ends at x = 200, so in the second round the points beyond it are still
    // matched in the images.
    for (IRaster* const elevation : {(IRaster*)nullptr, terrain.get()}) {
        const auto heights = [&] {
            // Each call has its own scene, as a StereoPair is not thread-safe; only the datasets
            // are shared.
            StereoScene scene;
            std::vector<double> found;
            scene.build(left, right, elevation);
            for (double x = 0; x <= 300; x += 10)
                for (double y = -200; y <= 200; y += 50) found.push_back(scene.snap(x, y, 130).z);
            return found;
        };
        const auto alone = heights();
        std::vector<double> atOnce[4];
        {
            // The inner block matters: the destructors of the jthreads wait for the threads, so
            // the results are complete before they are compared.
            std::vector<std::jthread> threads;
            // Each thread writes to a vector of its own, so no lock is needed.
            for (auto& result : atOnce) threads.emplace_back([&] { result = heights(); });
        }
        // Compared exactly: heights found in parallel must equal those found alone to the last
        // bit.
        EXPECT_THAT(atOnce, testing::Each(alone));
        EXPECT_EQ(onMap(), before);
    }
}

// Their files contain no transforms, and in map coordinates they have another grid than their pixels.
TEST(StereoPair, TakesPhotosThatFunctionsPlace) {
    ComPtr<IRasterDataset> stored[2], placed[2];
    for (const int side : {0, 1}) {
        Photo photo = nadir(side * 300);
        photo.kappa = 20 + 60 * side;
        stored[side] = takePhoto(photo, plain);
        ComPtr<IGeodataXform> xform;
        ComPtr<IFunctionRasterDataset> computed;
        // This form hands the transform back through its last argument, for the geometric function
        // to apply to the picture.
        const auto picture = takePhoto(photo, plain, xform);
        const auto arguments = makeArguments({{L"Raster", Variant(picture)}, {L"GeodataXform", Variant(xform)}});
        check(CreateFunctionDataset(CLSID_GeometricFunction, arguments.get(), nullptr, &computed));
        placed[side] = need<IRasterDataset>(computed);
    }
    const auto band = bandOf(placed[0]);
    // Reads the function dataset's own pixels, once before and once after the build, to show that
    // the caller's dataset has not been switched to image coordinates.
    const auto native = [&] {
        const auto block = makeBlock(1, 20, 20, rstPixelU16);
        check(need<IRawPixels>(band)->Read(makePnt(900, 900).get(), block.get()));
        return pixelsOfBlock(block.get());
    };
    const std::string before = native();
    StereoScene fromFiles, fromFunctions;
    ASSERT_EQ(fromFiles.build(stored[0], stored[1]), S_OK);
    ASSERT_EQ(fromFunctions.build(placed[0], placed[1]), S_OK);
    for (double x = 0; x <= 300; x += 50)
        for (double y = -200; y <= 200; y += 50) {
            // Exact equality, since both scenes have to end up with the same pixels and
            // transforms.
            EXPECT_EQ(fromFunctions.snap(x, y, 130).z, fromFiles.snap(x, y, 130).z) << x << ' ' << y;
            // An independent check of the epipolar picture: the true ground point is projected
            // into the left image, and the pixel there must have the brightness of the ground
            // texture at that place.
            WKSPointZ place{x, y, 100};
            int32_t column = 0, row = 0;
            Variant value;
            check(fromFunctions.pair.TransformGroundToStereo(1, &place, -1));
            check(need<IRaster2>(fromFunctions.pictures[0])->MapToPixel(place.x, place.y, &column, &row));
            check(need<IRaster2>(fromFunctions.pictures[0])->GetPixelValue(0, column, row, value.Out()));
            // Catches points that fall outside the picture or on a pixel without a value.
            ASSERT_TRUE(value.IsNumeric()) << x << ' ' << y;
            EXPECT_NEAR(double(value), brightness(rstPixelU16, groundTexture(x, y, 12)), 400);
        }
    EXPECT_EQ(native(), before) << "still on the map";
}

// Hills in Switzerland, from a drone with lens distortion, in two files that are opened again.
TEST(StereoPair, TellsTheHeightUnderACursor) {
    const TemporaryFolder folder;
    constexpr double east = 484000, north = 5200000;
    // Heights run from 434 to 446, so the constant guess of 440 below is up to 6 m off.
    const Surface hills = [](double x, double y) { return 440 + 6 * std::sin((x - east) / 25) * std::cos((y - north) / 30); };
    Photo photo{.camera = {east, north, 520}, .ground = 440, .omega = 1, .phi = -2, .kappa = 10, .focal = 8.8, .pixel = 0.0088, .k1 = 0.002,
                .columns = 1200, .rows = 900, .wkid = 32632, .textureSize = 1.2, .type = rstPixelU8};
    takePhoto(photo, hills, folder / "left.tif");
    // Moves the second camera in all three coordinates, with a base of about 22.6 m; the different
    // angles make the two pictures disagree in rotation too.
    photo.camera = {east + 22, north + 5, 523};
    photo.omega = -2;
    photo.kappa = 55;
    takePhoto(photo, hills, folder / "right.tif");

    StereoScene scene;
    ASSERT_EQ(scene.build(openDataset(folder / "left.tif"), openDataset(folder / "right.tif")), S_OK);
    double scales[3]{};
    scene.pair.QueryDeltaScaleXYZ(scales);
    // The camera is 80 m above the ground and the focal length is 8.8 / 0.0088 = 1000 pixels,
    // hence 0.08 m per pixel.
    EXPECT_NEAR(scales[0], 0.08, 0.01);
    int wrong = 0, rowsOff = 0, picturesOff = 0;
    for (double x = east - 2; x <= east + 24; x += 2)
        for (double y = north - 12; y <= north + 16; y += 2) {
            const double z = hills(x, y);
            const auto snapped = scene.snap(x, y, 440);
            // scales[2] is the height per pixel of parallax, so this allows three pixels.
            wrong += !(snapped.code == S_OK && std::abs(snapped.z - z) < 3 * scales[2]);

            // Both images show the point in the same row, where the matrices predict it.
            WKSPointZ places[2]{{x, y, z}, {x, y, z}};
            for (const int side : {0, 1}) {
                // The loop index 0 or 1 becomes the side -1 or 0.
                scene.pair.TransformGroundToStereo(1, &places[side], int16_t(side - 1));
                int32_t column = 0, row = 0;
                Variant value;
                need<IRaster2>(scene.pictures[side])->MapToPixel(places[side].x, places[side].y, &column, &row);
                need<IRaster2>(scene.pictures[side])->GetPixelValue(0, column, row, value.Out());
                picturesOff += !(value.IsNumeric()
                                 && std::abs(double(value) - brightness(photo.type, groundTexture(x, y, photo.textureSize))) < 25);
            }
            // A thousandth of a pixel. The search runs along rows, so it depends on both images
            // having the same y.
            rowsOff += !(std::abs(places[0].y - places[1].y) < 1e-3 * scales[0]);
        }
    EXPECT_EQ(wrong, 0);
    EXPECT_EQ(rowsOff, 0);
    EXPECT_EQ(picturesOff, 0);
}

// Aerial images that are kept as their pyramids, and those of which only the surroundings of a point are ever in memory. They have
// content only around one point.
class LargeStereoPair : public ::testing::TestWithParam<int32_t> {};
INSTANTIATE_TEST_SUITE_P(Sizes, LargeStereoPair, ::testing::Values(13000, 26000));

TEST_P(LargeStereoPair, SnapsToo) {
    const TemporaryFolder folder;
    const int32_t size = GetParam();
    constexpr int32_t part = 1600;
    ComPtr<IRasterDataset> images[2];
    for (const int side : {0, 1}) {
        // The focal length is 20 / 0.001 = 20000 pixels, so a pixel covers 0.045 m on the ground.
        // The point lies midway between the cameras, about 4444 pixels from the centre of either
        // image and thus inside even the smaller size.
        const Photo photo{.camera = {side * 400.0, 0, 1000},
                          .ground = 100,
                          .kappa = side * 5.0,
                          .focal = 20,
                          .pixel = 0.001,
                          .columns = size,
                          .rows = size,
                          .textureSize = 0.6};
        const std::string name = side ? "right" : "left";
        // Made twice: with its size alone, for the camera, then with pixels where the point is seen.
        const auto write = [&](int32_t left, int32_t top) {
            std::ofstream(folder / (name + ".vrt"))
                << "<VRTDataset rasterXSize='" << size << "' rasterYSize='" << size
                << "'><VRTRasterBand dataType='UInt16' band='1'><SimpleSource>"
                << "<SourceFilename relativeToVRT='1'>" << name << ".tif</SourceFilename><SourceBand>1</SourceBand>"
                << "<SrcRect xOff='0' yOff='0' xSize='1600' ySize='1600'/><DstRect xOff='" << left << "' yOff='" << top
                << "' xSize='1600' ySize='1600'/></SimpleSource></VRTRasterBand></VRTDataset>";
        };
        // A placeholder, so that the virtual dataset can be opened before the real picture exists.
        makeFile(folder / (name + ".tif"), {.columns = part, .rows = part, .type = rstPixelU16});
        write(0, 0);
        // Needs the dataset at its full size, while the pixels do not matter yet.
        const auto xform = photoXform(openDataset(folder / (name + ".vrt")).get(), photo);
        WKSPointZ seen{200, 0, 100};
        ASSERT_EQ(need<ISensorXform2>(xform)->MapToImage(1, &seen), S_OK);
        // Image coordinates are (column, -row), hence the sign. Subtracting half the part puts the
        // point in its middle.
        const int32_t left = int32_t(seen.x) - part / 2, top = int32_t(-seen.y) - part / 2;
        const auto picture = render(photo, xform.get(), plain, left, top, part, part);
        makeFile(folder / (name + "_picture.tif"),
                 {.columns = part, .rows = part, .type = rstPixelU16, .value = [&](int32_t column, int32_t row, int32_t) {
                      return brightness(rstPixelU16, picture[size_t(row) * part + size_t(column)]);
                  }});
        // Takes the place of the placeholder, under the name that the virtual dataset refers to.
        std::filesystem::rename(folder / (name + "_picture.tif"), folder / (name + ".tif"));
        // Now with the position at which the part belongs in the large image.
        write(left, top);
        images[side] = openDataset(folder / (name + ".vrt"));
        // Has to follow the last opening, as it acts on the dataset that the scene will use.
        check(need<IGeoDatasetSchemaEdit2>(images[side])->AlterGeodataXform(xform.get()));
    }
    StereoScene scene;
    ASSERT_EQ(scene.build(images[0], images[1]), S_OK);
    // Moves by more than a hundred pixels and back again, so that pixels held for one point must
    // not spoil the result for the next.
    for (const WKSPoint& place : {WKSPoint{200, 0}, WKSPoint{205, -6}, WKSPoint{200, 0}}) {
        const auto snapped = scene.snap(place.x, place.y, 103);
        EXPECT_EQ(snapped.code, S_OK);
        EXPECT_GE(snapped.result, 6000);
        // One pixel of parallax is 0.045 * 900 / 400 = 0.1 m, so this allows two pixels, while the
        // guess of 103 is about 30 pixels off.
        EXPECT_NEAR(snapped.z, 100, 0.2);
    }
}

}
