/*
 * Checks the readers of text files that accompany satellite images, the angles to north and to the
 * top that a camera model gives, and the writing of world files. The file tests write small inputs
 * to a temporary folder and close them before they call a reader. ReadAsciiRPC and ReadAsciiGCP
 * are given the path of a raster that is not there and find the text file beside it by its name.
 * The camera tests centre a frame transform on the image and turn it by a known angle, so the
 * expected angles follow from the rotation.
 */
#include <fstream>
#include <gtest/gtest.h>
#include "Modules/testing/testing.h"
#include "paths/FileAdapter.h"
#include "util/OrientationAngles.h"
#include "util/SensorModelFiles.h"
#include "util/SensorTransforms.h"
#include "util/WorldFiles.h"

inline namespace tessarin {

using namespace testing_support;

namespace {
String text(const std::filesystem::path& path) { return String(path.c_str()); }

std::string coefficients(IGeodataXform* xform, bool forward) {  // of a transform of first order: what (0, 0), (1, 0) and (0, 1) become
    // The images of these three points are enough for a transform of first order: the first gives
    // the constants, and the differences to the other two give the factors of x and of y.
    WKSPoint points[] = {{0, 0}, {1, 0}, {0, 1}};
    if (FAILED(query<ITransformation>(xform)->TransformPointsFF(forward ? norvTransformForward : norvTransformReverse, 3, &points[0].x,
                                                                &points[0].x)))
        return "fails";
    std::ostringstream out;
    // The names refer to the array itself, which the call above has overwritten with the
    // transformed points.
    const auto& [origin, right, up] = points;
    out << origin.x << ' ' << right.x - origin.x << ' ' << up.x - origin.x << ", " << origin.y << ' ' << right.y - origin.y << ' '
        << up.y - origin.y;
    return out.str();
}
}

TEST(SensorFiles, RationalCoefficients) {
    const TemporaryFolder folder;
    {
        // The three streams live in this inner block, so they are flushed and closed before the
        // first read below.
        std::ofstream file(folder / "a.RPB");
        // errBias and errRand come first in the file but take no place in the result: values[0] is
        // lineOffset and values[1] is sampOffset.
        file << "satId = \"QB02\";\nbandId = \"P\";\nIMAGE\n\terrBias = 1.5;\n\terrRand = 0.2;\n\tlineOffset = 100;\n\tsampOffset = 200;\n";
        for (const char* name :
             {"latOffset", "longOffset", "heightOffset", "lineScale", "sampScale", "latScale", "longScale", "heightScale"})
            file << '\t' << name << " = 5;\n";
        // The count runs on through the four lists, so they hold 1 to 80. They follow the ten
        // offsets and scales and fill values[10] to values[89].
        int value = 0;
        for (const char* name : {"lineNumCoef", "lineDenCoef", "sampNumCoef", "sampDenCoef"}) {
            file << '\t' << name << " = (\n";
            for (int i = 0; i < 20; ++i) file << "\t\t\t" << ++value << (i < 19 ? ",\n" : ");\n");
        }
        file << "END_GROUP = IMAGE\nEND;\n";
        std::ofstream broken(folder / "b_rpc.txt");
        broken << "\nLINE_OFF: 1\n";
        // These keys have no meaning, so the numbers have to be taken in the order of the lines:
        // the last, KEY_89, gives 89.5.
        std::ofstream plain(folder / "c_RPC.TXT");
        for (int i = 0; i < 90; ++i) plain << "KEY_" << i << ": " << i + 0.5 << '\n';
    }
    double values[90] = {};
    ASSERT_TRUE(ReadAsciiRPC(text(folder / "a.tif"), values));
    EXPECT_EQ(values[0], 100);
    EXPECT_EQ(values[1], 200);
    EXPECT_EQ(values[9], 5);
    EXPECT_EQ(values[10], 1);
    EXPECT_EQ(values[89], 80);
    // One number out of ninety is not enough, so the file is refused.
    EXPECT_FALSE(ReadAsciiRPC(text(folder / "b.tif"), values));
    ASSERT_TRUE(ReadAsciiRPC(text(folder / "c.tif"), values));
    EXPECT_EQ(values[89], 89.5);
    EXPECT_FALSE(ReadAsciiRPC(text(folder / "none.tif"), values));
}

// The last group of bands is used if it is complete.
TEST(SensorFiles, CornersOfBands) {
    const TemporaryFolder folder;
    // The first group has twelve corners in both passes; the second has twelve, then eleven.
    // Opening the stream again truncates the file of the pass before.
    for (const int count : {12, 11}) {
        std::ofstream file(folder / "a.imd");
        file << "version = \"R\";\n";
        for (const int first : {0, 100}) {
            file << "BEGIN_GROUP = BAND_P\n";
            // The numbers have a decimal comma: "100,5" must be read as 100.5. The first group
            // starts at 0,5 and the last at 100,5, which tells them apart.
            for (int i = 0; i < (first ? count : 12); ++i) file << "\tcorner" << i << " = " << first + i << ",5;\n";
            file << "END_GROUP\n";
        }
        file.close();
        double values[12] = {};
        EXPECT_EQ(ReadAsciiGCP(text(folder / "a.tif"), values), count == 12);
        // This holds for the incomplete group too: the result is false, but the array already has
        // values of the last group. Callers must go by the result, not by the array.
        EXPECT_EQ(values[0], 100.5);
    }
    double none[12];
    EXPECT_FALSE(ReadAsciiGCP(text(folder / "b.tif"), none));
}

TEST(SensorFiles, PolynomialsAndTheirInverse) {
    ComPtr<IPolynomialXform> xform;
    // The coefficients are given for the reverse direction, x' = -50 + 0.5 x, and the forward one
    // must be derived: x = 100 + 2 x'. The terms of y change sign on the way in: 250 and -0.5 come
    // back as -250 and 0.5, whose inverse is 500 and 2.
    ASSERT_EQ(CreatePolynomialXform(-50, 0.5, 0, 250, 0, -0.5, norvTransformReverse, &xform), S_OK);
    EXPECT_EQ(coefficients(query<IGeodataXform>(xform).get(), true), "100 2 0, 500 0 2");
    EXPECT_EQ(coefficients(query<IGeodataXform>(xform).get(), false), "-50 0.5 0, -250 0 0.5");
}

TEST(SensorFiles, SatelliteAzimuth) {
    const TemporaryFolder folder;
    // The stream is a temporary that is destroyed at the end of the statement, so the file is
    // complete when it is read. This reader takes the path of the text file itself.
    std::ofstream(folder / "a.IMD") << "version = \"R\";\nmeanSatAz = 123.4;\n";
    double azimuth = 0;
    ASSERT_EQ(ReadSatelliteAzimuth(text(folder / "a.IMD"), &azimuth), S_OK);
    EXPECT_DOUBLE_EQ(azimuth, 123.4);
}

// A camera that is tilted sideways by ten degrees, and rotated about its axis.
TEST(SensorFiles, NorthAndTopOfPhotographs) {
    ComPtr<IPolynomialXform> interior;
    // Column 4999.5 gives -49995 + 10 * 4999.5 = 0, and 3999.5 rows down gives 39995 - 10 * 3999.5
    // = 0, so the axis of the camera meets the middle of 10000 x 8000 pixels.
    ASSERT_EQ(CreatePolynomialXform(-49995, 10, 0, 39995, 0, -10, norvTransformForward, &interior), S_OK);
    const auto map = spatialReference(32632);
    const auto position = makePoint(500000, 5000000, map.get());
    position->put_Z(1200);
    // Turning the camera by 90 degrees adds 90 to both angles, and the top stays 90 below north.
    const struct { double turned, north, top; } cases[] = {{0, 0, -90}, {90, 90, 0}};
    for (const auto& c : cases) {
        const auto camera = create<IFrameXform>(CLSID_FrameXform);
        camera->putref_CameraPosition(position.get());
        camera->put_FocalLength(100000);
        camera->putref_InteriorOrientation(interior.get());
        camera->SetOmegaPhiKappa(0, 10, c.turned, VARIANT_TRUE);
        // The camera is at 1200, thus 1000 above the ground. Elevation data and the geoid
        // correction are switched off below, so that this constant height counts.
        camera->put_GroundHeight(200);
        const auto xform = query<IGeodataXform>(camera);
        xform->putref_SpatialReference(map.get());
        query<IRasterXform>(camera)->put_ApplyDEM(VARIANT_FALSE);
        query<ISensorXform>(camera)->put_CorrectGeoid(VARIANT_FALSE);
        const auto system = create<IImageCoordinateSystem>(CLSID_ImageCoordinateSystem);
        // Whole coordinates are the centres of pixels, and rows run downwards from 0 to -7999,
        // hence the edges at halves.
        ASSERT_EQ(system->Define(xform.get(), makeEnvelope(-0.5, -7999.5, 9999.5, 0.5).get(), makePnt(1, 1).get()), S_OK);
        const auto reference = query<ISpatialReference>(system);
        const auto cells = query<IRasterProps>(makeRaster());
        double northOfPoint = -1;
        EXPECT_EQ(RasterUtil::GetNorthAngle(cells.get(), reference.get(), position.get(), &northOfPoint), S_OK);
        EXPECT_NEAR(northOfPoint, c.north, 0.1);
        const auto centre = makeEnvelope(4989.5, -4009.5, 5009.5, -3989.5, reference.get());
        // Without an extent, the answer must be the same as for 20 x 20 pixels around the centre,
        // (4999.5, -3999.5).
        for (IEnvelope* extent : {static_cast<IEnvelope*>(nullptr), centre.get()}) {
            // Starting at -1, which is outside the tolerance of each expected value, shows an
            // output that was not set.
            double north = -1, top = -1;
            EXPECT_EQ(RasterUtil::GetNorthAngle(reference.get(), extent, &north), S_OK);
            EXPECT_EQ(RasterUtil::GetTopAngle(reference.get(), extent, &top), S_OK);
            EXPECT_NEAR(north, c.north, 0.1);
            EXPECT_NEAR(top, c.top, 0.1);
        }
    }
}

TEST(SensorFiles, TopOfADatasetComesFromItsSensorModel) {
    ComPtr<IPolynomialXform> interior;  // 100 x 80 pixels of a millimetre
    // The axis is in the middle again: -49500 + 1000 * 49.5 = 0 and 39500 - 1000 * 39.5 = 0.
    ASSERT_EQ(CreatePolynomialXform(-49500, 1000, 0, 39500, 0, -1000, norvTransformForward, &interior), S_OK);
    const auto map = spatialReference(32632);
    const auto position = makePoint(500000, 5000000, map.get());
    position->put_Z(1200);
    const auto camera = create<IFrameXform>(CLSID_FrameXform);
    camera->putref_CameraPosition(position.get());
    camera->put_FocalLength(100000);
    camera->putref_InteriorOrientation(interior.get());
    camera->SetOmegaPhiKappa(0, 10, 90, VARIANT_TRUE);
    camera->put_GroundHeight(200);
    const auto xform = query<IGeodataXform>(camera);
    xform->putref_SpatialReference(map.get());
    query<IRasterXform>(camera)->put_ApplyDEM(VARIANT_FALSE);
    query<ISensorXform>(camera)->put_CorrectGeoid(VARIANT_FALSE);
    const auto dataset = makeDataset({.columns = 100, .rows = 80, .left = -0.5, .bottom = -79.5});
    ASSERT_EQ(need<IGeoDatasetSchemaEdit2>(dataset)->AlterGeodataXform(xform.get()), S_OK);
    double top = -1;
    EXPECT_EQ(RasterUtil::GetTopAngle(dataset.get(), nullptr, &top), S_OK);
    EXPECT_NEAR(top, 0, 1);
    // A dataset that was given no sensor model has no top; that is S_FALSE, not an error.
    EXPECT_EQ(RasterUtil::GetTopAngle(makeDataset().get(), nullptr, &top), S_FALSE);

    struct Mosaic : ComObject<Mosaic, IMosaicDataset, IMosaicItemSelector> {
        ComPtr<IUnknown> item;
        HRESULT get_Catalog(IUnknown**) override { return E_NOTIMPL; }
        HRESULT get_ItemSelector(IUnknown** selector) override { return query<IUnknown>(ComPtr(this)).copyTo(selector); }
        HRESULT get_FirstItem(BSTR, IUnknown** first) override { return item.copyTo(first); }
    };
    const auto mosaic = makeObject<Mosaic>();
    // No item and an item without a camera both count as no; the dataset altered above, with its
    // frame transform, counts as yes.
    EXPECT_FALSE(ContainFrameImages(mosaic.get()));
    mosaic->item = makeDataset();
    EXPECT_FALSE(ContainFrameImages(mosaic.get()));
    mosaic->item = dataset;
    EXPECT_TRUE(ContainFrameImages(mosaic.get()));
}

TEST(WorldFiles, Names) {
    const TemporaryFolder folder;
    std::ofstream(folder / "seen.jpw") << '1';
    // An existing world file decides the name, as for seen.JPG. Otherwise it is the first and last
    // letter of the extension in their own case, and a w: JPG gives JGw, tiff gives tfw, and a
    // single letter gives aw.
    const struct { const char* raster; const wchar_t* extension; } cases[] = {
        {"seen.JPG", L".jpw"}, {"other.JPG", L".JGw"}, {"image.tiff", L".tfw"}, {"image.a", L".aw"}};
    for (const auto& [raster, extension] : cases)
        EXPECT_EQ(CreateWorldFileExtension(FileSystemPath(text(folder / raster))), extension) << raster;
}

TEST(WorldFiles, ReplaceWhatWasThere) {
    const TemporaryFolder folder;
    const auto path = folder / "image.tif";
    const auto dataset = makeFile(path, {.columns = 100, .rows = 50, .cellSize = 10, .wkid = 32633});
    // The old text is longer than the new one, so a file that is overwritten but not truncated
    // would keep a tail and fail the comparison.
    std::ofstream(folder / "image.tfw") << "something old that is much longer than what a world file holds, and so on, and so on";
    const auto identity = createObject<IGeodataXform>(CLSID_IdentityXform);
    ASSERT_EQ(CreateWorldFile(dataset.get(), identity.get(), false), S_OK);
    std::ifstream file(folder / "image.tfw", std::ios::binary);
    const std::string content{std::istreambuf_iterator<char>(file), {}};
    // The last two lines are the centre of the upper left cell: 10 / 2 = 5, and 50 * 10 - 5 = 495.
    // Binary mode above keeps the line ends as they were written.
    EXPECT_EQ(content, "10\r\n0\r\n-0\r\n-10\r\n5\r\n495\r\n");

    // The path is in GDAL's memory file system, which a standard stream cannot read, so the text
    // is fetched with GetTextBuffer.
    ASSERT_EQ(CreateWorldFile(makeFile("/vsimem/world/image.tif", {.columns = 100, .rows = 50, .cellSize = 10}).get(), identity.get(),
                              false),
              S_OK);
    std::istringstream text;
    ASSERT_EQ(RasterUtil::GetTextBuffer(L"/vsimem/world/image.tfw", text), S_OK);
    EXPECT_EQ(text.str(), content);
}

}
