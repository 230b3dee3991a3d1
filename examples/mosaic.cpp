// Overlapping scenes as one raster, with the cells and the pixel type of the first. Where several have a pixel, that of the first counts.
//     mosaic [scene scene...]     without paths: three scenes that it makes. The result is mosaic.tif in the current folder
#include "pixelops/mosaicking.h"
#include "sample.h"

// Gives the first scene room for all, on its own map. Whole cells are added to its own, so that its pixels stay as they are.
void makeRoom(const ComPtr<IRaster>& first, const std::vector<ComPtr<IRaster>>& others) {
    const auto grid = need<IRasterProps>(first);
    const auto [columns, rows] = sizeOf(first);
    ComPtr<ISpatialReference> reference;
    check(grid->get_SpatialReference(&reference));
    WKSEnvelope box = boxOf(first);
    const double width = (box.xmax - box.xmin) / columns, height = (box.ymax - box.ymin) / rows;
    const auto roomFor = [](double missing, double cell) { return missing > cell / 1000 ? std::ceil(missing / cell) * cell : 0; };
    for (const auto& raster : others) {
        check(need<IRasterProps>(raster)->put_SpatialReference(reference.get()));
        const WKSEnvelope other = boxOf(raster);
        box.xmin -= roomFor(box.xmin - other.xmin, width);
        box.ymin -= roomFor(box.ymin - other.ymin, height);
        box.xmax += roomFor(other.xmax - box.xmax, width);
        box.ymax += roomFor(other.ymax - box.ymax, height);
    }
    check(grid->put_Extent(makeEnvelope(box.xmin, box.ymin, box.xmax, box.ymax, reference.get()).get()));
    setSize(first, int32_t(std::lround((box.xmax - box.xmin) / width)), int32_t(std::lround((box.ymax - box.ymin) / height)));
}

// Fills what is still missing where the scene lies, in blocks: the mosaic may be larger than the memory.
void add(const ComPtr<IRaster>& scene, const ComPtr<IRaster>& mosaic) {
    constexpr int32_t side = 2048;
    int32_t left = 0, top = 0, right = 0, bottom = 0;
    const WKSEnvelope box = boxOf(scene);
    check(need<IRaster2>(mosaic)->MapToPixel(box.xmin, box.ymax, &left, &top));
    check(need<IRaster2>(mosaic)->MapToPixel(box.xmax, box.ymin, &right, &bottom));
    rstPixelType type = rstPixelUnknown;
    check(need<IRasterProps>(mosaic)->get_PixelType(&type));
    check(need<IRasterProps>(scene)->put_PixelType(type));
    putOnGrid(scene, mosaic);
    for (int32_t row = top; row <= bottom; row += side)
        for (int32_t column = left; column <= right; column += side) {
            const int32_t columns = std::min(side, right + 1 - column), rows = std::min(side, bottom + 1 - row);
            const auto own = readBlock(scene, column, row, columns, rows), all = readBlock(mosaic, column, row, columns, rows);
            check(Mosaic(0, 0, rstMosaicFirst, nullptr, own.get(), all.get()));  // or Last, Minimum, Maximum, Sum
            check(need<IRasterEdit>(mosaic)->Write(pixelPoint(column, row).get(), all.get()));
        }
}

// Three scenes in a row, each brighter than the one before. Their lower corners are missing, as those of turned photographs are.
std::vector<ComPtr<IRaster>> makeSampleScenes() {
    std::vector<ComPtr<IRaster>> scenes;
    for (const int32_t number : {0, 1, 2}) {
        const SceneGrid grid{.bands = 3, .type = rstPixelU8, .left = 500000 + 3000.0 * number, .bottom = 5200000 + 500.0 * number};
        const auto valueAt = [&](int32_t column, int32_t row, int32_t band) {
            return row - 200 > std::min(column, 399 - column) ? NAN : 60 + 50 * number + 30 * band;
        };
        scenes.push_back(fullRaster(makeScene("scene" + std::to_string(number) + ".tif", grid, valueAt)));
    }
    return scenes;
}

int main(int count, char** arguments) {
    try {
        std::vector<ComPtr<IRaster>> scenes;
        for (int i = 1; i < count; ++i) scenes.push_back(fullRaster(openRaster(arguments[i])));
        if (scenes.empty()) scenes = makeSampleScenes();
        const auto first = scenes.front();
        scenes.erase(scenes.begin());
        makeRoom(first, scenes);
        const auto [columns, rows] = sizeOf(first);
        std::printf("mosaic.tif gets %d columns and %d rows\n", columns, rows);  // many, where the scenes lie far from each other
        const auto mosaic = fullRaster(save(first, "mosaic.tif"));
        for (const auto& scene : scenes) add(scene, mosaic);
        check(need<IRasterEdit>(mosaic)->Refresh());  // now all of it is in the file

        // Maps choose the contrast by the statistics of each band, which the file keeps.
        for (int32_t i = 0; i < bandCountOf(mosaic); ++i) std::printf("band %d: mean %.2f\n", i + 1, statisticsOf(mosaic, i).mean);
        std::printf("mosaic.tif lies in %s\n", fs::current_path().c_str());
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "mosaic: %s\n", error.what());
        return 1;
    }
}
