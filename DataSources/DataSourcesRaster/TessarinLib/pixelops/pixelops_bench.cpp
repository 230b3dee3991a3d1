// Each figure is a ratio: the best time of the library's operation over that of the obvious alternative, both on one core, in turns.
#include <benchmark/benchmark.h>
#include <gdal_alg.h>
#include <gdal_priv.h>
#include <ogr_geometry.h>
#include <chrono>
#include <cmath>
#include <cstring>
#include <opencv2/imgproc.hpp>
#include <random>
#include "Modules/testing/testing.h"
#include "pixelops/pixelops.h"

inline namespace tessarin {

namespace {

template <class Work> double seconds(Work&& work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// Runs both operations in turn, so that slow phases of the machine affect both, and keeps the
// shortest time of each, which is least disturbed by other work. A ratio below 1 means that the
// first operation is faster. The time handed to the framework is that of the first operation
// alone.
template <class Ours, class Theirs> void compare(benchmark::State& state, Ours ours, Theirs theirs) {
    double best = 1e9, alternative = 1e9;
    for (auto _ : state) {
        const double time = seconds(ours);
        best = std::min(best, time);
        alternative = std::min(alternative, seconds(theirs));
        state.SetIterationTime(time);
    }
    state.counters["ratio"] = best / alternative;
}

// A block of one band with reproducible contents, together with the plane that gives direct access
// to its pixels and mask.
struct Block {
    ComPtr<IPixelBlock3> pixels;
    PixelPlane plane;
    Block(int32_t width, int32_t height, rstPixelType type, double invalidShare = 0) {
        ComPtr<IPixelBlockInit> newBlock;
        if (HxCreateInstance(CLSID_PixelBlock, newBlock) < 0 || newBlock->Initialize(1, width, height, type) < 0) std::abort();
        pixels = query<IPixelBlock3>(newBlock);
        plane = planeOf(pixels.get(), 0);
        // The fixed seed gives the same pixels and the same invalid positions in each run, so
        // figures from different runs stay comparable.
        std::mt19937 random(1);
        visitElementType(type, [&](auto zero) {
            using T = decltype(zero);
            // Values run from 0 to 249 and so fit into a byte, and 255 does not occur, which
            // mask() relies on. Floating-point pixels get a fraction of 0.25, so converting them
            // to integers has something to drop.
            for (size_t i = 0; i < plane.count(); ++i) plane.as<T>()[i] = T(random() % 250 + (std::is_floating_point_v<T> ? 0.25 : 0));
        });
        // The share is applied in thousandths: 0.01 marks a pixel when the random number modulo
        // 1000 is below 10. For a share of 0 the loop ends at once and the mask is left as it was
        // created.
        for (size_t i = 0; invalidShare > 0 && i < plane.count(); ++i)
            if (random() % 1000 < invalidShare * 1000) plane.setValid(i, false);
    }
    size_t bytes() const { return plane.count() * bytesPerPixel(plane.type) + plane.maskBytes(); }
    IPixelBlock* block() const { return query<IPixelBlock>(pixels).get(); }
};

// memcpy of as many bytes as the operation reads and writes.
struct Memcpy {
    std::vector<uint8_t> from, to;
    // Half of the total is read and half is written, so the copy itself moves readAndWritten / 2
    // bytes.
    explicit Memcpy(size_t readAndWritten) : from(readAndWritten / 2, 1), to(readAndWritten / 2) {}
    // Nothing reads the copied bytes, so without ClobberMemory the compiler could drop the memcpy.
    void operator()() { std::memcpy(to.data(), from.data(), from.size()); benchmark::ClobberMemory(); }
};

void copy(benchmark::State& state) {
    const int32_t size = int32_t(state.range(0));
    const auto type = rstPixelType(state.range(1));
    const Block from(size, size, type), to(size, size, type);
    Memcpy plain(2 * from.bytes());
    compare(state, [&] { Copy(0, 0, size, size, nullptr, from.block(), to.block()); }, [&] { plain(); });
}

// The source is 8 pixels larger each way, which leaves room for the offsets 3 and 5. As 3 is no
// multiple of 8, the mask bits cannot be moved as whole bytes, and the 1 percent of invalid pixels
// keeps the mask from being uniform.
void subset(benchmark::State& state) {
    const int32_t size = int32_t(state.range(0));
    const auto type = rstPixelType(state.range(1));
    const Block from(size + 8, size + 8, type, 0.01), to(size, size, type);
    Memcpy plain(2 * to.bytes());
    compare(state, [&] { Subset(3, 5, from.block(), to.block()); }, [&] { plain(); });
}

void convert(benchmark::State& state) {
    const int32_t size = int32_t(state.range(0));
    const Block from(size, size, rstPixelType(state.range(1))), to(size, size, rstPixelType(state.range(2)));
    // The sizes of source and target may differ, so the yardstick copies their mean: for U8 to F64
    // that is (1 + 8) / 2 = 4.5 bytes per pixel, plus the masks.
    Memcpy plain(from.bytes() + to.bytes());
    compare(state, [&] { Convert(from.pixels.get(), to.pixels.get(), 0); }, [&] { plain(); });
}

void mask(benchmark::State& state) {
    const int32_t size = int32_t(state.range(0));
    const auto type = rstPixelType(state.range(1));
    // The third argument is the percentage of pixels that are invalid from the start.
    const Block block(size, size, type, state.range(2) / 100.0);
    Memcpy plain(2 * block.bytes());
    const Variant noData(int32_t(state.range(2) ? 77 : 255));  // in the pixels, or nowhere
    compare(state, [&] { Mask(noData, block.pixels.get()); }, [&] { plain(); });
}

void fill(benchmark::State& state) {
    const int32_t size = int32_t(state.range(0));
    const auto type = rstPixelType(state.range(1));
    const Block block(size, size, type);
    // The yardstick copies as many bytes as the block holds, pixels and mask together.
    Memcpy plain(2 * block.bytes());
    compare(state, [&] { Clear(Variant(int32_t(7)), block.pixels.get()); }, [&] { plain(); });
}

void resample(benchmark::State& state) {
    // The target side is rounded down: 37 percent of 512 is 189. The scale passed on is the exact
    // 100 / 37, about 2.70, so the last position, 188 * 2.70 or about 508, stays inside the
    // source.
    const int32_t size = int32_t(state.range(0)), percent = int32_t(state.range(2)), target = size * percent / 100;
    const auto type = rstPixelType(state.range(1));
    const Block from(size, size, type), to(target, target, type);
    // Types other than U8 and U16 are taken as 32-bit floats, so a further type in the argument
    // list needs its own case here.
    const int depth = type == rstPixelU8 ? CV_8UC1 : type == rstPixelU16 ? CV_16UC1 : CV_32FC1;
    // The matrix wraps the pixels of the block without copying them, so both sides read the same
    // memory.
    const cv::Mat source(size, size, depth, from.plane.data);
    cv::Mat result(target, target, depth);
    const double scale = 100.0 / percent;
    compare(
        state, [&] { Resample(from.pixels.get(), to.pixels.get(), 0.0, 0.0, scale, scale); },
        [&] { cv::resize(source, result, result.size(), 0, 0, cv::INTER_NEAREST); });
}

void classify(benchmark::State& state) {
    const int32_t size = int32_t(state.range(0));
    const auto type = rstPixelType(state.range(1));
    const Block from(size, size, type), bytes(size, size, rstPixelU8);
    // The mask has room for rows padded to 32 bits: a padded row takes at most size + 31 bits.
    std::vector<uint8_t> out(size_t(size) * size), noDataMask(size_t(size) * (size + 31) / 8), backgroundMask(noDataMask);
    ClassifyPixelRect classifier;
    double noData = 3;
    // The third argument switches two things together: the no-data value given here and the mask
    // buffer given to Classify. Each is null without it.
    classifier.Init(0, 255, 20, 200, type, state.range(2) ? &noData : nullptr, nullptr);
    // The table lookup works on bytes whatever type the classifier reads, so for U16 and F32 the
    // two sides read different amounts of memory.
    const cv::Mat source(size, size, CV_8UC1, bytes.plane.data);
    cv::Mat table(1, 256, CV_8UC1, cv::Scalar(4)), result;
    compare(
        state,
        [&] {
            classifier.Classify(out.data(), state.range(2) ? noDataMask.data() : nullptr, nullptr, from.plane.data, size, size, size, 1);
        },
        [&] { cv::LUT(source, table, result); });
}

void polygon(benchmark::State& state) {
    GDALAllRegister();
    const int size = 10000, vertices = 10000;
    std::vector<WKSPoint> points;
    OGRLinearRing ring;
    for (int i = 0; i < vertices; ++i) {
        // The radius stays between 3070 and 4930, so the shape around (5000, 5000) lies inside the
        // raster of 10000 x 10000. The two sine terms give it 37 large lobes and 1000 small
        // ripples of ten vertices each, so many rows cross the outline several times.
        const double angle = 2 * M_PI * i / vertices, radius = 4000 + 900 * std::sin(37 * angle) + 30 * std::sin(1000 * angle);
        points.push_back({5000 + radius * std::cos(angle), 5000 + radius * std::sin(angle)});
        ring.addPoint(points.back().x, points.back().y);
    }
    // OGR expects the first point again at the end of a ring; the rasterizer gets the points
    // without that repetition.
    ring.closeRings();
    OGRPolygon shape;
    shape.addRing(&ring);
    std::unique_ptr<GDALDataset> dataset(GetGDALDriverManager()->GetDriverByName("MEM")->Create("", size, size, 1, GDT_Byte, nullptr));
    // Cells of 1 x 1 with the top left corner at (0, size) and y falling from row to row, which
    // covers the same square as the extent given to the rasterizer.
    double transform[] = {0, 1, 0, double(size), 0, -1}, value = 1;
    dataset->SetGeoTransform(transform);
    std::vector<uint8_t> burned(size_t(size) * size);
    const auto extent = makeEnvelope(0, 0, size, size);
    compare(state, [&] {
        PolygonRasterizer rasterizer;
        rasterizer.Add(vertices, points.data(), 1);
        rasterizer.Init(1, 1, extent.get(), 0, 1);
        // The rasterizer is built anew inside the timed part, so adding the points and preparing
        // the edges count too. Both columns of a run belong to it, hence the + 1 in its length. A
        // run with col1 below col0 is empty and must be skipped, as a negative length would turn
        // into a huge size.
        for (Run run; rasterizer.Next(&run) == S_OK;)
            if (run.col1 >= run.col0) std::memset(&burned[size_t(run.row) * size + run.col0], 1, run.col1 - run.col0 + 1);
    }, [&] {
        int band = 1;
        OGRGeometryH geometry = OGRGeometry::ToHandle(&shape);
        GDALRasterizeGeometries(GDALDataset::ToHandle(dataset.get()), 1, &band, 1, &geometry, nullptr, nullptr, &value, nullptr, nullptr,
                                nullptr);
    });
}

// A file of realistic pixels, 16 bits, tiled and compressed as the target will be.
struct Scene {
    // Declared before the dataset because create() needs the folder, and because members are
    // destroyed in reverse order: the dataset is released before the folder goes.
    testing_support::TemporaryFolder folder;
    const int size = 6000;
    ComPtr<IRasterDataset> dataset;
    Scene() {
        GDALAllRegister();
        // Set before the file is created, so that GDAL does not spread compression over several
        // threads.
        CPLSetConfigOption("GDAL_NUM_THREADS", "1");
        dataset = create("scene.tif");
        std::mt19937 random(1);
        testing_support::writePixels(dataset.get(), {.columns = size,
                                                     .rows = size,
                                                     .type = rstPixelU16,
                                                     .value = [&](int32_t column, int32_t row, int32_t) {
                                                         // Smooth waves between 600 and 1400 plus noise from
                                                         // 0 to 15, so LZW meets neither constant nor purely
                                                         // random data.
                                                         return 1000 + 400 * std::sin(column * 0.01) * std::cos(row * 0.013)
                                                                + random() % 16;
                                                     }});
        query<IRasterDataset3>(dataset)->RefreshRasterBlocks();
    }
    ComPtr<IRasterDataset> create(const char* name) const {
        ComPtr<IRasterDatasetInit> target;
        ComPtr<IRasterStorageDef> storage;
        if (HxCreateInstance(CLSID_GdalRasterDataset, target) < 0 || HxCreateInstance(CLSID_RasterStorageDef, storage) < 0) std::abort();
        // Tiling, tile size and compression have to match the creation options in save(), where
        // GDAL's default tile is also 256 x 256; otherwise the two sides would write different
        // files.
        storage->put_Tiled(VARIANT_TRUE);
        storage->put_TileWidth(256), storage->put_TileHeight(256);
        storage->put_CompressionType(norvCompressionLZW);
        if (target->Create(nullptr, BString(String((folder / name).c_str())), L"TIFF"_bstr, makePoint(0, 0).get(), size, size, 1, 1, 1,
                           rstPixelU16, nullptr, VARIANT_TRUE, storage.get())
            < 0)
            std::abort();
        return query<IRasterDataset>(target);
    }
    std::string path(const char* name) const { return (folder / name).string(); }
};
// Built at the first call and then shared, so runs that do not need the large file do not pay for
// it.
Scene& scene() { static Scene instance; return instance; }

void save(benchmark::State& state) {
    // Fetching the source here builds the scene before the first measurement.
    const auto source = testing_support::fullRaster(scene().dataset.get());
    ComPtr<IPropertySet> options;
    HxCreateInstance(CLSID_PropertySet, options);
    options->SetProperty(L"ComputeStats"_bstr, Variant(false));
    int number = 0;
    compare(state, [&] {
        // The names alternate between saved1.tif and saved0.tif, so a run never writes to the file
        // of the run just before it.
        const std::string name = "saved" + std::to_string(++number % 2) + ".tif";
        if (SaveAs(source.get(), scene().create(name.c_str()).get(), L"", options.get(), 0, String(), nullptr, 0, 0, 0, 0) != S_OK)
            std::abort();
    }, [&] {
        const char* creation[] = {"TILED=YES", "COMPRESS=LZW", nullptr};
        std::unique_ptr<GDALDataset> from(GDALDataset::Open(scene().path("scene.tif").c_str()));
        // The copy is closed at the end of the lambda, so the time includes writing out what GDAL
        // still holds in memory.
        std::unique_ptr<GDALDataset> copy(
            GetGDALDriverManager()->GetDriverByName("GTiff")->CreateCopy(scene().path("copy.tif").c_str(), from.get(), false,
                                                                         const_cast<char**>(creation), nullptr, nullptr));
    });
}

// Both sides open the file inside the timed part, so opening and decompressing count for each. The
// first argument of ComputeStatistics is false to ask for exact figures rather than an
// approximation.
void statistics(benchmark::State& state) {
    compare(state, [&] {
        ComPtr<IArray> found, histograms;
        const auto dataset = testing_support::openDataset(scene().path("scene.tif"));
        if (ComputeStatsHistogram(dataset.get(), &found, &histograms) != S_OK) std::abort();
    }, [&] {
        double minimum, maximum, mean, deviation;
        std::unique_ptr<GDALDataset> dataset(GDALDataset::Open(scene().path("scene.tif").c_str()));
        dataset->GetRasterBand(1)->ComputeStatistics(false, &minimum, &maximum, &mean, &deviation, nullptr, nullptr);
    });
}

// The constant exists for its initializer, which runs at start-up and limits OpenCV to one thread
// before a benchmark can run.
const bool oneCore = [] { cv::setNumThreads(1); return true; }();

// UseManualTime makes the framework report what compare() passes to SetIterationTime; otherwise
// the alternative would be counted too.
#define COMPARE(name) BENCHMARK(name)->UseManualTime()->Unit(benchmark::kMicrosecond)
// ArgsProduct runs each combination of the lists, here 2 x 2 = 4. The position of a list is the
// index that the function passes to state.range.
COMPARE(copy)->ArgsProduct({{512, 4096}, {rstPixelU8, rstPixelF32}});
COMPARE(subset)->ArgsProduct({{512, 4096}, {rstPixelU8, rstPixelF32}});
COMPARE(convert)->ArgsProduct({{512, 4096},
                               {rstPixelU8, rstPixelU16, rstPixelS16, rstPixelS32, rstPixelF32, rstPixelF64},
                               {rstPixelU8, rstPixelS16, rstPixelS32, rstPixelF32, rstPixelF64}});
// Unsigned targets that the product above does not cover, at the large size alone.
COMPARE(convert)->ArgsProduct({{4096}, {rstPixelF32, rstPixelF64, rstPixelU32}, {rstPixelU32, rstPixelU16}});
COMPARE(mask)->ArgsProduct({{512, 4096}, {rstPixelU8, rstPixelS16, rstPixelF32, rstPixelF64}, {0, 1, 50}});
COMPARE(fill)->ArgsProduct({{512, 4096}, {rstPixelU8, rstPixelF32}});
COMPARE(resample)->ArgsProduct({{512, 4096}, {rstPixelU8, rstPixelU16, rstPixelF32}, {37, 50, 150}});
COMPARE(classify)->ArgsProduct({{512, 4096}, {rstPixelU8, rstPixelU16, rstPixelF32}, {0, 1}});
COMPARE(polygon);
// A fixed count, as each pass handles a whole file; the ratio then rests on the best of six.
COMPARE(save)->Iterations(6);
COMPARE(statistics)->Iterations(6);

}

}
