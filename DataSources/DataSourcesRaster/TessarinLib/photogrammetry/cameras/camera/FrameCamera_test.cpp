/*
 * Checks the camera functions through their public interface, on small photographs made in memory
 * or in a temporary folder. The first tests read single facts from metadata: place, pixel size,
 * time and flight. The others create whole transforms and compare where the corners of the picture
 * land on the ground with distances worked out by hand. Most of them share one simple camera,
 * whose corners lie 100 m from the centre when it looks straight down from 200 m. CreateFrameXform
 * overwrites the Z of the centre it is given, so tests that use a point again reset its Z first.
 */
#include <gdal.h>
#include <gtest/gtest.h>
#include <cmath>
#include "objects/property/fields.h"
#include "photogrammetry/cameras/camera/CameraTest.h"
#include "photogrammetry/cameras/cameras.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

// The point may be in degrees rather than in the map's coordinates, because a map that is not true
// to scale makes the camera use a local plane.
ComPtr<IPoint> positionOf(const ComPtr<IGeodataXform>& xform) {
    ComPtr<IPoint> position;
    check(need<IFrameXform>(xform)->get_CameraPosition(&position));
    return position;
}
double heightOf(const ComPtr<IGeodataXform>& xform) {
    // NAN never compares as near, so a height that could not be read fails the test.
    double z = NAN;
    positionOf(xform)->get_Z(&z);
    return z;
}

// 400 x 300 pixels of 0.01 mm behind 5 mm: 160 x 120 m from 200 m.
const auto camera = [] { return makeSet({{L"pixelsize", 0.01}, {L"focallength", 5.0}}); };
// Half the ground is 80 by 60 m, which puts each corner hypot(80, 60) = 100 m from the point below
// the camera.
constexpr int32_t photoColumns = 400, photoRows = 300;

}

TEST(CameraMetadata, TellsThePlace) {
    // The last member is a sum of flags: 1 for the longitude's reference, 2 for the latitude's and
    // 4 for the altitude's. A value may be known while its reference is missing, as in the last
    // case. Degrees, minutes and seconds add up as 47 + 30/60 + 36/3600 = 47.51, and south or west
    // makes them negative.
    struct Case { const char* what; Items items; double longitude, latitude, altitude; int missing; };
    const Case cases[] = {
        {"nothing", {}, NAN, NAN, -9999, 7},
        {"south-west",
         {{L"EXIF_GPSLongitude", L"(8) (15) (0)"},
          {L"EXIF_GPSLongitudeRef", L"W"},
          {L"EXIF_GPSLatitude", L"(47) (30) (36)"},
          {L"EXIF_GPSLatitudeRef", L"s"},
          {L"EXIF_GPSAltitude", L"(120.5)"},
          {L"EXIF_GPSAltitudeRef", 0}},
         -8.25,
         -47.51,
         120.5,
         0},
        {"below the sea, as a byte", {{L"EXIF_GPSAltitude", L"(420)"}, {L"EXIF_GPSAltitudeRef", L"0x01"}}, NAN, NAN, -420, 3},
        {"without references",
         {{L"EXIF_GPSLongitude", L"(8) (15.6)"}, {L"EXIF_GPSAltitude", 120.5}, {L"EXIF_GPSAltitudeRef", L"2"}},
         8.26,
         NAN,
         120.5,
         7},
    };
    for (const Case& each : cases) {
        SCOPED_TRACE(each.what);
        double place[3]{};
        bool missing[3]{};
        ASSERT_EQ(CameraUtil::QueryGPSLocation(need<IDataset>(makePhoto(each.items)).get(), place[0], place[1], place[2], &missing[0],
                                               &missing[1], &missing[2]),
                  S_OK);
        const double expected[]{each.longitude, each.latitude, each.altitude};
        // NAN is unequal even to itself, so an expected NAN has to be tested separately.
        for (int i = 0; i < 3; ++i)
            EXPECT_TRUE(std::isnan(expected[i]) ? std::isnan(place[i]) : std::abs(place[i] - expected[i]) < 1e-9) << place[i];
        EXPECT_EQ(missing[0] + 2 * missing[1] + 4 * missing[2], each.missing);
    }
}

