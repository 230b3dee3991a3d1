#include <cmath>
#include <csignal>
#include <cstring>
#include <fstream>
#include <random>
#include <sys/resource.h>
#include <gmock/gmock.h>
#include "Modules/testing/testing.h"
#include "pixelops/pixelops.h"

inline namespace tessarin {

using namespace testing_support;
using testing::Each;
using testing::ElementsAre;
namespace fs = std::filesystem;

namespace {

BString text(const fs::path& path) { return BString(String(path.c_str())); }

std::string bytesOf(const fs::path& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}
template <class T> T at(const std::string& bytes, size_t offset) {
    T value;
    std::memcpy(&value, bytes.data() + offset, sizeof(T));
    return value;
}
std::vector<int> classesOf(const fs::path& path) {
    const std::string bytes = bytesOf(path);
    std::vector<int> classes;
    for (size_t point = at<uint32_t>(bytes, 96); point + 20 <= bytes.size(); point += 20) classes.push_back(uint8_t(bytes[point + 15]));
    return classes;
}

HRESULT writeCloud(const fs::path& path, const std::vector<WKSPointZ>& points, int32_t wkid = 32632, double xOffset = 0,
                   double yOffset = 0) {
    const auto cloud = create<IPointCloud>(CLSID_PointCloud);
    const auto options = create<IPropertySet>(CLSID_PropertySet);
    BString reference;
    int32_t length = 0;
    query<ISpatialReferenceExport>(spatialReference(wkid))->Export(&reference, &length);
    options->SetProperty(L"Srs"_bstr, Variant(static_cast<const wchar_t*>(reference)));
    options->SetProperty(L"XOffset"_bstr, Variant(xOffset));
    options->SetProperty(L"YOffset"_bstr, Variant(yOffset));
    if (const HRESULT opened = cloud->Open(text(path), 1, options.get()); opened < 0) return opened;
    cloud->Write(int32_t(points.size()), &points.data()->x, nullptr, nullptr, nullptr);
    return cloud->Close(VARIANT_TRUE);
}

HRESULT detect(const fs::path& path, int32_t method = 0, ITrackCancel* tracker = nullptr, double distance = 3) {
    const auto cloud = create<IPointCloud>(CLSID_PointCloud);
    if (const HRESULT opened = cloud->Open(text(path), 0, nullptr); opened < 0) return opened;
    return query<IGroundDetection>(cloud)->DetectGround(nullptr, nullptr, 0, method, VARIANT_FALSE, distance, VARIANT_FALSE, tracker);
}

HRESULT interpolate(const fs::path& cloud, const fs::path& output, const WKSEnvelope& box, double cell = 1) {
    const auto options = create<IPropertySet>(CLSID_PropertySet);
    options->SetProperty(L"path"_bstr, Variant(static_cast<const wchar_t*>(text(cloud))));
    ComPtr<IUnknown> result;
    return create<IPointCloudToRaster>(CLSID_PointCloudToRaster)
        ->Run(text(output), nullptr, options.get(), cell, cell, 0, 0, 5.0, makeEnvelope(box.xmin, box.ymin, box.xmax, box.ymax).get(), 0,
              VARIANT_TRUE, L"NATURAL_NEIGHBOR"_bstr, 23, nullptr, &result);
}

using Heights = std::function<double(int32_t column, int32_t row)>;

class PointCloud : public testing::Test {
protected:
    // Height differences between the terrain derived from a surface and the ground, the best cells first.
    std::vector<double> errors(int32_t columns, int32_t rows, double cell, const Heights& surface, const Heights& ground) {
        fs::remove(terrain);
        const auto raster = makeRaster({.columns = columns,
                                        .rows = rows,
                                        .type = rstPixelF32,
                                        .left = 10,
                                        .bottom = 20,
                                        .cellSize = cell,
                                        .wkid = wkid,
                                        .value = [&](int32_t column, int32_t row, int32_t) { return surface(column, row); }});
        EXPECT_EQ(DTMUtil::DSMToDTM(raster.get(), text(terrain), nullptr, nullptr), S_OK);
        std::vector<double> heights = readPixels(fullRaster(openDataset(terrain).get()).get());
        heights.resize(size_t(columns) * size_t(rows), NAN);
        for (size_t i = 0; i < heights.size(); ++i) {
            const double error = std::abs(heights[i] - ground(int32_t(i) % columns, int32_t(i) / columns));
            heights[i] = std::isnan(error) ? INFINITY : error;
        }
        std::ranges::sort(heights);
        return heights;
    }
    double worstError(int32_t columns, int32_t rows, double cell, const Heights& surface, const Heights& ground) {
        return errors(columns, rows, cell, surface, ground).back();
    }
    // Except for one cell in twenty: at the edges of a site, little shows what is ground.
    double usualError(int32_t columns, int32_t rows, double cell, const Heights& ground) {
        return errors(columns, rows, cell, ground, ground)[size_t(columns) * size_t(rows) * 19 / 20];
    }

    // In cells of 1 from 0 to 300, row by row.
    std::vector<double> interpolated(const std::vector<WKSPointZ>& points) {
        fs::remove(file);
        EXPECT_EQ(writeCloud(file, points), S_OK);
        EXPECT_EQ(detect(file), S_OK);
        EXPECT_EQ(interpolate(file, terrain, {0, 0, 300, 300}), S_OK);
        return readPixels(fullRaster(openDataset(terrain).get()).get());
    }

    TemporaryFolder folder;
    int32_t wkid = 32632;
    const fs::path file = folder / "points.las", terrain = folder / "terrain.tif";
};

TEST_F(PointCloud, IsALasFileOfVersion12) {
    ASSERT_EQ(writeCloud(file, {{500000.5, 5000001.25, 100.001}, {500010, 5000000, -2}, {500005, NAN, 1}}, 32632, 500000, 5000000), S_OK);
    const std::string bytes = bytesOf(file);
    EXPECT_EQ(bytes.substr(0, 4), "LASF");
    EXPECT_EQ(bytes.substr(24, 2), std::string("\1\2"));
    EXPECT_EQ(at<uint16_t>(bytes, 94), 227);
    EXPECT_EQ(bytes[104], 0);
    EXPECT_EQ(at<uint16_t>(bytes, 105), 20);
    EXPECT_EQ(at<uint32_t>(bytes, 107), 2u);
    EXPECT_EQ(at<double>(bytes, 131), 0.001);
    const size_t start = at<uint32_t>(bytes, 96);
    ASSERT_EQ(bytes.size(), start + 40);
    const double bounds[] = {500010, 500000.5, 5000001.25, 5000000, 100.001, -2};
    for (size_t i = 0; i < 6; ++i) EXPECT_NEAR(at<double>(bytes, 179 + i * 8), bounds[i], 1e-9) << i;
    EXPECT_EQ(at<int32_t>(bytes, start), 500);
    EXPECT_EQ(at<int32_t>(bytes, start + 4), 1250);
    EXPECT_EQ(at<int32_t>(bytes, start + 8), 100001);
    EXPECT_NE(bytes.find("UTM zone 32N"), std::string::npos);
}

// Degrees need finer steps than metres: a cell of a second of arc is 0.0003 wide.
TEST_F(PointCloud, KeepsPlacesInDegrees) {
    ASSERT_EQ(writeCloud(file, {{7.1234567, 46, 0}}, 4326, 7, 46), S_OK);
    const std::string bytes = bytesOf(file);
    EXPECT_NEAR(at<int32_t>(bytes, at<uint32_t>(bytes, 96)) * at<double>(bytes, 131), 0.1234567, 1e-9);
}

TEST_F(PointCloud, LeavesNothingHalfWritten) {
    EXPECT_EQ(writeCloud(file, {{1e9, 0, 0}}), E_INVALIDARG);  // further from the offset than millimetres reach
    EXPECT_FALSE(fs::exists(file));
    const auto cloud = create<IPointCloud>(CLSID_PointCloud);
    ASSERT_EQ(cloud->Open(text(file), 1, nullptr), S_OK);
    EXPECT_EQ(cloud->Close(VARIANT_FALSE), S_OK);
    EXPECT_FALSE(fs::exists(file));
    ASSERT_EQ(writeCloud(file, {{1, 2, 3}}), S_OK);
    EXPECT_EQ(writeCloud(file, {}), STG_E_ACCESSDENIED);  // no "Overwrite"
    EXPECT_GT(fs::file_size(file), 227u);
}

TEST_F(PointCloud, ReplacesTheOldOneWhenItIsComplete) {
    ASSERT_EQ(writeCloud(folder / "real.las", {{1, 2, 3}}), S_OK);
    fs::create_symlink("real.las", file);
    const std::string before = bytesOf(file);
    const auto cloud = create<IPointCloud>(CLSID_PointCloud);
    const auto options = create<IPropertySet>(CLSID_PropertySet);
    options->SetProperty(L"Overwrite"_bstr, Variant(true));
    for (const auto& [northing, result] : {std::pair(5e6, E_INVALIDARG), {5.0, S_OK}}) {  // the first one lacks a "YOffset"
        const double point[] = {4, northing, 6};
        ASSERT_EQ(cloud->Open(text(file), 1, options.get()), S_OK);
        EXPECT_EQ(cloud->Write(1, point, nullptr, nullptr, nullptr), result);
        EXPECT_EQ(bytesOf(file), before);
        EXPECT_EQ(cloud->Close(VARIANT_TRUE), result);
        EXPECT_EQ(bytesOf(file) == before, result != S_OK);
    }
    EXPECT_TRUE(fs::is_symlink(file));
    EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), 2);
}

