// How long a tile of a large image takes, in steep mountains. An image of 25,000 x 17,000 pixels has 119 such tiles.
#include <benchmark/benchmark.h>
#include <numbers>
#include "Modules/testing/testing.h"
#include "sar/terrain/ImageLocator.h"
#include "sar/terrain/RadarSceneFixture.h"
#include "sar/terrain/FlatteningStages.h"
#include "sar/terrain/TerrainModel.h"

inline namespace tessarin {

using namespace TerrainFlattening;

namespace {

// Ridges of 2000 m, 8 km apart, with slopes of up to 38 degrees.
double mountain(double latitude, double longitude) {
    // Radians per degree, with 111 km to a degree: nearly 14 ridges in each.
    const double wave = 2 * std::numbers::pi * 111 / 8;
    return 1000 + 500 * std::sin(wave * latitude) + 500 * std::sin(wave * longitude) + 100 * std::sin(9 * wave * (latitude + longitude));
}

// The scene points to the product in the same object, so a copy would still refer to the product
// of the original.
struct Mountains {
    RadarScene product{2048, 4096};
    Scene scene;

    explicit Mountains(double arcSeconds) {
        const double cellSize = arcSeconds / 3600;
        // The raster covers one degree each way: about 1200 cells at 3 arc seconds, 3600 at 1.
        const auto cells = int32_t(1 / cellSize);
        // Row 0 is the northernmost, at latitude 0.6, one degree above the bottom.
        std::vector<ComPtr<IRaster>> rasters{testing_support::makeRaster(
            {.columns = cells, .rows = cells, .type = rstPixelF32, .left = 3.8, .bottom = -0.4, .cellSize = cellSize, .wkid = 4326,
             .value = [&](int32_t column, int32_t row, int32_t) { return mountain(0.6 - row * cellSize, 3.8 + column * cellSize); }})};
        ITerrainModel* model = TerrainModelFactory::NewTerrainModel(rasters, nullptr, "DEFAULT");
        product.SetTerrainModel(&model);
        scene.rsd = &product;
        scene.demMinHeight = 0;
        scene.demMaxHeight = 2200;
        scene.outputNoData = -9999;
        scene.pixelArea = 100;
        scene.gamma0Requested = true;
    }
};

void flattenTile(benchmark::State& state) {
    // Built before the loop, so the time for making the terrain isn't measured.
    const Mountains mountains(double(state.range(0)));
    // Leaves 512 lines above and below, more than the margins of 0.1 need, about 102 lines each.
    const TileWindow window{512, 0, 1024, 4096};
    const Grid<double> angles(window.rows, window.columns, NAN);
    for (auto _ : state) {
        TileGeometry tile{{window.rows, window.columns, 0}, {}, {window.rows, window.columns, 0}, angles, {}, angles, angles, angles};
        if (!IntegrateDEMinterp(mountains.scene, window, {0.1, 0.1, 0.1, 0.1}, tile)) state.SkipWithError("not flattened");
    }
}
// The arguments are the cell sizes of the terrain in arc seconds. Elapsed time is used because CPU
// time would count only the main thread.
BENCHMARK(flattenTile)->Arg(3)->Arg(1)->Unit(benchmark::kMillisecond)->UseRealTime();

void findPoints(benchmark::State& state) {
    const RadarScene product(2048, 4096);
    const ImageLocator locator(product, 0);
    // Lives outside the loop, so that each search can start from the result of the one before.
    ImageLocator::Position position;
    double longitude = 4.3;
    for (auto _ : state) {
        // Moves about 1 cm per pass, so that no point repeats but each is close to the last.
        longitude += 1e-7;
        // With 1, the time includes the conversion to Earth-centred coordinates. With 0,
        // findInImage gets the coordinates directly and no earlier position.
        if (state.range(0)) {
            PosVector ground;
            SARUtil::GeoToXYZWGS84(0, 0.05, longitude, &ground);
            benchmark::DoNotOptimize(locator.find(ground, position));
        } else {
            ImagePosition result;
            benchmark::DoNotOptimize(findInImage(product, 0, 0.05, longitude, result));
        }
    }
}
BENCHMARK(findPoints)->ArgName("near the one before")->Arg(0)->Arg(1);

}

}
