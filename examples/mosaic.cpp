// Merges overlapping scenes, with the cells and the pixel type of the first. Where they overlap, the first one with a valid pixel is used.
//     mosaic [value] [scene scene...]     without paths: three generated scenes. The result is mosaic.tif
//     value: the NoData value, for scenes that don't specify it, like many from satellites: mosaic 0 north.jp2 south.jp2
#include "pixelops/mosaicking.h"
#include "sample.h"

// Expands the first scene to the extent of all, in its own spatial reference. Only whole cells are added: its pixels stay unchanged.
void expandToOthers(const ComPtr<IRaster>& first, const std::vector<ComPtr<IRaster>>& others) {
    const auto grid = need<IRasterProps>(first);
    const auto reference = referenceOf(first);
    const auto [columns, rows] = sizeOf(first);
    WKSEnvelope box = boxOf(first);
    double width = (box.xmax - box.xmin) / columns, height = (box.ymax - box.ymin) / rows;
    ComPtr<IGeodataXform> toMap;
    VARIANT_BOOL isUpright = VARIANT_FALSE;
    check(need<IRaster2>(first)->get_GeodataXform(&toMap));
    check(toMap->get_IsIdentity(&isUpright));
    if (!isUpright) {  // rotated: its extent is larger than the scene, and needs more cells of the same size
        WKSPoint pixels[] = {{0, 0}, {1, 0}, {0, -1}};
        check(toMap->Transform(norvTransformForward, 3, pixels));
        const auto& [corner, right, below] = pixels;
        width = std::hypot(right.x - corner.x, below.x - corner.x);
        height = std::hypot(right.y - corner.y, below.y - corner.y);
    }
    const auto roomFor = [](double distance, double cell) { return std::max(0.0, std::ceil(distance / cell - 0.001)) * cell; };
    double pixelCount = double(columns) * rows;  // of all scenes
    for (const auto& raster : others) {
        pixelCount += double(sizeOf(raster).columns) * sizeOf(raster).rows;
        check(need<IRasterProps>(raster)->put_SpatialReference(reference.get()));
        const WKSEnvelope sceneBox = boxOf(raster);
        box.xmin -= roomFor(box.xmin - sceneBox.xmin, width);
        box.ymin -= roomFor(box.ymin - sceneBox.ymin, height);
        box.xmax += roomFor(sceneBox.xmax - box.xmax, width);
        box.ymax += roomFor(sceneBox.ymax - box.ymax, height);
    }
    const double across = (box.xmax - box.xmin) / width, down = (box.ymax - box.ymin) / height;
    if (across * down > 20 * pixelCount) throw std::runtime_error("the scenes are too far apart, or the cells of the first are too small");
    check(grid->put_Extent(makeEnvelope(box.xmin, box.ymin, box.xmax, box.ymax, reference.get()).get()));
    setSize(first, int32_t(std::lround(across)), int32_t(std::lround(down)));
}

// Many orthophotos have an alpha band at the end, with 0 outside the image. Such pixels of the mosaic become missing where the scene has
// visible ones, which then replace them.
void dropTransparent(const ComPtr<IPixelBlock>& mosaic, const ComPtr<IPixelBlock>& scene, int32_t bands) {
    const PixelPlane mosaicAlpha = planeOf(mosaic.get(), bands - 1), sceneAlpha = planeOf(scene.get(), bands - 1);
    for (int32_t band = 0; band < bands; ++band)
        visitElementType(mosaicAlpha.type, [&, plane = planeOf(mosaic.get(), band)](auto zero) {
            const auto *oldValues = mosaicAlpha.as<decltype(zero)>(), *newValues = sceneAlpha.as<decltype(zero)>();
            for (size_t pixel = 0; pixel < mosaicAlpha.count(); ++pixel)
                if (oldValues[pixel] == zero && newValues[pixel] != zero && sceneAlpha.isValid(pixel)) plane.setValid(pixel, false);
        });
}