TEST_F(PointCloud, RefusesDamagedFiles) {
    ASSERT_EQ(writeCloud(file, {{1, 2, 3}, {4, 5, 6}}), S_OK);
    const std::string whole = bytesOf(file);
    const auto changed = [&](size_t offset, auto value) {
        std::string bytes = whole;
        std::memcpy(bytes.data() + offset, &value, sizeof value);
        return bytes;
    };
    const struct { const char* fault; std::string bytes; HRESULT result;
    } cases[] = {{"empty", "", E_FAIL},
                 {"a point is missing", whole.substr(0, whole.size() - 1), E_FAIL},
                 {"too many points", changed(107, uint32_t(0xFFFFFFFF)), E_FAIL},
                 {"records of no length", changed(105, uint16_t(0)), E_FAIL},
                 {"records that end before the class", changed(104, uint8_t(6)), E_FAIL},
                 {"no steps", changed(131, 0.0), E_FAIL},
                 {"steps without end", changed(131, 1e308), E_FAIL},
                 {"points before the header's end", changed(96, uint32_t(100)), E_FAIL},
                 {"a description longer than the file", changed(227 + 20, uint16_t(0xFFFF)), E_FAIL},
                 {"compressed", changed(104, uint8_t(128)), E_NOTIMPL}};
    for (const auto& test : cases) {
        std::ofstream(file, std::ios::binary | std::ios::trunc) << test.bytes;
        EXPECT_EQ(detect(file), test.result) << test.fault;
    }
    fs::remove(file);
    EXPECT_EQ(detect(file), STG_E_FILENOTFOUND);
    EXPECT_FALSE(fs::exists(file));
}

