#include <gtest/gtest.h>
#include <cmath>
#include "Modules/testing/testing.h"
#include "objects/property/fields.h"
#include "platform.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

WKSPoint moved(const ComPtr<IUnknown>& xform, norvTransformDirection direction, WKSPoint point) {
    EXPECT_EQ(query<IGeodataXform>(xform)->Transform(direction, 1, &point), S_OK);
    return point;
}
void expectNear(const WKSPoint& point, const WKSPoint& expected, double tolerance) {
    EXPECT_NEAR(point.x, expected.x, tolerance);
    EXPECT_NEAR(point.y, expected.y, tolerance);
}
ComPtr<IClone> copyOf(const ComPtr<IUnknown>& object) {
    ComPtr<IClone> copy;
    EXPECT_EQ(query<IClone>(object)->Clone(&copy), S_OK);
    return copy;
}

// A satellite scene about 9.7 E, 47.5 N.
const std::vector<double> scene{
    6000,
    5000,
    47.5,
    9.7,
    600,
    6000,
    5000,
    0.06,
    0.08,
    700,
    0.001,
    0.02,
    -1.01,
    0.03,
    -5.27903821e-05,
    -7.93667932e-05,
    -2.07883515e-05,
    -6.90055458e-05,
    -8.66969809e-05,
    -1.96817971e-05,
    8.35910086e-05,
    6.00904703e-05,
    5.30325205e-05,
    -5.56143649e-05,
    7.33600163e-06,
    -4.46634713e-05,
    -6.54670941e-05,
    -7.87633415e-05,
    -5.71199135e-05,
    8.54951263e-05,
    1,
    6.57840098e-05,
    6.13304693e-05,
    6.00895677e-05,
    -6.13128764e-05,
    -3.80300085e-05,
    2.53951205e-05,
    4.63789418e-05,
    7.09296716e-05,
    7.60101503e-05,
    -8.26563495e-05,
    2.11703767e-05,
    3.43402913e-05,
    1.19075514e-06,
    -6.44419652e-05,
    -5.28242248e-06,
    -8.21307585e-05,
    8.69176728e-05,
    7.3096834e-05,
    9.52777392e-06,
    0.002,
    1.005,
    0.015,
    -0.05,
    -3.99508521e-05,
    8.17740579e-05,
    1.44733603e-05,
    7.6463448e-05,
    6.96088176e-05,
    1.67447507e-06,
    -1.72107914e-05,
    1.97824944e-05,
    -1.37913965e-05,
    -6.77358788e-05,
    -3.89776807e-05,
    6.25184637e-05,
    -9.13523062e-05,
    -9.07356002e-05,
    2.52701491e-05,
    -4.39133577e-05,
    1,
    6.92435898e-06,
    -5.75198278e-06,
    -3.14313469e-05,
    9.94557748e-05,
    -6.08853011e-05,
    -1.74410687e-05,
    -5.94658768e-05,
    2.65329964e-05,
    -4.4739033e-05,
    -2.88338491e-05,
    4.93885362e-05,
    -3.58662194e-05,
    1.17057967e-05,
    8.08630203e-05,
    -7.98041123e-05,
    -8.76779516e-05,
    -5.4226112e-05,
    5.30324483e-05,
    2.3086415e-05,
};
ComPtr<IRPCXform> makeSatellite(double tilt = 0) {
    std::vector<double> coefficients = scene;
    coefficients[53] += tilt;  // sample against height
    const auto xform = create<IRPCXform>(CLSID_RPCXform);
    EXPECT_EQ(xform->put_Coefficients(arrayValue(coefficients)), S_OK);
    query<IRasterXform>(xform)->put_ApplyDEM(VARIANT_FALSE);
    return xform;
}

