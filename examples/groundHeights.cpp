// From a laser point cloud: an elevation model of the ground without trees and houses, and its hillshade.
//     groundHeights [points.las [cell size]]     LAS, not compressed; without a path: a generated wooded hill
#include <algorithm>
#include <random>
#include "sample.h"

// The extent of the points, expanded to whole cells. The LAS header contains it from byte 179 on: the largest and smallest x, then y.
ComPtr<IEnvelope> extentOf(const fs::path& path, double cell) {
    double bounds[4] = {};
    std::ifstream file(path, std::ios::binary);
    if (!file.seekg(179).read(reinterpret_cast<char*>(bounds), sizeof bounds)) throw std::runtime_error(path.string() + " cannot be read");
    return makeEnvelope(std::floor(bounds[1] / cell) * cell, std::floor(bounds[3] / cell) * cell, std::ceil(bounds[0] / cell) * cell,
                        std::ceil(bounds[2] / cell) * cell);
}

ComPtr<IRaster> makeGround(const fs::path& points, double cell, const fs::path& folder) {
    // Ground detection stores the class of each point in the file, so it works on a copy.
    const fs::path copy = folder / "classified.las";
    fs::copy_file(points, copy);
    fs::permissions(copy, fs::perms::owner_write, fs::perm_options::add);
    const auto cloud = create<IPointCloud>(CLSID_PointCloud);
    if (FAILED(cloud->Open(BString(String(copy.c_str())), 0, nullptr)))
        throw std::runtime_error(points.string() + " is not an uncompressed LAS file");
    constexpr double tolerance = 0.5;  // in the unit of the heights: points higher above the bare ground are trees or houses
    constexpr int32_t method = 0;      // 2 if steep hills would lose their tops
    check(need<IGroundDetection>(cloud)->DetectGround(nullptr, nullptr, 0, method, VARIANT_FALSE, tolerance, VARIANT_FALSE, nullptr));

    // Every cell of the extent gets a height, even where there are no points. The zeros are for reserved parameters.
    ComPtr<IUnknown> ground;
    const auto options = create<IPropertySet>(CLSID_PropertySet);
    check(options->SetProperty(L"path"_bstr, Variant(String(copy.c_str()))));
    check(create<IPointCloudToRaster>(CLSID_PointCloudToRaster)
              ->Run(BString(String((folder / "ground.tif").c_str())), nullptr, options.get(), cell, cell, 0, 0, 0,
                    extentOf(points, cell).get(), 0, VARIANT_FALSE, L"NATURAL_NEIGHBOR"_bstr, 0, nullptr, &ground));
    return fullRaster(ground);
}

// A hillshade: the sun is in the north-west, 45 degrees high. The ground was computed in memory, so it fits there as a whole.
void shade(const ComPtr<IRaster>& ground, double cell, const fs::path& path) {
    const RasterSize size = sizeOf(ground);
    const auto block = readBlock(ground, 0, 0, size.columns, size.rows);
    const PixelPlane heights = planeOf(block.get(), 0);
    const auto heightAt = [&](int32_t column, int32_t row) {  // outside the raster: the height at its edge
        column = std::clamp(column, 0, size.columns - 1);
        return heights.as<float>()[size_t(std::clamp(row, 0, size.rows - 1)) * size_t(size.columns) + size_t(column)];
    };
    check(need<IRasterProps>(ground)->put_PixelType(rstPixelU8));
    setPixels(fullRaster(save(ground, path)), [&](int32_t column, int32_t row, int32_t) {
        const double east = (heightAt(column + 1, row) - heightAt(column - 1, row)) / (2 * cell);  // slopes
        const double north = (heightAt(column, row - 1) - heightAt(column, row + 1)) / (2 * cell);
        return 255 * std::max(0.0, (east / 2 - north / 2 + M_SQRT1_2) / std::sqrt(1 + east * east + north * north));
    });
    const auto [lowest, highest] = std::minmax_element(heights.as<float>(), heights.as<float>() + heights.count());
    std::printf("ground heights from %.1f to %.1f\n", *lowest, *highest);
}

// A hill from 500 to 530 m with trees 15 m high, one in each square of 10 m. Some of the laser pulses pass through their crowns.
fs::path makeSampleCloud(const fs::path& path) {
    const auto cloud = create<IPointCloud>(CLSID_PointCloud);
    const auto options = create<IPropertySet>(CLSID_PropertySet);
    BString reference;
    int32_t length = 0;
    check(need<ISpatialReferenceExport>(referenceOf(32633))->Export(&reference, &length));
    check(options->SetProperty(L"Srs"_bstr, Variant(static_cast<const wchar_t*>(reference))));
    check(options->SetProperty(L"XOffset"_bstr, Variant(500000.0)));  // coordinates are stored relative to this point
    check(options->SetProperty(L"YOffset"_bstr, Variant(5200000.0)));
    check(cloud->Open(BString(String(path.c_str())), 1, options.get()));
    std::mt19937 random(1);
    std::vector<WKSPointZ> points(60000);
    for (WKSPointZ& point : points) {
        const double x = random() % 30000 / 100.0, y = random() % 20000 / 100.0;
        const double fromTree = std::hypot(std::fmod(x, 10) - 5, std::fmod(y, 10) - 5);
        const double tree = fromTree < 3 && random() % 4 ? 15 - fromTree * 2 : 0;
        point = {500000 + x, 5200000 + y, 500 + 30 * std::exp(-(std::pow(x - 150, 2) + std::pow(y - 100, 2)) / 8000) + tree};
    }
    check(cloud->Write(int32_t(points.size()), &points[0].x, nullptr, nullptr, nullptr));
    check(cloud->Close(VARIANT_TRUE));
    return path;
}

int main(int count, char** arguments) {
    try {
        const ResultFolder results("groundHeights");
        const double cell = count > 2 ? numberOf(arguments[2]) : 1;
        const fs::path points = count > 1 ? fs::path(arguments[1]) : makeSampleCloud(results.path / "points.las");
        shade(makeGround(points, cell, results.path), cell, results.path / "shaded.tif");
        std::printf("classified.las, ground.tif and shaded.tif are in %s\n", results.path.c_str());
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "groundHeights: %s\n", error.what());
        return 1;
    }
}
