// Whole rasters read block by block or saved, compared with the same work done by plain GDAL calls on the same file: the two figures of a
// pair make the ratio. TESSARIN_BENCH_SIZE sets the rows and columns (8000).
#include <cmath>
#include <cstdlib>
#include <ctime>
#include <random>
#include <thread>
#include <benchmark/benchmark.h>
#include <gdal_priv.h>
#include <gdalwarper.h>
#include "Modules/testing/testing.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

// Must exceed 512: a tile drawn at scale 2 covers 512 pixels of the file, and its position is
// taken modulo the rest. With 8000, one band holds 8000 * 8000 * 2 bytes = 128 MB.
const int32_t size = std::getenv("TESSARIN_BENCH_SIZE") ? std::atoi(std::getenv("TESSARIN_BENCH_SIZE")) : 8000;
// Also the side of GDAL's default tiles in a TIFF, so a block read here is one tile of a tiled
// file.
constexpr int32_t tile = 256;

// Storage of an elevation model with 16 bits per pixel.
enum Storage { Tiles, CompressedTiles, CompressedStrips, StripsOfThreeBands, TilesOfThreeBands, SceneOfTwelveBands };
// In the order of Storage, whose values are the indices into this array.
constexpr struct { const char* name; const char* options; int bands; } storages[] = {
    {"tiles.tif", "TILED=YES", 1},
    {"compressedTiles.tif", "TILED=YES COMPRESS=DEFLATE PREDICTOR=2", 1},
    {"compressedStrips.tif", "COMPRESS=DEFLATE PREDICTOR=2", 1},
    {"strips.tif", "", 3},
    {"tilesOfThreeBands.tif", "TILED=YES", 3},
    {"scene.tif", "TILED=YES COMPRESS=DEFLATE", 12},
};

// Made once.
std::filesystem::path file(int64_t storage) {
    // Lives until the process ends, so a file made for one benchmark is found again by the next.
    static const TemporaryFolder folder;
    const auto& [name, settings, bands] = storages[storage];
    const std::filesystem::path path = folder / name;
    if (std::filesystem::exists(path)) return path;
    GDALAllRegister();
    const CPLStringList options(CSLTokenizeString2(settings, " ", 0));
    // GDALCreate takes a char**, which List() gives only for an object that is not const.
    GDALDatasetH dataset = GDALCreate(GDALGetDriverByName("GTiff"), path.c_str(), size, size, bands, GDT_Int16,
                                      const_cast<CPLStringList&>(options).List());
    // North up, with cells of 25: 8000 columns reach from x = 400000 to 600000, and 8000 rows from
    // y = 5600000 down to 5400000.
    double geo[6] = {400000, 25, 0, 5600000, 0, -25};
    OGRSpatialReference reference;
    reference.importFromEPSG(32633);
    GDALSetGeoTransform(dataset, geo);
    GDALSetSpatialRef(dataset, OGRSpatialReference::ToHandle(&reference));
    // GDAL keeps one NoData value for a whole GeoTIFF, so setting it on band 1 is enough for files
    // with several bands.
    GDALSetRasterNoDataValue(GDALGetRasterBand(dataset, 1), -9999);
    std::vector<int16_t> line(static_cast<size_t>(size));
    for (int32_t row = 0; row < size; ++row) {
        // Values lie between 300 (800 - 300 - 200) and 1304 (800 + 300 + 200 + 4), so none equals
        // the NoData value.
        for (int32_t column = 0; column < size; ++column)
            line[size_t(column)] = int16_t(800 + 300 * std::sin(column / 90.0) + 200 * std::cos(row / 70.0) + (column * 7 + row * 13) % 5);
        // All bands get the same line.
        for (int band = 1; band <= bands; ++band)
            if (GDALRasterIO(GDALGetRasterBand(dataset, band), GF_Write, 0, row, size, 1, line.data(), size, 1, GDT_Int16, 0, 0) != CE_None)
                std::abort();
    }
    // Closing writes what GDAL still holds; before that the file is incomplete.
    GDALClose(dataset);
    return path;
}