// 10000 x 8000 pixels of 10 micrometres behind a lens of 100 mm: 10 cm on the ground from 1000 m.
ComPtr<IFrameXform> makeCamera(double x, double y, double z, int32_t wkid = 32632) {
    const auto interior = create<IPolynomialXform>(CLSID_PolynomialXform);
    EXPECT_EQ(interior->DefineFromCoefficients(arrayValue(std::vector<double>{-49995, 10, 0, 39995, 0, 10}), Variant(), 1), S_OK);
    const auto camera = create<IFrameXform>(CLSID_FrameXform);
    const auto centre = makePoint(x, y, spatialReference(wkid).get());
    centre->put_Z(z);
    WKSPoint point{0, 0};
    EXPECT_EQ(query<IGeodataXform>(camera)->Transform(norvTransformForward, 1, &point), E_PENDING);
    camera->putref_CameraPosition(centre.get());
    camera->put_FocalLength(100000);
    camera->putref_InteriorOrientation(interior.get());
    query<IGeodataXform>(camera)->putref_SpatialReference(spatialReference(wkid).get());
    query<IRasterXform>(camera)->put_ApplyDEM(VARIANT_FALSE);
    query<ISensorXform>(camera)->put_CorrectGeoid(VARIANT_FALSE);
    return camera;
}
constexpr WKSPoint middle{4999.5, -3999.5};
const auto frame = [] { return makeEnvelope(-0.5, -7999.5, 9999.5, 0.5); };

}

// Expected values are from gdaltransform -rpc, which measures from the pixel's corner.
TEST(RPCXform, AgreesWithGdal) {
    const auto xform = makeSatellite();
    const auto sensor = query<ISensorXform>(xform);
    double z = 0;
    sensor->get_ConstantZ(&z);
    EXPECT_EQ(z, 600) << "the height offset";
    sensor->put_ConstantZ(1000);
    expectNear(moved(xform, norvTransformReverse, {9.72, 47.52}), {6148.93959626951 - 0.5, -(4119.31678193175 - 0.5)}, 1e-6);
    sensor->put_ConstantZ(300);
    expectNear(moved(xform, norvTransformReverse, {9.66, 47.46}), {2555.61155923255 - 0.5, -(9909.04649507509 - 0.5)}, 1e-6);
    sensor->put_ConstantZ(400);
    expectNear(moved(xform, norvTransformForward, {1999.5, -2999.5}), {9.65036398793989, 47.5285171089869}, 1e-9);

    query<IGeodataXform>(xform)->putref_SpatialReference(spatialReference(32632).get());
    const WKSPoint ground = moved(xform, norvTransformForward, {1999.5, -2999.5});
    EXPECT_GT(ground.x, 500000);
    expectNear(moved(xform, norvTransformReverse, ground), {1999.5, -2999.5}, 1e-5);
    EXPECT_TRUE(areEqual(stored(xform), xform));
    EXPECT_TRUE(areEqual(copyOf(xform), xform));
    EXPECT_FALSE(areEqual(makeSatellite(0.1), makeSatellite()));

    EXPECT_EQ(xform->put_Coefficients(arrayValue(std::vector<double>{1, 2, 3})), E_INVALIDARG);
    WKSPoint point{0, 0};
    EXPECT_EQ(create<IGeodataXform>(CLSID_RPCXform)->Transform(norvTransformForward, 1, &point), E_PENDING);
}

