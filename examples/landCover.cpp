// Adds names and colours to a land cover raster, and computes the mean height of each class from a second raster.
//     landCover [classes heights]     classes: one band of integers; without paths: two small generated rasters.
//     The result is landCover.tif
#include <map>
#include "pixelops/ArrayElements.h"
#include "sample.h"

struct LandClass {
    const wchar_t* name;
    uint32_t red, green, blue;
};
const std::map<int32_t, LandClass> legend{  // by pixel value, as in many global land cover maps
    {10, {L"trees", 40, 110, 50}}, {20, {L"shrubs", 200, 170, 60}}, {30, {L"grass", 170, 210, 110}}, {40, {L"crops", 230, 200, 120}},
    {50, {L"towns", 200, 60, 50}}, {60, {L"bare", 190, 180, 170}},  {70, {L"snow", 240, 245, 250}},  {80, {L"water", 70, 130, 200}},
    {90, {L"wetland", 110, 170, 170}}, {95, {L"mangroves", 50, 190, 130}}, {100, {L"moss", 210, 215, 180}}};

struct Zone {
    double pixels = 0, measured = 0, sum = 0;  // measured: pixels that have a height
    double mean() const { return measured > 0 ? sum / measured : NAN; }
};

std::map<int32_t, Zone> measure(const ComPtr<IRaster>& classes, const ComPtr<IRaster>& heights) {
    const auto [columns, rows] = sizeOf(classes);
    check(need<IRasterProps>(classes)->put_PixelType(rstPixelS32));  // the pixel types of the blocks, whatever the files have
    check(need<IRasterProps>(heights)->put_PixelType(rstPixelF32));
    check(heights->put_ResampleMethod(rstResampleBilinear));
    putOnGrid(heights, classes);

    std::map<int32_t, Zone> zones;
    constexpr int32_t stripe = 256;  // rows at a time: the rasters may not fit in memory
    for (int32_t row = 0; row < rows; row += stripe) {
        const auto classBlock = readBlock(classes, 0, row, columns, std::min(stripe, rows - row));
        const auto heightBlock = readBlock(heights, 0, row, columns, std::min(stripe, rows - row));
        const PixelPlane values = planeOf(classBlock.get(), 0), metres = planeOf(heightBlock.get(), 0);
        for (size_t pixel = 0; pixel < values.count(); ++pixel) {
            if (!values.isValid(pixel)) continue;
            Zone& zone = zones[values.as<int32_t>()[pixel]];
            ++zone.pixels;
            if (metres.isValid(pixel)) ++zone.measured, zone.sum += metres.as<float>()[pixel];
        }
    }
    return zones;
}

// One row per class, which viewers find by "Value". All fields except "Value" and "Count" are your own.
ComPtr<ITable> describe(const std::map<int32_t, Zone>& zones, bool isLegendRight) {
    const auto table = makeTable(openMemory(), L"classes", {{L"Value", norvFieldInteger},
                                                            {L"Count", norvFieldDouble},
                                                            {L"Class", norvFieldText},
                                                            {L"Height", norvFieldDouble}});
    for (const auto& [value, zone] : zones) {
        const Variant name(isLegendRight ? legend.at(value).name : L"");
        addRow(table, {Variant(value), Variant(zone.pixels), name, zone.measured > 0 ? Variant(zone.mean()) : Variant()});
    }
    return table;
}

ComPtr<IRasterColormap> makeColormap() {
    std::vector<int32_t> colors(size_t(legend.rbegin()->first) + 1);  // indexed by pixel value; red is the lowest byte
    for (const auto& [value, landClass] : legend)
        colors[size_t(value)] = int32_t(0xFF000000 | landClass.blue << 16 | landClass.green << 8 | landClass.red);
    Variant list;
    check(makeArray(colors, list.Out()));
    const auto colormap = create<IRasterColormap>(CLSID_RasterColormap);
    check(colormap->put_Colors(list));
    return colormap;
}

// A lake at 400 m, woods above it, and grass from 600 m on. The heights have larger cells than the classes.
std::vector<fs::path> makeSamples(const fs::path& folder) {
    const auto heightAt = [](double x, double y) { return 400 + std::max(0.0, std::hypot(x - 2000, y - 1500) - 500) / 4; };
    makeScene(folder / "heights.tif", {.columns = 80, .rows = 60, .cellSize = 50},
              [&](int32_t column, int32_t row, int32_t) { return heightAt(column * 50 + 25, row * 50 + 25); });
    makeScene(folder / "classes.tif", {.type = rstPixelU8}, [&](int32_t column, int32_t row, int32_t) {
        const double height = heightAt(column * 10 + 5, row * 10 + 5);
        return height <= 400 ? 80 : height < 600 ? 10 : 30;
    });
    return {folder / "classes.tif", folder / "heights.tif"};
}

int main(int count, char** arguments) {
    try {
        if (count == 2) throw std::runtime_error("a raster of heights is needed");
        const ResultFolder results("landCover");
        const auto paths = count == 1 ? makeSamples(results.path) : std::vector<fs::path>(arguments + 1, arguments + count);
        const auto dataset = openRaster(paths[0]);
        const auto classes = fullRaster(dataset);
        VARIANT_BOOL areIntegers = VARIANT_FALSE;
        check(need<IRasterProps>(classes)->get_IsInteger(&areIntegers));
        if (!areIntegers || bandCountOf(classes) != 1) throw std::runtime_error("the classes must be one band of integers");
        const auto zones = measure(classes, fullRaster(openRaster(paths[1])));
        const auto result = save(dataset, results.path / "landCover.tif", L"TIFF", norvCompressionDeflate);
        // In rasters with other classes, 10 may mean anything: they keep their own colours, and get no names.
        const bool isLegendRight = std::ranges::all_of(zones, [](const auto& zone) { return legend.contains(zone.first); });
        if (isLegendRight) check(need<IRasterDatasetEdit>(result)->AlterColormap(makeColormap().get()));
        check(need<IRasterDatasetEdit>(result)->AlterAttributeTable(describe(zones, isLegendRight).get()));
        check(need<IRasterEdit>(fullRaster(result))->Refresh());  // now all of it is in the file

        for (const auto& [value, zone] : zones) std::printf("class %d: %.0f pixels, mean height %.1f\n", value, zone.pixels, zone.mean());
        std::printf("%s/landCover.tif shows them\n", results.path.c_str());
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "landCover: %s\n", error.what());
        return 1;
    }
}