// Version 1.4 has a longer header, and the old count of the points may be zero.
TEST_F(PointCloud, CountsPointsIn64Bits) {
    ASSERT_EQ(writeCloud(file, {{1, 2, 3}, {4, 5, 6}}), S_OK);
    std::string bytes = bytesOf(file);
    const auto change = [&](size_t offset, auto value) { std::memcpy(bytes.data() + offset, &value, sizeof value); };
    bytes.insert(227, 375 - 227, '\0');
    change(25, uint8_t(4));
    change(94, uint16_t(375));
    change(96, at<uint32_t>(bytes, 96) + 375 - 227);
    change(107, uint32_t(0));
    for (const auto& [count, result] : {std::pair(uint64_t(2), S_OK), std::pair(~uint64_t(0), E_FAIL)}) {
        change(247, count);
        std::ofstream(file, std::ios::binary | std::ios::trunc) << bytes;
        EXPECT_EQ(detect(file), result) << count;
        EXPECT_THAT(classesOf(file), Each(result == S_OK ? 2 : 0));
    }
}

// From point format 6 on, the class has a byte of its own, after one with flags. All other bytes remain unchanged, also those that a
// producer adds at the end.
TEST_F(PointCloud, ChangesOnlyTheClasses) {
    ASSERT_EQ(writeCloud(file, {{0, 0, 10}, {8, 0, 10}, {0, 8, 10}}), S_OK);
    const std::string written = bytesOf(file);
    const size_t start = at<uint32_t>(written, 96);
    std::string bytes = written.substr(0, start);
    bytes[104] = 6;
    bytes[105] = 33;
    for (size_t point = start; point < written.size(); point += 20) bytes += written.substr(point, 12) + std::string(21, '\xA2');
    std::ofstream(file, std::ios::binary | std::ios::trunc) << bytes;
    EXPECT_EQ(interpolate(file, terrain, {0, 0, 4, 4}), E_FAIL);  // 0xA2 is not the ground's 2
    ASSERT_EQ(detect(file), S_OK);
    for (size_t point = start; point < bytes.size(); point += 33) bytes[point + 16] = 2;
    EXPECT_EQ(bytesOf(file), bytes);
}

// A slope with a house and a tree: objects on it are not ground, whatever the slope's height.
TEST_F(PointCloud, FindsTheGround) {
    std::vector<WKSPointZ> points;
    std::vector<int> expected;
    for (int row = 0; row < 60; ++row)
        for (int column = 0; column < 80; ++column) {
            const bool house = row >= 20 && row < 40 && column >= 30 && column < 45, tree = row == 50 && column == 10;
            points.push_back({column + 0.5, row + 0.5, 0.3 * column + (house ? 6 : tree ? 12 : 0)});
            expected.push_back(house || tree ? 1 : 2);
        }
    ASSERT_EQ(writeCloud(file, points), S_OK);
    const auto tracker = makeObject<TrackCancel>();
    tracker->Cancel();
    EXPECT_EQ(detect(file, 0, tracker.get()), E_ABORT);
    EXPECT_THAT(classesOf(file), Each(0));
    for (int32_t method = 0; method < 3; ++method) {
        ASSERT_EQ(detect(file, method), S_OK);
        EXPECT_EQ(classesOf(file), expected) << method;
    }
    EXPECT_EQ(detect(file, 3), E_INVALIDARG);
}