TEST(FrameXform, TurnsAsAnAircraftDoes) {
    struct Case { const char* what; double roll, pitch, yaw; WKSPoint pixel, ground; };
    const double slope = std::tan(10 * M_PI / 180) * 1000;
    const Case cases[] = {
        {"straight down", 0, 0, 0, middle, {0, 0}},
        {"the top of the picture is north", 0, 0, 0, {middle.x, middle.y + 100}, {0, 10}},
        {"yaw turns clockwise", 0, 0, 90, {middle.x, middle.y + 100}, {10, 0}},
        {"pitch lifts the view forward", 0, 10, 0, middle, {0, slope}},
        {"forward is where the yaw points", 0, 10, 90, middle, {slope, 0}},
        {"with the right wing down it looks to the left", 10, 0, 0, middle, {-slope, 0}},
    };
    for (const Case& each : cases) {
        SCOPED_TRACE(each.what);
        const auto camera = makeCamera(500000, 5000000, 1200);
        camera->SetRollPitchYaw(each.roll, each.pitch, each.yaw, 0, VARIANT_TRUE);
        camera->put_GroundHeight(200);
        const WKSPoint ground{500000 + each.ground.x, 5000000 + each.ground.y};
        expectNear(moved(camera, norvTransformForward, each.pixel), ground, 1e-6);
        expectNear(moved(camera, norvTransformReverse, ground), each.pixel, 1e-5);
    }
    const auto camera = makeCamera(500000, 5000000, 1200);
    camera->SetOmegaPhiKappa(0, 0, 90, VARIANT_TRUE);
    camera->put_GroundHeight(200);
    expectNear(moved(camera, norvTransformForward, {middle.x, middle.y + 100}), {499990, 5000000}, 1e-6);
    Variant pixelSize;
    query<ICameraProperties>(camera)->GetProperty(L"PixelSize"_bstr, pixelSize.Out());
    EXPECT_NEAR(double(pixelSize), 10, 1e-9);
}

TEST(FrameXform, BendsItsRays) {
    const auto camera = makeCamera(500000, 5000000, 1000);
    camera->SetOmegaPhiKappa(2, -3, 40, VARIANT_TRUE);
    const WKSPoint pixel{9000, -500};
    const WKSPoint straight = moved(camera, norvTransformForward, pixel);
    camera->put_DistortionCoefficients(arrayValue(std::vector<double>{0, 2e-12, 0, 0, 1e-9, -2e-9}));
    expectNear(moved(camera, norvTransformForward, pixel), straight, 0);
    camera->put_ApplyDistortion(VARIANT_TRUE);
    camera->put_DistortionModel(1);
    for (const int32_t direction : {0, 1}) {
        query<IFrameXform2>(camera)->put_DistortionDirection(direction);
        const WKSPoint bent = moved(camera, norvTransformForward, pixel);
        EXPECT_EQ(std::hypot(bent.x - 500000, bent.y - 5000000) > std::hypot(straight.x - 500000, straight.y - 5000000), direction == 1);
        expectNear(moved(camera, norvTransformReverse, bent), pixel, 1e-5);
        expectNear(moved(copyOf(camera), norvTransformForward, pixel), bent, 0);
        expectNear(moved(stored(camera), norvTransformForward, pixel), bent, 0);
        EXPECT_TRUE(areEqual(stored(camera), camera));
    }
}

// The lens of an ordinary drone. Beyond its maximum, at 1.3 focal lengths, the polynomial leads back into the image.
TEST(FrameXform, ShowsNothingFromBesideThePicture) {
    const auto camera = makeCamera(0, 0, 1000, 0);
    constexpr double focal = 100000;
    camera->put_DistortionCoefficients(
        arrayValue(std::vector<double>{0, -0.27 / std::pow(focal, 2), 0.11 / std::pow(focal, 4), -0.035 / std::pow(focal, 6), 0, 0}));
    camera->put_ApplyDistortion(VARIANT_TRUE);
    struct Direction { int32_t direction, lastSeen; };  // in tenths of the camera's height
    for (const auto& [direction, lastSeen] : {Direction{0, 13}, Direction{1, 8}}) {
        query<IFrameXform2>(camera)->put_DistortionDirection(direction);
        for (const ComPtr<IUnknown>& each : {ComPtr<IUnknown>(camera), ComPtr<IUnknown>(copyOf(camera)), ComPtr<IUnknown>(stored(camera))})
            for (int tenths = 1; tenths <= 60; ++tenths) {
                SCOPED_TRACE(std::to_string(direction) + " " + std::to_string(tenths));
                const WKSPoint ground{tenths * 80., tenths * 60.};
                WKSPoint pixel = ground;
                const bool seen = query<IGeodataXform>(each)->Transform(norvTransformReverse, 1, &pixel) == S_OK;
                EXPECT_EQ(seen, tenths <= lastSeen);
                if (seen) expectNear(moved(each, norvTransformForward, pixel), ground, 1e-3);
            }
    }
}

