// Saving and reading a raster of 4096 x 4096 pixels, against GDAL's GeoPackage driver with the same pixels.
#include <benchmark/benchmark.h>
#include <cmath>
#include <gdal_priv.h>
#include <ogr_spatialref.h>
#include "storage/geodatabase/StoredRasterFixture.h"

inline namespace tessarin {

namespace {

using namespace stored_rasters;

// With tiles of 128 pixels this makes 32 x 32 tiles, a number that the reading benchmarks have in
// their loops. Change them together.
constexpr int32_t side = 4096;

// Smooth noise of all wavelengths from a quarter of the side down, 400 m high at the longest; in whole metres or, as floats, in
// centimetres.
template <class T> std::vector<uint8_t> terrain() {
    // The amplitudes 400, 200, 100 and so on add up to less than 800, so heights stay between 200
    // and 1800 and fit into 16 bits without a sign. The fixed seed gives the same terrain in each
    // run and for both pixel types.
    std::vector<double> heights(size_t(side) * side, 1000);
    uint32_t seed = 7;
    double height = 400;
    for (int32_t wave = side / 4; wave >= 2; wave /= 2, height /= 2) {
        // A pixel reads the knot at its left and the next one. For a wave of 1024, x = 4095 lies
        // between knots 3 and 4, so a row needs at least side / wave + 1 of them.
        const int32_t knots = side / wave + 2;
        std::vector<double> noise(size_t(knots) * knots);
        // The shift leaves 24 bits; divided by 2^23 and less 1 they give noise from -1 to just
        // below 1.
        for (double& knot : noise) knot = double((seed = seed * 1664525 + 1013904223) >> 8) / (1 << 23) - 1;
        // Its slope is zero at 0 and at 1, so neighbouring cells meet without a crease at the
        // knots.
        const auto smooth = [](double t) { return t * t * (3 - 2 * t); };
        for (int32_t y = 0; y < side; ++y) {
            for (int32_t x = 0; x < side; ++x) {
                const double* knot = &noise[size_t(y / wave) * knots + x / wave];
                const double right = smooth(double(x % wave) / wave), down = smooth(double(y % wave) / wave);
                const double upper = std::lerp(knot[0], knot[1], right), lower = std::lerp(knot[knots], knot[knots + 1], right);
                heights[size_t(y) * side + x] += height * std::lerp(upper, lower, down);
            }
        }
    }
    std::vector<uint8_t> bytes(heights.size() * sizeof(T));
    for (size_t i = 0; i < heights.size(); ++i) {
        const T value = std::is_integral_v<T> ? T(std::lround(heights[i])) : T(std::round(heights[i] * 100) / 100);
        std::memcpy(&bytes[i * sizeof(T)], &value, sizeof(T));
    }
    return bytes;
}

// Both rasters are built at the first call, whichever type is asked for, and live until the
// program ends, so pointers to their bytes stay valid.
const std::vector<uint8_t>& pixels(int32_t type) {
    static const std::vector<uint8_t> integers = terrain<uint16_t>(), floats = terrain<float>();
    return type == 128 ? integers : floats;
}

// Copies rows from the raster at x, y into the block at its offsets, up to the edge that comes
// first, the raster's or the block's. The type shifted by 6 is the pixel size: 128 gives 2 bytes,
// 258 gives 4.
int32_t readPixels(void* context, int32_t x, int32_t y, int32_t columnOffset, int32_t rowOffset, int32_t, QvPixelBlock& block) {
    const int32_t bytes = block.pixelType() >> 6, width = std::min(side - x, block.width() - columnOffset);
    for (int32_t row = 0; row < std::min(side - y, block.height() - rowOffset); ++row) {
        const int64_t to = int64_t(row + rowOffset) * block.width() + columnOffset;
        const auto* from = static_cast<const uint8_t*>(context) + (int64_t(y + row) * side + x) * bytes;
        std::memcpy(block.pixels(0) + to * bytes, from, size_t(width) * bytes);
    }
    RasterBitmap mask;
    // One bit for each pixel: a block of 128 x 128 has 2048 bytes of mask. The whole block is
    // marked, not just the copied part.
    mask.setBuffer(block.mask(0), int32_t(int64_t(block.width()) * block.height() / 8));
    mask.setSize(block.width(), block.height());
    mask.setRectangle(0, 0, block.width() - 1, block.height() - 1);
    return 0;
}

std::unique_ptr<PloxRasterAttr> save(const Store& store, int32_t type) {
    auto attribute = openRaster(store.workspace.get(), 0, true);
    _QV_RasterAttrRecord* record = *attribute;
    clntRasterAttr::setImageSize(record, side, side, 1);
    clntRasterAttr::setTileSize(record, 128, 128);
    // The extent runs from pixel centre to pixel centre, hence side - 1 for side pixels and a cell
    // size of 1.
    clntRasterAttr::setExtent(record, {0, 1 - side, side - 1, 0});
    record->pixelType = type;
    record->compression = QV_COMPRESSION_LZ77;
    record->maxLevel = 0;
    record->reader = readPixels;
    // The fields are not const, but readPixels only reads through them.
    record->readerContext = record->source = const_cast<uint8_t*>(pixels(type).data());
    attribute->writeRaster();
    return attribute;
}

std::string saveWithGdal(const TemporaryFolder& folder, int32_t type) {
    GDALAllRegister();
    const GDALDataType gdalType = type == 128 ? GDT_UInt16 : GDT_Float32;
    GDALDataset* const source = GetGDALDriverManager()->GetDriverByName("MEM")->Create("", side, side, 1, gdalType, nullptr);
    auto* const bytes = const_cast<uint8_t*>(pixels(type).data());
    const CPLErr status = source->GetRasterBand(1)->RasterIO(GF_Write, 0, 0, side, side, bytes, side, side, gdalType, 0, 0, nullptr);
    check(status == CE_None ? S_OK : E_FAIL);
    double transform[6] = {0, 1, 0, 0, 0, -1};
    OGRSpatialReference reference;
    reference.importFromEPSG(32633);
    source->SetGeoTransform(transform);
    source->SetSpatialRef(&reference);
    const std::string path = folder / "peer.gpkg";
    // The same tile size as in save, so both formats store 32 x 32 tiles.
    const char* const options[] = {"BLOCKSIZE=128", nullptr};
    GDALDriver* const driver = GetGDALDriverManager()->GetDriverByName("GPKG");
    // Closing the copy flushes it to the file; until then the source must stay open.
    GDALClose(driver->CreateCopy(path.c_str(), source, false, const_cast<char**>(options), nullptr, nullptr));
    GDALClose(source);
    return path;
}

void saveRaster(benchmark::State& state) {
    // Builds the terrain before the timing starts, since the first call takes long.
    pixels(int32_t(state.range(0)));
    // The store is a temporary that outlives the raster returned by save, as temporaries go in
    // reverse order. Creating and removing it is part of the measured time.
    for (auto _ : state) save(Store(), int32_t(state.range(0)));
}

void saveRasterWithGdal(benchmark::State& state) {
    pixels(int32_t(state.range(0)));
    for (auto _ : state) saveWithGdal(TemporaryFolder(), int32_t(state.range(0)));
}

void readTiles(benchmark::State& state) {
    const Store store;
    const auto attribute = save(store, int32_t(state.range(0)));
    const RasterBand band(attribute->getRasterBand(0)->record());
    RasterTile codec(band);
    std::vector<uint8_t> bytes(codec.pixelAndMaskBytes());
    for (auto _ : state) {
        // One iteration reads each of the 1024 tiles once, row by row: i = 33 is column 1 of row
        // 1. The rectangle's corners are inclusive, so equal ones select a single tile.
        for (int32_t i = 0; i < 32 * 32; ++i) {
            RasterTileData data{bytes.data(), nullptr, 0};
            attribute->fetchTile(band, codec, {i % 32, i / 32, i % 32, i / 32}, 0, data);
            benchmark::DoNotOptimize(data.length);
        }
    }
}

void readTilesWithGdal(benchmark::State& state) {
    const TemporaryFolder folder;
    const std::string path = saveWithGdal(folder, int32_t(state.range(0)));
    std::vector<uint8_t> bytes(128 * 128 * 4);
    for (auto _ : state) {
        // Opened and closed within the iteration, so nothing cached in the dataset serves the next
        // one. This adds the time of opening, which readTiles spends before its loop.
        auto* const peer = static_cast<GDALDataset*>(GDALOpen(path.c_str(), GA_ReadOnly));
        for (int32_t i = 0; i < 32 * 32; ++i) {
            const CPLErr read = peer->GetRasterBand(1)->ReadBlock(i % 32, i / 32, bytes.data());
            benchmark::DoNotOptimize(read);
        }
        GDALClose(peer);
    }
}

// The arguments are pixel types, 128 for 16-bit integers and 258 for floats. Real time is used
// because the CPU time of the main thread would leave out work done by other threads.
BENCHMARK(saveRaster)->Arg(128)->Arg(258)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(saveRasterWithGdal)->Arg(128)->Arg(258)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(readTiles)->Arg(128)->Arg(258)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(readTilesWithGdal)->Arg(128)->Arg(258)->Unit(benchmark::kMillisecond)->UseRealTime();

}

}