// Reads whole blocks past GDAL's block cache. The buffer fits tiles of 256 x 256, so this is
// registered for tiled files and not for strips.
void readBlocksWithGdal(benchmark::State& state) {
    GDALDatasetH source = GDALOpen(file(state.range(0)).c_str(), GA_ReadOnly);
    GDALRasterBandH band = GDALGetRasterBand(source, 1);
    std::vector<int16_t> pixels(tile * tile);
    // The number of blocks is rounded up to include those cut by the edge: (8000 + 255) / 256 =
    // 32, the last with 64 columns of the raster.
    for (auto _ : state)
        for (int32_t row = 0; row < (size + tile - 1) / tile; ++row)
            for (int32_t column = 0; column < (size + tile - 1) / tile; ++column)
                if (GDALReadBlock(band, column, row, pixels.data()) != CE_None) std::abort();
    GDALClose(source);
}

// Reads the same tiles through the raster, which is opened outside the timed loop, as in
// readBlocksWithGdal. With 8000, the last blocks start at 7936 and reach beyond the edge.
void readBlocks(benchmark::State& state) {
    const auto raster = fullRaster(openDataset(file(state.range(0))).get());
    const auto block = makeBlock(1, tile, tile, rstPixelS16);
    const auto corner = makePnt(0, 0);
    for (auto _ : state)
        for (int32_t row = 0; row < size; row += tile)
            for (int32_t column = 0; column < size; column += tile) {
                corner->PutCoords(column, row);
                if (raster->Read(corner.get(), block.get()) != S_OK) std::abort();
            }
}

// Map tiles at random positions. Each thread has its own raster, like the users of a server.
class Viewer {
public:
    // The raster is shrunk by `scale`, so a block covers tile * scale pixels of the file in each
    // direction: `last` is 8000 - 256 = 7744, or 4000 - 256 = 3744 at scale 2. The seed is number
    // + 1, because minstd_rand turns a seed of 0 into 1, and the first two threads would otherwise
    // draw the same tiles.
    explicit Viewer(int number, Storage storage = CompressedTiles, int32_t scale = 1)
        : raster(fullRaster(openDataset(file(storage)).get())), block(makeBlock(storages[storage].bands, tile, tile, rstPixelS16)),
          last(size / scale - tile), random(unsigned(number) + 1) {
        query<IRasterProps>(raster)->put_Width(size / scale);
        query<IRasterProps>(raster)->put_Height(size / scale);
    }
    void Draw() {
        // The generator stays below 2^31 - 1, so the conversion cannot give a negative position.
        corner->PutCoords(int32_t(random()) % last, int32_t(random()) % last);
        if (raster->Read(corner.get(), block.get()) != S_OK) std::abort();
    }
private:
    const ComPtr<IRaster> raster;
    const ComPtr<IPixelBlock> block;
    const ComPtr<IPnt> corner = makePnt(0, 0);
    const int32_t last;
    std::minstd_rand random;
};

// Each thread runs this function with its own Viewer, seeded by the thread's index. The library
// adds up the items of all threads, so the rate is that of the whole group.
void drawTiles(benchmark::State& state) {
    Viewer viewer(state.thread_index());
    for (auto _ : state) viewer.Draw();
    state.SetItemsProcessed(state.iterations());
}

// The arguments are the storage and the scale, as in drawFromWithGdal.
void drawFrom(benchmark::State& state) {
    Viewer viewer(0, Storage(state.range(0)), int32_t(state.range(1)));
    for (auto _ : state) viewer.Draw();
}

void drawFromWithGdal(benchmark::State& state) {  // run alone, it has GDAL's own cache
    GDALDatasetH source = GDALOpen(file(state.range(0)).c_str(), GA_ReadOnly);
    // Scale 2 reads 512 x 512 pixels into 256 x 256, the same area that a Viewer's block covers.
    const int bands = GDALGetRasterCount(source), scale = int(state.range(1)), window = tile * scale;
    std::vector<int16_t> pixels(size_t(tile) * tile * size_t(bands));
    // The seed that Viewer(0) uses too.
    std::minstd_rand random(1);
    for (auto _ : state) {
        const int32_t x = int32_t(random()) % (size - window), y = int32_t(random()) % (size - window);
        if (GDALDatasetRasterIO(source, GF_Read, x, y, window, window, pixels.data(), tile, tile, GDT_Int16, bands, nullptr, 0, 0, 0)
            != CE_None)
            std::abort();
    }
    GDALClose(source);
}