TEST(FrameXform, WorksInDegreesToo) {
    const auto metric = makeCamera(500000, 5200000, 1500);
    const auto position = makePoint(500000, 5200000, spatialReference(32632).get());
    position->Project(spatialReference(4326).get());
    double x = 0, y = 0;
    position->QueryCoords(&x, &y);
    const auto geographic = makeCamera(x, y, 1500, 4326);   // on the central meridian north is the same in both
    const auto groundPoint = makePoint(0, 0, spatialReference(4326).get());
    const WKSPoint degrees = moved(geographic, norvTransformForward, {100, -100});
    groundPoint->PutCoords(degrees.x, degrees.y);
    groundPoint->Project(spatialReference(32632).get());
    groundPoint->QueryCoords(&x, &y);
    expectNear({x, y}, moved(metric, norvTransformForward, {100, -100}), 0.4);  // the map's scale is 0.9996 there
    expectNear(moved(geographic, norvTransformReverse, degrees), {100, -100}, 1e-4);
}

TEST(SensorModels, FollowTheTerrain) {
    const auto camera = makeCamera(500500, 5000500, 2000);
    camera->SetOmegaPhiKappa(5, 10, 0, VARIANT_TRUE);
    // rises from 0 in the west to 200 in the east
    const auto terrain = makeRaster({.columns = 100,
                                     .rows = 100,
                                     .type = rstPixelF32,
                                     .left = 499500,
                                     .bottom = 4999500,
                                     .cellSize = 20,
                                     .wkid = 32632,
                                     .value = [](int32_t column, int32_t, int32_t) { return 2 * column + 1; }});
    query<ISensorXform>(camera)->putref_DEM(terrain.get());
    const WKSPoint flat = moved(camera, norvTransformForward, middle);
    query<IRasterXform>(camera)->put_ApplyDEM(VARIANT_TRUE);
    WKSPointZ solid{middle.x, middle.y, NAN};
    ASSERT_EQ(query<IGeodataXform2>(camera)->Transform3D(norvTransformForward, 1, &solid), S_OK);
    EXPECT_NEAR(solid.z, (solid.x - 499500) / 10, 0.05);
    EXPECT_GT(std::abs(solid.x - flat.x), 5);
    expectNear(moved(camera, norvTransformForward, middle), {solid.x, solid.y}, 1e-9);
    expectNear(moved(camera, norvTransformReverse, {solid.x, solid.y}), middle, 0.1);

    // at a given height, the two directions are inverse to each other
    WKSPointZ point{1000, -1000, 77};
    const auto sensor = query<ISensorXform2>(camera);
    ASSERT_EQ(sensor->ImageToMap(1, &point), S_OK);
    EXPECT_EQ(point.z, 77);
    ASSERT_EQ(sensor->MapToImage(1, &point), S_OK);
    expectNear({point.x, point.y}, {1000, -1000}, 1e-5);

    // through a chain, whose map space is another one
    const auto chain = create<IXformChain>(CLSID_XformChain);
    const auto projection = create<IGeodataXform>(CLSID_ProjectionXform);
    projection->putref_SpatialReference(spatialReference(4326).get());
    chain->Append(query<IGeodataXform>(camera).get());
    chain->Append(projection.get());
    chain->Update();
    const WKSPoint degrees = moved(chain, norvTransformForward, middle);
    double z = 0;
    EXPECT_EQ(query<IGeodataXform2>(chain)->GetZ(degrees.x, degrees.y, &z), S_OK);
    EXPECT_NEAR(z, solid.z, 0.05);
    VARIANT_BOOL applied = VARIANT_FALSE;
    query<IRasterXform>(chain)->get_ApplyDEM(&applied);
    EXPECT_EQ(applied, VARIANT_TRUE);
}

