// Projects all rasters of a folder to one spatial reference, several at once. The results have pyramids, for fast display at any scale.
//     projectFolder [folder [code]]     code: an EPSG code; 3857 (web maps) by default
#include <atomic>
#include "sample.h"

// Lists the names of the rasters, without opening them.
std::vector<std::string> rastersIn(const fs::path& folder) {
    std::vector<std::string> rasters;
    ComPtr<IEnumDatasetName> names;
    check(openFolder(fs::canonical(folder))->get_DatasetNames(norvDatasetTypeRaster, &names));
    for (ComPtr<IDatasetName> name; names->Next(&name) == S_OK;) {
        BString text;
        check(name->get_Name(&text));
        rasters.push_back(String(text).ToUtf8());
    }
    return rasters;
}

// Returns the cell size of the result.
double project(const fs::path& path, int32_t code, const fs::path& result) {
    const auto raster = fullRaster(openRaster(path));
    if (!isOnMap(raster)) throw std::runtime_error("it has no spatial reference");
    // Cloud-optimised GeoTIFFs contain their pyramid.
    const auto output = fullRaster(save(projected(raster, referenceOf(code)), result, L"COG"));

    ComPtr<IPnt> size;
    double width = 0;
    check(need<IRasterProps>(output)->MeanCellSize(&size));
    check(size->get_X(&width));
    return width;
}

fs::path makeSampleFolder(const fs::path& folder) {  // three adjacent scenes, each in another spatial reference
    const auto hills = [](int32_t column, int32_t row, int32_t) { return 900 + 500 * std::sin(column / 47.0) * std::cos(row / 39.0); };
    makeScene(folder / "east.tif", {.left = 300000, .reference = 32634}, hills);
    makeScene(folder / "middle.tif", {}, hills);
    makeScene(folder / "west.tif", {.left = 11, .bottom = 47, .cellSize = 0.0001, .reference = 4326}, hills);
    return folder;
}

int main(int count, char** arguments) {
    try {
        const ResultFolder results("projectFolder");
        const fs::path folder = count > 1 ? fs::path(arguments[1]) : makeSampleFolder(results.path / "scenes");
        const int32_t code = count > 2 ? int32_t(numberOf(arguments[2])) : 3857;
        referenceOf(code);  // an invalid code fails here, not for every raster
        const std::vector<std::string> names = rastersIn(folder);
        if (names.empty()) throw std::runtime_error("no raster was found in " + folder.string());
        std::atomic<size_t> doneCount = 0, failedCount = 0;
        check(runWorkers(int64_t(names.size()), usefulWorkers(), [&](int64_t item, int32_t) {
            const std::string& name = names[size_t(item)];
            try {
                const double cell = project(folder / name, code, results.path / (name + ".projected.tif"));
                std::printf("%zu of %zu: %s, now in cells of %.6g\n", ++doneCount, names.size(), name.c_str(), cell);
            } catch (const std::exception& error) {  // continue with the others
                ++failedCount;
                std::printf("%zu of %zu: %s failed: %s\n", ++doneCount, names.size(), name.c_str(), error.what());
            }
            return S_OK;
        }));
        std::printf("%zu rasters are in %s\n", doneCount - failedCount, results.path.c_str());
        return failedCount > 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "projectFolder: %s\n", error.what());
        return 1;
    }
}