// The second image in a file has no items of its own.
TEST(CameraMetadata, OfAPictureInsideAFileIsTheFiles) {
    const TemporaryFolder folder;
    const std::string path = folder / "two.tif";
    // GDAL takes its options as a list that ends with a null pointer. The option adds a second
    // image to the existing file instead of replacing it.
    const char *none[]{nullptr}, *append[]{"APPEND_SUBDATASET=YES", nullptr};
    GDALAllRegister();
    for (const bool first : {true, false}) {
        const GDALDatasetH file = GDALCreate(GDALGetDriverByName("GTiff"), path.c_str(), 4, 3, 1, GDT_Byte,
                                             const_cast<char**>(first ? none : append));
        ASSERT_TRUE(file);
        // Only the first image gets the position, so the second can know it only by way of the
        // file.
        if (first) GDALSetMetadataItem(file, "EXIF_GPSLongitude", "(8) (15) (0)", nullptr);
        // Closing writes the image out, which must happen before the next round appends to the
        // file.
        GDALClose(file);
    }
    // This form of name opens one directory of a TIFF file, counted from 1.
    const auto second = openDataset("GTIFF_DIR:2:" + path);
    double longitude = 0, latitude = 0, altitude = 0;
    ASSERT_EQ(CameraUtil::QueryGPSLocation(need<IDataset>(second).get(), longitude, latitude, altitude), S_OK);
    EXPECT_EQ(longitude, 8.25);
}

TEST(CameraMetadata, TellsTheSensorsPixels) {
    // The two resolutions are stored differently on purpose, one as a number and one as text in
    // brackets, since both forms have to be understood.
    const auto resolution = [](int32_t unit, double x, double y, double& width, double& height) {
        return CameraUtil::QueryPixelSize(makePhoto({{L"EXIF_FocalPlaneResolutionUnit", unit},
                                                     {L"EXIF_FocalPlaneXResolution", x},
                                                     {L"EXIF_FocalPlaneYResolution", Variant(L"(" + String().Format(L"%g", y) + L")")}})
                                              .get(),
                                          width, height);
    };
    double width = 0, height = 0;
    // Unit 3 is the centimetre: 10 mm / 2000 pixels = 5 µm, and 10 mm / 1000 = 10 µm.
    ASSERT_EQ(resolution(3, 2000, 1000, width, height), S_OK);
    EXPECT_EQ(width, 5);
    EXPECT_EQ(height, 10);
    // Unit 1 means that there is no absolute unit, so no size follows from the resolution. A
    // resolution of 0 in one direction is refused as well.
    EXPECT_EQ(resolution(1, 2000, 1000, width, height), E_FAIL);
    EXPECT_EQ(resolution(3, 2000, 0, width, height), E_FAIL);

    const auto estimate = [](const wchar_t* focal) {
        double size = 0;
        const HRESULT result = CameraUtil::EstimatePixelSize(makePhoto({{L"EXIF_FocalLength", focal},
                                                                        {L"EXIF_FocalLengthIn35mmFilm", 24},
                                                                        {L"EXIF_PixelXDimension", L"5472"},
                                                                        {L"EXIF_PixelYDimension", 3648}})
                                                                 .get(),
                                                             size);
        return std::pair(result, size);
    };
    // The film's diagonal of 43.27 mm, scaled by 8.8 / 24, gives a sensor diagonal of 15.8657 mm.
    // Divided by the 6576.53 pixels of the image's diagonal, that is 2.41247 µm.
    EXPECT_NEAR(estimate(L"(8.8)").second, 2.41246941, 1e-7);
    EXPECT_EQ(estimate(L"()").first, E_INVALIDARG);
}