// Seen from 45 degrees aside: a hillside of 42 degrees, and a wall. Height by the distance from the point below the camera.
TEST(SensorModels, MeetSteepGroundWhereTheyLook) {
    const struct { const char* what; std::function<double(double)> ground; double distance; } cases[] = {
        {"hillside", [](double d) { return std::clamp(0.9 * (d - 500), 0.0, 900.0); }, 1650 / 1.9},
        {"wall", [](double d) { return std::clamp(3 * (d - 800), 0.0, 450.0); }, 900}};
    for (const auto& [what, ground, distance] : cases) {
        const auto camera = makeCamera(500000, 5000000, 1200);
        camera->SetOmegaPhiKappa(0, 45, 0, VARIANT_TRUE);
        const auto terrain = makeRaster(
            {.columns = 800,
             .rows = 20,
             .type = rstPixelF32,
             .left = 498000,
             .bottom = 4999950,
             .cellSize = 5,
             .wkid = 32632,
             .value = [&ground = ground](int32_t column, int32_t, int32_t) { return ground(std::abs(5 * column + 2.5 - 2000)); }});
        query<ISensorXform>(camera)->putref_DEM(terrain.get());
        query<IRasterXform>(camera)->put_ApplyDEM(VARIANT_TRUE);
        WKSPointZ point{middle.x, middle.y, NAN};
        ASSERT_EQ(create<IXform3D>(CLSID_Xform3D)->Transform(query<IGeodataXform>(camera).get(), 0, 1, &point), S_OK) << what;
        EXPECT_NEAR(std::abs(point.x - 500000), distance, 1) << what;
        EXPECT_NEAR(point.z, 1200 - distance, 1) << what;
    }
}

TEST(SensorModels, FindTheirTerrainAgain) {
    const TemporaryFolder folder;
    makeFile(folder / "terrain.tif", {.columns = 50,
                                      .rows = 50,
                                      .type = rstPixelF32,
                                      .left = 499500,
                                      .bottom = 4999500,
                                      .cellSize = 40,
                                      .wkid = 32632,
                                      .value = [](int32_t, int32_t, int32_t) { return 321; }});
    const auto camera = makeCamera(500500, 5000500, 2000);
    query<ISensorXform>(camera)->putref_DEM(fullRaster(openDataset(folder / "terrain.tif").get()).get());
    query<IRasterXform>(camera)->put_ApplyDEM(VARIANT_TRUE);
    double z = 0;
    const auto loaded = stored(camera);
    EXPECT_EQ(query<IGeodataXform2>(loaded)->GetZ(500500, 5000500, &z), S_OK);
    EXPECT_EQ(z, 321);
}

TEST(SensorModels, StandOnPicturesThatNameEachOther) {
    const TemporaryFolder folder;
    const std::pair<const char*, const char*> heights[] = {{"a.tif", "a.tif"}, {"b.tif", "c.tif"}, {"c.tif", "b.tif"}};
    for (const auto& [picture, of] : heights) makeFile(folder / picture);
    for (const auto& [picture, of] : heights) {
        const auto camera = makeCamera(500000, 5000000, 2000);
        query<ISensorXform>(camera)->putref_DEM(fullRaster(openDataset(folder / of).get()).get());
        check(need<IGeoDatasetSchemaEdit2>(openDataset(folder / picture))->AlterGeodataXform(query<IGeodataXform>(camera).get()));
    }
    const std::string expected = pixels(makeDataset().get());
    for (const auto& [picture, of] : heights) EXPECT_EQ(pixels(openDataset(folder / picture).get()), expected) << picture;

    // Changing the elevation model of b.tif does not remove that of c.tif.
    const auto terrainOf = [](const ComPtr<IRasterDataset>& picture) {
        ComPtr<IGeodataXform> xform;
        ComPtr<IRaster> raster;
        ComPtr<IRasterDataset> terrain;
        need<IGeoDataset2>(picture)->get_GeodataXform(&xform);
        need<ISensorXform>(xform)->get_DEM(&raster);
        if (raster) need<IRaster2>(raster)->get_RasterDataset(&terrain);
        return terrain;
    };
    check(need<IGeoDatasetSchemaEdit>(terrainOf(openDataset(folder / "b.tif")))->AlterSpatialReference(spatialReference(32633).get()));
    EXPECT_TRUE(terrainOf(openDataset(folder / "c.tif")));
}