TEST_F(PointCloud, BecomesARaster) {
    // Three ground points off the cells' centres on the plane z = 10 + x / 10 + y / 5.
    ASSERT_EQ(writeCloud(file, {{0, 0, 10}, {8, 0, 10.8}, {0, 8, 11.6}}), S_OK);
    EXPECT_EQ(interpolate(file, folder / "none.tif", {0, 0, 4, 4}), E_FAIL);  // no point is classified yet
    ASSERT_EQ(detect(file, 2), S_OK);
    ASSERT_THAT(classesOf(file), Each(2));
    ASSERT_EQ(interpolate(file, folder / "ground.tif", {0, 0, 4, 2}), S_OK);
    const auto dataset = openDataset(folder / "ground.tif");
    EXPECT_EQ(pixels(dataset.get()), "10.35 10.45 10.55 10.65 / 10.15 10.25 10.35 10.45");
    ComPtr<ISpatialReference> reference;
    int32_t code = 0;
    query<IGeoDataset>(dataset)->get_SpatialReference(&reference);
    reference->get_FactoryCode(&code);
    EXPECT_EQ(code, 32632);
    ASSERT_EQ(interpolate(file, folder / "outside.tif", {-4, -4, 0, 0}, 4), S_OK);
    EXPECT_EQ(pixels(openDataset(folder / "outside.tif").get()), "10");
}

// Keys written by other programs, next to a text about UTM zone 32 that is libLAS's own or is ignored.
TEST_F(PointCloud, LiesOnTheMapThatItsRecordsTell) {
    const struct { bool isByLibLAS; std::vector<std::array<uint16_t, 2>> keys; double x, longitude; } clouds[] = {
        {true, {{1024, 1}, {2048, 4326}, {3072, 32767}}, 500000, 9},     // they only specify that the coordinates are projected
        {true, {{1024, 1}, {3072, 32633}}, 500000, 15},                  // another program has projected it since
        {false, {{1024, 1}, {2048, 4326}, {3072, 32767}}, 500000, NAN},  // not in degrees
        {false, {{1024, 2}, {2048, 4326}, {3072, 32632}}, 10, 10},
        {false, {{1024, 1}, {3072, 26915}, {3076, 9003}}, 500000 * 3937 / 1200.0, -93},  // in feet, by the code of the reference in metres
        {false, {{1024, 1}, {3072, 26993}, {3076, 9002}}, 800000 / 0.3048, -94},
        {false, {{1024, 1}, {3072, 2264}, {3076, 9003}}, 2000000, -79}};  // the reference itself is in feet
    ASSERT_EQ(writeCloud(file, {{0, 0, 10}, {8, 0, 10}, {0, 8, 10}}), S_OK);
    ASSERT_EQ(detect(file, 2), S_OK);
    const std::string written = bytesOf(file);
    for (const auto& [isByLibLAS, keys, x, longitude] : clouds) {
        std::string bytes = written;
        bytes.replace(bytes.find("LASF_Projection"), 15, (isByLibLAS ? "liblas" : "others") + std::string(9, '\0'));
        std::vector<uint16_t> data{1, 1, 0, uint16_t(keys.size())};
        for (const auto& [key, value] : keys) data.insert(data.end(), {key, 0, 1, value});
        const size_t offset = bytes.find("LASF_Projection") + 52;
        const auto length = uint16_t(data.size() * 2);
        const auto start = uint32_t(offset + length);
        bytes.replace(offset, at<uint32_t>(bytes, 96) - offset, reinterpret_cast<const char*>(data.data()), length);
        std::memcpy(&bytes[offset - 34], &length, sizeof length);
        std::memcpy(&bytes[96], &start, sizeof start);
        std::ofstream(file, std::ios::binary | std::ios::trunc) << bytes;

        fs::remove(terrain);
        ASSERT_EQ(interpolate(file, terrain, {0, 0, 4, 4}), S_OK);
        ComPtr<ISpatialReference> reference;
        query<IGeoDataset>(openDataset(terrain))->get_SpatialReference(&reference);
        const auto point = makePoint(x, 0, reference.get());
        double found = NAN, latitude = NAN;
        ASSERT_EQ(point->Project(spatialReference(4326).get()), S_OK);
        if (!query<IUnknownSpatialReference>(reference)) point->QueryCoords(&found, &latitude);
        EXPECT_THAT(found, testing::NanSensitiveDoubleNear(longitude, 1e-4)) << keys.back()[1];
    }
}