TEST(CameraMetadata, TellsTimeAndFlight) {
    const auto time = [](const wchar_t* text, double& date) {
        return CameraUtil::QueryDateTimeOriginal(makeSet({{L"EXIF_DateTimeOriginal", text}}).get(), &date);
    };
    double date = 0, untouched = 7;
    // Reading stops at the first character that is no digit, so the seconds are 4. The day 44362
    // is 15 June 2021 in automation dates, and the time is the fraction of a day.
    ASSERT_EQ(time(L"2021:06:15 10:30:4x", date), S_OK);
    EXPECT_NEAR(date, 44362 + (10 + (30 + 4 / 60.) / 60) / 24, 1e-9);
    // No time at all, seconds without a digit, and a year too large for an integer. None of them
    // may change the output, which is why it starts at 7.
    for (const wchar_t* text : {L"2021:06:15", L"2021:06:15 10:30:x", L"99999999999:06:15 10:30:45"})
        EXPECT_EQ(time(text, untouched), S_FALSE);
    EXPECT_EQ(untouched, 7);

    BString id;
    // The MicaSense item wins although it comes second in the list, so the result does not depend
    // on the order of the items.
    ASSERT_EQ(CameraUtil::QueryFlightID(makePhoto({{L"XMP:Camera:FlightUUID", L"two"}, {L"XMP:MicaSense:FlightId", L"one"}}).get(), &id),
              S_OK);
    EXPECT_EQ(id, BString(L"one"));
    // An empty identifier counts as none.
    EXPECT_EQ(CameraUtil::QueryFlightID(makePhoto({{L"XMP:MicaSense:FlightId", L""}}).get(), &id), E_FAIL);
}

// In Switzerland, where the sea level lies 48 m above the ellipsoid.
TEST(FrameCamera, CoversTheGroundBelowIt) {
    const auto photo = makePhoto({}, {.columns = photoColumns, .rows = photoRows, .left = -0.5, .bottom = 0.5 - photoRows});
    // The altitude is measured from the ground, so the camera is at 450 + 200 = 650. The flight
    // height of 100 passed below must not be used, and a correction for the geoid would show up as
    // a difference of 48 m.
    const auto orientation = makeSet({{L"lon", 8.25}, {L"lat", 47.5}, {L"alt", 200.0}, {L"IsAltitudeFlightHeight", true}, {L"z", 450.0}});
    const auto ground = spatialReference(32632);
    ComPtr<IGeodataXform> xform;
    ASSERT_EQ(CameraUtil::CreateFrameXform(photo.get(), ground.get(), 100, camera().get(), orientation.get(), nullptr, &xform), S_OK);
    double x = 0, y = 0;
    positionOf(xform)->QueryCoords(&x, &y);
    const auto expected = makePoint(8.25, 47.5, spatialReference(4326).get());
    expected->Project(ground.get());
    double expectedX = 0, expectedY = 0;
    expected->QueryCoords(&expectedX, &expectedY);
    EXPECT_NEAR(x, expectedX, 1e-6);
    EXPECT_NEAR(y, expectedY, 1e-6);
    EXPECT_NEAR(heightOf(xform), 650, 1e-9);
    // The outer corner of the top left pixel, half a pixel away from its centre at (0, 0).
    WKSPoint corner{-0.5, 0.5};
    ASSERT_EQ(xform->Transform(norvTransformForward, 1, &corner), S_OK);
    EXPECT_NEAR(std::hypot(corner.x - x, corner.y - y), 100, 0.1);
    // Without any angles the top of the picture faces north, so this corner lies to the
    // north-west.
    EXPECT_LT(corner.x, x);
    EXPECT_GT(corner.y, y);
}