namespace {

std::vector<double> numbersOf(const Variant& value) {
    std::vector<double> numbers;
    ::numbersOf(value, numbers);
    return numbers;
}
WKSPoint inPlane(const std::vector<double>& m, const std::vector<double>& p) {
    const double w = m[8] * p[0] + m[9] * p[1] + m[10] * p[2] + m[11];
    return {(m[0] * p[0] + m[1] * p[1] + m[2] * p[2] + m[3]) / w, (m[4] * p[0] + m[5] * p[1] + m[6] * p[2] + m[7]) / w};
}

}

TEST(EpipolarXform, PutsPointsOnOneRow) {
    const auto left = makeCamera(500000, 5000000, 1200), right = makeCamera(500300, 5000100, 1230);
    left->SetOmegaPhiKappa(1, -2, 20, VARIANT_TRUE);
    right->SetOmegaPhiKappa(-1.5, 1, 23, VARIANT_TRUE);
    struct Pair { const char* what; ComPtr<IGeodataXform> left, right; ComPtr<ISpatialReference> ground; double tolerance, metre = 1; };
    const Pair pairs[] = {{"frame cameras", query<IGeodataXform>(left), query<IGeodataXform>(right), nullptr, 1e-5},
                          {"satellite scenes", query<IGeodataXform>(makeSatellite()), query<IGeodataXform>(makeSatellite(0.1)),
                           spatialReference(32632), 3},
                          {"in degrees", query<IGeodataXform>(makeSatellite()), query<IGeodataXform>(makeSatellite(0.1)),
                           spatialReference(4326), 3e-5, 1e-5}};
    for (const Pair& pair : pairs) {
        SCOPED_TRACE(pair.what);
        ComPtr<IEpipolarXform> sides[] = {create<IEpipolarXform>(CLSID_EpipolarXform), create<IEpipolarXform>(CLSID_EpipolarXform)};
        std::vector<double> matrices[2], centre;
        double pixel = 0, height = 0;
        for (const int side : {0, 1}) {
            ASSERT_EQ(sides[side]->Initialize(pair.left.get(), frame().get(), pair.right.get(), frame().get(), pair.ground.get(),
                                              int16_t(side - 1)),
                      S_OK);
            Variant matrix, position;
            sides[side]->get_GroundToStereoMatrix(matrix.Out());
            sides[side]->get_InitialPosition(position.Out());
            double size = 0;
            sides[side]->get_XYScale(&size);
            pixel += size / 2;
            sides[side]->get_ZScale(&height);
            matrices[side] = numbersOf(matrix);
            centre = numbersOf(position);
            ASSERT_EQ(matrices[side].size(), 12u);
            ASSERT_EQ(centre.size(), 3u);
        }
        for (const auto& [dx, dy, dz] : {std::tuple{0, 0, 0}, std::tuple{100, 50, 20}, std::tuple{-120, 80, -30}}) {
            const std::vector<double> groundPoint{centre[0] + dx * pair.metre, centre[1] + dy * pair.metre, centre[2] + dz};
            EXPECT_NEAR(inPlane(matrices[0], groundPoint).y, inPlane(matrices[1], groundPoint).y, 1e-6);
        }
        const auto parallax = [&](double z) {
            return inPlane(matrices[0], {centre[0], centre[1], z}).x - inPlane(matrices[1], {centre[0], centre[1], z}).x;
        };
        EXPECT_GT(height, 0);
        EXPECT_NEAR(std::abs(parallax(centre[2] + height) - parallax(centre[2])), pixel, pixel * 0.02);

        // sizes are those on the ground, and nothing is mirrored
        const auto corner = [&](double dx, double dy) { return inPlane(matrices[0], {centre[0] + dx, centre[1] + dy, centre[2]}); };
        const WKSPoint a = corner(0, 0), b = corner(10 * pair.metre, 0), c = corner(0, 10 * pair.metre);
        EXPECT_NEAR((b.x - a.x) * (c.y - a.y) - (c.x - a.x) * (b.y - a.y), 100 * pair.metre * pair.metre, 12 * pair.metre * pair.metre);

        // the image goes there directly as well as over the ground
        ComPtr<IGeodataXform> direct;
        ASSERT_EQ(sides[0]->get_ImageToStereoXform(&direct), S_OK);
        const double z = [&] { double constant = 0; query<ISensorXform>(pair.left)->get_ConstantZ(&constant); return constant; }();
        for (const WKSPoint& pixelPlace : {middle, WKSPoint{6000, -3000}}) {
            WKSPointZ ground{pixelPlace.x, pixelPlace.y, z};
            ASSERT_EQ(query<ISensorXform2>(pair.left)->ImageToMap(1, &ground), S_OK);
            const WKSPoint overGround = moved(sides[0], norvTransformForward, {ground.x, ground.y});
            expectNear(moved(direct, norvTransformForward, pixelPlace), overGround, pair.tolerance);
            expectNear(moved(sides[0], norvTransformReverse, overGround), {ground.x, ground.y}, 1e-6);
        }
    }

    const auto alone = create<IEpipolarXform>(CLSID_EpipolarXform);
    const auto near = query<IGeodataXform>(left), far = query<IGeodataXform>(makeCamera(600000, 5000000, 1200));
    EXPECT_EQ(alone->Initialize(near.get(), frame().get(), far.get(), frame().get(), nullptr, -1), E_FAIL) << "no overlap";
    EXPECT_EQ(alone->Initialize(near.get(), frame().get(), near.get(), frame().get(), nullptr, -1), E_FAIL) << "no baseline";
    EXPECT_EQ(alone->Initialize(near.get(), frame().get(), nullptr, frame().get(), nullptr, -1), E_INVALIDARG);
    VARIANT_BOOL valid = VARIANT_TRUE;
    alone->get_MatrixStatus(&valid);
    EXPECT_EQ(valid, VARIANT_FALSE);
}