// The whole raster in a small window on the screen.
constexpr int32_t lookSize = 500;

// Opening the file is part of the measured work, here and in look().
void lookWithGdal(benchmark::State& state) {
    const std::string path = file(state.range(0));
    for (auto _ : state) {
        GDALDatasetH source = GDALOpen(path.c_str(), GA_ReadOnly);
        std::vector<int16_t> pixels(size_t(lookSize) * lookSize * size_t(GDALGetRasterCount(source)));
        // GDAL reduces 8000 pixels to 500 in each direction, a factor of 16.
        if (GDALDatasetRasterIO(source, GF_Read, 0, 0, size, size, pixels.data(), lookSize, lookSize, GDT_Int16, GDALGetRasterCount(source),
                                nullptr, 0, 0, 0)
            != CE_None)
            std::abort();
        GDALClose(source);
    }
}

void look(benchmark::State& state) {
    const std::filesystem::path path = file(state.range(0));
    for (auto _ : state) {
        const auto raster = fullRaster(openDataset(path).get());
        const auto props = query<IRasterProps>(raster);
        // With the raster as large as the block, a single read covers all of it.
        props->put_Width(lookSize);
        props->put_Height(lookSize);
        const auto block = makeBlock(storages[state.range(0)].bands, lookSize, lookSize, rstPixelS16);
        if (raster->Read(makePnt(0, 0).get(), block.get()) != S_OK) std::abort();
    }
}

// The window of the projected raster that both warp: geographic, about as many cells as the source has.
void warpWithGdal(benchmark::State& state) {
    // This raster just supplies the extent in geographic coordinates; the timed part uses GDAL
    // alone.
    const auto raster = fullRaster(openDataset(file(Tiles)).get());
    const auto props = query<IRasterProps>(raster);
    props->put_SpatialReference(spatialReference(4326).get());
    ComPtr<IEnvelope> extent;
    WKSEnvelope box;
    props->get_Extent(&extent);
    extent->QueryWKSEnvelope(&box);
    // The extent is divided into size x size cells. The last value is negative, since rows run
    // from ymax down.
    double geo[6] = {box.xmin, (box.xmax - box.xmin) / size, 0, box.ymax, 0, (box.ymin - box.ymax) / size};
    OGRSpatialReference reference;
    reference.importFromEPSG(4326);
    // Puts longitude first, as `geo` has it: GDAL would otherwise follow the axis order of
    // EPSG:4326, which starts with latitude.
    reference.SetAxisMappingStrategy(OAMS_TRADITIONAL_GIS_ORDER);
    for (auto _ : state) {
        GDALDatasetH source = GDALOpen(file(Tiles).c_str(), GA_ReadOnly);
        // The target is in memory, so that no writing of a file is measured.
        GDALDatasetH target = GDALCreate(GDALGetDriverByName("MEM"), "", size, size, 1, GDT_Int16, nullptr);
        GDALSetGeoTransform(target, geo);
        GDALSetSpatialRef(target, OGRSpatialReference::ToHandle(&reference));
        GDALSetRasterNoDataValue(GDALGetRasterBand(target, 1), -9999);
        // 0 leaves the warp memory to GDAL's default, and 0.1 lets it approximate the
        // transformation with an error of up to 0.1 pixels.
        if (GDALReprojectImage(source, nullptr, target, nullptr, state.range(0) == rstResampleCubic ? GRA_Cubic : GRA_Bilinear, 0, 0.1,
                               nullptr, nullptr, nullptr)
            != CE_None)
            std::abort();
        GDALClose(target);
        GDALClose(source);
    }
}

void warp(benchmark::State& state) {
    const auto raster = fullRaster(openDataset(file(Tiles)).get());
    const auto props = query<IRasterProps>(raster);
    props->put_SpatialReference(spatialReference(4326).get());
    // As many cells as the target of warpWithGdal has.
    props->put_Width(size);
    props->put_Height(size);
    raster->put_ResampleMethod(rstResamplingTypes(state.range(0)));
    for (auto _ : state) {
        ComPtr<IRasterCursor> cursor;
        if (raster->CreateCursor(&cursor) != S_OK) std::abort();
        // Steps through the raster to its end; the pixels themselves are not used.
        while (cursor->Next(0) == S_OK) {}
    }
}