TEST(FrameCamera, CoversAsMuchGroundOnEveryMap) {
    // The first map is the one under test. The second has metres as units at the same place and
    // serves to measure the result.
    struct Case { const char* what; int32_t map, metres; double longitude, latitude; };
    for (const Case& each : {Case{"Mercator", 3857, 32632, 8.25, 47.5}, Case{"feet", 2263, 32618, -73.9, 40.7}}) {
        SCOPED_TRACE(each.what);
        const auto photo = makePhoto({}, {.columns = photoColumns, .rows = photoRows, .left = -0.5, .bottom = 0.5 - photoRows});
        const auto map = spatialReference(each.map), metres = spatialReference(each.metres);
        const auto orientation = makeSet({{L"lon", each.longitude}, {L"lat", each.latitude}, {L"alt", 200.0}});
        const auto centre = makePoint(each.longitude, each.latitude, spatialReference(4326).get());
        // This centre has no ground height, so both ways of creating the transform start from
        // ground at 0 and an altitude of 200.
        ASSERT_EQ(centre->Project(map.get()), S_OK);
        ComPtr<IGeodataXform> ofPhoto, ofPoint;
        ASSERT_EQ(CameraUtil::CreateFrameXform(photo.get(), map.get(), 0, camera().get(), orientation.get(), nullptr, &ofPhoto), S_OK);
        ASSERT_EQ(CameraUtil::CreateFrameXform(photo.get(), centre.get(), 0, camera().get(), orientation.get(), &ofPoint), S_OK);
        for (const auto& xform : {ofPhoto, ofPoint}) {
            WKSPoint corner{-0.5, 0.5}, ends[2];
            ASSERT_EQ(xform->Transform(norvTransformForward, 1, &corner), S_OK);
            // The camera's position may be in degrees while the corner is in map coordinates. Each
            // point carries its own reference, so both can be projected to metres before they are
            // compared.
            const ComPtr<IPoint> places[]{positionOf(xform), makePoint(corner.x, corner.y, map.get())};
            for (const int i : {0, 1}) {
                places[i]->Project(metres.get());
                places[i]->QueryCoords(&ends[i].x, &ends[i].y);
            }
            // Measured in Mercator's own units the distance would be about 148, and in feet about
            // 328.
            EXPECT_NEAR(ends[0].Distance(ends[1]), 100, 0.2);
            // The way back has to undo the projection of the picture too, and return to the same
            // pixel corner.
            ASSERT_EQ(xform->Transform(norvTransformReverse, 1, &corner), S_OK);
            EXPECT_NEAR(corner.x, -0.5, 1e-3);
            EXPECT_NEAR(corner.y, 0.5, 1e-3);
        }
    }
}