// An ordinary drone's lens from 80 m: both projections of a ground point are on the same row, where the matrix says.
TEST(EpipolarXform, KeepsRowsBehindABendingLens) {
    constexpr double focal = 100000;
    ComPtr<IFrameXform> cameras[] = {makeCamera(500000, 5000000, 80), makeCamera(500020, 5000003, 81)};
    cameras[1]->SetOmegaPhiKappa(2, -1, 35, VARIANT_TRUE);
    for (const auto& camera : cameras) {
        camera->put_DistortionCoefficients(
            arrayValue(std::vector<double>{0, -0.27 / std::pow(focal, 2), 0.11 / std::pow(focal, 4), -0.035 / std::pow(focal, 6), 0, 0}));
        camera->put_ApplyDistortion(VARIANT_TRUE);
    }
    const auto left = query<IGeodataXform>(cameras[0]), right = query<IGeodataXform>(cameras[1]);
    std::vector<double> matrices[2], centre;
    double size = 0;
    for (const int side : {0, 1}) {
        const auto epipolar = create<IEpipolarXform>(CLSID_EpipolarXform);
        ASSERT_EQ(epipolar->Initialize(left.get(), frame().get(), right.get(), frame().get(), nullptr, int16_t(side - 1)), S_OK);
        Variant matrix, position;
        epipolar->get_GroundToStereoMatrix(matrix.Out());
        epipolar->get_InitialPosition(position.Out());
        matrices[side] = numbersOf(matrix);
        centre = numbersOf(position);

        // the projection centre is where all three numbers vanish
        const std::vector<double>& m = matrices[side];
        const double x = side ? 500020 : 500000, y = side ? 5000003 : 5000000, z = side ? 81 : 80;
        for (const int row : {0, 4, 8}) EXPECT_NEAR(m[row] * x + m[row + 1] * y + m[row + 2] * z + m[row + 3], 0, 1e-6);

        // the size of a pixel is that of the sensor, not of a straight lens near it
        epipolar->get_XYScale(&size);
        WKSPointZ seen{centre[0], centre[1], centre[2]};
        ASSERT_EQ(query<ISensorXform2>(cameras[side])->MapToImage(1, &seen), S_OK);
        std::vector<WKSPoint> corners;
        for (const WKSPoint& step : {WKSPoint{0, 0}, WKSPoint{1, 0}, WKSPoint{0, 1}}) {
            WKSPointZ ground{seen.x + step.x, seen.y + step.y, centre[2]};
            ASSERT_EQ(query<ISensorXform2>(cameras[side])->ImageToMap(1, &ground), S_OK);
            corners.push_back(inPlane(m, {ground.x, ground.y, ground.z}));
        }
        const WKSPoint a{corners[1].x - corners[0].x, corners[1].y - corners[0].y},
            b{corners[2].x - corners[0].x, corners[2].y - corners[0].y};
        EXPECT_NEAR(size / std::sqrt(std::abs(a.x * b.y - a.y * b.x)), 1, 0.01);
    }
    for (const auto& [dx, dy, dz] : {std::tuple{0, 0, 0}, std::tuple{10, 5, 6}, std::tuple{-12, 8, -6}}) {
        const std::vector<double> groundPoint{centre[0] + dx, centre[1] + dy, centre[2] + dz};
        EXPECT_NEAR(inPlane(matrices[0], groundPoint).y, inPlane(matrices[1], groundPoint).y, 1e-6);
    }
}