// The limit on the size of files replaces a full disk.
TEST_F(PointCloud, KeepsTheOldTerrainWhereTheNewOneDoesNotFit) {
    ASSERT_EQ(writeCloud(file, {{0, 0, 10}, {100, 0, 10}, {0, 100, 10}}), S_OK);
    ASSERT_EQ(detect(file, 2), S_OK);
    ASSERT_EQ(interpolate(file, terrain, {0, 0, 2, 1}), S_OK);
    rlimit old;
    getrlimit(RLIMIT_FSIZE, &old);
    const rlimit full{1000, old.rlim_max};
    const auto previous = std::signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &full);
    const HRESULT result = interpolate(file, terrain, {0, 0, 50, 50});
    setrlimit(RLIMIT_FSIZE, &old);
    std::signal(SIGXFSZ, previous);
    EXPECT_EQ(result, STG_E_MEDIUMFULL);
    EXPECT_EQ(pixels(openDataset(terrain).get()), "10 10");
}

// Bare slopes smaller than the buildings that are looked for.
TEST_F(PointCloud, KeepsTheSlopeOfASmallSite) {
    const struct { int32_t columns, rows; double cell, slope; } cases[] = {{300, 200, 0.1, 0.5}, {700, 500, 0.05, 0.3}};
    for (const auto& [columns, rows, cell, slope] : cases) {
        const auto heightAt = [cell = cell, slope = slope](int32_t column, int32_t) { return 100 + slope * cell * column; };
        EXPECT_LT(worstError(columns, rows, cell, heightAt, heightAt), 1) << slope;
    }
}

// As surfaces are processed: no trace of the houses, one of which is cut by the edge, and the gap in the data is closed.
TEST_F(PointCloud, TurnsASurfaceIntoTerrain) {
    const auto ground = [](int32_t column, int32_t row) { return 100 + 5 * std::sin(column / 20.0) + 0.1 * row; };
    const auto surface = [&](int32_t column, int32_t row) {
        const bool house = row >= 30 && ((column >= 40 && column < 70 && row < 50) || (column >= 126 && row < 68)),
                   hole = column >= 100 && column < 110 && row >= 60 && row < 65;
        return hole ? NAN : ground(column, row) + (house ? 9 : 0);
    };
    EXPECT_LT(worstError(150, 110, 1, surface, ground), 1.5);
    ComPtr<IEnvelope> extent;
    query<IGeoDataset>(openDataset(terrain))->get_Extent(&extent);
    EXPECT_EQ(extentText(extent.get()), "10 20 160 130");
}

// In surfaces derived from photographs, their walls extend over several cells, the lowest of which are hardly above the ground.
TEST_F(PointCloud, HousesLeaveNoBumps) {
    const auto surface = [](int32_t column, int32_t row) {
        const double inside = std::min({column % 40 - 10, row % 40 - 10, 34 - column % 40, 34 - row % 40});
        return 100 + 8 * std::clamp(inside / 4, 0.0, 1.0);
    };
    EXPECT_LT(worstError(200, 160, 1, surface, [](int32_t, int32_t) { return 100; }), 1);
}

// They rise as much from cell to cell as walls do.
TEST_F(PointCloud, KeepsHillsInLargeCells) {
    const auto ground = [](int32_t column, int32_t row) { return 100 + 14 * std::sin(column / 2.0) * std::cos(row / 2.5); };
    EXPECT_LT(worstError(100, 100, 10, ground, ground), 1);
}

// Houses on a slope, in cells of half a metre and of as many degrees.
TEST_F(PointCloud, TerrainIsAsGoodInDegrees) {
    const auto ground = [](int32_t column, int32_t) { return 100 + 0.15 * column; };
    const auto surface = [&](int32_t column, int32_t row) {
        return ground(column, row) + (column % 100 >= 40 && column % 100 < 70 && row % 100 >= 30 && row % 100 < 60 ? 8 : 0);
    };
    const auto nearlyWorst = [&](double cell) { return errors(300, 300, cell, surface, ground)[300 * 300 * 99 / 100]; };
    EXPECT_LT(nearlyWorst(0.5), 0.1);
    wkid = 4326;
    EXPECT_LT(nearlyWorst(0.5 / 111320), 0.1);
}

// Cells of three seconds of arc are 93 m wide, within which mountains rise by far more than half a metre.
TEST_F(PointCloud, KeepsMountainTopsInDegrees) {
    wkid = 4326;
    const auto ground = [](int32_t column, int32_t row) { return 1500 - 300 * std::abs(std::sin(column / 9.0) + std::cos(row / 11.0)); };
    EXPECT_LT(worstError(150, 150, 3 / 3600.0, ground, ground), 1);
}

// Single cells and small squares that lie too low, or hold a number that means none. A ditch is as narrow, and a quarry as deep, but both
// are real.
TEST_F(PointCloud, WrongHeightsAreNoGround) {
    const auto ground = [](int32_t column, int32_t row) {
        const double quarry = std::hypot(column - 125, row - 125);
        return 100 + 2 * std::sin(column / 40.0) - (column == 320 ? 2.5 : 0) - std::clamp(30 - quarry, 0.0, 8.0);
    };
    for (const auto& [width, depth] : {std::pair(1, 7), {4, 7}, {1, 10099}}) {
        const auto surface = [&](int32_t column, int32_t row) {
            return ground(column, row) - (column % 50 < width && row % 50 < width ? depth : 0);
        };
        EXPECT_LT(worstError(400, 240, 0.5, surface, ground), 1) << width << ' ' << depth;
    }
}