// Each photograph is rotated twice: until its top left corner is due north of the camera, 100 m away, and until it is grid north of it.
TEST(FrameCamera, CountsYawFromTrueNorthAndKappaFromTheMaps) {
    // The top left corner lies 80 m to the left and 60 m up, which is 53.13 degrees
    // counterclockwise from the top. Turning the camera clockwise by this angle brings the corner
    // to the north.
    const double corner = std::atan2(80, 60) * 180 / M_PI;
    // The ground is at 0 and no altitude is given, so the flight height puts the camera at 200 m.
    const auto cornerOn = [](const ComPtr<ISpatialReference>& map, const Items& orientation) {
        const auto photo = makePhoto({}, {.columns = photoColumns, .rows = photoRows, .left = -0.5, .bottom = 0.5 - photoRows});
        ComPtr<IGeodataXform> xform;
        check(CameraUtil::CreateFrameXform(photo.get(), map.get(), 200, camera().get(), makeSet(orientation).get(), nullptr, &xform));
        WKSPoint place{-0.5, 0.5};
        check(xform->Transform(norvTransformForward, 1, &place));
        return place;
    };
    struct Case { const char* what; int32_t map; double longitude, latitude; };
    // The places are chosen for what their maps do to north: it is straight up in some, clearly
    // turned near the edge of a zone or outside it, and nearly arbitrary around a pole. Some maps
    // also have units that are not true metres.
    const Case cases[] = {{"degrees", 4326, 8.25, 47.5},
                          {"Mercator", 3857, 8.25, 47.5},
                          {"the edge of a zone", 32632, 11.99, 52},
                          {"the next zone", 32633, 8.25, 47.5},
                          {"south of the equator", 32733, 17.99, -33.5},
                          {"a country", 2154, -4.5, 48.4},
                          {"Europe", 3035, -9.1, 38.7},
                          {"Europe in other proportions", 3034, 21, 52},
                          {"feet", 2263, -73, 40.9},
                          {"around the South Pole", 3031, 100, -71},
                          {"beside the North Pole", 32661, 100, 89.99}};
    for (const Case& each : cases) {
        SCOPED_TRACE(each.what);
        const auto map = spatialReference(each.map);
        const Items orientation{{L"lon", each.longitude}, {L"lat", each.latitude}, {L"roll", 0.0}, {L"pitch", 0.0}, {L"yaw", corner}};
        const WKSPoint seen = cornerOn(map, orientation);
        const auto ground = makePoint(seen.x, seen.y, map.get());
        check(ground->Project(spatialReference(4326).get()));
        double longitude = 0, latitude = 0;
        check(ground->QueryCoords(&longitude, &latitude));
        // A degree of longitude shrinks with the cosine of the latitude. Without this factor the
        // difference would be overstated far from the equator.
        EXPECT_NEAR((longitude - each.longitude) * 111200 * std::cos(latitude * M_PI / 180), 0, 0.1);
        // The 2 m allow for the rounded length of a degree and for the two percent by which a map
        // may be off and still count as true to scale.
        EXPECT_NEAR((latitude - each.latitude) * 111200, 100, 2);

        const auto centre = makePoint(each.longitude, each.latitude, spatialReference(4326).get());
        check(centre->Project(map.get()));
        double x = 0, y = 0;
        check(centre->QueryCoords(&x, &y));
        // Kappa counts counterclockwise, so the same turn has the opposite sign.
        const WKSPoint up = cornerOn(map, {{L"lon", each.longitude}, {L"lat", each.latitude}, {L"kappa", -corner}});
        EXPECT_GT(up.y, y);
        // Only the direction is compared, because the distance depends on the units of the map.
        EXPECT_NEAR((up.x - x) / (up.y - y), 0, 1e-4);
    }
}

TEST(FrameCamera, FindsItsHeight) {
    struct Case { const char* what; Items orientation, items; double height; };
    // The ground is at 450 in all cases. The results are 120 + 450, then 620 unchanged although
    // the metadata say 700, then the 700 of the metadata, and last the flight height of 100 + 450.
    const Case cases[] = {
        {"above the ground", {{L"alt", 120.0}, {L"IsAltitudeFlightHeight", true}}, {}, 570},
        {"above the sea", {{L"alt", 620.0}}, {{L"EXIF_GPSAltitude", 700.0}}, 620},
        {"from the metadata", {}, {{L"EXIF_GPSAltitude", L"(700)"}}, 700},
        {"unknown", {}, {}, 550},
    };
    for (const Case& each : cases) {
        SCOPED_TRACE(each.what);
        // Created anew for each case, since the call replaces its Z with the height of the camera.
        const auto centre = makePoint(500000, 5200000, spatialReference(32632).get());
        centre->put_Z(450);
        ComPtr<IGeodataXform> xform;
        ASSERT_EQ(CameraUtil::CreateFrameXform(makePhoto(each.items).get(), centre.get(), 100, camera().get(),
                                               makeSet(each.orientation).get(), &xform),
                  S_OK);
        EXPECT_NEAR(heightOf(xform), each.height, 1e-9);
    }
}