TEST(ImageCoordinates, BelongToImagesWithASensor) {
    const auto helper = create<IImageCoordinateSystemHelper>(CLSID_ImageCoordinateSystemHelper);
    const auto plain = makeDataset({.columns = 100, .rows = 80, .wkid = 32632});
    ComPtr<ISpatialReference> reference;
    helper->putref_RasterDataset(plain.get());
    EXPECT_EQ(helper->get_SpatialReference(&reference), S_FALSE);
    EXPECT_FALSE(reference);

    const auto photograph = makeDataset({.columns = 100, .rows = 80, .left = -0.5, .bottom = -79.5});
    const auto camera = makeCamera(500000, 5000000, 1000);
    ASSERT_EQ(query<IGeoDatasetSchemaEdit2>(photograph)->AlterGeodataXform(query<IGeodataXform>(camera).get()), S_OK);
    helper->putref_RasterDataset(photograph.get());
    ASSERT_EQ(helper->get_SpatialReference(&reference), S_OK);
    const auto system = query<IImageCoordinateSystem>(reference);
    ASSERT_TRUE(system);
    const auto point = makePoint(50, -40, reference.get());
    ASSERT_EQ(system->Transform(1, point.get()), S_OK);
    double x = 0, y = 0;
    point->QueryCoords(&x, &y);
    expectNear({x, y}, moved(camera, norvTransformForward, {50, -40}), 1e-9);
    ASSERT_EQ(system->Transform(0, point.get()), S_OK);
    point->QueryCoords(&x, &y);
    expectNear({x, y}, {50, -40}, 1e-5);

    const auto scaled = makeDataset({.columns = 100, .rows = 80, .left = 1000, .bottom = 2000, .cellSize = 2});
    ASSERT_EQ(query<IGeoDatasetSchemaEdit2>(scaled)->AlterGeodataXform(query<IGeodataXform>(camera).get()), S_OK);
    helper->putref_RasterDataset(scaled.get());
    ASSERT_EQ(helper->get_SpatialReference(&reference), S_OK);
    ComPtr<IPnt> cellSize;
    query<IImageCoordinateSystem>(reference)->get_CellSize(&cellSize);
    cellSize->QueryCoords(&x, &y);
    expectNear({x, y}, {2, 2}, 1e-9);
    helper->putref_RasterDataset(photograph.get());

    ASSERT_EQ(helper->put_Enabled(VARIANT_TRUE), S_OK);
    ComPtr<IEnvelope> extent;
    ASSERT_EQ(query<IRasterAnalysisProps>(fullRaster(photograph.get()))->get_AnalysisExtent(&extent), S_OK);
    EXPECT_EQ(extentText(extent.get()), "-0.5 -79.5 99.5 0.5");
}

}