// Within a few cells they rise as much as the tops of trees do, and a little further the ground between trees is as low as a wrong height.
TEST_F(PointCloud, HillsHideNoWrongHeights) {
    const auto ground = [](int32_t column, int32_t row) { return 100 + 12 * std::sin(column / 50.0) * std::cos(row / 60.0); };
    std::mt19937 random(3);
    for (const double open : {1.0, 0.25}) {
        const auto surface = [&](int32_t column, int32_t row) {
            const double tree = random() < open * 0x1p32 ? 0 : 4 + 14 * (random() / 0x1p32);
            return ground(column, row) + (column % 40 == 7 && row % 40 == 7 ? -7 : tree);
        };
        EXPECT_LT(worstError(500, 450, 0.5, surface, ground), 1) << open;
    }
}

// A ditch that crosses a narrow site has no more cells than a wrong height may have.
TEST_F(PointCloud, KeepsDitchesOfNarrowSites) {
    const auto ground = [](int32_t column, int32_t) { return 100 - (column % 60 == 30 ? 4 : 0); };
    EXPECT_LT(worstError(200, 20, 0.5, ground, ground), 1);
}

// Nothing but ditches surrounds such fields, with trees beside them.
TEST_F(PointCloud, KeepsFieldsBetweenDitches) {
    for (const double depth : {1.2, 1.5, 1.8}) {
        const auto ground = [&](int32_t column, int32_t row) {
            const double away = std::min(std::abs(std::remainder(column + row, 280)), std::abs(std::remainder(column - row, 280)));
            return 100 - depth * std::clamp((12 - away) / 8, 0.0, 1.0);
        };
        const auto surface = [&](int32_t column, int32_t row) {
            const bool tree = std::abs(std::remainder(column + row - 24, 280)) < 8 && row % 60 >= 30 && row % 60 < 42;
            return ground(column, row) + (tree ? 8 : 0);
        };
        EXPECT_LT(worstError(560, 560, 0.25, surface, ground), 0.5) << depth;
    }
}

// They run down a hill or slant across it, and have flat bottoms or none.
TEST_F(PointCloud, KeepsHillsidesBetweenGullies) {
    for (const double slope : {0.0, 0.1, 0.2, 0.4})
        for (const double slant : {0.0, 0.5})
            for (const double bank : {1, 3}) {
                const auto ground = [&](int32_t column, int32_t row) {
                    const double away = std::abs(std::remainder(column * std::sqrt(1 - slant * slant) + row * slant, 120)) / 4;
                    return 100 + slope * row / 4 - 2 * std::clamp((3 - away) / bank, 0.0, 1.0);
                };
                EXPECT_LT(usualError(480, 400, 0.25, ground), 0.3) << slope << ' ' << slant << ' ' << bank;
            }
}

// Steep as their sides are, the land around them is even.
TEST_F(PointCloud, KeepsDikesAndTheirDitches) {
    const auto ground = [](int32_t column, int32_t row) {
        const double away = std::abs(std::remainder(column + 40 * std::sin(row / 240.0), 480)) / 4;
        return 4 * std::clamp((14 - away) / 12, 0.0, 1.0) - 1.2 * std::clamp((2.5 - std::abs(away - 18)) / 1.2, 0.0, 1.0);
    };
    EXPECT_LT(usualError(640, 580, 0.25, ground), 0.3);
}

// Banks as steep as loose earth lies, with a tree on one and a row of houses beside the other. Their walls are as long as the dikes.
TEST_F(PointCloud, KeepsSteepBanksButNoRowsOfHouses) {
    for (const double cell : {0.5, 1.0, 2.0})
        for (const double slope : {0.4, 0.65}) {
            const auto away = [&](int32_t column) { return std::abs(std::remainder((column + 0.5) * cell - 60, 120)); };
            const auto ground = [&](int32_t column, int32_t) { return 100 + std::clamp(5 - slope * (away(column) - 3), 0.0, 5.0); };
            const auto surface = [&](int32_t column, int32_t row) {
                const double x = column * cell, y = row * cell;
                const bool houses = x >= 110 && x < 122 && y >= 20, tree = std::hypot(x - 63, y - 50) < 2.5;
                return ground(column, row) + (houses ? 7 : tree ? 9 : 0);
            };
            EXPECT_LT(worstError(int32_t(240 / cell), int32_t(200 / cell), cell, surface, ground), 1) << cell << ' ' << slope;
        }
}

// The banks of a canal, with crests of 2 m.
TEST_F(PointCloud, KeepsCanalBanksInCellsOfAMetre) {
    const auto ground = [](int32_t column, int32_t) {
        return 100 + std::clamp(3 - std::abs(std::remainder(column + 0.5, 30)) / 2, 0.0, 2.5);
    };
    EXPECT_LT(worstError(240, 200, 1, ground, ground), 0.5);
}