// An elevation source uses its own coordinates, and does not cover every position.
TEST(FrameCamera, AsksForTheHeightOfTheGround) {
    // Covers 443000 to 445000 east and 5261000 to 5263000 north in UTM, while the camera's
    // position is given in degrees.
    const auto terrain = makeRaster({.columns = 2,
                                     .rows = 2,
                                     .type = rstPixelF32,
                                     .values = {450, 450, 450, 450},
                                     .left = 443000,
                                     .bottom = 5261000,
                                     .cellSize = 1000,
                                     .wkid = 32632});
    struct Case { double longitude, ground; };
    // The first position lies on the terrain. The second is far to the east of it, so the ground
    // there is taken to be at 0.
    for (const auto& [longitude, ground] : {Case{8.2543, 450}, Case{9.5, 0}}) {
        const auto orientation = makeSet({{L"lon", longitude}, {L"lat", 47.5123}});
        ComPtr<IGeodataXform> xform;
        ASSERT_EQ(CameraUtil::CreateFrameXform(makePhoto({}).get(), spatialReference(4326).get(), 100, camera().get(), orientation.get(),
                                               need<IElevation>(terrain).get(), &xform),
                  S_OK);
        double x = 0;
        positionOf(xform)->get_X(&x);
        // The longitude is still in degrees, which shows that the elevation source did not
        // transform the position itself.
        EXPECT_NEAR(x, longitude, 1e-9);
        EXPECT_NEAR(heightOf(xform), ground + 100, 1e-6);
    }
}

TEST(FrameCamera, TakesTheFirstSourceThatKnows) {
    const auto centre = makePoint(500000, 5200000, spatialReference(32632).get());
    // 2000 pixels per centimetre make pixels of 5 µm, which differs from the size given by the
    // camera in the second half of the test.
    const auto photo = makePhoto({{L"EXIF_FocalPlaneResolutionUnit", 3},
                                  {L"EXIF_FocalPlaneXResolution", 2000},
                                  {L"EXIF_FocalPlaneYResolution", 2000},
                                  {L"EXIF_FocalLength", L"(8.8)"},
                                  {L"EXIF_BodySerialNumber", L"A1"}});
    std::vector<std::string> warnings;
    const auto make = [&](const ComPtr<IPropertySet>& cameras, ComPtr<IGeodataXform>& xform) {
        // Cleared on each call, so that the list holds the reports of the latest transform alone.
        warnings.clear();
        return CameraUtil::CreateFrameXform(photo.get(), centre.get(), 100, cameras.get(), nullptr, &xform,
                                            [&](const wchar_t* text) { warnings.push_back(String(text).ToUtf8()); });
    };
    const auto pixelSize = [](const ComPtr<IGeodataXform>& xform) {
        Variant size;
        need<ICameraProperties>(xform)->GetProperty(L"PixelSize"_bstr, &size);
        return double(size);
    };
    ComPtr<IGeodataXform> xform;
    // A pixel size of 0 counts as unknown and the focal length is absent, so both come from the
    // metadata, and each is reported, the pixel size first.
    ASSERT_EQ(make(makeSet({{L"pixelsize", 0.0}}), xform), S_OK);
    EXPECT_NEAR(pixelSize(xform), 5, 1e-9);
    ASSERT_EQ(warnings.size(), 2u);
    EXPECT_NE(warnings[0].find("Exif data: 5.000 µm."), std::string::npos) << warnings[0];
    EXPECT_NE(warnings[1].find("Exif data: 8.800 mm."), std::string::npos) << warnings[1];
    BString id;
    need<IFrameXform>(xform)->get_CameraID(&id);
    // There is no serial number for the lens, so a placeholder follows that of the body.
    EXPECT_EQ(id, BString(L"A1_Unknown"));

    xform = nullptr;
    // The pixel size is given as text here and still has to be read as a number. With both values
    // known from the camera, nothing is reported.
    ASSERT_EQ(make(makeSet({{L"pixelsize", L"0.0044"}, {L"focallength", 5.0}, {L"k1", 2e-3}, {L"p1", 3e-4}}), xform), S_OK);
    EXPECT_NEAR(pixelSize(xform), 4.4, 1e-9);
    EXPECT_TRUE(warnings.empty());
    Variant distortion;
    std::vector<double> numbers;
    need<IFrameXform>(xform)->get_DistortionCoefficients(&distortion);
    ASSERT_TRUE(numbersOf(distortion, numbers));
    // The coefficients run from k0 to k3, then p1 and p2, so p1 has index 4. In micrometres 2e-3
    // shrinks by 1e6 and 3e-4 by 1e3.
    EXPECT_DOUBLE_EQ(numbers[1], 2e-9);
    EXPECT_DOUBLE_EQ(numbers[4], 3e-7);
}