void statisticsWithGdal(benchmark::State& state) {
    for (auto _ : state) {
        GDALDatasetH source = GDALOpen(file(Tiles).c_str(), GA_ReadOnly);
        GDALRasterBandH band = GDALGetRasterBand(source, 1);
        double minimum, maximum, mean, deviation;
        std::vector<GUIntBig> counts(256);
        // The histogram needs the minimum and maximum of the first call, so the pixels are passed
        // over twice. FALSE for approximation makes both calls use all pixels.
        if (GDALComputeRasterStatistics(band, FALSE, &minimum, &maximum, &mean, &deviation, nullptr, nullptr) != CE_None
            || GDALGetRasterHistogramEx(band, minimum, maximum, 256, counts.data(), TRUE, FALSE, nullptr, nullptr) != CE_None)
            std::abort();
        GDALSetMetadata(band, nullptr, nullptr);  // nothing is stored
        GDALClose(source);
        // A side-car left here would be found by later benchmarks that open this file.
        std::filesystem::remove(file(Tiles).string() + ".aux.xml");
    }
}

void statistics(benchmark::State& state) {
    const auto dataset = openDataset(file(Tiles));
    for (auto _ : state) {
        // New objects in each iteration carry no result over from the one before. One result is
        // added, as the file has one band.
        ComPtr<IRasterBandsStatsCalculator> calculator;
        ComPtr<IArray> results;
        ComPtr<IStatsHistogram> result;
        HxCreateInstance(CLSID_StatsCalculator, calculator);
        HxCreateInstance(CLSID_ObjectArray, results);
        HxCreateInstance(CLSID_StatsHistogram, result);
        results->Add(result.get());
        if (calculator->Compute(fullRaster(dataset.get()).get(), results.get()) != S_OK) std::abort();
    }
}

void pixelValues(benchmark::State& state) {
    const auto raster = query<IRaster2>(fullRaster(openDataset(file(Tiles)).get()));
    int32_t column = 0, row = 0;
    for (auto _ : state) {
        VARIANT value;
        raster->GetPixelValue(0, column, row, &value);
        benchmark::DoNotOptimize(value);
        // Goes along the rows and starts again at the top after the last pixel, so successive
        // calls mostly ask for neighbours in a row.
        if (++column == size) column = 0, row = (row + 1) % size;
    }
}

// Tiled, DEFLATE, without pyramids.
void saveWithGdal(benchmark::State& state) {
    const TemporaryFolder folder;
    const CPLStringList options(CSLTokenizeString2("TILED=YES BLOCKXSIZE=128 BLOCKYSIZE=128 COMPRESS=DEFLATE", " ", 0));
    for (auto _ : state) {
        GDALDatasetH source = GDALOpen(file(Tiles).c_str(), GA_ReadOnly);
        // The copy is complete only once it is closed, so closing it belongs to the measured work.
        GDALClose(
            GDALCreateCopy(GDALGetDriverByName("GTiff"), (folder / "copy.tif").c_str(), source, FALSE, options.List(), nullptr, nullptr));
        GDALClose(source);
    }
}

// "CPU" only includes the caller's thread.
class OtherThreads {
public:
    explicit OtherThreads(benchmark::State& state) : state(state) {}
    ~OtherThreads() {
        // If the process used 10 s of CPU time and this thread 4 s, the share is 1 - 4 / 10 = 0.6.
        const double processTime = now(CLOCK_PROCESS_CPUTIME_ID) - process, threadTime = now(CLOCK_THREAD_CPUTIME_ID) - thread;
        state.counters["shareOfOtherThreads"] = 1 - threadTime / processTime;
    }
private:
    static double now(clockid_t clock) {
        timespec time;
        clock_gettime(clock, &time);
        return double(time.tv_sec) + double(time.tv_nsec) * 1e-9;
    }
    benchmark::State& state;
    // Read when the object is made, which must therefore happen on the measured thread and after
    // the preparations.
    const double process = now(CLOCK_PROCESS_CPUTIME_ID), thread = now(CLOCK_THREAD_CPUTIME_ID);
};

