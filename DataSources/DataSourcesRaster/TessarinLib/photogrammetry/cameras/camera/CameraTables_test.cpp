/*
 * Checks the readers of orientation and camera files, and the lookups in their results, against
 * small inputs. The file tests write a text into a temporary folder, load it and compare the whole
 * property set as one string, so that an extra or a missing property shows as well as a wrong
 * value. The lookup tests build property sets in memory and compare pointers. The cases are mostly
 * rows of a table, each with a description or its input in the failure message.
 */
#include <gtest/gtest.h>
#include <iomanip>
#include "photogrammetry/cameras/camera/CameraTest.h"
#include "photogrammetry/cameras/cameras.h"

inline namespace tessarin {

using namespace testing_support;

// The expected text has a fixed order of properties, whatever the order of the columns: yaw,
// pitch, roll in a file comes out as roll, pitch, yaw.
TEST(OrientationFiles, AreReadInEveryForm) {
    // The header holds the caller's titles for a text that starts with data. If it is null, the
    // titles are in the text itself.
    struct Case { const char* what; const char* text; const wchar_t* header; const char* expected; };
    // A row that is too short is dropped: IMG_0002.JPG has three fields below seven titles. An
    // empty angle gives 0, but an empty height is left out. In the aligned table, b.jpg has no
    // height, and reading its fields in sequence would take 0.3 for the height, so the row must be
    // dropped and not read wrongly. Lines of prose below the table must not become entries either,
    // even if they begin with a number.
    const Case cases[] = {
        {"a header behind comment marks",
         "exported by tool\n---\n# photo y x z omega phi kappa\nIMG_0001.JPG 47.5 8.25 520.5 0.1 -0.2 90\nIMG_0002.JPG 47.6 8.26\n",
         nullptr, "IMG_0001.JPG={lat=47.5 lon=8.25 alt=520.5 omega=0.1 phi=-0.2 kappa=90}"},
        {"with a byte order mark", "\xEF\xBB\xBFimage,lat,lon\r\nIMG_1.JPG,47.5,8.25", nullptr, "IMG_1.JPG={lat=47.5 lon=8.25}"},
        {"yaw is no latitude", "image,yaw,pitch,roll,lat,lon\na.jpg,10,20,30,47.5,8.25\n", nullptr,
         "a.jpg={lat=47.5 lon=8.25 roll=30 pitch=20 yaw=10}"},
        {"empty fields keep their place", "name\tlat\tlon\talt\tcameraid\na.jpg\t47.5\t8.25\t\tX 1\n", nullptr,
         "a.jpg={lat=47.5 lon=8.25 cameraid=X 1}"},
        {"at the ends of a line too; short and blank lines are none",
         "id\tname\tlat\tlon\tpitch\troll\talt\n\ta.jpg\t47.5\t8.25\t\t\t\n2\tb.jpg\t47.5\t8.25\n\t\t\t\t\t\t\n", nullptr,
         "a.jpg={lat=47.5 lon=8.25 roll=0 pitch=0}"},
        {"single blanks, no height, but a date", "name lat lon alt date\na.jpg 47.5 8.25  2021-05-01\n", nullptr,
         "a.jpg={lat=47.5 lon=8.25}"},
        {"words for no height", "name,lat,lon,alt\na.jpg,47.5,8.25,NA\nb.jpg,47.5,8.25,-\n", nullptr,
         "a.jpg={lat=47.5 lon=8.25} b.jpg={lat=47.5 lon=8.25}"},
        {"aligned: a height that is missing would move the angles",
         "name      lat  lon  alt omega phi kappa count\n"
         "IMG_1.jpg 47.5 8.25 520 0.1  -0.2  90   17\n"
         "b.jpg     47.6    8     0.3   0.4 100   18\n"
         "2 photographs were taken at noon, 1 later\n",
         nullptr, "IMG_1.jpg={lat=47.5 lon=8.25 alt=520 omega=0.1 phi=-0.2 kappa=90}"},
        {"as far apart as columns, but not aligned",
         "name        lat        lon        alt\n"
         "IMG_1.jpg        -33        -148.7        1.5  calm, 3 birds, 2 cats, 1 dog\n"
         "b.jpg        47.01        98        5.4\n",
         nullptr, "IMG_1.jpg={lat=-33 lon=-148.7 alt=1.5} b.jpg={lat=47.01 lon=98 alt=5.4}"},
        {"a column without a title in front", "\tname\tlat\tlon\n\ta.jpg\t47.5\t8.25\n1\tb.jpg\t47.5\t8.25\n", nullptr,
         "a.jpg={lat=47.5 lon=8.25} b.jpg={lat=47.5 lon=8.25}"},
        {"blanks behind the commas", "Image, Latitude, Longitude, CameraID\nA 1.jpg, 47.5, 8.25, X 1\n", nullptr,
         "A 1.jpg={lat=47.5 lon=8.25 cameraid=X 1}"},
        {"titles of several words", "Image Name,Latitude [deg],Longitude [deg]\nA 1.jpg,47.5,8.25\n", nullptr,
         "A 1.jpg={lat=47.5 lon=8.25}"},
        {"the same between blanks, and no angle",
         "Image Name  Latitude (deg)  Longitude (deg)  Roll\nIMG_1000.jpg   47.5   8.25   -\n", nullptr,
         "IMG_1000.jpg={lat=47.5 lon=8.25 roll=0}"},
        {"parted otherwise than the titles, with words below",
         "# Photo ID, X [m], Y [m], Z [m]\nA 1.jpg\t8,25\t47.5\t520m\n12 was left out: too dark\n", nullptr,
         "A 1.jpg={lat=47.5 lon=8.25 alt=520}"},
        {"the caller's header", "a.jpg,8.25,47.5,1,2,3\n\nb.jpg\t8\t47\t4\t5\t6\n", L"name,x,y,roll,pitch,yaw",
         "a.jpg={lat=47.5 lon=8.25 roll=1 pitch=2 yaw=3} b.jpg={lat=47 lon=8 roll=4 pitch=5 yaw=6}"},
    };
    const TemporaryFolder folder;
    for (const Case& each : cases) {
        SCOPED_TRACE(each.what);
        ComPtr<IPropertySet> found;
        // Each pass overwrites the same file. A text that fails to load ends the whole test, while
        // a wrong value lets the other cases run.
        ASSERT_EQ(CameraUtil::LoadOrientationInfo(writeText(folder / "flight.txt", each.text).c_str(), each.header, &found), S_OK);
        EXPECT_EQ(textOf(found.get()), each.expected);
    }
    ComPtr<IPropertySet> none;
    // A latitude without a longitude is no position, so the file is refused as a whole.
    EXPECT_EQ(CameraUtil::LoadOrientationInfo(writeText(folder / "other.txt", "image,lat\na.jpg,1\n").c_str(), nullptr, &none),
              E_INVALIDARG);
    EXPECT_EQ(CameraUtil::LoadOrientationInfo((folder / "missing.txt").wstring().c_str(), nullptr, &none), E_INVALIDARG);
    // Both failures share this pointer, and neither may set it.
    EXPECT_FALSE(none);

    BaseArray<int32_t> indexes;
    String delimiter;
    const auto flight = writeText(folder / "flight.txt", "# exported\nImage Name  Latitude (deg)  Longitude (deg)  Altitude (m)\n");
    ASSERT_EQ(CameraUtil::QueryOrientationFieldIndexes(flight.c_str(), indexes, delimiter), S_OK);
    // The first four places are name, longitude, latitude and height, so 2 comes before 1 although
    // latitude is the earlier column. The other six have no column here and are -1.
    EXPECT_EQ(std::vector<int32_t>(indexes.begin(), indexes.end()), (std::vector<int32_t>{0, 2, 1, 3, -1, -1, -1, -1, -1, -1}));
    // The titles are two blanks apart, but the delimiter is reported as one.
    EXPECT_EQ(delimiter, L" ");
    // With twenty blank lines in front, the titles are not found.
    EXPECT_EQ(CameraUtil::QueryOrientationFieldIndexes(writeText(folder / "late.txt", std::string(20, '\n') + "image,lat,lon\n").c_str(),
                                                       indexes, delimiter),
              E_FAIL);
}

// One table takes six forms: three separators, each with the titles in the file and from the
// caller.
TEST(OrientationFiles, HoldTheSameHoweverTheColumnsAreAligned) {
    const TemporaryFolder folder;
    // The date has a title but no property in the result. It must be skipped without moving the
    // columns behind it.
    const std::string titles = "# photo date y x z omega phi kappa\n", line = "a.jpg 2021-05-01 47.5 8.25 520.5 0.1 -0.2 90\n";
    for (const char* separator : {"\t", " ", "     "})
        for (const wchar_t* header : {static_cast<const wchar_t*>(nullptr), L"photo,date,y,x,z,omega,phi,kappa"}) {
            std::string text;
            // The blank behind the comment mark is replaced as well, so the mark stays a field of
            // its own in each form.
            for (const char c : header ? line : titles + line) text += c == ' ' ? separator : std::string(1, c);
            ComPtr<IPropertySet> found;
            ASSERT_EQ(CameraUtil::LoadOrientationInfo(writeText(folder / "flight.txt", text).c_str(), header, &found), S_OK);
            EXPECT_EQ(textOf(found.get()), "a.jpg={lat=47.5 lon=8.25 alt=520.5 omega=0.1 phi=-0.2 kappa=90}") << text;
        }
}

// The same two rows are read from 24 files: four widths, two sides and three headers.
TEST(OrientationFiles, HoldTheSameInColumnsOfAnyWidth) {
    const TemporaryFolder folder;
    const auto lineOf = [](std::initializer_list<const char*> cells, int width, std::ios_base& (*side)(std::ios_base&)) {
        std::ostringstream line;
        // setw holds for one output only, so it is repeated for each cell. It pads but does not
        // cut: a cell as long as the width would touch its neighbour.
        for (const char* cell : cells) line << side << std::setw(width) << cell;
        return line.str() + "\n";
    };
    const auto titles = {"photo", "y", "x", "z", "omega", "phi", "kappa", "remark"};
    // The longest cell, "-148.75", has seven characters, so that width 8 still leaves a blank
    // between the columns.
    for (const int width : {8, 13, 17, 30})
        for (const auto side : {std::left, std::right}) {
            // The numbers differ in length, so only one edge of a column is straight. The empty
            // remark checks that a missing last cell does not cost the row.
            const std::string lines = lineOf({"1", "47.5", "8.25", "1520.5", "0.1", "-0.2", "90", "calm"}, width, side) +
                                      lineOf({"2", "-7", "-148.75", "98", "10.5", "0", "-179.5", ""}, width, side);
            // The titles are aligned like the numbers, or to the left, or just one blank apart. In
            // the last form their positions say nothing about the columns below.
            for (const std::string& header :
                 {lineOf(titles, width, side), lineOf(titles, width, std::left), std::string("photo y x z omega phi kappa remark\n")}) {
                ComPtr<IPropertySet> found;
                ASSERT_EQ(CameraUtil::LoadOrientationInfo(writeText(folder / "flight.txt", header + lines).c_str(), nullptr, &found), S_OK);
                EXPECT_EQ(textOf(found.get()), "1={lat=47.5 lon=8.25 alt=1520.5 omega=0.1 phi=-0.2 kappa=90} "
                                               "2={lat=-7 lon=-148.75 alt=98 omega=10.5 phi=0 kappa=-179.5}")
                    << header + lines;
            }
        }
}

// Both kinds must give millimetres: 36 / 6000 = 0.006 from the calibration, and 4.4 and 8800
// micrometres in the table become 0.0044 and 8.8.
TEST(CameraFiles, AreReadInBothKinds) {
    struct Case { const char* what; const char* text; HRESULT result; const char* expected; };
    // Three radial numbers are too few, and then none of k0 to k3 is set. Two tangential ones are
    // enough in a table, where p3 becomes 0. Columns without a title are kept under a running
    // number, even if they are empty. A table with one camera gives the plain set, not a list of
    // one.
    const Case cases[] = {
        {"calibration",
         "camera_calibration_file\n#Focal plane 36.0x24.0\n#Image size 6000x4000\nFOCAL 35.123\nXPOFF 0.01\nYPOFF -0.02\nSYM_DIST 0 1e-5 2e-9 0\nDEC_DIST 1e-6 2e-6 0\n",
         S_OK,
         "columns=6000 rows=4000 pixelsize=0.006 focallength=35.123 x0=0.01 y0=-0.02 k0=0 k1=0.00001 k2=2E-09 k3=0 p1=1E-06 p2=2E-06 p3=0"},
        {"a key is missing, a list is short",
         "camera_calibration_file\n#Focal plane 36x24\n#Image size 6000x4000\nXPOFF 0.01\nSYM_DIST 0 1 2\nDEC_DIST 1 2 3\n", S_OK,
         "columns=6000 rows=4000 pixelsize=0.006 x0=0.01 p1=1 p2=2 p3=3"},
        {"no image size", "camera_calibration_file\n#Focal plane 36x24\n#Image size 6000\n", E_INVALIDARG, "none"},
        {"one camera",
         "CameraID,Maker,CameraModel,PixelSize,FocalLength,,Radial,Tangential,\nC1,Acme,X1,4.4,8800,note,0.1;0.2;0.3,0.001;0.002\n", S_OK,
         "cameraid=C1 make=Acme model=X1 pixelsize=0.0044 focallength=8.8 NoNameField1=note p1=0.001 p2=0.002 p3=0 NoNameField2="},
        {"two cameras", "CameraID,NCols,Konrady\nA1,6000,1;2;3;4\n\nB2,4000px\n", S_OK,
         "cameras=[{cameraid=A1 columns=6000 k0=1 k1=2 k2=3 k3=4} {cameraid=B2 columns=4000}]"},
        {"no camera", "CameraID,NCols\n", E_FAIL, "none"},
        {"half a header", "CameraID,NCols", E_INVALIDARG, "none"},
    };
    const TemporaryFolder folder;
    for (const Case& each : cases) {
        SCOPED_TRACE(each.what);
        ComPtr<IPropertySet> found;
        // Failures belong to the table too. The output is then null, which is written as "none".
        EXPECT_EQ(CameraUtil::LoadCameraInfo(writeText(folder / "camera.txt", each.text).c_str(), &found), each.result);
        EXPECT_EQ(textOf(found.get()), each.expected);
    }
}

TEST(CameraLookup, PicksTheCamera) {
    const auto a = makeSet({{L"cameraid", L"A1"}}), b = makeSet({{L"cameraid", L"B2"}});
    const auto array = create<IVariantArray>(CLSID_VariantArray);
    array->Add(Variant(a));
    array->Add(Variant(b));
    // The second set has no identifier and the third no model either, so these two get past the
    // comparison of identifiers.
    const auto list = makeSet({{L"cameras", Variant(array)}}), named = makeSet({{L"make", L"Acme"}, {L"model", L"X1"}}),
               half = makeSet({{L"make", L"Acme"}});
    struct Case {
        const char* what;
        ComPtr<IPropertySet> cameras;
        const wchar_t *id, *make, *model;
        HRESULT result;
        ComPtr<IPropertySet> expected;
    };
    // "b2" finds B2 because case does not count. The list refuses an empty identifier even with
    // make and model given. A set without a model contradicts no model, so it is accepted for X2.
    const Case cases[] = {
        {"by identifier", list, L"b2", nullptr, nullptr, S_OK, b},
        {"unknown identifier", list, L"C3", nullptr, nullptr, S_FALSE, nullptr},
        {"a list needs an identifier", list, L"", L"Acme", L"X1", E_INVALIDARG, nullptr},
        {"another identifier", a, L"b2", nullptr, nullptr, S_FALSE, nullptr},
        {"make and model", named, L"b2", L"ACME", L"x1", S_OK, named},
        {"another model", named, nullptr, L"Acme", L"X2", S_FALSE, nullptr},
        {"without a model of its own", half, nullptr, L"Acme", L"X2", S_OK, half},
    };
    for (const Case& each : cases) {
        SCOPED_TRACE(each.what);
        ComPtr<IPropertySet> found;
        EXPECT_EQ(CameraUtil::GetCameraProperties(each.cameras.get(), each.id, each.make, each.model, &found), each.result);
        // The lookup must return the stored set itself, not a copy with the same values.
        EXPECT_EQ(found.get(), each.expected.get());
    }
}

TEST(CameraLookup, FindsTheOrientationOfAnImage) {
    struct Case { const wchar_t *key, *path; HRESULT result; };
    // Each table has a single entry, so a hit proves that this very key was tried. The number of
    // fourteen digits is beyond a 32-bit integer and is found only because digits are compared as
    // text. "IMG" has no number, which must not count as 0.
    const Case cases[] = {
        {L"42", L"dir/IMG_0042.JPG", S_OK},
        {L"0042", L"dir/IMG_0042.JPG", S_OK},
        {L"IMG_0042", L"dir\\IMG_0042.JPG", S_OK},
        {L"dir/a.JPG", L"dir/a.JPG", S_OK},
        {L"42", L"dir/0042.JPG", S_FALSE},
        {L"0", L"dir/IMG.JPG", S_FALSE},
        {L"0", L"IMG_000.JPG", S_OK},
        {L"20210615103045", L"IMG_20210615103045.JPG", S_OK},
    };
    for (const Case& each : cases) {
        SCOPED_TRACE(String(each.key).ToUtf8() + " " + String(each.path).ToUtf8());
        const auto one = makeSet({});
        ComPtr<IPropertySet> found;
        EXPECT_EQ(CameraUtil::GetOrientation(makeSet({{each.key, Variant(one)}}).get(), each.path, &found), each.result);
        // After a miss, the output must still be null.
        EXPECT_EQ(found.get(), each.result == S_OK ? one.get() : nullptr);
    }
}

TEST(CameraLookup, KnowsTheZoneOfAPlace) {
    struct Case { double longitude, latitude; int32_t code; };
    // At latitude 60, longitude 4 belongs to the wider zone 32 but 2 does not, and at latitude 64
    // the exception has ended. At latitude 78, longitude 10 is in zone 33, while 45 is past the
    // special zones and follows the plain rule. Longitudes 180 and 200 give 61 and 64, which wrap
    // to 1 and 4.
    const Case cases[] = {{4, 60, 32632}, {2, 60, 32631},         {10, 78, 32633},  {45, 78, 32638},
                          {3, 64, 32631}, {-117.2, -32.7, 32711}, {180, 10, 32601}, {200, 10, 32604}};
    for (const Case& each : cases) {
        ComPtr<ISpatialReference> found;
        ASSERT_EQ(CameraUtil::CreateUTMZoneSpatialReference(each.longitude, each.latitude, &found), S_OK);
        EXPECT_TRUE(areEqual(found, spatialReference(each.code))) << each.longitude << " " << each.latitude;
    }
    ComPtr<ISpatialReference> none;
    EXPECT_EQ(CameraUtil::CreateUTMZoneSpatialReference(0, 90.5, &none), E_FAIL);
    // NaN would pass a test for values that are too large, so it has a check of its own.
    EXPECT_EQ(CameraUtil::CreateUTMZoneSpatialReference(NAN, 0, &none), E_FAIL);

    // The transformation needs no coefficients, because both extents are in degrees and their
    // centres are used as they are.
    const auto satellite = create<IGeodataXform>(CLSID_RPCXform);
    const auto degrees = spatialReference(4326);
    // The centres lie three degrees apart across the 180th meridian. A plain mean of their
    // longitudes would be 0.75, on the other side of the globe.
    const auto west = makeEnvelope(179, 10, 179.5, 11, degrees.get()), east = makeEnvelope(-178, 10, -177.5, 11, degrees.get());
    ComPtr<ISpatialReference> between;
    ASSERT_EQ(CameraUtil::CreateStereoSpatialReferenceUTM(satellite.get(), west.get(), satellite.get(), east.get(), &between), S_OK);
    EXPECT_TRUE(areEqual(between, spatialReference(32601))) << "the short way over the 180-degree line";
    const auto frame = create<IGeodataXform>(CLSID_FrameXform);
    // The extents are the same as before, so only the kind of transformation can cause this
    // failure.
    EXPECT_EQ(CameraUtil::CreateStereoSpatialReferenceUTM(frame.get(), west.get(), frame.get(), east.get(), &none), E_INVALIDARG);
}

}