// What is known of a camera's model holds for its main lens at full size only.
TEST(FrameCamera, BelievesThePictureWhereItIsAnotherOne) {
    // Unit 4 is the millimetre, so the last argument is simply the number of pixels per
    // millimetre. A value of 1 would mean pixels a whole millimetre wide and gives itself away at
    // once if it is used.
    const auto from = [](const wchar_t* make, const wchar_t* model, const wchar_t* focal, double pixelsPerMillimetre) {
        return Items{{L"EXIF_Make", make}, {L"EXIF_Model", model}, {L"EXIF_FocalLength", focal}, {L"EXIF_FocalPlaneResolutionUnit", 4},
                     {L"EXIF_FocalPlaneXResolution", pixelsPerMillimetre}, {L"EXIF_FocalPlaneYResolution", pixelsPerMillimetre}};
    };
    struct Case { const char* what; Items items; int32_t columns, rows; double width; };
    // The widths are columns * pixel size / focal length * 120 m. As listed, 5472 pixels of 2.41
    // µm behind 8.8 mm see 179.83 m. Reduced to an eighth, the size comes from the picture: 684 /
    // 51.85 / 8.8 * 120 = 179.89. For the thermal band it is 160 / 83.3333 / 1.77 * 120 = 130.17.
    const Case cases[] = {{"as listed", from(L"DJI", L"FC6310", L"(8.8)", 1), 5472, 3, 179.83},
                          {"held upright, and cut", from(L"DJI", L"FC6310", L"(8.8)", 1), 3648, 4000, 119.88},
                          {"reduced to an eighth", from(L"DJI", L"FC6310", L"(8.8)", 51.85), 684, 456, 179.89},
                          {"a thermal band", from(L"MicaSense", L"Altum", L"(1.77)", 83.3333), 160, 120, 130.17},
                          {"a colour lens", from(L"Parrot", L"Sequoia", L"(4.88)", 746), 4608, 3, 151.89}};
    for (const Case& each : cases) {
        SCOPED_TRACE(each.what);
        const auto photo = makePhoto(each.items, {.columns = each.columns, .rows = each.rows, .left = -0.5, .bottom = 0.5 - each.rows});
        const auto centre = makePoint(500000, 5200000, spatialReference(32632).get());
        ComPtr<IGeodataXform> xform;
        // Without cameras or an orientation, only the database and the metadata can tell the pixel
        // size and the focal length.
        ASSERT_EQ(CameraUtil::CreateFrameXform(photo.get(), centre.get(), 120, nullptr, nullptr, &xform), S_OK);
        // The outer edges of the first and last column, so their distance is the full width and
        // not one pixel less.
        WKSPoint ends[]{{-0.5, 0}, {each.columns - 0.5, 0}};
        ASSERT_EQ(xform->Transform(norvTransformForward, 2, ends), S_OK);
        EXPECT_NEAR(ends[1].x - ends[0].x, each.width, 0.1);
    }
}

