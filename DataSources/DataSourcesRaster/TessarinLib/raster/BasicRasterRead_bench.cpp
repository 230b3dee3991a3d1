// The overhead of the raster object over the dataset's own work, and the cost of another raster over the same bands.
#include <benchmark/benchmark.h>
#include <atomic>
#include <cstdlib>
#include <new>
#include "Modules/testing/testing.h"
#include "raster/raster.h"

namespace {
// Atomic because the replaced operator new below serves the whole program, including threads that
// a read may use.
std::atomic<int64_t> allocations;
}
[[gnu::noinline]] void* operator new(size_t size) {
    ++allocations;
    // malloc may return null for a size of 0, which would be taken for a lack of memory, so one
    // byte is requested instead.
    if (void* memory = std::malloc(size ? size : 1)) return memory;
    throw std::bad_alloc();
}
// The memory comes from malloc above, so both forms of delete have to end in free.
[[gnu::noinline]] void operator delete(void* memory) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void* memory, size_t) noexcept { std::free(memory); }

inline namespace tessarin {

using namespace testing_support;

namespace {

// Values run from 0 to 250 and so fit the 8-bit blocks; the pattern repeats after 251 cells, not
// after a block width such as 256.
double byPosition(int32_t column, int32_t row, int32_t band) { return (column + row + band) % 251; }

template <class Read> void measure(benchmark::State& state, Read&& read) {
    for (int32_t i = 0; i < 3; ++i) read();  // warm
    // Taken after the warm-up, so that objects created only by the first reads are not counted.
    // The counter is then the mean number of allocations per iteration.
    const int64_t oldCount = allocations;
    for (auto _ : state)
        if (FAILED(read())) state.SkipWithError("read failed");
    state.counters["allocations"] = benchmark::Counter(double(allocations - oldCount), benchmark::Counter::kAvgIterations);
}

// Argument: width and height of the block.
void ReadThroughRaster(benchmark::State& state) {
    const auto raster = makeRaster({.columns = 1024, .rows = 1024, .value = byPosition});
    // The largest block, 512 cells from here, ends at 612 and so stays within the 1024 cells of
    // the raster.
    const auto corner = makePnt(100, 100);
    const auto block = makeBlock(1, int32_t(state.range(0)), int32_t(state.range(0)), rstPixelU8);
    measure(state, [&] { return raster->Read(corner.get(), block.get()); });
}

// Same pixels, corner and block sizes as ReadThroughRaster, so the difference between the two is
// the raster's own work.
void ReadFromDataset(benchmark::State& state) {
    const auto dataset = makeDataset({.columns = 1024, .rows = 1024, .value = byPosition});
    const auto raster = fullRaster(dataset.get());
    const auto blocks = query<IRasterDataset3>(dataset);
    const auto corner = makePnt(100, 100);
    const auto block = makeBlock(1, int32_t(state.range(0)), int32_t(state.range(0)), rstPixelU8);
    measure(state, [&] { return blocks->ReadRasterBlock(corner.get(), raster.get(), block.get()); });
}

void CloneRaster(benchmark::State& state) {  // done for every slice and every thread
    const auto source = query<IClone>(makeRaster({.bands = 3}));
    ComPtr<IClone> copy;
    measure(state, [&] { return source->Clone(&copy); });
}

constexpr int32_t files = 200;

// Offers the same files in two ways: as one raster with a band from each file, and as one raster
// per file.
struct ManyFiles {
    ManyFiles() {
        HxCreateInstance(CLSID_Raster, whole);
        const auto bands = query<IRasterBandCollection>(whole);
        query<IRasterPrivate>(whole)->put_Update(VARIANT_FALSE);
        for (int32_t i = 0; i < files; ++i) {
            const auto dataset = makeFile(folder / (std::to_string(i) + ".tif"), {.columns = 512, .rows = 512, .value = byPosition});
            ComPtr<IRasterBand> band;
            query<IRasterBandCollection>(dataset)->Item(0, &band);
            bands->AppendBand(band.get());
            singles.push_back(fullRaster(dataset.get()));
        }
        // Called after the last band has been added, so that the defaults are based on the whole
        // collection.
        query<IRasterDefaultProps>(whole)->ResetToDefault();
    }
    // Declared first and therefore destroyed last: the rasters release their files before the
    // folder goes.
    TemporaryFolder folder;
    ComPtr<IRaster> whole;
    std::vector<ComPtr<IRaster>> singles;
};

void ReadBandsOfManyFiles(benchmark::State& state) {
    const ManyFiles many;
    const auto corner = makePnt(100, 100);
    // One block with 200 planes holds 13,107,200 pixels, as many as the 200 blocks of
    // ReadManyFilesOneByOne together.
    const auto block = makeBlock(files, 256, 256, rstPixelU8);
    measure(state, [&] { return many.whole->Read(corner.get(), block.get()); });
}

void ReadManyFilesOneByOne(benchmark::State& state) {
    const ManyFiles many;
    const auto corner = makePnt(100, 100);
    std::vector<ComPtr<IPixelBlock>> blocks;
    for (int32_t i = 0; i < files; ++i) blocks.push_back(makeBlock(1, 256, 256, rstPixelU8));
    // The return type is stated since RETURN_IF_FAILED adds a return of its own; the first failed
    // read ends the iteration and is reported by measure.
    measure(state, [&]() -> HRESULT {
        for (size_t i = 0; i < files; ++i) RETURN_IF_FAILED(many.singles[i]->Read(corner.get(), blocks[i].get()));
        return S_OK;
    });
}

// A block of 2 by 2 pixels shows mostly the fixed cost of a read, one of 512 by 512 mostly the
// cost per pixel.
BENCHMARK(ReadThroughRaster)->Arg(2)->Arg(256)->Arg(512);
BENCHMARK(ReadFromDataset)->Arg(2)->Arg(256)->Arg(512);
BENCHMARK(CloneRaster);
BENCHMARK(ReadBandsOfManyFiles)->Unit(benchmark::kMillisecond);
BENCHMARK(ReadManyFilesOneByOne)->Unit(benchmark::kMillisecond);

}

}
