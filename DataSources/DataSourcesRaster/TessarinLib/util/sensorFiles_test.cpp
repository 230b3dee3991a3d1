#include <cmath>
#include <fstream>
#include <gtest/gtest.h>
#include "Modules/testing/testing.h"
#include "util/Create.h"
#include "util/OrientationAngles.h"
#include "util/SensorModelFiles.h"
#include "util/WorldFiles.h"

using namespace testing_support;

namespace {
String text(const std::filesystem::path& path) { return String(path.c_str()); }

std::string coefficients(IGeodataXform* xform, bool forward) {  // of a transform of first order: what (0, 0), (1, 0) and (0, 1) become
    WKSPoint points[] = {{0, 0}, {1, 0}, {0, 1}};
    if (FAILED(query<ITransformation>(xform)->TransformPointsFF(forward ? norvTransformForward : norvTransformReverse, 3, &points[0].x, &points[0].x))) return "fails";
    std::ostringstream out;
    const auto& [origin, right, up] = points;
    out << origin.x << ' ' << right.x - origin.x << ' ' << up.x - origin.x << ", " << origin.y << ' ' << right.y - origin.y << ' ' << up.y - origin.y;
    return out.str();
}
}

TEST(SensorFiles, RationalCoefficients) {
    const TemporaryFolder folder;
    {
        std::ofstream file(folder / "a.RPB");
        file << "satId = \"QB02\";\nbandId = \"P\";\nIMAGE\n\terrBias = 1.5;\n\terrRand = 0.2;\n\tlineOffset = 100;\n\tsampOffset = 200;\n";
        for (const char* name : {"latOffset", "longOffset", "heightOffset", "lineScale", "sampScale", "latScale", "longScale", "heightScale"}) file << '\t' << name << " = 5;\n";
        int value = 0;
        for (const char* name : {"lineNumCoef", "lineDenCoef", "sampNumCoef", "sampDenCoef"}) {
            file << '\t' << name << " = (\n";
            for (int i = 0; i < 20; ++i) file << "\t\t\t" << ++value << (i < 19 ? ",\n" : ");\n");
        }
        file << "END_GROUP = IMAGE\nEND;\n";
        std::ofstream broken(folder / "b_rpc.txt");
        broken << "\nLINE_OFF: 1\n";
        std::ofstream plain(folder / "c_rpc.txt");
        for (int i = 0; i < 90; ++i) plain << "KEY_" << i << ": " << i + 0.5 << '\n';
    }
    double values[90] = {};
    ASSERT_TRUE(ReadAsciiRPC(text(folder / "a.tif"), values));
    EXPECT_EQ(values[0], 100);
    EXPECT_EQ(values[1], 200);
    EXPECT_EQ(values[9], 5);
    EXPECT_EQ(values[10], 1);
    EXPECT_EQ(values[89], 80);
    EXPECT_FALSE(ReadAsciiRPC(text(folder / "b.tif"), values));
    ASSERT_TRUE(ReadAsciiRPC(text(folder / "c.tif"), values));
    EXPECT_EQ(values[89], 89.5);
    EXPECT_FALSE(ReadAsciiRPC(text(folder / "none.tif"), values));
}

TEST(SensorFiles, PolynomialsAndTheirInverse) {
    ComPtr<IPolynomialXform> xform;
    ASSERT_EQ(CreatePolynomialXform(-50, 0.5, 0, 250, 0, -0.5, norvTransformReverse, &xform), S_OK);
    EXPECT_EQ(coefficients(query<IGeodataXform>(xform).get(), true), "100 2 0, 500 0 2");
    EXPECT_EQ(coefficients(query<IGeodataXform>(xform).get(), false), "-50 0.5 0, -250 0 0.5");
}

TEST(SensorFiles, SatelliteAzimuth) {
    const TemporaryFolder folder;
    std::ofstream(folder / "a.IMD") << "version = \"R\";\nmeanSatAz = 123.4;\n";
    double azimuth = 0;
    ASSERT_EQ(ReadSatelliteAzimuth(text(folder / "a.IMD"), &azimuth), S_OK);
    EXPECT_DOUBLE_EQ(azimuth, 123.4);
}

TEST(WorldFiles, Names) {
    const TemporaryFolder folder;
    std::ofstream(folder / "seen.jpw") << '1';
    const struct { const char* raster; const wchar_t* extension; } cases[] = {
        {"seen.JPG", L".jpw"}, {"other.JPG", L".JGw"}, {"image.tiff", L".tfw"}, {"image.a", L".aw"}};
    for (const auto& [raster, extension] : cases) EXPECT_EQ(CreateWorldFileExtension(FileSystemPath(text(folder / raster))), extension) << raster;
}

TEST(WorldFiles, ReplaceWhatWasThere) {
    const TemporaryFolder folder;
    const auto path = folder / "image.tif";
    const auto dataset = makeFile(path, {.columns = 100, .rows = 50, .cellSize = 10, .wkid = 32633});
    std::ofstream(folder / "image.tfw") << "something old that is much longer than what a world file holds, and so on, and so on";
    const auto identity = createObject<IGeodataXform>(CLSID_IdentityXform);
    ASSERT_EQ(CreateWorldFile(dataset.get(), identity.get(), false), S_OK);
    std::ifstream file(folder / "image.tfw", std::ios::binary);
    const std::string content{std::istreambuf_iterator<char>(file), {}};
    EXPECT_EQ(content, "10\r\n0\r\n-0\r\n-10\r\n5\r\n495\r\n");
}