// In the raster's own spatial reference (0) or another one
void save(benchmark::State& state) {
    const TemporaryFolder folder;
    const auto workspace = openFolder(folder.path());
    const auto raster = fullRaster(openDataset(file(Tiles)).get());
    ComPtr<IRasterStorageDef> definition;
    HxCreateInstance(CLSID_RasterStorageDef, definition);
    definition->put_Tiled(VARIANT_TRUE);
    definition->put_CompressionType(norvCompressionDeflate);
    definition->put_PyramidLevel(0);
    // The argument is the code of a spatial reference; 0 keeps the raster's own one, so nothing is
    // reprojected.
    if (state.range(0)) query<IRasterProps>(raster)->put_SpatialReference(spatialReference(int32_t(state.range(0))).get());
    raster->put_ResampleMethod(rstResampleCubic);
    // Declared last, so that it starts after the preparations and stops before the other objects
    // are destroyed.
    const OtherThreads others(state);
    for (auto _ : state) {
        ComPtr<IRasterDataset> copy;
        if (query<ISaveAs2>(raster)->SaveAsRasterDataset(L"copy.tif"_bstr, workspace.get(), L"TIFF"_bstr, definition.get(), &copy) != S_OK)
            std::abort();
    }
}

// Saves a large raster after some threads have read tiles of another file at the same time. Their number must not matter.
void saveAfterDrawing(benchmark::State& state) {
    const TemporaryFolder folder;
    const auto workspace = openFolder(folder.path());
    const auto raster = fullRaster(openDataset(file(TilesOfThreeBands)).get());
    for (auto _ : state) {
        state.PauseTiming();
        {
            // A jthread joins in its destructor, so all drawing has ended when this block does,
            // before the timing resumes.
            std::vector<std::jthread> threads;
            for (int i = 0; i < state.range(0); ++i)
                threads.emplace_back([i] {
                    Viewer viewer(i);
                    for (int count = 0; count < 1000; ++count) viewer.Draw();
                });
        }
        state.ResumeTiming();
        ComPtr<IRasterDataset> copy;
        const auto definition = create<IRasterStorageDef>(CLSID_RasterStorageDef);
        definition->put_PyramidLevel(0);
        if (query<ISaveAs2>(raster)->SaveAsRasterDataset(L"copy.tif"_bstr, workspace.get(), L"TIFF"_bstr, definition.get(), &copy) != S_OK)
            std::abort();
    }
}

BENCHMARK(readBlocksWithGdal)->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);
BENCHMARK(readBlocks)->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);
// Setup makes the file before the threads start: they would otherwise find it missing at the same
// time and all begin to write it.
BENCHMARK(drawTiles)->Setup([](const benchmark::State&) { file(CompressedTiles); })->ThreadRange(1, 8)->Iterations(10000)->UseRealTime();
// Three storages at two scales make six runs. The fixed number of iterations gives both benchmarks
// of the pair equally many tiles.
BENCHMARK(drawFromWithGdal)->ArgsProduct({{CompressedTiles, CompressedStrips, SceneOfTwelveBands}, {1, 2}})->Iterations(3000);
BENCHMARK(drawFrom)->ArgsProduct({{CompressedTiles, CompressedStrips, SceneOfTwelveBands}, {1, 2}})->Iterations(3000);
// Takes the storages from 0 to 3, both ends included, so it depends on the order of Storage.
BENCHMARK(lookWithGdal)->DenseRange(Tiles, StripsOfThreeBands)->Unit(benchmark::kMillisecond);
BENCHMARK(look)->DenseRange(Tiles, StripsOfThreeBands)->Unit(benchmark::kMillisecond);
BENCHMARK(warpWithGdal)->Arg(rstResampleBilinear)->Arg(rstResampleCubic)->Unit(benchmark::kMillisecond);
BENCHMARK(warp)->Arg(rstResampleBilinear)->Arg(rstResampleCubic)->Unit(benchmark::kMillisecond);
BENCHMARK(statisticsWithGdal)->Unit(benchmark::kMillisecond);
BENCHMARK(statistics)->Unit(benchmark::kMillisecond);
BENCHMARK(saveWithGdal)->Unit(benchmark::kMillisecond);
BENCHMARK(save)->Arg(0)->Arg(4326)->Unit(benchmark::kMillisecond);
// Real time also covers work that the caller leaves to other threads, which its own CPU time would
// omit.
BENCHMARK(saveAfterDrawing)->Arg(1)->Arg(4)->Iterations(1)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(pixelValues);

}

}