// Fills missing pixels of the mosaic from the scene, in blocks: the mosaic may not fit in memory.
void add(const ComPtr<IRaster>& scene, const ComPtr<IRaster>& mosaic) {
    constexpr int32_t side = 2048;
    int32_t left = 0, top = 0, right = 0, bottom = 0;
    const WKSEnvelope box = boxOf(scene);
    check(need<IRaster2>(mosaic)->MapToPixel(box.xmin, box.ymax, &left, &top));
    check(need<IRaster2>(mosaic)->MapToPixel(box.xmax, box.ymin, &right, &bottom));
    rstPixelType type = rstPixelUnknown;
    check(need<IRasterProps>(mosaic)->get_PixelType(&type));
    check(need<IRasterProps>(scene)->put_PixelType(type));
    putOnGrid(scene, mosaic);  // nearest neighbour. For heights in another reference, call scene->put_ResampleMethod(rstResampleBilinear)
    const int32_t bands = bandCountOf(mosaic);
    Variant interpretation;  // of the last band. 6: alpha
    need<IRasterKeyProperties>(mosaic)->GetBandProperty(L"ColorInterpretation"_bstr, bands - 1, interpretation.Out());
    for (int32_t row = top; row <= bottom; row += side)
        for (int32_t column = left; column <= right; column += side) {
            const int32_t columns = std::min(side, right + 1 - column), rows = std::min(side, bottom + 1 - row);
            const auto source = readBlock(scene, column, row, columns, rows), target = readBlock(mosaic, column, row, columns, rows);
            if (interpretation == Variant(6)) dropTransparent(target, source, bands);
            check(Mosaic(0, 0, rstMosaicFirst, nullptr, source.get(), target.get()));  // or Last, Minimum, Maximum, Sum
            check(need<IRasterEdit>(mosaic)->Write(pixelPoint(column, row).get(), target.get()));
        }
}

// Three scenes in a row, each brighter than the one before. Their lower corners are missing, like those of rotated photographs.
std::vector<fs::path> makeSampleScenes(const fs::path& folder) {
    std::vector<fs::path> paths;
    for (const int32_t number : {0, 1, 2}) {
        const SceneGrid grid{.bands = 3, .type = rstPixelU8, .left = 500000 + 3000.0 * number, .bottom = 5200000 + 500.0 * number};
        const auto valueAt = [&](int32_t column, int32_t row, int32_t band) {
            return row - 200 > std::min(column, 399 - column) ? NAN : 60 + 50 * number + 30 * band;
        };
        makeScene(paths.emplace_back(folder / ("scene" + std::to_string(number) + ".tif")), grid, valueAt);
    }
    return paths;
}

int main(int count, char** arguments) {
    try {
        const ResultFolder results("mosaic");
        const std::string value = count > 1 ? arguments[1] : "";
        const bool hasValue = count > 2 && value.find_first_not_of("-.0123456789") == std::string::npos && !fs::exists(value);
        std::vector<fs::path> paths(arguments + 1 + hasValue, arguments + count);
        if (paths.empty()) paths = makeSampleScenes(results.path);
        std::vector<ComPtr<IRaster>> scenes;
        for (const fs::path& path : paths) {
            const auto scene = scenes.emplace_back(fullRaster(openRaster(path)));
            if (hasValue) check(need<IRasterProps>(scene)->put_NoDataValue(Variant(numberOf(value))));
            const bool isOnlyPicture = !isOnMap(scene) && boxOf(scene).xmin == -0.5;  // in pixel coordinates
            if (isOnlyPicture) throw std::runtime_error(path.string() + " is not georeferenced");
            if (bandCountOf(scene) != bandCountOf(scenes[0])) throw std::runtime_error(path.string() + " has a different number of bands");
        }
        const auto first = scenes.front();
        scenes.erase(scenes.begin());
        expandToOthers(first, scenes);
        const auto [columns, rows] = sizeOf(first);
        std::printf("%s/mosaic.tif gets %d columns and %d rows\n", results.path.c_str(), columns, rows);
        const auto mosaic = fullRaster(save(first, results.path / "mosaic.tif"));
        for (const auto& scene : scenes) add(scene, mosaic);
        check(need<IRasterEdit>(mosaic)->Refresh());  // now all of it is in the file

        // Viewers choose the contrast by the statistics of each band, which are stored with the file.
        for (int32_t i = 0; i < bandCountOf(mosaic); ++i) std::printf("band %d: mean %.2f\n", i + 1, statisticsOf(mosaic, i).mean);
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "mosaic: %s\n", error.what());
        return 1;
    }
}