TEST(FrameCamera, SaysWhatIsMissing) {
    const auto centre = makePoint(500000, 5200000, spatialReference(32632).get());
    const auto make = [&](const ComPtr<IPropertySet>& cameras, const ComPtr<IPropertySet>& orientation) {
        ComPtr<IGeodataXform> xform;
        // A call that fails for want of a pixel size or focal length has already stored the
        // camera's height in the point, and the next call would take it for the ground.
        centre->put_Z(0);
        const HRESULT result = CameraUtil::CreateFrameXform(makePhoto({}).get(), centre.get(), 30, cameras.get(), orientation.get(),
                                                            &xform);
        EXPECT_FALSE(xform);
        return result;
    };
    // First the pixel size is missing, then, once that is given, the focal length. The two have
    // different codes, so a caller can tell them apart.
    EXPECT_EQ(make(nullptr, nullptr), HRESULT(0x8004803F));
    EXPECT_EQ(make(makeSet({{L"pixelsize", 0.01}}), nullptr), HRESULT(0x80048040));
    // The camera is 30 m above the ground and the limit is 50.
    EXPECT_EQ(make(camera(), makeSet({{L"MinimumFlightHeight", 50}})), E_FAIL);
    ComPtr<IErrorInfo> error;
    BString message;
    // GetErrorInfo hands over the error of this thread and clears it, so it has to be read right
    // after the failed call.
    ASSERT_EQ(GetErrorInfo(0, &error), S_OK);
    error->GetDescription(&message);
    EXPECT_NE(String(message).Find(L"The altitude is too low at: 30.0"), -1) << String(message).ToUtf8();
    ComPtr<IGeodataXform> xform;
    // Neither the orientation nor the metadata have a position, and this function does not fall
    // back to the centre of the image.
    EXPECT_EQ(
        CameraUtil::CreateFrameXform(makePhoto({}).get(), spatialReference(32632).get(), 30, camera().get(), nullptr, nullptr, &xform),
        HRESULT(0x80048038));
}

// With map coordinates from a world file the pixels come first.
TEST(FrameCamera, SeesThroughTheCoordinatesOfThePicture) {
    // 400 x 300 cells of 2 m: the picture reaches from 1000 to 1800 and from 2000 to 2600 in its
    // own map coordinates.
    const auto photo = makePhoto({},
                                 {.columns = photoColumns, .rows = photoRows, .left = 1000, .bottom = 2000, .cellSize = 2, .wkid = 32632});
    const auto centre = makePoint(500000, 5200000, spatialReference(32632).get());
    // The same photograph is used three times, and from the second round on it already carries a
    // camera's transform. The results must not change. The number only labels the round in a
    // failure.
    for (int orientation = 1; orientation <= 3; ++orientation) {
        SCOPED_TRACE(orientation);
        ComPtr<IGeodataXform> xform;
        check(centre->put_Z(0));
        ASSERT_EQ(CameraUtil::CreateFrameXform(photo.get(), centre.get(), 200, camera().get(), nullptr, &xform), S_OK);
        // The top left corner in map coordinates, (1000, 2600), not in pixels as in the tests
        // above.
        WKSPoint corner{1000, 2000 + 2 * photoRows};
        ASSERT_EQ(xform->Transform(norvTransformForward, 1, &corner), S_OK);
        // Seen from 200 m, the corner is 80 m to the west and 60 m to the north of the camera.
        EXPECT_NEAR(corner.x, 500000 - 80, 0.1);
        EXPECT_NEAR(corner.y, 5200000 + 60, 0.1);
        EXPECT_EQ(xform->Transform(norvTransformReverse, 1, &corner), S_OK);
        // The way back ends at the picture's map coordinate of 1000, not at the pixel coordinate
        // of -0.5.
        EXPECT_NEAR(corner.x, 1000, 1e-3);
        check(need<IGeoDatasetSchemaEdit2>(photo)->AlterGeodataXform(xform.get()));  // the next one finds it on the ground
    }
}

}