// In surface models from photographs, rows of solar panels and fruit trees are as long as embankments, with sides as gentle.
TEST_F(PointCloud, RowsOfPanelsAreNoBanks) {
    const auto surface = [](int32_t column, int32_t row) {
        const double away = std::abs(std::remainder(row, 16)) / 2;
        return 100 + (column >= 40 && column < 260 ? std::clamp(2.75 - 1.1 * away, 0.0, 2.0) : 0);
    };
    EXPECT_LT(worstError(300, 240, 0.5, surface, [](int32_t, int32_t) { return 100; }), 1.2);
}

// The stands of a stadium rise gently from its lawn, and end in a wall.
TEST_F(PointCloud, GentleYardsMakeNoBanks) {
    const auto surface = [](int32_t column, int32_t row) {
        const double away = std::hypot(column - 100, row - 100);
        return 100 + (away < 40 ? std::max(0.0, away - 20) / 2 : 0);
    };
    EXPECT_LT(worstError(200, 200, 1, surface, [](int32_t, int32_t) { return 100; }), 2);
}

// The yards between them are as narrow as ditches. Surfaces out of photographs round the walls, whose lower part stays.
TEST_F(PointCloud, HallsAreNoFields) {
    for (const double height : {3, 4, 10}) {
        const auto surface = [&](int32_t column, int32_t row) {
            const double inside = std::min({column % 160 - 32, row % 280 - 32, 160 - column % 160, 280 - row % 280});
            return 100 + height * (0.5 - 0.5 * std::cos(M_PI * std::clamp(inside / 8, 0.0, 1.0)));
        };
        EXPECT_LT(worstError(640, 600, 0.25, surface, [](int32_t, int32_t) { return 100; }), 0.75 * height) << height;
    }
}

// Scattered points leave every third cell empty, on either side of the valleys too.
TEST_F(PointCloud, ValleysBetweenDunesAreNoDitches) {
    std::mt19937 random(3);
    std::vector<WKSPointZ> points(250'000);
    for (WKSPointZ& point : points) {
        const double x = 250 * (random() / 0x1p32), y = 250 * (random() / 0x1p32);
        point = {x, y, 3 * std::abs(std::sin(x / 12 + std::sin(y / 30))) + std::sin(y / 15)};
    }
    ASSERT_EQ(writeCloud(file, points), S_OK);
    ASSERT_EQ(detect(file, 0, nullptr, 0.5), S_OK);
    const std::vector<int> classes = classesOf(file);
    EXPECT_GT(std::count(classes.begin(), classes.end(), 2), 0.95 * 250'000);
}

// A third of the pulses reach the ground of wooded hills as steep as 0.7. The steps of a quarry are 10 m high, and nothing stands on them.
// On a plain, one echo in 50 comes from far below.
TEST_F(PointCloud, TellsTheGroundFromWhatStandsOnIt) {
    std::mt19937 random(3);
    const auto upTo = [&](double most) { return most * random() / 0x1p32; };
    const auto hills = [](double x, double y) { return 15 * std::sin(x / 25) * std::cos(y / 35) + 0.3 * y; };
    const auto quarry = [](double x, double y) { return 10 * std::min(3.0, std::floor(std::hypot(x - 150, y - 150) / 35)); };
    const auto plain = [](double, double) { return 0; };
    const struct { const char* scene; std::function<double(double, double)> ground; double open, low, high;
    } cases[] = {{"wood", hills, 0.33, 4, 20}, {"quarry", quarry, 1, 0, 0}, {"false echoes", plain, 0.98, -9, -9}};
    for (const auto& test : cases) {
        std::vector<WKSPointZ> points;
        std::vector<int> expected;
        for (int i = 0; i < 90'000; ++i) {
            const double x = upTo(300), y = upTo(300);
            expected.push_back(upTo(1) < test.open ? 2 : 1);
            points.push_back({x, y, test.ground(x, y) + (expected.back() == 2 ? 0 : test.low + upTo(test.high - test.low))});
        }
        fs::remove(file);
        ASSERT_EQ(writeCloud(file, points), S_OK);
        ASSERT_EQ(detect(file, 0, nullptr, 0.5), S_OK);
        const std::vector<int> classes = classesOf(file);
        int wrong = 0;
        for (size_t i = 0; i < classes.size(); ++i) wrong += classes[i] != expected[i];
        EXPECT_LT(wrong, 0.03 * 90'000) << test.scene;
    }
}

// Where the ground shows only here and there, it is as narrow and deep as a wrong height. Large cells smooth the tops of the trees.
TEST_F(PointCloud, FindsTheGroundBetweenTrees) {
    const struct { double cell; int32_t spacing, width; } cases[] = {{0.5, 25, 1}, {2, 18, 5}};
    for (const auto& [cell, spacing, width] : cases) {
        const auto ground = [](int32_t column, int32_t row) { return 100 + 0.02 * column + 0.01 * row; };
        const auto surface = [&, spacing = spacing, width = width](int32_t column, int32_t row) {
            const bool open = std::min({column, row, 299 - column, 239 - row}) < 10 || (column % spacing < width && row % spacing < width);
            const double trees = 18 + std::sin(column * 0.7) * std::cos(row * 0.8) + std::sin(column * 0.3 + row * 0.2);
            return ground(column, row) + (open ? 0 : trees);
        };
        EXPECT_LT(worstError(300, 240, cell, surface, ground), 1) << cell;
    }
}

// Their tops are as even as ground, of which one cell in 100 shows.
TEST_F(PointCloud, FindsTheGroundBelowCrops) {
    std::mt19937 random(3);
    const auto surface = [&](int32_t column, int32_t row) {
        return random() < 0.01 * 0x1p32 ? 100 : 103.6 + 0.15 * std::sin(column / 5.0) * std::cos(row / 6.0);
    };
    EXPECT_LT(worstError(300, 240, 0.5, surface, [](int32_t, int32_t) { return 100; }), 1);
}

// Some echoes come from far below a wood, of whose ground little or much shows.
TEST_F(PointCloud, WrongHeightsHideNoGroundBetweenTrees) {
    std::mt19937 random(3);
    const auto upTo = [&](double most) { return most * random() / 0x1p32; };
    const auto treetop = [&] { return 12 + upTo(8); };
    for (const double open : {0.02, 0.5}) {
        std::vector<WKSPointZ> points;
        for (int i = 0; i < 100'000; ++i)
            points.push_back({upTo(300), upTo(300), i < 50 ? -10 - upTo(30) : i < 50 + open * 100'000 ? 0 : treetop()});
        ASSERT_EQ(writeCloud(file, points), S_OK);
        ASSERT_EQ(detect(file), S_OK);
        const std::vector<int> classes = classesOf(file);
        EXPECT_GT(std::count(classes.begin() + 50, classes.begin() + 50 + int(open * 100'000), 2), 0.98 * open * 100'000) << open;
        fs::remove(file);
    }
    for (const double open : {0.08, 0.3})
        for (const double wrong : {0.0, 0.001, 0.002}) {
            const auto surface = [&](int32_t, int32_t) {
                const double kind = upTo(1);
                return kind < wrong ? 90 - upTo(30) : kind < wrong + open ? 100 : 100 + treetop();
            };
            EXPECT_LT(worstError(300, 240, 1, surface, [](int32_t, int32_t) { return 100; }), 1) << open << ' ' << wrong;
        }
}

// Many points are processed tile by tile. This must not be visible in gaps wider than a tile, or outside all points.
TEST_F(PointCloud, FillsWideGapsFromTheirRims) {
    std::mt19937 random(5);
    std::vector<WKSPointZ> all, rims;
    const auto next = [&] { return random() % 300'000 / 1000.0; };
    while (all.size() < 80'000) {
        const WKSPointZ point{next(), next(), next() / 300};
        const double radius = std::hypot(point.x - 150, point.y - 150);
        if (radius < 60 || radius > 140) continue;
        all.push_back(point);
        if (radius < 75 || radius > 125) rims.push_back(point);
    }
    const std::vector<double> heights[] = {interpolated(rims), interpolated(all)};
    for (size_t i = 0; i < heights[0].size(); ++i) {
        const double radius = std::hypot(double(i % 300) - 149.5, double(i / 300) - 149.5);
        const bool measured = radius >= 60 && radius <= 140;
        ASSERT_NEAR(heights[1][i], measured ? heights[1][i] : heights[0][i], 1e-4) << i % 300 << ' ' << i / 300;
    }
}

// Around a scanner, with dense points at the centre. Either half of them is few enough to be processed at once.
TEST_F(PointCloud, HeightsBetweenTilesAreThoseOfAllPoints) {
    std::mt19937 random(5);
    std::vector<WKSPointZ> all(40'000), west, east;
    for (WKSPointZ& point : all) {
        const double angle = random() * (2 * M_PI / 0x1p32), radius = 1 + 139 * std::pow(random() / 0x1p32, 2);
        point = {150 + radius * std::cos(angle), 150 + radius * std::sin(angle), random() / 0x1p32};
        if (point.x < 170) west.push_back(point);
        if (point.x > 130) east.push_back(point);
    }
    const std::vector<double> heights = interpolated(all), halves[] = {interpolated(west), interpolated(east)};
    for (size_t i = 0; i < heights.size(); ++i) {
        if (std::hypot(double(i % 300) - 149.5, double(i / 300) - 149.5) > 100) continue;
        ASSERT_NEAR(heights[i], halves[i % 300 >= 150][i], 1e-4) << i % 300 << ' ' << i / 300;
    }
}

}

}
